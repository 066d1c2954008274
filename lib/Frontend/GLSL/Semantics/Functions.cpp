//===- Functions.cpp - Function prototypes and definitions ----------------===//
//
// Functions are found by their mangled name. Under the plain name a marker stands in the
// symbol table, so that no variable and no block can have it.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Prototypes
//===----------------------------------------------------------------------===//

static bool structHasArray(const GlslType &Type) {
  // Nested structures are searched too: if A has a member of type B and B holds float f[2], the
  // answer for A is true.
  return Type.isStruct() && Type.structure &&
         any_of(*Type.structure, [](const TypeListEntry &Member) {
           return Member.type->isStruct() ? structHasArray(*Member.type) : Member.type->isArray();
         });
}

FunctionSymbol *ParseContext::beginFunctionPrototype(const ParsedType &Return, StringRef Name,
                                                     uint32_t Location) {
  // The checks below report and carry on, so that the caller always gets a symbol. Comparing the
  // count at the end tells whether one of them failed.
  uint32_t ErrorsBefore = errorCount;
  if (!atGlobalScope())
    error(Location, "function declaration not in global scope", Name);
  // This relies on the order of the qualifiers: those from EvqConst on are ones that a return type
  // can't have.
  if (Return.qualifier >= EvqConst)
    error(Location, "no qualifiers allowed for function return",
          getQualifierName(Return.qualifier));
  checkDeclarationQualifier(Location, Return);

  GlslType ReturnType(Return);
  // From version 300 on a function may return an array if its size is known. Before that, neither
  // an array nor a structure that contains one is allowed.
  if (getVersion() >= 300) {
    if (ReturnType.isUnsizedArray())
      error(Location, "unsized array is not allowed for function return", Name);
  } else if (structHasArray(ReturnType)) {
    error(Location, "struct that has arrays is not allowed for function return", Name);
  } else if (ReturnType.isArray()) {
    error(Location, "array is not allowed for function return", Name);
  }

  StringRef PoolName = toStringRef(*NewPoolTString(Name));
  // A marker under this name comes from an earlier prototype and is no conflict, since functions
  // can be overloaded. Any other symbol is an error.
  SymbolBase *Found = symbolTable.find(Name);
  VariableSymbol *Variable = Found ? Found->getAsVariable() : nullptr;
  if (Variable && Variable->type.qualifier == EvqUniformBuffer)
    error(Location, "function name redefines an Uniform Buffer name", Name);
  else if (Found && !(Variable && Variable->functionNameMarker))
    error(Location, "function name redefines a non-function global name", Name);
  auto *Marker = new VariableSymbol(PoolName, ReturnType);
  Marker->functionNameMarker = true;
  symbolTable.insert(Marker);

  // Stays false through the body; finishFunctionDefinition sets it to true again.
  outsideFunction = false;
  auto *Function = new FunctionSymbol(PoolName, ReturnType);
  // A substitute stands in for a faulty declaration, and later checks pass over it to avoid
  // follow-up errors.
  Function->isSubstitute = errorCount != ErrorsBefore;
  return Function;
}

void ParseContext::checkOverloadConsistency(FunctionSymbol *Function, uint32_t Location) {
  // An overload with other parameter types has another mangled name and isn't found here. What is
  // left to compare are the return type and the parameter qualifiers.
  SymbolBase *Found = symbolTable.find(Function->getMangledName());
  FunctionSymbol *Earlier = Found ? Found->getAsFunction() : nullptr;
  if (!Earlier)
    return;
  uint32_t ErrorsBefore = errorCount;
  if (Earlier->returnType != Function->returnType)
    error(Location, "overloaded functions must have the same return type",
          getBasicTypeName(Function->returnType.basicType));
  for (auto Pair : zip(Earlier->parameters, Function->parameters)) {
    unsigned Qualifier = std::get<1>(Pair).type->qualifier;
    if (std::get<0>(Pair).type->qualifier != Qualifier)
      error(Location, "overloaded functions must have the same parameter qualifiers",
            getQualifierName(Qualifier));
  }
  // Keeps a mark that beginFunctionPrototype has already set.
  Function->isSubstitute |= errorCount != ErrorsBefore;
}

//===----------------------------------------------------------------------===//
// Definitions
//===----------------------------------------------------------------------===//

void ParseContext::beginFunctionDefinition(FunctionSymbol *Function, AggregateNode *&Parameters,
                                           uint32_t Location) {
  reportGlobalReferences();
  // The prototype has to be in the symbol table under its mangled name before the definition
  // begins, even if the shader has no separate declaration.
  SymbolBase *Found = symbolTable.find(Function->getMangledName());
  FunctionSymbol *prevDec = Found ? Found->getAsFunction() : nullptr;
  assert(prevDec && "prevDec is Null");
  if (prevDec->defined && !Function->isSubstitute)
    error(Location, "function already has a body", Function->name);
  // Calls that came first know the precisions of the declaration. The default may have changed
  // since.
  Function->returnType.precision = prevDec->returnType.precision;
  for (auto [Declared, Own] : zip(prevDec->parameters, Function->parameters))
    Own.setPrecision(Declared.type->precision);
  // The mark goes on the symbol in the table, because that is the one a second definition will
  // find.
  prevDec->defined = true;
  currentFunction = prevDec;
  // Points into Function, which therefore has to live until finishFunctionDefinition has read it.
  currentReturnType = &Function->returnType;
  functionReturned = false;

  if (Function->name == "main") {
    if (!Function->parameters.empty())
      error(Location, "function cannot take any parameter(s)", Function->name);
    if (Function->returnType.basicType != BasicType::Void) {
      error(Location, "", getBasicTypeName(Function->returnType.basicType),
            "main function cannot return a value");
      // Keeps finishFunctionDefinition from adding a second error: "int main() {}" is reported for
      // its return type, but not for the missing return.
      Function->isSubstitute = true;
    }
    mainDefined = true;
  }

  // The parameters get a scope of their own, which finishFunctionDefinition pops after the body.
  symbolTable.push();
  Parameters = new AggregateNode();
  for (const FunctionParameter &Parameter : Function->parameters) {
    // A parameter without a name gets no symbol and keeps Id 0, but still gets a node, so the
    // nodes match the signature in number and order.
    uint32_t Id = 0;
    if (!Parameter.name.empty()) {
      auto *Variable = new VariableSymbol(Parameter.name, *Parameter.type);
      if (!symbolTable.insert(Variable))
        error(Location, "redefinition", Parameter.name);
      Id = Variable->uniqueId;
    }
    treeBuilder.appendToAggregate(nullptr,
                                  treeBuilder.makeSymbolNode(Id, Parameter.name, *Parameter.type,
                                                             StorageNone, Location, false),
                                  Location, Parameters);
  }
  treeBuilder.setAggregateOp(Parameters, EOpParameters, Location);
  loopNestingLevel = 0;
}

AggregateNode *ParseContext::finishFunctionDefinition(FunctionSymbol *Function,
                                                      AggregateNode *Parameters, IntermNode *Body,
                                                      uint32_t Location) {
  if (!Function)
    return nullptr;
  // Only whether some return was seen is known here, not whether every path reaches one.
  if (currentReturnType->basicType != BasicType::Void && !functionReturned &&
      !Function->isSubstitute)
    error(Location, "function does not return a value:", Function->name);
  currentFunction = nullptr;
  symbolTable.popLevel();

  // The body joins the parameters in one aggregate. The location is 0 here because setLine gives
  // the real one below.
  AggregateNode *funcNode = treeBuilder.appendToAggregate(Parameters, Body, 0);
  assert(funcNode != nullptr && "a function without a node in the tree");
  funcNode->setOperator(EOpFunction);
  funcNode->setLine(Location);
  // The mangled name keeps overloads apart in the tree.
  funcNode->setName(Function->getMangledName());
  funcNode->setType(Function->returnType);
  outsideFunction = true;
  return funcNode;
}

bool ParseContext::isCurrentFunctionMain() const {
  // Outside a body currentFunction is null, and the answer is false.
  return currentFunction && currentFunction->name == "main";
}

} // namespace zcc
