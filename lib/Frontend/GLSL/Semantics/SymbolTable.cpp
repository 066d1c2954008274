//===- SymbolTable.cpp - The names that a GLSL shader can see -------------===//

#include "Frontend/GLSL/Semantics/SymbolTable.h"
#include "Frontend/GLSL/Builtins/BuiltinFunctions.h"
#include "Frontend/GLSL/Builtins/BuiltinVariables.h"
#include "Request/InfoSink.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/Twine.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Symbols
//===----------------------------------------------------------------------===//

VariableSymbol *VariableSymbol::clone() const {
  const VariableSymbol &copyOf = *this;
  // The copy constructor would copy the pointer to the linked references too, while those
  // references belong to the original. So a variable that has any must not be cloned.
  assert(copyOf.arrayInformationType == nullptr && "the array's type was set before");
  auto *Copy = new VariableSymbol(copyOf);
  // The copy constructor has copied only the pointer. The clone gets cells of its own, so that
  // writing its value leaves the original's alone.
  if (constArray) {
    unsigned Count = getObjectSize(type);
    Copy->constArray = newConstantCells(Count);
    std::copy_n(constArray, Count, Copy->constArray);
  }
  return Copy;
}

ConstantUnion *VariableSymbol::getConstStorage() {
  // The number of cells comes from the type as it is at the first call. A later change of the type
  // doesn't resize them.
  if (!constArray)
    constArray = newConstantCells(getObjectSize(type));
  return constArray;
}

void VariableSymbol::dump(InfoSink &Sink) const {
  Sink << (name + ": " + getQualifierName(type.qualifier) + " " + getBasicTypeName(type.basicType) +
           (type.isArray() ? "[0]" : "") + "\n")
              .str();
}

FunctionSymbol::FunctionSymbol(StringRef Name, const GlslType &ReturnType, Operator Op)
    : SymbolBase(Name), returnType(ReturnType), mangledName(Name.data(), Name.size()), op(Op) {
  // The dot closes the name even when no parameter follows, so a search for the prefix "f." can't
  // run into functions called "fa".
  mangledName += '.';
}

void FunctionSymbol::addParameter(const FunctionParameter &Parameter) {
  parameters.push_back(Parameter);
  // The first parameter finds the constructor's dot and adds none: "f." becomes "f.vf3", and the
  // next one makes it "f.vf3.i1". Parameters must be complete before the function enters a level,
  // because the level's keys point at this text.
  if (mangledName.back() != '.')
    mangledName += '.';
  Parameter.type->appendMangledForm(mangledName);
}

void FunctionSymbol::dump(InfoSink &Sink) const {
  Sink << (name + ": " + getBasicTypeName(returnType.basicType) + " " + getMangledName() + "\n")
              .str();
}

//===----------------------------------------------------------------------===//
// Levels
//===----------------------------------------------------------------------===//

SymbolBase *SymbolLevel::find(CachedHashStringRef Name) const {
  if (Symbols.empty())
    return nullptr;
  auto It = Symbols.find(Name);
  return It == Symbols.end() ? nullptr : It->second;
}

bool SymbolLevel::insert(SymbolBase *Symbol) {
  auto [Entry, IsNew] = Symbols.insert({CachedHashStringRef(Symbol->getName()), Symbol});
  if (!IsNew) {
    // Only a variable marked as a substitute gives way. A function or an ordinary variable under
    // that name makes the insertion fail and changes nothing.
    VariableSymbol *Earlier = Entry->second->getAsVariable();
    if (!Earlier || !Earlier->isSubstitute)
      return false;
    // Only the value changes. The key still refers to the name text of the earlier symbol, so that
    // text must live on.
    Entry->second = Symbol;
  }
  if (FunctionSymbol *Function = Symbol->getAsFunction())
    Functions.insert({Function->getMangledName(), Function});
  return true;
}

void SymbolTable::popLevel() {
  auto &table = levels;
  assert(!table.empty());
  table.pop_back();
  // The remembered symbol may come from the level that has just gone. Opening a level needs no
  // such reset: it starts empty, so it hides nothing, and find compares with the current level
  // each time.
  Recent = {};
}

bool SymbolTable::insert(unsigned level, SymbolBase *Symbol) {
  assert(level <= currentLevel());
  // The number is used up even if the level then refuses the symbol. Ids therefore rise in order
  // of insertion but can have gaps.
  Symbol->uniqueId = ++idCounter;
  // The new symbol may hide the remembered one, so the next find has to search again.
  Recent = {};
  return levels[level]->insert(Symbol);
}

SymbolBase *SymbolTable::find(StringRef Name, bool *BuiltIn, bool *SameScope) {
  // A name that wasn't found is not remembered, so asking again repeats the whole search,
  // including the attempt to declare a built-in.
  if (!Recent.Symbol || Recent.Name != Name)
    Recent = search(Name);
  // An unsuccessful search also ends at level 0 and gives true here, so this means something only
  // when a symbol is returned.
  if (BuiltIn)
    *BuiltIn = Recent.Level == 0;
  if (SameScope)
    *SameScope = Recent.Symbol && Recent.Level == currentLevel();
  return Recent.Symbol;
}

SymbolTable::FoundSymbol SymbolTable::search(StringRef Name) {
  const CachedHashStringRef Key(Name);
  unsigned Level = levels.size();
  SymbolBase *Symbol = nullptr;
  while (!Symbol && Level > 0)
    Symbol = levels[--Level]->find(Key);
  // The loop has counted Level down to 0 by now, which is where a built-in declared on demand is
  // looked up. The second lookup is needed because the two calls only report success.
  if (!Symbol && !levels.empty() &&
      (declareBuiltinVariable(*this, Name) || lookupBuiltinFunction(*this, Name)))
    Symbol = levels[0]->find(Key);
  // The symbol's own name is kept, not the caller's text, which may be gone by the next find.
  return {Symbol, Symbol ? Symbol->getName() : StringRef(), Level};
}

//===----------------------------------------------------------------------===//
// Overloads
//===----------------------------------------------------------------------===//

/// Whether an argument can be passed for a parameter, at least after a conversion.
static bool fits(const GlslType &Parameter, const GlslType &Argument) {
  if (Parameter.arrayDimensions && Argument.arrayDimensions &&
      *Parameter.arrayDimensions != *Argument.arrayDimensions)
    return false;
  if (Parameter == Argument)
    return true;
  // Only the basic type is replaced before the comparison. Whatever else the comparison looks at
  // must match already, so a conversion changes the kind of the components and nothing more.
  GlslType Converted = Argument;
  Converted.basicType = Parameter.basicType;
  bool IsInput = Parameter.qualifier == EvqIn || Parameter.qualifier == EvqConstIn;
  // Conversions go one way: int to uint, and int or uint to float. They apply to input parameters
  // only, and never to whole arrays.
  bool CanConvert =
      (Parameter.basicType == BasicType::UInt && Argument.basicType == BasicType::Int) ||
      (Parameter.basicType == BasicType::Float &&
       (Argument.basicType == BasicType::Int || Argument.basicType == BasicType::UInt));
  return IsInput && CanConvert && !Argument.isArray() && Converted == Parameter;
}

void collectOverloadCandidates(PoolVector<FunctionSymbol *> &Candidates, const SymbolLevel &Level,
                               const FunctionSymbol &Call) {
  StringRef Key = Call.getMangledName();
  // For "f.vi3" the prefix is "f.". The map is sorted, so the overloads of f form one run that
  // starts at lower_bound and ends at the first key without the prefix.
  StringRef Prefix = Key.take_front(Key.find('.') + 1);
  const SymbolLevel::FunctionMap &Functions = Level.getFunctions();
  for (auto It = Functions.lower_bound(Prefix);
       It != Functions.end() && It->first.startswith(Prefix); ++It) {
    FunctionSymbol *Function = It->second;
    // zip stops at the shorter list, so without this check a call with too few arguments could
    // match.
    if (Function->parameters.size() != Call.parameters.size())
      continue;
    if (all_of(zip(Function->parameters, Call.parameters),
               [](auto Pair) { return fits(*std::get<0>(Pair).type, *std::get<1>(Pair).type); }))
      Candidates.push_back(Function);
  }
}

/// Whether A needs fewer conversions than B, and none that B doesn't need.
static bool beats(const FunctionSymbol *A, const FunctionSymbol *B, const FunctionSymbol &Call) {
  // For a call with (int, uint), an overload (int, float) beats (float, float): it matches the
  // first argument and loses nowhere. Against (float, uint) neither wins, as each matches an
  // argument that the other converts. Two different conversions of one argument count the same.
  bool IsBetter = false;
  for (unsigned I = 0, E = Call.parameters.size(); I < E; ++I) {
    unsigned Wanted = Call.parameters[I].type->basicType;
    bool MatchesA = A->parameters[I].type->basicType == Wanted;
    bool MatchesB = B->parameters[I].type->basicType == Wanted;
    if (MatchesB && !MatchesA)
      return false;
    IsBetter |= MatchesA && !MatchesB;
  }
  return IsBetter;
}

/// Has the overloads of a built-in function declared that take the arguments of Call with ints and
/// uints converted.
static void declareConvertedBuiltins(SymbolTable &Table, const FunctionSymbol &Call) {
  // For arguments (int, float) the first round asks for (uint, float) and the second for (float,
  // float). Each round converts all the arguments it can at once.
  for (unsigned Target : {BasicType::UInt, BasicType::Float}) {
    FunctionSymbol Converted(Call.name, Call.returnType);
    for (const FunctionParameter &Parameter : Call.parameters) {
      // The argument's type can be shared with the call, so the conversion is made on a copy.
      auto *Type = new GlslType(*Parameter.type);
      if (Type->basicType == BasicType::Int ||
          (Type->basicType == BasicType::UInt && Target == BasicType::Float))
        Type->basicType = Target;
      Converted.addParameter({Parameter.name, Type});
    }
    lookupBuiltinFunction(Table, Converted.getMangledName());
  }
}

FunctionSymbol *SymbolTable::findOverload(const FunctionSymbol &Call, bool &BuiltIn) {
  // An exact match at any level ends the search, before conversions are considered.
  if (SymbolBase *Exact = find(Call.getMangledName(), &BuiltIn))
    return Exact->getAsFunction();
  if (Call.parameters.empty())
    return nullptr;

  // This must come before the candidates are collected, since the built-in level lists only the
  // functions declared so far.
  declareConvertedBuiltins(*this, Call);
  PoolVector<FunctionSymbol *> Candidates;
  size_t FirstBuiltIn = 0;
  for (unsigned Level = levels.size(); Level-- > 0;) {
    // The last round is level 0, so this ends up as the number of candidates from the shader's own
    // levels. With two of those, index 2 and above are built-in.
    FirstBuiltIn = Candidates.size();
    collectOverloadCandidates(Candidates, *levels[Level], Call);
  }
  for (size_t I = 0; I < Candidates.size(); ++I) {
    // The winner has to beat every other candidate, not just avoid losing. A single candidate has
    // no rival and wins at once. For an int argument, f(uint) and f(float) tie, and the result is
    // null.
    if (any_of(Candidates, [&](FunctionSymbol *Other) {
          return Other != Candidates[I] && !beats(Candidates[I], Other, Call);
        }))
      continue;
    BuiltIn = I >= FirstBuiltIn;
    return Candidates[I];
  }
  return nullptr;
}

//===----------------------------------------------------------------------===//
// What each vertex has
//===----------------------------------------------------------------------===//

bool isPerVertexName(uint32_t Stage, StringRef Name) {
  if (!Name.consume_front("gl_"))
    return false;
  bool IsMember =
      Name == "Position" || Name == "PointSize" || Name == "ClipDistance" || Name == "CullDistance";
  switch (Stage) {
  case GlslVertex:
    return IsMember;
  case GlslGeometry:
  case GlslTessEvaluation:
    return IsMember || Name == "in";
  case GlslTessControl:
    // Here the members are reached only through the two arrays, so their bare names don't count.
    return Name == "in" || Name == "out";
  default:
    return false;
  }
}

namespace {
struct PerVertexMember {
  const char *Name;
  GlslType *Type;
};
} // namespace

/// The members that exist, in their order in the block.
static SmallVector<PerVertexMember, 4> getMembers(const SymbolTable::PerVertexMembers &Members) {
  auto MakeArray = [](unsigned Qualifier, uint32_t Size) {
    auto *Type = new GlslType(BasicType::Float, Qualifier, 1, false, 1, true, false, EvpqHigh);
    Type->arraySize = Size;
    return Type;
  };
  SmallVector<PerVertexMember, 4> Result;
  // gl_Position is always there; the others depend on the flags. Each call makes new types, so
  // callers can set names and indices on them without touching another list.
  Result.push_back({"gl_Position", new GlslType(BasicType::Float, EvqPosition, 4, false, 1, false,
                                                false, EvpqHigh)});
  if (Members.pointSize)
    Result.push_back({"gl_PointSize", new GlslType(BasicType::Float, EvqPointSize, 1, false, 1,
                                                   false, false, EvpqHigh)});
  if (Members.clip)
    Result.push_back({"gl_ClipDistance", MakeArray(EvqClipDistanceOut, Members.clipSize)});
  if (Members.cull)
    Result.push_back({"gl_CullDistance", MakeArray(EvqCullDistanceOut, Members.cullSize)});
  return Result;
}

static TypeList *buildPerVertexFields(const SymbolTable::PerVertexMembers &Members) {
  auto *memory = new TypeList();
  assert(memory && "could not allocate type list");
  for (const PerVertexMember &Member : getMembers(Members)) {
    Member.Type->setFieldName(Member.Name);
    memory->push_back({Member.Type, 0});
  }
  return memory;
}

VariableSymbol *SymbolTable::makePerVertexBlockSymbol(TypeList *Fields,
                                                      const PerVertexMembers &Members) {
  if (!Fields)
    Fields = buildPerVertexFields(Members);
  auto *Block =
      new VariableSymbol("gl_PerVertex", GlslType(Fields, "gl_PerVertex", false, EvpqHigh));
  Block->isTypeName = true;
  return Block;
}

void SymbolTable::declarePerVertexBlock(TypeList *Fields, const PerVertexMembers &Members) {
  // Any visible gl_PerVertex prevents the declaration, whatever its level. A new one goes to level
  // 0 even while inner scopes are open.
  if (!find("gl_PerVertex"))
    insert(0, makePerVertexBlockSymbol(Fields, Members));
}

VariableSymbol *SymbolTable::declarePerVertexArray(StringRef Name, unsigned Qualifier,
                                                   uint32_t Size, TypeList *Fields,
                                                   const PerVertexMembers &Members) {
  if (find(Name))
    return nullptr;
  // The symbol takes a copy of this type, so everything must be set on it before the symbol is
  // made.
  GlslType Type(Fields ? Fields : buildPerVertexFields(Members), "gl_PerVertex", true, EvpqHigh);
  Type.qualifier = Qualifier;
  Type.arraySize = Size;
  Type.setIoBlockName("gl_PerVertex");
  Type.ioBlockMember = Type.ioBlockArray = true;
  auto *Array = new VariableSymbol(Name, Type);
  insert(0, Array);
  return Array;
}

void SymbolTable::declarePerVertexMembers(const PerVertexMembers &Members) {
  int32_t Index = 0;
  for (const PerVertexMember &Member : getMembers(Members)) {
    // A gl_PointSize outside the block gets neither a block name nor an index, and the count skips
    // it: gl_Position is 0 and gl_ClipDistance is 1. Inside the block it would be 1 and
    // gl_ClipDistance 2.
    if (Member.Type->qualifier != EvqPointSize || !Members.pointSizeMemberUnnamed) {
      Member.Type->setIoBlockName(("gl_PerVertex." + Twine(Member.Name)).str());
      Member.Type->ioMemberIndex = Index++;
    }
    Member.Type->ioBlockMember = true;
    // The result is ignored on purpose of the level's rule: a member that is already declared
    // there stays as it is.
    insert(0, new VariableSymbol(Member.Name, *Member.Type));
  }
}

void SymbolTable::declarePerVertexInterface(uint32_t Stage, uint32_t InSize, uint32_t OutSize,
                                            const PerVertexMembers &Members) {
  PerVertexMembers InArrays = Members;
  // The arrays have gl_PointSize if either flag asks for it, while the block symbol follows
  // pointSize alone.
  InArrays.pointSize |= Members.pointSizeInArrays;
  switch (Stage) {
  case GlslVertex:
    declarePerVertexBlock(nullptr, Members);
    declarePerVertexMembers(Members);
    break;
  case GlslGeometry:
  case GlslTessEvaluation: {
    declarePerVertexBlock(nullptr, Members);
    declarePerVertexArray("gl_in", EvqInterfaceBlockIn, InSize, nullptr, InArrays);
    PerVertexMembers Outputs = Members;
    // With pointSize false and pointSizeMemberUnnamed true, gl_PointSize is still declared as a
    // variable here, though the block made above lacks it.
    Outputs.pointSize |= Members.pointSizeMemberUnnamed;
    declarePerVertexMembers(Outputs);
    break;
  }
  case GlslTessControl:
    // Outputs are written through gl_out here, so no loose members are declared. The two arrays
    // can differ in size but have the same members.
    declarePerVertexBlock(nullptr, Members);
    declarePerVertexArray("gl_in", EvqInterfaceBlockIn, InSize, nullptr, InArrays);
    declarePerVertexArray("gl_out", EvqInterfaceBlockOut, OutSize, nullptr, InArrays);
    break;
  default:
    break;
  }
}

} // namespace zcc
