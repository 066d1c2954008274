//===- ImageChoices.cpp - Accesses to one of several images of a kernel ---===//
//
// An optimiser makes one access of two that differ in their image or sampler. The slot of a
// kernel's image stands in the instruction, so each image gets its own access again:
//
//   read(%c ? %a : %b)   =>   if (%c) read(%a) else read(%b)
//
// Without an optimiser, images and samplers lie in variables, which must go first.
//
//===----------------------------------------------------------------------===//

#include "Foundation/InstructionBudget.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/KernelResources.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Lowering/KernelResourceIDs.h"
#include "Optimizer/Lowering/Passes.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;

namespace zgpu {

namespace {

class ImageChoices : public FunctionPass {
public:
  static char ID;
  ImageChoices() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Accesses to one of several images"; }
  bool runOnFunction(Function &F) override;
};

/// The images or samplers that PHIs and selects choose from.
class Choice {
public:
  explicit Choice(Value *V) { collect(V); }
  /// Without those that are undefined.
  ArrayRef<Value *> getImages() const { return Images.getArrayRef(); }
  bool isKnown() const {
    return !Images.empty() &&
           all_of(Images, [](Value *V) { return isa<Argument>(V) || isa<Constant>(V); });
  }

private:
  void collect(Value *V);
  SetVector<Value *> Images;
  SmallPtrSet<Value *, 8> Seen;
};

/// Each image or sampler of a function has a number. PHIs and selects tell which one is chosen.
class ImageNumbers {
public:
  Value *get(Value *V);

private:
  DenseMap<Value *, Value *> Numbers;
  unsigned NumImages = 0;
};

} // namespace

[[noreturn]] static void refuseManyChoices() {
  refuseLargeShader("its images are chosen in too many ways");
}

static bool isChoice(const Value *V) {
  V = V->stripPointerCasts();
  return isa<PHINode>(V) || isa<SelectInst>(V);
}

void Choice::collect(Value *V) {
  V = V->stripPointerCasts();
  if (isa<UndefValue>(V) || !Seen.insert(V).second)
    return;
  if (Seen.size() > Most::ChosenImages)
    refuseManyChoices();
  if (auto *Phi = dyn_cast<PHINode>(V))
    for (Value *Incoming : Phi->incoming_values())
      collect(Incoming);
  else if (auto *Select = dyn_cast<SelectInst>(V))
    for (Value *Arm : {Select->getTrueValue(), Select->getFalseValue()})
      collect(Arm);
  else
    Images.insert(V);
}

Value *ImageNumbers::get(Value *V) {
  V = V->stripPointerCasts();
  Type *Word = Type::getInt32Ty(V->getContext());
  if (Value *Known = Numbers.lookup(V))
    return Known;
  if (!isChoice(V))
    return Numbers[V] = ConstantInt::get(Word, NumImages++);
  if (auto *Select = dyn_cast<SelectInst>(V)) {
    Value *True = get(Select->getTrueValue()), *False = get(Select->getFalseValue());
    return Numbers[V] = IRBuilder<>(Select).CreateSelect(Select->getCondition(), True, False);
  }
  auto *Phi = cast<PHINode>(V);
  PHINode *Number = PHINode::Create(Word, Phi->getNumIncomingValues(), "", Phi);
  Numbers[V] = Number; // loops come back to it
  for (unsigned I = 0; I != Phi->getNumIncomingValues(); ++I)
    Number->addIncoming(get(Phi->getIncomingValue(I)), Phi->getIncomingBlock(I));
  return Number;
}

/// Returns the two accesses in the place of Call: if Condition holds, and if not.
static std::pair<CallInst *, CallInst *> splitAccess(CallInst &Call, Value *Condition) {
  Instruction *Then, *Else;
  SplitBlockAndInsertIfThenElse(Condition, &Call, &Then, &Else);
  auto *First = cast<CallInst>(Call.clone()), *Second = cast<CallInst>(Call.clone());
  First->insertBefore(Then);
  Second->insertBefore(Else);
  if (!Call.use_empty()) {
    PHINode *Result = PHINode::Create(Call.getType(), 2, "", &Call);
    Result->addIncoming(First, Then->getParent());
    Result->addIncoming(Second, Else->getParent());
    Call.replaceAllUsesWith(Result);
  }
  Call.eraseFromParent();
  return {First, Second};
}

static bool isImageOrSampler(const CallInst &Call, const Value *Operand) {
  return isImagePointer(Operand->getType()) || Operand == getSamplerOperand(Call) ||
         getIntrinsicID(&Call) == Intrinsic::opencl_kernel_argument_samplert_fake_use;
}

/// Returns true when there were variables for images or samplers.
static bool promoteVariables(Function &F) {
  SetVector<AllocaInst *> Variables;
  for (Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallInst>(&I))
      for (Value *Operand : Call->args())
        if (auto *Load = dyn_cast<LoadInst>(Operand->stripPointerCasts());
            Load && isImageOrSampler(*Call, Operand))
          if (auto *Variable = dyn_cast<AllocaInst>(Load->getPointerOperand());
              Variable && isAllocaPromotable(Variable))
            Variables.insert(Variable);
  if (Variables.empty())
    return false;
  DominatorTree Dominators(F);
  PromoteMemToReg(Variables.getArrayRef(), Dominators);
  return true;
}

bool ImageChoices::runOnFunction(Function &F) {
  if (!isKernelModule(F.getParent()))
    return false;
  bool HasChanged = false;
  while (promoteVariables(F)) // they can hold what came from others
    HasChanged = true;
  auto FindChoice = [](CallInst &Call) -> Use * {
    for (Use &U : Call.args())
      if (isChoice(U) && isImageOrSampler(Call, U) && Choice(U).isKnown())
        return &U;
    return nullptr;
  };
  SmallVector<CallInst *, 8> Calls;
  for (Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallInst>(&I); Call && FindChoice(*Call))
      Calls.push_back(Call);
  HasChanged |= !Calls.empty();
  size_t NumAccesses = 0;
  ImageNumbers Numbers;
  while (!Calls.empty()) {
    CallInst *Call = Calls.pop_back_val();
    Use *Chosen = FindChoice(*Call);
    if (!Chosen)
      continue;
    const unsigned Operand = Chosen->getOperandNo();
    Choice Images(*Chosen);
    Type *Ty = Chosen->get()->getType();
    auto SetImage = [&](CallInst &Access, Value *Image) {
      Access.setArgOperand(
          Operand, Image->getType() == Ty ? Image : IRBuilder<>(&Access).CreateBitCast(Image, Ty));
      Calls.push_back(&Access); // another operand may be chosen, too
    };
    ArrayRef<Value *> Rest = Images.getImages();
    if ((NumAccesses += Rest.size()) > Most::AccessesToChosenImages)
      refuseManyChoices();
    Value *Number = Rest.size() > 1 ? Numbers.get(*Chosen) : nullptr;
    for (; Rest.size() > 1; Rest = Rest.drop_front()) {
      Value *IsThis = IRBuilder<>(Call).CreateICmpEQ(Number, Numbers.get(Rest.front()));
      auto [This, Other] = splitAccess(*Call, IsThis);
      SetImage(*This, Rest.front());
      Call = Other;
    }
    SetImage(*Call, Rest.front());
  }
  return HasChanged;
}

char ImageChoices::ID = 0;
static PassEntry<ImageChoices> Entry("ImageChoices", "Accesses to one of several images");

FunctionPass *createImageChoicesPass() { return new ImageChoices; }

} // namespace zgpu
