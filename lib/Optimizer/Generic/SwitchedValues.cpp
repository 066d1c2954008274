//===- SwitchedValues.cpp - Switches that only choose values don't branch -===//
//
// The colour of a material by its number, the direction of a face: there is little to do on the
// ways of such a switch, but a wave walks each of them that one of its fibers takes.
//
//     switch %x [0: a | 1: b | 2: c | 3: d]      %i = umin %x, 4
//   end:                                    =>   %r = extractelement <1.0, 2.5, 4.0, 0.5, 0.0>, %i
//     %r = phi [1.0, a], [2.5, b], ...
//
// Acts when all of these hold:
//   1. nothing but arithmetic stands between the switch and the block where all ways have met. A
//      row of ifs becomes a switch whose ways meet one after the other. What is no case may go
//      elsewhere, when the cases are a range. Geometry shaders that emit in loops have such ones;
//   2. constants stand in a table when there are some, and their cases lie close together. What is
//      left takes a select for each case;
//   3. a wave whose fibers agree doesn't lose much by that: it would take only the branches that
//      lead to its case, and do the work of one way.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/VectorLength.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Generic/WorkInVain.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// Cycles until a result can be read.
static constexpr unsigned Latency = 4;
/// To limit an index and to reach the table at it.
static constexpr unsigned IndexCost = 16;
static constexpr unsigned MinTableCases = 4, MaxCases = 128, MaxTableWords = 128;
static constexpr unsigned MinCasesOfHalves = 4;
/// A table may have so many places for each case.
static constexpr unsigned MaxPlacesPerCase = 4;

namespace {

class SwitchedValues : public FunctionPass {
public:
  static char ID;
  explicit SwitchedValues(bool IsEarly = false) : FunctionPass(ID), IsEarly(IsEarly) {}
  StringRef getPassName() const override { return "Values of switches"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  /// Some of the work will turn out to be none. Until then only switches without any are replaced.
  const bool IsEarly;
};

/// What a PHI behind a switch gets from it.
struct Choice {
  PHINode *Phi;
  Value *Otherwise; ///< null when only cases lead here
  SmallVector<Value *, 8> ByCase;
  bool IsTable = false;
  Value *Result = nullptr;
};

/// A switch that only chooses values.
class ValueSwitch {
public:
  explicit ValueSwitch(SwitchInst &Switch);
  BasicBlock *getMeeting() const { return Meeting; }
  bool hasWork() const {
    return any_of(getWays(), [](const BasicBlock *Way) { return Way->size() > 1; });
  }
  bool isCheap(bool IsUniform);
  void replace();

private:
  BasicBlock *findMeetingPoint();
  bool isRange() const;
  bool isElsewhere(const BasicBlock &Way) const;
  SmallSetVector<BasicBlock *, 8> getWays() const;
  Value *getValue(PHINode &Phi, BasicBlock *Way) const;
  void collectChoices();
  unsigned countWork() const;
  bool fitsTable(const Choice &C) const;
  Value *readTable(IRBuilder<> &Builder, const Choice &C, Value *Index) const;
  void readTables(IRBuilder<> &Builder);
  void selectCases(IRBuilder<> &Builder, size_t Begin, size_t End);

  enum class Rest { CannotBe, MeetsCases, LeadsElsewhere };

  SwitchInst &Switch;
  Rest OtherValues;    ///< those that are no case
  BasicBlock *Meeting; ///< of all ways; null when there is more to do than to choose values
  SmallVector<ConstantInt *, 8> Cases; ///< from the smallest to the largest
  uint64_t Places = 0;                 ///< from the smallest case to the largest
  SmallVector<Choice, 4> Choices;
  /// One value alone would wait for each select in a row. Two rows of half the length don't.
  bool HasHalves = false;
};

} // namespace

static bool isUnreachable(const BasicBlock &Block) {
  return isa<UnreachableInst>(Block.getFirstNonPHIOrDbg());
}

/// Is there nothing but little work to do in Way, which jumps on?
static bool isShort(const BasicBlock &Way, const BasicBlock &Head) {
  const Instruction *First = Way.getFirstNonPHIOrDbg();
  return Way.getSingleSuccessor() &&
         (First == Way.getTerminator() ||
          (Way.getUniquePredecessor() == &Head && all_of(Way, [](const Instruction &I) {
             return I.isTerminator() ||
                    (mayComputeAlways(I) && !I.mayReadFromMemory() && getWork(I) <= WorthOfBranch);
           })));
}

/// The blocks from Way on, up to the first one that isn't short.
static SmallVector<BasicBlock *, 8> followWay(BasicBlock *Way, const BasicBlock &Head) {
  SmallVector<BasicBlock *, 8> Path{Way};
  while (Path.size() <= MaxCases && isShort(*Way, Head))
    Path.push_back(Way = Way->getSingleSuccessor());
  return Path;
}

/// A single comparison tells the cases from all other values.
bool ValueSwitch::isRange() const {
  return Cases.size() > 1 &&
         Cases.back()->getValue() - Cases.front()->getValue() == Cases.size() - 1;
}

/// Is Way only for what is no case, and doesn't lead to where the others meet?
bool ValueSwitch::isElsewhere(const BasicBlock &Way) const {
  return OtherValues == Rest::LeadsElsewhere && &Way == Switch.getDefaultDest();
}

/// The first block to which all ways of the switch lead, or null when there is more to do on them.
BasicBlock *ValueSwitch::findMeetingPoint() {
  BasicBlock *Head = Switch.getParent();
  if (Switch.getNumCases() == 0 || Switch.getNumCases() > MaxCases ||
      isa<Constant>(Switch.getCondition()) || Switch.getMetadata(ModuleName::PreserveCfg))
    return nullptr;
  auto Common = followWay(Switch.case_begin()->getCaseSuccessor(), *Head);
  auto LeaveWhatIsOn = [&](BasicBlock *Way) {
    erase_if(Common, [Path = followWay(Way, *Head)](BasicBlock *Block) {
      return !is_contained(Path, Block);
    });
  };
  for (auto Case : Switch.cases())
    LeaveWhatIsOn(Case.getCaseSuccessor());
  const SmallVector<BasicBlock *, 8> OfCases(Common);
  if (OtherValues == Rest::MeetsCases)
    LeaveWhatIsOn(Switch.getDefaultDest());
  if (Common.empty() && isRange()) {
    Common = OfCases;
    OtherValues = Rest::LeadsElsewhere;
  }
  return Common.empty() || Common[0] == Head ? nullptr : Common[0];
}

/// The blocks that only the switch leads to.
SmallSetVector<BasicBlock *, 8> ValueSwitch::getWays() const {
  SmallSetVector<BasicBlock *, 8> Ways;
  for (BasicBlock *Way : successors(Switch.getParent()))
    if (Way != Meeting && Way->getUniquePredecessor() && !isUnreachable(*Way) && !isElsewhere(*Way))
      Ways.insert(Way);
  return Ways;
}

/// What Phi, which stands where the ways meet, gets by Way.
Value *ValueSwitch::getValue(PHINode &Phi, BasicBlock *Way) const {
  SmallVector<BasicBlock *, 8> Path{Switch.getParent(), Way};
  while (Path.back() != Meeting)
    Path.push_back(Path.back()->getSingleSuccessor());
  Value *Result = &Phi;
  for (; Path.size() > 1; Path.pop_back())
    if (auto *Here = dyn_cast<PHINode>(Result); Here && Here->getParent() == Path.back())
      Result = Here->getIncomingValueForBlock(Path.end()[-2]);
  return Result;
}

void ValueSwitch::collectChoices() {
  for (PHINode &Phi : Meeting->phis()) {
    Choice C{&Phi, nullptr, {}};
    if (OtherValues == Rest::MeetsCases)
      C.Otherwise = getValue(Phi, Switch.getDefaultDest());
    for (ConstantInt *Case : Cases)
      C.ByCase.push_back(getValue(Phi, Switch.findCaseValue(Case)->getCaseSuccessor()));
    Choices.push_back(std::move(C));
  }
}

ValueSwitch::ValueSwitch(SwitchInst &Switch)
    : Switch(Switch),
      OtherValues(isUnreachable(*Switch.getDefaultDest()) ? Rest::CannotBe : Rest::MeetsCases) {
  for (auto Case : Switch.cases())
    Cases.push_back(Case.getCaseValue());
  sort(Cases,
       [](const ConstantInt *L, const ConstantInt *R) { return L->getValue().slt(R->getValue()); });
  Meeting = findMeetingPoint();
}

bool ValueSwitch::fitsTable(const Choice &C) const {
  const auto isNumber = [](const Value *V) {
    return !V || isa<ConstantData>(V) || isa<ConstantVector>(V);
  };
  return C.ByCase.size() >= MinTableCases && C.Phi->getType()->getScalarSizeInBits() == 32 &&
         isNumber(C.Otherwise) && all_of(C.ByCase, isNumber) &&
         Places <= C.ByCase.size() * MaxPlacesPerCase &&
         Places * getVectorLength(C.Phi->getType()) <= MaxTableWords;
}

unsigned ValueSwitch::countWork() const {
  unsigned Work = 0;
  for (const BasicBlock *Way : getWays())
    for (const Instruction &I : *Way)
      Work += I.isTerminator() ? 0 : getWork(I);
  return Work;
}

/// Decides how each value is chosen, and whether that is worth while.
bool ValueSwitch::isCheap(bool IsUniform) {
  const APInt &First = Cases.front()->getValue(), &Last = Cases.back()->getValue();
  // Wider numbers take several instructions for each comparison.
  if (First.getBitWidth() > 32)
    return false;
  Places = (Last - First).getZExtValue() + 1;
  collectChoices();
  unsigned TableWords = 0, Selects = 0;
  for (Choice &C : Choices) {
    C.IsTable = fitsTable(C);
    (C.IsTable ? TableWords : Selects) += getVectorLength(C.Phi->getType());
  }
  HasHalves = Selects == 1 && Cases.size() >= MinCasesOfHalves;
  unsigned Cost = TableWords ? IndexCost + TableWords : 0;
  if (Selects)
    Cost += Cases.size() * std::max(1 + Selects, HasHalves ? Latency / 2 : Latency) +
            (HasHalves ? Latency : 0);
  const unsigned Work = countWork();
  const unsigned WorkOfOne = Work / (Cases.size() + 1);
  return Cost + Work - WorkOfOne <= WorthOfBranch * (Log2_32_Ceil(Cases.size() + 1) + !IsUniform);
}

/// The element at Index of a table for each component. Its last place is for all other values.
Value *ValueSwitch::readTable(IRBuilder<> &Builder, const Choice &C, Value *Index) const {
  Type *Ty = C.Phi->getType();
  Constant *Otherwise = cast<Constant>(C.Otherwise ? C.Otherwise : C.ByCase[0]);
  SmallVector<Constant *, 32> Table(Places + 1, Otherwise);
  for (auto [Case, Value] : zip(Cases, C.ByCase))
    Table[(Case->getValue() - Cases.front()->getValue()).getZExtValue()] = cast<Constant>(Value);
  if (!Ty->isVectorTy())
    return Builder.CreateExtractElement(ConstantVector::get(Table), Index);
  Value *Result = UndefValue::get(Ty);
  for (unsigned Lane = 0; Lane != getVectorLength(Ty); ++Lane) {
    SmallVector<Constant *, 32> Column;
    for (const Constant *Row : Table)
      Column.push_back(Row->getAggregateElement(Lane));
    Result = Builder.CreateInsertElement(
        Result, Builder.CreateExtractElement(ConstantVector::get(Column), Index), Lane);
  }
  return Result;
}

void ValueSwitch::readTables(IRBuilder<> &Builder) {
  if (none_of(Choices, [](const Choice &C) { return C.IsTable; }))
    return;
  Value *Place = Builder.CreateZExt(Builder.CreateSub(Switch.getCondition(), Cases.front()),
                                    Builder.getInt32Ty());
  Function *Min =
      Intrinsic::getDeclaration(Switch.getModule(), Intrinsic::zgpu_umin, {Place->getType()});
  Value *Index = Builder.CreateCall(Min, {Place, Builder.getInt32(Places)});
  for (Choice &C : Choices)
    if (C.IsTable)
      C.Result = readTable(Builder, C, Index);
}

/// Sets the results that stand in no table, as the cases from Begin to End would have it.
void ValueSwitch::selectCases(IRBuilder<> &Builder, size_t Begin, size_t End) {
  for (Choice &C : Choices)
    if (!C.IsTable)
      C.Result = C.Otherwise ? C.Otherwise : C.ByCase[Begin];
  for (size_t I = Begin; I != End; ++I) {
    Value *IsCase = nullptr;
    for (Choice &C : Choices) {
      if (C.IsTable || C.ByCase[I] == C.Result)
        continue;
      if (!IsCase)
        IsCase = Builder.CreateICmpEQ(Switch.getCondition(), Cases[I]);
      C.Result = chooseFor(*C.Phi, Builder, IsCase, C.ByCase[I], C.Result);
    }
  }
}

void ValueSwitch::replace() {
  BasicBlock *Head = Switch.getParent();
  for (BasicBlock *Way : getWays())
    Head->getInstList().splice(Switch.getIterator(), Way->getInstList(),
                               Way->getFirstNonPHI()->getIterator(),
                               Way->getTerminator()->getIterator());
  IRBuilder<> Builder(&Switch);
  readTables(Builder);
  if (HasHalves) {
    const size_t Middle = Cases.size() / 2;
    Choice &C = *find_if(Choices, [](const Choice &C) { return !C.IsTable; });
    selectCases(Builder, 0, Middle);
    Value *Lower = C.Result;
    selectCases(Builder, Middle, Cases.size());
    C.Result =
        chooseFor(*C.Phi, Builder, Builder.CreateICmpSLT(Switch.getCondition(), Cases[Middle]),
                  Lower, C.Result);
  } else {
    selectCases(Builder, 0, Cases.size());
  }

  for (BasicBlock *Way : successors(Head))
    if (!isElsewhere(*Way))
      Way->removePredecessor(Head, /*KeepOneInputPHIs=*/true);
  for (const Choice &C : Choices)
    C.Phi->addIncoming(C.Result, Head);
  if (OtherValues == Rest::LeadsElsewhere)
    Builder.CreateCondBr(
        Builder.CreateICmpULE(Builder.CreateSub(Switch.getCondition(), Cases.front()),
                              Builder.getInt(Cases.back()->getValue() - Cases.front()->getValue())),
        Meeting, Switch.getDefaultDest());
  else
    Builder.CreateBr(Meeting);
  Switch.eraseFromParent();
}

bool SwitchedValues::runOnFunction(Function &F) {
  SmallVector<SwitchInst *, 4> Switches;
  for (BasicBlock &Block : F)
    if (auto *Switch = dyn_cast<SwitchInst>(Block.getTerminator()))
      Switches.push_back(Switch);
  SmallVector<WeakVH, 4> Meetings;
  auto &Uniformity = getAnalysis<LazyUniformityAnalysis>();
  for (SwitchInst *Switch : Switches) {
    ValueSwitch Values(*Switch);
    if (!Values.getMeeting() || (IsEarly && Values.hasWork()) ||
        !Values.isCheap(!Uniformity.isNotUniform(Switch->getCondition())))
      continue;
    Meetings.push_back(Values.getMeeting());
    Values.replace();
  }
  if (Meetings.empty())
    return false;
  EliminateUnreachableBlocks(F);
  // Now the switch can be a short way between two other blocks.
  for (const WeakVH &Meeting : Meetings)
    if (Meeting)
      MergeBlockIntoPredecessor(cast<BasicBlock>(Meeting));
  return true;
}

char SwitchedValues::ID = 0;
static PassEntry<SwitchedValues> Entry("zgpu-switched-values", "Values of switches");

FunctionPass *createSwitchedValuesPass(bool IsEarly) { return new SwitchedValues(IsEarly); }

} // namespace zgpu
