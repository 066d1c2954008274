//===- LowerInt64InputOutput.cpp - Integers between stages travel as words ---===//
//
// What goes through the rasteriser has components of 32 bits. An integer of another size that a
// fragment shader reads becomes one or two of them, on both sides. The same holds for attributes of
// 64 bits:
//
//   flat in u64vec2 v;  x = v.y;     =>     flat in uvec4 v_i32;  x = the last two of v_i32
//   flat in u64vec3 v;               =>     flat in uvec4 v_i32[2];
//   flat in u16vec2 v;               =>     flat in uvec2 v_i32;
//
// The driver's records follow: the variable is now called v_i32. Between other stages vertices
// lie in memory, where the size is no trouble.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Program/Passes/Passes.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

class LowerInt64InputOutput : public ModulePass {
public:
  static char ID;
  LowerInt64InputOutput() : ModulePass(ID) {}
  LowerInt64InputOutput(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols, uint32_t Inputs,
                        uint32_t Outputs)
      : ModulePass(ID), Updater(&Updater), Symbols(&Symbols), Inputs(Inputs), Outputs(Outputs) {}
  StringRef getPassName() const override { return "RODeza Lower Int64 Input Output"; }
  bool runOnModule(Module &M) override;

private:
  GlobalVariable *replaceGlobal(GlobalVariable &Old);
  void replaceRecord(Module &M, StringRef List, GlobalVariable &Old, GlobalVariable &New);
  void adaptDriverSymbols(GlobalVariable &Old, Type *NewType);
  bool isBuiltIn(const MDNode &Record) const;

  ModuleUpdaterHelper *Updater = nullptr;
  StageSymbolTable *Symbols = nullptr;
  uint32_t Inputs = 0, Outputs = 0; ///< sizes of integers that can't travel there
};

} // namespace

//===----------------------------------------------------------------------===//
// Types and values
//===----------------------------------------------------------------------===//

namespace {

constexpr unsigned LocationSize = 4; ///< components

/// What an array holds, also one of arrays.
Type *getElementType(Type *T) {
  while (auto *Array = dyn_cast<ArrayType>(T))
    T = Array->getElementType();
  return T;
}

bool isOfSize(Type *T, uint32_t Sizes) {
  Type *Number = getElementType(T)->getScalarType();
  return Number->isIntegerTy() && Number->getIntegerBitWidth() & Sizes;
}

/// The same values in words. Three and four components of 64 bits take two locations. Members of
/// structures are variables of their own.
Type *lowerType(Type *T) {
  if (auto *Array = dyn_cast<ArrayType>(T))
    return ArrayType::get(lowerType(Array->getElementType()), Array->getNumElements());
  Type *Word = Type::getInt32Ty(T->getContext());
  const unsigned Count = getVectorLength(T) * divideCeil(T->getScalarSizeInBits(), 32);
  if (Count > LocationSize)
    return ArrayType::get(FixedVectorType::get(Word, LocationSize), 2);
  return FixedVectorType::get(Word, Count);
}

/// Accesses to a variable that is in words now.
class WordAccess {
public:
  WordAccess(IRBuilder<> &Builder, const GlobalVariable &Old, const Constant &NewPointer)
      : Builder(Builder), DL(Old.getParent()->getDataLayout()),
        Element(getElementType(Old.getValueType())),
        Number(cast<IntegerType>(Element->getScalarType())),
        WordsPerNumber(divideCeil(Number->getBitWidth(), 32)),
        AddressSpace(NewPointer.getType()->getPointerAddressSpace()) {}

  /// Offset is that in the old variable.
  Value *load(Type *T, uint64_t Offset) const;
  void store(Value *V, uint64_t Offset) const;

private:
  unsigned countNumbers(Type *T) const {
    return T->getPrimitiveSizeInBits() / Number->getBitWidth();
  }
  Constant *getPointer(uint64_t Offset, unsigned FirstWord, unsigned Count) const;
  /// Calls Do with the first word and the number of words in each location that T takes.
  void forEachLocation(Type *T, function_ref<void(unsigned, unsigned)> Do) const {
    const unsigned Count = countNumbers(T) * WordsPerNumber;
    for (unsigned First = 0; First < Count; First += LocationSize)
      Do(First, std::min(LocationSize, Count - First));
  }

  IRBuilder<> &Builder;
  const DataLayout &DL;
  Type *Element;
  IntegerType *Number;
  unsigned WordsPerNumber, AddressSpace;
};

Constant *WordAccess::getPointer(uint64_t Offset, unsigned FirstWord, unsigned Count) const {
  constexpr unsigned WordBytes = 4;
  const uint64_t OldSize = DL.getTypeAllocSize(Element);
  const uint64_t Numbers = Offset % OldSize / DL.getTypeAllocSize(Number);
  const uint64_t Place = Offset / OldSize * DL.getTypeAllocSize(lowerType(Element)) +
                         WordBytes * (Numbers * WordsPerNumber + FirstWord);
  Type *T = FixedVectorType::get(Builder.getInt32Ty(), Count);
  return ConstantExpr::getIntToPtr(Builder.getInt32(Place), T->getPointerTo(AddressSpace));
}

Value *WordAccess::load(Type *T, uint64_t Offset) const {
  if (auto *Array = dyn_cast<ArrayType>(T)) {
    Value *All = UndefValue::get(T);
    const uint64_t Size = DL.getTypeAllocSize(Array->getElementType());
    for (unsigned I = 0; I != Array->getNumElements(); ++I)
      All = Builder.CreateInsertValue(All, load(Array->getElementType(), Offset + I * Size), I);
    return All;
  }
  // Word by word: the link counts the components that are read.
  const unsigned Count = countNumbers(T);
  Value *Words =
      UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), Count * WordsPerNumber));
  forEachLocation(T, [&](unsigned First, unsigned Size) {
    Constant *Pointer = getPointer(Offset, First, Size);
    Value *Part =
        Builder.CreateAlignedLoad(Pointer->getType()->getPointerElementType(), Pointer, Align(4));
    for (unsigned W = 0; W != Size; ++W)
      Words = Builder.CreateInsertElement(Words, Builder.CreateExtractElement(Part, W), First + W);
  });
  if (Number->getBitWidth() < 32)
    Words = Builder.CreateTrunc(Words, FixedVectorType::get(Number, Count));
  return Builder.CreateBitCast(Words, T);
}

void WordAccess::store(Value *V, uint64_t Offset) const {
  Type *T = V->getType();
  if (auto *Array = dyn_cast<ArrayType>(T)) {
    const uint64_t Size = DL.getTypeAllocSize(Array->getElementType());
    for (unsigned I = 0; I != Array->getNumElements(); ++I)
      store(Builder.CreateExtractValue(V, I), Offset + I * Size);
    return;
  }
  const unsigned Count = countNumbers(T);
  Type *Words = FixedVectorType::get(Builder.getInt32Ty(), Count * WordsPerNumber);
  if (Number->getBitWidth() < 32)
    V = Builder.CreateZExt(Builder.CreateBitCast(V, FixedVectorType::get(Number, Count)), Words);
  V = Builder.CreateBitCast(V, Words);
  forEachLocation(T, [&](unsigned First, unsigned Size) {
    // A location that belongs to a longer vector is written as a whole.
    const unsigned Padding = First ? LocationSize - Size : 0;
    Builder.CreateAlignedStore(
        Builder.CreateShuffleVector(V, createSequentialMask(First, Size, Padding)),
        getPointer(Offset, First, Size + Padding), Align(4));
  });
}

/// Components of a variable's register.
uint32_t countComponents(Type *T) { return getVectorLength(getElementType(T)); }

/// Elements of an array, also of one of arrays; 1 for all else.
uint32_t countElements(Type *T) {
  uint32_t Count = 1;
  for (; auto *Array = dyn_cast<ArrayType>(T); T = Array->getElementType())
    Count *= Array->getNumElements();
  return Count;
}

} // namespace

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

void LowerInt64InputOutput::replaceRecord(Module &M, StringRef List, GlobalVariable &Old,
                                          GlobalVariable &New) {
  constexpr unsigned ComponentMaskShift = 18, IdShift = 8;
  NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes)
    return;
  for (MDNode *Node : Nodes->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (Info.Var != &Old)
      continue;
    const uint32_t Count = countComponents(New.getValueType());
    Info.Var = &New;
    Info.ElementCount = Count;
    Info.IdWord = getSymbolTypeCode(Count, /*IsHalf=*/false, /*IsInteger=*/true) |
                  Info.getId() << IdShift | ((1u << std::min(Count, 4u)) - 1) << ComponentMaskShift;
    replaceInNamedLists(M, Node, ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
    return;
  }
}

/// The hardware gives some of these, such as the sample's number, in 16 bits. The driver's tables
/// lack those that it needn't know, and the records those that come as varyings.
bool LowerInt64InputOutput::isBuiltIn(const MDNode &Record) const {
  ZGPUSymbolInfo Info;
  ZGPUSymbolInfo::readFromMDNode(&Record, Info);
  if (Info.Category == LGT_BUILTIN_INPUT)
    return true;
  if (!Symbols)
    return false;
  const auto HasName = [&](const GL_SYMBOL &Symbol) {
    return Symbol.getName() == Info.Var->getName();
  };
  return any_of((*Symbols)[SymbolKind::BuiltInInput], HasName) ||
         any_of((*Symbols)[SymbolKind::BuiltInOutput], HasName);
}

void LowerInt64InputOutput::adaptDriverSymbols(GlobalVariable &Old, Type *NewType) {
  const bool IsNowArray =
      NewType->isArrayTy() && countElements(NewType) != countElements(Old.getValueType());
  for (uint32_t Kind :
       {SymbolKind::Input, SymbolKind::Output, SymbolKind::PatchInput, SymbolKind::PatchOutput})
    for (GL_SYMBOL &Symbol : (*Symbols)[Kind]) {
      if (Symbol.getName() != Old.getName())
        continue;
      char *Name = duplicateString((Symbol.getName() + "_i32").str());
      delete[] Symbol.name;
      Symbol.name = Name;
      if (Kind == SymbolKind::Output)
        Updater->setTypeInMemory(Name, getElementType(Old.getValueType()));
      // Others can lie behind it in its location.
      if (getElementType(Old.getValueType())->getScalarSizeInBits() == 64)
        Symbol.dataType = countComponents(NewType) == 2 ? DriverType::GL_UNSIGNED_INT_VEC2
                                                        : DriverType::GL_UNSIGNED_INT_VEC4;
      if (!IsNowArray)
        continue;
      Symbol.flags |= RecordFlag::Array;
      Symbol.arraySize = Symbol.declaredArraySize = Symbol.numLocations = countElements(NewType);
      // All dimensions are one now.
      Symbol.numDimensions = std::min<uint8_t>(Symbol.numDimensions, 1);
      if (Symbol.numDimensions && Symbol.arrayDimensions)
        Symbol.arrayDimensions[0] = Symbol.arraySize;
    }
}

/// The nodes of the list begin with their variable.
static void replaceInList(NamedMDNode &List, const GlobalVariable &Old, GlobalVariable &New) {
  for (unsigned I = 0; I != List.getNumOperands(); ++I) {
    SmallVector<Metadata *, 8> Operands(List.getOperand(I)->operands());
    if (mdconst::dyn_extract_or_null<GlobalVariable>(Operands.front()) != &Old)
      continue;
    Operands.front() = ConstantAsMetadata::get(&New);
    List.setOperand(I, MDNode::get(New.getContext(), Operands));
  }
}

GlobalVariable *LowerInt64InputOutput::replaceGlobal(GlobalVariable &Old) {
  Module &M = *Old.getParent();
  Type *T = lowerType(Old.getValueType());
  auto *New = new GlobalVariable(M, T, Old.isConstant(), Old.getLinkage(),
                                 Constant::getNullValue(T), Old.getName() + "_i32", nullptr,
                                 Old.getThreadLocalMode(), Old.getAddressSpace());
  New->setAlignment(Old.getAlign());
  replaceRecord(M, ModuleName::SymbolsInput, Old, *New);
  replaceRecord(M, ModuleName::SymbolsOutput, Old, *New);
  if (NamedMDNode *Captures = M.getNamedMetadata(ModuleName::TransformFeedback))
    replaceInList(*Captures, Old, *New);
  if (Symbols)
    adaptDriverSymbols(Old, T);
  if (getElementType(Old.getValueType())->getScalarSizeInBits() == 64 &&
      !M.getModuleFlag(ModuleName::HasI64Inoutnamedptr))
    M.addModuleFlag(Module::Error, ModuleName::HasI64Inoutnamedptr, 1);
  return New;
}

/// Mesh shaders write by calls, with the number of the element and its component.
static void writeWords(CallInst &Call, GlobalVariable &New, bool TakesTwoLocations) {
  enum Operand { Variable, Number, Vertex, Element, Component };
  IRBuilder<> Builder(&Call);
  Value *V = Call.getArgOperand(Number);
  const unsigned NumWords = divideCeil(V->getType()->getIntegerBitWidth(), 32);
  SmallVector<Value *, 8> Arguments(Call.args());
  Arguments[Variable] = &New;
  for (unsigned I = 0; I != NumWords; ++I) {
    Arguments[Number] =
        Builder.CreateZExtOrTrunc(I ? Builder.CreateLShr(V, 32) : V, Builder.getInt32Ty());
    Value *Word = Builder.CreateAdd(
        Builder.CreateMul(Call.getArgOperand(Component), Builder.getInt32(NumWords)),
        Builder.getInt32(I));
    Arguments[Component] = Word;
    if (TakesTwoLocations) {
      Arguments[Component] = Builder.CreateURem(Word, Builder.getInt32(LocationSize));
      Arguments[Element] =
          Builder.CreateAdd(Builder.CreateMul(Call.getArgOperand(Element), Builder.getInt32(2)),
                            Builder.CreateUDiv(Word, Builder.getInt32(LocationSize)));
    }
    Builder.CreateCall(zgpu::Intrinsic::getDeclaration(
                           Call.getModule(), zgpu::Intrinsic::zgpu_set_mesh_attr,
                           {New.getType(), Builder.getInt32Ty(), Arguments[Vertex]->getType()}),
                       Arguments);
  }
  Call.eraseFromParent();
}

/// Reads at the corners of a triangle ask where the input lies, and take it from there word by
/// word. A number of 64 bits is as large as its words.
static void queryWords(CallInst &Query, GlobalVariable &New) {
  IRBuilder<> Builder(&Query);
  Type *Pointer =
      getElementType(New.getValueType())
          ->getPointerTo(
              ModuleUpdaterHelper::getPointerTo(New)->getType()->getPointerAddressSpace());
  SmallVector<Value *, 3> Arguments(Query.args());
  Arguments[0] =
      Builder.CreateIntToPtr(Builder.CreatePtrToInt(Arguments[0], Builder.getInt32Ty()), Pointer);
  CallInst *Place = Builder.CreateCall(
      zgpu::Intrinsic::getDeclaration(Query.getModule(), zgpu::Intrinsic::zgpu_get_sym_loc_by_enum,
                                      {Query.getType(), Pointer, Arguments[1]->getType()}),
      Arguments);
  Place->setAttributes(Query.getAttributes());
  Query.replaceAllUsesWith(Place);
  Query.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

bool LowerInt64InputOutput::runOnModule(Module &M) {
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Bases || !Updater || (!Inputs && !Outputs))
    return false;
  SmallPtrSet<const GlobalVariable *, 16> Wide;
  for (auto [Sizes, Name] : {std::make_pair(Inputs, StringRef(ModuleName::SymbolsInput)),
                             std::make_pair(Outputs, StringRef(ModuleName::SymbolsOutput))})
    if (const NamedMDNode *List = Sizes ? M.getNamedMetadata(Name) : nullptr)
      for (const MDNode *Node : List->operands())
        if (auto *Global = getListedVariable(Node);
            Global && isOfSize(Global->getValueType(), Sizes) && !isBuiltIn(*Node))
          Wide.insert(Global);
  if (Wide.empty())
    return false;

  SmallVector<std::pair<Instruction *, GlobalVariable *>, 16> Accesses;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (GlobalVariable *Base = getAccessedBase(I, Bases); Wide.contains(Base))
        Accesses.emplace_back(&I, Base);

  MapVector<GlobalVariable *, GlobalVariable *> Replaced;
  for (auto [I, Old] : Accesses) {
    GlobalVariable *&New = Replaced[Old];
    if (!New)
      New = replaceGlobal(*Old);
    IRBuilder<> Builder(I);
    Value *Pointer = getLoadStorePointerOperand(I);
    const uint64_t Offset = getConstantPointerOffset(Pointer);
    const WordAccess Words(Builder, *Old, *Updater->getPointerTo(*New));
    if (auto *Load = dyn_cast<LoadInst>(I))
      Load->replaceAllUsesWith(Words.load(Load->getType(), Offset));
    else
      Words.store(cast<StoreInst>(I)->getValueOperand(), Offset);
    I->eraseFromParent();
    RecursivelyDeleteTriviallyDeadInstructions(Pointer);
  }
  if (NamedMDNode *AtCorners = M.getNamedMetadata(ModuleName::SymbolsPervertexKHR))
    for (GlobalVariable &Old : make_early_inc_range(M.globals())) {
      SmallVector<CallInst *, 8> Queries;
      if (Wide.contains(&Old) && getElementType(Old.getValueType())->getScalarSizeInBits() == 64)
        Updater->collectSymbolLocationQueries(&Old, Queries);
      if (Queries.empty())
        continue;
      GlobalVariable *&New = Replaced[&Old];
      if (!New)
        New = replaceGlobal(Old);
      replaceInList(*AtCorners, Old, *New);
      for (CallInst *Query : Queries)
        queryWords(*Query, *New);
    }
  for (Function &F : M)
    for (Instruction &I : make_early_inc_range(instructions(F)))
      if (getIntrinsicID(&I) == zgpu::Intrinsic::zgpu_set_mesh_attr) {
        auto &Call = cast<CallInst>(I);
        auto *Old = dyn_cast<GlobalVariable>(getUnderlyingObject(Call.getArgOperand(0), 0));
        if (GlobalVariable *New = Replaced.lookup(Old))
          writeWords(Call, *New,
                     countElements(New->getValueType()) != countElements(Old->getValueType()));
      }
  for (auto [Old, New] : Replaced) {
    Old->removeDeadConstantUsers();
    if (Old->use_empty()) // a mesh shader can have cleared it before it writes
      eraseGlobal(Old);
  }
  return !Replaced.empty();
}

char LowerInt64InputOutput::ID = 0;
static PassEntry<LowerInt64InputOutput> Entry("LowerInt64InputOutput",
                                              "RODeza Lower Int64 Input Output");

ModulePass *createLowerInt64InputOutputPass(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols,
                                            uint32_t Inputs, uint32_t Outputs) {
  return new LowerInt64InputOutput(Updater, Symbols, Inputs, Outputs);
}

} // namespace zcc
