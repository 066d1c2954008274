//===- NeighbouringAccesses.cpp - Memory is accessed by fours -------------===//
//
// An instruction reads or writes up to four elements that follow one another, in global memory or
// in what a work group shares:
//
//   %a = load float, %p                 %v = load <3 x float>, %p
//   %b = load float, %p + 4         =>  %a = extractelement %v, 0
//   %c = load float, %p + 8             ...
//
// The loads must stand in one block, not far from each other, with no write between them to what
// they read. Elements of vectors that nobody uses aren't read. Stores go together when nobody reads
// or writes there between them, and each has a value of its own: equal ones would need copies.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned MostElements = 4;
/// All registers are taken from the first load on, so the others must follow soon.
static constexpr unsigned FarthestNeighbour = 128; // instructions

namespace {

/// Where an address leads: a number of bytes behind a base.
struct Place {
  Value *Base;
  int64_t Offset = 0;
};

/// An element that a load reads.
struct Element {
  int64_t Offset; ///< in bytes, from the common base
  LoadInst *Load;
  unsigned Lane;
};

/// Stores behind one base, with nothing else between them that touches memory.
struct StoreRow {
  Value *Base = nullptr;
  Type *Pointer = nullptr, *Ty = nullptr; ///< to an element, and of one
  struct Entry {
    int64_t Offset;
    StoreInst *Store;
  };
  SmallVector<Entry, 8> Stores;
};

class NeighbouringAccesses : public FunctionPass {
public:
  static char ID;
  NeighbouringAccesses() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Access neighbours in memory at once"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<AAResultsWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  /// By the base of their addresses, and the type of a pointer to one of their elements.
  using Groups = MapVector<std::pair<Value *, Type *>, SmallVector<Element, 8>>;
  /// Loads that may all move up to the first of them.
  struct Stretch {
    Groups Loads;
    /// Between them, to other places. So are those that may still move down behind the first.
    SmallVector<StoreInst *, 8> Writes;
  };
  bool isApart(LoadInst &Load, StoreInst &Store) const;
  void add(LoadInst &Load, Groups &To) const;
  bool merge(Groups &Loads);
  bool mergeRow(ArrayRef<Element> Row);
  void readAtOnce(ArrayRef<Element> Run);
  bool mergeStores(StoreRow &Row);

  const DataLayout *DL = nullptr;
  AAResults *Aliases = nullptr;
};

} // namespace

static Place findPlace(Value *Pointer, const DataLayout &DL) {
  Place P;
  P.Base = GetPointerBaseWithConstantOffset(Pointer, P.Offset, DL);
  Value *Sum;
  if (match(P.Base, m_IntToPtr(m_Value(Sum))) &&
      Sum->getType() == DL.getIntPtrType(P.Base->getType()))
    for (const APInt *Number;; P.Offset += Number->getSExtValue()) {
      P.Base = Sum;
      if (!match(P.Base, m_Add(m_Value(Sum), m_APInt(Number))))
        break;
    }
  if (auto *Number = dyn_cast<ConstantInt>(P.Base)) {
    P.Offset += Number->getSExtValue();
    P.Base = ConstantPointerNull::get(cast<PointerType>(Pointer->getType()));
  }
  return P;
}

/// Memories can have the same numbers as addresses.
template <typename Access> static Type *getElementPointer(const Access &I) {
  return getLoadStoreType(const_cast<Access *>(&I))
      ->getScalarType()
      ->getPointerTo(I.getPointerAddressSpace());
}

/// Is it a plain access to numbers?
template <typename Access> static bool isCandidate(const Access &I) {
  Type *Whole = getLoadStoreType(const_cast<Access *>(&I)), *Ty = Whole->getScalarType();
  auto *Vector = dyn_cast<FixedVectorType>(Whole);
  const unsigned Bits = Ty->isPointerTy() ? 0 : Ty->getScalarSizeInBits();
  const unsigned Space = I.getPointerAddressSpace();
  if (!I.isSimple() || (Space != AddressSpace::Global && Space != AddressSpace::Local) ||
      (Bits != 16 && Bits != 32) || I.getAlign().value() < Bits / 8 || Whole->isAggregateType() ||
      (Vector && Vector->getNumElements() > MostElements))
    return false;
  SmallVector<std::pair<unsigned, MDNode *>, 2> Marks; // some say how to do it
  I.getAllMetadataOtherThanDebugLoc(Marks);
  return all_of(Marks, [](const auto &Mark) { return Mark.first == LLVMContext::MD_tbaa; });
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

/// The elements from the first to the last that somebody uses, as a mask; 0 when a vector is used
/// as a whole.
static unsigned getUsedElements(const LoadInst &Load) {
  auto *Vector = dyn_cast<FixedVectorType>(Load.getType());
  if (!Vector)
    return 1;
  unsigned Used = 0;
  for (const User *U : Load.users()) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Lane = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (!Lane || Lane->getValue().uge(Vector->getNumElements()))
      return 0;
    Used |= 1u << Lane->getZExtValue();
  }
  return Used ? (2u << Log2_32(Used)) - (1u << countTrailingZeros(Used)) : 0;
}

void NeighbouringAccesses::add(LoadInst &Load, Groups &To) const {
  const Place P = findPlace(Load.getPointerOperand(), *DL);
  Type *Ty = Load.getType()->getScalarType();
  const unsigned Used = getUsedElements(Load), Size = DL->getTypeStoreSize(Ty);
  for (unsigned Lane = 0; Used >> Lane; ++Lane)
    if (Used >> Lane & 1)
      To[{P.Base, getElementPointer(Load)}].push_back(
          {P.Offset + int64_t(Lane) * Size, &Load, Lane});
}

/// One load for up to four elements, at the first place where one is read.
void NeighbouringAccesses::readAtOnce(ArrayRef<Element> Run) {
  const Element *First = &Run.front();
  for (const Element &E : Run)
    if (E.Load != First->Load && E.Load->comesBefore(First->Load))
      First = &E;
  LoadInst &Load = *First->Load;
  Type *Ty = Load.getType()->getScalarType();
  const int64_t Size = DL->getTypeStoreSize(Ty);
  const unsigned Count = (Run.back().Offset - Run.front().Offset) / Size + 1,
                 Space = Load.getPointerAddressSpace();

  IRBuilder<> Builder(&Load);
  Type *Whole = Count == 1 ? Ty : FixedVectorType::get(Ty, Count);
  Value *Address = Load.getPointerOperand();
  const int64_t Distance = Run.front().Offset - First->Offset + int64_t(First->Lane) * Size;
  if (Distance)
    Address = Builder.CreateGEP(
        Builder.getInt8Ty(), Builder.CreateBitCast(Address, Builder.getInt8PtrTy(Space)),
        ConstantInt::getSigned(DL->getIndexType(Address->getType()), Distance));
  Value *Values = Builder.CreateAlignedLoad(
      Whole, Builder.CreateBitCast(Address, Whole->getPointerTo(Space)), Align(Size));
  for (const Element &E : Run) {
    const unsigned Place = (E.Offset - Run.front().Offset) / Size;
    Value *V = Count == 1 ? Values : Builder.CreateExtractElement(Values, Place);
    if (!E.Load->getType()->isVectorTy()) {
      E.Load->replaceAllUsesWith(V);
      continue;
    }
    for (User *U : make_early_inc_range(E.Load->users()))
      if (auto *Extract = dyn_cast<ExtractElementInst>(U))
        if (match(Extract->getIndexOperand(), m_SpecificInt(E.Lane))) {
          Extract->replaceAllUsesWith(V);
          Extract->eraseFromParent();
        }
  }
}

/// Row: elements without a gap between them.
bool NeighbouringAccesses::mergeRow(ArrayRef<Element> Row) {
  const int64_t Size = DL->getTypeStoreSize(Row.front().Load->getType()->getScalarType());
  SmallSetVector<LoadInst *, 8> Loads;
  for (const Element &E : Row)
    Loads.insert(E.Load);
  const uint64_t Count = (Row.back().Offset - Row.front().Offset) / Size + 1;
  if (divideCeil(Count, MostElements) >= Loads.size())
    return false;
  while (!Row.empty()) {
    const int64_t End = Row.front().Offset + MostElements * Size;
    const ArrayRef<Element> Run = Row.take_while([&](const Element &E) { return E.Offset < End; });
    readAtOnce(Run);
    Row = Row.drop_front(Run.size());
  }
  for (LoadInst *Load : Loads)
    Load->eraseFromParent();
  return true;
}

bool NeighbouringAccesses::merge(Groups &Loads) {
  bool Changed = false;
  for (auto &[Key, Elements] : Loads) {
    const int64_t Size = DL->getTypeStoreSize(Elements.front().Load->getType()->getScalarType());
    llvm::stable_sort(Elements,
                      [](const Element &A, const Element &B) { return A.Offset < B.Offset; });
    for (ArrayRef<Element> Rest = Elements; !Rest.empty();) {
      size_t Length = 1;
      while (Length != Rest.size() && Rest[Length].Offset - Rest[Length - 1].Offset <= Size &&
             (Rest[Length].Offset - Rest[Length - 1].Offset) % Size == 0)
        ++Length;
      Changed |= mergeRow(Rest.take_front(Length));
      Rest = Rest.drop_front(Length);
    }
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

/// Runs of scalars that follow one another are written by the last store of each.
bool NeighbouringAccesses::mergeStores(StoreRow &Row) {
  const int64_t Size = DL->getTypeStoreSize(Row.Ty);
  SmallPtrSet<Value *, 8> Values;
  llvm::stable_sort(Row.Stores, [](const StoreRow::Entry &A, const StoreRow::Entry &B) {
    return A.Offset < B.Offset;
  });
  for (size_t I = 0; I != Row.Stores.size(); ++I) // their order would matter
    if (I && Row.Stores[I].Offset - Row.Stores[I - 1].Offset < Size)
      return false;
  bool Changed = false;
  for (ArrayRef<StoreRow::Entry> Rest = Row.Stores; !Rest.empty();) {
    size_t Count = 0;
    for (Values.clear(); Count != std::min<size_t>(Rest.size(), MostElements); ++Count) {
      Value *V = Rest[Count].Store->getValueOperand();
      if (Rest[Count].Offset != Rest[0].Offset + int64_t(Count) * Size || isa<Constant>(V) ||
          !Values.insert(V).second)
        break;
    }
    const ArrayRef<StoreRow::Entry> Run = Rest.take_front(std::max<size_t>(Count, 1));
    Rest = Rest.drop_front(Run.size());
    if (Run.size() == 1)
      continue;
    StoreInst *Last = Run.front().Store;
    for (const StoreRow::Entry &E : Run)
      if (Last->comesBefore(E.Store))
        Last = E.Store;
    IRBuilder<> Builder(Last);
    Type *Ty = FixedVectorType::get(Row.Ty, Run.size());
    Value *Whole = UndefValue::get(Ty);
    for (unsigned I = 0; I != Run.size(); ++I)
      Whole = Builder.CreateInsertElement(Whole, Run[I].Store->getValueOperand(), I);
    Value *Address = Run.front().Store->getPointerOperand();
    Builder.CreateAlignedStore(
        Whole, Builder.CreateBitCast(Address, Ty->getPointerTo(Last->getPointerAddressSpace())),
        Align(Size));
    for (const StoreRow::Entry &E : Run)
      E.Store->eraseFromParent();
    Changed = true;
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

bool NeighbouringAccesses::isApart(LoadInst &Load, StoreInst &Store) const {
  return Load.isSimple() &&
         Aliases->isNoAlias(MemoryLocation::get(&Load), MemoryLocation::get(&Store));
}

bool NeighbouringAccesses::runOnFunction(Function &F) {
  constexpr unsigned MostWrites = 16; // that each load is compared with
  DL = &F.getParent()->getDataLayout();
  Aliases = &getAnalysis<AAResultsWrapperPass>().getAAResults();
  bool Changed = false;
  for (BasicBlock &Block : F) {
    SmallVector<Stretch, 1> Stretches;
    SmallVector<StoreRow, 1> Rows;
    Stretch *Last = nullptr;
    StoreRow *LastRow = nullptr;
    unsigned Distance = 0; // from the first load of the last stretch
    for (Instruction &I : Block) {
      auto *Load = dyn_cast<LoadInst>(&I);
      auto *Store = dyn_cast<StoreInst>(&I);
      if (Last && ++Distance > FarthestNeighbour)
        Last = nullptr;
      if (Last && Store && Store->isSimple() && Last->Writes.size() != MostWrites)
        Last->Writes.push_back(Store);
      else if (I.mayWriteToMemory())
        Last = nullptr;
      if (Store && !Store->getValueOperand()->getType()->isVectorTy() && isCandidate(*Store)) {
        const Place P = findPlace(Store->getPointerOperand(), *DL);
        Type *Pointer = getElementPointer(*Store);
        if (!LastRow || LastRow->Base != P.Base || LastRow->Pointer != Pointer) {
          LastRow = &Rows.emplace_back();
          LastRow->Base = P.Base;
          LastRow->Pointer = Pointer;
          LastRow->Ty = Store->getValueOperand()->getType();
        }
        LastRow->Stores.push_back({P.Offset, Store});
      } else if (LastRow && I.mayReadOrWriteMemory() &&
                 !(Load && LastRow->Stores.size() <= MostWrites &&
                   all_of(LastRow->Stores,
                          [&](const StoreRow::Entry &E) { return isApart(*Load, *E.Store); }))) {
        LastRow = nullptr;
      }
      if (!Load || !isCandidate(*Load))
        continue;
      if (!Last || !all_of(Last->Writes, [&](StoreInst *W) { return isApart(*Load, *W); })) {
        Last = &Stretches.emplace_back();
        if (LastRow)
          for (const StoreRow::Entry &E : LastRow->Stores)
            Last->Writes.push_back(E.Store);
        Distance = 0;
      }
      add(*Load, Last->Loads);
    }
    for (Stretch &S : Stretches)
      Changed |= merge(S.Loads);
    for (StoreRow &Row : Rows)
      Changed |= mergeStores(Row);
  }
  return Changed;
}

char NeighbouringAccesses::ID = 0;
static PassEntry<NeighbouringAccesses> Entry("neighbouring-accesses",
                                             "Access neighbours in memory at once");

FunctionPass *createNeighbouringAccesses() { return new NeighbouringAccesses; }

} // namespace zgpu
