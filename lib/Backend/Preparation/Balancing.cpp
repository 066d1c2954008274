//===- Balancing.cpp - Two units share the fetches ------------------------===//
//
// Some elements of buffers can be fetched by the texture unit or by the load unit. Whoever made the
// call has marked it as a candidate; here the unit with less to do gets it:
//
//   %a = isample(...), !zgpu.balance.candidate    =>    %a = load.uav(...)
//
//   1. A function falls into scopes: blocks that run together.
//   2. The scope's work is added up for the load unit, the texture unit and the ALUs.
//   3. Candidates of a scope that access the same resource are a group. It moves when the work of
//      the three is more even afterwards, or when somebody has asked for it.
//
// The preamble runs once for all waves, so it counts for nothing.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/UniformityAnalysis.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/FetchUnits.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include <cmath>
#include <map>

using namespace llvm;

//===----------------------------------------------------------------------===//
// Options
//===----------------------------------------------------------------------===//

static cl::opt<bool> DisableIB("disableIB", cl::init(false),
                               cl::desc("Disable Intrinsic Balancing."));
// With the default a group never fills up, so it can take in all the fetches of one resource in a
// scope. Both 0 and 1 close a group after its first member, because the size is compared after the
// call has been added.
static cl::opt<unsigned> CandidateGroupSize("candidateGroupSize", cl::init(~0u),
                                            cl::desc("Override the candidate group size"));
// The instruction is dumped in every build when this is set; the assertion behind it stops only
// builds that have assertions.
static cl::opt<bool> EnableUnknownAssert("enableUnknownIIAssert", cl::init(false),
                                         cl::desc("Enable Assertions on unknown Intrinsic ID"));
// Makes the overload of getALUCost without parameters return 0. EFU work is still added to the ALU
// sum, so an integer division keeps its EFU part.
static cl::opt<bool> DisableALU("disableIBALU", cl::init(false),
                                cl::desc("Disable balancing involement for alu"));

// Accepted for the sake of callers that still send them.
static cl::opt<bool> DisablePdomBalance("disableIBPdomBalance", cl::init(false),
                                        cl::desc("Disable partial pdom based balancing scope"));
static cl::opt<bool> DisableUniformISAM("disableIBUniformISAM", cl::init(true),
                                        cl::desc("Disable balancing for uniform isam"));

namespace zgpu {

namespace {

/// What one access or one operation costs. The chip says it, unless an option does.
struct UnitCost {
  // An option given on the command line wins even when its value is 0, since get() looks at the
  // number of occurrences and not at the value.
  cl::opt<unsigned> Option;
  ChipValue Value;
  UnitCost(StringRef Name, ChipValue Value, StringRef Help)
      : Option(Name, cl::init(0), cl::desc(Help)), Value(Value) {}
  // The chip is asked at each call and not in the constructor, because these objects are globals
  // and are built before main runs.
  unsigned get() const {
    return Option.getNumOccurrences() ? Option : getTargetFeatures().getValue(Value);
  }
};

UnitCost ALU("IBALUCost", ChipValue::ZV_COST_ALU, "ALU cost in intrinsic balancing");
// EFU work has no field of its own in BalanceCost; it is added to the ALU field.
UnitCost EFU("IBEFUCost", ChipValue::ZV_COST_EFU, "EFU cost in intrinsic balancing");
UnitCost LocalLoad("IBLMLoadCost", ChipValue::ZV_COST_LOCAL_LOAD,
                   "Local memory load cost in intrinsic balancing");
UnitCost LocalStore("IBLMStoreCost", ChipValue::ZV_COST_LOCAL_STORE,
                    "Local memory store cost in intrinsic balancing");
UnitCost ConstantLoad("IBCBLoadCost", ChipValue::ZV_COST_CONST_LOAD,
                      "Constant buffer load cost in intrinsic balancing");
UnitCost ConstantStore("IBCBStoreCost", ChipValue::ZV_COST_CONST_STORE,
                       "Constant buffer store cost in intrinsic balancing");
UnitCost GlobalLoad("IBGlobalMemLoadCost", ChipValue::ZV_COST_GLOBAL_LOAD,
                    "Global memory load cost in intrinsic balancing");
UnitCost GlobalStore("IBGlobalMemStoreCost", ChipValue::ZV_COST_GLOBAL_STORE,
                     "Global memory store cost in intrinsic balancing");
UnitCost Texture("IBTPCost", ChipValue::ZV_COST_TEXTURE,
                 "Texture instruction cost in intrinsic balancing");
// The price of an isample that stands alone in a block outside all loops. getCostByOperands
// applies it to fetches that exist, getConvertedCost to those that a move would create.
UnitCost FarTexture("IBLowLocalityTPCost", ChipValue::ZV_COST_FAR_TEXTURE,
                    "Low-Lowcality texture instruction cost in intrinsic balancing");
UnitCost Atomic("IBAtomicCost", ChipValue::ZV_COST_ATOMIC,
                "Atomic instruction cost in intrinsic balancing");
UnitCost BufferLoad("IBLDIBCnstDescOffsetCost", ChipValue::ZV_COST_BUFFER_LOAD,
                    "LDIB instruction cost if the descriptor offset is constant");
UnitCost Derivative("IBDerivativeCost", ChipValue::ZV_COST_DERIVATIVE,
                    "derivative instruction cost");

/// How a function is cut into scopes.
enum Scheme : unsigned { ByUniformity, WholeFunction, BlockByBlock };
// This has the last word only: collectScopes looks first at Standalone and then at the module's
// metadata.
cl::opt<Scheme> BalancingScheme("IBBalancingScheme", cl::init(ByUniformity),
                                cl::desc("balancing scheme"), cl::values());

/// Work for each of the units.
struct BalanceCost {
  // Floats, because loop weights and the shares of combined instructions are fractions.
  float Memory = 0, Texture = 0, ALU = 0;

  BalanceCost &operator+=(const BalanceCost &O) {
    Memory += O.Memory;
    Texture += O.Texture;
    ALU += O.ALU;
    return *this;
  }
  BalanceCost operator-(const BalanceCost &O) const {
    return {Memory - O.Memory, Texture - O.Texture, ALU - O.ALU};
  }
  /// How far the work is from being equal for all three; not a number when there is none.
  float getImbalance() const {
    // This is 1 / sqrt(3), the length of each component when all three are equal.
    constexpr float Even = 0.57735026f; // of a direction of length 1
    // Dividing by the length leaves only the proportions, so 1, 0, 0 and 100, 0, 0 are equally
    // uneven, at about 0.92, while 2, 2, 2 gives 0. Without any work this is 0 / 0, and the
    // comparison in balance() relies on how that behaves.
    const float Length = std::sqrt(Memory * Memory + Texture * Texture + ALU * ALU);
    const float M = Memory / Length - Even, T = Texture / Length - Even, A = ALU / Length - Even;
    return std::sqrt(M * M + T * T + A * A);
  }
};

/// Why a call is a candidate.
enum CandidateKind : unsigned { TexelBuffer = 1, ReadOnlyBuffer = 2, ScreenPosition = 4 };

// Members move together or not at all. Cost is what they cost on the unit they are on now, loop
// weights included, so that it can be taken off the scope's total.
struct CandidateGroup {
  BalanceCost Cost;
  SmallVector<CallInst *, 4> Members;
  bool IsForced = false;
};

using BalanceScope = SmallVector<BasicBlock *, 16>;

// For each function the analyses are fetched, then the preamble is found, then the scopes are cut,
// and each scope is balanced by itself. The order matters: the preamble is read off the
// post-dominator tree, and the scopes leave out its blocks. NumFetches is the one state that
// carries over from scope to scope.
class IntrinsicBalancing : public FunctionPass {
public:
  static char ID;
  explicit IntrinsicBalancing(bool Standalone = false) : FunctionPass(ID), Standalone(Standalone) {}
  StringRef getPassName() const override { return "Intrinsic Balancing"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override;
  bool runOnFunction(Function &F) override;

private:
  void collectPreamble(Function &F);
  std::vector<BalanceScope> collectScopes(Function &F) const;
  std::vector<BalanceScope> collectScopesByUniformity(Function &F) const;
  bool balance(const BalanceScope &Scope);
  std::vector<CandidateGroup> collectGroups(const BalanceScope &Scope);

  BalanceCost getCost(const Instruction &I);
  BalanceCost getCallCost(const CallInst &Call);
  BalanceCost getCostByOperands(const CallInst &Call);
  BalanceCost getConvertedCost(const CallInst &Call);
  BalanceCost addWeights(BalanceCost Cost, const BasicBlock *Block) const;
  unsigned &getNumFetches(const BasicBlock *Block);

  const bool Standalone; ///< for shaders of one block, which need no analyses
  bool IsForced = false; ///< the module wants all candidates on the other unit
  // Null when Standalone is set. Then the scheme must not be ByUniformity, which reads it without
  // a check.
  const UniformityAnalysis *Uniformity = nullptr;
  const DominatorTree *DT = nullptr;
  const PostDominatorTree *PDT = nullptr;
  // Null when Standalone is set; whoever uses it has to check.
  const LoopInfo *Loops = nullptr;
  SmallPtrSet<const BasicBlock *, 8> Preamble;
  /// Calls of `isample` in the blocks that somebody has asked for.
  DenseMap<const BasicBlock *, unsigned> NumFetches;
};

} // namespace

//===----------------------------------------------------------------------===//
// What the units have to do
//===----------------------------------------------------------------------===//

unsigned &IntrinsicBalancing::getNumFetches(const BasicBlock *Block) {
  // The reference points into a DenseMap and is good only until the next insertion, so use it at
  // once and don't keep it.
  auto [Entry, IsNew] = NumFetches.insert({Block, 0});
  // The block is scanned only the first time. After that, balance() keeps the number right as
  // calls move.
  if (IsNew)
    Entry->second = count_if(
        *Block, [](const Instruction &I) { return getIntrinsicID(&I) == Intrinsic::zgpu_isample; });
  return Entry->second;
}

/// Waits in loops hurt more.
BalanceCost IntrinsicBalancing::addWeights(BalanceCost Cost, const BasicBlock *Block) const {
  // At depth 2 memory work counts 2 times and texture work 1.2 times, so the same fetch weighs
  // more on the load unit the deeper it is. ALU work isn't weighted, and without loop information
  // nothing is.
  const unsigned Depth = Loops ? Loops->getLoopDepth(Block) : 0;
  Cost.Memory *= float(1 + 0.5 * Depth);
  Cost.Texture *= float(1 + 0.1 * Depth);
  return Cost;
}

static unsigned getAccessCost(unsigned Space, bool IsStore) {
  switch (Space) {
  case AddressSpace::Constant:
    return (IsStore ? ConstantStore : ConstantLoad).get();
  case AddressSpace::Local:
    return (IsStore ? LocalStore : LocalLoad).get();
  // Costs nothing on any unit. Address spaces that aren't named here are priced like global
  // memory.
  case AddressSpace::UGPR:
    return 0;
  default:
    return (IsStore ? GlobalStore : GlobalLoad).get();
  }
}

static unsigned getALUCost() { return DisableALU ? 0 : ALU.get(); }

/// Of calls whose operands or marks say what they do.
BalanceCost IntrinsicBalancing::getCostByOperands(const CallInst &Call) {
  auto Memory = [](unsigned Cost) { return BalanceCost{float(Cost), 0, 0}; };
  auto Sample = [](unsigned Cost) { return BalanceCost{0, float(Cost), 0}; };
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_fsample: {
    constexpr unsigned LastMode = 4;
    // The mode has to be a constant from 0 to 4. Modes 0 and 1 pay for a derivative on top of the
    // fetch; 2 to 4 pay for the fetch alone.
    auto *Mode = dyn_cast<ConstantInt>(Call.getArgOperand(4));
    assert(Mode && Mode->getValue().ule(LastMode) && "invalid opcode for fsample");
    return Sample(Texture.get() + (Mode->getValue().ult(2) ? Derivative.get() : 0));
  }
  case Intrinsic::zgpu_fsample16_packed:
    return Sample(Texture.get() + Derivative.get());
  case Intrinsic::zgpu_isample: {
    const BasicBlock *Block = Call.getParent();
    // All calls of isample in the block count here, candidates or not. With a second one in the
    // block, or inside a loop, the usual texture price holds.
    const bool IsAlone = Loops && !Loops->getLoopFor(Block) && getNumFetches(Block) == 1;
    return Sample((IsAlone ? FarTexture : Texture).get());
  }
  case Intrinsic::zgpu_fload_component:
  case Intrinsic::zgpu_iload_component:
  case Intrinsic::zgpu_fstore_component:
  case Intrinsic::zgpu_istore_component:
    if (Call.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad))
      return {};
    // The pointer is operand 0 for loads and stores alike. A call without a result is a store.
    return Memory(getAccessCost(Call.getArgOperand(0)->getType()->getPointerAddressSpace(),
                                Call.getType()->isVoidTy()));
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc:
    // With either mark the load counts for nothing.
    if (Call.getMetadata(ModuleName::PromoteLdc) || Call.getMetadata(ModuleName::PromoteLdcScs))
      return {};
    return Memory(ConstantLoad.get());
  case Intrinsic::zgpu_load_uav:
    return Memory((isa<ConstantInt>(Call.getArgOperand(2)) ? BufferLoad : GlobalLoad).get());
  case Intrinsic::zgpu_load_readonly_memory:
    return Memory(getALUCost());
  default:
    return {};
  }
}

BalanceCost IntrinsicBalancing::getCallCost(const CallInst &Call) {
  // This comes before the test for intrinsics, so an atomic gets its price here and never from the
  // table below.
  if (isAtomicIntrinsicCall(&Call))
    return {float(Atomic.get()), 0, 0};
  // Indirect calls have no called function. They and calls of ordinary functions count for
  // nothing.
  if (!Call.getCalledFunction() || !Call.getCalledFunction()->isIntrinsic())
    return {};
  using Intrinsic::Price;
  // There is no default, so a new price needs a case here; without one it runs into the
  // llvm_unreachable below.
  switch (Intrinsic::getPrice(getIntrinsicID(&Call))) {
  case Price::Unknown:
    if (EnableUnknownAssert) {
      Call.dump();
      assert(false && "balancing knows no price for an intrinsic");
    }
    return {};
  case Price::Free:
    return {};
  case Price::Alu:
    return {0, 0, float(getALUCost())};
  case Price::TwoAlu:
    return {0, 0, float(2 * getALUCost())};
  case Price::FourAlu:
    return {0, 0, float(4 * getALUCost())};
  case Price::Efu:
    return {0, 0, float(EFU.get())};
  case Price::Texture:
    return {0, float(Texture.get()), 0};
  case Price::Derivative:
    return {0, float(Derivative.get()), 0};
  case Price::GlobalLoad:
    return {float(GlobalLoad.get()), 0, 0};
  case Price::GlobalStore:
    return {float(GlobalStore.get()), 0, 0};
  case Price::LocalLoad:
    return {float(LocalLoad.get()), 0, 0};
  case Price::LocalStore:
    return {float(LocalStore.get()), 0, 0};
  case Price::ByOperands:
    return getCostByOperands(Call);
  }
  llvm_unreachable("a price without a unit");
}

/// Of arithmetic.
static unsigned getALUCost(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::URem:
  case Instruction::SRem:
    // With an ALU cost of 1 and an EFU cost of 4, one integer division would count as 14, whereas
    // a floating-point division counts as the EFU's 4 alone.
    return 10 * getALUCost() + EFU.get();
  case Instruction::FDiv:
  case Instruction::FRem:
    return EFU.get();
  case Instruction::Mul:
    return (I.getType()->getScalarSizeInBits() < 17 ? 4 : 1) * getALUCost();
  case Instruction::Switch:
  case Instruction::PHI:
  case Instruction::Select:
  case Instruction::ShuffleVector:
    return getALUCost();
  default:
    // What is neither arithmetic nor a comparison, such as casts, address computations and
    // branches, is free.
    return isa<BinaryOperator>(I) || isa<CmpInst>(I) || isa<UnaryOperator>(I) ? getALUCost() : 0;
  }
}

// Each instruction loads one kind of unit only: calls go by their price, atomics and memory
// accesses to the load unit, the rest to the ALUs. The loop weight comes last, so group costs and
// scope totals are on the same scale.
BalanceCost IntrinsicBalancing::getCost(const Instruction &I) {
  BalanceCost Cost;
  if (auto *Call = dyn_cast<CallInst>(&I)) {
    Cost = getCallCost(*Call);
  } else if (isa<AtomicCmpXchgInst>(I) || isa<AtomicRMWInst>(I)) {
    Cost.Memory = Atomic.get();
  } else if (const Value *Pointer = getLoadStorePointerOperand(&I)) {
    Cost.Memory = getAccessCost(Pointer->getType()->getPointerAddressSpace(), isa<StoreInst>(I));
  } else {
    Cost.ALU = getALUCost(I);
    // Every member of a combined group carries its share: with three operands in the node and an
    // ALU cost of 1, each counts as a third. The test for operands keeps a node without any from
    // causing a division by zero.
    const MDNode *Group = I.getMetadata("combine");
    if (Group && Group->getNumOperands() && (I.isBinaryOp() || isa<CmpInst>(I)))
      Cost.ALU /= Group->getNumOperands(); // they are one instruction
  }
  return addWeights(Cost, I.getParent());
}

/// What the candidate costs on the other unit.
BalanceCost IntrinsicBalancing::getConvertedCost(const CallInst &Call) {
  // Mirrors the pricing of isample in getCostByOperands: a load that moves would stand alone if
  // its block has no isample yet and lies outside all loops. Each call is priced by itself, so two
  // loads of a group that move into such a block both get the FarTexture price, as the counts
  // change only when a group really moves.
  const BasicBlock *Block = Call.getParent();
  BalanceCost Cost;
  if (getIntrinsicID(&Call) != Intrinsic::zgpu_load_uav)
    Cost.Memory = GlobalLoad.get();
  else
    Cost.Texture =
        (getNumFetches(Block) || !Loops || Loops->getLoopFor(Block) ? Texture : FarTexture).get();
  return addWeights(Cost, Block);
}

//===----------------------------------------------------------------------===//
// Which blocks run together
//===----------------------------------------------------------------------===//

/// The preamble's end, and all blocks behind which it always follows.
void IntrinsicBalancing::collectPreamble(Function &F) {
  Preamble.clear();
  // Without this declaration in the module the preamble stays empty and all blocks are balanced.
  const Function *End = F.getParent()->getFunction("llvm.zgpu.preamble.end");
  if (!End)
    return;
  // The users come from the whole module, but the tree knows only the blocks of this function, so
  // calls elsewhere are skipped.
  for (const User *U : End->users()) {
    auto *Call = cast<Instruction>(U);
    const DomTreeNode *Node = Call->getFunction() == &F
                                  ? PDT->getNode(const_cast<BasicBlock *>(Call->getParent()))
                                  : nullptr;
    // The subtree below a node of the post-dominator tree holds the blocks from which every way to
    // the exit leads through that node. For entry -> A -> End -> Body, starting at End gives End,
    // A and entry, and Body stays out.
    if (Node)
      for (const DomTreeNode *Before : depth_first(Node))
        Preamble.insert(Before->getBlock());
  }
}

/// The blocks to which all fibers go together, or of which that isn't known, are one scope. Each
/// other scope is a block with those that run whenever it does.
std::vector<BalanceScope> IntrinsicBalancing::collectScopesByUniformity(Function &F) const {
  // The first scope is the shared one. It may stay empty, in which case balance() finds no groups
  // and leaves.
  std::vector<BalanceScope> Scopes(1);
  SmallVector<BasicBlock *, 16> Region;
  for (BasicBlock &Block : F)
    if (!Preamble.count(&Block))
      (Uniformity->isOutsideRegionSets(&Block) ? Scopes[0] : Region).push_back(&Block);
  // Blocks of the preamble and of the shared scope count as taken from the start. The walk below
  // can pass them but can't add them a second time.
  SmallPtrSet<const BasicBlock *, 16> Taken(Preamble.begin(), Preamble.end());
  Taken.insert(Scopes[0].begin(), Scopes[0].end());
  for (BasicBlock *First : Region) {
    if (!Taken.insert(First).second)
      continue;
    BalanceScope Scope = {First};
    // Goes up from one post-dominator to the next as long as First dominates what it finds; such a
    // block is reached only through First and always follows it. In a diamond, the block that
    // branches and the one that joins share a scope. Each arm stays alone, because it doesn't
    // dominate the join.
    for (const DomTreeNode *Node = PDT->getNode(First); Node && (Node = Node->getIDom());) {
      BasicBlock *Block = Node->getBlock();
      // The root of the post-dominator tree can be a virtual one without a block.
      if (!Block || !DT->dominates(First, Block))
        break;
      // A block that is already taken doesn't end the walk; those behind it may still belong here.
      if (Taken.insert(Block).second)
        Scope.push_back(Block);
    }
    Scopes.push_back(std::move(Scope));
  }
  return Scopes;
}

std::vector<BalanceScope> IntrinsicBalancing::collectScopes(Function &F) const {
  // Standalone must be asked first, as there is no uniformity analysis then. The module's metadata
  // goes before the option.
  const unsigned Scheme = Standalone ? WholeFunction
                          : F.getParent()->getNamedMetadata(ModuleName::HasCoopMatMuladd)
                              ? BlockByBlock
                              : BalancingScheme;
  if (Scheme == ByUniformity)
    return collectScopesByUniformity(F);
  std::vector<BalanceScope> Scopes;
  for (BasicBlock &Block : F) {
    if (Preamble.count(&Block))
      continue;
    // WholeFunction opens a scope once and puts all later blocks into it; BlockByBlock opens one
    // for each block.
    if (Scopes.empty() || Scheme == BlockByBlock)
      Scopes.emplace_back();
    Scopes.back().push_back(&Block);
  }
  return Scopes;
}

//===----------------------------------------------------------------------===//
// What moves
//===----------------------------------------------------------------------===//

BalanceCandidate getBalanceCandidateInfo(const MDNode *Mark) {
  // ZGPURematerializer reads the same mark and compares the kind with its own constant 2 for
  // ReadOnlyBuffer. The numbers of CandidateKind can't change here alone.
  assert(Mark && "a candidate has a mark");
  const std::optional<uint32_t> Kind = getIntOperand(Mark, 0), Flag = getIntOperand(Mark, 1);
  assert(Kind && Flag && "the mark of a candidate is two numbers");
  return {*Kind, *Flag != 0};
}

/// Both units find a resource by its descriptor. Slots are numbered for each unit by itself.
static bool hasDescriptor(const CallInst &Fetch) {
  constexpr uint64_t IsBindless = 1;
  // Attributes that aren't constant count as having no descriptor, so the call stays where it is.
  // Only the lowest bit matters: 5 has it, 4 doesn't.
  auto *Attributes = dyn_cast<ConstantInt>(Fetch.getArgOperand(0));
  return Attributes && Attributes->getZExtValue() & IsBindless;
}

/// The mark of a call that can go to the other unit. Fetches by `ldib.t` have no form there.
static std::optional<BalanceCandidate> getCandidate(const Instruction &I) {
  // The first test is a cheap look at the instruction itself and spares most instructions the
  // search for the mark.
  const MDNode *Mark =
      I.hasMetadataOtherThanDebugLoc() ? I.getMetadata(ModuleName::BalanceCandidate) : nullptr;
  if (!Mark)
    return std::nullopt;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_isam_t:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_load_uav:
    break;
  default:
    return std::nullopt;
  }
  if (!hasDescriptor(cast<CallInst>(I)))
    return std::nullopt;
  const BalanceCandidate Candidate = getBalanceCandidateInfo(Mark);
  // The kinds are compared as whole numbers, not as bits: a mark with 3 is no candidate, although
  // 1 and 2 are.
  switch (Candidate.Kind) {
  case TexelBuffer:
  case ReadOnlyBuffer:
  case ScreenPosition:
    return Candidate;
  default:
    return std::nullopt;
  }
}

/// The intrinsic, and what it says about the resource.
static std::array<const void *, 4> getResource(const CallInst &Call) {
  // The key holds the addresses of IR values and is only compared. Equal constants are the same
  // object and match, but two instructions that compute the same value count as different
  // resources. For zgpu_load_uav operand 3 is left out, so loads that differ only there share a
  // key.
  const bool IsLoad = getIntrinsicID(&Call) == Intrinsic::zgpu_load_uav;
  return {Call.getCalledFunction(), Call.getArgOperand(1), Call.getArgOperand(2),
          IsLoad ? nullptr : Call.getArgOperand(3)};
}

// Groups are numbered in the order in which the scope's blocks and instructions are visited. The
// map, sorted by addresses, serves only for lookups, so the result doesn't depend on where values
// lie in memory.
std::vector<CandidateGroup> IntrinsicBalancing::collectGroups(const BalanceScope &Scope) {
  std::vector<CandidateGroup> Groups;
  // The groups of each resource that still have room.
  std::map<std::array<const void *, 4>, SmallVector<unsigned, 1>> OpenGroups;
  for (BasicBlock *Block : Scope)
    for (Instruction &I : *Block) {
      const std::optional<BalanceCandidate> Candidate = getCandidate(I);
      if (!Candidate)
        continue;
      auto &Call = cast<CallInst>(I);
      const bool IsOwnGroup = Candidate->Flag || IsForced;
      SmallVectorImpl<unsigned> &Open = OpenGroups[getResource(Call)];
      // Groups are known by number and not by pointer, since the vector moves its elements when it
      // grows.
      const unsigned Number = IsOwnGroup || Open.empty() ? Groups.size() : Open.front();
      if (Number == Groups.size()) {
        Groups.emplace_back();
        Open.push_back(Number);
      }
      CandidateGroup &Group = Groups[Number];
      Group.Members.push_back(&Call);
      Group.Cost += getCost(Call);
      Group.IsForced = IsOwnGroup;
      // A full group is no longer offered to later calls. With a limit of 2, five unflagged
      // fetches of one resource become groups of 2, 2 and 1.
      if (Group.Members.size() >= CandidateGroupSize)
        erase_value(Open, Number);
    }
  return Groups;
}

// Greedy: groups are tried once, in order, and each decision builds on the moves before it. A
// group that stays isn't tried again, even if a later move would make it worthwhile.
bool IntrinsicBalancing::balance(const BalanceScope &Scope) {
  std::vector<CandidateGroup> Groups = collectGroups(Scope);
  if (Groups.empty())
    return false;
  // Candidates are part of the total at their present price, which is why a group's cost can be
  // subtracted below.
  BalanceCost Total;
  for (const BasicBlock *Block : Scope)
    for (const Instruction &I : *Block)
      Total += getCost(I);

  bool Changed = false;
  float Imbalance = Total.getImbalance();
  for (CandidateGroup &Group : Groups) {
    // For example, let memory, texture and ALU stand at 4, 12 and 4, and let a group cost 4 on
    // either unit. Moving it off the texture unit gives 8, 8, 4, and the imbalance falls from
    // about 0.51 to 0.27, so it moves. A second such group would give 12, 4, 4, again 0.51, and
    // stays.
    BalanceCost Moved = Total - Group.Cost;
    for (const CallInst *Call : Group.Members)
      Moved += getConvertedCost(*Call);
    const float NewImbalance = Moved.getImbalance();
    // Written as a negated "less than" so that a result that isn't a number keeps the group in
    // place, as a tie does. Only forced groups move regardless.
    if (!Group.IsForced && !(NewImbalance < Imbalance))
      continue;
    // Forced moves are booked too, so the groups after them are judged by the work as it then is.
    Total = Moved;
    Imbalance = NewImbalance;
    for (CallInst *Call : Group.Members) {
      const unsigned ID = getIntrinsicID(Call);
      // Must come before the conversion: if the block hasn't been counted yet, getNumFetches scans
      // it now, while the old call is still there and the new one isn't. A block with two calls of
      // isample goes from 2 to 1 when one of them leaves. zgpu_isam_t isn't part of the count, so
      // its move changes nothing.
      if (ID != Intrinsic::zgpu_isam_t)
        getNumFetches(Call->getParent()) += ID == Intrinsic::zgpu_isample ? -1 : 1;
      Call->replaceAllUsesWith(ID == Intrinsic::zgpu_load_uav ? convertLoadToSample(Call)
                                                              : convertSampleToLoad(Call));
      // The pointer in Members dangles from here on. That does no harm, because a call is in one
      // group only and a block in one scope only.
      Call->eraseFromParent();
    }
    Changed = true;
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

void IntrinsicBalancing::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.addRequired<DominatorTreeWrapperPass>();
  AU.addRequired<PostDominatorTreeWrapperPass>();
  // Has to agree with runOnFunction, which fetches these two analyses only when Standalone isn't
  // set.
  if (!Standalone) {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<UniformityAnalysis>();
  }
  preserveCFG(AU);
}

/// Rays take the units' time in ways that nobody can count.
static bool tracesRays(const Module &M) {
  // A mere declaration of zgpu_ttu is enough, while zgpu_rtu must also be used. The whole module
  // is searched, not just the current function.
  return any_of(M, [](const Function &F) {
    const unsigned ID = getIntrinsicID(F);
    return ID == Intrinsic::zgpu_ttu || (ID == Intrinsic::zgpu_rtu && !F.use_empty());
  });
}

bool IntrinsicBalancing::runOnFunction(Function &F) {
  const Module &M = *F.getParent();
  if (DisableIB || !getTargetFeatureFlag(ChipFlag::ZF_ENABLE_INTRINSIC_BALANCING))
    return false;
  constexpr uint32_t ForceAll = 1;
  IsForced = getNamedInt(M, ModuleName::BalanceMode) == ForceAll;
  // Rays stop only the forced mode; without it, balancing goes on as usual.
  if (IsForced && tracesRays(M))
    return false;

  DT = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  PDT = &getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree();
  // Without loops no cost is weighted, and the FarTexture price is never used.
  Loops = Standalone ? nullptr : &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Uniformity = Standalone ? nullptr : &getAnalysis<UniformityAnalysis>();
  // The pass object serves many functions, and counts from an earlier run mean nothing for this
  // one.
  NumFetches.clear();
  // Needs PDT from above, and collectScopes needs its result.
  collectPreamble(F);
  bool Changed = false;
  for (const BalanceScope &Scope : collectScopes(F))
    Changed |= balance(Scope);
  return Changed;
}

// LLVM tells passes apart by the address of this variable; its value doesn't matter.
char IntrinsicBalancing::ID = 0;
static PassEntry<IntrinsicBalancing> Entry("IntrBalance", "Intrinsic Balancing");

FunctionPass *createIntrinsicBalancing(bool Standalone) {
  return new IntrinsicBalancing(Standalone);
}

} // namespace zgpu
