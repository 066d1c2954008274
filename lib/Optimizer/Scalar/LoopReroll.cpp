//===- LoopReroll.cpp - Unrolled loops become loops again -----------------===//
//
// A shader with a block of many thousand instructions mostly repeats itself: somebody has unrolled
// a long loop. The first repetition becomes the body of a loop again, and the others go:
//
//   p[0] = f(x); p[4] = f(x); p[8] = f(x); ...  =>  for (i = 0; i < n; ++i) p[4 * i] = f(x);
//
// That saves compile time, not cycles. Repetitions are found by their stores, which stand at equal
// distances. What a loop carries from one round to the next lies in stack slots; mem2reg follows.
//
// Repetitions that hardly do more than move values stay written out: later passes remove the moves,
// while a loop would make them at run time.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static cl::opt<unsigned> Threshold("reroll-threshold", cl::Hidden, cl::init(14000),
                                   cl::desc("The cut-off point for automatic loop rerolling"));

static cl::opt<bool>
    Aggregate("reroll-aggregate", cl::Hidden, cl::init(false),
              cl::desc("To vectorize scalarized allocas in order to reroll aggregately"));

static constexpr unsigned MinRepetitions = 4;
static constexpr unsigned MinPeriod = 20;    // instructions of a repetition
static constexpr unsigned MaxStoreStep = 19; // stores of a repetition
static constexpr unsigned MinShare = 16;     // one in so many instructions must compute something
/// Looks at each instruction, on average. A long block can have thousands of repetitions, each of
/// which may begin a series that then can't become a loop.
static constexpr size_t MostLooks = 32;

namespace {

/// Repetitions of Period instructions each; the first one begins at First.
struct Series {
  unsigned First, Period, Count;
};

/// An operand of the first repetition that the loop must compute.
struct VaryingOperand {
  enum Kinds {
    Constant,
    Carried, // the instruction's own result of the round before
    Slot     // a stack slot of each round; they become an array
  };
  unsigned Offset, Operand; // which instruction of the repetition, and which of its operands
  Kinds Kind;
  APInt Stride; // between constants, or between places in the array
};

/// Does this only move values between stack slots, or between the components of vectors? Where it
/// is written out, later passes remove it.
static bool isMove(const Instruction *I) {
  if (const Value *Address = getLoadStorePointerOperand(I))
    return isa<AllocaInst>(Address->stripInBoundsConstantOffsets());
  if (auto *Element = dyn_cast<GetElementPtrInst>(I))
    return Element->hasAllConstantIndices();
  if (isa<InsertElementInst, ExtractElementInst>(I))
    return isa<ConstantInt>(I->getOperand(I->getNumOperands() - 1));
  return isa<ShuffleVectorInst, InsertValueInst, ExtractValueInst, BitCastInst>(I);
}

class RepeatedBlock {
public:
  explicit RepeatedBlock(BasicBlock &Block) : Block(Block) {
    for (Instruction &I : Block) {
      Indices[&I] = Code.size();
      Code.push_back(&I);
    }
  }
  bool reroll(unsigned MinSize);

private:
  std::vector<Series> findSeries(unsigned MinSize) const;
  bool matchOperand(const Series &S, unsigned Round, unsigned Offset, unsigned Operand);
  bool matchRound(const Series &S, unsigned Round);
  unsigned countUsableRounds(const Series &S, unsigned Matched) const;
  unsigned getSlotIndex(Value *Slot);
  void numberSlots(const Series &S);
  void rewrite(const Series &S);
  bool mostlyMoves(const Series &S) const {
    const auto First = Code.begin() + S.First;
    const unsigned Moves = std::count_if(First, First + S.Period, isMove);
    return (S.Period - Moves) * MinShare < S.Period;
  }

  Instruction *get(const Series &S, unsigned Round, unsigned Offset) const {
    return Code[S.First + Round * S.Period + Offset];
  }
  /// The place of V behind the start of the series. None for values from elsewhere.
  Optional<unsigned> getPlace(const Series &S, const Value *V) const {
    auto Found = Indices.find(V);
    if (Found == Indices.end() || Found->second < S.First)
      return None;
    return Found->second - S.First;
  }
  VaryingOperand *findVarying(unsigned Offset, unsigned Operand) {
    auto *Found = find_if(Varying, [&](const VaryingOperand &V) {
      return V.Offset == Offset && V.Operand == Operand;
    });
    return Found == Varying.end() ? nullptr : Found;
  }

  BasicBlock &Block;
  std::vector<Instruction *> Code;
  size_t NumLooks = 0;
  DenseMap<const Value *, unsigned> Indices;
  SmallVector<VaryingOperand, 16> Varying; // as the second repetition shows them
  MapVector<Type *, SmallVector<AllocaInst *, 8>> SlotGroups;
};

} // namespace

/// Stores at equal distances, those with the most repetitions first.
std::vector<Series> RepeatedBlock::findSeries(unsigned MinSize) const {
  std::vector<unsigned> Stores;
  for (unsigned Index = 0; Index < Code.size(); ++Index)
    if (isa<StoreInst>(Code[Index]))
      Stores.push_back(Index);

  std::vector<Series> Found;
  std::vector<size_t> Lasts(Stores.size()); // the last store that follows each at equal distances
  const size_t MaxStep = std::min<size_t>(Stores.size() / MinRepetitions, MaxStoreStep);
  for (size_t Step = 1; Step <= MaxStep; ++Step) {
    for (size_t First = Stores.size() - Step; First-- != 0;) {
      const size_t Next = First + Step;
      const bool GoesOn = Next + Step < Stores.size() &&
                          Stores[Next + Step] - Stores[Next] == Stores[Next] - Stores[First];
      Lasts[First] = GoesOn ? Lasts[Next] : Next;
    }
    for (size_t First = 0; First + Step < Stores.size(); ++First) {
      const unsigned Start = Stores[First], Period = Stores[First + Step] - Start;
      if (Stores.back() - Start < MinSize)
        break;
      if (Period < MinPeriod)
        continue;
      const unsigned Length = Stores[Lasts[First]] - Start, Count = Length / Period;
      if (Count >= MinRepetitions && Length >= MinSize)
        Found.push_back({Start + 1, Period, Count});
    }
  }
  stable_sort(Found, [](const Series &A, const Series &B) { return A.Count > B.Count; });
  return Found;
}

/// The number that V is. The constant address of a buffer's element is one, too: the loop computes
/// it.
static const APInt *getNumber(const Value *V) {
  if (auto *Address = dyn_cast<ConstantExpr>(V);
      Address && Address->getOpcode() == Instruction::IntToPtr)
    V = Address->getOperand(0);
  auto *Number = dyn_cast<ConstantInt>(V);
  return Number ? &Number->getValue() : nullptr;
}

/// A stack slot that can as well be an element of an array. A marker of its lifetime would then
/// speak of the whole array.
static bool isMovableSlot(const Value *V) {
  auto *Slot = dyn_cast<AllocaInst>(V);
  if (!Slot || !Slot->isStaticAlloca() || Slot->isArrayAllocation())
    return false;
  const DataLayout &Layout = Slot->getModule()->getDataLayout();
  const auto IsMarker = [](const User *U) {
    return isa<IntrinsicInst>(U) && cast<IntrinsicInst>(U)->isLifetimeStartOrEnd();
  };
  return isAligned(Slot->getAlign(), Layout.getTypeAllocSize(Slot->getAllocatedType())) &&
         none_of(Slot->users(), [&](const User *U) {
           return IsMarker(U) || (isa<BitCastInst>(U) && any_of(U->users(), IsMarker));
         });
}

/// The place of a stack slot among those of its type. A new one comes behind the others.
unsigned RepeatedBlock::getSlotIndex(Value *Slot) {
  auto &Group = SlotGroups[cast<AllocaInst>(Slot)->getAllocatedType()];
  auto *Found = find(Group, Slot);
  if (Found != Group.end())
    return Found - Group.begin();
  Group.push_back(cast<AllocaInst>(Slot));
  return Group.size() - 1;
}

/// The slots of the first round come first, then those of the second.
void RepeatedBlock::numberSlots(const Series &S) {
  for (unsigned Round : {0, 1})
    for (VaryingOperand &V : Varying)
      if (V.Kind == VaryingOperand::Slot)
        V.Stride = getSlotIndex(get(S, Round, V.Offset)->getOperand(V.Operand)) - V.Stride;
}

/// Can a loop compute this operand for the round Round, which is 1 or later?
bool RepeatedBlock::matchOperand(const Series &S, unsigned Round, unsigned Offset,
                                 unsigned Operand) {
  Instruction *First = get(S, 0, Offset);
  Value *A = First->getOperand(Operand), *B = get(S, Round, Offset)->getOperand(Operand);
  if (A->getType() != B->getType())
    return false;
  const Optional<unsigned> PlaceA = getPlace(S, A), PlaceB = getPlace(S, B);
  const VaryingOperand *Known = Round > 1 ? findVarying(Offset, Operand) : nullptr;

  const APInt *Base = getNumber(A), *Now = getNumber(B);
  if (Base && Now && Base->getBitWidth() == Now->getBitWidth()) {
    if (Round > 1)
      return Known ? Known->Kind == VaryingOperand::Constant &&
                         *Now == *Base + Known->Stride *
                                             APInt(64, Round).zextOrTrunc(Base->getBitWidth())
                   : *Now == *Base;
    if (*Now == *Base)
      return true;
    // Fields, slots and flag words must stay constants.
    if (!canReplaceOperandWithVariable(First, Operand) || getIntrinsicID(First))
      return false;
    Varying.push_back({Offset, Operand, VaryingOperand::Constant, *Now - *Base});
    return true;
  }
  if (PlaceA) // a result of the same round
    return PlaceB && *PlaceB == *PlaceA + Round * S.Period;
  if (A == B)
    return !Known;
  if (Aggregate && isMovableSlot(A) && isMovableSlot(B)) {
    if (Round > 1)
      return Known && Known->Kind == VaryingOperand::Slot &&
             getSlotIndex(B) - getSlotIndex(A) == Round * Known->Stride.getZExtValue();
    Varying.push_back({Offset, Operand, VaryingOperand::Slot, APInt(32, 0)});
    return true;
  }
  // The first round begins with a value from elsewhere, the others go on with their own result.
  if (!PlaceB || *PlaceB != (Round - 1) * S.Period + Offset)
    return false;
  if (Round > 1)
    return Known && Known->Kind == VaryingOperand::Carried;
  Varying.push_back({Offset, Operand, VaryingOperand::Carried, APInt()});
  return true;
}

bool RepeatedBlock::matchRound(const Series &S, unsigned Round) {
  for (unsigned Offset = 0; Offset < S.Period; ++Offset, ++NumLooks) {
    const Instruction *A = get(S, 0, Offset), *B = get(S, Round, Offset);
    SmallVector<std::pair<unsigned, MDNode *>, 4> NotesOfA, NotesOfB;
    A->getAllMetadataOtherThanDebugLoc(NotesOfA);
    B->getAllMetadataOtherThanDebugLoc(NotesOfB);
    if (!A->isSameOperationAs(B) || NotesOfA != NotesOfB || isa<AllocaInst>(A) ||
        A->getType()->isTokenTy())
      return false;
    for (unsigned Operand = 0; Operand < A->getNumOperands(); ++Operand)
      if (!matchOperand(S, Round, Offset, Operand))
        return false;
  }
  if (Round == 1)
    numberSlots(S);
  return true;
}

/// Code behind the loop sees what the last round carries on, and no other result.
unsigned RepeatedBlock::countUsableRounds(const Series &S, unsigned Matched) const {
  for (unsigned Round = 0; Round < Matched; ++Round) {
    bool IsLast = false;
    for (unsigned Offset = 0; Offset < S.Period; ++Offset) {
      const bool IsUsedBehind = any_of(get(S, Round, Offset)->users(), [&](const User *U) {
        const Optional<unsigned> Place = getPlace(S, U);
        return !Place || *Place >= Matched * S.Period;
      });
      if (!IsUsedBehind)
        continue;
      if (none_of(Varying, [&](const VaryingOperand &V) {
            return V.Kind == VaryingOperand::Carried && V.Offset == Offset;
          }))
        return Round;
      IsLast = true;
    }
    if (IsLast)
      return Round + 1;
  }
  return Matched;
}

void RepeatedBlock::rewrite(const Series &S) {
  Function &F = *Block.getParent();
  const unsigned Size = S.Count * S.Period;
  BasicBlock *Exit = Block.splitBasicBlock(Code[S.First + Size], "exit");
  BasicBlock *Body = Block.splitBasicBlock(Code[S.First], "body");
  BasicBlock *Header = BasicBlock::Create(F.getContext(), "header", &F, Body);
  BasicBlock *Latch = BasicBlock::Create(F.getContext(), "latch", &F, Exit);
  Block.getTerminator()->setSuccessor(0, Header);
  Body->getTerminator()->setSuccessor(0, Latch);

  IRBuilder<> Slots(&*F.getEntryBlock().getFirstInsertionPt()), B(Block.getTerminator());
  Value *Counter = Slots.CreateAlloca(B.getInt32Ty(), nullptr, "indVar");
  B.CreateStore(B.getInt32(0), Counter);
  B.SetInsertPoint(Header);
  B.CreateCondBr(B.CreateICmpSLT(B.CreateLoad(B.getInt32Ty(), Counter), B.getInt32(S.Count)), Body,
                 Exit);
  B.SetInsertPoint(Latch);
  B.CreateStore(B.CreateAdd(B.CreateLoad(B.getInt32Ty(), Counter), B.getInt32(1)), Counter);
  B.CreateBr(Header);

  DenseMap<Type *, Value *> Arrays;
  for (const auto &[Ty, Group] : SlotGroups) {
    AllocaInst *Array =
        Slots.CreateAlloca(ArrayType::get(Ty, Group.size()), nullptr, "AllocaArray");
    for (const AllocaInst *Slot : Group)
      Array->setAlignment(std::max(Array->getAlign(), Slot->getAlign()));
    Arrays[Ty] = Array;
  }

  B.SetInsertPoint(&Body->front());
  Value *Round = B.CreateLoad(B.getInt32Ty(), Counter);
  for (const VaryingOperand &V : Varying) {
    Instruction *I = get(S, 0, V.Offset);
    Value *Base = I->getOperand(V.Operand);
    Type *Ty = Base->getType();
    B.SetInsertPoint(I);
    if (V.Kind == VaryingOperand::Constant) {
      Constant *First = ConstantInt::get(B.getContext(), *getNumber(Base));
      Value *Distance = B.CreateMul(B.CreateZExtOrTrunc(Round, First->getType()),
                                    ConstantInt::get(First->getType(), V.Stride));
      Value *Number = B.CreateAdd(Distance, First);
      I->setOperand(V.Operand, Ty->isPointerTy() ? B.CreateIntToPtr(Number, Ty) : Number);
      continue;
    }
    if (V.Kind == VaryingOperand::Slot) {
      Type *Element = cast<AllocaInst>(Base)->getAllocatedType();
      Value *Index =
          B.CreateAdd(B.CreateMul(Round, B.getInt(V.Stride)), B.getInt32(getSlotIndex(Base)));
      I->setOperand(V.Operand,
                    B.CreateInBoundsGEP(ArrayType::get(Element, SlotGroups[Element].size()),
                                        Arrays[Element], {B.getInt32(0), Index}));
      continue;
    }
    Value *Slot = Slots.CreateAlloca(Ty);
    I->setOperand(V.Operand, B.CreateLoad(Ty, Slot));
    B.SetInsertPoint(I->getNextNode());
    B.CreateStore(I, Slot);
    B.SetInsertPoint(Block.getTerminator());
    B.CreateStore(Base, Slot);
    B.SetInsertPoint(&Exit->front());
    get(S, S.Count - 1, V.Offset)->replaceUsesOutsideBlock(B.CreateLoad(Ty, Slot), Body);
  }

  for (unsigned Place = Size; Place-- > S.Period;) {
    Instruction *Repeated = Code[S.First + Place];
    Code[S.First + Place % S.Period]->andIRFlags(Repeated);
    Repeated->eraseFromParent();
  }

  for (const auto &[Ty, Group] : SlotGroups)
    for (unsigned Index = 0; Index < Group.size(); ++Index) {
      B.SetInsertPoint(Group[Index]);
      Group[Index]->replaceAllUsesWith(
          B.CreateConstInBoundsGEP2_32(ArrayType::get(Ty, Group.size()), Arrays[Ty], 0, Index));
      Group[Index]->eraseFromParent();
    }
}

bool RepeatedBlock::reroll(unsigned MinSize) {
  for (Series S : findSeries(MinSize)) {
    if (NumLooks > MostLooks * Code.size())
      return false;
    if (mostlyMoves(S))
      continue;
    Varying.clear();
    SlotGroups.clear();
    unsigned Matched = 1;
    while (Matched < S.Count && matchRound(S, Matched))
      ++Matched;
    S.Count = Matched < MinRepetitions ? 0 : countUsableRounds(S, Matched);
    if (S.Count >= MinRepetitions && S.Count * S.Period >= MinSize) {
      rewrite(S);
      return true;
    }
  }
  return false;
}

namespace {

class LoopReroll : public FunctionPass {
public:
  static char ID;
  LoopReroll() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    const unsigned Kind = getShaderKind(F.getParent());
    const unsigned MinSize = Kind >= 8 && Kind <= 13 ? 1000 : Threshold;
    bool Changed = false;
    // What stands behind a new loop is a block of its own, and next.
    for (BasicBlock &Block : F)
      if (Block.size() >= MinSize)
        Changed |= RepeatedBlock(Block).reroll(MinSize);
    return Changed;
  }
};

} // namespace

char LoopReroll::ID = 0;
static PassEntry<LoopReroll> Entry("loop-reroll", "Reroll Loops");

FunctionPass *createLoopRerollPass() { return new LoopReroll; }

} // namespace zgpu
