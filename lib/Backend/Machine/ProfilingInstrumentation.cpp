//===- ProfilingInstrumentation.cpp - Shaders that measure themselves -----===//
//
// A driver can ask how often the blocks of a shader run, and how long they take. The shader then
// adds its numbers to counters in memory, words behind the address in two constant registers:
//
//   a counter for each block
//   the cycles of each region: a block, or a run of instructions whose time varies
//   the cycles of the whole shader
//
// Runs on finished code, before the passes that insert waits.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Machine/ProfilingRegisters.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Bits of ShaderProfileFlags, and the numbers of the counters that an instruction belongs to.
enum ProfileKind : unsigned { BlockCounts = 0, CycleCounts = 1 };

/// Atomics reach so far behind the address.
constexpr unsigned CountersInReach = 1024;

/// The address of a counter can be in the registers behind EndCycle, when nobody needs the start.
constexpr Register EndCycle = ZGPU::UR1_a, StartCycle = ZGPU::UR1_b, NearAddress = ZGPU::UR1_b;

class ProfilingInstrumentation : public MachineFunctionPass {
public:
  static char ID;
  ProfilingInstrumentation() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Profiling Instrumentation Pass"; }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  using Place = MachineBasicBlock::iterator;

  /// What lies between two points of a block.
  struct Region {
    MachineBasicBlock *Block;
    Place First, End;
  };

  bool takeBufferAddress();
  void markBlock(MachineBasicBlock &MBB);
  void measureRegions();
  void countBlocks();
  void measureShader();

  bool has(ProfileKind Kind) const { return Flags >> Kind & 1; }
  MachineInstrBuilder insert(MachineBasicBlock &MBB, Place At, unsigned Opcode) {
    const DebugLoc Line = At == MBB.end() ? MBB.back().getDebugLoc() : At->getDebugLoc();
    return BuildMI(MBB, At, Line, TII->get(Opcode));
  }
  void readCycle(MachineBasicBlock &MBB, Place At, Register To);
  /// Puts an address into NearAddress from which an atomic reaches counter Index.
  void copyAddress(MachineBasicBlock &MBB, Place At, unsigned Index);
  /// Adds to counter Index, or subtracts. Without a register it is one more.
  void count(MachineBasicBlock &MBB, Place At, unsigned Opcode, unsigned Index, Register Value,
             bool MayCopyAddress);

  MachineFunction *MF = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  unsigned Flags = 0;
  bool CopiesAddress = false; ///< some chips can't use a constant address everywhere
  Register Address;
  SmallVector<MachineBasicBlock *, 16> Blocks;
  SmallVector<Region, 16> Regions;
};

} // namespace

bool ProfilingInstrumentation::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  TM = &getTargetMachine(*MF);
  TII = TM->getInstrInfo();
  Flags = TM->getCompileOptions().ShaderProfileFlags;
  const Module &M = *MF->getFunction().getParent();
  CopiesAddress = copiesProfileAddress(*TM, M);
  Blocks.clear();
  Regions.clear();
  if (!Flags)
    return false;
  if (!takeBufferAddress()) {
    // Only the shader itself knows where the counters are.
    assert(countDefinedFunctions(M) > 1 && "PROFILE_BUFFER_BASE_PTR pseudo-instruction is missing");
    return false;
  }
  for (MachineBasicBlock &MBB : *MF)
    if (!MBB.empty() && !isInPreamble(MBB))
      markBlock(MBB);
  TM->Facts.ProfiledBlocks = std::max<unsigned>(TM->Facts.ProfiledBlocks, Blocks.size());
  TM->Facts.ProfiledCycleRegions =
      std::max<unsigned>(TM->Facts.ProfiledCycleRegions, Regions.size() + 1);

  measureRegions();
  countBlocks();
  if (has(CycleCounts))
    measureShader();
  return true;
}

bool ProfilingInstrumentation::takeBufferAddress() {
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      if (MI.getOpcode() != ZGPU::PROFILE_BUFFER_BASE_PTR)
        continue;
      Address = MI.getOperand(0).getReg();
      assert(ZGPURegisterInfo::isConstantRegister(Address) &&
             "Shader profiling only supports constant base registers for the profile buffer base "
             "ptr (not with DisableCBCaching or a small StageAvailableConstLimits)");
      assert(MI.getOperand(1).getReg() == Address + 1 &&
             "The second operand of PROFILE_BUFFER_BASE_PTR must be the next consecutive constant "
             "register");
      MI.eraseFromParent();
      return true;
    }
  return false;
}

//===----------------------------------------------------------------------===//
// What there is to count
//===----------------------------------------------------------------------===//

/// Marks runs of instructions whose time varies; the encoder lists these with their counters.
void ProfilingInstrumentation::markBlock(MachineBasicBlock &MBB) {
  const bool IsFine = has(CycleCounts) && TM->getCompileOptions().FineGrainedCycleCount;
  Place RunStart = MBB.end();
  auto Finish = [&](Place End) {
    if (IsFine)
      Regions.push_back({&MBB, RunStart, End});
    insert(MBB, End, ZGPU::PROFILEREGIONEND).addImm(0);
    RunStart = MBB.end();
  };
  for (Place I = MBB.begin(); I != MBB.end(); ++I) {
    const bool Varies = ZGPUInstrInfo::isTexEFUOrLoadStore(*I);
    if (Varies && RunStart == MBB.end()) {
      MachineInstrBuilder Start = insert(MBB, I, ZGPU::PROFILEREGIONSTART);
      if (has(BlockCounts))
        Start.addImm(BlockCounts).addImm(Blocks.size());
      if (has(CycleCounts))
        Start.addImm(CycleCounts).addImm(Regions.size());
      Start.addImm(0);
      RunStart = I;
    } else if (!Varies && RunStart != MBB.end()) {
      Finish(I);
    }
  }
  if (RunStart != MBB.end())
    Finish(MBB.end());
  if (has(CycleCounts) && !IsFine)
    Regions.push_back({&MBB, MBB.begin(), MBB.getFirstTerminator()});
  if (has(BlockCounts))
    Blocks.push_back(&MBB);
}

//===----------------------------------------------------------------------===//
// Counting
//===----------------------------------------------------------------------===//

void ProfilingInstrumentation::readCycle(MachineBasicBlock &MBB, Place At, Register To) {
  insert(MBB, At, ZGPU::GETCYCLE32)
      .addReg(To, RegState::Define)
      .addImm(Mod::ComponentX | Mod::LongSync | Mod::ShortSync);
}

void ProfilingInstrumentation::copyAddress(MachineBasicBlock &MBB, Place At, unsigned Index) {
  const unsigned Distance = Index / CountersInReach * CountersInReach * sizeof(uint32_t);
  if (!Distance) {
    const uint64_t Pair = Mod::RepeatCount.put(1) | Mod::Source0Increments;
    insert(MBB, At, ZGPU::IMOVrr)
        .addReg(NearAddress, RegState::Define)
        .addReg(Address)
        .addImm(Mod::ComponentX | (TM->is64Bit() ? Pair : 0));
    return;
  }
  const Register Low = NearAddress, High = NearAddress + 1;
  auto Compute = [&](unsigned Opcode, Register To, Register A, Register B) {
    return insert(MBB, At, Opcode).addReg(To, RegState::Define).addReg(A).addReg(B);
  };
  insert(MBB, At, ZGPU::IMOVri)
      .addReg(High, RegState::Define)
      .addImm(Distance)
      .addImm(Mod::ComponentX);
  Compute(ZGPU::IADDrr, Low, Address, High).addImm(Mod::ComponentX);
  if (!TM->is64Bit())
    return;
  // The sum is smaller than what was added when there is a carry.
  Compute(ZGPU::UCMP32rr, High, Low, High).addImm(Comparison::Less).addImm(Mod::ComponentX);
  Compute(ZGPU::IADDrr, High, Address + 1, High).addImm(Mod::ComponentX);
}

void ProfilingInstrumentation::count(MachineBasicBlock &MBB, Place At, unsigned Opcode,
                                     unsigned Index, Register Value, bool MayCopyAddress) {
  constexpr unsigned AtomicMods = 1025;
  Register Base = Address;
  if ((MayCopyAddress && CopiesAddress) || Index >= CountersInReach) {
    copyAddress(MBB, At, Index);
    Base = NearAddress;
  }
  MachineInstrBuilder Atomic = insert(MBB, At, Opcode);
  Atomic.addReg(ZGPU::HW_R63, RegState::Define | RegState::Dead)
      .addReg(Base)
      .addReg(TM->is64Bit() ? Register(Base + 1) : Register(ZGPU::HW_NULL0))
      .addImm(Index % CountersInReach * sizeof(uint32_t));
  if (Value)
    Atomic.addReg(Value);
  Atomic.addImm(1).addImm(AtomicMods);
}

void ProfilingInstrumentation::measureRegions() {
  for (size_t I = 0; I != Regions.size(); ++I) {
    auto [MBB, First, End] = Regions[I];
    readCycle(*MBB, First, StartCycle);
    readCycle(*MBB, End, EndCycle);
    // The clock's way to a uniform register is longer than that of other results.
    insert(*MBB, End, ZGPU::NOP).addImm(0).addImm(Mod::ComponentX);
    insert(*MBB, End, ZGPU::ISUBrr)
        .addReg(EndCycle, RegState::Define)
        .addReg(EndCycle)
        .addReg(StartCycle)
        .addImm(Mod::ComponentX);
    count(*MBB, End, ZGPU::AADDgu32, Blocks.size() + I, EndCycle, true);
  }
}

void ProfilingInstrumentation::countBlocks() {
  for (size_t I = 0; I != Blocks.size(); ++I)
    count(*Blocks[I], Blocks[I]->getFirstTerminator(), ZGPU::AINCgu32, I, Register(), true);
}

/// Subtracts the first cycle from a counter and adds the last one.
void ProfilingInstrumentation::measureShader() {
  const unsigned Index = Blocks.size() + Regions.size();
  auto Start = find_if(
      *MF, [&](const MachineBasicBlock &MBB) { return !MBB.empty() && !isInPreamble(MBB); });
  assert(Start != MF->end() && "a shader has code behind its preamble");
  // The block's own region may begin with the same cycle.
  const bool IsFar = Index >= CountersInReach;
  const bool IsRead = Start->front().getOpcode() == ZGPU::GETCYCLE32 && !CopiesAddress && !IsFar &&
                      !TM->getCompileOptions().FineGrainedCycleCount;
  const Place At = IsRead ? Start->getFirstTerminator() : Start->begin();
  const Register Cycle = IsFar ? EndCycle : StartCycle;
  if (!IsRead)
    readCycle(*Start, At, Cycle);
  count(*Start, At, ZGPU::ASUBgu32, Index, Cycle, false);

  MachineBasicBlock &Last = MF->back();
  const Place End = std::prev(Last.end());
  readCycle(Last, End, EndCycle);
  count(Last, End, ZGPU::AADDgu32, Index, EndCycle, false);
}

char ProfilingInstrumentation::ID = 0;
static PassEntry<ProfilingInstrumentation> Entry("ZGPUProfilingInstrumentation",
                                                 "ZGPU Profiling Instrumentation Pass");

FunctionPass *createProfilingInstrumentation() { return new ProfilingInstrumentation; }

} // namespace zgpu
