//===- RayUnits.cpp - Steps of a search through an acceleration structure --===//
//
// The ray unit looks at one node: it says which children the ray meets, or what it hits.
//
//   rtu(%tree, %node, %ray, %flags)  =>  ray_intersection r0.x, [r2.x], r3.x, r4.x, r6.x
//
// It reads all its operands late, so their registers are kept up to the result's first use.
//
// The traversal unit goes on by itself until it finds a leaf. It works in twelve registers, which
// it changes. They are the same for all searches of a shader:
//
//   ttu(%a, %b, %c, %d, %e, %f, %g)  =>  tree_traversal r20.x, r0.x, r20.x, r1.x
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

/// The unit's own results, of the eight that the intrinsic has.
static constexpr unsigned NumUnitResults = 5;

/// Does somebody read more than the first Count elements? A vector that is stored, or read at an
/// index, needs all its registers.
static bool isReadBeyond(const CallInst &Call, unsigned Count) {
  return any_of(Call.users(), [Count](const User *U) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    return !Index || Index->getZExtValue() >= Count;
  });
}

/// Registers with whatever is in them.
static void createRegs(ZGPUFastISel &S, Register First, unsigned Count) {
  for (unsigned I = 0; I != Count; ++I)
    S.emit(ZGPU::CREATE_REGi, First + I).addImm(0).addImm(ZGPU::IMOVri).addImm(Mod::ComponentX);
}

/// The tree's address, always in two registers. An offset has no place in the instruction.
static Register getTreeAddress(ZGPUFastISel &S, const Value *Pointer) {
  constexpr unsigned GLOBAL_ADDR_SPACE = AddressSpace::Global;
  assert(Pointer->getType()->isPointerTy() && "Expecting a pointer type");
  assert(Pointer->getType()->getPointerAddressSpace() == GLOBAL_ADDR_SPACE &&
         "AM.AddressSpace == GLOBAL_ADDR_SPACE");
  const Register Low = S.getRegForValue(Pointer);
  return copyToRegPair(S, Low, S.Is64Bit ? Register(Low + 1) : materializeInt(S, MVT::i32, 0));
}

bool ZGPUHandleRTU(ZGPUFastISel &S, const CallInst &Call) {
  if (!getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS))
    S.reportUnsupported(Call);
  auto GetCount = [](const Value *V) {
    auto *Vector = dyn_cast<FixedVectorType>(V->getType());
    return Vector ? Vector->getNumElements() : 1;
  };
  constexpr unsigned NumResults = 8;
  assert(GetCount(&Call) == NumResults && "Incorrect return type for zgpu_rtu");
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

  // A whole vector may be wanted in other groups than the unit writes.
  const bool NeedsCopy = isReadBeyond(Call, NumUnitResults);
  const Register Result = S.getRegForValue(&Call);
  const Register Dst =
      NeedsCopy ? S.createResultRegs(&ZGPU::FullRCRegClass, NumUnitResults, ZGPURI::RegMustVec)
                : Result;
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, NumUnitResults, 0);
  InstrBuilder MIB = S.emit(ZGPU::RAY_INTERSECTION);
  for (unsigned I = 0; I != NumUnitResults; ++I)
    MIB.addDef(Dst + I, I < 3 ? 0 : unsigned(RegState::EarlyClobber));
  for (Register Reg : Sources)
    MIB.addReg(Reg);
  MIB.addImm(NumUnitResults).addImm(Mod::ComponentX);
  emitExtendRegUses(S, *S.FuncInfo.MBB, S.FuncInfo.InsertPt, Sources);
  if (NeedsCopy) {
    for (unsigned I = 0; I != NumUnitResults; ++I)
      S.emit(ZGPU::IMOVrr, Result + I).addReg(Dst + I).addImm(Mod::ComponentX);
    createRegs(S, Result + NumUnitResults, NumResults - NumUnitResults);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The traversal unit
//===----------------------------------------------------------------------===//

bool ZGPUHandleTTU(ZGPUFastISel &S, const CallInst &Call) {
  assert(!S.ZTM.Facts.isTTUFromInlineAsm() && "Expect either InlineAsm or intrinsic, not both");
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_RAY_TRAVERSAL))
    S.reportUnsupported(Call);
  static constexpr unsigned Lengths[] = {3, 4, 4, 1}, NumParameters = 3;
  const bool IsKernel = isKernelModule(Call.getModule());
  const Register Block = IsKernel ? ZGPU::R20_a : ZGPU::R2_a;

  SmallVector<Register, 12> Values;
  for (unsigned I = 0; I != array_lengthof(Lengths); ++I) {
    const Value *Operand = Call.getArgOperand(I);
    auto *Vector = dyn_cast<FixedVectorType>(Operand->getType());
    const unsigned operandLength = Vector ? Vector->getNumElements() : 1, length = Lengths[I];
    assert(operandLength == length);
    const Register First = getValueGroup(S, Operand);
    for (unsigned Element = 0; Element != length; ++Element)
      Values.push_back(First + Element);
  }
  const Register Parameters =
      S.createResultRegs(&ZGPU::FullRCRegClass, NumParameters, ZGPURI::RegMustVec);
  for (unsigned I = 0; I != NumParameters; ++I)
    S.emit(ZGPU::IMOVrr, Parameters + I)
        .addReg(getValueGroup(S, Call.getArgOperand(array_lengthof(Lengths) + I)))
        .addImm(Mod::ComponentX);

  const Register Result = S.getRegForValue(&Call);
  for (unsigned I = 0; I != Values.size(); ++I)
    S.emit(ZGPU::IMOVrr, Block + I).addReg(Values[I]).addImm(Mod::ComponentX);
  InstrBuilder MIB = S.emit(ZGPU::TREE_TRAVERSAL, Result + Values.size());
  for (unsigned I = 0; I != Values.size(); ++I)
    MIB.addReg(Block + I);
  for (unsigned I = 0; I != NumParameters; ++I)
    MIB.addReg(Parameters + I);
  MIB.addImm(Mod::ComponentX);
  for (unsigned I = 0; I != Values.size(); ++I)
    MIB.addReg(Block + I, RegState::ImplicitDefine);
  for (unsigned I = 0; I != Values.size(); ++I)
    S.emit(ZGPU::IMOVrr, Result + I).addReg(Block + I).addImm(Mod::ComponentX);
  const unsigned NumWritten = Values.size() + 1;
  if (isReadBeyond(Call, NumWritten))
    createRegs(S, Result + NumWritten, S.getNumRegsForValue(&Call) - NumWritten);
  return true;
}

// Marks of a search. Its registers are free between two searches anyway.
bool ZGPUHandleTTUInit(ZGPUFastISel &S, const CallInst &Call) {
  S.emit(ZGPU::IMOVri, S.getRegForValue(&Call)).addImm(0).addImm(Mod::ComponentX);
  return true;
}
bool ZGPUHandleTTUBegin(ZGPUFastISel &S, const CallInst &Call) {
  return ZGPUHandleTTUInit(S, Call);
}
bool ZGPUHandleTTUEnd(ZGPUFastISel &, const CallInst &) { return true; }

/// Registers for a stack of nodes.
bool ZGPUHandleLdRayStk(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned StackSize = 16;
  assert(cast<FixedVectorType>(Call.getType())->getNumElements() == StackSize &&
         "Incorrect return type for ldraystk");
  createRegs(S, S.getRegForValue(&Call), StackSize);
  return true;
}

} // namespace zgpu
