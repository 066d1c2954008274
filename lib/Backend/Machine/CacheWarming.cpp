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
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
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

  /// Accesses stand at the front of the preamble, or behind what computes their address.
  struct Access {
    MachineInstr *MI, *Address;
    bool IsPreload; ///< of constants that the preamble copies
  };

  void collect(MachineInstr &MI);
  bool collectSample(MachineInstr &MI);
  void setBases(int64_t Bases, const MachineInstr &Like);
  void addConstants(const MachineInstr &Load, MachineInstr *Address = nullptr);
  void addImage(const MachineInstr &MI);
  void dropPreloads();
  bool isNew(Key K) { return Known.insert(K).second; }
  MachineInstrBuilder build(unsigned Opcode, const MachineInstr &Like, unsigned NumResults);

  MachineFunction &MF;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  MachineBasicBlock *Preamble = nullptr;
  bool WarmsSamples = true;
  std::set<Key> Known;
  std::set<std::pair<int64_t, const MachineInstr *>> KnownAddresses;
  SmallVector<Access, 8> Accesses;
  Optional<int64_t> LastBases; ///< in a1
};

enum KeyKind : int64_t { SampleKey, ConstantKey, ImageKey };

} // namespace

/// An access whose results go nowhere.
MachineInstrBuilder CacheWarming::build(unsigned Opcode, const MachineInstr &Like,
                                        unsigned NumResults) {
  auto New = BuildMI(MF, Like.getDebugLoc(), TII.get(Opcode), ZGPU::HW_R63);
  for (unsigned I = 1; I != NumResults; ++I)
    New.addReg(ZGPU::HW_NULL0, RegState::Define | RegState::Dead);
  Accesses.push_back({New, nullptr, false});
  return New;
}

/// What computes a register or a1 for an instruction of the same block; null when another block
/// does.
static MachineInstr *findWriter(MachineInstr &Reader, Register Reg) {
  const TargetRegisterInfo *TRI = Reader.getMF()->getSubtarget().getRegisterInfo();
  for (auto I = Reader.getIterator(), Begin = Reader.getParent()->instr_begin(); I != Begin;)
    if ((--I)->modifiesRegister(Reg, TRI))
      return &*I;
  return nullptr;
}

/// Brings the bases of both descriptors into a1, unless they are there.
void CacheWarming::setBases(int64_t Bases, const MachineInstr &Like) {
  constexpr unsigned Slots = 5; // until a1 can be read
  if (LastBases == Bases)
    return;
  LastBases = Bases;
  Accesses.push_back({BuildMI(MF, Like.getDebugLoc(), TII.get(ZGPU::IMOVA1i), ZGPU::HW_A1)
                          .addImm(Bases)
                          .addImm(Mod::ComponentX),
                      nullptr, false});
  Accesses.push_back(
      {BuildMI(MF, Like.getDebugLoc(), TII.get(ZGPU::NOP)).addImm(Slots).addImm(Mod::ComponentX),
       nullptr, false});
}

/// Returns whether MI is a sample, also one that isn't repeated.
bool CacheWarming::collectSample(MachineInstr &MI) {
  constexpr uint64_t OtherLayouts = 1 << 5 | 1 << 6;
  constexpr unsigned OneBase = 6, TwoBases = 7, NumSources = 9;
  const bool IsInitial = MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL;
  if (!IsInitial && !TEXInstrInfo::isSAM(MI) && !TEXInstrInfo::isSAML(MI))
    return false;
  if (!WarmsSamples)
    return true;
  const MachineOperand *Texture = ZGPUInstrInfo::getTexIDOperand(MI),
                       *Sampler = ZGPUInstrInfo::getSamplerIDOperand(MI);
  const MachineInstr *Bases = nullptr;
  if (!IsInitial && ZGPUInstrInfo::usesA1Register(MI)) {
    Bases = findWriter(MI, ZGPU::HW_A1);
    if (!Bases || Bases->getOpcode() != ZGPU::IMOVA1i)
      return true;
  }
  if (!Texture->isImm() || !Sampler->isImm() ||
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
  if (Bases)
    setBases(Bases->getOperand(1).getImm(), MI);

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

/// The last five operands of all loads of constants are the same. The first of them says where the
/// descriptor is: a number, or a register that Address computes.
void CacheWarming::addConstants(const MachineInstr &Load, MachineInstr *Address) {
  constexpr unsigned NumShared = 5;
  const int64_t Base = LDSTInstrInfo::getResIDOperand(Load).getImm();
  if (Address ? !KnownAddresses.insert({Base, Address}).second
              : !LDSTInstrInfo::fromEnd(Load, NumShared).isImm() ||
                    !isNew({ConstantKey, LDSTInstrInfo::fromEnd(Load, NumShared).getImm(), Base}))
    return;
  auto New = build(Address ? ZGPU::LDCAUir : ZGPU::LDCAUii, Load, 4).addImm(0).addImm(0);
  Accesses.back().Address = Address;
  Accesses.back().IsPreload = LDSTInstrInfo::isLDCK(Load);
  for (unsigned Places = NumShared; Places > 1; --Places)
    New.add(LDSTInstrInfo::fromEnd(Load, Places));
  New.addImm(Mod::ComponentX);
}

/// Asking for the size brings in the descriptor.
void CacheWarming::addImage(const MachineInstr &MI) {
  const bool IsQuery = MI.getOpcode() == ZGPU::RESINFOi;
  const MachineOperand &Descriptor = LDSTInstrInfo::fromEnd(MI, 6);
  const int64_t Base = LDSTInstrInfo::getResIDOperand(MI).getImm(),
                Type = LDSTInstrInfo::getResTypeOperand(MI).getImm();
  if (!Descriptor.isImm() || !isNew({ImageKey, Descriptor.getImm(), Base}))
    return;
  build(ZGPU::RESINFOi, MI, 3)
      .addImm(Descriptor.getImm())
      .addImm(IsQuery ? LDSTInstrInfo::fromEnd(MI, 5).getImm() : 0)
      .addImm(1)
      .addImm(Base)
      .addImm(Type)
      .addImm(0);
}

void CacheWarming::collect(MachineInstr &MI) {
  constexpr int64_t Heap = 4, HeapByRegister = 5;
  if (collectSample(MI) || !LDSTInstrInfo::isLoadStore(MI))
    return;
  if (LDSTInstrInfo::isLDCK(MI) && MI.getParent() == Preamble &&
      LDSTInstrInfo::getResTypeOperand(MI).getImm() == HeapByRegister) {
    const MachineOperand &Slot = LDSTInstrInfo::fromEnd(MI, 5);
    if (MachineInstr *Address = Slot.isReg() ? findWriter(MI, Slot.getReg()) : nullptr;
        Address && getTargetFeatureFlag(ChipFlag::ZF_WARMS_RESOURCES_IN_REGISTERS))
      addConstants(MI, Address);
    return;
  }
  if (LDSTInstrInfo::hasResTypeFour(MI, /*AllowZero=*/!getTargetFeatures().getWorkarounds().has(
                                        Workaround::NoWarmupOfPlainSamples)))
    addImage(MI);
  else if (LDSTInstrInfo::isLDC(MI) && LDSTInstrInfo::getResTypeOperand(MI).getImm() == Heap)
    addConstants(MI);
}

/// Some chips are faster without the constants of the preamble when a shader needs three of them,
/// four textures before it starts, one later, and nothing else.
void CacheWarming::dropPreloads() {
  unsigned Preloads = 0, Initial = 0, Samples = 0;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      Initial += MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL;
  for (const Access &A : Accesses) {
    Preloads += A.IsPreload;
    Samples += TEXInstrInfo::isTexture(*A.MI);
  }
  if (!getTargetFeatureFlag(ChipFlag::ZF_DROPS_CONSTANT_WARMING) || Preloads != 3 || Initial != 4 ||
      Samples != Initial + 1 || Preloads + Samples != Accesses.size())
    return;
  erase_if(Accesses, [&](const Access &A) {
    if (A.IsPreload)
      MF.deleteMachineInstr(A.MI);
    return A.IsPreload;
  });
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
  Preamble = getPreamble(MF);
  if (isTrivial(MF) ||
      (!Preamble && (Stage == ShaderType::Geometry || Stage == ShaderType::TessellationControl ||
                     !(MF.getName() == ModuleName::Main || isKernel(MF.getFunction())))))
    return false;
  WarmsSamples = Stage > ShaderType::TessellationEvaluation || Stage == 3 || Stage == 5 ||
                 Stage == 6 ||
                 !getTargetFeatures().getWorkarounds().has(Workaround::NoWarmupInVertexStages);
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      collect(MI);
  dropPreloads();
  if (Accesses.empty())
    return false;
  if (!Preamble) {
    Preamble = createPreambleBlocks(MF);
    if (!TM.Facts.ModuleMaxRCLevel)
      TM.Facts.ModuleMaxRCLevel = 2; // the preamble's own branches
  }
  const auto Place = Preamble->begin();
  for (const Access &A : Accesses)
    Preamble->insert(A.Address ? std::next(A.Address->getIterator()) : Place, A.MI);
  return true;
}

bool warmCaches(MachineFunction &MF) { return CacheWarming(MF).run(); }

} // namespace zgpu
