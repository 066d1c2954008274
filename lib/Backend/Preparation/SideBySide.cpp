//===- SideBySide.cpp - Long rows of operations become four short ones ----===//
//
// In a row each operation waits for the one before it. Four rows fill each other's gaps:
//
//   %1 = add %a, %b                 %1 = add %a, %e
//   %2 = add %1, %c                 %2 = add %b, %f
//   %3 = add %2, %d           =>    ...
//   %4 = add %3, %e                 %s = add (%1 + %2), (%3 + %4)
//   ...
//
// Unrolled loops that add up integers, or look for the smallest number, end in such rows. Sums of
// floats have been regrouped before.
//
// A row is taken apart when
//   1. its operations may come in any order, stand in one block, and nobody else reads what is
//      between them;
//   2. it is long, and the block has too little other work to fill the gaps.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/InstructionKinds.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

constexpr unsigned NumRows = 4, FewestOperations = 8;

class SideBySide : public FunctionPass {
public:
  static char ID;
  SideBySide() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override;
};

} // namespace

/// Registers have up to 32 bits. Those of a vector come side by side anyway.
static bool mayReorder(const Instruction &I) {
  const Type &Type = *I.getType();
  if (Type.isIntegerTy())
    if (Type.getIntegerBitWidth() == 1 || Type.getIntegerBitWidth() > 32)
      return false;
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Mul:
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return Type.isIntegerTy();
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::smax:
  case Intrinsic::smin:
  case Intrinsic::umax:
  case Intrinsic::umin:
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
    return Type.isIntegerTy();
  case Intrinsic::maxnum:
  case Intrinsic::minnum:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
    return Type.isFloatingPointTy() && I.hasAllowReassoc();
  default:
    return false;
  }
}

/// Does Next take Previous into its row?
static bool isRow(const Instruction &Previous, const Instruction &Next) {
  return Previous.hasOneUse() && Previous.getParent() == Next.getParent() &&
         Previous.getOpcode() == Next.getOpcode() &&
         getIntrinsicID(&Previous) == getIntrinsicID(&Next) && mayReorder(Previous) &&
         mayReorder(Next);
}

/// The operation in front of I in its row, which it reads as operand Index; or null.
static Instruction *getPrevious(const Instruction &I, unsigned Index) {
  auto *Previous = dyn_cast<Instruction>(I.getOperand(Index));
  return Previous && isRow(*Previous, I) ? Previous : nullptr;
}

/// An operation of a row, and what it adds to that.
struct RowStep {
  Instruction *Operation;
  Value *Part;
};

/// The row that ends with Last, from there upwards. The first operation adds two parts.
static SmallVector<RowStep, 32> findRow(Instruction &Last) {
  SmallVector<RowStep, 32> Row;
  for (Instruction *I = &Last; I;) {
    Instruction *Previous = getPrevious(*I, 0);
    const bool IsSecond = !Previous && (Previous = getPrevious(*I, 1));
    Row.push_back({I, I->getOperand(IsSecond ? 0 : 1)});
    if (!Previous)
      Row.push_back({I, I->getOperand(0)});
    I = Previous;
  }
  return Row;
}

static void takeApart(ArrayRef<RowStep> Row) {
  Value *Rows[NumRows] = {};
  auto Join = [](Value *A, Value *B, Instruction &Like) {
    Instruction *New = Like.clone();
    New->dropPoisonGeneratingFlags();
    New->setOperand(0, A);
    New->setOperand(1, B);
    New->insertBefore(&Like);
    return New;
  };
  unsigned Number = 0;
  for (const RowStep &Step : reverse(Row)) {
    Value *&Result = Rows[Number++ % NumRows];
    Result = Result ? Join(Result, Step.Part, *Step.Operation) : Step.Part;
  }
  Instruction &Last = *Row.front().Operation;
  Value *const Left = Join(Rows[0], Rows[1], Last), *const Right = Join(Rows[2], Rows[3], Last);
  Last.replaceAllUsesWith(Join(Left, Right, Last));
  for (const RowStep &Step : Row.drop_back())
    Step.Operation->eraseFromParent();
}

bool SideBySide::runOnFunction(Function &F) {
  constexpr size_t FewOthers = 3; // for each operation: its gap is as long
  bool Changed = false;
  for (BasicBlock &BB : F) {
    if (BB.size() < FewestOperations)
      continue;
    SmallVector<Instruction *, 4> Ends;
    size_t Work = 0;
    for (Instruction &I : BB) {
      Work += isALUInstruction(I);
      const bool IsEnd = mayReorder(I) && (getPrevious(I, 0) || getPrevious(I, 1)) &&
                         !(I.hasOneUse() && isRow(I, *cast<Instruction>(I.user_back())));
      if (IsEnd)
        Ends.push_back(&I);
    }
    for (Instruction *End : Ends) {
      const SmallVector<RowStep, 32> Row = findRow(*End);
      if (Row.size() <= FewestOperations || Work >= (FewOthers + 1) * Row.size())
        continue;
      takeApart(Row);
      Changed = true;
    }
  }
  return Changed;
}

char SideBySide::ID = 0;

static PassEntry<SideBySide> Entry("side-by-side", "Long rows of operations become short ones");

FunctionPass *createSideBySide() { return new SideBySide; }

} // namespace zgpu
