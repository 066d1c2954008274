//===- SubgroupArithmetic.cpp - Reductions and scans over a wave ----------===//
//
// Selection leaves a reduction or scan as one instruction. Lanes can't read each other's
// registers, so it becomes a loop in which they pass a running total on through a uniform
// register. Chips that broadcast in clusters of lanes combine within these first, and the
// loop only goes over the clusters.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/SubgroupArithmetic.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/MIROptimizer.h"
#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// The instruction
//===----------------------------------------------------------------------===//

static constexpr unsigned Operations[][4] = {
#define SUBGROUP_OPERATION(Int, Float, Short, Half)                                                \
  {ZGPU::Int, ZGPU::Float, ZGPU::Short, ZGPU::Half},
#include "Backend/Peephole/SubgroupOperations.def"
};

SubgroupArithmetic::SubgroupArithmetic(MachineInstr &MI) : MI(MI) {
  const unsigned Op = MI.getOpcode();
  Is64 = Op == ZGPU::LPSEUDO_SUBG_ARITH;
  IsHalf = Op == ZGPU::HFPSEUDO_SUBG_ARITH || Op == ZGPU::HIPSEUDO_SUBG_ARITH;
  IsFloat = Op == ZGPU::HFPSEUDO_SUBG_ARITH || Op == ZGPU::FPSEUDO_SUBG_ARITH;
  const unsigned Words = getWords();
  Result = MI.getOperand(0).getReg();
  Identity = MI.getOperand(Words).getReg();
  Value = MI.getOperand(2 * Words).getReg();
  Mode = ModeKind(MI.getOperand(3 * Words).getImm());
  Kind = MI.getOperand(3 * Words + 1).getImm();
  ClusterSize = MI.getOperand(3 * Words + 2).getImm();
  assert(Kind < array_lengthof(Operations) && "There is no such subgroup operation");
  Opcode = Operations[Kind][2 * IsHalf + IsFloat];
  HasHalfUniforms = hasHalfUniformRegisters();
}

unsigned SubgroupArithmetic::getMove() const {
  return IsHalf ? (IsFloat ? ZGPU::HFMOVrr : ZGPU::HIMOVrr)
                : (IsFloat ? ZGPU::FMOVrr : ZGPU::IMOVrr);
}

unsigned SubgroupArithmetic::getUniformMove() const {
  return needsConversion() ? (IsFloat ? ZGPU::FMOVrr : ZGPU::IMOVrr) : getMove();
}

MIROptimizer::MIROptimizer(MachineFunction &MF)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), ZII(getInstrInfo(MF)) {}

/// The header of a loop that begins with an inner loop may hold nothing. Without it the two would
/// be one loop with two ways back, and fibers would begin the outer one's next round while others
/// still go round the inner one.
static void keepOuterHeaders(MachineFunction &MF) {
  if (none_of(MF, [](const MachineBasicBlock &MBB) { return any_of(MBB, asksActiveFibers); }))
    return;
  MachineDominatorTree Dominators(MF);
  MachineLoopInfo Loops(Dominators);
  for (const MachineLoop *Loop : Loops.getBase().getLoopsInPreorder())
    if (MachineBasicBlock *Header = Loop->getHeader();
        !Loop->isInnermost() && Header->succ_size() == 1)
      Header->setHasAddressTaken();
}

bool lowerSubgroups(Peephole &P) {
  keepOuterHeaders(P.MF);
  return MIROptimizer(P.MF).lowerSubgroupArithmetic();
}

bool MIROptimizer::lowerSubgroupArithmetic() {
  SmallVector<MachineInstr *, 16> Worklist;
  for (auto MBB = getFirstBlockAfterPreamble(MF)->getIterator(); MBB != MF.end(); ++MBB)
    for (MachineInstr &MI : *MBB)
      if (ZGPUInstrInfo::isSubgroupArithPseudo(MI))
        Worklist.push_back(&MI);
  for (MachineInstr *MI : Worklist) {
    lowerSubgroupArithmetic(*MI);
    MI->eraseFromParent();
  }
  return !Worklist.empty();
}

void MIROptimizer::lowerSubgroupArithmetic(MachineInstr &MI) {
  const SubgroupArithmetic S(MI);
  const bool ClusterMode = S.Mode == SubgroupArithmetic::ClusteredReduce;
  TM.getCompileOptions().SingleBlockShader = false;
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADVANCED_SUBGROUP_ARITHMETIC)) {
    const bool is64Bit = S.Is64;
    assert(!is64Bit && "64-bit requires advanced subgroup arithmetic support");
    assert(!ClusterMode && "Cannot perform cluster subgroup operation on this target");
    return lowerSubgroupArithmeticPerLane(S);
  }
  if (!ClusterMode)
    return lowerSubgroupArithmeticWithBroadcast(S);
  const unsigned Widest =
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_WAVELEVEL_BROADCASTACTIVE) ? 32 : 8;
  if (S.ClusterSize >= 8 && S.ClusterSize <= Widest)
    lowerClusteredSubgroupReduce(S);
  else
    lowerClusteredSubgroupReduceByLoop(S);
}

//===----------------------------------------------------------------------===//
// Values and the total
//===----------------------------------------------------------------------===//

MachineInstrBuilder MIROptimizer::append(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                         unsigned Opcode) {
  return BuildMI(&MBB, S.MI.getDebugLoc(), ZII.get(Opcode));
}

MachineInstrBuilder MIROptimizer::append(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                         unsigned Opcode, Register Dst) {
  return BuildMI(&MBB, S.MI.getDebugLoc(), ZII.get(Opcode), Dst);
}

static Register createRegisters(MachineRegisterInfo &MRI, const TargetRegisterClass &RC,
                                unsigned Count) {
  Register First = MRI.createVirtualRegister(&RC);
  while (--Count)
    MRI.createVirtualRegister(&RC);
  return First;
}

Register MIROptimizer::createValue(const SubgroupArithmetic &S) {
  return createRegisters(MRI, S.IsHalf ? ZGPU::HalfRCRegClass : ZGPU::FullRCRegClass, S.getWords());
}

Register MIROptimizer::createTotal(const SubgroupArithmetic &S) {
  return createRegisters(MRI,
                         S.IsHalf && S.HasHalfUniforms ? ZGPU::HUGPRCRegClass : ZGPU::UGPRCRegClass,
                         S.getWords());
}

void MIROptimizer::startTotal(MachineBasicBlock &MBB, const SubgroupArithmetic &S, Register Total) {
  for (unsigned I = 0; I != S.getWords(); ++I)
    BuildMI(MBB, MBB.getFirstTerminator(), DebugLoc(), ZII.get(ZGPU::CREATE_REGr), Total + I)
        .addReg(S.Identity + I)
        .addImm(S.getUniformMove())
        .addImm(0);
}

void MIROptimizer::readTotal(MachineBasicBlock &MBB, MachineBasicBlock::iterator Position,
                             const SubgroupArithmetic &S, Register Dst, Register Total) {
  const DebugLoc &Loc = S.MI.getDebugLoc();
  if (S.needsConversion()) {
    BuildMI(MBB, Position, Loc, ZII.get(ZGPU::CVTr), Dst)
        .addReg(Total)
        .addImm(FullToHalf)
        .addImm(Mod::ComponentX);
    return;
  }
  for (unsigned I = 0; I != S.getWords(); ++I)
    BuildMI(MBB, Position, Loc, ZII.get(ZGPU::READ_REG), Dst + I)
        .addReg(Total + I)
        .addImm(S.getUniformMove())
        .addImm(Mod::ComponentX);
}

Register MIROptimizer::prepareWrite(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                    Register Value) {
  if (!S.needsConversion())
    return Value;
  Register Wide = MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
  append(MBB, S, ZGPU::CVTr, Wide).addReg(Value).addImm(HalfToFull).addImm(Mod::ComponentX);
  return Wide;
}

void MIROptimizer::writeTotal(MachineBasicBlock &MBB, const SubgroupArithmetic &S, Register Total,
                              Register Prepared) {
  for (unsigned I = 0; I != S.getWords(); ++I)
    append(MBB, S, ZGPU::WRITE_REG)
        .addReg(Total + I)
        .addReg(Prepared + I)
        .addImm(S.getUniformMove())
        .addImm(MRI.getRegClass(Total)->getID())
        .addImm(Mod::ComponentX);
}

void MIROptimizer::copyResult(MachineBasicBlock &MBB, MachineBasicBlock::iterator Position,
                              const SubgroupArithmetic &S, Register Value) {
  for (unsigned I = 0; I != S.getWords(); ++I)
    BuildMI(MBB, Position, S.MI.getDebugLoc(), ZII.get(S.getMove()), S.Result + I)
        .addReg(Value + I)
        .addImm(Mod::ComponentX);
}

//===----------------------------------------------------------------------===//
// One operation
//===----------------------------------------------------------------------===//

void MIROptimizer::emitSubgroupArithOp(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                       Register Dst, Register A, Register B) {
  if (S.Is64)
    return emitSubgroupArithOp64(MBB, S, Dst, A, B);
  if (S.Opcode != ZGPU::PSEUDO_IMUL32rr) {
    append(MBB, S, S.Opcode, Dst).addReg(A).addReg(B).addImm(Mod::ComponentX);
    return;
  }
  auto AddHighPart = [&](Register Sum, Register High, Register Low, Register Addend) {
    append(MBB, S, ZGPU::IMADSH16rrr, Sum)
        .addReg(High)
        .addReg(Low)
        .addReg(Addend)
        .addImm(Mod::ComponentX);
  };
  Register LowPart = createValue(S), WithA = createValue(S);
  append(MBB, S, ZGPU::UMULLrr, LowPart).addReg(A).addReg(B).addImm(Mod::ComponentX);
  AddHighPart(WithA, A, B, LowPart);
  AddHighPart(Dst, B, A, WithA);
}

/// Pairs of 32 bits. In a multiplication of 16 bits, a source's modifier selects its upper half.
void MIROptimizer::emitSubgroupArithOp64(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                         Register Dst, Register A, Register B) {
  constexpr uint64_t X = Mod::ComponentX, High0 = Mod::source(0).put(1),
                     High1 = Mod::source(1).put(1), High2 = Mod::source(2).put(1);
  auto EmitTo = [&](Register To, unsigned Opcode, std::initializer_list<Register> Sources,
                    uint64_t Modifiers = X) {
    MachineInstrBuilder MIB = append(MBB, S, Opcode, To);
    for (Register Source : Sources)
      MIB.addReg(Source);
    MIB.addImm(Modifiers);
    return To;
  };
  auto Emit = [&](unsigned Opcode, std::initializer_list<Register> Sources,
                  uint64_t Modifiers = X) {
    return EmitTo(MRI.createVirtualRegister(&ZGPU::FullRCRegClass), Opcode, Sources, Modifiers);
  };
  auto Compare = [&](unsigned Opcode, Register Left, Register Right, unsigned Condition) {
    Register Answer = MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
    append(MBB, S, Opcode, Answer).addReg(Left).addReg(Right).addImm(Condition).addImm(X);
    return Answer;
  };
  const Register ALow = A, AHigh = A + 1, BLow = B, BHigh = B + 1, Low = Dst, High = Dst + 1;

  switch (S.Opcode) {
  case ZGPU::IADDrr: {
    EmitTo(Low, ZGPU::UADDrr, {ALow, BLow});
    Register Carry = Compare(ZGPU::UCMP32rr, Low, BLow, Comparison::Less);
    EmitTo(High, ZGPU::ISAD32rrr, {AHigh, BHigh, Carry});
    return;
  }
  case ZGPU::PSEUDO_IMUL32rr: {
    Register T1 = Emit(ZGPU::UMULLrr, {ALow, BLow});
    Register T2 = Emit(ZGPU::MAD32U16rrr, {ALow, BLow, T1}, X | High0 | High2);
    Register T3 = Emit(ZGPU::MAD32U16rrr, {ALow, BLow, T2}, X | High0 | High1 | High2);
    Register T4 = Emit(ZGPU::MAD32U16rrr, {ALow, BLow, T2}, X | High1);
    Register Carried = Emit(ZGPU::UADDHrr, {T3, T4}, X | High1);
    EmitTo(Low, ZGPU::UCAT32rr, {T4, T1});
    // The upper word also has the products of either lower word with the other one's upper.
    Register T6 = Emit(ZGPU::UMAD16rrr, {ALow, BHigh, Carried});
    Register T7 = Emit(ZGPU::IMADSH16rrr, {ALow, BHigh, T6});
    Register T8 = Emit(ZGPU::IMADSH16rrr, {BHigh, ALow, T7});
    Register T9 = Emit(ZGPU::UMAD16rrr, {AHigh, BLow, T8});
    Register T10 = Emit(ZGPU::IMADSH16rrr, {AHigh, BLow, T9});
    EmitTo(High, ZGPU::IMADSH16rrr, {BLow, AHigh, T10});
    return;
  }
  case ZGPU::IMINrr:
  case ZGPU::IMAXrr:
  case ZGPU::UMINrr:
  case ZGPU::UMAXrr: {
    const bool IsMax = S.Opcode == ZGPU::IMAXrr || S.Opcode == ZGPU::UMAXrr;
    const bool IsSigned = S.Opcode == ZGPU::IMINrr || S.Opcode == ZGPU::IMAXrr;
    const unsigned Condition = IsMax ? Comparison::Greater : Comparison::Less;
    Register ByLow = Compare(ZGPU::UCMP32rr, ALow, BLow, Condition);
    Register ByHigh = Compare(IsSigned ? ZGPU::ICMP32rr : ZGPU::UCMP32rr, AHigh, BHigh, Condition);
    Register AreHighEqual = Compare(ZGPU::UCMP32rr, AHigh, BHigh, Comparison::Equal);
    Register TakesA = Emit(ZGPU::ANDG32rrr, {ByLow, AreHighEqual, ByHigh});
    EmitTo(Low, ZGPU::BSELECTrrr, {ALow, TakesA, BLow});
    EmitTo(High, ZGPU::BSELECTrrr, {AHigh, TakesA, BHigh});
    return;
  }
  default: // bit by bit
    EmitTo(Low, S.Opcode, {ALow, BLow});
    EmitTo(High, S.Opcode, {AHigh, BHigh});
  }
}

} // namespace zgpu
