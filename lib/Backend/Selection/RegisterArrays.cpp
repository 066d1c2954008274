//===- RegisterArrays.cpp - Writes into globals that live in registers ----===//
//
// Such a global may be an array, and its index one that only the shader knows. The first write
// of an element goes straight to its registers. Any further one, and each one with an
// index that isn't known, writes new registers; a FAKESTORE then says where they
// belong, and the allocator may give them the same place.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Where a write into a register array goes.
struct ArrayDestination {
  Register First;
  Register ArrayReg;   ///< the element's own register
  bool NeedsFakeStore; ///< First is a new register
};

} // namespace

static ArrayDestination chooseDestination(ZGPUFastISel &S, const RegArrayAccess &Access,
                                          unsigned Offset, unsigned Count) {
  unsigned Component = Access.BaseComponent + Offset;
  if (Access.IsRelative)
    return {S.createResultRegs(Access.RC, Count, ZGPURI::RegMustVec), Access.FirstReg, true};
  SmallBitVector &Written = Access.Group->DefinedComponents;
  Register ArrayReg = Access.FirstReg + Component;
  // Registers that an index may reach exist from the start of the shader.
  if ((Access.Group->Flags & AllocRegInfo::Indexed) ||
      (Component < Written.size() && Written.test(Component)))
    return {S.createResultRegs(Access.RC, Count, ZGPURI::RegMustVec), ArrayReg, true};
  if (Written.size() < Component + Count)
    Written.resize(Component + Count);
  Written.set(Component, Component + Count);
  return {ArrayReg, ArrayReg, false};
}

void storeRegsToRegArray(ZGPUFastISel &S, const RegArrayAccess &Access, unsigned Offset,
                         ArrayRef<Register> Sources) {
  static constexpr unsigned Relative[] = {ZGPU::MULTICOPY2ar, ZGPU::MULTICOPY3ar,
                                          ZGPU::MULTICOPY4ar};
  static constexpr unsigned Direct[] = {ZGPU::MULTICOPY2rr, ZGPU::MULTICOPY3rr, ZGPU::MULTICOPY4rr};
  unsigned Count = Sources.size();
  assert(Count >= 1 && Count <= 4 && "an element has one to four registers");
  unsigned Move = S.TII.getMoveOpcodeForVT(
      Access.ComponentType, Access.IsRelative ? MoveForm::RelativeResult : MoveForm::Register);
  unsigned Opcode = Count == 1 ? Move : (Access.IsRelative ? Relative : Direct)[Count - 2];
  ArrayDestination To = chooseDestination(S, Access, Offset, Count);

  InstrBuilder MIB = S.emit(Opcode);
  for (unsigned I = 0; I != Count; ++I)
    MIB.addDef(To.First + I);
  if (Access.IsRelative)
    MIB.addReg(ZGPU::HW_A0).addImm(Access.BaseComponent + Offset);
  for (Register Source : Sources)
    MIB.addReg(Source);
  if (Count > 1)
    MIB.addImm(Move);
  MIB.addImm(Access.Modifiers);

  if (!Access.IsRelative)
    for (unsigned I = 0; I != Count; ++I)
      if (Sources[I].isVirtual() && (S.getHintType(Sources[I]) == ZGPURI::RegNone ||
                                     S.getHintType(Sources[I]) == ZGPURI::RegMayVec))
        S.setRegAllocationHint(Sources[I], ZGPURI::RegPref, To.First + I);
  if (To.NeedsFakeStore)
    emitRegArrayFakeStore(S, Access, To.First, To.ArrayReg, Access.Width);
}

void storeConstToRegArray(ZGPUFastISel &S, const RegArrayAccess &Access, unsigned Count,
                          const Constant *C) {
  if (!C || !(isa<ConstantInt>(C) || isa<ConstantFP>(C) || isa<ConstantAggregateZero>(C) ||
              isa<ConstantDataSequential>(C) || isa<ConstantVector>(C)))
    assert(false && "Invalid constant value");
  const MVT VT = Access.ComponentType;
  unsigned Opcode = S.TII.getMoveOpcodeForVT(VT, MoveForm::Immediate);
  ArrayDestination To = chooseDestination(S, Access, 0, Count);
  for (unsigned I = 0; I != Count; ++I) {
    const Constant *Element =
        C->getType()->isVectorTy() || C->getType()->isArrayTy() ? C->getAggregateElement(I) : C;
    // Moves through the address register take no immediates.
    Register Dst = To.First + I;
    if (Access.IsRelative)
      Dst = S.MRI.createVirtualRegister(Access.RC);
    InstrBuilder MIB = S.emit(Opcode, Dst);
    if (auto *FP = dyn_cast<ConstantFP>(Element))
      MIB.addFPImm(FP);
    else
      MIB.addImm(isa<ConstantInt>(Element) ? getImmediate(*cast<ConstantInt>(Element)) : 0);
    MIB.addImm(Access.Modifiers);
    if (Access.IsRelative)
      S.emit(S.TII.getMoveOpcodeForVT(VT, MoveForm::RelativeResult), To.First + I)
          .addReg(ZGPU::HW_A0)
          .addImm(Access.BaseComponent)
          .addReg(Dst)
          .addImm(Access.Modifiers);
  }
  if (To.NeedsFakeStore)
    emitRegArrayFakeStore(S, Access, To.First, To.ArrayReg, Access.Width);
}

void emitRegArrayFakeStore(ZGPUFastISel &S, const RegArrayAccess &Access, Register First,
                           Register ArrayReg, unsigned Count) {
  static constexpr unsigned Opcodes[] = {ZGPU::FAKESTOREv1, ZGPU::FAKESTOREv2, ZGPU::FAKESTOREv3,
                                         ZGPU::FAKESTOREv4};
  if (Count < 1 || Count > 4)
    assert(false && "# of regs is > 4");
  InstrBuilder MIB = S.emit(Opcodes[Count - 1]);
  for (unsigned I = 0; I != Count; ++I) {
    MIB.addReg(First + I);
    S.DeferredRegHints[First + I] = ArrayReg + I;
  }
  MIB.addGlobalAddress(Access.Global).addImm(Access.BaseComponent).addImm(Access.Modifiers);
}

} // namespace zgpu
