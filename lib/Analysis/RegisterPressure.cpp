//===- RegisterPressure.cpp - How many registers does each block need? ----===//

#include "Analysis/RegisterPressure.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

/// Nothing is narrower than half a register.
static uint64_t getBits(const Instruction &Value) {
  // The floor holds for each element: an i1 counts 16 bits, and a <3 x i8> counts 3 * 16 = 48
  // bits, not 24.
  constexpr uint64_t HalfRegister = 16;
  auto *Vector = dyn_cast<FixedVectorType>(Value.getType());
  return std::max<uint64_t>(Value.getType()->getScalarSizeInBits(), HalfRegister) *
         (Vector ? Vector->getNumElements() : 1);
}

namespace {

/// Where values live. Each is followed from its uses up to where it is made.
class Liveness {
public:
  explicit Liveness(Function &F) {
    // Every block gets its entry before the first value is followed, because follow() looks blocks
    // up with find() and holds references that a later insertion could make invalid.
    for (const BasicBlock &Block : F)
      Blocks[&Block];
    for (const Instruction &I : instructions(F))
      follow(I);
  }
  BlockPressure measure(const BasicBlock &Block);

private:
  struct LiveBlock {
    uint64_t InBits = 0, ThroughBits = 0, OutDefBits = 0;
    SmallVector<const Instruction *, 0> LiveOut;
    /// The last value that was found to be live here.
    const Instruction *LastIn = nullptr, *LastOut = nullptr;
  };

  void follow(const Instruction &Value);
  void enter(const Instruction &Value, LiveBlock &Block);

  DenseMap<const BasicBlock *, LiveBlock> Blocks;
  SmallVector<const BasicBlock *, 16> Ends; ///< the value is live behind these
};

} // namespace

void Liveness::enter(const Instruction &Value, LiveBlock &Block) {
  // Values are followed one after the other, so the last one tells whether this one was counted
  // here. A value that both a PHI and another instruction of the block read counts once.
  if (std::exchange(Block.LastIn, &Value) != &Value)
    Block.InBits += getBits(Value);
}

// Walks from the readers against the edges up to Home. For a value made in A and read in C, with A
// -> B -> C, C gets InBits, B gets InBits and ThroughBits, and A gets OutDefBits. A value that
// only its own block reads, and no PHI, changes nothing.
void Liveness::follow(const Instruction &Value) {
  const BasicBlock *const Home = Value.getParent();
  const auto EnterThrough = [&](const BasicBlock *Block) {
    enter(Value, Blocks.find(Block)->second);
    append_range(Ends, predecessors(Block));
  };
  SmallVector<const BasicBlock *, 4> Readers;
  for (const Use &U : Value.uses()) {
    auto *User = cast<Instruction>(U.getUser());
    if (auto *PHI = dyn_cast<PHINode>(User)) {
      Ends.push_back(PHI->getIncomingBlock(U)); // on the other edges it doesn't live
      // In Home itself the value comes round a loop to its own PHI, and doesn't count as coming
      // in.
      if (PHI->getParent() != Home)
        enter(Value, Blocks.find(PHI->getParent())->second);
    } else if (User->getParent() != Home &&
               (Readers.empty() || Readers.back() != User->getParent())) {
      Readers.push_back(User->getParent());
    }
  }
  // Blocks whose predecessors are already in Ends. Readers only leaves out repeats that follow
  // each other in the list of uses, so the same block may still be there twice.
  SmallPtrSet<const BasicBlock *, 8> Done;
  for (const BasicBlock *Reader : Readers)
    if (Done.insert(Reader).second)
      EnterThrough(Reader);
  while (!Ends.empty()) {
    const BasicBlock *Block = Ends.pop_back_val();
    LiveBlock &Live = Blocks.find(Block)->second;
    // The value has reached the end of this block before. Without this test, a loop in the
    // function would keep the walk going for ever.
    if (std::exchange(Live.LastOut, &Value) == &Value)
      continue;
    Live.LiveOut.push_back(&Value);
    if (Block == Home) {
      Live.OutDefBits += getBits(Value);
      continue;
    }
    Live.ThroughBits += getBits(Value);
    if (Done.insert(Block).second)
      EnterThrough(Block);
  }
}

// Goes backwards from what is live at the end: operands become alive, and a result is dropped
// where it is made. The most is taken after both steps, so an i32 `x = add a, b` counts 64 bits in
// front of it, and never 96.
BlockPressure Liveness::measure(const BasicBlock &Block) {
  const LiveBlock &Live = Blocks.find(&Block)->second;
  DenseSet<const Instruction *> Alive;
  uint64_t Bits = 0, MostBits = 0;
  const auto Add = [&](const Value *V) {
    auto *I = dyn_cast<Instruction>(V);
    if (I && Alive.insert(I).second)
      Bits += getBits(*I);
  };
  for (const Instruction *Value : Live.LiveOut)
    Add(Value);
  for (const Instruction &I : reverse(Block)) {
    // PHIs stand at the top, so adding without erasing leaves them all alive together when the
    // walk ends. Their operands live at the ends of the blocks that they come from, not here.
    if (isa<PHINode>(I)) {
      Add(&I); // all of them get their values at once
    } else {
      for (const Use &Operand : I.operands())
        Add(Operand);
      if (Alive.erase(&I))
        Bits -= getBits(I);
    }
    MostBits = std::max(MostBits, Bits);
  }
  constexpr unsigned RegisterBits = 32;
  // Each figure is rounded by itself: 48 bits give 1 register, and 16 bits give 0.
  return {&Block, uint32_t(MostBits / RegisterBits), uint32_t(Live.InBits / RegisterBits),
          uint32_t(Live.ThroughBits / RegisterBits), uint32_t(Live.OutDefBits / RegisterBits)};
}

/// {function, {name, most, in, through, local, out}...}
static MDNode *makeNote(Function &F, ArrayRef<BlockPressure> Blocks) {
  LLVMContext &Context = F.getContext();
  // The function stands first because runOnFunction finds the old note by it.
  SmallVector<Metadata *, 16> Note = {ValueAsMetadata::get(&F)};
  for (const BlockPressure &Block : Blocks) {
    SmallVector<Metadata *, 6> Figures = {MDString::get(Context, Block.Block->getName())};
    for (uint32_t Figure : {Block.MaxPressure, Block.LiveInPressure, Block.LiveThroughPressure,
                            Block.getLocalPressure(), Block.LiveOutDefPressure})
      Figures.push_back(
          ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), Figure)));
    Note.push_back(MDNode::get(Context, Figures));
  }
  return MDNode::get(Context, Note);
}

bool IRRegisterPressureAnalysis::runOnFunction(Function &F) {
  Blocks.clear();
  Liveness Live(F);
  for (const BasicBlock &Block : F)
    Blocks.push_back(Live.measure(Block));

  NamedMDNode *List = F.getParent()->getOrInsertNamedMetadata(ModuleName::IrRegisterPressure);
  // A named node can't drop a single operand, so the list is emptied and filled again without the
  // old note for F. Notes that no longer name a function stay.
  SmallVector<MDNode *, 4> Others;
  for (MDNode *Node : List->operands())
    if (!Node->getNumOperands() ||
        mdconst::dyn_extract_or_null<Function>(Node->getOperand(0)) != &F)
      Others.push_back(Node);
  List->clearOperands();
  for (MDNode *Node : Others)
    List->addOperand(Node);
  List->addOperand(makeNote(F, Blocks));
  return true;
}

void IRRegisterPressureAnalysis::print(raw_ostream &OS, const Module *) const {
  for (const BlockPressure &Block : Blocks) {
    Block.Block->printAsOperand(OS, /*PrintType=*/false);
    OS << ": " << Block.MaxPressure << " registers; " << Block.LiveInPressure << " come in, "
       << Block.LiveThroughPressure << " go through, " << Block.LiveOutDefPressure
       << " are made for later\n";
  }
}

char IRRegisterPressureAnalysis::ID = 0;
static PassEntry<IRRegisterPressureAnalysis> Entry("IRRegisterPressureAnalysis",
                                                   "IR Register Pressure Analysis",
                                                   /*CFGOnly=*/false, /*IsAnalysis=*/true);

} // namespace zgpu
