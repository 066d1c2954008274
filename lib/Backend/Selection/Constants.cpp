//===- Constants.cpp - Constants and legal types --------------------------===//
//
// What doesn't fit into an instruction as an immediate is moved into registers, one
// for each component.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Recovery.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

/// The registers that the largest vector takes.
static constexpr unsigned MaxComponents = 64;

// Gives the value type that selection works with for an IR type. Integers of odd widths are
// rounded by roundExtendedIntegerVT. Structs are returned before the rounding and the checks, so a
// caller must not expect a checked type for them. A vector that needs too many registers does not
// return a type but leaves through the recovery point.
EVT ZGPUFastISel::getLegalVT(Type *Ty) {
  // Nearly all values are of these.
  if (Ty->isFloatTy())
    return MVT::f32;
  if (Ty->isIntegerTy(32))
    return MVT::i32;
  // Without AllowUnknown, LLVM would stop with a fatal error on a type that has no value type,
  // such as a struct. With it the answer is MVT::Other.
  EVT VT = TLI.getValueType(DL, Ty, /*AllowUnknown=*/true);
  if (Ty->isStructTy())
    return VT;
  VT = roundExtendedIntegerVT(*this, VT);
  EVT Scalar = VT.getScalarType();
  // Integers pass up to 64 bits, floats only as half and float. A double ends in the assertion.
  if (Scalar.isInteger() ? Scalar.getSizeInBits() > 64 : Scalar != MVT::f16 && Scalar != MVT::f32)
    assert(false && "Invalid type");
  // The limit counts registers, not elements. An i64 takes two, so <32 x i64> just fits with 64
  // and <33 x i64> does not with 66.
  if (VT.isVector() && getNumRegComponents(VT) > MaxComponents) {
    std::string Name;
    // The stream is a temporary, so its text has reached Name by the end of this statement.
    raw_string_ostream(Name) << *Ty;
    jumpToRecoveryPoint(("the shader can't run: '" + FuncInfo.Fn->getName() + "' has a value of " +
                         Name + ", which takes more than " + Twine(MaxComponents) + " registers")
                            .str()
                            .c_str());
  }
  return VT;
}

// One bit for each component that an instruction writes: n elements give 2^n - 1, so a <4 x float>
// gives 15. An i64 gives 1, because its two halves are written by separate moves. Void writes
// nothing and gives 0.
unsigned ZGPUFastISel::getWriteMaskForVT(EVT VT) {
  if (VT == MVT::isVoid)
    return 0;
  unsigned Bits = VT.getScalarSizeInBits();
  bool IsSupported =
      VT.getScalarType().isInteger() ? Bits <= (VT.isVector() ? 32 : 64) : Bits <= 32;
  // An unsupported width counts as 0 elements, so that it ends in the default case together with
  // unsupported element counts such as 3.
  switch (IsSupported ? (VT.isVector() ? VT.getVectorNumElements() : 1) : 0) {
  case 1:
    return 1;
  case 2:
    return 3;
  case 4:
    return 15;
  default:
    assert(false && "Unsupported type \n");
  }
}

//===----------------------------------------------------------------------===//
// Moves of immediates
//===----------------------------------------------------------------------===//

Register materializeInt(ZGPUFastISel &S, EVT VT, int64_t Imm, Register AssignReg) {
  unsigned Mask = S.getWriteMaskForVT(VT);
  // For other types nothing is emitted, and the caller gets back what it passed in, which may be
  // the null register.
  if (VT != MVT::i8 && VT != MVT::i16 && VT != MVT::i32 && VT != MVT::i64)
    return AssignReg;
  // A caller that passes its own register for an i64 must also own the one after it, since the
  // high half goes to AssignReg + 1.
  if (!AssignReg)
    AssignReg = S.createResultRegs(S.getRegClassForScalarVT(VT), getNumRegComponents(VT),
                                   ZGPURI::RegMustVec);
  unsigned Opcode = S.TII.getMoveOpcodeForVT(VT == MVT::i64 ? MVT::i32 : VT, MoveForm::Immediate);
  if (VT != MVT::i64) {
    S.emit(Opcode, AssignReg).addImm(Imm).addImm(Mask);
    return AssignReg;
  }
  // The low word comes first: 0x500000007 puts 7 into the first register and 5 into the second.
  S.emit(Opcode, AssignReg).addImm(int32_t(Imm)).addImm(Mask);
  // The shift keeps the sign, so -1 gives -1 in both halves.
  S.emit(Opcode, AssignReg + 1).addImm(int32_t(Imm >> 32)).addImm(Mask);
  return AssignReg;
}

// Handles scalars of half and float. Any other type yields the null register, with nothing
// emitted.
Register materializeFP(ZGPUFastISel &S, EVT VT, const ConstantFP *CFP) {
  if (VT != MVT::f16 && VT != MVT::f32)
    return Register();
  Register Reg = S.MRI.createVirtualRegister(S.getRegClassForScalarVT(VT));
  S.emit(S.TII.getMoveOpcodeForVT(VT, MoveForm::Immediate), Reg)
      .addFPImm(CFP)
      .addImm(S.getWriteMaskForVT(VT));
  return Reg;
}

//===----------------------------------------------------------------------===//
// Constants of any type
//===----------------------------------------------------------------------===//

/// Takes a constant apart into what goes into one register each.
static void splitConstant(const Constant *C, EVT VT, SmallVectorImpl<const Constant *> &Elements) {
  unsigned Count = getNumRegComponents(VT);
  // Poison is an UndefValue too and is taken here. Count is in registers, so an undef i64 gives
  // two entries, as a known one does below.
  if (isa<UndefValue>(C)) {
    Elements.append(Count, UndefValue::get(getRegComponentVT(VT).getTypeForEVT(C->getContext())));
  } else if (isa<ConstantAggregateZero>(C)) {
    assert(C->getType()->getNumContainedTypes() && "a zero of no elements");
    Elements.append(Count,
                    Constant::getNullValue(getRegComponentVT(VT).getTypeForEVT(C->getContext())));
  } else if (auto *Int = dyn_cast<ConstantInt>(C); Int && VT == MVT::i64) {
    // Low word first, the same order as in materializeInt.
    Type *I32 = Type::getInt32Ty(C->getContext());
    Elements.push_back(ConstantInt::get(I32, uint32_t(Int->getZExtValue())));
    Elements.push_back(ConstantInt::get(I32, Int->getZExtValue() >> 32));
  } else if (auto *Vector = dyn_cast<FixedVectorType>(C->getType())) {
    // The recursion passes the element type, so <2 x i64> comes out as low 0, high 0, low 1, high
    // 1.
    for (unsigned I = 0; I != Vector->getNumElements(); ++I)
      splitConstant(C->getAggregateElement(I), VT.getVectorElementType(), Elements);
  } else {
    Elements.push_back(C);
  }
}

// Puts a constant into registers and returns the first of them, or the null register on failure.
// Globals go through their address, null pointers through materializeInt, and the rest is split
// into components with a move for each.
Register TargetMaterializeConstant(ZGPUFastISel &S, const Constant *C) {
  if (auto *GV = dyn_cast<GlobalValue>(C)) {
    // The addressing mode just carries the base register out of useGlobalAsBase.
    ZGPUAddressMode AM;
    return useGlobalAsBase(S, *GV, AM) ? AM.BaseReg : Register();
  }
  EVT VT = S.getLegalVT(C->getType());
  // A scalar i1 is moved as a byte. True becomes 1 and not -1, since the loop below extends
  // integers with zeros.
  if (VT == MVT::i1)
    VT = MVT::i8;

  if (isa<ConstantPointerNull>(C)) {
    // In kernels, address 0 of local and private memory is an ordinary one.
    unsigned Space = C->getType()->getPointerAddressSpace();
    // There null is the value with all bits set, so that it differs from the valid address 0.
    // Elsewhere null is 0.
    bool AllOnes = (S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) &&
                   (Space == AddressSpace::Private || Space == AddressSpace::Local);
    return materializeInt(S, VT, AllOnes ? -1 : 0);
  }

  SmallVector<const Constant *, 8> Elements;
  splitConstant(C, VT, Elements);
  if (Elements.empty())
    return Register();

  EVT ComponentVT = getRegComponentVT(VT);
  const TargetRegisterClass *RC = S.getRegClassForScalarVT(ComponentVT);
  unsigned Opcode = S.TII.getMoveOpcodeForVT(ComponentVT, MoveForm::Immediate);
  Register First = S.createResultRegs(RC, Elements.size(), ZGPURI::RegMustVec);
  for (unsigned I = 0; I != Elements.size(); ++I) {
    InstrBuilder Move = S.emit(Opcode, First + I);
    if (auto *FP = dyn_cast<ConstantFP>(Elements[I]))
      Move.addFPImm(FP);
    else if (auto *Int = dyn_cast<ConstantInt>(Elements[I]))
      Move.addImm(Int->getZExtValue());
    else if (isa<UndefValue>(Elements[I]) && ComponentVT.isFloatingPoint())
      Move.addFPImm(cast<ConstantFP>(Constant::getNullValue(ComponentVT.getTypeForEVT(S.Context))));
    else if (isa<UndefValue>(Elements[I]) || isa<ConstantPointerNull>(Elements[I]))
      Move.addImm(0);
    else
      assert(false && "Unsupported constant kind!");
    Move.addImm(Mod::ComponentX);
  }
  if (Elements.size() > 4)
    S.setVectorRegHints(First, ZGPURI::RegMustVec, Elements.size(), 0);
  return First;
}

//===----------------------------------------------------------------------===//
// Operands of image intrinsics
//===----------------------------------------------------------------------===//

unsigned getImageResourceId(ZGPUFastISel &S, const Value *V) {
  // Null is no inttoptr, so it has to be taken as resource 0 before the pattern below is checked.
  if (isa<ConstantPointerNull>(V))
    return 0;
  // An Operator is either an instruction or a constant expression, so both forms of inttoptr are
  // accepted. An inttoptr of the constant 3 gives resource 3.
  auto *Cast = dyn_cast<Operator>(V);
  assert(Cast && Cast->getOpcode() == Instruction::IntToPtr &&
         "Unexpected pattern while lowring image read");
  auto *ID = dyn_cast<ConstantInt>(Cast->getOperand(0));
  assert(ID && "Unexpected pattern while lowring image read");
  return ID->getZExtValue();
}

} // namespace zgpu
