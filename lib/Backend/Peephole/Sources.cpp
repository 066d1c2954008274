//===- Sources.cpp - Values are read where they are -----------------------===//
//
//   foldImmediate
//     %1:fullrc = IMOVri 3                %2:fullrc = ISHLri %0, 3
//     %2:fullrc = ISHLrr %0, %1      =>
//
//   foldConstReg
//     %3:fullrc = COPY $c20_x             %4:fullrc = FMAD32rrr $c20_x, %2, %5
//     %4:fullrc = FMAD32rrr %2, %3, %5  =>
//
//   foldConstRegIntoInlineAsm
//     %1:fullrc = COPY $c20_x             INLINEASM &"mul.f $0, $1, $1;", "c" $c20_x
//     INLINEASM ..., "c" %1          =>
//
//   readConstantAsHalf
//     %10:halfrc = CVTr $c20_x, f32 to f16      %12:halfrc = FMAD16rrr %11, %11, $hc20_x
//     %12:halfrc = FMAD16rrr %11, %11, %10  =>
//     and the same for integers
//
//   foldA1AddressConstPair
//     %1:fullrc = COPY $c4_x              ldg $c4_x, $c4_y
//     %2:fullrc = COPY $c4_y         =>
//     ldg %1, %2
//
//   foldUniformReg, and for the coordinates of a texture all at once
//     %1:fullrc = COPY %0:ugprc           %2:fullrc = ISHLri %0, 3
//     %2:fullrc = ISHLri %1, 3       =>
//
// Each move would cost a register, a cycle, and the three that its reader waits. SourceSlots.h
// knows what an instruction can read itself.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

bool foldImmediate(Peephole &P, MachineInstr &Move) {
  const Optional<uint32_t> Number = getNumber(Move);
  if (!Number || !Move.getOperand(0).getReg().isVirtual())
    return false;
  const Register Result = Move.getOperand(0).getReg();
  bool IsChanged = P.changeReaders(Result, [&](MachineOperand &Use) {
    return !isPlainCopy(*Use.getParent()) && setNumber(P, Use, *Number);
  });
  // Several copies may become one register in the end, but several moves of a number don't.
  if (P.MRI.hasOneNonDBGUse(Result))
    IsChanged |= setNumber(P, *P.MRI.use_nodbg_begin(Result), *Number);
  return IsChanged && P.eraseWhenUnread(Move);
}

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

bool foldConstReg(Peephole &P, MachineInstr &Move) {
  if (!isPlainCopy(Move) || !hasNoModifiers(Move))
    return false;
  const Register Result = Move.getOperand(0).getReg();
  const Register Constant = getConstant(P, Move.getOperand(1));
  if (!Constant || !Result.isVirtual() || getConstant(P, Move.getOperand(0)) ||
      !ZGPURegisterInfo::haveSamePrecision(P.getClass(Result), P.getClass(Constant)))
    return false;
  NewSource New;
  New.IsConstant = true;
  return P.changeReaders(Result, [&](MachineOperand &Use) {
    return P.isConstantSame(Constant, Move, *Use.getParent()) && setSource(P, Use, New, Constant);
  }) && P.eraseWhenUnread(Move);
}

/// Assembly with the constraint "c" names a constant by itself.
bool foldConstRegIntoInlineAsm(Peephole &P, MachineInstr &Move) {
  if (!isPlainCopy(Move) || !hasNoModifiers(Move) || !Move.getOperand(0).getReg().isVirtual())
    return false;
  const Register Result = Move.getOperand(0).getReg();
  const Register Constant = getConstant(P, Move.getOperand(1));
  if (!Constant || !ZGPURegisterInfo::haveSamePrecision(P.getClass(Result), P.getClass(Constant)))
    return false;

  const auto &AsmOperands = P.MF.getInfo<ZGPUMachineFunctionInfo>()->InlineAsmOperands;
  auto TakesConstant = [&](const MachineOperand &Use) {
    const MachineInstr *Asm = Use.getParent();
    const auto Known = AsmOperands.find(Asm);
    return Known != AsmOperands.end() && P.isConstantSame(Constant, Move, *Asm) &&
           any_of(Known->second, [&](const auto &Entry) {
             const InlineAsmOperandInfo &Info = Entry.second;
             return Info.NumOperands == 1 && Info.Codes.front() == "c" &&
                    Info.FirstOperand == Asm->getOperandNo(&Use);
           });
  };
  SmallVector<MachineOperand *, 4> Sources;
  SmallVector<MachineInstr *, 4> Extensions; // they keep the register for the text
  for (MachineOperand &Use : P.MRI.use_nodbg_operands(Result))
    if (ZGPUInstrInfo::isExtendRegUseInstruction(*Use.getParent()))
      Extensions.push_back(Use.getParent());
    else if (TakesConstant(Use))
      Sources.push_back(&Use);
    else
      return false;
  if (Sources.empty())
    return false;
  for (MachineOperand *Source : Sources)
    P.setSource(*Source, Constant);
  for (MachineInstr *Extension : Extensions)
    P.erase(*Extension);
  return P.eraseWhenUnread(Move);
}

/// The component of the constant file that Reg is; none when that isn't decided yet.
static Optional<uint32_t> getConstantPlace(const Peephole &P, Register Reg) {
  if (Reg.isPhysical())
    return ZGPU::isConstFull(Reg) ? Optional<uint32_t>(Reg - ZGPU::CONST_FULL0) : None;
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Reg);
  const uint32_t First = ZGPU::toStableReg(ZGPU::CONST_FULL0);
  return Type == ZGPURI::RegConst && Word >= First && Word - First < ZGPU::NUM_CONST_FULL
             ? Optional<uint32_t>(Word - First)
             : None;
}

/// Outside of kernels, whose constant file has halves in it, arithmetic on halves converts what it
/// reads there by itself: to floats when it computes with floats, and newer chips cut integers.
bool readConstantAsHalf(Peephole &P, MachineInstr &Conversion) {
  const bool IsFloat = ZGPUInstrInfo::isCvtF32ToF16(Conversion);
  const bool IsInteger = ZGPUInstrInfo::isCvt32To16Int(Conversion) &&
                         getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_RAY_TRAVERSAL);
  if (!(IsFloat || IsInteger) || !hasNoModifiers(Conversion))
    return false;
  const MachineOperand &Source = Conversion.getOperand(1);
  const Register Result = Conversion.getOperand(0).getReg();
  if (!Source.isReg() || !Result.isVirtual() || P.getClass(Result) != &ZGPU::HalfRCRegClass)
    return false;
  const Optional<uint32_t> Place = getConstantPlace(P, Source.getReg());
  if (!Place)
    return false;
  NewSource New;
  New.IsConstant = true;
  if (!P.changeReaders(Result, [&](MachineOperand &Use) {
        const MachineInstr &Reader = *Use.getParent();
        return !ZGPUInstrInfo::isMovInstruction(Reader) &&
               (IsFloat ? ZGPUInstrInfo::isHalfFloatResultOp(Reader)
                        : ZGPUInstrInfo::isHalfIntResultOp(Reader)) &&
               P.isConstantSame(Source.getReg(), Conversion, Reader) &&
               setSource(P, Use, New, ZGPU::constHalf(*Place));
      }))
    return false;
  P.TM.Constants.recordConstRegUse(
      ZGPU::toStableReg(ZGPU::constFull(*Place))); // the full one that it is
  return P.eraseWhenUnread(Conversion);
}

/// Without a copy that lives from block to block, each block reads the constant once more. That
/// pays when the old copy goes, and in no loop, where it would happen in each round.
bool copyConstantAgain(Peephole &P, MachineInstr &Copy) {
  if (!Copy.isCopy() || !Copy.getOperand(0).getReg().isVirtual() ||
      !Copy.getOperand(1).getReg().isPhysical() || !getConstant(P, Copy.getOperand(1)))
    return false;
  const Register Result = Copy.getOperand(0).getReg(), Constant = Copy.getOperand(1).getReg();
  const MachineBasicBlock &Home = *Copy.getParent();
  if (ZGPURI::isMustVecHint(P.getHint(Result)) ||
      any_of(P.MRI.use_nodbg_instructions(Result), [&](const MachineInstr &Reader) {
        return Reader.isPHI() || Reader.getParent() == &Home ||
               !P.isConstantSame(Constant, Copy, Reader) ||
               P.getLoops().getLoopFor(Reader.getParent()) != P.getLoops().getLoopFor(&Home);
      }))
    return false;
  SmallDenseMap<MachineBasicBlock *, Register, 8> Copies;
  P.changeReaders(Result, [&](MachineOperand &Use) {
    MachineBasicBlock &MBB = *Use.getParent()->getParent();
    Register &Again = Copies[&MBB];
    if (!Again) {
      Again = P.MRI.createVirtualRegister(P.getClass(Result));
      MachineInstr &First =
          *find_if(MBB, [&](const MachineInstr &MI) { return MI.readsRegister(Result); });
      P.buildBefore(First, TargetOpcode::COPY, Again).addReg(Constant);
    }
    P.setSource(Use, Again);
    return true;
  });
  return P.eraseWhenUnread(Copy);
}

/// The register that copies lead to from Reg.
static Register traceCopySource(const Peephole &P, Register Reg) {
  const MachineInstr *Copy = P.getDefinition(Reg);
  while (
      Copy &&
      (Copy->isCopy() || Copy->getOpcode() == ZGPU::FMOVrr || Copy->getOpcode() == ZGPU::IMOVrr) &&
      hasNoModifiers(*Copy)) {
    Reg = Copy->getOperand(1).getReg();
    Copy = P.getDefinition(Reg);
  }
  return Reg;
}

/// Do the two constants lie in a row in any case?
static bool isPair(const Peephole &P, Register First, Register Second) {
  if (P.getClass(First) != &ZGPU::FullCCRegClass || P.getClass(Second) != &ZGPU::FullCCRegClass ||
      Second != Register(First + 1))
    return false;
  if (First.isPhysical() || P.getHint(First) == ZGPURI::RegMustVec)
    return true;
  const MachineInstr *Definition = P.getDefinition(First);
  return P.getHint(First) == ZGPURI::RegConst && P.getHint(Second) == ZGPURI::RegConst &&
         Definition == P.getDefinition(Second) &&
         (!Definition || isSymbolMove(*Definition) || isClass(*Definition, ZGPU::ZIC_LDST));
}

/// Global accesses take an address from two constants that lie in a row.
bool foldA1AddressConstPair(Peephole &P, MachineInstr &Access) {
  const bool IsStore = LDSTInstrInfo::isGlobalStore(Access);
  if (!LDSTInstrInfo::isA1Form(Access) || !(IsStore || LDSTInstrInfo::isGlobalLoad(Access)))
    return false;
  constexpr unsigned StoreAddress = 0, LoadAddress = 4;
  const unsigned OpNum = IsStore ? StoreAddress : LoadAddress;
  MachineOperand &Low = Access.getOperand(OpNum), &High = Access.getOperand(OpNum + 1);
  const MachineInstr *Copy = P.getDefinition(Low);
  if (!Copy || !P.getDefinition(High) || P.getClass(Low.getReg()) == &ZGPU::FullCCRegClass)
    return false;
  const Register First = traceCopySource(P, Low.getReg()),
                 Second = traceCopySource(P, High.getReg());
  if (!isPair(P, First, Second) || !P.isConstantSame(First, *Copy, Access))
    return false;
  const Register Unread[] = {Low.getReg(), High.getReg()};
  P.setSource(Low, First);
  P.setSource(High, Second);
  for (Register Reg : Unread)
    P.eraseUnread(Reg);
  return true;
}

//===----------------------------------------------------------------------===//
// Uniform registers
//===----------------------------------------------------------------------===//

/// How often readers got uniform registers in this process. Nobody counts without a limit.
static std::atomic<unsigned> NumUniformFolds;

static bool mayFoldUniform() {
  return PeepholeOption::MaxUgprFolds == ~0u || NumUniformFolds < PeepholeOption::MaxUgprFolds;
}

/// The uniform register that a move reads, when it still holds the same where Reader stands.
/// Another value may lie there behind a branch, where the other side has run first.
static Register getUniformSource(const Peephole &P, const MachineInstr *Move,
                                 const MachineInstr &Reader) {
  if (!Move || !isPlainCopy(*Move) || !hasNoModifiers(*Move) ||
      Move->getParent() != Reader.getParent())
    return Register();
  const Register Source = Move->getOperand(1).getReg();
  return Source.isVirtual() && ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Source)) &&
                 P.getDefinition(Source) &&
                 ZGPURegisterInfo::haveSamePrecision(P.getClass(Move->getOperand(0).getReg()),
                                                     P.getClass(Source))
             ? Source
             : Register();
}

/// Coordinates come from uniform registers when all do, and when these lie in the same row.
static bool replaceTextureVector(Peephole &P, MachineInstr &MI, const SourceSlot &Slot) {
  SmallVector<Register, 4> Sources;
  for (unsigned I = Slot.VectorBegin; I != Slot.VectorEnd; ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    if (Op.isReg() && ZGPURegisterInfo::isNullRegister(Op.getReg()))
      break;
    const Register Source = getUniformSource(P, P.getDefinition(Op), MI);
    if (!Source || !ZGPURI::isMustVecHint(P.getHint(Source)) ||
        (!Sources.empty() && Source != Register(Sources[0] + Sources.size())))
      return false;
    Sources.push_back(Source);
  }
  for (unsigned I = 0; I != Sources.size(); ++I)
    P.setSource(MI.getOperand(Slot.VectorBegin + I), Sources[I]);
  return !Sources.empty();
}

bool foldUniformReg(Peephole &P, MachineInstr &Move) {
  if (!isPlainCopy(Move) || !Move.getOperand(0).getReg().isVirtual() ||
      ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Move.getOperand(0).getReg())))
    return false;
  NewSource New;
  New.IsUniform = true;
  return P.changeReaders(Move.getOperand(0).getReg(), [&](MachineOperand &Use) {
    MachineInstr &Reader = *Use.getParent();
    const Register Source = getUniformSource(P, &Move, Reader);
    const Optional<SourceSlot> Slot =
        Source && mayFoldUniform() ? getFoldableSrcSlot(P, Reader, Reader.getOperandNo(&Use), New)
                                   : None;
    if (!Slot || !(Slot->VectorEnd ? replaceTextureVector(P, Reader, *Slot)
                                   : setSource(P, Use, New, Source)))
      return false;
    NumUniformFolds += PeepholeOption::MaxUgprFolds != ~0u;
    return true;
  }) && P.eraseWhenUnread(Move);
}

} // namespace zgpu
