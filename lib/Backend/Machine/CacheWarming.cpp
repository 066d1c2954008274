//===- CacheWarming.cpp - First accesses that happen before the waves start ===//
//
// The first wave that reads a texture or a constant waits until its descriptor and some of its data
// are in the caches. So an early preamble, which runs once for each draw, reads them before, and
// throws the results away:
//
//   SHPS ...                              SHPS ...
//   SHPE                                  $hw_r63 = FSAMiA1 $ur0_a, ..., 3, 4
//   ...                              =>   SHPE
//   $r1_a = FSAMiA1 $r0_a, ..., 3, 4      ...
//
// An access counts when its resource is known by numbers, and each resource once.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include <set>

using namespace llvm;

namespace zgpu {

namespace {

class CacheWarming {
public:
  explicit CacheWarming(MachineFunction &MF)
      : MF(MF), TM(getTargetMachine(MF)), TII(*TM.getInstrInfo()) {}
  bool run();

private:
  using Key = std::array<int64_t, 6>;

  void collect(const MachineInstr &MI);
  bool collectSample(const MachineInstr &MI);
  void addConstants(const MachineInstr &Load);
  void addImage(const MachineInstr &MI);
  bool isNew(Key K) { return Known.insert(K).second; }
  MachineInstrBuilder build(unsigned Opcode, const MachineInstr &Like, unsigned NumResults);

  MachineFunction &MF;
  ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  std::set<Key> Known;
  SmallVector<MachineInstr *, 8> Accesses;
};

enum KeyKind : int64_t { SampleKey, ConstantKey, ImageKey };

} // namespace

static const MachineOperand &fromEnd(const MachineInstr &MI, unsigned Places) {
  return MI.getOperand(MI.getNumExplicitOperands() - LDSTInstrInfo::isPredicated(MI) - Places);
}

/// An access whose results go nowhere.
MachineInstrBuilder CacheWarming::build(unsigned Opcode, const MachineInstr &Like,
                                        unsigned NumResults) {
  auto New = BuildMI(MF, Like.getDebugLoc(), TII.get(Opcode), ZGPU::HW_R63);
  for (unsigned I = 1; I != NumResults; ++I)
    New.addReg(ZGPU::HW_NULL0, RegState::Define | RegState::Dead);
  Accesses.push_back(New);
  return New;
}

/// Returns whether MI is a sample, also one that isn't repeated.
bool CacheWarming::collectSample(const MachineInstr &MI) {
  constexpr uint64_t OtherLayouts = 1 << 5 | 1 << 6;
  constexpr unsigned OneBase = 6, TwoBases = 7, NumSources = 9;
  const bool IsInitial = MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL;
  if (!IsInitial && !TEXInstrInfo::isSAM(MI) && !TEXInstrInfo::isSAML(MI))
    return false;
  const MachineOperand *Texture = ZGPUInstrInfo::getTexIDOperand(MI),
                       *Sampler = ZGPUInstrInfo::getSamplerIDOperand(MI);
  if (!Texture->isImm() || !Sampler->isImm() || MI.readsRegister(ZGPU::HW_A1) ||
      (!isGraphicsModule(MF.getFunction().getParent()) &&
       TEXInstrInfo::getSamplerAttrs(MI) & OtherLayouts))
    return true;
  int64_t TextureBase, SamplerBase, Mode;
  if (IsInitial) {
    constexpr unsigned Bindless = 11, FirstBase = 12;
    TextureBase = MI.getOperand(FirstBase).getImm();
    SamplerBase = MI.getOperand(FirstBase + 1).getImm();
    Mode = MI.getOperand(Bindless).getImm() ? OneBase : 0;
    if (TextureBase != SamplerBase)
      return true;
  } else {
    TextureBase = TEXInstrInfo::getTexBaseIDOperand(MI).getImm();
    SamplerBase = TEXInstrInfo::getSamBaseIDOperand(MI).getImm();
    Mode = TEXInstrInfo::getTexTypeField(MI);
  }
  const Workarounds &Faults = getTargetFeatures().getWorkarounds();
  const bool HasBase = Mode == OneBase || Mode == TwoBases;
  if (Faults.has(HasBase ? Workaround::NoWarmupOfMode6 : Workaround::NoWarmupOfPlainSamples) ||
      (!HasBase && Faults.has(Workaround::LoonplusErrata21DisableSAMWarmup)) ||
      !isNew({SampleKey, Texture->getImm(), Sampler->getImm(), TextureBase, SamplerBase, Mode}))
    return true;

  auto New = build(ZGPU::FSAMiA1, MI, 4);
  for (unsigned I = 0; I != NumSources; ++I)
    New.addReg(ZGPU::UR0_a, RegState::Undef);
  New.addImm(Texture->getImm())
      .addImm(Sampler->getImm())
      .addImm(0)
      .addImm(TextureBase)
      .addImm(SamplerBase)
      .addImm(Mode)
      .addImm(-1)
      .addImm(Mod::AllComponents);
  return true;
}

/// The last five operands of all loads of constants are the same.
void CacheWarming::addConstants(const MachineInstr &Load) {
  constexpr unsigned NumShared = 5;
  if (!fromEnd(Load, NumShared).isImm() || !isNew({ConstantKey, fromEnd(Load, NumShared).getImm(),
                                                   LDSTInstrInfo::getResIDOperand(Load).getImm()}))
    return;
  auto New = build(ZGPU::LDCAUii, Load, 4).addImm(0).addImm(0);
  for (unsigned Places = NumShared; Places > 1; --Places)
    New.add(fromEnd(Load, Places));
  New.addImm(Mod::ComponentX);
}

/// Asking for the size brings in the descriptor.
void CacheWarming::addImage(const MachineInstr &MI) {
  const bool IsQuery = MI.getOpcode() == ZGPU::RESINFOi;
  const MachineOperand &Descriptor = fromEnd(MI, 6);
  const int64_t Base = LDSTInstrInfo::getResIDOperand(MI).getImm(),
                Type = LDSTInstrInfo::getResTypeOperand(MI).getImm();
  if (!Descriptor.isImm() || !isNew({ImageKey, Descriptor.getImm(), Base}))
    return;
  build(ZGPU::RESINFOi, MI, 3)
      .addImm(Descriptor.getImm())
      .addImm(IsQuery ? fromEnd(MI, 5).getImm() : 0)
      .addImm(1)
      .addImm(Base)
      .addImm(Type)
      .addImm(0);
}

void CacheWarming::collect(const MachineInstr &MI) {
  constexpr int64_t Heap = 4;
  if (collectSample(MI) || !LDSTInstrInfo::isLoadStore(MI))
    return;
  if (LDSTInstrInfo::hasResTypeFour(MI, /*AllowZero=*/!getTargetFeatures().getWorkarounds().has(
                                        Workaround::NoWarmupOfPlainSamples)))
    addImage(MI);
  else if (LDSTInstrInfo::isLDC(MI) && LDSTInstrInfo::getResTypeOperand(MI).getImm() == Heap)
    addConstants(MI);
}

/// Has the hardware nothing to do but what it does before the waves start?
static bool isTrivial(const MachineFunction &MF) {
  return all_of(MF, [](const MachineBasicBlock &MBB) {
    return all_of(MBB, [](const MachineInstr &MI) {
      return MI.getOpcode() == ZGPU::END || ZGPUInstrInfo::isInitialInstruction(MI.getOpcode());
    });
  });
}

bool CacheWarming::run() {
  const unsigned Stage = getShaderLangFirstElement(MF.getFunction().getParent());
  MachineBasicBlock *Preamble = TM.getPreamble(MF);
  if (isTrivial(MF) ||
      (!Preamble && (Stage == ShaderType::Geometry || Stage == ShaderType::TessellationControl ||
                     !(MF.getName() == "main" || isKernel(MF.getFunction())))) ||
      (Stage <= ShaderType::TessellationEvaluation && Stage != 3 && Stage != 5 && Stage != 6 &&
       getTargetFeatures().getWorkarounds().has(Workaround::NoWarmupInVertexStages)))
    return false;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      collect(MI);
  if (Accesses.empty())
    return false;
  if (!Preamble) {
    Preamble = TM.createPreambleBlocks(MF);
    if (!TM.ModuleMaxRCLevel)
      TM.ModuleMaxRCLevel = 2; // the preamble's own branches
  }
  const auto Place = Preamble->begin();
  for (MachineInstr *Access : Accesses)
    Preamble->insert(Place, Access);
  return true;
}

bool warmCaches(MachineFunction &MF) { return CacheWarming(MF).run(); }

} // namespace zgpu
