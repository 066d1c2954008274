//===- PairedHalves.cpp - Vectors of medium precision are computed in pairs ===//
//
// Where two halves share a cycle, arithmetic of medium precision is computed in halves if that
// takes less time:
//
//     %x = fmul float %a, %k, !medium               %x = fmul half %a, %k
//     %y = fmul float %b, %k, !medium         =>    %y = fmul half %b, %k
//
// A row is a vector: up to four instructions side by side that do the same. Each row can have
// either width, and the function gets the cheapest choice for all of them together. It counts, as
// often as it runs,
//
//   1. a cycle for each instruction, or for two of a row of halves
//   2. a cycle for each value that is converted between two rows or for somebody else, and the time
//      until it is there; but arithmetic that has only one reader gives what that reads, one value
//      at a time
//   3. nothing for samples, numbers and the uniforms that arithmetic reads: these come in both
//      widths
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/CheapestCut.h"
#include "Backend/Preparation/MediumValues.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/RegisterRoom.h"
#include "Backend/Target/RegisterBudget.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "Optimizer/Support/ZGPUInstMap.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

constexpr unsigned LongestRow = 4;
constexpr unsigned Latency = 3; ///< cycles in which nobody can read a new result

struct Row {
  SmallVector<Instruction *, LongestRow> Values;
  unsigned Node; ///< in the cut
  bool IsHalf = false;
};

/// Finds the rows, and which of them are cheaper in halves.
class MediumRows {
public:
  explicit MediumRows(Function &F);
  bool isHalf(const Value *V) const;
  bool hasHalves() const {
    return any_of(Rows, [](const Row &R) { return R.IsHalf; });
  }

private:
  void findRows(ArrayRef<Instruction *> Values);
  Row *findRow(const Instruction &I);
  bool isNextLane(const Instruction &Last, const Instruction &I) const;
  const Row *getRow(const Value *V) const;
  void chooseWidths(Function &F);
  void addReaders(const Row &R, uint64_t Runs);
  void addOperands(const Row &R, uint64_t Runs);

  std::vector<Row> Rows;
  DenseMap<const Value *, unsigned> RowNumbers;
  CheapestCut Cut;
  DenseMap<const Value *, unsigned> Narrowed; ///< nodes of values that aren't in a row
};

/// Gives these rows their halves.
class HalfRowWriter {
public:
  explicit HalfRowWriter(const MediumRows &Rows) : Rows(Rows) {}
  void run(Function &F);

private:
  Value *createHalf(Instruction &I);
  Value *getHalf(Value *V);
  void widenForOthers(Instruction &I);

  const MediumRows &Rows;
  DenseMap<const Value *, Value *> Halves;
  ShortSamples Samples;
};

class PairedHalves : public FunctionPass {
public:
  static char ID;
  PairedHalves() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Medium precision is computed in pairs"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool PairedHalves::runOnFunction(Function &F) {
  if (!getTargetFeatureFlag(ChipFlag::ZF_PACKS_HALF_REPEATS))
    return false;
  const MediumRows Rows(F);
  if (!Rows.hasHalves())
    return false;
  HalfRowWriter(Rows).run(F);
  return true;
}

//===----------------------------------------------------------------------===//
// What can be a half
//===----------------------------------------------------------------------===//

/// Signs are changed by whoever reads the value.
static bool isSignChange(const Instruction &I) {
  const unsigned ID = getIntrinsicID(&I);
  return I.getOpcode() == Instruction::FNeg || ID == Intrinsic::fabs ||
         ID == Intrinsic::zgpu_absneg;
}

/// What the arithmetic unit does for two halves at a time.
static bool isPairable(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_clamp:
    return true;
  }
  return isAddOrSub(I) || I.getOpcode() == Instruction::FMul || isSignChange(I);
}

/// Empty when there is nothing to compute.
static SmallVector<Instruction *, 32> findMembers(Function &F) {
  auto IsArithmetic = [](const Instruction &I) {
    return I.getType()->isFloatTy() && isMediumArithmetic(I) && isPairable(I);
  };
  if (none_of(instructions(F), IsArithmetic))
    return {};
  const Precisions Known(F);
  auto MayRound = [&](const Value *V) { return Known.get(*V) != Precision::High; };
  SmallVector<Instruction *, 32> Found;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F)) // none that nobody enters
    for (Instruction &I : *Block)
      if ((IsArithmetic(I) && all_of(I.operands(), MayRound)) || getMediumSample(&I) ||
          (isa<PHINode, SelectInst>(I) && I.getType()->isFloatTy() &&
           Known.get(I) == Precision::Medium))
        Found.push_back(&I);
  return Found;
}

//===----------------------------------------------------------------------===//
// Rows
//===----------------------------------------------------------------------===//

const Row *MediumRows::getRow(const Value *V) const {
  auto Found = RowNumbers.find(V);
  return Found == RowNumbers.end() ? nullptr : &Rows[Found->second];
}

bool MediumRows::isHalf(const Value *V) const {
  const Row *R = getRow(V);
  return R && R->IsHalf;
}

/// Does I do what Last does, with the same operands or with the next ones of their rows?
bool MediumRows::isNextLane(const Instruction &Last, const Instruction &I) const {
  if (I.getOpcode() != Last.getOpcode() || getIntrinsicID(&I) != getIntrinsicID(&Last))
    return false;
  if (isa<ExtractElementInst>(I))
    return I.getOperand(0) == Last.getOperand(0);
  return all_of(zip(Last.operands(), I.operands()), [&](auto Pair) {
    const auto &[A, B] = Pair;
    const Row *R = getRow(A);
    return A == B || (R == getRow(B) && (!R || find(R->Values, A) + 1 == find(R->Values, B)));
  });
}

/// The row that I continues, which ends right before it, or null.
Row *MediumRows::findRow(const Instruction &I) {
  const Instruction *Last = I.getPrevNode();
  while (!isa<ExtractElementInst>(I) && isa_and_nonnull<ExtractElementInst>(Last))
    Last = Last->getPrevNode();
  auto Found = RowNumbers.find(Last);
  if (Found == RowNumbers.end())
    return nullptr;
  Row &R = Rows[Found->second];
  const bool ReadsRow =
      any_of(I.operands(), [&](const Value *V) { return is_contained(R.Values, V); });
  return R.Values.size() != LongestRow && !ReadsRow && isNextLane(*Last, I) ? &R : nullptr;
}

void MediumRows::findRows(ArrayRef<Instruction *> Values) {
  for (Instruction *I : Values) {
    Row *R = findRow(*I);
    if (!R)
      R = &Rows.emplace_back(Row{{}, Cut.addNode()});
    R->Values.push_back(I);
    RowNumbers[I] = R - Rows.data();
  }
}

//===----------------------------------------------------------------------===//
// Which width
//===----------------------------------------------------------------------===//

MediumRows::MediumRows(Function &F) {
  findRows(findMembers(F));
  if (!Rows.empty())
    chooseWidths(F);
}

/// Halves are on the first side.
void MediumRows::chooseWidths(Function &F) {
  const LoopInfo Loops{DominatorTree(F)};
  for (const Row &R : Rows) {
    const Instruction &First = *R.Values.front();
    const uint64_t Runs = estimateRuns(Loops.getLoopDepth(First.getParent()));
    if (!isa<PHINode, ExtractElementInst>(First) && !isSignChange(First))
      Cut.addEdge(CheapestCut::FirstSide, R.Node, Runs * (R.Values.size() / 2));
    addReaders(R, Runs);
    addOperands(R, Runs);
  }
  Cut.solve();
  for (Row &R : Rows)
    R.IsHalf = Cut.isOnFirstSide(R.Node);
}

/// What it costs when R and those who read it have different widths.
void MediumRows::addReaders(const Row &R, uint64_t Runs) {
  SmallVector<unsigned, 4> Readers;
  for (const Instruction *I : R.Values)
    for (const User *U : I->users()) {
      const Row *Reader = getRow(U);
      Readers.push_back(Reader ? Reader->Node : CheapestCut::SecondSide);
    }
  llvm::sort(Readers);
  Readers.erase(std::unique(Readers.begin(), Readers.end()), Readers.end());

  const Instruction &First = *R.Values.front();
  const bool IsConverting = Readers.size() == 1 && (isa<BinaryOperator>(First) ||
                                                    getIntrinsicID(&First) == Intrinsic::zgpu_mad);
  const unsigned Count = R.Values.size(), Conversion = Count + Latency;
  const unsigned Widened = Cut.addNode(), Shortened = Cut.addNode();
  Cut.addEdge(R.Node, Widened, Runs * (IsConverting ? Count / 2 : Conversion));
  Cut.addEdge(Shortened, R.Node, IsConverting ? 0 : Runs * Conversion);
  for (const unsigned Reader : Readers) {
    Cut.addEdge(Widened, Reader, CheapestCut::Never);
    if (Reader != CheapestCut::SecondSide)
      Cut.addEdge(Reader, Shortened, CheapestCut::Never);
  }
}

/// What it costs to convert what comes from elsewhere, such as conditions, and uniforms for a
/// select, which moves their bits. These are mostly there early, so others fill the time.
void MediumRows::addOperands(const Row &R, uint64_t Runs) {
  for (const Instruction *I : R.Values)
    for (const Value *V : I->operands()) {
      const bool IsInBothWidths = isa<Constant>(V) || (isInConstantFile(*V) && !isa<SelectInst>(I));
      if (isa<ExtractElementInst>(I) || getRow(V) || IsInBothWidths ||
          !(V->getType()->isFloatTy() || V->getType()->isIntegerTy(1)))
        continue;
      unsigned &Node = Narrowed[V];
      if (!Node) {
        Node = Cut.addNode();
        Cut.addEdge(Node, CheapestCut::SecondSide, 2 * Runs);
      }
      Cut.addEdge(R.Node, Node, CheapestCut::Never);
    }
}

//===----------------------------------------------------------------------===//
// Halves
//===----------------------------------------------------------------------===//

void HalfRowWriter::run(Function &F) {
  SmallVector<Instruction *, 32> Wide;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    for (Instruction &I : *Block)
      if (Rows.isHalf(&I))
        Wide.push_back(&I);
  for (Instruction *I : Wide)
    Halves[I] = createHalf(*I);
  for (Instruction *I : Wide)
    if (auto *Phi = dyn_cast<PHINode>(I))
      for (unsigned N = 0; N != Phi->getNumIncomingValues(); ++N)
        cast<PHINode>(Halves[Phi])
            ->addIncoming(getHalf(Phi->getIncomingValue(N)), Phi->getIncomingBlock(N));
  for (Instruction *I : Wide)
    widenForOthers(*I);
  for (Instruction *I : Wide)
    I->dropAllReferences();
  for (Instruction *I : Wide)
    I->eraseFromParent();
  Samples.finish();
}

Value *HalfRowWriter::createHalf(Instruction &I) {
  if (auto *Phi = dyn_cast<PHINode>(&I))
    return PHINode::Create(getHalfType(I.getType()), Phi->getNumIncomingValues(), "", Phi);
  if (auto *Component = dyn_cast<ExtractElementInst>(&I))
    return Samples.createHalf(*Component);
  if (auto *Call = dyn_cast<CallInst>(&I)) {
    SmallVector<Value *, 4> Operands;
    for (Value *Operand : Call->args())
      Operands.push_back(getHalf(Operand));
    return createLike(*Call, getIntrinsicID(Call), getHalfType(I.getType()), Operands);
  }
  Instruction *Half = I.clone();
  Half->mutateType(getHalfType(I.getType()));
  Half->insertBefore(&I);
  for (Use &Operand : Half->operands())
    Operand.set(getHalf(Operand));
  return Half;
}

/// The operand of a half in place of V.
Value *HalfRowWriter::getHalf(Value *V) {
  if (!V->getType()->isFloatTy())
    return V;
  if (auto *Number = dyn_cast<Constant>(V))
    return ConstantExpr::getFPTrunc(Number, getHalfType(V->getType()));
  Value *&Half = Halves[V];
  if (!Half)
    Half = CastInst::Create(Instruction::FPTrunc, V, getHalfType(V->getType()), "",
                            getPlaceBehind(V, *cast<Instruction>(V)->getFunction()));
  return Half;
}

void HalfRowWriter::widenForOthers(Instruction &I) {
  Value *Wide = nullptr;
  for (Use &U : make_early_inc_range(I.uses())) {
    if (Rows.isHalf(U.getUser()))
      continue;
    auto *Half = cast<Instruction>(Halves[&I]);
    if (!Wide)
      Wide = CastInst::Create(Instruction::FPExt, Half, I.getType(), "",
                              getPlaceBehind(Half, *I.getFunction()));
    U.set(Wide);
  }
}

char PairedHalves::ID = 0;
static PassEntry<PairedHalves> Entry("paired-halves", "Medium precision is computed in pairs");

FunctionPass *createPairedHalves() { return new PairedHalves; }

} // namespace zgpu
