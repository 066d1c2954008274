//===- RayUnits.cpp - Steps of a search through an acceleration structure --===//
//
// The ray unit looks at one node: it says which children the ray meets, or what it hits.
//
//   rtu(%tree, %node, %ray, %flags)  =>  ray_intersection r0.x, [r2.x], r3.x, r4.x, r6.x
//
// It reads all its operands late, so their registers are kept up to the result's first use.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"

using namespace llvm;

namespace zgpu {

/// The unit's own results, of the eight that the intrinsic has.
static constexpr unsigned NumUnitResults = 5;

/// The tree's address, always in two registers. An offset has no place in the instruction.
static Register getTreeAddress(ZGPUFastISel &S, const Value *Pointer) {
  constexpr unsigned GLOBAL_ADDR_SPACE = AddressSpace::Global;
  assert(Pointer->getType()->isPointerTy() && "Expecting a pointer type");
  assert(Pointer->getType()->getPointerAddressSpace() == GLOBAL_ADDR_SPACE &&
         "AM.AddressSpace == GLOBAL_ADDR_SPACE");
  const Register Low = S.getRegForValue(Pointer);
  return copyToRegPair(S, Low, S.Is64Bit ? Register(Low + 1) : S.materializeInt(MVT::i32, 0));
}

bool ZGPUHandleRTU(ZGPUFastISel &S, const CallInst &Call) {
  if (!getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS))
    S.reportUnsupported(Call);
  auto GetCount = [](const Value *V) {
    auto *Vector = dyn_cast<FixedVectorType>(V->getType());
    return Vector ? Vector->getNumElements() : 1;
  };
  assert(GetCount(&Call) == 8 && "Incorrect return type for zgpu_rtu");
  const Value *Ray = Call.getArgOperand(2);
  const unsigned RaySize = GetCount(Ray);
  assert(RaySize == 8 && "Number of elements must be 8");

  SmallVector<Register, 12> Sources;
  auto Add = [&](Register First, unsigned Count) {
    for (unsigned I = 0; I != Count; ++I)
      Sources.push_back(First + I);
  };
  Add(getTreeAddress(S, Call.getArgOperand(0)), 2);
  Add(getValueGroup(S, Call.getArgOperand(1)), 1);
  Add(getValueGroup(S, Ray), RaySize);
  Add(getValueGroup(S, Call.getArgOperand(3)), 1);

  const Register Dst = S.getRegForValue(&Call);
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, NumUnitResults, 0);
  MachineInstrBuilder MIB = S.emit(ZGPU::RAY_INTERSECTION);
  for (unsigned I = 0; I != NumUnitResults; ++I)
    MIB.addDef(Dst + I, I < 3 ? 0 : unsigned(RegState::EarlyClobber));
  for (Register Reg : Sources)
    MIB.addReg(Reg);
  MIB.addImm(NumUnitResults).addImm(Mod::ComponentX);
  S.emitExtendRegUses(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Sources);
  return true;
}

} // namespace zgpu
