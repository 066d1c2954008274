#include "Backend/Machine/MADSplits.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

struct MADSplit {
  unsigned Family, Multiply, Add;
  bool HasHalfProduct, KeepsPrecisionSwap;
};

} // namespace

/// Null for other opcodes. The third source must be a register or an immediate, and so on: only
/// these forms have counterparts.
static const MADSplit *findMADSplit(unsigned Opcode) {
  using namespace ZGPU::Family;
  static constexpr MADSplit Splits[] = {
#define MAD_SPLIT(Family, Multiply, Add, HasHalfProduct, KeepsPrecisionSwap)                       \
  {Family, Multiply, Add, HasHalfProduct, KeepsPrecisionSwap},
#include "Backend/Machine/MADSplits.def"
  };
  constexpr StringLiteral Forms[] = {"ara", "arr", "iri", "irr", "rra", "rri", "rrr"};
  auto It = find_if(Splits, [&](const MADSplit &S) { return S.Family == ZGPU::getFamily(Opcode); });
  return It != std::end(Splits) && is_contained(Forms, ZGPU::getForm(Opcode)) ? It : nullptr;
}

bool canSplitMAD(unsigned Opcode) { return findMADSplit(Opcode); }

void splitMAD(MachineInstr &MAD, const TargetRegisterClass &Full, const TargetRegisterClass &Half) {
  const MADSplit &Split = *findMADSplit(MAD.getOpcode());
  const StringRef Form = ZGPU::getForm(MAD.getOpcode());
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MAD);
  MachineBasicBlock &MBB = *MAD.getParent();
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  const DebugLoc &Loc = MAD.getDebugLoc();
  auto AddSource = [&](MachineInstrBuilder &Builder, unsigned Index) {
    const ZGPUTDOprnd Source = ZGPUInstrInfo::getSrcOprnd(MAD, Index);
    for (unsigned I = Source.First; I != Source.End; ++I)
      Builder.add(MAD.getOperand(I));
  };

  const Register Product =
      MBB.getParent()->getRegInfo().createVirtualRegister(Split.HasHalfProduct ? &Half : &Full);
  auto Multiply =
      BuildMI(MBB, MAD, Loc, TII.get(ZGPU::getOpcode(Split.Multiply, Form.take_front(2))), Product);
  AddSource(Multiply, 0);
  AddSource(Multiply, 1);
  constexpr uint64_t SourceMods = Mod::source(0).mask() | Mod::source(1).mask();
  Multiply.addImm((Mods & SourceMods) | Mod::ComponentX);

  const std::string AddForm = ("r" + Form.take_back(1)).str();
  auto Add = BuildMI(MBB, MAD, Loc, TII.get(ZGPU::getOpcode(Split.Add, AddForm)),
                     MAD.getOperand(0).getReg())
                 .addReg(Product);
  AddSource(Add, 2);
  const uint64_t Kept = Mod::ShiftRight | Mod::Saturate |
                        (Split.KeepsPrecisionSwap ? uint64_t(Mod::SwapPrecision) : 0);
  Add.addImm(Mod::source(1).with(Mods & Kept, Mod::source(2).get(Mods)) | Mod::ComponentX);
  MAD.eraseFromParent();
}

} // namespace zgpu
