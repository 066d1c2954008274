//===- LowerHighLevelIntrinsics.cpp - Calls that only a front end could mean -===//
//
// Front ends write some accesses in the shader's own terms. This pass finds them, and
// says what the code generator knows instead:
//
//   images and their sizes              ImageLowering.h
//   images and samplers of kernels      KernelResourceIDs.h, ImageProcessing.cpp
//   four texels of an image in a row    ImageRows.cpp
//   bfrev and clzs of 16 bits           the operations on 32 bits
//   texel fetches at level 0            fetches without a level, where a chip wants them
//   buffer loads with robust bounds     texel fetches, likewise
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Lowering/ImageLowering.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Support/FetchUnits.h"
#include "llvm/IR/InstIterator.h"
#include <optional>

using namespace llvm;

namespace zgpu {

namespace {

class LowerHighLevelIntrinsics : public FunctionPass {
public:
  static char ID;
  LowerHighLevelIntrinsics() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "LowerHighLevelIntrinsicsPass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  enum Result { Unchanged, Changed, Replaced };
  Result lower(CallInst &Call);
  Result lowerOfKernel(CallInst &Call);
  ImageLowering &images(Module &M) {
    if (!Images)
      Images.emplace(M, Kernel ? &*Kernel : nullptr);
    return *Images;
  }

  std::optional<KernelResourceIDs> Kernel; ///< in modules of kernels
  std::optional<ImageLowering> Images;     ///< made when a shader has the first one
};

} // namespace

static CallInst *createBitOperation(IRBuilder<> &Builder, unsigned ID, Value *Operand) {
  Module *M = Builder.GetInsertBlock()->getModule();
  CallInst *New =
      Builder.CreateCall(Intrinsic::getDeclaration(M, ID, {Operand->getType()}), {Operand});
  New->addFnAttr(Attribute::NoUnwind);
  return New;
}

/// The type with elements of 32 bits.
static Type *getWideType(Type *T) {
  Type *Wide = Type::getInt32Ty(T->getContext());
  if (auto *Vector = dyn_cast<FixedVectorType>(T))
    return FixedVectorType::get(Wide, Vector->getNumElements());
  return Wide;
}

/// The reversed bits stand in the upper half of the 32-bit result.
static Value *widenBitReverse(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Type *Wide = getWideType(Call.getType());
  Value *Reversed = createBitOperation(Builder, Intrinsic::zgpu_bfrev,
                                       Builder.CreateZExt(Call.getArgOperand(0), Wide));
  return Builder.CreateTrunc(Builder.CreateLShr(Reversed, 16), Call.getType());
}

/// The wider number has 16 sign bits more; -1 says that it has nothing else.
static Value *widenSignBitCount(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Type *Wide = getWideType(Call.getType());
  Value *Count = createBitOperation(Builder, Intrinsic::zgpu_clzs,
                                    Builder.CreateSExt(Call.getArgOperand(0), Wide));
  Constant *AllSign = Constant::getAllOnesValue(Wide);
  Value *Fewer = Builder.CreateSub(Count, ConstantInt::get(Wide, 16));
  Value *Result = Builder.CreateSelect(Builder.CreateICmpEQ(Count, AllSign), AllSign, Fewer);
  return Builder.CreateTrunc(Result, Call.getType());
}

/// Returns true when Call, a texel fetch, had an explicit level 0.
static bool dropLevelZero(CallInst &Call) {
  constexpr unsigned ModeOperand = 4, LevelOperand = 6, FetchLevel = 1;
  auto *Level = dyn_cast<ConstantInt>(Call.getArgOperand(LevelOperand));
  auto *Mode = cast<ConstantInt>(Call.getArgOperand(ModeOperand));
  if (!Mode->equalsInt(FetchLevel) || !Level || !Level->isZero())
    return false;
  Call.setArgOperand(ModeOperand, ConstantInt::get(Mode->getType(), 0));
  Call.setArgOperand(LevelOperand, UndefValue::get(Level->getType()));
  return true;
}

/// A gather without an offset doesn't say that it has one.
static bool dropZeroOffset(CallInst &Call) {
  constexpr uint64_t HasOffset = 0x200;
  auto *Offset = dyn_cast<Constant>(Call.getArgOperand(6));
  auto *Attributes = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  if (!Offset || !Offset->isZeroValue() || !Attributes || !(Attributes->getZExtValue() & HasOffset))
    return false;
  Call.setArgOperand(
      0, ConstantInt::get(Attributes->getType(), Attributes->getZExtValue() & ~HasOffset));
  return true;
}

/// Some chips can't load from a descriptor in a heap and check the range at once.
static bool isCheckedLoadAtFault(const CallInst &Load) {
  constexpr uint64_t BindlessAndChecked = 1 | 1 << 11;
  const auto *Flags = dyn_cast<ConstantInt>(Load.getArgOperand(0));
  return Flags && (Flags->getZExtValue() & BindlessAndChecked) == BindlessAndChecked &&
         getTargetFeatures().getWorkarounds().has(
             Workaround::LoonplusErrata155ConvertLdibRckToIsamRck);
}

LowerHighLevelIntrinsics::Result LowerHighLevelIntrinsics::lower(CallInst &Call) {
  Module &M = *Call.getModule();
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_opencl_image_load:
    images(M).lowerImageLoad(Call);
    return Replaced;
  case Intrinsic::zgpu_image_store:
    images(M).lowerImageStore(Call);
    return Replaced;
  case Intrinsic::zgpu_image_atomics:
    images(M).lowerImageAtomic(Call);
    return Replaced;
  case Intrinsic::zgpu_image_atomics64:
    images(M).lowerImageAtomic64(Call);
    return Replaced;
  case Intrinsic::zgpu_image_query:
    images(M).lowerImageQuery(Call);
    return Replaced;
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getlod:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
  case Intrinsic::zgpu_uav_resinfo:
    if (Kernel && getIntrinsicID(&Call) == Intrinsic::zgpu_uav_resinfo)
      return Unchanged;
    images(M).normalizeQuery(Call);
    return Replaced;
  case Intrinsic::zgpu_load_uav:
    if (!isCheckedLoadAtFault(Call))
      return Unchanged;
    Call.replaceAllUsesWith(convertLoadToSample(&Call));
    return Replaced;
  case Intrinsic::zgpu_bfrev:
    if (Call.getType()->getScalarSizeInBits() != 16)
      return Unchanged;
    Call.replaceAllUsesWith(widenBitReverse(Call));
    return Replaced;
  case Intrinsic::zgpu_clzs:
    if (Call.getType()->getScalarSizeInBits() != 16)
      return Unchanged;
    Call.replaceAllUsesWith(widenSignBitCount(Call));
    return Replaced;
  case Intrinsic::zgpu_gather_4x:
    return dropZeroOffset(Call) ? Changed : Unchanged;
  case Intrinsic::zgpu_isample:
    if (Kernel ||
        (!getTargetFeatures().getWorkarounds().has(Workaround::FetchesLevelZeroImplicitly) &&
         !getTargetFeatureFlag(ChipFlag::ZF_REWRITES_LEVEL_ZERO_FETCH)))
      return Unchanged;
    return dropLevelZero(Call) ? Changed : Unchanged;
  default:
    return Kernel ? lowerOfKernel(Call) : Unchanged;
  }
}

/// What only kernels say.
LowerHighLevelIntrinsics::Result LowerHighLevelIntrinsics::lowerOfKernel(CallInst &Call) {
  Module &M = *Call.getModule();
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_img:
    images(M).lowerImageProcessing(Call);
    return Replaced;
  case Intrinsic::zgpu_accl_conv_f:
  case Intrinsic::zgpu_accl_conv_h:
  case Intrinsic::zgpu_accl_mm_f:
  case Intrinsic::zgpu_accl_mm_h:
    images(M).lowerTensorSample(Call);
    return Replaced;
  case Intrinsic::zgpu_gather4x:
    images(M).lowerGather(Call);
    return Replaced;
  case Intrinsic::zgpu_ldck:
  case Intrinsic::zgpu_ldibblkgpr:
  case Intrinsic::zgpu_ldibblklm:
  case Intrinsic::zgpu_ldibk:
  case Intrinsic::zgpu_rbi:
  case Intrinsic::zgpu_stibblk:
    Kernel->rewriteResourceOperand(Call);
    return Changed;
  default:
    return Unchanged;
  }
}

bool LowerHighLevelIntrinsics::runOnFunction(Function &F) {
  if (getIRAttribute(F, IRAttribute::rs_user))
    return false;
  if (isKernelModule(F.getParent()))
    Kernel.emplace(F);
  bool HasChanged = Kernel &&
                    getTargetFeatures().getWorkarounds().has(Workaround::ReleaseReadsScratch) &&
                    readScratchBehindReleases(F);
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    auto *Call = dyn_cast<CallInst>(&I);
    if (!Call || !Call->getCalledFunction() || !Call->getCalledFunction()->isIntrinsic())
      continue;
    const Result R = lower(*Call);
    HasChanged |= R != Unchanged;
    if (R == Replaced)
      Call->eraseFromParent();
  }
  if (Images)
    Images->gatherRows(F);
  Images.reset();
  if (Kernel)
    Kernel->publish();
  Kernel.reset();
  return HasChanged;
}

char LowerHighLevelIntrinsics::ID = 0;
static PassEntry<LowerHighLevelIntrinsics> Entry("LowerHighLevelIntrinsics",
                                                 "Lower High Level Intrinsics");

FunctionPass *createLowerHighLevelIntrinsicsPass() { return new LowerHighLevelIntrinsics(); }

} // namespace zgpu
