#include "Backend/Target/ZGPUFrameLowering.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

static bool isEntry(const MachineFunction &MF) {
  return MF.getName() == ModuleName::Main || isKernel(MF.getFunction());
}
static bool isYieldRestore(const MachineFunction &MF) {
  return MF.getName() == ModuleName::InternalYieldRestore;
}

/// Is there nothing in the frame but the words for the caller's temporaries, which nobody needs?
static bool isFrameNeedless(const MachineFunction &MF, bool IsEntry) {
  const Module *M = MF.getFunction().getParent();
  const auto *Info = MF.getInfo<ZGPUMachineFunctionInfo>();
  const bool MayBeDropped =
      isOwnGraphicsModule(M) || (IsEntry && isForeignModule(M) &&
                                 getTargetMachine(MF).Functions.isLeafFunction(MF.getFunction()));
  return MayBeDropped && !(Info && Info->HasBarrierSaves) &&
         MF.getFrameInfo().getStackSize() == (Info ? Info->EntryFrameBytes : 0);
}

/// Saves or restores a temporary of the caller.
static bool isTemporaryPseudo(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::SAVE_TREG16:
  case ZGPU::SAVE_TREG32:
  case ZGPU::RESTORE_TREG16:
  case ZGPU::RESTORE_TREG32:
    return true;
  }
  return false;
}

static bool usesStack(const MachineBasicBlock &MBB) {
  return any_of(MBB, [](const MachineInstr &MI) {
    return !isTemporaryPseudo(MI) && any_of(MI.operands(), [](const MachineOperand &Op) {
      return Op.isFI() || (Op.isReg() && Op.getReg() == ZGPU::HW_SP);
    });
  });
}

/// The words for the caller's temporaries lie at HW_SP as it comes in. A function that has nothing
/// else on the stack, and calls nobody who would, leaves HW_SP alone.
static bool movesStackPointer(const MachineFunction &MF) {
  const auto *Info = MF.getInfo<ZGPUMachineFunctionInfo>();
  const MachineFrameInfo &Frame = MF.getFrameInfo();
  return Frame.hasCalls() || isYieldRestore(MF) || !Info || Info->HasBarrierSaves ||
         Frame.getStackSize() != Info->EntryFrameBytes ||
         any_of(MF, [](const MachineBasicBlock &MBB) { return usesStack(MBB); });
}

static void dropFrame(MachineFunction &MF) {
  MachineFrameInfo &Frame = MF.getFrameInfo();
  if (Frame.getStackSize())
    Frame.RemoveStackObject(Frame.getObjectIndexBegin());
}

namespace {

/// Inserts code that moves HW_SP.
class StackPointerMover {
public:
  StackPointerMover(MachineBasicBlock &MBB, MachineBasicBlock::iterator Where)
      : MBB(MBB), Where(Where), Loc(MBB.findDebugLoc(Where)),
        TM(getTargetMachine(*MBB.getParent())), TII(*TM.getInstrInfo()) {}

  void set(int64_t Value) { moveImm(ZGPU::HW_SP, Value); }

  void add(int64_t Bytes) {
    const Module *M = MBB.getParent()->getFunction().getParent();
    constexpr int64_t MaxImm = 1023;
    const int64_t Size = std::abs(Bytes);
    if (Size <= MaxImm) {
      addImm(Bytes);
    } else if (isForeignModule(M)) {
      addThroughSavedRegister(Bytes);
    } else if (isOwnGraphicsModule(M) && Size / 2 <= MaxImm - 1) {
      addImm(Bytes / 2);
      addImm(Bytes / 2);
    } else {
      addThrough(ZGPU::HW_TREG32, Bytes);
    }
  }

  /// SAVE_TREG32 and its like, which the last passes resolve.
  void saveTemporary(unsigned Opcode, unsigned Temporary, int64_t Offset) {
    auto Save = build(Opcode).addReg(ZGPU::HW_SP).addImm(Offset);
    for (unsigned I = 0; I != 4; ++I)
      Save.addReg(Temporary);
    Save.addImm(1).addImm(Mod::ComponentX);
  }
  void restoreTemporary(unsigned Opcode, unsigned Temporary, int64_t Offset) {
    build(Opcode)
        .addReg(Temporary, RegState::Define)
        .addReg(ZGPU::HW_SP)
        .addImm(Offset)
        .addImm(1)
        .addImm(Mod::ComponentX);
  }

private:
  MachineInstrBuilder build(unsigned Opcode) { return BuildMI(MBB, Where, Loc, TII.get(Opcode)); }
  void moveImm(Register Reg, int64_t Value) {
    build(ZGPU::IMOVri).addReg(Reg, RegState::Define).addImm(Value).addImm(Mod::ComponentX);
  }
  void addImm(int64_t Bytes) {
    build(ZGPU::IADDri)
        .addReg(ZGPU::HW_SP, RegState::Define)
        .addReg(ZGPU::HW_SP)
        .addImm(Bytes)
        .addImm(Mod::ComponentX);
  }
  void addThrough(Register Temporary, int64_t Bytes) {
    moveImm(Temporary, Bytes);
    build(ZGPU::IADDrr)
        .addReg(ZGPU::HW_SP, RegState::Define)
        .addReg(ZGPU::HW_SP)
        .addReg(Temporary)
        .addImm(Mod::ComponentX);
  }

  /// The first word of the frame holds the register's value meanwhile. It is at HW_SP while the
  /// frame is outside, and a stack slot while it is inside.
  void addThroughSavedRegister(int64_t Bytes) {
    constexpr int FirstWord = -1;
    const TargetRegisterClass *RC = ZGPURegisterInfo::getRFModeSpecificGPRC(TM).first;
    const Register Temporary = RC->getRegister(0);
    const ZGPURegisterInfo &TRI = TII.getRegisterInfo();
    if (Bytes > 0) {
      build(ZGPU::FSTOREp)
          .addReg(ZGPU::HW_SP)
          .addImm(0)
          .addReg(Temporary)
          .addReg(ZGPU::HW_NULL0)
          .addReg(ZGPU::HW_NULL1)
          .addReg(ZGPU::HW_NULL2)
          .addImm(1)
          .addImm(Mod::ComponentX);
      addThrough(Temporary, Bytes);
      TII.loadRegFromStackSlot(MBB, Where, Temporary, FirstWord, RC, &TRI);
      return;
    }
    TII.storeRegToStackSlot(MBB, Where, Temporary, /*IsKill=*/true, FirstWord, RC, &TRI);
    addThrough(Temporary, Bytes);
    build(ZGPU::FLOADp)
        .addReg(Temporary, RegState::Define)
        .addReg(ZGPU::HW_SP)
        .addImm(0)
        .addImm(1)
        .addImm(Mod::ComponentX);
  }

  MachineBasicBlock &MBB;
  const MachineBasicBlock::iterator Where;
  const DebugLoc Loc;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
};

} // namespace

//===----------------------------------------------------------------------===//
// The start of a function
//===----------------------------------------------------------------------===//

/// The main shader sets HW_SP. A preamble that uses the stack has to do it for both, and can't run
/// early then.
static MachineBasicBlock &findPrologueBlock(MachineFunction &MF, const ZGPUTargetMachine &TM) {
  const MachineBasicBlock *PreambleEnd = getPreamble(MF);
  if (!PreambleEnd)
    return MF.front();
  for (const MachineBasicBlock &MBB : MF) {
    if (usesStack(MBB)) {
      TM.getCompileOptions().EnableEarlyPreamble = false;
      return MF.front();
    }
    if (&MBB == PreambleEnd)
      break;
  }
  return *getFirstBlockAfterPreamble(MF);
}

void ZGPUFrameLowering::emitPrologue(MachineFunction &MF, MachineBasicBlock &) const {
  const bool IsEntry = isEntry(MF);
  if (isFrameNeedless(MF, IsEntry || isYieldRestore(MF)))
    return dropFrame(MF);

  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  const int64_t NumBytes = MF.getFrameInfo().getStackSize();
  if (NumBytes) {
    assert((!isYieldRestore(MF) || NumBytes % 4 == 0) &&
           "Stack size must be a multiple of 4 bytes");
    TM.Facts.HasStack = true;
    TM.Facts.set_stack_size(std::max(TM.Facts.get_stack_size(), 0) + NumBytes);
  }

  MachineBasicBlock &MBB = findPrologueBlock(MF, TM);
  StackPointerMover Mover(MBB, MBB.begin());
  if (IsEntry) {
    if (!NumBytes && !TM.Facts.HasStack && !MF.getFrameInfo().hasCalls())
      TM.Functions.setFunctionAttribute(&MF.getFunction(), FuncStackRegister, 0);
    else
      Mover.set(NumBytes);
    return;
  }
  if (isYieldRestore(MF)) {
    Mover.set(0);
  } else {
    Mover.saveTemporary(ZGPU::SAVE_TREG16, ZGPU::HW_TREG16, 4);
    Mover.saveTemporary(ZGPU::SAVE_TREG32, ZGPU::HW_TREG32, 0);
  }
  if (NumBytes && movesStackPointer(MF))
    Mover.add(NumBytes);
}

//===----------------------------------------------------------------------===//
// Its end
//===----------------------------------------------------------------------===//

void ZGPUFrameLowering::emitEpilogue(MachineFunction &MF, MachineBasicBlock &MBB) const {
  if (isEntry(MF) || isFrameNeedless(MF, /*IsEntry=*/false))
    return; // nobody reads HW_SP behind the end of a shader
  StackPointerMover Mover(MBB, std::prev(MBB.end()));
  const int64_t NumBytes = MF.getFrameInfo().getStackSize();
  if (NumBytes && movesStackPointer(MF))
    Mover.add(-NumBytes);
  Mover.restoreTemporary(ZGPU::RESTORE_TREG32, ZGPU::HW_TREG32, 0);
  Mover.restoreTemporary(ZGPU::RESTORE_TREG16, ZGPU::HW_TREG16, 4);
}

/// A full register is saved as a whole, so its halves aren't saved once more.
void ZGPUFrameLowering::determineCalleeSaves(MachineFunction &MF, BitVector &SavedRegs,
                                             RegScavenger *RS) const {
  TargetFrameLowering::determineCalleeSaves(MF, SavedRegs, RS);
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  if (TM.Waves.getRegFileMode() != RegFile_Merged)
    return;
  const ZGPURegisterInfo &TRI = *TM.getRegisterInfo();
  for (MCPhysReg Reg : *ZGPURegisterInfo::getRFModeSpecificGPRC(TM).first)
    if (SavedRegs.size() > Reg && SavedRegs[Reg])
      for (MCPhysReg Half : TRI.subregs(Reg))
        SavedRegs.reset(Half);
}

MachineBasicBlock::iterator
ZGPUFrameLowering::eliminateCallFramePseudoInstr(MachineFunction &MF, MachineBasicBlock &MBB,
                                                 MachineBasicBlock::iterator I) const {
  MachineBasicBlock::iterator Next = std::next(I);
  getTargetMachine(MF).getRegisterInfo()->eliminateCallFramePseudoInstr(MF, MBB, I);
  return Next;
}

int createFixedSlot(MachineFunction &MF, unsigned Size, int Offset) {
  MachineFrameInfo &Frame = MF.getFrameInfo();
  const int Slot = Frame.CreateFixedObject(Size, Offset, /*IsImmutable=*/true);
  Frame.setObjectAlignment(Slot, commonAlignment(Align(4), Offset));
  return Slot;
}

} // namespace zgpu
