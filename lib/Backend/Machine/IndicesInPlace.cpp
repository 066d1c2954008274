//===- IndicesInPlace.cpp - Short ways to registers at an index -----------===//
//
// A register at an index is reached through a0, which takes short integers:
//
//   %2:fullrc = ISHLri %0, 16
//   %3:fullrc = ASHRri %2, 16
//   %1:fullrc = IADDri %3, 2
//   %4:halfrc = CVTr %1                        %4:halfrc = IADDri %0, 2  (swap precision)
//   $hw_a0 = HIMOVAr %4                   =>   $hw_a0 = HIMOVAr %4
//   %5:fullrc = FMOVra $c8_x, $hw_a0, 3        %7:fullrc = FMULra %6, $c8_x, $hw_a0, 3
//   %7:fullrc = FMULrr %6, %5
//
// So only the lower half of an index is computed, at once in the right precision, and arithmetic
// reads such constants itself. It does so where a move could stand, since the next index has to
// wait for the last reader.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class IndicesInPlace : public MachineFunctionPass {
public:
  static char ID;
  IndicesInPlace() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Indices in place"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  const TargetRegisterClass *getClass(Register Reg) const {
    return Reg.isVirtual() ? MRI->getRegClass(Reg) : ZGPURegisterInfo::getPhysRegClass(Reg);
  }
  bool isFree(Register Reg) const {
    return ZGPURI::getRegAllocationHint(*MF, Reg).first == ZGPURI::RegNone;
  }
  void eraseDeadArithmetic(Register Reg);
  Register skipUpperHalf(Register Reg) const;
  bool readLowerHalf(MachineOperand &Source);
  bool computeAsShort(MachineInstr &Conversion);
  MachineInstr *findIndexedMove(const MachineOperand &Source) const;
  bool canReadAtIndex(const MachineInstr &Reader, const MachineInstr &Move) const;
  bool readAtIndex(MachineInstr &Reader);

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
};

} // namespace

//===----------------------------------------------------------------------===//
// Short integers
//===----------------------------------------------------------------------===//

/// With what only it has read.
void IndicesInPlace::eraseDeadArithmetic(Register Reg) {
  SmallVector<Register, 4> Worklist = {Reg};
  while (!Worklist.empty()) {
    Reg = Worklist.pop_back_val();
    MachineInstr *Definition = Reg.isVirtual() ? MRI->getVRegDef(Reg) : nullptr;
    if (!Definition || !MRI->use_empty(Reg) || !ZGPUInstrInfo::isMovOrALUInstruction(*Definition) ||
        Definition->getNumExplicitDefs() != 1 || Definition->hasUnmodeledSideEffects())
      continue;
    for (const MachineOperand &Source : Definition->uses())
      if (Source.isReg())
        Worklist.push_back(Source.getReg());
    Definition->eraseFromParent();
  }
}

/// An integer with the same lower half as Reg, for which less was computed.
Register IndicesInPlace::skipUpperHalf(Register Reg) const {
  constexpr int64_t HalfBits = 16;
  auto GetDefinition = [&](const MachineOperand &Source) -> const MachineInstr * {
    return Source.isReg() && Source.getReg().isVirtual() ? MRI->getVRegDef(Source.getReg())
                                                         : nullptr;
  };
  auto ShiftsHalf = [&](const MachineInstr *MI, unsigned Opcode) {
    return MI && MI->getOpcode() == Opcode && MI->getOperand(2).isImm() &&
           MI->getOperand(2).getImm() == HalfBits &&
           ZGPUInstrInfo::getInstrModifiers(*MI) == Mod::ComponentX;
  };
  while (const MachineInstr *MI = MRI->getVRegDef(Reg)) {
    const MachineOperand *Next = nullptr;
    if (MI->getOpcode() == ZGPU::IMADSH16rrr || MI->getOpcode() == ZGPU::UMADSH16rrr)
      Next = &MI->getOperand(3); // the sum of products adds to the upper half
    else if (ShiftsHalf(MI, ZGPU::ASHRri))
      if (const MachineInstr *Shift = GetDefinition(MI->getOperand(1));
          ShiftsHalf(Shift, ZGPU::ISHLri))
        Next = &Shift->getOperand(1);
    if (!Next || !Next->isReg() || !Next->getReg().isVirtual() ||
        getClass(Next->getReg()) != &ZGPU::FullRCRegClass ||
        ZGPUInstrInfo::getInstrModifiers(*MI) != Mod::ComponentX)
      break;
    Reg = Next->getReg();
  }
  return Reg;
}

/// Source belongs to an instruction whose short result depends on the lower half only.
bool IndicesInPlace::readLowerHalf(MachineOperand &Source) {
  if (!Source.isReg() || !Source.getReg().isVirtual())
    return false;
  const Register Old = Source.getReg(), New = skipUpperHalf(Old);
  if (New == Old)
    return false;
  MRI->clearKillFlags(New);
  Source.setReg(New);
  Source.setIsKill(false);
  eraseDeadArithmetic(Old);
  return true;
}

/// Integers that fit into 16 bits, whatever is computed.
static bool isAlwaysShort(const MachineInstr &MI) {
  constexpr int64_t Highest = 65535, ShortBits = 16;
  if (!MI.getOperand(2).isImm() || ZGPUInstrInfo::getInstrModifiers(MI) != Mod::ComponentX)
    return false;
  const int64_t Number = MI.getOperand(2).getImm();
  switch (MI.getOpcode()) {
  case ZGPU::ANDri:
  case ZGPU::UMINri:
    return Number >= 0 && Number <= Highest;
  case ZGPU::ISHRri:
    return Number >= ShortBits;
  default:
    return false;
  }
}

static bool isIntegerArithmetic(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::ANDri:
  case ZGPU::ANDrr:
  case ZGPU::IADDri:
  case ZGPU::IADDrr:
  case ZGPU::IMAXri:
  case ZGPU::IMAXrr:
  case ZGPU::IMINri:
  case ZGPU::IMINrr:
  case ZGPU::ISHLri:
  case ZGPU::ISHRri:
  case ZGPU::ISUBri:
  case ZGPU::ISUBrr:
  case ZGPU::UMINri:
  case ZGPU::UMINrr:
    return ZGPUInstrInfo::getInstrModifiers(MI) == Mod::ComponentX;
  default:
    return false;
  }
}

/// Does the lower half of the result depend on nothing but those of the sources?
static bool worksByHalves(const MachineInstr &MI) {
  if (ZGPUInstrInfo::getInstrModifiers(MI) != Mod::ComponentX) // one shifts the sum
    return false;
  switch (MI.getOpcode()) {
  case ZGPU::ANDrr:
  case ZGPU::IADDri:
  case ZGPU::IADDrr:
  case ZGPU::ISHLri:
  case ZGPU::ISUBri:
  case ZGPU::ISUBrr:
  case ZGPU::UMULLri:
  case ZGPU::UMULLrr:
    return true;
  default:
    return false;
  }
}

/// Indices of registers are short, and no larger one leads anywhere.
static bool isAddressMove(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::HIMOVAr || MI.getOpcode() == ZGPU::HIMOVArii;
}

/// An instruction can give its result in the other precision.
bool IndicesInPlace::computeAsShort(MachineInstr &Conversion) {
  if (Conversion.getOperand(2).getImm() == IntToShort)
    readLowerHalf(Conversion.getOperand(1));
  const Register Result = Conversion.getOperand(0).getReg(),
                 Full = Conversion.getOperand(1).isReg() ? Conversion.getOperand(1).getReg()
                                                         : Register();
  if (!Full.isVirtual() || !Result.isVirtual() || Conversion.getOperand(2).getImm() != IntToShort ||
      getClass(Full) != &ZGPU::FullRCRegClass || getClass(Result) != &ZGPU::HalfRCRegClass ||
      !MRI->hasOneNonDBGUse(Full) || !isFree(Full))
    return false;
  MachineInstr *Source = MRI->getVRegDef(Full);
  if (Source && worksByHalves(*Source)) // Conversion is the only reader
    for (unsigned OpNum : {1, 2})
      readLowerHalf(Source->getOperand(OpNum));
  if (!Source || !isIntegerArithmetic(*Source) ||
      !(isAlwaysShort(*Source) || all_of(MRI->use_nodbg_instructions(Result), isAddressMove)))
    return false;
  Source->getOperand(0).setReg(Result);
  ZGPUInstrInfo::setInstrModifiers(*Source, Mod::ComponentX | Mod::SwapPrecision);
  Conversion.eraseFromParent();
  return true;
}

//===----------------------------------------------------------------------===//
// Constants at an index
//===----------------------------------------------------------------------===//

/// The move of a constant at an index that only Source wants; null when there is none.
MachineInstr *IndicesInPlace::findIndexedMove(const MachineOperand &Source) const {
  if (!Source.isReg() || !Source.getReg().isVirtual())
    return nullptr;
  MachineInstr *Move = MRI->getVRegDef(Source.getReg());
  if (!Move)
    return nullptr;
  switch (Move->getOpcode()) {
  case ZGPU::FMOVra:
  case ZGPU::IMOVra:
    return Move->getParent() == Source.getParent()->getParent() &&
                   ZGPURegisterInfo::isConstRegisterClass(getClass(Move->getOperand(1).getReg())) &&
                   (ZGPUInstrInfo::getInstrModifiers(*Move) & ~Mod::Uniformity.mask()) ==
                       Mod::ComponentX &&
                   MRI->hasOneNonDBGUse(Source.getReg())
               ? Move
               : nullptr;
  default:
    return nullptr;
  }
}

/// Is everything else there when Move is, and a0 still the same?
bool IndicesInPlace::canReadAtIndex(const MachineInstr &Reader, const MachineInstr &Move) const {
  constexpr unsigned Farthest = 64;
  unsigned Distance = 0;
  for (auto I = std::next(Move.getIterator()); &*I != &Reader; ++I) {
    if (++Distance > Farthest || I->definesRegister(ZGPU::HW_A0))
      return false;
    for (const MachineOperand &Result : I->defs())
      if (Result.getReg().isVirtual() && Reader.readsRegister(Result.getReg()) &&
          I->getOpcode() != Move.getOpcode())
        return false;
  }
  return true;
}

/// Sums and products have room for one constant, which isn't the second of three sources.
bool IndicesInPlace::readAtIndex(MachineInstr &Reader) {
  const bool HasThree = isClass(Reader, ZGPU::ZIC_ALU3);
  const unsigned NumSources = HasThree ? 3 : 2;
  if (!(HasThree || isClass(Reader, ZGPU::ZIC_ALU2)) || Reader.getNumOperands() != NumSources + 2 ||
      ZGPU::getForm(Reader.getOpcode()) != (HasThree ? "rrr" : "rr"))
    return false;
  for (unsigned OpNum = 1; OpNum <= NumSources; OpNum += HasThree ? 2 : 1) {
    MachineInstr *Move = findIndexedMove(Reader.getOperand(OpNum));
    if (!Move || !canReadAtIndex(Reader, *Move))
      continue;
    const bool HasOtherConstant = any_of(Reader.uses(), [&](const MachineOperand &Source) {
      return Source.isReg() && Source.getReg() != Reader.getOperand(OpNum).getReg() &&
             (!Source.getReg().isVirtual() ||
              ZGPURegisterInfo::isConstRegisterClass(getClass(Source.getReg())) ||
              ZGPURegisterInfo::isUGPRRegisterClass(getClass(Source.getReg())));
    });
    std::string Form = ZGPU::getForm(Reader.getOpcode()).str();
    Form[OpNum - 1] = 'a';
    const unsigned Opcode = ZGPU::getOpcode(ZGPU::getFamily(Reader.getOpcode()), Form);
    if (HasOtherConstant || !Opcode)
      return false;
    MachineInstrBuilder New =
        BuildMI(*Reader.getParent(), Reader, Reader.getDebugLoc(), getInstrInfo(*MF).get(Opcode));
    for (unsigned I = 0; I != Reader.getNumOperands(); ++I) {
      if (I != OpNum) {
        New.add(Reader.getOperand(I));
        continue;
      }
      for (unsigned Part : {1, 2, 3})
        New.add(Move->getOperand(Part));
    }
    Reader.eraseFromParent();
    Move->eraseFromParent();
    return true;
  }
  return false;
}

bool IndicesInPlace::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF) {
    const MachineInstr *Index = nullptr; // the last one that a0 got
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (MI.definesRegister(ZGPU::HW_A0) || MI.isCall()) {
        if (Index && isAddressMove(MI) && MI.isIdenticalTo(*Index)) {
          MI.eraseFromParent();
          Changed = true;
          continue;
        }
        Index = isAddressMove(MI) ? &MI : nullptr;
      }
      if (Index && readAtIndex(MI))
        Changed = true;
      else if (MI.getOpcode() == ZGPU::CVTr)
        Changed |= computeAsShort(MI);
      else if (MI.getOpcode() == ZGPU::ISHLri &&
               getClass(MI.getOperand(0).getReg()) == &ZGPU::HalfRCRegClass)
        Changed |= readLowerHalf(MI.getOperand(1));
    }
  }
  return Changed;
}

char IndicesInPlace::ID = 0;

static PassEntry<IndicesInPlace> Entry("zgpu-indices-in-place", "Indices in place");

FunctionPass *createIndicesInPlace() { return new IndicesInPlace; }

} // namespace zgpu
