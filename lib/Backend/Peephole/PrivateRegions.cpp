//===- PrivateRegions.cpp - Samples that share registers between waves ----===//
//
//   formPGPRRegions, where a shader has private registers and its samples stand between markers
//     AVGS 0                       AVGS 0
//     %1:fullrc = FSAMi ...        %1:fvgprrc = FSAMi ...
//     AVGS 1                  =>   AVGS 1
//     ...                          ...
//     %2 = FADDrr %1, ...          UVGS 0
//     ...                          %2 = FADDrr %1, ...
//                                  ...                     (the last reader of a sample)
//                                  UVGS 1
//
// Between the two UVGS the wave has more registers, which others use at other times. So nothing in
// between may wait for long. A block without such a region loses its markers, and a function
// without one its private registers.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/TEXInstrInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Samples between two AVGS, and where the block reads them. Positions count from 1.
struct Region {
  unsigned Begin = 0;
  unsigned FirstReader = ~0u, LastReader = 0;
  SmallVector<MachineInstr *, 32> Samples;
};

class RegionBuilder {
public:
  RegionBuilder(Peephole &P, MachineBasicBlock &MBB) : P(P), MBB(MBB) {}
  /// Returns whether the block has regions now.
  bool run();

private:
  void findReaders();
  void findRegions();
  bool isPossible() const;
  void useVectorRegisters(MachineInstr &Sample);
  void insertSwitch(unsigned Position, unsigned Edge, unsigned Number);

  Peephole &P;
  MachineBasicBlock &MBB;
  SmallVector<MachineInstr *, 64> Instrs;
  DenseMap<const MachineInstr *, std::pair<unsigned, unsigned>> Readers; ///< first, last
  SmallVector<Region, 4> Regions;
  bool IsSplit = false; ///< each pair of AVGS makes a region of its own
};

} // namespace

void RegionBuilder::findReaders() {
  for (unsigned Position = 1; Position <= Instrs.size(); ++Position) {
    const MachineInstr &MI = *Instrs[Position - 1];
    if (!ZGPUInstrInfo::isNotCombineOrExtendRegUse(MI))
      continue;
    for (const MachineOperand &Op : MI.uses()) {
      const MachineInstr *Sample = P.getDefinition(Op);
      if (!Sample || Sample->getParent() != &MBB || !ZGPUInstrInfo::isCoordSample(*Sample))
        continue;
      auto &[First, Last] = Readers.insert({Sample, {Position, Position}}).first->second;
      Last = Position;
    }
  }
}

void RegionBuilder::findRegions() {
  bool IsOpen = false;
  for (unsigned Position = 1; Position <= Instrs.size(); ++Position) {
    MachineInstr &MI = *Instrs[Position - 1];
    if (MI.getOpcode() == ZGPU::AVGS) {
      IsOpen = !MI.getOperand(0).getImm();
      if (IsOpen && (IsSplit || Regions.empty())) {
        Regions.emplace_back();
        Regions.back().Begin = Position;
      }
    } else if (IsOpen && ZGPUInstrInfo::isCoordSample(MI)) {
      Region &R = Regions.back();
      R.Samples.push_back(&MI);
      if (auto It = Readers.find(&MI); It != Readers.end()) {
        R.FirstReader = std::min(R.FirstReader, It->second.first);
        R.LastReader = std::max(R.LastReader, It->second.second);
      }
    }
  }
}

bool RegionBuilder::isPossible() const {
  if (Regions.empty())
    return false;
  for (unsigned I = 0; I != Regions.size(); ++I)
    if (!Regions[I].LastReader ||
        (I + 1 != Regions.size() && Regions[I].LastReader > Regions[I + 1].Begin))
      return false;
  for (unsigned Position = 1; Position <= Instrs.size(); ++Position) {
    const MachineInstr &MI = *Instrs[Position - 1];
    const bool IsMarker = MI.getOpcode() == ZGPU::AVGS || MI.getOpcode() == ZGPU::UVGS ||
                          ZGPUInstrInfo::isAliasInstruction(MI);
    const bool IsReturn = MI.isReturn() && MI.getOpcode() != ZGPU::END; // the shader's end is none
    if (MI.isCall() || IsReturn || (ZGPUInstrInfo::isSyncInstruction(MI) && !IsMarker))
      return false;
    const bool IsInside = Position >= Regions[0].FirstReader && Position <= Regions[0].LastReader;
    if (ZGPUInstrInfo::isMemoryReadInstruction(MI) && (IsSplit || IsInside))
      return false;
    if (!IsSplit && IsInside && TEXInstrInfo::isSampleInst(MI))
      return false;
  }
  return true;
}

void RegionBuilder::useVectorRegisters(MachineInstr &Sample) {
  for (const MachineOperand &Op : Sample.defs()) {
    if (!Op.getReg().isVirtual())
      continue;
    const TargetRegisterClass *RC = P.MRI.getRegClass(Op.getReg());
    if (RC != &ZGPU::FullRCRegClass && RC != &ZGPU::HalfRCRegClass)
      assert(0 && "wrong rc!");
    P.MRI.setRegClass(Op.getReg(), RC == &ZGPU::FullRCRegClass ? &ZGPU::FVGPRRCRegClass
                                                               : &ZGPU::HVGPRRCRegClass);
  }
}

void RegionBuilder::insertSwitch(unsigned Position, unsigned Edge, unsigned Number) {
  const MachineBasicBlock::iterator At(Instrs[Position - 1]);
  P.build(MBB, Edge ? std::next(At) : At, At->getDebugLoc(), ZGPU::UVGS)
      .addImm(Edge)
      .addImm(1)
      .addImm(Number)
      .addImm(0);
}

bool RegionBuilder::run() {
  constexpr unsigned MostSamples = 13; // of one region, when there are several
  for (MachineInstr &MI : MBB)
    Instrs.push_back(&MI);
  if (none_of(Instrs, [](const MachineInstr *MI) { return MI->getOpcode() == ZGPU::AVGS; }))
    return false;
  const unsigned NumSamples =
      count_if(Instrs, [](const MachineInstr *MI) { return ZGPUInstrInfo::isCoordSample(*MI); });
  IsSplit = NumSamples == 26 || NumSamples == 32;
  findReaders();
  findRegions();
  if (!isPossible()) {
    for (MachineInstr *MI : Instrs)
      if (MI->getOpcode() == ZGPU::AVGS)
        P.erase(*MI);
    return false;
  }
  for (unsigned Number = 0; Number != Regions.size(); ++Number) {
    Region &R = Regions[Number];
    if (IsSplit && R.Samples.size() > MostSamples)
      R.Samples.truncate(MostSamples);
    for (MachineInstr *Sample : R.Samples)
      useVectorRegisters(*Sample);
    insertSwitch(R.FirstReader, 0, Number);
    insertSwitch(R.LastReader, 1, Number);
  }
  return true;
}

bool formPGPRRegions(Peephole &P) {
  CompileOptions &Options = P.TM.getCompileOptions();
  Options.EnableBGPR = false;
  for (MachineBasicBlock &MBB : P.MF)
    Options.EnableBGPR |= RegionBuilder(P, MBB).run();
  if (Options.EnableBGPR)
    Options.EnableSingleRegisterPoolSingleBB = Options.EnableSingleRegisterPoolMultipleBB = true;
  return Options.EnableBGPR;
}

} // namespace zgpu
