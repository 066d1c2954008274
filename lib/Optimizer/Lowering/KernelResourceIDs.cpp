#include "Optimizer/Lowering/KernelResourceIDs.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/KernelResources.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static constexpr uint32_t NoSlot = ~0u;

Value *lookThroughImage(Value *V) {
  if (auto *Phi = dyn_cast<PHINode>(V))
    V = Phi->getIncomingValue(0);
  return V->stripInBoundsOffsets();
}

//===----------------------------------------------------------------------===//
// Slots
//===----------------------------------------------------------------------===//

/// Pointers that became read-only images, by the numbers of the kernel's arguments.
static SmallVector<uint32_t, 4> getPromotedArguments(const Function &F) {
  SmallVector<uint32_t, 4> Numbers;
  const NamedMDNode *List = F.getParent()->getNamedMetadata(ModuleName::OpenclPromotedPointer);
  if (!List)
    return Numbers;
  for (const MDNode *Node : List->operands())
    if (Node->getNumOperands() &&
        mdconst::dyn_extract_or_null<Function>(Node->getOperand(0)) == &F) {
      for (const MDOperand &Operand : drop_begin(Node->operands()))
        Numbers.push_back(mdconst::extract<ConstantInt>(Operand)->getZExtValue());
      break;
    }
  return Numbers;
}

KernelResourceIDs::KernelResourceIDs(Function &F) : F(F), IsKernel(isKernel(F)) {
  if (!IsKernel)
    return;
  const SmallVector<uint32_t, 8> Given = getKernelArgumentSlots(F);
  IsGiven = !Given.empty();
  for (Argument &A : F.args())
    if (A.getArgNo() < Given.size() && Given[A.getArgNo()] != NoSlot)
      IDs[&A] = Given[A.getArgNo()];
  if (!IsGiven) {
    assignSlots();
    return;
  }
  const SmallVector<uint32_t, 8> Literals = getKernelSamplerLiterals(F);
  for (size_t I = 0; I + 1 < Literals.size(); I += 2)
    IDs[ConstantInt::get(Type::getInt32Ty(F.getContext()), Literals[I + 1])] = Literals[I];
}

uint32_t KernelResourceIDs::allocSlot(ResourceKind Kind, unsigned Count) {
  static constexpr std::pair<ChipValue, const char *> Limits[] = {
      {ChipValue::ZV_MAX_SAMPLER_SLOTS, "samplers"},
      {ChipValue::ZV_MAX_TEXTURE_SLOTS, "images that it reads"},
      {ChipValue::ZV_MAX_UAV_SLOTS, "images that it writes"}};
  if (Kind != Pointer) {
    const uint32_t Limit = getChipValue(Limits[Kind].first);
    if (NextSlot[Kind] + Count > Limit)
      jumpToRecoveryPoint(("the kernel '" + F.getName() + "' has more than " + Twine(Limit) + " " +
                           Limits[Kind].second)
                              .str()
                              .c_str());
  }
  return std::exchange(NextSlot[Kind], NextSlot[Kind] + Count);
}

static bool isSampler(const Argument &A) {
  return A.getType()->isIntegerTy() && any_of(A.users(), [](const User *U) {
           return getIntrinsicID(U) == Intrinsic::opencl_kernel_argument_samplert_fake_use;
         });
}

static bool isWritten(const Argument &A) {
  return getIRAttribute(A, IRAttribute::write_only) || getIRAttribute(A, IRAttribute::read_write);
}

void KernelResourceIDs::assignArgument(Argument &A, bool IsPromoted) {
  if (isSampler(A))
    IDs[&A] = allocSlot(Sampler);
  else if (isImagePointer(A.getType())) // a tensor has two planes
    IDs[&A] =
        allocSlot(isWritten(A) ? UAV : Texture, getIRAttribute(A, IRAttribute::_tensor_) ? 2 : 1);
  else if (A.getType()->isPointerTy() && IsPromoted)
    IDs[&A] = allocSlot(Texture);
  else if (A.getType()->isPointerTy() && getIRAttribute(A, IRAttribute::rs_input))
    IDs[&A] = allocSlot(Pointer);
}

const Value *getSamplerOperand(const CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_accl_conv_f:
  case Intrinsic::zgpu_accl_conv_h:
  case Intrinsic::zgpu_accl_mm_f:
  case Intrinsic::zgpu_accl_mm_h:
    return Call.getArgOperand(4);
  case Intrinsic::zgpu_conv: // selection finds the slot of a number by itself
    return dyn_cast<ConstantInt>(Call.getArgOperand(1));
  case Intrinsic::zgpu_gather4x:
    return Call.getArgOperand(1);
  case Intrinsic::zgpu_img:
    return Call.getArgOperand(2);
  case Intrinsic::zgpu_opencl_image_load: {
    auto *Image = dyn_cast<Argument>(lookThroughImage(Call.getArgOperand(0)));
    return Image && !isWritten(*Image) ? Call.getArgOperand(2) : nullptr;
  }
  default:
    return nullptr;
  }
}

void KernelResourceIDs::assignSamplerLiteral(const CallInst &Call) {
  const Value *Operand = getSamplerOperand(Call);
  if (!Operand || IDs.count(Operand))
    return;
  auto *Descriptor = dyn_cast<ConstantInt>(Operand);
  assert(Descriptor && "A kernel's sampler is an argument or a number");
  const uint32_t Slot = IDs[Operand] = allocSlot(Sampler);
  SamplerLiterals.append({Slot, uint32_t(Descriptor->getZExtValue())});
}

void KernelResourceIDs::assignSlots() {
  NextSlot[Pointer] = getChipValue(ChipValue::ZV_FIRST_POINTER_SLOT);
  const SmallVector<uint32_t, 4> Promoted = getPromotedArguments(F);
  for (Argument &A : F.args())
    assignArgument(A, is_contained(Promoted, A.getArgNo()));
  for (const Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallInst>(&I))
      assignSamplerLiteral(*Call);
}

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

Value *KernelResourceIDs::getResourceId(Value *V, Instruction *Before) const {
  Type *Word = Type::getInt32Ty(F.getContext());
  if (IsKernel) {
    auto ID = IDs.find(V);
    assert(ID != IDs.end() && "An access names no image or sampler of the kernel");
    return ConstantInt::get(Word, ID->second);
  }
  IRBuilder<> Builder(Before);
  return V->getType()->isPointerTy() ? Builder.CreatePtrToInt(V, Word)
                                     : Builder.CreateZExtOrTrunc(V, Word);
}

Value *KernelResourceIDs::getResourceOperand(CallInst &Call) const {
  constexpr uint64_t SecondPlane = 1 << 13;
  Value *Image = lookThroughImage(Call.getArgOperand(0));
  Value *ID = getResourceId(Image, &Call), *SamplerOperand = nullptr, *Weights = nullptr;
  IRBuilder<> Builder(&Call);
  auto ChoosePlane = [&](unsigned InfoOperand) {
    auto *Info = dyn_cast<Constant>(Call.getArgOperand(InfoOperand));
    auto *First = dyn_cast<ConstantInt>(ID);
    if (Info && First && getConstantElement(Info, 1).value_or(0) & SecondPlane)
      ID = Builder.getInt32(First->getZExtValue() + 1);
  };
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_image_store:
    ChoosePlane(4);
    break;
  case Intrinsic::zgpu_opencl_image_load:
    assert(isa<Argument>(Image) && "An image that a kernel reads is an argument");
    ChoosePlane(3);
    if (!isWritten(*cast<Argument>(Image)))
      SamplerOperand = Call.getArgOperand(2);
    break;
  case Intrinsic::zgpu_gather4x:
    SamplerOperand = Call.getArgOperand(1);
    break;
  case Intrinsic::zgpu_img:
    SamplerOperand = Call.getArgOperand(2);
    Weights = Call.getArgOperand(4);
    break;
  case Intrinsic::zgpu_accl_conv_f:
  case Intrinsic::zgpu_accl_conv_h:
  case Intrinsic::zgpu_accl_mm_f:
  case Intrinsic::zgpu_accl_mm_h:
    SamplerOperand = Call.getArgOperand(4);
    Weights = Call.getArgOperand(2);
    break;
  }
  if (!SamplerOperand)
    return ID;

  Value *Slots = UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), Weights ? 3 : 2));
  Slots = Builder.CreateInsertElement(Slots, ID, uint64_t(0));
  Slots = Builder.CreateInsertElement(Slots, getResourceId(SamplerOperand, &Call), 1);
  if (!Weights)
    return Slots;
  Value *WeightID = !isa<UndefValue>(Weights) ? getResourceId(lookThroughImage(Weights), &Call)
                    : IsKernel                ? Builder.getInt32(0)
                                              : nullptr;
  return WeightID ? Builder.CreateInsertElement(Slots, WeightID, 2) : Slots;
}

void KernelResourceIDs::rewriteResourceOperand(CallInst &Call) const {
  const unsigned ID = getIntrinsicID(&Call);
  if (ID == Intrinsic::zgpu_ldck) {
    auto Slot = IDs.find(Call.getArgOperand(5));
    if (Slot != IDs.end()) // others have the slot already
      Call.setArgOperand(2, ConstantInt::get(Call.getArgOperand(2)->getType(), Slot->second));
    return;
  }
  const unsigned Operand = ID == Intrinsic::zgpu_ldibblklm || ID == Intrinsic::zgpu_ldibk;
  auto Slot = IDs.find(lookThroughImage(Call.getArgOperand(Operand)));
  if (Slot == IDs.end())
    return;
  Constant *Number = ConstantInt::get(Type::getInt8Ty(F.getContext()), Slot->second);
  Call.setArgOperand(Operand,
                     ConstantExpr::getIntToPtr(Number, Call.getArgOperand(Operand)->getType()));
}

//===----------------------------------------------------------------------===//
// What others must know
//===----------------------------------------------------------------------===//

void KernelResourceIDs::passOn(Argument &A, uint32_t ID) {
  const bool StartsKernels = getIRAttribute(F, IRAttribute::has_kek_enqueue);
  Constant *Word = ConstantInt::get(Type::getInt32Ty(F.getContext()), ID);
  Constant *Number = A.getType()->isPointerTy() ? ConstantExpr::getIntToPtr(Word, A.getType())
                                                : ConstantExpr::getIntegerCast(Word, A.getType(),
                                                                               /*isSigned=*/false);
  for (Use &U : make_early_inc_range(A.uses())) {
    if (auto *Cast = dyn_cast<PtrToIntInst>(U.getUser()); Cast && StartsKernels)
      Cast->replaceAllUsesWith(ConstantInt::get(Cast->getType(), ID));
    auto *Call = dyn_cast<CallInst>(U.getUser());
    if (Call && !getIntrinsicID(Call) && Call->isArgOperand(&U))
      U.set(Number);
  }
}

void KernelResourceIDs::publish() {
  if (!IsKernel)
    return;
  SmallVector<uint32_t, 8> ArgumentSlots;
  if (IDs.size() > SamplerLiterals.size() / 2)
    for (const Argument &A : F.args()) {
      auto ID = IDs.find(&A);
      ArgumentSlots.push_back(ID == IDs.end() ? NoSlot : ID->second);
    }
  if (!IsGiven)
    setKernelResourceMetadata(F, ArgumentSlots, SamplerLiterals);
  for (Argument &A : F.args())
    if (auto ID = IDs.find(&A); ID != IDs.end())
      passOn(A, ID->second);
}

} // namespace zgpu
