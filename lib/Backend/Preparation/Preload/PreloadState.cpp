//===- PreloadState.cpp - What the steps of the preload share -------------===//

#include "Backend/Preparation/Preload/PreloadState.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUKernelArgInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/ResourceUsage.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Generic/ConstantStore.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Constant loads
//===----------------------------------------------------------------------===//

bool ConstantLoad::isa(const Instruction &I) {
  const unsigned ID = getIntrinsicID(&I);
  return ID == Intrinsic::zgpu_ldc || ID == Intrinsic::zgpu_scalar_ldc;
}

bool ConstantLoad::isScalar() const { return getIntrinsicID(&Call) == Intrinsic::zgpu_scalar_ldc; }

// Needs a static index, which the caller must have checked. A scalar load of four components from
// index 6 reads components 6 to 9: its first row is 6 / 4 = 1, its last (6 + 4 - 1) / 4 = 2.
uint32_t ConstantLoad::getLastStaticRow() const {
  if (!isScalar())
    return getStaticRow();
  auto *Vector = dyn_cast<FixedVectorType>(Call.getType());
  const unsigned Count = Vector ? Vector->getNumElements() : 1;
  return (getStaticIndex()->getZExtValue() + Count - 1) / RowComponents;
}

Value *ConstantLoad::fromBufferStart(Value *Row) const {
  auto *Number = dyn_cast<ConstantInt>(Row);
  // Computed rows, buffers with a slot and ranges without a known start come back unchanged.
  if (!Number || hasSlot() || !getRangeStart())
    return Row;
  // The range starts at a byte, but Row counts components or whole rows. With a start of 64, row 2
  // becomes 2 + 64 / 16 = 6, and component 2 becomes 2 + 64 / 4 = 18.
  const unsigned UnitBytes = isScalar() ? 4 : 4 * RowComponents;
  return ConstantInt::get(Row->getType(),
                          Number->getZExtValue() + getRangeStart()->getZExtValue() / UnitBytes);
}

/// Unrolled loops leave numbers where the shader computed a row.
static void settleRow(CallInst &Load) {
  auto *Flags = dyn_cast<ConstantInt>(Load.getArgOperand(0));
  if (!Flags || !(Flags->getZExtValue() & RowsCountFromRange) ||
      !isa<ConstantInt>(Load.getArgOperand(3)))
    return;
  // The index is moved first, then the flag is cleared. With the flag left on, another run over
  // this load would add the start of the range a second time.
  Load.setArgOperand(3, ConstantLoad(Load).fromBufferStart(Load.getArgOperand(3)));
  Load.setArgOperand(
      0, ConstantInt::get(Flags->getType(), Flags->getZExtValue() & ~uint64_t(RowsCountFromRange)));
}

/// The argument with the slot of a block or a texture; 0 when the call reads neither. A sample has
/// it in a vector with the slot of the sampler.
static unsigned findSlotArgument(unsigned IntrinsicID) {
  // 0 can stand for "none" because argument 0 of these calls holds the flags or, in any case,
  // never the slot.
  switch (IntrinsicID) {
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_scalar_ldc:
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
    return 2;
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_texture_getlod:
    return 3;
  default:
    return 0;
  }
}

/// Does the call name a slot, and not the place of a descriptor?
static bool namesSlot(const CallInst &Access, bool IsVulkan) {
  if (ConstantLoad::isa(Access)) {
    // In a constant load the heap tells: -1 means a slot. A heap that isn't a number doesn't count
    // as one, so the load is left alone.
    const auto *Heap = dyn_cast<ConstantInt>(Access.getArgOperand(1));
    return Heap && Heap->isMinusOne();
  }
  constexpr uint64_t HasDescriptorSet = 1;
  const auto *Flags = dyn_cast<ConstantInt>(Access.getArgOperand(0));
  // Vulkan's marks count descriptors of a set, not slots.
  return Flags && !(Flags->getZExtValue() & HasDescriptorSet) && !IsVulkan;
}

/// A block or a texture that its array doesn't have can only be named where the shader never gets
/// to, as in `if (i == 7) c = twoBlocks[i].c`. The driver would copy the block all the same: the
/// first one is named instead.
static void settleSlot(CallInst &Access, bool IsVulkan) {
  // Changes a call just when it names a number as slot and its metadata describes exactly one
  // array, as otherwise the bounds to compare with are unknown.
  const unsigned Argument = findSlotArgument(getIntrinsicID(&Access));
  if (!Argument || !namesSlot(Access, IsVulkan))
    return;
  const SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(Access);
  if (Usage.size() != 1)
    return;
  // The slot comes in three forms: a plain number, the first operand of a call that pairs it with
  // the sampler's slot, or element 0 of a constant vector.
  const Value *Slots = Access.getArgOperand(Argument), *Slot = Slots;
  if (getIntrinsicID(Slots) == Intrinsic::zgpu_icreate_map2)
    Slot = cast<CallInst>(Slots)->getArgOperand(0);
  else if (Slots->getType()->isVectorTy() && isa<Constant>(Slots))
    Slot = cast<Constant>(Slots)->getAggregateElement(0u);
  const ResourceUsage &Array = Usage.front();
  auto *Known = dyn_cast_or_null<ConstantInt>(Slot);
  // The subtraction is unsigned, so one comparison checks both ends. For an array of two from slot
  // 3 on, slots 3 and 4 stay, while slot 2 wraps to 0xFFFFFFFF and is replaced. A count of 0 is
  // taken as 1.
  if (!Known || uint32_t(Known->getZExtValue()) - Array.descriptorSetOffset <
                    std::max(Array.descriptorCount, 1u))
    return;
  // A vector gets both first slots, since texture and sampler sit in the same argument; a scalar
  // takes just the first number.
  const uint32_t First[] = {Array.descriptorSetOffset, Array.samplerSetOffset};
  Access.setArgOperand(Argument, Slots->getType()->isVectorTy()
                                     ? ConstantDataVector::get(Access.getContext(), First)
                                     : ConstantInt::get(Slots->getType(), First[0]));
}

//===----------------------------------------------------------------------===//
// The module
//===----------------------------------------------------------------------===//

PreloadState::PreloadState(Module &M, const ZGPUTargetMachine &TM)
    : M(M), TM(TM), Options(TM.getCompileOptions()), Cursor(TM.Constants.getConstSlotCursor()),
      Stage(getShaderLangFirstElement(&M)), Language(getShaderKind(&M)),
      IsKernelModule(isKernelModule(&M)), IsComputeKind(isForeignModule(&M)),
      IsGraphicsKind(isOwnGraphicsModule(&M)), Unit(getChipValue(ChipValue::ZV_CONST_GRANULE)),
      SharesDrawConstants(M.getNamedMetadata(ModuleName::CbScs)),
      HasSharedConstants(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHARED_CONSTANTS) &&
                         M.getNamedMetadata(ModuleName::EnableSharedConstant)),
      MarksUniformLoads(Options.EnableUGPR && Options.EnableUGPRPromote),
      IsPromotionOff(!Options.EnableCBCaching),
      AllowsPreamble(Options.EnablePreamble && !SharesDrawConstants),
      Int32(Type::getInt32Ty(M.getContext())) {
  const bool IsBS = M.getNamedMetadata(ModuleName::Binning);
  assert((IsBS || !SharesDrawConstants) && "Found SCS in non BS!");
  // The order matters: reserveDrawConstants measures from where this call leaves the cursor.
  reserveConstants();
  if (SharesDrawConstants)
    reserveDrawConstants();

  // Must come before the symbols are collected, which depends on the final value of
  // AllowsPreamble.
  const NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (IsGraphicsKind && Options.DisablePreambleForMRT && Stage == ShaderType::Fragment && Outputs &&
      Outputs->getNumOperands() >= 2)
    AllowsPreamble = false;
  // Without a preamble the set stays empty. Symbols that name no variable are passed over.
  if (const NamedMDNode *Constants = M.getNamedMetadata(ModuleName::SymbolsConst);
      Constants && AllowsPreamble)
    for (const MDNode *Node : Constants->operands()) {
      ZGPUSymbolInfo Symbol;
      ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
      if (Symbol.Var)
        ConstantSymbols.insert(Symbol.Var);
    }
}

/// Components of uniform registers that the module's own variables take. There may be more of them
/// than registers: few are alive at once.
static unsigned countUniformRegisters(const Module &M) {
  // A variable counts once, however many instructions use it, and with the width of the first
  // access met.
  SmallPtrSet<const GlobalVariable *, 8> Seen;
  unsigned Count = 0;
  // A load or store of the whole variable counts all its elements, so <4 x i32> adds 4; access to
  // a component adds 1.
  auto Add = [&](const Value *Pointer, bool IsWhole) {
    auto *G = dyn_cast<GlobalVariable>(Pointer->stripPointerCasts());
    if (!G || G->getAddressSpace() != AddressSpace::UGPR || !Seen.insert(G).second)
      return;
    auto *Vector = dyn_cast<FixedVectorType>(G->getValueType());
    Count += IsWhole && Vector ? Vector->getNumElements() : 1;
  };
  // Spares the walk over all instructions when the module has no variable in uniform registers.
  if (none_of(M.globals(),
              [](const GlobalVariable &G) { return G.getAddressSpace() == AddressSpace::UGPR; }))
    return 0;
  for (const Function &F : M)
    for (const Instruction &I : instructions(F))
      if (const Value *Pointer = getLoadStorePointerOperand(&I))
        Add(Pointer, /*IsWhole=*/true);
      else
        switch (getIntrinsicID(&I)) {
        case Intrinsic::zgpu_fload_component:
        case Intrinsic::zgpu_iload_component:
        case Intrinsic::zgpu_fwrite_temp_regs:
        case Intrinsic::zgpu_iwrite_temp_regs:
          // The pointer is found by its type, so its position among the arguments doesn't matter.
          for (const Value *Argument : cast<CallInst>(I).args())
            if (Argument->getType()->isPointerTy())
              Add(Argument, /*IsWhole=*/false);
        }
  return Count;
}

// Moves the cursor past what is already spoken for and sets the module's budgets. Preloads and
// preamble constants that take components from the cursor later land behind it.
void PreloadState::reserveConstants() {
  if (IsKernelModule && !M.empty()) {
    unsigned First, Base, End;
    // Just an estimate is asked for here, and a negative result counts as no components.
    ConstComponents = std::max(
        planKernelArgConstants(TM, M, First, Base, End, nullptr, /*EstimateOnly=*/true), 0);
    // Rounded up so that what follows starts on a new piece: with a unit of 16, arguments that end
    // at 18 take 32 components.
    Cursor.allocate(alignTo(End, Unit), 1, 1);
  }
  // Modules of other kinds keep a limit and a load budget of 0.
  if (!preloadsBuffers())
    return;

  // Graphics shaders need the option for this. Compute modules also get it from a module flag,
  // unless another flag turns it off.
  CachesIndexedBuffers =
      Options.EnableDynamicCBCaching || (!IsGraphicsKind && M.getModuleFlag(ModuleName::IsZngc) &&
                                         !M.getModuleFlag("disable_dyn_cbcache"));
  constexpr unsigned UniformRegisters = 24;
  const unsigned Taken = countUniformRegisters(M);
  // Registers are handed out in fours: with 10 taken, (24 - 10) / 4 = 3 loads fit. The comparison
  // keeps the unsigned difference from wrapping when more than 24 are taken.
  UniformLoadBudget = Taken < UniformRegisters ? (UniformRegisters - Taken) / 4 : 0;

  ConstComponents = getConstantPromotionLimit(M) * RowComponents;
  // For example, 63 rows are 252 components, rounded down to 240; as that is above 128, another 16
  // go and 224 remain. ConstComponents itself keeps the 252.
  ConstLimit = alignDown(ConstComponents, 16);
  if (ConstLimit > 128)
    ConstLimit -= 16; // for literals

  const bool IncludeReserved = Stage != ShaderType::RayTracing &&
                               (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHARED_CONSTANTS) ||
                                IsComputeKind || hasComputeRegisters(&M));
  Cursor.allocate(getConstantStoreUsage(M, IncludeReserved), 1, 1);
}

/// Goes behind all that the drawing shader has in its constant registers.
void PreloadState::reserveDrawConstants() {
  constexpr uint32_t SizeMask = 0x0FFFFFFF, SlotMask = 0xFFFFF;
  const NamedMDNode *SCSNode = M.getNamedMetadata(ModuleName::CbScs);
  assert(SCSNode != nullptr && "isSCS set with no SCS Node");
  // Starting from the cursor means that End can't fall behind it, so the difference allocated at
  // the end is never negative.
  uint64_t End = Cursor.next;
  // The last operand isn't read as a range. Writing I + 1 on the left also keeps an empty node
  // from wrapping the unsigned count.
  for (unsigned I = 0; I + 1 < SCSNode->getNumOperands(); ++I) {
    const MDNode *Range = SCSNode->getOperand(I);
    const std::optional<uint32_t> First = getIntOperand(Range, 0), Rows = getIntOperand(Range, 3);
    assert(First && Rows && "a range of constants has a place and a size");
    // The start counts components and the size counts rows: a range from 32 with 3 rows ends at 32
    // + 3 * 4 = 44.
    if (*First < SharedConstBeginReg) // those have registers of their own
      End = std::max<uint64_t>(End, *First + uint64_t(*Rows & SizeMask) * RowComponents);
  }
  // Operand 0 isn't read as a literal. The low 20 bits of the others give a component, and End
  // must lie one past it.
  if (const NamedMDNode *Literals = M.getNamedMetadata(ModuleName::ConstantDcbData))
    for (unsigned I = 1; I < Literals->getNumOperands(); ++I) {
      const std::optional<uint32_t> Place = getIntOperand(Literals->getOperand(I), 0);
      assert(Place && "a literal has a place");
      End = std::max<uint64_t>(End, (*Place & SlotMask) + 1);
    }
  Cursor.allocate(End - Cursor.next, 1, 1);
}

// The legacy option covers buffers of both kinds. The bindless one works just for bindless
// buffers, and just in a module that carries the matching metadata.
bool PreloadState::loadsInPreamble(bool IsBindless) const {
  return Options.EnableLegacyCBPreloadViaPreamble ||
         (IsBindless && Options.EnableBindlessCBPreloadViaPreamble &&
          M.getNamedMetadata(ModuleName::BindlessCb));
}

//===----------------------------------------------------------------------===//
// Functions
//===----------------------------------------------------------------------===//

struct PreloadState::LoopAnalyses {
  // Each analysis is built from references to those before it, so the members must stay declared
  // in this order: C++ constructs them in the order of declaration, whatever the initializer list
  // says.
  explicit LoopAnalyses(Function &F)
      : Library(NoLibrary, &F), Assumptions(F), Dominators(F), Loops(Dominators),
        Evolution(F, Library, Assumptions, Dominators, Loops) {}

  TargetLibraryInfoImpl NoLibrary;
  TargetLibraryInfo Library;
  AssumptionCache Assumptions;
  DominatorTree Dominators;
  LoopInfo Loops;
  ScalarEvolution Evolution;
};

const LoopInfo &PreloadState::getLoops() {
  // Analyses that were set from outside are kept. Own ones are built at the first call and reused
  // until beginFunction, so they describe the function as it was then.
  if (!Loops) {
    // A shared_ptr remembers how to delete its object, which lets the header hold one while
    // LoopAnalyses is just declared there.
    OwnAnalyses = std::make_shared<LoopAnalyses>(*F);
    Loops = &OwnAnalyses->Loops;
    Evolution = &OwnAnalyses->Evolution;
  }
  return *Loops;
}

/// What nobody reads any more needs no registers, and the driver hears nothing of it.
static void removeUnread(Function &F) {
  // Going backwards removes a reader before what it reads, so a whole chain of unread values in a
  // block goes in one pass. The iterator moves on before the instruction is erased.
  for (BasicBlock &Block : reverse(F))
    for (Instruction &I : make_early_inc_range(reverse(Block)))
      if (isInstructionTriviallyDead(&I))
        I.eraseFromParent();
}

// Must run before any step works on the function. It resets what belongs to the function before;
// the module's budgets, the cursor and the value numbers carry on from one function to the next.
void PreloadState::beginFunction(Function &Function) {
  // Comes before the lists are filled, which would otherwise hold pointers to erased calls.
  removeUnread(Function);
  F = &Function;
  Uniformity = nullptr;
  PostDominators = nullptr;
  // Loops and Evolution may point into OwnAnalyses, so they are cleared together with it.
  Loops = nullptr;
  Evolution = nullptr;
  OwnAnalyses = nullptr;
  PreambleInserts.clear();
  NonPromotableLoads.clear();
  ConstantLoads.clear();
  SharedConstantReads.clear();
  ReadOnlyLoads.clear();
  for (Instruction &I : instructions(Function)) {
    // Slots and rows are settled before a call enters its list, so later steps see the final
    // numbers. Both change arguments in place, which leaves the walk over the instructions valid.
    if (auto *Call = dyn_cast<CallInst>(&I))
      settleSlot(*Call, Options.IsVulkan);
    switch (getIntrinsicID(&I)) {
    case Intrinsic::zgpu_ldc:
    case Intrinsic::zgpu_scalar_ldc:
      settleRow(cast<CallInst>(I));
      ConstantLoads.push_back(cast<CallInst>(&I));
      break;
    case Intrinsic::zgpu_fget_sc_reg:
    case Intrinsic::zgpu_iget_sc_reg:
      SharedConstantReads.push_back(cast<CallInst>(&I));
      break;
    case Intrinsic::zgpu_load_readonly_memory:
      ReadOnlyLoads.push_back(cast<CallInst>(&I));
    }
  }
  HadSharedConstantReads = !SharedConstantReads.empty();
}

// The name carries the message, as the node is the same for each mark. Marking an instruction
// again under the same name changes nothing.
void PreloadState::mark(Instruction &I, StringRef Name) const {
  I.setMetadata(Name, MDNode::get(M.getContext(), ConstantAsMetadata::get(getInt(0))));
}

} // namespace zgpu
