//===- SampleStapling.cpp - Long runs of samples as one unit --------------===//
//
// On chips that average samples, eight or more of them between two AVGS instructions cost less. The
// ones that read the same coordinate stand next to each other. The option ss tries other ways.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/OnRequest/ZGPUGrouping.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// Collects the long-sync units of a region and joins them into stapled units. stapleSamples
// gathers them in the order of the region and picks a path by the option; the paths sort them by
// coordinate or by texture state and hand each run to createStapledUnit. canStaple is the gate for
// the coordinate path and the filtered texture path. When a gate refuses, no unit is joined, but
// PressureGuard is cleared and HighFootprintAlarm is set on the DAG, so that later scheduling
// knows of it.
enum StapleMode : unsigned {
  ByOption = 0, ///< by coordinate when the caller asks for it
  // One unit for all samples, without asking canStaple.
  AllSamples = 1,
  ByTexture = 2,
  // Clusters like ByTexture, but asks canStaple first and then joins all clusters into a single
  // unit.
  ByTextureFiltered = 4,
  ByCoordinate = 5,
};
static cl::opt<unsigned> Staple("ss", cl::desc("staple sam together"), cl::init(ByOption),
                                cl::Hidden);

/// Returns whether nothing else is to be grouped in the region.
bool ZGPUGrouping::stapleSamples() {
  if (DAG.IsPostRA || !DAG.Mode.Unified ||
      !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIVATE_GPRS) ||
      (Staple == ByOption && !DAG.TM.getCompileOptions().EnableBGPR))
    return false;
  SmallVector<SchedUnit *, 32> Samples;
  for (SchedUnit &Unit : DAG.SUnits)
    if (Unit.isLongSync(true))
      Samples.push_back(&Unit);
  switch (Staple) {
  case ByOption:
    // Without the option, just these two counts are stapled. With ss=5 the count is left to
    // stapleByCoordinate, which takes 9 or more.
    if (Samples.size() != 26 && Samples.size() != 32)
      return false;
    LLVM_FALLTHROUGH;
  case ByCoordinate:
    stapleByCoordinate(Samples);
    break;
  case AllSamples:
    createStapledUnit(Samples);
    break;
  case ByTexture:
  case ByTextureFiltered:
    stapleByTexture(Samples, Staple == ByTextureFiltered);
    break;
  }
  // Also reached when a gate has refused, so the region then gets no other grouping either.
  return true;
}

/// Are these plain samples of a fragment shader whose results stay in the block?
bool ZGPUGrouping::canStaple(ArrayRef<SchedUnit *> Samples, bool CopiesAllowed,
                             unsigned MostRegs) const {
  constexpr unsigned FragmentStage = 1;
  if (getShaderLangFirstElement(DAG.MF.getFunction().getParent()) != FragmentStage ||
      DAG.HasRelAddr || any_of(DAG.SUnits, [](const SchedUnit &Unit) {
        return Unit.getInstr()->getOpcode() == ZGPU::KILLFIBER;
      }))
    return false;
  // Counted in halves: a full register is 2, a half one is 1. A limit of 127 thus admits 63 full
  // registers and one half.
  unsigned HalfRegs = 0;
  for (const SchedUnit *Unit : Samples) {
    const MachineInstr &MI = *Unit->getInstr();
    if (!ZGPUInstrInfo::isCoordSample(MI) || Unit->isScheduleHigh || Unit->TexChainLevel > 0)
      return false;
    for (const MachineOperand &Op : MI.defs()) {
      if (!Op.getReg().isVirtual())
        continue;
      HalfRegs +=
          ZGPURegisterInfo::isFullPrecisionRegisterClass(DAG.MRI.getRegClass(Op.getReg())) ? 2 : 1;
      // A result that is read in another block would stay live beyond the region, so one such use
      // refuses the whole set.
      for (const MachineInstr &User : DAG.MRI.use_nodbg_instructions(Op.getReg()))
        if (User.getParent() != MI.getParent() || (User.isCopy() && !CopiesAllowed))
          return false;
    }
  }
  return HalfRegs <= MostRegs;
}

static unsigned getCoordinateReg(const SchedUnit &Unit) {
  // 0 stands for "no virtual register". That is unambiguous, because virtual registers have their
  // top bit set.
  const MachineOperand *Op = ZGPUInstrInfo::getExplicitUseOperand(*Unit.getInstr(), 0);
  return Op && Op->isReg() && Op->getReg().isVirtual() ? unsigned(Op->getReg()) : 0;
}

void ZGPUGrouping::stapleByCoordinate(ArrayRef<SchedUnit *> Samples) {
  constexpr unsigned MostCoordinates = 11, MostRegs = 127, ChunkSize = 9;
  // A MapVector is walked in the order of insertion, so the groups come out by their first sample
  // and the schedule doesn't depend on hashing.
  MapVector<unsigned, SmallVector<SchedUnit *, 8>> SameCoordinate;
  for (SchedUnit *Unit : Samples) {
    unsigned Reg = getCoordinateReg(*Unit);
    // A sample without a virtual coordinate gets a group of its own, which counts towards
    // MostCoordinates too.
    SameCoordinate[Reg ? Reg : Unit->NodeNum].push_back(Unit); // virtual registers are larger
  }
  if (Samples.size() < ChunkSize || SameCoordinate.size() > MostCoordinates ||
      !canStaple(Samples, /*CopiesAllowed=*/true, MostRegs)) {
    DAG.Mode.PressureGuard = false;
    DAG.HighFootprintAlarm = true;
    return;
  }
  std::vector<SchedUnit *> Order;
  for (const auto &[Reg, Units] : SameCoordinate)
    Order.insert(Order.end(), Units.begin(), Units.end());
  ArrayRef<SchedUnit *> Rest = Order;
  // Cuts by count, not by coordinate: 26 samples give 9, 9 and 8, and 32 give 9, 9 and 14. With
  // just 9, the later pieces are empty. The min is needed because drop_front must not drop more
  // than there is.
  for (unsigned Chunk = 0; Chunk != 2; ++Chunk) {
    createStapledUnit(Rest.take_front(ChunkSize));
    Rest = Rest.drop_front(std::min<size_t>(ChunkSize, Rest.size()));
  }
  createStapledUnit(Rest);
}

/// Do two instructions read the same texture through the same sampler?
static bool hasSameTextureState(const MachineInstr &A, const MachineInstr &B) {
  if (!ZGPUInstrInfo::isTextureInstruction(A) || !ZGPUInstrInfo::isTextureInstruction(B))
    return false;
  auto IsSame = [](const MachineOperand *A, const MachineOperand *B, int64_t Smallest) {
    if (!A || !B)
      return false;
    // Registers match only registers and immediates only immediates. Immediates below Smallest
    // match nothing, so two samples with the sampler immediate 0 are kept apart even when their
    // texture is the same.
    if (A->isReg() && B->isReg())
      return A->getReg() && A->getReg() == B->getReg();
    return A->isImm() && B->isImm() && A->getImm() >= Smallest && A->getImm() == B->getImm();
  };
  return IsSame(ZGPUInstrInfo::getTexIDOperand(A), ZGPUInstrInfo::getTexIDOperand(B), 0) &&
         IsSame(ZGPUInstrInfo::getSamplerIDOperand(A), ZGPUInstrInfo::getSamplerIDOperand(B), 1);
}

void ZGPUGrouping::stapleByTexture(ArrayRef<SchedUnit *> Samples, bool Filtered) {
  constexpr unsigned MostRegs = 119;
  if (Filtered && !canStaple(Samples, /*CopiesAllowed=*/false, MostRegs)) {
    DAG.Mode.PressureGuard = false;
    DAG.HighFootprintAlarm = true;
    return;
  }
  std::vector<std::vector<SchedUnit *>> Clusters;
  for (SchedUnit *Unit : Samples) {
    // Comparing with the first member is enough, since all members have equal operands.
    auto Found = find_if(Clusters, [&](const std::vector<SchedUnit *> &Cluster) {
      return hasSameTextureState(*Cluster.front()->getInstr(), *Unit->getInstr());
    });
    if (Found == Clusters.end())
      Clusters.push_back({Unit});
    else
      Found->push_back(Unit);
  }
  if (!Filtered) {
    for (const std::vector<SchedUnit *> &Cluster : Clusters)
      createStapledUnit(Cluster);
    return;
  }
  std::vector<SchedUnit *> All;
  for (const std::vector<SchedUnit *> &Cluster : Clusters)
    All.insert(All.end(), Cluster.begin(), Cluster.end());
  createStapledUnit(All);
}

} // namespace zgpu
