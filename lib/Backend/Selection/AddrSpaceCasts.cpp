//===- AddrSpaceCasts.cpp - To and from the generic space -----------------===//
//
// A generic pointer is an address in global memory, in which local and private memory
// have a window each:
//
//   local p      to generic   local base + p, and 0 for the null pointer (all ones)
//   generic p    to local     p - local base within the window, else the null pointer
//   generic p    to global    p outside both windows, else 0
//
// The driver puts the bounds of the windows into constants.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/IRExtensions.h"

using namespace llvm;

namespace zgpu {

/// The size of the local window when local memory is a part of global memory.
static constexpr unsigned RelocatedBytes = 36864;

/// The first register of a window's bound, 0 when the module doesn't have it.
static Register getWindowBound(ZGPUFastISel &S, StringRef Name) {
  const GlobalVariable *G = S.FuncInfo.Fn->getParent()->getGlobalVariable(Name);
  ZGPUSymbolRegInfo Symbol;
  if (!G || !S.ZTM.Symbols.getSymbolRegByValue(G, Symbol) || !Symbol.hwReg ||
      Symbol.hwReg == ZGPUSymbolRegInfo::NoRegister)
    return Register();
  return ZGPU::fromStableReg(Symbol.hwReg);
}

static Register emitFull(ZGPUFastISel &S, unsigned Opcode, Source A, Source B) {
  return S.emitInst_rr(Opcode, &ZGPU::FullRCRegClass, A, B);
}
static Register emitCompareOf(ZGPUFastISel &S, unsigned Opcode, Register A, Register B,
                              unsigned Condition) {
  return S.emitInst_rrr(Opcode, &ZGPU::FullRCRegClass, A, B, Source::imm(Condition));
}
static Register emitImm(ZGPUFastISel &S, int64_t Value) {
  return S.emitInst_r(ZGPU::IMOVri, &ZGPU::FullRCRegClass, Source::imm(Value));
}

/// Is the address P of Count words greater than or less than Bound, or equal to it?
static Register emitBoundTest(ZGPUFastISel &S, Register P, Register Bound, unsigned Count,
                              bool IsLower) {
  Register Holds = emitCompareOf(S, ZGPU::UCMP32rr, P, Bound,
                                 IsLower ? Comparison::GreaterEqual : Comparison::LessEqual);
  if (Count < 2)
    return Holds;
  Register High = P + 1, BoundHigh = Bound + 1;
  Register Same = emitCompareOf(S, ZGPU::ICMP32rr, High, BoundHigh, Comparison::Equal);
  Register LowDecides = emitFull(S, ZGPU::ANDrr, Same, Holds);
  Register Beyond = emitCompareOf(S, ZGPU::UCMP32rr, High, BoundHigh,
                                  IsLower ? Comparison::Greater : Comparison::Less);
  return emitFull(S, ZGPU::ORrr, LowDecides, Beyond);
}

/// Does the generic pointer P lie in the window? Its end counts.
static Register emitWindowTest(ZGPUFastISel &S, Register P, Register Base, Register End,
                               unsigned Count) {
  Register AboveBase = emitBoundTest(S, P, Base, Count, /*IsLower=*/true);
  Register BelowEnd = emitBoundTest(S, P, End, Count, /*IsLower=*/false);
  return emitFull(S, ZGPU::ANDrr, AboveBase, BelowEnd);
}

/// Sum = A + B in two words; A has only one.
static void addCarry(ZGPUFastISel &S, Register Sum, Register A, Register B) {
  Register Carry = emitCompareOf(S, ZGPU::UCMP32rr, Sum, A, Comparison::Less);
  S.buildInstr(ZGPU::IADDrr, Sum + 1, Register(B + 1), Carry);
}

static bool convertToGeneric(ZGPUFastISel &S, const User &I, Register Base) {
  if (!Base)
    return false;
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  const unsigned Count = S.getNumRegsForValue(&I);
  Register P = S.getRegForValue(I.getOperand(0));
  S.moveToGPR(P, MVT::i32);
  Register Result = S.getRegForValue(&I, nullptr, Register(), /*ExprAsValue=*/true);

  Register NotNull = emitCompareOf(S, ZGPU::ICMP32rr, P, emitImm(S, -1), Comparison::NotEqual);
  Register Sum = S.createResultRegs(Full, Count, ZGPURI::RegMustVec);
  S.buildInstr(ZGPU::IADDrr, Sum, P, Base);
  if (Count > 1)
    addCarry(S, Sum, P, Base);
  Register Zero = emitImm(S, 0);
  for (unsigned C = 0; C != Count; ++C)
    S.buildInstr_rrr(ZGPU::BSELECTrrr, Result + C, Register(Sum + C), NotNull, Zero);
  return true;
}

static bool convertFromGeneric(ZGPUFastISel &S, const User &I, Register Base, Register End) {
  if (!Base || !End)
    return false;
  Register P = S.getRegForValue(I.getOperand(0));
  const EVT VT = S.getLegalVT(I.getOperand(0)->getType());
  S.moveToGPR(P, VT);
  Register Result = S.getRegForValue(&I, nullptr, Register(), /*ExprAsValue=*/true);
  Register Inside = emitWindowTest(S, P, Base, End, getNumRegComponents(VT));
  Register Offset = emitFull(S, ZGPU::ISUBrr, P, Base);
  Register Null = emitImm(S, -1);
  S.buildInstr_rrr(ZGPU::BSELECTrrr, Result, Offset, Inside, Null);
  if (S.getNumRegsForValue(&I) > 1)
    S.buildInstr_rrr(ZGPU::BSELECTrrr, Result + 1, emitImm(S, 0), Inside, Null);
  return true;
}

static bool convertLocalToGeneric(ZGPUFastISel &S, const User &I) {
  return convertToGeneric(S, I,
                          S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn)
                              ? S.ScratchLMBaseReg
                              : getWindowBound(S, "_CL_local_mem_base"));
}

static bool convertPrivateToGeneric(ZGPUFastISel &S, const User &I) {
  return convertToGeneric(S, I, getWindowBound(S, "_CL_private_mem_base"));
}

static bool convertGlobalToGeneric(ZGPUFastISel &S, const User &I) {
  const Value *Operand = I.getOperand(0);
  Register P;
  if (isa<GlobalValue>(Operand)) {
    ZGPUSymbolRegInfo Symbol;
    if (!S.ZTM.Symbols.getSymbolRegByValue(Operand, Symbol))
      return false;
    P = ZGPU::fromStableReg(Symbol.hwReg);
  } else {
    P = S.getRegForValue(Operand);
  }
  Register Result = S.getRegForValue(&I, nullptr, Register(), /*ExprAsValue=*/true);
  for (unsigned C = 0, Count = S.getNumRegsForValue(&I); C != Count; ++C)
    S.emit(TargetOpcode::COPY, Result + C).addReg(P + C);
  return true;
}

static bool convertGenericToLocal(ZGPUFastISel &S, const User &I) {
  Register Base = getWindowBound(S, "_CL_local_mem_base"),
           End = getWindowBound(S, "_CL_local_mem_end");
  if (Base && End && S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn)) {
    const unsigned Count = S.getNumRegsForValue(I.getOperand(0));
    Base = S.ScratchLMBaseReg;
    End = S.createResultRegs(&ZGPU::FullRCRegClass, Count, ZGPURI::RegMustVec);
    S.buildInstr(ZGPU::IADDrr, End, Base, emitImm(S, RelocatedBytes));
    if (Count > 1)
      addCarry(S, End, Base, Base);
  }
  return convertFromGeneric(S, I, Base, End);
}

static bool convertGenericToPrivate(ZGPUFastISel &S, const User &I) {
  return convertFromGeneric(S, I, getWindowBound(S, "_CL_private_mem_base"),
                            getWindowBound(S, "_CL_private_mem_end"));
}

static bool convertGenericToGlobal(ZGPUFastISel &S, const User &I) {
  const Register Bounds[] = {
      getWindowBound(S, "_CL_local_mem_base"), getWindowBound(S, "_CL_local_mem_end"),
      getWindowBound(S, "_CL_private_mem_base"), getWindowBound(S, "_CL_private_mem_end")};
  if (is_contained(Bounds, Register()))
    return false;
  const unsigned Count = S.getNumRegsForValue(&I);
  Register P = S.getRegForValue(I.getOperand(0));
  S.moveToGPR(P, S.getLegalVT(I.getOperand(0)->getType()));
  Register Result = S.getRegForValue(&I, nullptr, Register(), /*ExprAsValue=*/true);
  Register IsLocal = emitWindowTest(S, P, Bounds[0], Bounds[1], Count);
  Register IsPrivate = emitWindowTest(S, P, Bounds[2], Bounds[3], Count);
  Register Zero = emitImm(S, 0);
  for (unsigned C = 0; C != Count; ++C) {
    Register NotLocal =
        S.emitInst_rrr(ZGPU::BSELECTrrr, &ZGPU::FullRCRegClass, Zero, IsLocal, Register(P + C));
    S.buildInstr_rrr(ZGPU::BSELECTrrr, Result + C, Zero, IsPrivate, NotLocal);
  }
  return true;
}

bool selectAddrSpaceCast(ZGPUFastISel &S, const User &I) {
  auto *To = dyn_cast<PointerType>(I.getType()),
       *From = dyn_cast<PointerType>(I.getOperand(0)->getType());
  if (!To || !From)
    assert(0 && "Pointer type expected in addrspacecast");
  if (From->getAddressSpace() == AddressSpace::Global &&
      To->getAddressSpace() == AddressSpace::Constant) // both are in the same memory
    return convertGlobalToGeneric(S, I);
  if (To->getAddressSpace() == AddressSpace::Generic) {
    switch (From->getAddressSpace()) {
    case AddressSpace::Private:
      return convertPrivateToGeneric(S, I);
    case AddressSpace::Global:
      return convertGlobalToGeneric(S, I);
    case AddressSpace::Local:
      return convertLocalToGeneric(S, I);
    default:
      assert(0 && "Unsupported addrspacecast");
    }
  }
  if (From->getAddressSpace() != AddressSpace::Generic)
    assert(0 && "Unsupported addrspacecast. Only to or from generic is allowed");
  switch (To->getAddressSpace()) {
  case AddressSpace::Private:
    return convertGenericToPrivate(S, I);
  case AddressSpace::Global:
    return convertGenericToGlobal(S, I);
  case AddressSpace::Local:
    return convertGenericToLocal(S, I);
  default:
    assert(0 && "Unsupported addrspacecast");
  }
}

} // namespace zgpu
