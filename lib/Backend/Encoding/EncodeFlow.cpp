//===- EncodeFlow.cpp - Branches, calls and nops --------------------------===//
//
// A target is written as its distance in words. The label map knows where every
// block and function begins before the first word is written.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "ShaderObject/InstructionWord.h"
#include "ShaderObject/ObjectFormat.h"

using namespace llvm;

namespace zgpu {

namespace {

// The operand of a nop counts the repeats behind the first one, so the limit of 6 allows seven
// slots in one word.
constexpr unsigned MaxNops = 6;

// These two opcodes take a second predicate from source 1; encodeFlow fills Predicate2 for them
// alone.
bool readsTwoPredicates(const MachineInstr &MI) {
  return MI.getOpcode() == ZGPU::BRAA || MI.getOpcode() == ZGPU::BRAO;
}

// Tells apart the branches that share ISA opcode 1. A plain BRANCH gets 0, and so does an opcode
// without a kind, so encodeFlow asks only after it has checked the ISA opcode.
unsigned getBranchKind(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::BRAO:
    return 1;
  case ZGPU::BRAA:
    return 2;
  case ZGPU::BRAC:
    return 3;
  case ZGPU::BANY:
    return 4;
  case ZGPU::BALL:
    return 5;
  default:
    return 0;
  }
}

/// The number of a predicate register, 0 for a source that is none.
uint32_t getPredicate(const MachineInstr &MI, unsigned Source) {
  const ZGPUOprndInfo Info = getSource(MI, Source);
  if (!isRegister(Info))
    return 0;
  if (!ZGPURegisterInfo::isPredRegisterClass(Info.trc))
    ENCODE_FATAL_ERROR("BRANCH src0 has to be predicate register ");
  // Only the two low bits of the encoding go into the word: an encoding that ends in binary 01
  // gives predicate 1.
  return Info.HWEncoding & 3;
}

/// Both widths are powers of two; the codes count from the smallest one.
unsigned getClusterWidthCode(const MachineInstr &MI) {
  assert(MI.getOperand(0).isImm() && "GETLAST width is not Imm!");
  const int64_t Width = MI.getOperand(0).getImm();
  // Widths 2, 4 and 8 become the codes 0, 1 and 2 here. The plain GETLAST below turns 8, 16 and 32
  // into 1, 2 and 3, so width 8 has a different code in each form.
  if (MI.getOpcode() == ZGPU::GETLAST_MULTI) {
    assert(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_GETLAST_MULTI) &&
           "The chip has no GETLAST_MULTI");
    assert((Width == 2 || Width == 4 || Width == 8) && "imm == 2 || imm == 4 || imm == 8");
    return Log2_32(Width) - 1;
  }
  assert((Width == 8 || ((Width == 16 || Width == 32) &&
                         getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_WAVELEVEL_BROADCASTACTIVE))) &&
         "The chip has no GETLAST of this width");
  return Log2_32(Width) - 2;
}

} // namespace

//===----------------------------------------------------------------------===//
// Labels
//===----------------------------------------------------------------------===//

void ZGPUMachineEncoder::buildLabelMap(const MachineFunction &MF) {
  // NumLabelledWords runs on from function to function, so labels are positions in the whole code.
  // With 10 words before it, a function with blocks of 3 and 5 words gets blocks at 10 and 13, and
  // the next function starts at 18.
  Labels[MF.getName().str()] = NumLabelledWords;
  for (const MachineBasicBlock &MBB : MF) {
    BlockStarts[&MBB] = NumLabelledWords;
    // This size must agree with the number of words the encoder writes for the instruction. One
    // word of difference shifts every later label against the real code.
    for (const MachineInstr &MI : MBB)
      NumLabelledWords += ZGPUInstrInfo::getNumISAInstrs(MI);
  }
  const Function &F = MF.getFunction();
  // The count already includes this kernel, so one less is its last word: 17 if the code now has
  // 18 words. The name is the same for each kernel, so a later one that yields replaces the entry.
  if (isKernel(F) && TM.Functions.getFunctionAttribute(&F, FuncHasYield))
    Labels["YieldKernelEndAddr"] = NumLabelledWords - 1;
}

// Returns null for an instruction that names no block, such as a jump with another kind of
// operand; getTargetOffset turns that into the distance 0.
static const MachineBasicBlock *getTargetBlock(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::JUMP:
  case ZGPU::JUMP_IMM:
  case ZGPU::SHPS:
    return MI.getOperand(0).isMBB() ? MI.getOperand(0).getMBB() : nullptr;
  case ZGPU::GETONE:
  case ZGPU::GETLAST:
  case ZGPU::GETLAST_MULTI:
  case ZGPU::PREDT:
  case ZGPU::PREDF:
    // The block has no fixed place among the operands of these instructions, so the first one
    // found is taken.
    for (const MachineOperand &Op : MI.explicit_operands())
      if (Op.isMBB())
        return Op.getMBB();
    llvm_unreachable("The target of the instruction is not a block");
  default:
    return FLOWInstrInfo::isBranch(MI) ? FLOWInstrInfo::getBranchTargetMBB(MI) : nullptr;
  }
}

// The distance counts from the word being written, so it is negative for a target further up:
// block 10 seen from word 25 gives -15. A result of 0 also stands for an instruction without a
// target.
int32_t ZGPUMachineEncoder::getTargetOffset(const MachineInstr &MI) const {
  const int32_t Here = getWordIndex();
  if (MI.getOpcode() == ZGPU::CALL) {
    if (!MI.getOperand(0).isGlobal())
      return 0;
    const auto *Callee = dyn_cast<Function>(MI.getOperand(0).getGlobal());
    assert(Callee && "Callee function not found");
    // Callees are found by name, so buildLabelMap must have run for the callee before its caller
    // is encoded. Only _assert may lack a label.
    auto Label = Labels.find(Callee->getName().str());
    if (Label != Labels.end())
      return Label->second - Here;
    assert(Callee->getName() == "_assert" && "can't resolve this function");
    return 0;
  }

  const bool IsPredication = MI.getOpcode() == ZGPU::PREDT || MI.getOpcode() == ZGPU::PREDF;
  if (IsPredication && !TM.getCompileOptions().EnableEnhancedPrediction)
    return 0;
  // The immediate is an absolute word index and becomes a distance here: 40 at word 25 gives 15.
  if (MI.getOpcode() == ZGPU::JUMP_IMM && MI.getOperand(0).isImm())
    return MI.getOperand(0).getImm() - Here;
  const MachineBasicBlock *Target = getTargetBlock(MI);
  if (!Target)
    return 0;
  auto Start = BlockStarts.find(Target);
  assert(Start != BlockStarts.end() && "A branch leaves the code that is encoded");
  return Start->second - Here;
}

//===----------------------------------------------------------------------===//
// The word
//===----------------------------------------------------------------------===//

/// Loops end in the order of their branches, so the new one lies behind the others or around the
/// last of them.
static void addLoop(std::vector<std::pair<uint32_t, uint32_t>> &Loops, uint32_t First,
                    uint32_t Last) {
  // Keeps the list sorted and free of overlaps. With {2,5} and {8,12} in it, a new loop {4,20}
  // first swallows {8,12}, then {2,5}, which moves its start to 2, and {2,20} remains.
  while (!Loops.empty() && Loops.back().second >= First) {
    First = std::min(First, Loops.back().first);
    Loops.pop_back();
  }
  Loops.push_back({First, Last});
}

void ZGPUMachineEncoder::countBranch(const MachineInstr &MI, uint64_t Word) {
  using namespace isa::flow;
  Facts.HasCalls |= MI.getOpcode() == ZGPU::CALL;
  Facts.Kills += MI.getOpcode() == ZGPU::KILLFIBER;
  // Stored plus one, so that 0 can mean that no end has been seen; an END in word 0 gives 1.
  if (MI.getOpcode() == ZGPU::END && !Facts.FirstEnd)
    Facts.FirstEnd = getWordIndex() + 1;
  if (MI.getOpcode() == ZGPU::SHPE && HasEarlyPreamble) {
    Facts.PreambleEnd = getWordIndex();
    ExcludedRegisters.clear();
  }
  // Calls, kills and the first end are counted in the preamble too; branch costs, loops and jump
  // lengths are not.
  if (InPreamble)
    return;

  const int32_t Offset = Target.get(Word);
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  if ((ISAOpcode == 1 || ISAOpcode == 2) && !InSpecialBlock) {
    // A backward branch weighs four times as much as a forward one: with a repeat field of 0 they
    // cost 4 and 1. At word 25 with distance -15 it also adds the loop {10,25}.
    const unsigned Cost = Repeat.get(Word) + 1;
    Facts.BranchCost += Offset < 0 ? 4 * Cost : Cost;
    Facts.HasBackwardBranch |= Offset < 0;
    if (Offset < 0)
      addLoop(Facts.Loops, getWordIndex() + Offset, getWordIndex());
  }
  // Both facts stay untouched without a post-dominator tree. A block that post-dominates the entry
  // lies on every path to the exit, so its jumps count as always executed.
  if (PostDomTree && OpcodeLow.get(Word) && Offset > 0) {
    Facts.LargestForwardJump = std::max(Facts.LargestForwardJump, Offset);
    auto *Block = const_cast<MachineBasicBlock *>(MI.getParent());
    if (PostDomTree->dominates(Block, &Block->getParent()->front()))
      Facts.AlwaysExecutedJumps += Offset;
  }
}

uint64_t ZGPUMachineEncoder::encodeFlow(const MachineInstr &MI) {
  using namespace isa::flow;
  const CompileOptions &Options = TM.getCompileOptions();
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  // The opcode is split into its four low bits and the rest. The later fields are ORed in, so each
  // must still be zero when it is put.
  uint64_t Word = isa::CategoryCode.put(uint64_t(isa::Category::Flow)) | OpcodeLow.put(ISAOpcode) |
                  OpcodeHigh.put(ISAOpcode >> 4) | Target.put(getTargetOffset(MI));

  switch (MI.getOpcode()) {
  case ZGPU::NOP: {
    // As an unsigned number a negative operand becomes huge and fails the check below as well.
    const uint64_t Count = MI.getOperand(0).getImm();
    if (Count > MaxNops)
      ENCODE_FATAL_ERROR("number of nops exceed max of 6!");
    // An operand of 3 adds four nop slots but only the three repeats to the flow instructions.
    Facts.Counts[NopSlots] += Count + 1;
    Facts.Counts[FlowInstructions] += Count;
    Word |= Repeat.put(Count) | Eq.put(bool(Mods & Mod::EndOfHelpers)) |
            Eolm.put(Options.EnableEndOfLocalMem && Mods & Mod::EndOfLocalMemory) |
            Eogm.put(Options.EnableEndOfGlobalMem && Mods & Mod::EndOfGlobalMemory) |
            Eostsc.put(Options.EnableEOSTSC && Mods & Mod::EndOfSharedStores);
    break;
  }
  case ZGPU::GETLAST:
  case ZGPU::GETLAST_MULTI:
    // Multi is needed to read the width code, because the two forms number their widths
    // differently.
    Word |= ClusterWidth.put(getClusterWidthCode(MI)) |
            Multi.put(MI.getOpcode() == ZGPU::GETLAST_MULTI);
    break;
  case ZGPU::BRAC: {
    // The five immediates are all kept in Facts, while the word itself holds only the first.
    std::array<uint32_t, 5> Record;
    for (unsigned I = 0; I != Record.size(); ++I)
      Record[I] = MI.getOperand(I).getImm();
    Facts.ConditionalBranches.push_back(Record);
    Word |= StateBit.put(Record[0]);
    break;
  }
  case ZGPU::BRANCH:
  case ZGPU::BRAO:
  case ZGPU::BRAA:
  case ZGPU::BANY:
  case ZGPU::BALL:
  case ZGPU::KILLFIBER:
    Word |= Predicate.put(getPredicate(MI, 0)) |
            PredicateInverted.put(Mod::source(0).get(Mods) == Negate);
    if (readsTwoPredicates(MI))
      Word |= Predicate2.put(getPredicate(MI, 1)) |
              Predicate2Inverted.put(Mod::source(1).get(Mods) & 1);
    break;
  }
  if (ISAOpcode == 1) {
    Word |= BranchKind.put(getBranchKind(MI));
    if (getTargetFeatureFlag(ChipFlag::ZF_HAS_FIXED_SUBGROUP_SIZE))
      Word |= Tl.put(Mod::BranchMode.get(Mods)) | Fl.put(Mod::BranchMode.get(Mods) >> 1);
  }
  // Must come last, since countBranch reads the distance, the repeat count and the opcode back
  // from the finished word.
  countBranch(MI, Word);
  return Word;
}

} // namespace zgpu
