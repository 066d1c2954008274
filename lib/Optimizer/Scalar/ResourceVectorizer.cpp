//===- ResourceVectorizer.cpp - One access in place of its neighbours -----===//
//
// A buffer is read and written up to four words or halves at a time, but shaders like to name them
// singly:
//
//   x = b[i]; y = b[i + 1]; z = b[i + 2];    =>    (x, y, z) = b[i .. i + 2];
//
// Within a block, accesses become one when
//  1. each is of up to three words or halves in a raw buffer,
//  2. all their operands are alike, but for the element and the value, and so are their sizes,
//  3. their elements follow one another and don't begin below a variable index: what lies there may
//     be outside of the buffer, and would take the others along. Where robust access is strict, so
//     would an index just below 2^32, whose neighbours begin with 0,
//  4. nothing between them writes to memory that they read, or reads what they write. Other words
//     behind the same variable index are other memory, and so are buffers that nothing overlaps.
// Reads move up to the first of them, in whichever order they stand. Writes move down to the last
// one, and only those join that follow one another.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/UnaliasedBuffers.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include <map>

using namespace llvm;

namespace zgpu {

namespace {

constexpr unsigned MostElements = 4;

/// Where calls have their operands.
struct CallForm {
  unsigned Element;       ///< the number of the first word
  unsigned Value;         ///< what is written; behind the last operand when nothing is
  uint32_t FormMask, Raw; ///< bits of the first operand that must be so
};
constexpr CallForm BufferForm = {3, 4, 6, 2}, FetchForm = {5, 7, 12, 4};

struct Access {
  CallInst *Call;
  uint32_t First; ///< the constant part of the element's number
  unsigned Count; ///< of elements
};

/// All that neighbours have in common.
using AccessKey = std::vector<uint64_t>;

/// Elements that a shader writes, with all that a read of the same row has in common with it.
struct Write {
  AccessKey Row;
  Access Elements;
};

/// Reads between which nothing is written that they want, by what they have in common.
class ReadTable {
public:
  void add(AccessKey Key, Access A) {
    auto [Known, IsNew] = Places.try_emplace(std::move(Key), Lists.size());
    if (IsNew)
      Lists.emplace_back();
    Lists[Known->second].push_back(A);
  }
  std::vector<SmallVector<Access, 4>> take() {
    Places.clear();
    return std::exchange(Lists, {});
  }

private:
  std::map<AccessKey, size_t> Places;
  std::vector<SmallVector<Access, 4>> Lists; ///< in the order of the code
};

/// Reads that become one where the earliest of them stands.
struct ReadRun {
  SmallVector<Access, MostElements> Members; ///< by their elements
  Access Earliest;
  bool IsPlaceKnown; ///< the first element's number is computed before the earliest call
};

class ResourceVectorizer : public FunctionPass {
public:
  static char ID;
  ResourceVectorizer() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Resource Vectorization Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  // Nothing changes until all runs are known, so that the order of instructions stays known, too.
  void visit(Instruction &I);
  void addLoad(CallInst &Call);
  void addFetch(CallInst &Call);
  void addStore(CallInst &Call);
  bool mayRead(const AccessKey &Row, const Access &Read, const Write &W) const;
  void endReads(ReadTable &Table, const CallForm &Form);
  void endLoads();
  void endStores();

  void mergeReads(const ReadRun &Run);
  void mergeStores(ArrayRef<Access> Run);

  ReadTable Loads, Fetches;
  SmallVector<Write, 16> Writes; ///< since the first of Loads, and all of Stores
  SmallVector<BufferPlace, 4> Unaliased;
  AccessKey StoreKey;
  SmallVector<Access, MostElements> Stores; ///< one behind the other
  std::vector<ReadRun> ReadRuns;
  std::vector<SmallVector<Access, MostElements>> StoreRuns;
  SmallVector<Instruction *, 16> Dead;
};

} // namespace

//===----------------------------------------------------------------------===//
// Which accesses fit together
//===----------------------------------------------------------------------===//

/// The number in a coordinate, which can be a vector with nothing else in it.
static Value *getElementNumber(Value *Coordinate) {
  auto *Insert = dyn_cast<InsertElementInst>(Coordinate);
  if (!Insert)
    return Coordinate;
  auto *Rest = dyn_cast<Constant>(Insert->getOperand(0));
  auto *Lane = dyn_cast<ConstantInt>(Insert->getOperand(2));
  return Rest && (Rest->isNullValue() || isa<UndefValue>(Rest)) && Lane && Lane->isZero()
             ? Insert->getOperand(1)
             : Coordinate;
}

/// Tells elements apart between which the number may wrap, by the row to which they belong. Rows
/// are as long as all terms are aligned.
static uint64_t getRowWithoutWrap(const AddressTerms &Number, const Value *Whole, const Module &M) {
  constexpr uint64_t Any = ~0ull;
  const DataLayout &DL = M.getDataLayout();
  if (Number.isConstant() || !M.getNamedMetadata(ModuleName::ReadsZerosOutside) ||
      getIndexRange(Whole, DL).getUnsignedMax().ult(UINT32_MAX - MostElements))
    return Any;
  unsigned Zeros = 31;
  for (auto [V, Scale] : Number.Terms) {
    const unsigned OfValue =
        V->getType()->isIntegerTy() ? gpuKnownBits(V, DL).countMinTrailingZeros() : 0;
    Zeros = std::min<unsigned>(Zeros, OfValue + countTrailingZeros(Scale));
  }
  return uint32_t(Number.Offset) >> Zeros;
}

/// Neighbours are of one type.
static Optional<std::pair<AccessKey, Access>> describe(CallInst &Call, const CallForm &Form,
                                                       Type *T, unsigned Count) {
  auto *Flags = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  if (!Flags || (Flags->getZExtValue() & Form.FormMask) != Form.Raw)
    return None;
  Value *Coordinate = Call.getArgOperand(Form.Element), *Whole = getElementNumber(Coordinate);
  AddressTerms Number = decomposeAddressTerms(Whole, Call.getModule()->getDataLayout());
  if (int32_t(Number.Offset) < 0)
    return None;

  AccessKey Key;
  auto Add = [&](const void *Part) { Key.push_back(reinterpret_cast<uintptr_t>(Part)); };
  for (unsigned I = 0; I != Call.arg_size(); ++I)
    if (I != Form.Element && I != Form.Value)
      Add(Call.getArgOperand(I));
  Add(Coordinate->getType());
  Add(T);
  Key.push_back(getRowWithoutWrap(Number, Whole, *Call.getModule()));
  llvm::sort(Number.Terms);
  for (auto [V, Scale] : Number.Terms) {
    Add(V);
    Key.push_back(Scale);
  }
  return std::make_pair(std::move(Key), Access{&Call, uint32_t(Number.Offset), Count});
}

/// A vector that is no longer than a buffer gives at once.
static bool isShortRow(const FixedVectorType *T) {
  return T && T->getNumElements() < MostElements &&
         (T->getScalarSizeInBits() == 32 || T->getScalarSizeInBits() == 16);
}

/// Words are the same, whatever is in them.
static Optional<std::pair<AccessKey, Access>> describeBits(CallInst &Call,
                                                           const FixedVectorType &T) {
  Type *Bits = IntegerType::get(Call.getContext(), T.getScalarSizeInBits());
  return describe(Call, BufferForm, Bits, T.getNumElements());
}

void ResourceVectorizer::addLoad(CallInst &Call) {
  auto *T = dyn_cast<FixedVectorType>(Call.getType());
  auto Found = isShortRow(T) ? describeBits(Call, *T) : None;
  if (!Found)
    return endStores();
  if (any_of(Writes, [&](const Write &W) { return mayRead(Found->first, Found->second, W); })) {
    endStores();
    endLoads();
  }
  Loads.add(std::move(Found->first), Found->second);
}

/// A fetch gives four words anyhow. It can serve others when it only needs the first one itself.
void ResourceVectorizer::addFetch(CallInst &Call) {
  const unsigned Bits = Call.getType()->getScalarSizeInBits();
  auto IsFirstWord = [](const User *U) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Lane = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    return Lane && Lane->isZero();
  };
  if ((Bits != 32 && Bits != 16) || !all_of(Call.users(), IsFirstWord))
    return;
  if (auto Found = describe(Call, FetchForm, Call.getType(), 1))
    Fetches.add(std::move(Found->first), Found->second);
}

void ResourceVectorizer::addStore(CallInst &Call) {
  constexpr unsigned MostWrites = 32; // that each read is compared with
  auto *T = dyn_cast<FixedVectorType>(Call.getArgOperand(BufferForm.Value)->getType());
  auto Written = T ? describeBits(Call, *T) : None;
  if (!Written || Writes.size() == MostWrites) {
    endStores();
    endLoads();
  }
  if (Written)
    Writes.push_back({std::move(Written->first), Written->second});

  const unsigned Count = T ? T->getNumElements() : MostElements;
  auto Found = isShortRow(T) ? describe(Call, BufferForm, T->getScalarType(), Count) : None;
  const bool Fits = Found && !Stores.empty() && StoreKey == Found->first &&
                    Stores.back().First + Stores.back().Count == Found->second.First &&
                    Found->second.First + Count - Stores.front().First <= MostElements;
  if (!Fits)
    endStores();
  if (!Found)
    return;
  StoreKey = std::move(Found->first);
  Stores.push_back(Found->second);
}

//===----------------------------------------------------------------------===//
// What keeps them apart
//===----------------------------------------------------------------------===//

static Optional<BufferPlace> getBuffer(const CallInst &Call) {
  const auto *Heap = dyn_cast<ConstantInt>(Call.getArgOperand(1)),
             *Number = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  if (!Heap || !Number)
    return None;
  return BufferPlace{Heap->isMinusOne() ? 0 : uint32_t(Heap->getZExtValue()),
                     uint32_t(Number->getZExtValue())};
}

/// May the read want what is written?
bool ResourceVectorizer::mayRead(const AccessKey &Row, const Access &Read, const Write &W) const {
  if (Row == W.Row)
    return Read.First < W.Elements.First + W.Elements.Count &&
           W.Elements.First < Read.First + Read.Count;
  const auto From = getBuffer(*Read.Call), To = getBuffer(*W.Elements.Call);
  return !From || !To || *From == *To ||
         !(is_contained(Unaliased, *From) || is_contained(Unaliased, *To));
}

/// May I meet what a shader writes to buffers?
static bool touchesBuffers(const Instruction &I) {
  if (!I.mayReadOrWriteMemory())
    return false;
  if (const Value *Pointer = getLoadStorePointerOperand(&I)) {
    const unsigned Space = Pointer->getType()->getPointerAddressSpace();
    return Space == AddressSpace::Global || Space == AddressSpace::Generic;
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_unroll_begin:
  case Intrinsic::zgpu_unroll_end:
  case Intrinsic::zgpu_unroll_fence:
    return false;
  default:
    return true;
  }
}

void ResourceVectorizer::visit(Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_load_uav:
    return addLoad(cast<CallInst>(I));
  case Intrinsic::zgpu_store_uav:
    return addStore(cast<CallInst>(I));
  case Intrinsic::zgpu_isample:
    if (getTargetFeatureFlag(ChipFlag::ZF_FETCHES_VECTORS))
      addFetch(cast<CallInst>(I));
    return;
  }
  if (!touchesBuffers(I))
    return;
  endStores();
  if (I.mayWriteToMemory())
    endLoads();
}

void ResourceVectorizer::endLoads() {
  endReads(Loads, BufferForm);
  Writes.clear();
}

void ResourceVectorizer::endReads(ReadTable &Table, const CallForm &Form) {
  for (SmallVector<Access, 4> &List : Table.take()) {
    llvm::stable_sort(List, [](const Access &A, const Access &B) { return A.First < B.First; });
    for (size_t I = 0, End; I < List.size(); I = End) {
      uint32_t Next = List[I].First + List[I].Count;
      for (End = I + 1; End != List.size() && List[End].First == Next; ++End) {
        Next += List[End].Count;
        if (Next - List[I].First > MostElements)
          break;
      }
      if (End - I == 1)
        continue;
      ReadRun Run;
      Run.Members.assign(&List[I], &List[I] + (End - I));
      Run.Earliest = *std::min_element(
          Run.Members.begin(), Run.Members.end(),
          [](const Access &A, const Access &B) { return A.Call->comesBefore(B.Call); });
      auto *Place = dyn_cast<Instruction>(List[I].Call->getArgOperand(Form.Element));
      Run.IsPlaceKnown = !Place || Place->getParent() != List[I].Call->getParent() ||
                         Place->comesBefore(Run.Earliest.Call);
      ReadRuns.push_back(std::move(Run));
    }
  }
}

void ResourceVectorizer::endStores() {
  if (Stores.size() > 1)
    StoreRuns.push_back(std::move(Stores));
  Stores.clear();
}

//===----------------------------------------------------------------------===//
// Merging
//===----------------------------------------------------------------------===//

/// Coordinate minus Distance, in whichever form it has.
static Value *moveBack(IRBuilder<> &Builder, Value *Coordinate, uint32_t Distance) {
  Constant *Step = Builder.getInt32(Distance);
  if (Coordinate->getType()->isVectorTy())
    Step = ConstantExpr::getInsertElement(Constant::getNullValue(Coordinate->getType()), Step,
                                          Builder.getInt32(0));
  return Builder.CreateSub(Coordinate, Step);
}

void ResourceVectorizer::mergeReads(const ReadRun &Run) {
  CallInst *Old = Run.Earliest.Call;
  IRBuilder<> Builder(Old);
  const bool IsLoad = getIntrinsicID(Old) == Intrinsic::zgpu_load_uav;
  const unsigned Element = (IsLoad ? BufferForm : FetchForm).Element;
  const Access &First = Run.Members.front();
  SmallVector<Value *, 8> Operands(Old->args());
  Operands[Element] = Run.IsPlaceKnown ? First.Call->getArgOperand(Element)
                                       : moveBack(Builder, Old->getArgOperand(Element),
                                                  Run.Earliest.First - First.First);
  Function *Callee = Old->getCalledFunction();
  if (IsLoad)
    Callee = Intrinsic::getDeclaration(
        Old->getModule(), Intrinsic::zgpu_load_uav,
        {FixedVectorType::get(Old->getType()->getScalarType(),
                              Run.Members.back().First + Run.Members.back().Count - First.First),
         Operands[Element]->getType()});
  CallInst *Wide = Builder.CreateCall(Callee, Operands);
  Wide->copyMetadata(*Old);

  for (const Access &Part : Run.Members) {
    CallInst *Single = Part.Call;
    Type *T = Single->getType();
    const uint32_t FirstLane = Part.First - First.First;
    auto GetWord = [&](uint64_t Lane) {
      return Builder.CreateBitCast(Builder.CreateExtractElement(Wide, FirstLane + Lane),
                                   T->getScalarType());
    };
    for (User *U : make_early_inc_range(Single->users())) {
      auto *Extract = dyn_cast<ExtractElementInst>(U);
      auto *Lane = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
      if (!Lane || Lane->getZExtValue() >= Part.Count)
        continue;
      Extract->replaceAllUsesWith(GetWord(Lane->getZExtValue()));
      Extract->setOperand(0, UndefValue::get(T));
      Dead.push_back(Extract);
    }
    if (!Single->use_empty()) {
      Value *Whole = UndefValue::get(T);
      for (unsigned Lane = 0; Lane != Part.Count; ++Lane)
        Whole = Builder.CreateInsertElement(Whole, GetWord(Lane), Lane);
      Single->replaceAllUsesWith(Whole);
    }
    Dead.push_back(Single);
  }
}

void ResourceVectorizer::mergeStores(ArrayRef<Access> Run) {
  CallInst *First = Run.front().Call;
  IRBuilder<> Builder(Run.back().Call);
  Type *T = First->getArgOperand(BufferForm.Value)->getType()->getScalarType();
  const unsigned Count = Run.back().First + Run.back().Count - Run.front().First;
  Value *Data = UndefValue::get(FixedVectorType::get(T, Count));
  unsigned Lane = 0;
  for (const Access &Part : Run) {
    Value *Written = Part.Call->getArgOperand(BufferForm.Value);
    for (unsigned I = 0; I != Part.Count; ++I) {
      Value *Word = findScalarElement(Written, I);
      Data = Builder.CreateInsertElement(
          Data, Word ? Word : Builder.CreateExtractElement(Written, I), Lane++);
    }
    Dead.push_back(Part.Call);
  }
  SmallVector<Value *, 8> Operands(First->args());
  Operands[BufferForm.Value] = Data;
  Function *Callee =
      Intrinsic::getDeclaration(First->getModule(), Intrinsic::zgpu_store_uav,
                                {Operands[BufferForm.Element]->getType(), Data->getType()});
  Builder.CreateCall(Callee, Operands)->copyMetadata(*First);
}

bool ResourceVectorizer::runOnFunction(Function &F) {
  Unaliased = getUnaliasedBuffers(*F.getParent());
  for (BasicBlock &Block : F) {
    for (Instruction &I : Block)
      visit(I);
    endStores();
    endLoads();
    endReads(Fetches, FetchForm);
  }
  for (const ReadRun &Run : ReadRuns)
    mergeReads(Run);
  for (ArrayRef<Access> Run : StoreRuns)
    mergeStores(Run);
  for (Instruction *I : Dead)
    I->eraseFromParent();
  const bool Changed = !Dead.empty();
  ReadRuns.clear();
  StoreRuns.clear();
  Dead.clear();
  return Changed;
}

char ResourceVectorizer::ID = 0;
static PassEntry<ResourceVectorizer> Entry("ResourceVectorizer", "Vectorize resources intrinsics");

FunctionPass *createResourceVectorizerPass() { return new ResourceVectorizer; }

bool vectorizeResources(Function &F) { return ResourceVectorizer().runOnFunction(F); }

} // namespace zgpu
