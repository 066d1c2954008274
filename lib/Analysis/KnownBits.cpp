#include "Analysis/KnownBits.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

bool getSubgroupSize(const Module &M, unsigned &Size) {
  const unsigned ChipSize = getChipValue(ChipValue::ZV_SUBGROUP_SIZE);
  if (!isForeignModule(&M) && getTargetFeatureFlag(ChipFlag::ZF_HAS_FIXED_SUBGROUP_SIZE)) {
    Size = ChipSize;
    return true;
  }
  if (std::optional<uint32_t> Fixed = getNamedInt(M, ModuleName::Subgroupsize)) {
    Size = *Fixed;
    return true;
  }
  if (std::optional<uint32_t> Log2 = getNamedInt(M, ModuleName::SubgroupsizeLog2)) {
    Size = 1u << (*Log2 & 31);
    return true;
  }
  Size = 2 * ChipSize; // two waves
  return false;
}

unsigned getClusterSize(const CallInst &Reduction) {
  unsigned Most;
  getSubgroupSize(*Reduction.getModule(), Most);
  const uint64_t Wanted = cast<ConstantInt>(Reduction.getArgOperand(3))->getZExtValue();
  return std::max<uint64_t>(PowerOf2Floor(std::min<uint64_t>(Wanted, Most)), 1);
}

//===----------------------------------------------------------------------===//
// Limits
//===----------------------------------------------------------------------===//

static uint64_t getFlag(const Module &M, StringRef Name) {
  auto *Value = mdconst::dyn_extract_or_null<ConstantInt>(M.getModuleFlag(Name));
  return Value ? Value->getZExtValue() : 0;
}

/// The dimension that an id is asked for.
static Optional<unsigned> getDimension(const CallBase &Call) {
  auto *Dimension = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  if (!Dimension || Dimension->getValue().ugt(2))
    return None;
  return Dimension->getZExtValue();
}

static uint64_t getGroupIdLimit(const CallBase &Call) {
  static constexpr StringLiteral Flags[] = {ModuleName::WorkgroupCountLimitX,
                                            ModuleName::WorkgroupCountLimitY,
                                            ModuleName::WorkgroupCountLimitZ};
  Optional<unsigned> Dimension = getDimension(Call);
  return Dimension ? getFlag(*Call.getModule(), Flags[*Dimension]) : 0;
}

/// The hardware packs small work groups into one. Then the ids go on counting.
static bool mayBePacked(const Module &M, unsigned ID) {
  return M.getNamedMetadata(ModuleName::SmallWorkgroupuPackfactor) ||
         (ID == Intrinsic::opencl_get_local_id &&
          (M.getNamedMetadata(ModuleName::EnableWgPacking) ||
           M.getNamedMetadata(ModuleName::EnableWgPackingGl)));
}

/// From the call by which a kernel states the size of its work groups.
static uint64_t getRequiredSize(const CallBase &Id, unsigned Dimension) {
  constexpr uint64_t SmallestUnpackedSize = 32;
  const Function *Statement = Id.getModule()->getFunction("llvm.opencl.reqd.work.group.size");
  if (!Statement || mayBePacked(*Id.getModule(), getIntrinsicID(&Id)))
    return 0;
  for (const User *U : Statement->users()) {
    auto *Call = dyn_cast<CallInst>(U);
    if (!Call || Call->getFunction() != Id.getFunction())
      continue;
    uint64_t Product = 1, Sizes[3];
    for (unsigned I = 0; I != 3; ++I) {
      auto *Size = dyn_cast<ConstantInt>(Call->getArgOperand(I));
      Sizes[I] = Size ? Size->getZExtValue() : 0;
      Product *= Sizes[I];
    }
    if (Product >= SmallestUnpackedSize)
      return Sizes[Dimension];
  }
  return 0;
}

static uint64_t getLocalIdLimit(const CallBase &Call) {
  const uint64_t Limit = getFlag(*Call.getModule(), ModuleName::WorkgroupLocalSizeLimit);
  Optional<unsigned> Dimension = getDimension(Call);
  const uint64_t Required = Dimension ? getRequiredSize(Call, *Dimension) : 0;
  return Limit && Required ? std::min(Limit, Required) : std::max(Limit, Required);
}

uint64_t getValueLimit(const Instruction &I) {
  auto *Call = dyn_cast<CallBase>(&I);
  switch (getIntrinsicID(Call)) {
  case Intrinsic::clz:
  case Intrinsic::ctz:
    return I.getType()->getScalarSizeInBits() + 1;
  case Intrinsic::zgpu_get_fiber_id: {
    unsigned Size;
    getSubgroupSize(*I.getModule(), Size);
    return Size;
  }
  case Intrinsic::opencl_get_group_id:
  case Intrinsic::zgpu_get_packed_group_id:
    return getGroupIdLimit(*Call);
  case Intrinsic::opencl_get_local_id:
  case Intrinsic::zgpu_get_packed_local_id:
    return getLocalIdLimit(*Call);
  default:
    return 0;
  }
}

//===----------------------------------------------------------------------===//
// Known bits
//===----------------------------------------------------------------------===//

KnownBits gpuKnownBits(const Value *V, const DataLayout &DL) {
  KnownBits Known = computeKnownBits(V, DL);
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !I->getParent())
    return Known;
  const unsigned Width = Known.getBitWidth();

  // A front end can say it outright.
  const MDNode *Node = I->getMetadata(ModuleName::ValuetrackingKnownzeroMask);
  if (Node && Node->getNumOperands() == 1)
    if (auto *Mask = mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(0)))
      if (Mask->getBitWidth() == Width)
        Known.Zero |= Mask->getValue();

  if (uint64_t Limit = getValueLimit(*I)) {
    const unsigned NeededBits = 64 - countLeadingZeros(Limit - 1);
    if (NeededBits < Width)
      Known.Zero.setBitsFrom(NeededBits);
  }
  return Known;
}

ConstantRange getIndexRange(const Value *V, const DataLayout &DL, unsigned Depth) {
  constexpr unsigned MostSteps = 4;
  if (auto *Known = dyn_cast<ConstantInt>(V))
    return Known->getValue();
  auto GetRange = [&](unsigned Operand) {
    return getIndexRange(cast<Instruction>(V)->getOperand(Operand), DL, Depth + 1);
  };
  if (Depth != MostSteps) {
    if (isa<SelectInst>(V))
      return GetRange(1).unionWith(GetRange(2));
    switch (getIntrinsicID(V)) {
    case Intrinsic::zgpu_imin:
    case llvm::Intrinsic::smin:
      return GetRange(0).smin(GetRange(1));
    case Intrinsic::zgpu_imax:
    case llvm::Intrinsic::smax:
      return GetRange(0).smax(GetRange(1));
    case Intrinsic::zgpu_umin:
    case llvm::Intrinsic::umin:
      return GetRange(0).umin(GetRange(1));
    }
  }
  return ConstantRange::fromKnownBits(gpuKnownBits(V, DL), /*IsSigned=*/false);
}

} // namespace zgpu
