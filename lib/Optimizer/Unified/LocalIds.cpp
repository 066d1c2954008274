//===- LocalIds.cpp - Quads in compute shaders -----------------------------===//
//
// A compute shader with derivatives wants four neighbours in a square. The lanes of a wave run
// through a work group row by row, so each pair of rows is numbered anew, quad by quad:
//
//   lanes   0 1 2 3   =>   ids  0,0 1,0 2,0 3,0   become   0,0 1,0 0,1 1,1
//           4 5 6 7             0,1 1,1 2,1 3,1            2,0 3,0 2,1 3,1
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

void disableTiledRasterization(Module &M) {
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TILED_RASTERIZATION))
    M.getOrInsertNamedMetadata(ModuleName::DisableTiledWiRasterization);
}

/// Column and row of an invocation in its work group of Width columns.
static std::pair<Value *, Value *> createQuadIds(IRBuilder<> &Builder, unsigned Width) {
  auto CreateId = [&](unsigned Dimension) {
    return createCall(Builder, Intrinsic::opencl_get_local_id, {}, {Builder.getInt32(Dimension)});
  };
  Value *X = CreateId(0), *Y = CreateId(1);
  Value *InStrip = Builder.CreateAdd(
      Builder.CreateMul(Builder.CreateAnd(Y, 1), Builder.getInt32(Width)), X, "fiber_in_strip");
  Value *Column = Builder.CreateOr(Builder.CreateShl(Builder.CreateLShr(InStrip, 2), 1),
                                   Builder.CreateAnd(X, 1), "remapped_local_id_x");
  Value *Row =
      Builder.CreateOr(Builder.CreateAnd(Y, ~1u),
                       Builder.CreateAnd(Builder.CreateLShr(InStrip, 1), 1), "remapped_local_id_y");
  return {Column, Row};
}

bool remapLocalIds(Function &F) {
  Module &M = *F.getParent();
  if (!getNamedInt(M, ModuleName::NeedsTiling).value_or(0))
    return false;
  SmallVector<CallInst *, 8> Ids;
  const CallInst *Size = nullptr;
  for (Instruction &I : instructions(F)) {
    const unsigned ID = getIntrinsicID(&I);
    if (ID == Intrinsic::opencl_reqd_work_group_size && !Size)
      Size = cast<CallInst>(&I);
    else if (ID == Intrinsic::opencl_get_local_id || ID == Intrinsic::opencl_get_local_linear_id ||
             ID == Intrinsic::zgpu_get_packed_local_id) // such work groups are never packed
      Ids.push_back(cast<CallInst>(&I));
  }
  if (Ids.empty())
    return false;
  // The hardware mustn't do the same a second time.
  M.getOrInsertNamedMetadata(ModuleName::DisableTiledWiRasterization);
  auto GetSize = [&](unsigned Dimension) {
    return Size ? cast<ConstantInt>(Size->getArgOperand(Dimension))->getZExtValue() : 1;
  };
  const unsigned Width = GetSize(0), Height = GetSize(1);
  if (Width % 2 || Height % 2)
    return true;

  for (CallInst *Id : Ids) {
    IRBuilder<> Builder(Id);
    auto [X, Y] = createQuadIds(Builder, Width);
    auto CreateDepth = [&] {
      return createCall(Builder, Intrinsic::opencl_get_local_id, {}, {Builder.getInt32(2)});
    };
    Value *Result;
    if (getIntrinsicID(Id) == Intrinsic::opencl_get_local_linear_id) {
      Result = Builder.CreateAdd(Builder.CreateMul(CreateDepth(), Builder.getInt32(Height)), Y);
      Result = Builder.CreateAdd(Builder.CreateMul(Result, Builder.getInt32(Width)), X,
                                 "remapped_local_linear_id");
    } else {
      Value *Dimension = Id->getArgOperand(0);
      Value *Others = Builder.CreateSelect(Builder.CreateICmpEQ(Dimension, Builder.getInt32(1)), Y,
                                           CreateDepth());
      Result =
          Builder.CreateSelect(Builder.CreateICmpEQ(Dimension, Builder.getInt32(0)), X, Others);
    }
    Id->replaceAllUsesWith(Result);
    Id->eraseFromParent();
  }
  return true;
}

} // namespace zgpu
