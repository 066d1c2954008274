//===- MemoryAccessPatternAnalysis.cpp - Do accesses make use of the cache? ===//

#include "Analysis/AccessPatterns/MemoryAccessPatternAnalysis.h"
#include "Analysis/AccessPatterns/Coordinates.h"
#include "Analysis/AccessPatterns/LocalityReports.h"
#include "Analysis/AccessPatterns/VaryingLoops.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Messages.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

// Sorts a function's memory accesses into groups by base, block and kind of coordinate, gives each
// group a shape and leaves the counts of the shapes in the module. The collectors append to
// Groups, classifyGroups orders them and fills in their results, and writeCounts reads those. A
// pass that describes adds the storage accesses after the counting, classifies once more and
// prints a text. Groups and Distances stay until releaseMemory, because print makes its tables
// from them later. An empty list of names here means all functions.
static cl::list<std::string> OnlyFunctions("func", cl::Hidden,
                                           cl::desc("Specify the function to do MAP analysis"));
// A pass that describes collects these accesses without the switch, too.
static cl::opt<bool>
    EnableGlobal("enable-gmem", cl::init(false), cl::Hidden,
                 cl::desc("Analyze the locality of global memory access. Default is enabled."));
// Goes to AccessDistances as well, so it has a say in more than what is collected.
static cl::opt<bool>
    EnableLocal("enable-lmem", cl::init(false), cl::Hidden,
                cl::desc("Analyze the locality of local memory access. Default is disabled."));
static cl::opt<bool> EnableWaveLevel( // accepted for the sake of callers that still send it
    "enable-wave-level", cl::init(false), cl::Hidden,
    cl::desc("Analyze the locality between fibers memory access. Default is disabled (Intra fiber "
             "only)."));
// Read when the default constructor runs, so a later change doesn't reach a pass that exists
// already. The constructor with a parameter takes the caller's word instead.
static cl::opt<bool> PrintHints("print-locality", cl::init(false), cl::Hidden,
                                cl::desc("Tell how memory accesses lie, and what would be better"));

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

static MemAccess makeAccess(const CoordinateInst &Source) {
  MemAccess Access;
  Access.Inst = Source.Inst;
  Access.NumDims = Source.Components.size();
  // The pairs hold references, so this writes into Access. zip ends with the shorter list: a place
  // in Coords without a component keeps its default value. VaryingLoop is filled in later by
  // classifyGroups.
  for (auto [Coord, Component] : zip(Access.Coords, Source.Components))
    Coord.Val = Component;
  // Unlike zip above, this loop has no limit from Coords, so there must not be more offsets than
  // places.
  for (unsigned I = 0; I != Source.TexelOffset.size(); ++I)
    Access.Coords[I].TexelOffset = Source.TexelOffset[I];
  return Access;
}

/// Samples between texels and reads of whole ones have no distance.
static bool countsTexels(const CoordinateInst &Access) {
  // A component that is null, because it wasn't found, counts as a whole texel.
  return none_of(Access.Components,
                 [](const Value *V) { return V && V->getType()->isFloatingPointTy(); });
}

/// Adds groups for what one base has in several blocks.
static void addGroups(std::vector<AccessGroup> &Groups, Value *Base, bool IsLocal,
                      ArrayRef<CoordinateInst> Accesses) {
  // Maps a block and the kind of coordinate to an index in Groups. An index stays right when
  // push_back moves the groups; a pointer would not. The map lives for one call, so a second call
  // with the same base would start new groups.
  SmallDenseMap<std::pair<BasicBlock *, unsigned>, size_t> Places;
  for (const CoordinateInst &Access : Accesses) {
    BasicBlock *const Block = Access.Inst->getParent();
    // Groups.size() is the place that a new group is about to get: with 4 groups there, the key
    // maps to 4 and the push below fills it. For a key that is known already, the old index stays.
    const auto [Place, IsNew] = Places.try_emplace({Block, countsTexels(Access)}, Groups.size());
    if (IsNew)
      Groups.push_back({Base, Block, IsLocal, {}, {}});
    Groups[Place->second].Accesses.push_back(makeAccess(Access));
  }
}

void MemoryAccessPatternAnalysis::collectGlobalAccesses() {
  for (const auto &[Base, Accesses] : getAnalysis<CoordinateAnalysis>().getInstsByBase())
    addGroups(Groups, Base, /*IsLocal=*/false, Accesses);
}

// Goes by address computations, not by the loads and stores behind them, so the Inst of such an
// access is a getelementptr. Its direct pointer operand is the base, and one without coordinates
// is left out.
void MemoryAccessPatternAnalysis::collectLocalAccesses(Function &F) {
  const auto &Coordinates = getAnalysis<CoordinateAnalysis>();
  CoordinateAnalysis::BaseMap ByBase;
  for (Instruction &I : instructions(F))
    if (auto *Address = dyn_cast<GetElementPtrInst>(&I))
      if (Address->getAddressSpace() == AddressSpace::Local)
        if (Optional<CoordinateInst> Access = Coordinates.createCoordinateInst(Address))
          ByBase[Address->getPointerOperand()].push_back(std::move(*Access));
  for (const auto &[Base, Accesses] : ByBase)
    addGroups(Groups, Base, /*IsLocal=*/true, Accesses);
}

/// Which element of a shader's buffer an access goes to; null when the buffer is no array of them.
static Value *getElementIndex(Instruction &Access, const DataLayout &Layout) {
  Value *Bytes, *Index;
  const APInt *Factor;
  // Expects an address of the form inttoptr(Index << n) or inttoptr(Index * n), with the constant
  // on the right.
  if (!match(getLoadStorePointerOperand(&Access), m_IntToPtr(m_Value(Bytes))))
    return nullptr;
  // Starts as 1 in the width of the address, so that a shift turns it into the stride: Index << 2
  // gives 4.
  APInt Stride(Bytes->getType()->getScalarSizeInBits(), 1);
  if (match(Bytes, m_Shl(m_Value(Index), m_APInt(Factor))))
    Stride <<= *Factor;
  else if (match(Bytes, m_Mul(m_Value(Index), m_APInt(Factor))))
    Stride = *Factor;
  else
    return nullptr;
  // Index counts elements only if the stride is the size of what is read or written. A float
  // behind Index << 2 fits with 4 bytes; behind Index << 4 it is a part of something with 16
  // bytes, and the result is null.
  if (Stride != Layout.getTypeStoreSize(getLoadStoreType(&Access)).getFixedSize())
    return nullptr;
  // Scalar evolution can't look through this intrinsic, so with the limit in place neither a
  // distance nor a loop would be found. The index has to be the first operand.
  if (getIntrinsicID(Index) == Intrinsic::zgpu_imin) // a limit that no right index reaches
    Index = cast<CallBase>(Index)->getArgOperand(0);
  return Index;
}

/// Buffers and images of shaders. The driver's statistics don't count them.
void MemoryAccessPatternAnalysis::collectStorageAccesses(Function &F) {
  const Module &M = *F.getParent();
  const NamedMDNode *Buffers = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  const auto &Coordinates = getAnalysis<CoordinateAnalysis>();
  CoordinateAnalysis::BaseMap ByBase;
  for (Instruction &I : instructions(F)) {
    const unsigned ID = getIntrinsicID(&I);
    // Takes images that are named by a global variable directly. The call is no load or store, so
    // the address check below then moves on to the next instruction.
    if (ID == Intrinsic::zgpu_image_load || ID == Intrinsic::zgpu_image_store)
      if (Value *Image = cast<CallBase>(I).getArgOperand(0); isa<GlobalVariable>(Image))
        ByBase[Image].push_back(*Coordinates.createCoordinateInst(&I));
    const Value *const Address = getLoadStorePointerOperand(&I);
    if (!Address || isa<Constant>(Address) || !ZGPUNamedPointer::IsNamedPointer(Address))
      continue;
    // The index becomes the single component, so these accesses have one dimension and are judged
    // as a line. A null index is kept: the access still counts, and its explanation says that the
    // coordinate is missing.
    if (Value *Buffer = ZGPUNamedPointer::getAddrSpaceBase(Address->getType(), Buffers))
      ByBase[Buffer].push_back({&I, {getElementIndex(I, M.getDataLayout())}});
  }
  for (const auto &[Base, Accesses] : ByBase)
    addGroups(Groups, Base, /*IsLocal=*/false, Accesses);
}

//===----------------------------------------------------------------------===//
// Shapes
//===----------------------------------------------------------------------===//

void MemoryAccessPatternAnalysis::classifyGroups(Function &F) {
  // Numbers the blocks in the function's order, the first with 0, since pointers to blocks say
  // nothing about it.
  DenseMap<const BasicBlock *, unsigned> Places;
  for (const BasicBlock &Block : F)
    Places.try_emplace(&Block, Places.size());
  // Brings the groups of a block next to each other, which print relies on. Being stable, it
  // leaves them in the order in which they were collected.
  stable_sort(Groups, [&](const AccessGroup &A, const AccessGroup &B) {
    return Places.lookup(A.Block) < Places.lookup(B.Block);
  });

  const LoopInfo &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  VaryingLoops Loops(LI, getAnalysis<ScalarEvolutionWrapperPass>().getSE());
  for (AccessGroup &Group : Groups) {
    const bool IsInLoop = LI.getLoopFor(Group.Block);
    // comesBefore needs both instructions in the same block, which addGroups ensures. The steps
    // between accesses have a meaning only in this order.
    stable_sort(Group.Accesses, [](const MemAccess &A, const MemAccess &B) {
      return A.Inst != B.Inst && A.Inst->comesBefore(B.Inst);
    });
    for (MemAccess &Access : Group.Accesses) {
      // Stays true only if the block is in no loop and neither X nor Y varies with one. It is set
      // anew each time, so a second call of classifyGroups doesn't build on the first.
      Access.NotInLoop = !IsInLoop;
      // Z is left out: its VaryingLoop keeps the default, and no shape asks for it.
      for (CoordDim &Coord : MutableArrayRef<CoordDim>(Access.Coords).take_front(2)) {
        Coord.VaryingLoop = Loops.findVaryingLoop(Coord.Val);
        Access.NotInLoop &= !Coord.VaryingLoop;
      }
    }
    Group.Result = classifyAccessGroup(Group.Accesses, *Distances, IsInLoop);
  }
}

//===----------------------------------------------------------------------===//
// Counts
//===----------------------------------------------------------------------===//

/// Adds a number to each list. Their reader sums them up.
static void writeCounts(Module &M, ArrayRef<AccessGroup> Groups) {
  // A shape may appear in one row at most, or its groups would be taken from Other twice.
  // Diagonal, Triangle and Complex have no row and remain in Other.
  static constexpr struct {
    StringLiteral List;
    AccessShape Shape;
    bool IsGood;
  } Rows[] = {{ModuleName::MemPatternPoint, AccessShape::Point, true},
              {ModuleName::MemPatternPointInLoop, AccessShape::PointInLoop, false},
              {ModuleName::MemPatternRow, AccessShape::Row, true},
              {ModuleName::MemPatternRowInLoop, AccessShape::RowInLoop, true},
              {ModuleName::MemPatternRowRect, AccessShape::RowMajorRectangle, true},
              {ModuleName::MemPatternColumn, AccessShape::ColumnStride, false},
              {ModuleName::MemPatternColumnInLoop, AccessShape::ColumnStrideInLoop, false},
              {ModuleName::MemPatternColumnRect, AccessShape::ColumnMajorRectangle, false},
              {ModuleName::MemPatternMulPointInLoop, AccessShape::MultipleAccessesInLoop, false}};
  uint32_t Good = 0, Other = Groups.size();
  for (const auto &Row : Rows) {
    const uint32_t Count =
        count_if(Groups, [&](const AccessGroup &Group) { return Group.Result.Shape == Row.Shape; });
    addNamedInt(M, Row.List, Count);
    Good += Row.IsGood ? Count : 0;
    Other -= Count;
  }
  addNamedInt(M, ModuleName::MemPatternOther, Other);
  addNamedInt(M, ModuleName::GoodLocality, Good);
  // Whatever isn't good is bad, Other included. Two groups with Row, one with ColumnStride and two
  // with Complex give 2 good, 3 bad and 2 other.
  addNamedInt(M, ModuleName::BadLocality, Groups.size() - Good);
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

MemoryAccessPatternAnalysis::MemoryAccessPatternAnalysis()
    : MemoryAccessPatternAnalysis(PrintHints) {}

void MemoryAccessPatternAnalysis::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.setPreservesAll();
  AU.addRequired<LoopInfoWrapperPass>();
  AU.addRequiredTransitive<ScalarEvolutionWrapperPass>(); // reports form distances
  AU.addRequired<CoordinateAnalysis>();
}

bool MemoryAccessPatternAnalysis::runOnFunction(Function &F) {
  // Comes before the early return, so that a function that wasn't chosen leaves Distances empty.
  // That is how print knows it.
  releaseMemory();
  if (!OnlyFunctions.empty() && !is_contained(OnlyFunctions, F.getName()))
    return false;
  // Has to exist before classifyGroups, which uses it without a check.
  Distances.emplace(F, getAnalysis<ScalarEvolutionWrapperPass>().getSE(), EnableLocal);
  if (EnableGlobal || Describes)
    collectGlobalAccesses();
  if (EnableLocal)
    collectLocalAccesses(F);
  classifyGroups(F);
  // The counts go out before the storage accesses come in; the other way round they would be part
  // of the statistics.
  writeCounts(*F.getParent(), Groups);
  if (Describes) {
    collectStorageAccesses(F);
    // The new groups stand behind the sorted ones and have no results yet, so order and shapes are
    // worked out again for all.
    classifyGroups(F);
    describeAccesses(messages(), Groups, *Distances);
  }
  return false;
}

// Distances is built from one function's scalar evolution and Groups points to its instructions,
// so neither may be carried over to the next function.
void MemoryAccessPatternAnalysis::releaseMemory() {
  Groups.clear();
  Distances.reset();
}

void MemoryAccessPatternAnalysis::print(raw_ostream &OS, const Module *) const {
  if (!Distances) // the user has chosen other functions
    return;
  // Each round takes the groups at the front that share a block and prints three tables for them.
  // Groups in blocks A, A, B make two rounds, the first with two groups. Without the sorting in
  // classifyGroups, a block could turn up in several rounds.
  for (ArrayRef<AccessGroup> Rest = Groups; !Rest.empty();) {
    const auto InBlock = Rest.take_while(
        [&](const AccessGroup &Group) { return Group.Block == Rest.front().Block; });
    Rest = Rest.drop_front(InBlock.size());
    OS << getDistanceReport(InBlock, *Distances) << getShapeReport(InBlock)
       << getLocalityHints(InBlock, *Distances);
  }
}

char MemoryAccessPatternAnalysis::ID = 0;
static PassEntry<MemoryAccessPatternAnalysis> Entry("mapa", "Memory access pattern analysis",
                                                    /*CFGOnly=*/false, /*IsAnalysis=*/true);

} // namespace zgpu
