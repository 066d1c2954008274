//===- ZGPUISelPrepareKernels.cpp - Ids of work-items, constants of kernels ===//
//
// Kernels read constants from rows whose address is an argument and an index. Rows at a
// known distance from one another are read through one address:
//
//   %p = getelementptr %row, %i          fload.component(%p, 0)
//   %q = getelementptr %row, (%i + 2)    fload.component(%q, 1)   =>   fload.component(%p, 9)
//
//===----------------------------------------------------------------------===//

#include "Analysis/LoopRounds.h"
#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/MDBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Ids
//===----------------------------------------------------------------------===//

/// Ids in a dimension with one work-item.
static Value *getKnownLocalID(CallInst &I) {
  const Module &M = *I.getModule();
  const NamedMDNode *Size = M.getNamedMetadata(ModuleName::WorkgroupNumThreads);
  auto *Dimension = dyn_cast<ConstantInt>(I.getArgOperand(0));
  // Without a recorded work-group size or a constant dimension nothing can be proven, and null
  // keeps the call.
  if (!Size || !Size->getNumOperands() || !Dimension ||
      M.getNamedMetadata(ModuleName::EnableWgPacking) ||
      M.getNamedMetadata(ModuleName::SmallWorkgroupuPackfactor)) // then ids count on
    return nullptr;
  const MDNode *Threads = Size->getOperand(0);
  assert(Threads->getNumOperands() == 3 && "expect x,y,z dims");
  if (!Dimension->equalsInt(1) && !Dimension->equalsInt(2))
    return nullptr;
  // With counts {8, 8, 1}, a call for dimension 2 becomes 0, while one for dimension 1 finds 8 and
  // stays. A count that is no constant integer gives null and keeps the call too.
  auto *Count =
      mdconst::dyn_extract_or_null<ConstantInt>(Threads->getOperand(Dimension->getZExtValue()));
  return Count && Count->isOne() ? Constant::getNullValue(I.getType()) : nullptr;
}

/// Chips that don't know it have the place in the work-group, and a wave is a part of that.
static Value *lowerFiberID(CallInst &I, IRBuilder<> &B, bool IsKernel) {
  if (getTargetFeatureFlag(ChipFlag::ZF_SELECTS_FIBER_ID))
    return nullptr;
  auto Call = [&](unsigned ID, ArrayRef<Value *> Arguments = {}) -> CallInst * {
    SmallVector<Type *, 1> Types;
    if (Intrinsic::isOverloaded(ID))
      Types.push_back(I.getType());
    return B.CreateCall(Intrinsic::getDeclaration(I.getModule(), ID, Types), Arguments);
  };
  Value *LinearID;
  if (IsKernel && getTargetFeatureFlag(ChipFlag::ZF_FIBER_INDEX_IS_LINEAR_ID)) {
    LinearID = Call(Intrinsic::opencl_get_local_linear_id);
  } else {
    // The linear id is (z * sizeY + y) * sizeX + x. With sizeX and sizeY of 8, the item x = 3, y =
    // 2, z = 1 gets (1 * 8 + 2) * 8 + 3 = 83.
    Value *Z = Call(Intrinsic::opencl_get_local_id, B.getInt32(2));
    Value *SizeY = Call(Intrinsic::opencl_get_local_size, B.getInt32(1));
    Value *Y = Call(Intrinsic::opencl_get_local_id, B.getInt32(1));
    Value *Row = Call(Intrinsic::zgpu_umad24, {Z, SizeY, Y});
    Value *SizeX = Call(Intrinsic::opencl_get_local_size, B.getInt32(0));
    LinearID = Call(Intrinsic::zgpu_umad24,
                    {Row, SizeX, Call(Intrinsic::opencl_get_local_id, B.getInt32(0))});
  }
  // The low bits of the linear id are the place in the wave, provided that the wave size is a
  // power of two: in a wave of 32, item 83 gets 83 & 31 = 19.
  if (IsKernel)
    return B.CreateAnd(LinearID, Call(Intrinsic::zgpu_globalatomic_opt_WaveSizeMinusOne));
  CallInst *Size = Call(Intrinsic::zgpu_get_subgroup_size);
  const unsigned Bits = I.getType()->getIntegerBitWidth();
  // The upper end of a range is exclusive, so the size is promised to be below twice the chip's
  // value. A size outside the range would be poison.
  Size->setMetadata(
      LLVMContext::MD_range,
      MDBuilder(I.getContext())
          .createRange(APInt(Bits, 0), APInt(Bits, 2 * getChipValue(ChipValue::FibersPerWave))));
  return B.CreateAnd(LinearID, B.CreateSub(Size, ConstantInt::get(I.getType(), 1)));
}

Value *ZGPUISelPrepare::visitWorkItemID(CallInst &I, IRBuilder<> &B) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::opencl_get_local_id:
    return getKnownLocalID(I);
  case Intrinsic::zgpu_get_fiber_id:
    return lowerFiberID(I, B, IsKernel);
  default:
    return nullptr;
  }
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

/// Arguments from which some instruction reads a whole block of constants.
void ZGPUISelPrepare::findBlockwiseArguments(Function &F) {
  // Has to run before visitAddress, which looks base pointers up in this set. Only direct users
  // count, so a read behind a cast does not mark the argument.
  for (Argument &A : F.args())
    if (any_of(A.users(), [](const User *U) { return getIntrinsicID(U) == Intrinsic::zgpu_ldck; }))
      BlockwiseArguments.insert(&A);
}

Value *ZGPUISelPrepare::visitAddress(GetElementPtrInst &I, IRBuilder<> &B) {
  if (I.getType()->isVectorTy())
    return nullptr;
  if (I.hasAllZeroIndices()) // LLVM would fold the cast of a global to such an address again
    return isa<Constant>(I.getPointerOperand())
               ? nullptr
               : B.CreateBitCast(I.getPointerOperand(), I.getType(), I.getName());
  // Nothing is replaced yet: foldConstantLoads later compares the collected addresses with one
  // another. With a single index, a difference of indices is a distance in whole rows.
  if (I.getNumIndices() == 1 && BlockwiseArguments.count(I.getPointerOperand()))
    KernelArgGEPs.push_back(&I);
  return nullptr;
}

static bool isComponentLoad(const Value *V) {
  const unsigned ID = getIntrinsicID(V);
  return ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component;
}

/// The address that component loads use: V itself or a cast of it. Null when there are none.
static Instruction *matchComponentLoadAddress(Instruction &V) {
  if (V.use_empty())
    return nullptr;
  // One user stands for the rest here, so foldConstantLoads still checks each user before it
  // rewrites it.
  if (isComponentLoad(V.user_back()))
    return &V;
  auto *Cast = V.hasOneUse() ? dyn_cast<BitCastInst>(V.user_back()) : nullptr;
  return Cast && !Cast->use_empty() && isComponentLoad(Cast->user_back()) ? Cast : nullptr;
}

std::optional<int64_t> ZGPUISelPrepare::getIndexDifference(const Value *X, const Value *Y) {
  if (X->getType() != Y->getType())
    return std::nullopt;
  ScalarEvolution &SE = Evolution->get();
  auto *Difference = dyn_cast<SCEVConstant>(
      SE.getMinusSCEV(SE.getSCEV(const_cast<Value *>(X)), SE.getSCEV(const_cast<Value *>(Y))));
  // A difference that varies is of no use, while (%i + 5) - (%i + 2) gives 3. The limit of 32 bits
  // leaves room for multiplying by the length of a row in 64 bits.
  if (!Difference || Difference->getAPInt().getMinSignedBits() > 32)
    return std::nullopt;
  return Difference->getAPInt().getSExtValue();
}

bool ZGPUISelPrepare::foldConstantLoads() {
  SmallVector<GetElementPtrInst *, 8> Addresses;
  // Null entries and repeats are dropped, and so are addresses without component loads, so
  // matchComponentLoadAddress finds something for each address that is kept.
  for (Value *V : KernelArgGEPs)
    if (V && matchComponentLoadAddress(*cast<Instruction>(V)) && !is_contained(Addresses, V))
      Addresses.push_back(cast<GetElementPtrInst>(V));
  if (Addresses.size() < 2)
    return false;

  // How far components can be from the address; newer chips only count forwards.
  const bool CountsForwards = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING);
  const int64_t First = CountsForwards ? 0 : -512, Last = CountsForwards ? 1023 : 511;
  auto GetDistance = [&](GetElementPtrInst *From, GetElementPtrInst *To) -> std::optional<int64_t> {
    // The distance is in components and positive when To lies behind From: three rows of four are
    // 12. Other lengths than powers of two are refused, because LLVM usually pads such vectors,
    // and a row of three takes the room of four.
    auto *Row = dyn_cast<FixedVectorType>(To->getResultElementType());
    if (!Row || !isPowerOf2_32(Row->getNumElements()) ||
        From->getPointerOperand() != To->getPointerOperand() || From->getType() != To->getType())
      return std::nullopt;
    std::optional<int64_t> Rows = getIndexDifference(To->getOperand(1), From->getOperand(1));
    return Rows ? std::optional<int64_t>(*Rows * int64_t(Row->getNumElements())) : std::nullopt;
  };

  GetElementPtrInst *Base = Addresses.front();
  // Without negative offsets the base has to be the lowest address. For indices %i + 2, %i, %i + 1
  // it moves to %i and stays there. An address at an unknown distance counts as 0 and doesn't
  // replace the base.
  if (CountsForwards)
    for (GetElementPtrInst *Address : Addresses)
      if (GetDistance(Base, Address).value_or(0) < 0)
        Base = Address;
  Instruction *BaseAddress = matchComponentLoadAddress(*Base);
  bool Changed = false;
  for (GetElementPtrInst *Address : Addresses) {
    const std::optional<int64_t> Distance = GetDistance(Base, Address);
    Instruction *Old = matchComponentLoadAddress(*Address);
    if (Address == Base || !Distance || Old->getType() != BaseAddress->getType())
      continue;
    // Changing a load's address takes it off this list of users, so the iterator has to be ahead
    // of it.
    for (User *U : make_early_inc_range(Old->users())) {
      auto *Load = dyn_cast<CallInst>(U);
      auto *Component = Load && isComponentLoad(Load) && Load->getArgOperand(0) == Old
                            ? dyn_cast<ConstantInt>(Load->getArgOperand(1))
                            : nullptr;
      // The base may be computed later or on another path; a load that it doesn't dominate keeps
      // its own address.
      if (!Component || !DT->dominates(BaseAddress, Load))
        continue;
      // At a distance of 12, component 2 becomes 14. A load out of reach stays as it is, while its
      // neighbours can still move.
      const int64_t Moved = Component->getSExtValue() + *Distance;
      if (Moved < First || Moved > Last)
        continue;
      Load->setArgOperand(0, BaseAddress);
      Load->setArgOperand(1, ConstantInt::getSigned(Component->getType(), Moved));
      Changed = true;
    }
    // Loads that were passed over still need the old address, so it may go only when nothing uses
    // it.
    eraseDeadCombineAware(*Old);
  }
  return Changed;
}

} // namespace zgpu
