//===- ZGPUFastISelBits.cpp - Logical operations and shifts ---------------===//
//
// Constants of ten bits go into the instruction. A logical operation also takes those
// whose complement is that small:
//
//   x & 0xFFFFFF00   =>   ANDri x, (not) 255
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned ImmBits = 10;

namespace {

struct LogicalOpcodes {
  unsigned rr, ri;
};

struct ShiftOpcodes {
  unsigned rr, ri, ir;
};

} // namespace

//===----------------------------------------------------------------------===//
// Logical operations
//===----------------------------------------------------------------------===//

static LogicalOpcodes getLogicalOpcodes(unsigned Opcode, bool IsFull) {
  switch (Opcode) {
  case Instruction::And:
    return IsFull ? LogicalOpcodes{ZGPU::ANDrr, ZGPU::ANDri}
                  : LogicalOpcodes{ZGPU::HANDrr, ZGPU::HANDri};
  case Instruction::Or:
    return IsFull ? LogicalOpcodes{ZGPU::ORrr, ZGPU::ORri}
                  : LogicalOpcodes{ZGPU::HORrr, ZGPU::HORri};
  case Instruction::Xor:
    return IsFull ? LogicalOpcodes{ZGPU::XORrr, ZGPU::XORri}
                  : LogicalOpcodes{ZGPU::HXORrr, ZGPU::HXORri};
  default:
    assert(false && "Unsupported logical operation\n");
  }
}

bool ZGPUFastISel::isWideCondition(const Value *V, unsigned Depth) {
  constexpr unsigned MaxDepth = 4;
  if (auto *Compare = dyn_cast<CmpInst>(V)) {
    const EVT VT = getLegalVT(Compare->getOperand(0)->getType());
    return !VT.isVector() && getRegClassForScalarVT(getRegComponentVT(VT)) == &ZGPU::FullRCRegClass;
  }
  const Value *X, *Y;
  if (Depth == MaxDepth || !V->getType()->isIntegerTy(1) ||
      !(match(V, m_LogicalAnd(m_Value(X), m_Value(Y))) ||
        match(V, m_LogicalOr(m_Value(X), m_Value(Y))) || match(V, m_Xor(m_Value(X), m_Value(Y)))))
    return false;
  return X->hasOneUse() && isWideCondition(X, Depth + 1) &&
         (isa<ConstantInt>(Y) || (Y->hasOneUse() && isWideCondition(Y, Depth + 1)));
}

/// Compares give 32 bits for 32. Only the last result goes where it is needed.
bool ZGPUFastISel::emitWideLogical(const Instruction &I, unsigned Opcode, const Value *X,
                                   const Value *Y) {
  const RegClass *Full = &ZGPU::FullRCRegClass;
  const LogicalOpcodes Table = getLogicalOpcodes(Opcode, /*IsFull=*/true);
  const Register Dst = getRegForValue(&I);
  const bool IntoPredicate = getRegClass(Dst) == &ZGPU::PredRCRegClass;
  const bool Fits = IntoPredicate || getRegClass(Dst) == Full;
  const Register Result = Fits ? Dst : MRI.createVirtualRegister(Full);
  const uint64_t Mods = Mod::ComponentX | (IntoPredicate ? Mod::PredicateResult : 0);

  auto GetOperand = [&](const Value *V) {
    Register Reg = getRegForValue(V, Full);
    emitConvert(MVT::i32, Reg, MVT::i1); // made for somebody else
    return Reg;
  };
  const Register A = GetOperand(X);
  if (auto *K = dyn_cast<ConstantInt>(Y))
    buildInstr(Table.ri, Result, A, Source::imm(K->getZExtValue()), Mods);
  else
    buildInstr(Table.rr, Result, A, GetOperand(Y), Mods);
  if (!Fits)
    emit(ZGPU::CVTr, Dst).addReg(Result).addImm(IntToShort).addImm(addUniformityFlags(I, 0));
  return true;
}

bool ZGPUFastISel::selectLogical(const Instruction &I, unsigned Opcode) {
  return emitLogical(I, Opcode, I.getOperand(0), I.getOperand(1));
}

bool ZGPUFastISel::emitLogical(const Instruction &I, unsigned Opcode, const Value *X,
                               const Value *Y) {
  const bool IsKernelModule = ShaderKindFlags & OpenCLModule;
  if (isWideCondition(&I))
    return emitWideLogical(I, Opcode, X, Y);
  const EVT VT = getLegalVT(I.getType());
  const EVT WorkVT = VT != MVT::i1 ? VT : IsKernelModule ? EVT(MVT::i16) : EVT(MVT::i8);
  const RegClass *RC = getRegClassForScalarVT(WorkVT);
  if (VT.isVector() || VT == MVT::i64)
    return false;
  const Register Dst = getRegForValue(&I);
  const LogicalOpcodes Table = getLogicalOpcodes(Opcode, WorkVT == MVT::i32);
  uint64_t Mods = getWriteMaskForVT(VT);
  if (getRegClass(Dst) == &ZGPU::PredRCRegClass)
    Mods |= Mod::PredicateResult;

  // The second operand: an immediate, or a register.
  bool IsNot = false;
  Optional<int64_t> Imm;
  Register B;
  if (auto *K = dyn_cast<ConstantInt>(Y)) {
    const APInt &Value = K->getValue();
    IsNot = Opcode == Instruction::Xor && Value.getZExtValue() == 0xFFFFFFFF;
    if (Value.isIntN(ImmBits)) {
      Imm = Value.getZExtValue();
    } else if ((~Value).isIntN(ImmBits)) {
      Imm = (~Value).getZExtValue();
      Mods |= Mod::source(1).put(Negate);
    } else if (!IsNot) {
      B = materializeInt(getLegalVT(K->getType()), K->getSExtValue());
    }
  } else {
    B = getRegForValue(Y);
  }

  Register A = getRegForValue(X);
  emitConvert(WorkVT, A);

  if (IsNot || Imm) {
    moveToGPR(A, getLegalVT(X->getType()));
    if (IsNot)
      buildInstr_r(ZGPU::NOTr, Dst, A, getWriteMaskForVT(VT));
    else
      buildInstr(Table.ri, Dst, A, Source::imm(*Imm), Mods);
    return Dst.isValid();
  }
  emitConvert(WorkVT, B);
  // Only one source may be a constant register.
  if (TRI.isConstRegisterClass(getRegClass(A)) && TRI.isConstRegisterClass(getRegClass(B)))
    B = emitInst_r(TII.getMoveOpcodeForVT(getRegComponentVT(VT), false, false, false), RC, B);
  buildInstr(Table.rr, Dst, A, B, Mods);
  return Dst.isValid();
}

//===----------------------------------------------------------------------===//
// Shifts
//===----------------------------------------------------------------------===//

static ShiftOpcodes getShiftOpcodes(unsigned Opcode, bool IsFull) {
  switch (Opcode) {
  case Instruction::Shl:
    return IsFull ? ShiftOpcodes{ZGPU::ISHLrr, ZGPU::ISHLri, ZGPU::ISHLir}
                  : ShiftOpcodes{ZGPU::HISHLrr, ZGPU::HISHLri, ZGPU::HISHLir};
  case Instruction::LShr:
    return IsFull ? ShiftOpcodes{ZGPU::ISHRrr, ZGPU::ISHRri, ZGPU::ISHRir}
                  : ShiftOpcodes{ZGPU::HISHRrr, ZGPU::HISHRri, ZGPU::HISHRir};
  case Instruction::AShr:
    return IsFull ? ShiftOpcodes{ZGPU::ASHRrr, ZGPU::ASHRri, ZGPU::ASHRir}
                  : ShiftOpcodes{ZGPU::HASHRrr, ZGPU::HASHRri, ZGPU::HASHRir};
  default:
    assert(false && "Unsupported shift operation\n");
  }
}

/// Marks the shift of a value that is an index of an address computation, too.
uint64_t ZGPUFastISel::getIndexMark(const Value &V) {
  auto Find = [&] {
    return any_of(V.uses(),
                  [](const Use &U) {
                    return isa<GetElementPtrInst>(U.getUser()) &&
                           (U.getOperandNo() == 1 || U.getOperandNo() == 2);
                  })
               ? uint64_t(Mod::ComputesIndex)
               : 0;
  };
  constexpr unsigned ManyUses = 64;
  if (!V.hasNUsesOrMore(ManyUses))
    return Find();
  auto [Known, IsNew] = IndexMarks.insert({&V, 0});
  if (IsNew)
    Known->second = Find();
  return Known->second;
}

bool ZGPUFastISel::selectShift(const Instruction &I, unsigned Opcode) {
  const Value *X = I.getOperand(0), *Y = I.getOperand(1);
  const EVT VT = getLegalVT(I.getType()), XVT = getLegalVT(X->getType()),
            YVT = getLegalVT(Y->getType());
  if (VT.isVector() || VT == MVT::i64)
    return false;
  const Register Dst = getRegForValue(&I);
  const ShiftOpcodes Table = getShiftOpcodes(Opcode, VT == MVT::i32);
  const uint64_t Mods = addUniformityFlags(I, getWriteMaskForVT(VT));
  auto *CX = dyn_cast<ConstantInt>(X), *CY = dyn_cast<ConstantInt>(Y);
  // A byte on the left has to be extended below, which needs it in a register.
  const bool ExtendsByte = VT == MVT::i8 && Opcode != Instruction::Shl;

  if (CX && CX->getValue().isIntN(ImmBits) && !(ExtendsByte && Opcode == Instruction::AShr)) {
    Register B = getRegForValue(Y);
    moveToGPR(B, YVT);
    buildInstr(Table.ir, Dst, Source::imm(CX->getZExtValue()), B, Mods | getIndexMark(*Y));
    return Dst.isValid();
  }

  Register A = CX ? TargetMaterializeConstant(CX) : getRegForValue(X), B;
  const bool HasImm = !CX && CY && CY->getValue().isIntN(ImmBits);
  if (HasImm) {
    moveToGPR(A, XVT);
  } else {
    B = !CX && CY ? TargetMaterializeConstant(CY) : getRegForValue(Y);
    if (TRI.isConstRegisterClass(getRegClass(B)))
      moveToGPR(A, XVT);
    else if (TRI.isConstRegisterClass(getRegClass(A)))
      moveToGPR(B, YVT);
  }
  if (ExtendsByte) {
    const RegClass *RC = &ZGPU::HalfRCRegClass;
    moveToGPR(A, XVT);
    if (Opcode == Instruction::LShr) {
      A = emitInst_rr(ZGPU::HANDri, RC, A, Source::imm(255), Mods);
    } else {
      A = emitInst_rr(ZGPU::HISHLri, RC, A, Source::imm(8), Mods);
      A = emitInst_rr(ZGPU::HASHRri, RC, A, Source::imm(8), Mods);
    }
  }
  if (HasImm)
    buildInstr(Table.ri, Dst, A, Source::imm(CY->getZExtValue()), Mods | getIndexMark(*X));
  else
    buildInstr(Table.rr, Dst, A, B, Mods);
  return Dst.isValid();
}

} // namespace zgpu
