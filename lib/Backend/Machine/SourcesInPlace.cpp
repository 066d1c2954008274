//===- SourcesInPlace.cpp - Values are read where they are ----------------===//
//
//   %1:fullrc = COPY %0:ugprc           %2:fullrc = ISHLri %0, 3
//   %2:fullrc = ISHLri %1, 3       =>
//
//   %3:fullrc = COPY $c20_x             %4:fullrc = UADDrr $c20_x, %2
//   %4:fullrc = UADDrr %3, %2      =>
//
//   %5:fullrc = IMOVri @shared          %6:fullrc = COPY %2      where @shared lies at address 0
//   %6:fullrc = UADDrr %5, %2      =>
//
//   %7:halfrc = HANDri %8, 255          %9:halfrc = HANDri %8, 15
//   %9:halfrc = HANDri %7, 15      =>
//
//   %7:halfrc = ISHLri %8, 2            %9:halfrc = ISHLri %8, 4
//   %9:halfrc = ISHLri %7, 2       =>
//
//   %5:fullrc = BARYi 0                       %7:fullrc = BARYi 0
//   %7:fullrc = FMOVrr %5               =>    SAM %7, %8
//   SAM %7, %8     (registers in a row)       FMULrr %7, 2.0
//   FMULrr %5, 2.0
//
//   %7:byterc = BLOADS8l %8             %7:byterc = BLOADZ8l %8
//   %9:halfrc = HANDri %7, 255     =>   %9:halfrc = COPY %7
//
//   %10:halfrc = CVTr $c20_x, f32 to f16      %12:halfrc = FMAD16rrr %11, %11, $hc20_x
//   %12:halfrc = FMAD16rrr %11, %11, %10  =>
//
// Each would cost a register, a cycle, and the three that its reader waits.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class SourcesInPlace : public MachineFunctionPass {
public:
  static char ID;
  SourcesInPlace() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Sources in place"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  const TargetRegisterClass *getClass(Register Reg) const {
    return Reg.isVirtual() ? MRI->getRegClass(Reg) : ZGPURegisterInfo::getPhysRegClass(Reg);
  }
  bool isShared(const TargetRegisterClass *RC) const {
    return ZGPURegisterInfo::isUGPRRegisterClass(RC) || ZGPURegisterInfo::isConstRegisterClass(RC);
  }
  bool isFree(Register Reg) const {
    return ZGPURI::getRegAllocationHint(*MF, Reg).first == ZGPURI::RegNone;
  }
  /// Has Reg no hint but a wish?
  bool isMovable(Register Reg) const {
    const unsigned Type = ZGPURI::getRegAllocationHint(*MF, Reg).first;
    return Type == ZGPURI::RegNone || Type == ZGPURI::RegPref || Type == ZGPURI::RegMayVec;
  }
  bool takesShared(const MachineOperand &Use, bool IsConstant) const;
  bool readThroughCopy(MachineInstr &Copy);
  bool computeInRow(MachineInstr &Move);
  Optional<uint32_t> getConstantPlace(Register Reg) const;
  bool takesHalfConstant(MachineOperand *&Use) const;
  bool readConstantAsHalf(MachineInstr &Conversion);
  bool dropZeroAddress(MachineInstr &Add);
  const MachineInstr *findInner(const MachineInstr &Outer) const;
  void join(MachineInstr &Outer, const MachineInstr &Inner, int64_t Number);
  bool joinMasks(MachineInstr &And);
  bool joinShifts(MachineInstr &Shift);
  bool loadWithoutSign(MachineInstr &And);
  void eraseIfDead(Register Reg) {
    if (MRI->use_empty(Reg))
      MRI->getVRegDef(Reg)->eraseFromParent();
  }

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
};

} // namespace

/// Is the operand a source of plain arithmetic whose other sources leave room for a register that
/// all fibers share?
bool SourcesInPlace::takesShared(const MachineOperand &Use, bool IsConstant) const {
  const MachineInstr &MI = *Use.getParent();
  const bool HasThree = isClass(MI, ZGPU::ZIC_ALU3);
  const unsigned NumSources = HasThree ? 3 : 2;
  if (!(HasThree || isClass(MI, ZGPU::ZIC_ALU2)) || ZGPUInstrInfo::isRelativeAddressing(MI) ||
      ZGPUInstrInfo::hasLocalMemoryOperand(MI) || MI.getNumOperands() < NumSources + 1)
    return false;
  constexpr unsigned FirstShift = 24, LastShift = 28; // shifts that merge or mask
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI), OpNum = MI.getOperandNo(&Use);
  const bool IsShift = HasThree && ISAOpcode >= FirstShift && ISAOpcode <= LastShift;
  if (OpNum < 1 || OpNum > NumSources || (HasThree && (!IsShift || IsConstant)))
    return false;
  for (unsigned Other = 1; Other <= NumSources; ++Other) {
    const MachineOperand &Source = MI.getOperand(Other);
    if (Other == OpNum)
      continue;
    if (!Source.isReg()) {
      if (!HasThree && !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE))
        return false;
    } else if (!Source.getReg().isVirtual() || Source.getReg() == Use.getReg() ||
               isShared(getClass(Source.getReg()))) {
      return false;
    }
  }
  return true;
}

bool SourcesInPlace::readThroughCopy(MachineInstr &Copy) {
  const Register Result = Copy.getOperand(0).getReg(), Source = Copy.getOperand(1).getReg();
  if (!Result.isVirtual())
    return false;
  const TargetRegisterClass *RC = getClass(Result), *SourceRC = getClass(Source);
  if (!RC || !SourceRC || !isShared(SourceRC) || isShared(RC) || !isFree(Result) ||
      !ZGPURegisterInfo::haveSamePrecision(RC, SourceRC))
    return false;
  const bool IsConstant = ZGPURegisterInfo::isConstRegisterClass(SourceRC);
  if (IsConstant != Source.isPhysical())
    return false;
  bool Changed = false;
  // Another register that all fibers share may hold something else behind a branch, where the other
  // side has run first.
  auto IsThere = [&](const MachineOperand &Use) {
    return IsConstant || Use.getParent()->getParent() == Copy.getParent();
  };
  for (MachineOperand &Use : make_early_inc_range(MRI->use_operands(Result)))
    if (IsThere(Use) && takesShared(Use, IsConstant)) {
      Use.setReg(Source);
      Use.setIsKill(false);
      Changed = true;
    }
  if (Source.isVirtual())
    MRI->clearKillFlags(Source);
  return Changed;
}

/// A value that an instruction wants next to others is computed there, and its other readers find
/// it there, too.
bool SourcesInPlace::computeInRow(MachineInstr &Move) {
  if (!Move.getOperand(0).isReg() || !Move.getOperand(1).isReg())
    return false;
  const Register Result = Move.getOperand(0).getReg(), Source = Move.getOperand(1).getReg();
  if (!Result.isVirtual() || !Source.isVirtual() || !isMovable(Source) ||
      getClass(Result) != getClass(Source) || !MRI->hasOneDef(Result) || !MRI->hasOneDef(Source) ||
      ZGPURI::getRegAllocationHint(*MF, Result).first != ZGPURI::RegMustVec ||
      !(Move.isCopy() || ZGPUInstrInfo::getInstrModifiers(Move) == Mod::ComponentX))
    return false;
  // Wishes of several registers come true together, or are left alone.
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Source);
  const ZGPURI::VecRegHint Wish{Word}, Row{ZGPURI::getRegAllocationHint(*MF, Result).second};
  if (Type == ZGPURI::RegMayVec && (Wish.VecHeadDistance() != Row.VecHeadDistance() ||
                                    Wish.VecTailDistance() != Row.VecTailDistance()))
    return false;
  const MachineInstr &Definition = *MRI->getVRegDef(Source);
  if (!ZGPUInstrInfo::isMovOrALUInstruction(Definition) || Definition.getNumExplicitDefs() != 1 ||
      any_of(MRI->use_instructions(Source), [](const MachineInstr &User) {
        return User.isPHI() || ZGPUInstrInfo::isCombineInstruction(User);
      }))
    return false;
  Move.eraseFromParent();
  MRI->replaceRegWith(Source, Result);
  MRI->clearKillFlags(Result);
  return true;
}

/// The component of the constant file that Reg is; none when that isn't decided yet.
Optional<uint32_t> SourcesInPlace::getConstantPlace(Register Reg) const {
  if (Reg.isPhysical())
    return ZGPU::isConstFull(Reg) ? Optional<uint32_t>(Reg - ZGPU::CONST_FULL0) : None;
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  const uint32_t First = ZGPU::toStableReg(ZGPU::CONST_FULL0);
  return Type == ZGPURI::RegConst && Word >= First && Word - First < ZGPU::NUM_CONST_FULL
             ? Optional<uint32_t>(Word - First)
             : None;
}

/// Is the operand a source of arithmetic on half floats that may be a constant? The factors of a
/// sum change places for it.
bool SourcesInPlace::takesHalfConstant(MachineOperand *&Use) const {
  MachineInstr &MI = *Use->getParent();
  if (isClass(MI, ZGPU::ZIC_ALU2))
    return ZGPUInstrInfo::getResultDataType(MI) == ZGPU::F16 && takesShared(*Use, true);
  if (MI.getOpcode() != ZGPU::FMAD16rrr)
    return false;
  for (unsigned OpNum : {1, 2, 3})
    if (const Register Source = MI.getOperand(OpNum).getReg();
        &MI.getOperand(OpNum) != Use &&
        (Source == Use->getReg() || !Source.isVirtual() || isShared(getClass(Source))))
      return false;
  if (MI.getOperandNo(Use) == 2) {
    const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
    if (Mod::source(0).get(Mods) || Mod::source(1).get(Mods))
      return false;
    MachineOperand &Other = MI.getOperand(1);
    const Register Factor = Other.getReg();
    const bool IsKill = Other.isKill();
    Other.setReg(Use->getReg());
    Other.setIsKill(false);
    Use->setReg(Factor);
    Use->setIsKill(IsKill);
    Use = &Other;
  }
  return true;
}

/// Outside of kernels, whose constant file has halves in it, arithmetic on halves converts a float
/// from there by itself.
bool SourcesInPlace::readConstantAsHalf(MachineInstr &Conversion) {
  constexpr uint64_t Plain = Mod::Components.mask() | Mod::Uniformity.mask();
  const MachineOperand &Source = Conversion.getOperand(1);
  const Register Result = Conversion.getOperand(0).getReg();
  if (!ZGPUInstrInfo::isCvtF32ToF16(Conversion) || !Source.isReg() || !Result.isVirtual() ||
      getClass(Result) != &ZGPU::HalfRCRegClass || !isFree(Result) ||
      ZGPUInstrInfo::getInstrModifiers(Conversion) & ~Plain ||
      isKernelModule(MF->getFunction().getParent()))
    return false;
  const Optional<uint32_t> Place = getConstantPlace(Source.getReg());
  if (!Place)
    return false;
  SmallVector<MachineOperand *, 4> Uses;
  for (MachineOperand &Use : MRI->use_operands(Result))
    Uses.push_back(&Use);
  bool Changed = false;
  for (MachineOperand *Use : Uses)
    if (takesHalfConstant(Use)) {
      Use->setReg(ZGPU::constHalf(*Place));
      Use->setIsKill(false);
      Changed = true;
    }
  if (Changed)
    getTargetMachine(*MF).recordConstRegUse(
        ZGPU::toStableReg(ZGPU::constFull(*Place))); // the full one that it is
  return Changed;
}

/// Addresses in local memory are known now.
bool SourcesInPlace::dropZeroAddress(MachineInstr &Add) {
  const ZGPUTargetMachine &TM = getTargetMachine(*MF);
  for (unsigned OpNum : {1, 2}) {
    const MachineOperand &Address = Add.getOperand(OpNum), &Other = Add.getOperand(3 - OpNum);
    if (!Address.isReg() || !Address.getReg().isVirtual() || !Other.isReg() ||
        !Other.getReg().isVirtual() ||
        getClass(Other.getReg()) != getClass(Add.getOperand(0).getReg()))
      continue;
    const MachineInstr *Move = MRI->getVRegDef(Address.getReg());
    if (!Move || Move->getOpcode() != ZGPU::IMOVri || !Move->getOperand(1).isGlobal() ||
        Move->getOperand(1).getOffset() ||
        Move->getOperand(1).getGlobal()->getAddressSpace() != AddressSpace::Local ||
        TM.getGlobalLMAddress(*Move->getOperand(1).getGlobal()))
      continue;
    const Register Base = Address.getReg(), Index = Other.getReg();
    MRI->clearKillFlags(Index);
    BuildMI(*Add.getParent(), Add, Add.getDebugLoc(), getInstrInfo(*MF).get(TargetOpcode::COPY),
            Add.getOperand(0).getReg())
        .addReg(Index);
    Add.eraseFromParent();
    eraseIfDead(Base);
    return true;
  }
  return false;
}

/// The same operation with another number, which computes what Outer reads; null if there is none.
/// Modifiers of sources, which may negate the number, are none of that.
const MachineInstr *SourcesInPlace::findInner(const MachineInstr &Outer) const {
  constexpr uint64_t Result = Mod::SwapPrecision;
  const MachineInstr *Inner =
      Outer.getOperand(1).isReg() && Outer.getOperand(1).getReg().isVirtual()
          ? MRI->getVRegDef(Outer.getOperand(1).getReg())
          : nullptr;
  const bool CanJoin = Inner && Inner->getOpcode() == Outer.getOpcode() &&
                       Inner->getOperand(1).isReg() && Inner->getOperand(1).getReg().isVirtual() &&
                       Inner->getOperand(2).isImm() && Outer.getOperand(2).isImm() &&
                       !isShared(getClass(Inner->getOperand(1).getReg())) &&
                       (ZGPUInstrInfo::getInstrModifiers(Outer) & ~Result) == Mod::ComponentX &&
                       ZGPUInstrInfo::getInstrModifiers(*Inner) == Mod::ComponentX;
  return CanJoin ? Inner : nullptr;
}

/// Outer does what Inner does, too, which goes when nobody else reads it.
void SourcesInPlace::join(MachineInstr &Outer, const MachineInstr &Inner, int64_t Number) {
  Outer.getOperand(2).setImm(Number);
  const Register Source = Inner.getOperand(1).getReg(), Between = Outer.getOperand(1).getReg();
  MRI->clearKillFlags(Source);
  Outer.getOperand(1).setReg(Source);
  Outer.getOperand(1).setIsKill(false);
  eraseIfDead(Between);
}

bool SourcesInPlace::joinMasks(MachineInstr &And) {
  const MachineInstr *Inner = findInner(And);
  if (!Inner)
    return false;
  join(And, *Inner, And.getOperand(2).getImm() & Inner->getOperand(2).getImm());
  return true;
}

bool SourcesInPlace::joinShifts(MachineInstr &Shift) {
  constexpr int64_t Bits = 32;
  const MachineInstr *Inner = findInner(Shift);
  // What the shift between cuts off would come back.
  if (!Inner || !ZGPURegisterInfo::haveSamePrecision(getClass(Inner->getOperand(0).getReg()),
                                                     getClass(Inner->getOperand(1).getReg())))
    return false;
  const int64_t Distance = Shift.getOperand(2).getImm() + Inner->getOperand(2).getImm();
  if (Distance < 0 || Distance >= Bits)
    return false;
  join(Shift, *Inner, Distance);
  return true;
}

/// Nobody minds the upper bits of a byte, so they can be those that a mask would leave.
bool SourcesInPlace::loadWithoutSign(MachineInstr &And) {
  constexpr int64_t Byte = 255;
  const MachineOperand &Source = And.getOperand(1);
  if (!And.getOperand(2).isImm() || And.getOperand(2).getImm() != Byte || !Source.isReg() ||
      !Source.getReg().isVirtual() || ZGPUInstrInfo::getInstrModifiers(And) != Mod::ComponentX ||
      getClass(Source.getReg()) != &ZGPU::ByteRCRegClass)
    return false;
  MachineInstr *Load = MRI->getVRegDef(Source.getReg());
  if (!Load || Load->getNumExplicitDefs() != 1)
    return false;
  if (!LDSTInstrInfo::isZeroExtendByteLoad(*Load)) {
    const unsigned Opcode = LDSTInstrInfo::getZeroExtendByteLoad(Load->getOpcode());
    if (!Opcode)
      return false;
    Load->setDesc(getInstrInfo(*MF).get(Opcode));
  }
  MRI->clearKillFlags(Source.getReg());
  BuildMI(*And.getParent(), And, And.getDebugLoc(), getInstrInfo(*MF).get(TargetOpcode::COPY),
          And.getOperand(0).getReg())
      .addReg(Source.getReg());
  And.eraseFromParent();
  return true;
}

bool SourcesInPlace::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB))
      switch (MI.getOpcode()) {
      case ZGPU::FMOVrr:
      case ZGPU::HFMOVrr:
      case ZGPU::HIMOVrr:
      case ZGPU::IMOVrr:
        Changed |= computeInRow(MI);
        break;
      case TargetOpcode::COPY:
        if (computeInRow(MI)) {
          Changed = true;
          break;
        }
        Changed |= readThroughCopy(MI);
        if (MI.getOperand(0).getReg().isVirtual() && MRI->use_empty(MI.getOperand(0).getReg()))
          MI.eraseFromParent();
        break;
      case ZGPU::CVTr:
        if (readConstantAsHalf(MI)) {
          Changed = true;
          eraseIfDead(MI.getOperand(0).getReg());
        }
        break;
      case ZGPU::UADDrr:
      case ZGPU::IADDrr:
        Changed |= dropZeroAddress(MI);
        break;
      case ZGPU::HANDri:
      case ZGPU::ANDri:
        while (joinMasks(MI))
          Changed = true;
        Changed |= loadWithoutSign(MI);
        break;
      case ZGPU::ISHLri:
        while (joinShifts(MI))
          Changed = true;
        break;
      default:
        break;
      }
  return Changed;
}

char SourcesInPlace::ID = 0;

static PassEntry<SourcesInPlace> Entry("zgpu-sources-in-place", "Sources in place");

FunctionPass *createSourcesInPlace() { return new SourcesInPlace; }

} // namespace zgpu
