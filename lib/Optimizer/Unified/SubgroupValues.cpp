//===- SubgroupValues.cpp - Sizes and ids of subgroups --------------------===//

#include "Analysis/KnownBits.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

/// The size of a work group in one dimension: the one that the shader demands, or a question to the
/// driver.
static Value *createLocalSize(IRBuilder<> &Builder, unsigned Dimension) {
  // Only the entry block is searched. Where the demanded sizes are constants, the builder can fold
  // the products made from them.
  for (Instruction &I : Builder.GetInsertBlock()->getParent()->getEntryBlock())
    if (getIntrinsicID(&I) == Intrinsic::opencl_reqd_work_group_size)
      return cast<CallInst>(I).getArgOperand(Dimension);
  return createCall(Builder, Intrinsic::opencl_get_local_size, {}, {Builder.getInt32(Dimension)});
}

// The size less one, which callers use as a mask and, by counting its bits, as a shift. Both need
// a size that is a power of two: 64 gives 63. A size known from the module gives a constant;
// otherwise the shader asks when it runs, kernels by an intrinsic of their own.
Value *Expander::createWaveMask(IRBuilder<> &Builder) {
  unsigned Size;
  if (getSubgroupSize(M, Size))
    return Builder.getInt32(Size - 1);
  if (isKernelModule(&M))
    return createCall(Builder, Intrinsic::zgpu_globalatomic_opt_WaveSizeMinusOne, {}, {});
  Value *Asked = createCall(Builder, Intrinsic::zgpu_get_subgroup_size, {Builder.getInt32Ty()}, {});
  return Builder.CreateSub(Asked, Builder.getInt32(1));
}

/// How far the index of an invocation is shifted for the number of its subgroup.
static Value *createWaveShift(IRBuilder<> &Builder, Value *WaveMask) {
  // A mask of 127 has 7 bits set, so index 300 belongs to subgroup 300 >> 7 = 2.
  return createCallOrFold(Builder, Intrinsic::ctpop, {Builder.getInt32Ty()}, {WaveMask});
}

/// The number of this invocation in its work group.
Value *Expander::createFiberIndex(IRBuilder<> &Builder) {
  // This acts on the module, so creating an index has an effect even if nobody uses the value.
  disableTiledRasterization(M);
  auto CreateId = [&](unsigned Dimension) {
    return createCall(Builder, Intrinsic::opencl_get_local_id, {}, {Builder.getInt32(Dimension)});
  };
  // Dimension 0 runs fastest. In a group of 8 x 4 x 2, the invocation (3, 2, 1) gets (1 * 4 + 2) *
  // 8 + 3 = 51.
  Value *Index = CreateId(2);
  for (unsigned Dimension : {1u, 0u})
    Index = Builder.CreateAdd(Builder.CreateMul(Index, createLocalSize(Builder, Dimension)),
                              CreateId(Dimension));
  return Index;
}

// The product of all three dimensions. Local sizes go through createLocalSize to profit from a
// demanded size; any other ID is called as it is.
Value *Expander::createWorkGroupSize(IRBuilder<> &Builder, unsigned ID) {
  Value *Size = Builder.getInt32(1);
  for (unsigned Dimension : {0u, 1u, 2u})
    Size =
        Builder.CreateMul(Size, ID == Intrinsic::opencl_get_local_size
                                    ? createLocalSize(Builder, Dimension)
                                    : createCall(Builder, ID, {}, {Builder.getInt32(Dimension)}));
  return Size;
}

// Returns the replacement, or null where the call has to stay. Any ID without a case here is a
// mistake of the caller.
Value *Expander::expandSubgroupValue(CallInst &Call, unsigned ID) {
  IRBuilder<> Builder(&Call);
  switch (ID) {
  case Intrinsic::zgpu_get_fiber_index_in_wg:
    return createFiberIndex(Builder);
  case Intrinsic::zgpu_get_max_sub_group_size:
    return Builder.CreateAdd(createWaveMask(Builder), Builder.getInt32(1));
  // The builder may fold the shift to something that isn't an instruction, which can't carry the
  // metadata.
  case Intrinsic::zgpu_get_sub_group_id: {
    Value *Id = Builder.CreateLShr(createFiberIndex(Builder),
                                   createWaveShift(Builder, createWaveMask(Builder)));
    // Indices differ, but not in these bits.
    if (auto *Shift = dyn_cast<Instruction>(Id))
      Shift->setMetadata(ModuleName::UniformSubGroupId,
                         MDNode::get(M.getContext(), ConstantAsMetadata::get(Builder.getInt32(1))));
    return Id;
  }
  case Intrinsic::zgpu_get_num_sub_groups:
  case Intrinsic::zgpu_get_enqueued_num_sub_groups: {
    Value *Size = createWorkGroupSize(Builder, ID == Intrinsic::zgpu_get_num_sub_groups
                                                   ? Intrinsic::opencl_get_local_size
                                                   : Intrinsic::opencl_get_enqueued_local_size);
    // Rounds up: 100 invocations in waves of 64 make 100 >> 6 = 1 full subgroup, and the rest of
    // 36 adds another.
    Value *HasRest =
        Builder.CreateICmpNE(Builder.CreateAnd(Size, createWaveMask(Builder)), Builder.getInt32(0));
    return Builder.CreateAdd(
        Builder.CreateLShr(Size, createWaveShift(Builder, createWaveMask(Builder))),
        Builder.CreateZExt(HasRest, Builder.getInt32Ty()));
  }
  case Intrinsic::zgpu_get_subgroup_size: {
    // Outside of kernels createWaveMask asks for the size with this same intrinsic, so expanding
    // it here would only create it anew.
    if (!isKernelModule(&M))
      return nullptr;
    // The last subgroup of a work group may be smaller.
    Value *Size = createWorkGroupSize(Builder, Intrinsic::opencl_get_local_size);
    Value *Mask = createWaveMask(Builder), *Rest = Builder.CreateAnd(Size, Mask);
    // With 100 invocations and waves of 64, Rest is 36: indices 0 to 63 get 64, the others 36. If
    // Rest is 0, every index is below Size and the select never yields 0.
    Value *IsFull = Builder.CreateICmpULT(createFiberIndex(Builder), Builder.CreateSub(Size, Rest));
    return Builder.CreateSelect(IsFull, Builder.CreateAdd(Mask, Builder.getInt32(1)), Rest);
  }
  }
  llvm_unreachable("not a value of subgroups");
}

} // namespace zgpu
