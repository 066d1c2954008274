//===- Bits.cpp - Logical operations and shifts ---------------------------===//
//
// Constants of ten bits go into the instruction. A logical operation also takes those
// whose complement is that small:
//
//   x & 0xFFFFFF00   =>   ANDri x, (not) 255
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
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

static bool isBooleanLogic(const Value *V) {
  return V->getType()->isIntegerTy(1) &&
         match(V, m_CombineOr(m_LogicalAnd(),
                              m_CombineOr(m_LogicalOr(), m_Xor(m_Value(), m_Value()))));
}

bool hasWideReaders(ZGPUFastISel &S, const Value *Condition) {
  return all_of(Condition->uses(), [&](const Use &U) {
    const User *Reader = U.getUser();
    return isBooleanLogic(Reader) ||
           (isa<SelectInst>(Reader) && U.getOperandNo() == 0 &&
            S.getRegClassForScalarVT(getRegComponentVT(S.getLegalVT(Reader->getType()))) ==
                &ZGPU::FullRCRegClass);
  });
}

bool isWideCondition(ZGPUFastISel &S, const Value *V, unsigned Depth) {
  constexpr unsigned MaxDepth = 8;
  if (auto *Compare = dyn_cast<CmpInst>(V)) {
    const EVT VT = S.getLegalVT(Compare->getOperand(0)->getType());
    return !VT.isVector() &&
           S.getRegClassForScalarVT(getRegComponentVT(VT)) == &ZGPU::FullRCRegClass;
  }
  const Value *X, *Y;
  if (Depth == MaxDepth || !V->getType()->isIntegerTy(1) ||
      !(match(V, m_LogicalAnd(m_Value(X), m_Value(Y))) ||
        match(V, m_LogicalOr(m_Value(X), m_Value(Y))) || match(V, m_Xor(m_Value(X), m_Value(Y)))))
    return false;
  return hasWideReaders(S, X) && isWideCondition(S, X, Depth + 1) &&
         (isa<ConstantInt>(Y) || (hasWideReaders(S, Y) && isWideCondition(S, Y, Depth + 1)));
}

/// Compares give 32 bits for 32. Only the last result goes where it is needed.
static bool emitWideLogical(ZGPUFastISel &S, const Instruction &I, unsigned Opcode, const Value *X,
                            const Value *Y) {
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  const LogicalOpcodes Table = getLogicalOpcodes(Opcode, /*IsFull=*/true);
  const Register Dst = S.getRegForValue(&I);
  const bool IntoPredicate = S.getRegClass(Dst) == &ZGPU::PredRCRegClass;
  const bool Fits = IntoPredicate || S.getRegClass(Dst) == Full;
  const Register Result = Fits ? Dst : S.MRI.createVirtualRegister(Full);
  const uint64_t Mods = Mod::ComponentX | (IntoPredicate ? Mod::PredicateResult : 0);

  auto GetOperand = [&](const Value *V) {
    Register Reg = S.getRegForValue(V, Full);
    emitConvert(S, MVT::i32, Reg, MVT::i1); // made for somebody else
    return Reg;
  };
  const Register A = GetOperand(X);
  if (auto *K = dyn_cast<ConstantInt>(Y))
    S.buildInstr(Table.ri, Result, A, Source::imm(K->getZExtValue()), Mods);
  else
    S.buildInstr(Table.rr, Result, A, GetOperand(Y), Mods);
  if (!Fits)
    S.emit(ZGPU::CVTr, Dst).addReg(Result).addImm(IntToShort).addImm(S.addUniformityFlags(I, 0));
  return true;
}

bool selectLogical(ZGPUFastISel &S, const Instruction &I, unsigned Opcode) {
  return emitLogical(S, I, Opcode, I.getOperand(0), I.getOperand(1));
}

bool emitLogical(ZGPUFastISel &S, const Instruction &I, unsigned Opcode, const Value *X,
                 const Value *Y) {
  if (isWideCondition(S, &I))
    return emitWideLogical(S, I, Opcode, X, Y);
  const EVT VT = S.getLegalVT(I.getType());
  const EVT WorkVT = VT != MVT::i1 ? VT : EVT(MVT::i16);
  const TargetRegisterClass *RC = S.getRegClassForScalarVT(WorkVT);
  if (VT.isVector() || VT == MVT::i64)
    return false;
  const Register Dst = S.getRegForValue(&I);
  const LogicalOpcodes Table = getLogicalOpcodes(Opcode, WorkVT == MVT::i32);
  uint64_t Mods = S.getWriteMaskForVT(VT);
  if (S.getRegClass(Dst) == &ZGPU::PredRCRegClass)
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
      B = materializeInt(S, S.getLegalVT(K->getType()), K->getSExtValue());
    }
  } else {
    B = S.getRegForValue(Y);
  }

  Register A = S.getRegForValue(X);
  emitConvert(S, WorkVT, A);

  if (IsNot || Imm) {
    S.moveToGPR(A, S.getLegalVT(X->getType()));
    if (IsNot)
      S.buildInstr_r(ZGPU::NOTr, Dst, A, S.getWriteMaskForVT(VT));
    else
      S.buildInstr(Table.ri, Dst, A, Source::imm(*Imm), Mods);
    return Dst.isValid();
  }
  emitConvert(S, WorkVT, B);
  // Only one source may be a constant register.
  if (S.TRI.isConstRegisterClass(S.getRegClass(A)) && S.TRI.isConstRegisterClass(S.getRegClass(B)))
    B = S.emitInst_r(S.TII.getMoveOpcodeForVT(getRegComponentVT(VT)), RC, B);
  S.buildInstr(Table.rr, Dst, A, B, Mods);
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
static uint64_t getIndexMark(ZGPUFastISel &S, const Value &V) {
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
  auto [Known, IsNew] = S.IndexMarks.insert({&V, 0});
  if (IsNew)
    Known->second = Find();
  return Known->second;
}

bool selectShift(ZGPUFastISel &S, const Instruction &I, unsigned Opcode) {
  const Value *X = I.getOperand(0), *Y = I.getOperand(1);
  const EVT VT = S.getLegalVT(I.getType()), XVT = S.getLegalVT(X->getType()),
            YVT = S.getLegalVT(Y->getType());
  if (VT.isVector() || VT == MVT::i64)
    return false;
  const Register Dst = S.getRegForValue(&I);
  const ShiftOpcodes Table = getShiftOpcodes(Opcode, VT == MVT::i32);
  const uint64_t Mods = S.addUniformityFlags(I, S.getWriteMaskForVT(VT));
  auto *CX = dyn_cast<ConstantInt>(X), *CY = dyn_cast<ConstantInt>(Y);
  // A byte on the left has to be extended below, which needs it in a register.
  const bool ExtendsByte = VT == MVT::i8 && Opcode != Instruction::Shl;

  if (CX && CX->getValue().isIntN(ImmBits) && !(ExtendsByte && Opcode == Instruction::AShr)) {
    Register B = S.getRegForValue(Y);
    S.moveToGPR(B, YVT);
    S.buildInstr(Table.ir, Dst, Source::imm(CX->getZExtValue()), B, Mods | getIndexMark(S, *Y));
    return Dst.isValid();
  }

  Register A = CX ? TargetMaterializeConstant(S, CX) : S.getRegForValue(X), B;
  const bool HasImm = !CX && CY && CY->getValue().isIntN(ImmBits);
  if (HasImm) {
    S.moveToGPR(A, XVT);
  } else {
    B = !CX && CY ? TargetMaterializeConstant(S, CY) : S.getRegForValue(Y);
    if (S.TRI.isConstRegisterClass(S.getRegClass(B)))
      S.moveToGPR(A, XVT);
    else if (S.TRI.isConstRegisterClass(S.getRegClass(A)))
      S.moveToGPR(B, YVT);
  }
  if (ExtendsByte) {
    const TargetRegisterClass *RC = &ZGPU::HalfRCRegClass;
    S.moveToGPR(A, XVT);
    if (Opcode == Instruction::LShr) {
      A = S.emitInst_rr(ZGPU::HANDri, RC, A, Source::imm(255), Mods);
    } else {
      A = S.emitInst_rr(ZGPU::HISHLri, RC, A, Source::imm(8), Mods);
      A = S.emitInst_rr(ZGPU::HASHRri, RC, A, Source::imm(8), Mods);
    }
  }
  if (HasImm)
    S.buildInstr(Table.ri, Dst, A, Source::imm(CY->getZExtValue()), Mods | getIndexMark(S, *X));
  else
    S.buildInstr(Table.rr, Dst, A, B, Mods);
  return Dst.isValid();
}

} // namespace zgpu
