//===- Functions.cpp - Functions and their calls --------------------------===//
//
//   float f(vec4 a, out vec3 b)       half @f.vf4.vf3(<4 x half>, <3 x half>*)
//
// Scalars and vectors are passed by value, all else by pointer. A result that is an
// array, a structure or a matrix goes to where the first argument points. Resources are
// no parameters any more: see ResourceArguments.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

/// In the module. No shader can write such a name, so it is none of LLVM's or of a library.
static std::string getModuleName(StringRef MangledName) { return ("$" + MangledName).str(); }

// Arrays, structures and matrices never travel in registers here. The signature, the call and the
// definition all ask this one question, so a change here moves all of them together.
static bool isReturnedByPointer(const GlslType &Type) {
  return Type.isArray() || Type.structure || Type.isMatrix();
}
static bool isWritten(const GlslType &Parameter) {
  return Parameter.qualifier == EvqOut || Parameter.qualifier == EvqInOut;
}
// An `out float` goes by pointer although a float result doesn't: what is written needs a place to
// be written to.
static bool isPassedByPointer(const GlslType &Parameter) {
  return isWritten(Parameter) || isReturnedByPointer(Parameter);
}

// Finds the return, break or continue at which a statement surely ends. It looks into nested
// sequences but not into selections or loops, since a branch there may not be taken. For `{ a =
// 1.0; { return; } }` it gives the return, but null with FirstOnly, because the first statement is
// no branch. Null nodes give null.
BranchNode *Codegen::findTerminatingBranch(IntermNode *Node, bool FirstOnly) {
  if (!Node)
    return nullptr;
  // A discard doesn't count, so the statements behind it are still generated.
  if (BranchNode *Branch = Node->getAsBranchNode())
    return Branch->getFlowOp() == EOpKill ? nullptr : Branch;
  AggregateNode *List = Node->getAsAggregate();
  if (!List || List->getOp() != EOpSequence)
    return nullptr;
  for (IntermNode *Child : List->getSequence()) {
    if (BranchNode *Branch = findTerminatingBranch(Child, FirstOnly))
      return Branch;
    if (FirstOnly)
      break;
  }
  return nullptr;
}

/// `main` comes last, when all functions and globals are known.
void Codegen::visitSequence(AggregateNode *Node) {
  AggregateNode *Main = nullptr;
  for (IntermNode *Child : Node->getSequence()) {
    AggregateNode *Function = Child->getAsAggregate();
    // Only the first definition of main is set aside. MainDefinition outlives this call, while the
    // local Main makes sure that just the sequence that held it generates it.
    if (Function && Function->isMainDefinition() && !MainDefinition) {
      MainDefinition = Main = Function;
      continue;
    }
    Builder.buildStatement([&] { traverseNode(Child); });
    ColumnAddresses.clear(); // its operands are gone
    // Nothing behind such a branch can be reached, so no code is made for it.
    if (findTerminatingBranch(Child, /*FirstOnly=*/false))
      break;
  }
  if (Main)
    traverseNode(Main);
}

// Both calls and definitions build their type here, so whichever comes first, the other finds a
// function of the same type. A result by pointer shifts the parameters by one: `mat4 f(float a,
// inout vec2 b)` becomes void (mat4*, float, vec2*).
FunctionType *Codegen::getFunctionSignature(const GlslType &Result,
                                            ArrayRef<const GlslType *> Parameters) {
  SmallVector<Type *, 8> Types;
  Type *ResultTy = Result.basicType == BasicType::Void ? Builder.mVoidTy
                                                       : getLLVMTypeForGlslType(Builder, Result);
  if (isReturnedByPointer(Result)) {
    Types.push_back(ResultTy->getPointerTo());
    ResultTy = Builder.mVoidTy;
  }
  for (const GlslType *Parameter : Parameters) {
    Type *Ty = getLLVMTypeForGlslType(Builder, *Parameter);
    Types.push_back(isPassedByPointer(*Parameter) ? Ty->getPointerTo() : Ty);
  }
  return FunctionType::get(ResultTy, Types, false);
}

//===----------------------------------------------------------------------===//
// Definitions
//===----------------------------------------------------------------------===//

static void markResultPointer(Function &F, const GlslType &Result) {
  // A call may declare the function before its definition is seen, so both places set this.
  // markReadArguments relies on it to pass over the result.
  if (isReturnedByPointer(Result))
    F.addParamAttr(0, Attribute::getWithStructRetType(
                          F.getContext(), F.getArg(0)->getType()->getPointerElementType()));
}

/// Whether nobody writes to what Address leads to.
static bool isOnlyRead(const Value &Address) {
  // Follows the address through the pointers derived from it and gives up at the first use it
  // doesn't know, so a store, a phi or a select counts as a write. A call is fine only when that
  // parameter is already marked read-only. A callee that is defined later has no marks yet and so
  // counts as a writer.
  return all_of(Address.uses(), [](const Use &U) {
    const User *Reader = U.getUser();
    if (isa<GetElementPtrInst>(Reader) || isa<BitCastInst>(Reader))
      return isOnlyRead(*Reader);
    auto *Call = dyn_cast<CallInst>(Reader);
    return isa<LoadInst>(Reader) ||
           (Call && Call->isArgOperand(&U) &&
            Call->paramHasAttr(Call->getArgOperandNo(&U), Attribute::ReadOnly));
  });
}

/// Calls needn't copy what the function doesn't change.
static void markReadArguments(Function &F) {
  for (Argument &A : F.args())
    if (A.getType()->isPointerTy() && !A.hasStructRetAttr() && isOnlyRead(A))
      A.addAttr(Attribute::ReadOnly);
}

// Generates one function from start to end: declare it, give the parameters their variables,
// generate the body, close it with the exit block. The read-only marks come last, because they are
// found by looking at the finished body, and later calls depend on them.
void Codegen::visitFunctionDefinition(AggregateNode *Node) {
  const GlslType &Result = Node->getType();
  CurrentReturnType = &Result;
  std::vector<std::string> Names;
  SmallVector<const GlslType *, 8> Types;
  // Names must run in step with the parameters of the signature, where the result pointer comes
  // first.
  if (isReturnedByPointer(Result))
    Names.push_back("result");
  for (IntermNode *Child : Node->getSequence().front()->getAsAggregate()->getSequence()) {
    SymbolNode *Parameter = Child->getAsSymbolNode();
    Types.push_back(&Parameter->getType());
    Names.push_back(Parameter->getSymbol().str());
  }

  bool IsMain = Node->isMainDefinition();
  FunctionType *Signature = getFunctionSignature(Result, Types);
  Function *F =
      Builder.createFunction(IsMain ? "main" : getModuleName(Node->getName()),
                             Signature->getReturnType(), Signature->params(), Names, IsMain);
  assert(F->getFunctionType() == Signature && "a call has declared another function");
  markResultPointer(*F, Result);
  // The result operand is made anew on the same place, now with the flags of the GLSL type, which
  // the LLVM type alone can't tell, such as signedness.
  if (Builder.mReturnValue)
    Builder.mReturnValue =
        Builder.createOperand(*Builder.mReturnValue->getLLVMOperand(), getTypeFlags(Result));

  // The parameter list is the first child, so the parameters have their variables before the body
  // names them. A child may be null.
  for (IntermNode *Child : Node->getSequence())
    if (Child)
      traverseNode(Child);
  // The end of the body runs into the exit block, which is appended only now so that it stands
  // behind the blocks of the body.
  Builder.createBranch(Builder.mCurrentExitBB);
  Builder.appendBlockToFunction(Builder.mCurrentExitBB);
  if (IsMain)
    finishMain();
  markReadArguments(*F);
  // Values cached here belong to this function and can't be used in the next one.
  Builder.invalidateValueCaches();
  Builder.mGlobalScopeCode = true;
}

/// Gives each parameter its variable.
void Codegen::visitParameters(AggregateNode *Node) {
  // The result pointer is no parameter of the shader, so the arguments are counted from behind it.
  Function::arg_iterator Argument = Builder.mCurrentFunction->arg_begin();
  if (isReturnedByPointer(*CurrentReturnType))
    ++Argument;
  for (IntermNode *Child : Node->getSequence()) {
    TypedNode *Parameter = Child->getAsTyped();
    // Has to be set before the parameter is evaluated, as its variable is made then.
    Builder.mCurrentArgument = &*Argument++;
    Operand *Variable = evaluate(Parameter);
    // A value is stored into the variable, so the body can treat the parameter like any other
    // variable. A pointer needs no store.
    if (!isPassedByPointer(Parameter->getType()))
      Builder.createStore(Builder.mCurrentArgument, Variable->getAddress());
  }
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

struct Codegen::CallArgument {
  // The expression in the call. For a flattened structure passArgument puts a variable with a copy
  // in its place.
  TypedNode *Node;
  // Kept from the one evaluation of Node, so copyBack writes to the same place and `a[i++]` counts
  // only once.
  Operand *Value = nullptr;
  Operand *CopyBack = nullptr;  ///< what the function has written, in place of the argument
  TypedNode *Members = nullptr; ///< a structure whose members are variables; Node is a copy of it
  bool IsAliased = false;       ///< another argument may change the same variable
  bool IsOnlyRead = false;      ///< nothing changes it before the function returns
};

/// May evaluating Node change the variable, as in f(a, a++)?
static bool mayChange(TypedNode *Node, SymbolNode *Variable) {
  struct Search : TreeTraverser {
    uint32_t Id;
    bool IsFound = false;
  } Names;
  Names.Id = Variable->getId();
  Names.visitSymbol = [](SymbolNode *Node, TreeTraverser *This) {
    auto &Names = *static_cast<Search *>(This);
    Names.IsFound |= Node->getId() == Names.Id;
  };
  // Errs on the side of yes: any mention of the variable inside a node with a side effect is
  // enough. A called function could change a global without naming it here, but canPassAddress
  // refuses globals anyway.
  if (Node->sideEffect)
    Node->traverse(Names);
  return Names.IsFound;
}

// Works out first which arguments share a variable, then evaluates and passes them in order,
// calls, and at last writes the copies back. Returns null for void.
Operand *Codegen::visitFunctionCall(AggregateNode *Node) {
  bool IsBuiltIn = false;
  SymbolBase *Found = Context.symbolTable.find(Node->getName(), &IsBuiltIn);
  FunctionSymbol *Callee = Found ? Found->getAsFunction() : nullptr;
  assert(Callee && Callee->name != "main" && "!isMain");
  const GlslType &ResultType = Callee->returnType;
  SmallVector<const GlslType *, 8> Parameters;
  for (const FunctionParameter &Parameter : Callee->parameters)
    Parameters.push_back(Parameter.type);

  FunctionType *Signature = getFunctionSignature(ResultType, Parameters);
  const std::string Name = getModuleName(Node->getName());
  Function *F = Builder.getModule()->getFunction(Name);
  // The definition is still to come. Without its read-only marks, `in` arrays and structures are
  // copied for this call.
  if (!F) {
    F = Builder.createFunctionDeclaration(Signature, Name);
    markResultPointer(*F, ResultType);
  }

  SmallVector<CallArgument, 8> Arguments;
  for (auto [Child, Parameter] : zip(Node->getSequence(), Parameters)) {
    Arguments.push_back({Child->getAsTyped()});
    SymbolNode *Variable = getVariable(Arguments.back().Node);
    // Compares the newest argument with those before it, itself excluded.
    for (size_t I = 0; I + 1 < Arguments.size(); ++I) {
      SymbolNode *Other = getVariable(Arguments[I].Node);
      if (!Other)
        continue;
      // Two readers of one variable do no harm. With `f(a, a)` and one `out` parameter, though, a
      // write through one would show in the other, so both get copies.
      if (Variable && Other->getId() == Variable->getId() &&
          (isWritten(*Parameter) || isWritten(*Parameters[I])))
        Arguments.back().IsAliased = Arguments[I].IsAliased = true;
      // Arguments are evaluated from left to right, so only an earlier one can be overtaken. By
      // address, the function would see the new value instead of the one from its turn.
      Arguments[I].IsAliased |= mayChange(Arguments.back().Node, Other);
    }
  }

  SmallVector<Value *, 8> Values;
  AllocaInst *ResultSlot = nullptr;
  if (isReturnedByPointer(ResultType)) {
    ResultSlot = Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, ResultType));
    Values.push_back(ResultSlot);
  }
  for (auto [Argument, Parameter] : zip(Arguments, Parameters)) {
    // Values.size() is the number of the LLVM parameter about to be filled, with the result slot
    // already counted.
    Argument.IsOnlyRead = F->hasParamAttribute(Values.size(), Attribute::ReadOnly);
    Values.push_back(passArgument(Argument, *Parameter));
  }
  F->addFnAttr(Attribute::AlwaysInline);
  F->addFnAttr(Attribute::InlineHint);
  CallInst *Call = Builder.createCall(F, Values);
  // The function may have written to memory, so values loaded before the call no longer hold.
  Builder.invalidateValueCaches();
  for (CallArgument &Argument : Arguments) {
    // Must come before the members are assigned, since they are read from the variable that this
    // fills.
    if (Argument.CopyBack)
      copyBack(Argument);
    if (Argument.Members)
      traverseNode(
          makeBinary(EOpAssign, Argument.Members, Argument.Node, Argument.Node->getType()));
  }

  if (ResultType.basicType == BasicType::Void)
    return nullptr;
  uint32_t Flags = getTypeFlags(Node->getType());
  if (!ResultSlot)
    return Builder.createOperand(Builder.scatterVector(Call), Flags);
  return makeVariable(ResultSlot, ResultType);
}

/// Whether the function may have the argument itself: a variable of this function, of the
/// parameter's type, that it can't reach by another name.
bool Codegen::canPassAddress(const CallArgument &Argument, const GlslType &Parameter) const {
  SymbolNode *Variable = getVariable(Argument.Node);
  if (!Variable || Argument.IsAliased || Argument.Node->isInBlockObject())
    return false;
  // The function could reach a global by its own name, and then see its writes to the parameter
  // before it returns.
  unsigned Q = Variable->getQualifier();
  bool IsLocal = Q == EvqTemporary || (Q >= EvqIn && Q <= EvqConstIn);
  // A part such as `v.yx` has an address, but its components lie in another order than the
  // function expects. An address of another type is refused too, and the copy converts.
  Value *Address = Argument.Value->getAddress();
  return IsLocal && Address && isIdentitySwizzle(Argument.Value->mSwizzle) &&
         !Argument.Value->has(OperandFlag::DynamicComponent) &&
         Address->getType() == getLLVMTypeForGlslType(Builder, Parameter)->getPointerTo();
}

Value *Codegen::passArgument(CallArgument &Argument, const GlslType &Parameter) {
  if (isFlattenedStruct(Argument.Node)) {
    // Members has to take the old node before the next line replaces it.
    Argument.Members = isWritten(Parameter) ? Argument.Node : nullptr;
    Argument.Node = copyToVariable(Argument.Node);
  }
  Argument.Value = evaluate(Argument.Node);
  if (!isPassedByPointer(Parameter))
    return passByValue(Argument.Value, Parameter);
  // An `in` array that the function changes for itself fails both tests and is copied, or the
  // caller would see the change.
  if ((isWritten(Parameter) || Argument.IsOnlyRead) && canPassAddress(Argument, Parameter))
    return Argument.Value->getAddress();

  // A copy, which the function may change.
  AllocaInst *Copy = Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Parameter));
  Operand *Variable = makeVariable(Copy, Parameter);
  if (Copy->getAllocatedType()->isAggregateType())
    Builder.mShaderFlags |= ShaderFlag::HasLargeArgument;
  // An `out` parameter starts undefined, so nothing is copied in.
  if (Parameter.qualifier != EvqOut)
    generateAssignment(Builder, Variable, copyOutOfBlock(Argument.Node, Argument.Value));
  if (isWritten(Parameter))
    Argument.CopyBack = Variable;
  return Copy;
}

void Codegen::copyBack(CallArgument &Argument) {
  const GlslType &Type = Argument.Node->getType();
  // Arrays, structures and matrices may be laid out differently in a block than in a variable, so
  // they can't be stored as one value.
  if (Argument.Node->isInBlockObject() && isReturnedByPointer(Type))
    copyBetweenLayouts({Argument.Value->getAddress(), Type, true},
                       {Argument.CopyBack->getAddress(), Type, false});
  else
    assignAs(Argument.Value, Type, Argument.CopyBack, Type);
}

Value *Codegen::passByValue(Operand *Source, const GlslType &Parameter) {
  Type *Ty = getLLVMTypeForGlslType(Builder, Parameter);
  Type *ElementTy = Ty->getScalarType();
  LLVMOperand Record = Builder.getOperandValue(Source);
  // Converts component by component where the types differ, for instance between half and float.
  // Signedness is taken from the source for both sides.
  for (int I = 0; I < Record.mSize; ++I)
    if (Record.mValues[I]->getType() != ElementTy) {
      Record.mValues[I] = Builder.createImplicitCast(Record.mValues[I], ElementTy,
                                                     !Source->isUint(), !Source->isUint());
      Record.mMap = nullptr;
    }
  return Ty->isVectorTy() ? Builder.gatherVector(Record, Record.mSize) : Record.mValues[0];
}

} // namespace zcc
