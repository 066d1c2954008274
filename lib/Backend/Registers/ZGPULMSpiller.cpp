//===- ZGPULMSpiller.cpp - Spilling into local memory: the objects --------===//

#include "Backend/Registers/ZGPULMSpiller.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/MC/MCContext.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> EnableLMSpilling("lm-spilling", cl::init(true),
                                      cl::desc("Enable spilling to LM"));

// Decided once for the function. A spiller can exist and still be disabled; then usesSpillObjects
// says no to every class and values go to the stack frame.
ZGPULMSpiller::ZGPULMSpiller(MachineFunction &MF) : MF(MF) {
  const Module *M = MF.getFunction().getParent();
  unsigned Kind = getShaderKind(M);
  IsEnabled = EnableLMSpilling && getShaderLangFirstElement(M) == ShaderType::Compute &&
              (isOwnGraphicsModule(Kind) || isForeignModule(Kind));
}

// Returns null if there is no spiller yet and Create is false. Spiller is a reference to the field
// in the function info, so assigning to it is what keeps the object for later calls.
ZGPULMSpiller *ZGPULMSpiller::get(MachineFunction &MF, bool Create) {
  ZGPULMSpiller *&Spiller = MF.getInfo<ZGPUMachineFunctionInfo>()->LMSpiller;
  if (!Spiller && Create) {
    static_assert(std::is_trivially_destructible<ZGPULMSpiller>::value, "nobody destroys it");
    // The memory belongs to the context, which frees it without running a destructor.
    Spiller = new (MF.getContext().allocate(sizeof(ZGPULMSpiller))) ZGPULMSpiller(MF);
  }
  return Spiller;
}

void ZGPULMSpiller::remove(MachineFunction &MF) {
  // This just forgets the object. A later get with Create set builds a new one.
  MF.getInfo<ZGPUMachineFunctionInfo>()->LMSpiller = nullptr;
}

bool ZGPULMSpiller::usesSpillObjects(const RegClass *RC) const {
  return IsEnabled && !ZGPURegisterInfo::isUGPRRegisterClass(RC) &&
         !ZGPURegisterInfo::isPredRegisterClass(RC);
}

// The result is either a frame index or the number of a spill object, and nothing in the number
// tells which. Users have to ask usesSpillObjects with the same class again.
int ZGPULMSpiller::createSpillObject(const RegClass *RC) {
  const ZGPURegisterInfo &ZRI = *getTargetMachine(MF).getRegisterInfo();
  if (!usesSpillObjects(RC))
    return MF.getFrameInfo().CreateStackObject(ZRI.getSpillSize(*RC), ZRI.getSpillAlign(*RC),
                                               /*isSpillSlot=*/true);
  assert(ZRI.isGeneralPurposeRegisterClass(RC));
  // Each kind has its own counter. With both at 0, requests for half, full and half return 0, 0
  // and 1.
  return ZRI.isHalfPrecisionRegisterClass(RC) ? NumHalfSpillObjects++ : NumFullSpillObjects++;
}

static DebugLoc getDebugLoc(MachineBasicBlock &MBB, MachineBasicBlock::iterator Before) {
  // The end of a block is no instruction and has no location to read.
  return Before == MBB.end() ? DebugLoc() : Before->getDebugLoc();
}

void ZGPULMSpiller::emitSpillStore(MachineBasicBlock &MBB, MachineBasicBlock::iterator Before,
                                   Register Reg, int Index, const RegClass *RC) const {
  const ZGPUTargetMachine &ZTM = getTargetMachine(MF);
  // In this case Index is a frame index, as createSpillObject made it for such a class.
  if (!IsEnabled || ZGPURegisterInfo::isPredRegisterClass(RC)) {
    ZTM.getInstrInfo()->storeRegToStackSlot(MBB, Before, Reg, /*IsKill=*/true, Index, RC,
                                            ZTM.getRegisterInfo());
    return;
  }
  unsigned Opcode =
      ZTM.getRegisterInfo()->getSpillSize(*RC) == 4 ? ZGPU::SPILLBUFSTORE32 : ZGPU::SPILLBUFSTORE16;
  BuildMI(MBB, Before, getDebugLoc(MBB, Before), ZTM.getInstrInfo()->get(Opcode))
      .addImm(Index)
      .addReg(Reg)
      .addReg(ZGPU::HW_NULL0)
      .addReg(ZGPU::HW_NULL1)
      .addReg(ZGPU::HW_NULL2)
      .addImm(Mod::ComponentX);
}

void ZGPULMSpiller::emitSpillLoad(MachineBasicBlock &MBB, MachineBasicBlock::iterator Before,
                                  Register Reg, int Index, const RegClass *RC) const {
  const ZGPUTargetMachine &ZTM = getTargetMachine(MF);
  if (!IsEnabled || ZGPURegisterInfo::isPredRegisterClass(RC)) {
    ZTM.getInstrInfo()->loadRegFromStackSlot(MBB, Before, Reg, Index, RC, ZTM.getRegisterInfo());
    return;
  }
  // The width comes from the spill size of the class, as in emitSpillStore. Load and store of an
  // object must be given classes of the same size.
  unsigned Opcode =
      ZTM.getRegisterInfo()->getSpillSize(*RC) == 4 ? ZGPU::SPILLBUFLOAD32 : ZGPU::SPILLBUFLOAD16;
  BuildMI(MBB, Before, getDebugLoc(MBB, Before), ZTM.getInstrInfo()->get(Opcode), Reg)
      .addImm(Index)
      .addImm(Mod::ComponentX);
}

// Gives back the objects with the highest numbers. With 5 objects, removing 2 leaves 0 to 2, and
// the next one created is 3 again, so nothing may still use the old 3 and 4.
void ZGPULMSpiller::releaseSpillObjects(const RegClass *RC, unsigned SizeToRemove) {
  const ZGPURegisterInfo &ZRI = *getTargetMachine(MF).getRegisterInfo();
  unsigned &NumSpillObjects =
      ZRI.isHalfPrecisionRegisterClass(RC) ? NumHalfSpillObjects : NumFullSpillObjects;
  // The counter is unsigned, and taking away more than there are would wrap it to a huge count.
  assert(ZRI.isGeneralPurposeRegisterClass(RC) && NumSpillObjects >= SizeToRemove);
  NumSpillObjects -= SizeToRemove;
}

} // namespace zgpu
