//===- BinningVariants.cpp - Shaders that only sort triangles -------------===//
//
// Before a frame is drawn, its triangles are sorted into tiles. A copy of the vertex
// stages does that. It needs the position, what is captured and what the next of these
// copies reads; everything else goes.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Is a copy worth it?
//===----------------------------------------------------------------------===//

static bool isSmallMainFunction(const Module &M) {
  // A module without a main function trips the assertion, so callers must pass one that has it.
  const Function *Main = M.getFunction(ModuleName::Main);
  assert(Main && "No Main Function Exist");
  bool IsLaterChip = getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING);
  // Main must be a single basic block, so a branch or loop already makes it too large. The
  // instruction limit is lower with the flag: 80 instructions pass without it and fail with it.
  if (Main->size() > 1 || Main->getInstructionCount() > (IsLaterChip ? 70 : 100))
    return false;
  unsigned NumMads = 0;
  // Each use of the mad declaration is a call somewhere in the module, not just in main. Without
  // the flag the count stays 0 and the last test passes.
  if (IsLaterChip)
    for (const Function &F : M)
      NumMads += getIntrinsicID(F) == Intrinsic::zgpu_mad ? F.getNumUses() : 0;
  return NumMads < 6;
}

// True means that the full shader can sort triangles too and no copy is needed. That holds if the
// shader is small, or if a trial run of stripNonPositionOutputs finds nothing to remove.
// AlwaysLook skips the shortcut for small shaders.
bool isRenderSameAsBinning(ModuleUpdaterHelper &Updater, const CaptureMap *Captures,
                           const StageSize &Size, bool AlwaysLook) {
  // Two output locations and five input locations count as small without the encoding flag, but
  // not with it. At link level, a shader without built-in outputs is never small.
  bool IsSmall =
      Size.outputLocations < 3 &&
      (Size.inputLocations < 4 || !getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING)) &&
      (Size.builtInOutputs || !Updater.getLinkLevelFlag());
  if (!AlwaysLook && IsSmall && isSmallMainFunction(*Updater.getModule()))
    return true;
  // With Erase false the module is only searched, so asking this question leaves it unchanged.
  return !stripNonPositionOutputs(Updater, Captures, false);
}

//===----------------------------------------------------------------------===//
// The last vertex stage
//===----------------------------------------------------------------------===//

/// Does a variable that several varyings share hold a captured one?
static bool hasCapturedMember(const MDNode &Packed, const CaptureMap &Captures) {
  // The first operand is passed over, and the rest must be strings, since the cast accepts nothing
  // else.
  return any_of(drop_begin(Packed.operands()), [&](const MDOperand &Member) {
    return matchTransformFeedbackVarying(cast<MDString>(Member)->getString(), Captures);
  });
}

// Returns whether there is an output to drop, and removes it only if Erase is set. Null Captures
// means that nothing is captured. Candidates come from the packed list first, then from the plain
// output list.
bool stripNonPositionOutputs(ModuleUpdaterHelper &Updater, const CaptureMap *Captures, bool Erase) {
  Module &M = *Updater.getModule();
  SmallVector<GlobalVariable *, 16> Unneeded;
  if (const NamedMDNode *Packed = M.getNamedMetadata(ModuleName::SymbolsPacked)) {
    // Packed variables that are also listed as inputs must be left out, or the stage would lose
    // what it reads.
    SmallPtrSet<GlobalVariable *, 16> Inputs;
    if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsInput))
      for (const MDNode *Node : List->operands())
        Inputs.insert(getListedVariable(Node));
    for (const MDNode *Node : Packed->operands())
      if (GlobalVariable *Global = getListedVariable(Node);
          Global && !Inputs.contains(Global) && !(Captures && hasCapturedMember(*Node, *Captures)))
        Unneeded.push_back(Global);
  }

  // Stays true only while no listed output has to be kept; it decides at the end whether a
  // position must be supplied.
  bool AllGo = true;
  if (const NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput)) {
    // Variables already chosen from the packed list are skipped below. A second entry would make
    // the loop at the end erase the same global twice.
    SmallPtrSet<GlobalVariable *, 16> PackedOnes(Unneeded.begin(), Unneeded.end());
    for (const MDNode *Node : Outputs->operands()) {
      GlobalVariable *Global = getListedVariable(Node);
      if (!Global || PackedOnes.contains(Global))
        continue;
      StringRef Name = Global->getName();
      // Built-in names, captured varyings and outputs without a register write stay. The last
      // group must not be collected, because the erasing loop asserts that such a write exists.
      if (Name.startswith("gl_") || Name.startswith("$gv") ||
          (Captures && matchTransformFeedbackVarying(Name, *Captures)) ||
          !findRegisterSetCall(Global))
        AllGo = false;
      else
        Unneeded.push_back(Global);
    }
  }
  if (!Erase)
    return !Unneeded.empty();
  for (GlobalVariable *Global : Unneeded) {
    // The write refers to the variable, so it is removed before the variable itself.
    CallInst *setRegInst = findRegisterSetCall(Global);
    assert(setRegInst && ".setreg expected");
    setRegInst->eraseFromParent();
    eraseGlobal(Global);
  }
  // No listed output was kept, so the helper is asked for a position output. A module without an
  // output list is left as it is.
  if (AllGo && M.getNamedMetadata(ModuleName::SymbolsOutput))
    Updater.ensurePositionOutput();
  return !Unneeded.empty();
}

//===----------------------------------------------------------------------===//
// Stages before tessellation
//===----------------------------------------------------------------------===//

namespace {

/// What a variable is to a tessellation stage: the first number in its node.
enum StageIoKind : uint32_t { VertexInput = 4, VertexOutput = 5, PatchInput = 6, PatchOutput = 7 };

} // namespace

static SmallPtrSet<GlobalVariable *, 16> collectStageIo(const Module &M, StringRef List,
                                                        StageIoKind Kind) {
  // A missing list gives an empty set, which callers treat as a stage without such variables.
  SmallPtrSet<GlobalVariable *, 16> Globals;
  if (const NamedMDNode *Io = M.getNamedMetadata(List))
    for (const MDNode *Node : Io->operands()) {
      // Zero is none of the kinds, so a node that leaves Number untouched matches nothing.
      uint32_t Number = 0;
      readMetaWords(getConstantOperand(Node, 1), Number);
      if (GlobalVariable *Global = getListedVariable(Node); Global && Number == Kind)
        Globals.insert(Global);
    }
  return Globals;
}

static uint32_t getSymbolLocation(const SymbolInfoMap &Infos, GlobalVariable *Global) {
  // The result counts components, so callers divide it by ZGLC_NUM_CHANNELS to get a location. The
  // variable must be in the map.
  auto gvInfoIt = Infos.find(Global);
  assert(gvInfoIt != Infos.end() && "Unable to find GV info in the map");
  return gvInfoIt->second.getLocation();
}

/// Locations of four components that a variable of this type takes.
static uint64_t countLocations(const Type *T) {
  // Scalars and vectors take one location each. An array of three structures that each hold a
  // vector and a two-element array takes 3 * (1 + 2) = 9.
  if (auto *Array = dyn_cast<ArrayType>(T))
    return Array->getNumElements() * countLocations(Array->getElementType());
  auto *Structure = dyn_cast<StructType>(T);
  if (!Structure)
    return 1;
  uint64_t Count = 0;
  for (const Type *Member : Structure->elements())
    Count += countLocations(Member);
  return Count;
}

/// The locations that a stage's inputs take. The stage before has a variable for each column of a
/// matrix and each element of an array.
static DenseSet<uint32_t> collectLocations(const Module &M, StringRef List, StageIoKind Kind) {
  SymbolInfoMap Infos = buildSymbolInfoMap(M);
  DenseSet<uint32_t> Locations;
  for (GlobalVariable *Global : collectStageIo(M, List, Kind)) {
    const Type *T = Global->getValueType();
    // The outer array of a per-vertex input runs over the vertices and takes no locations, so it
    // is peeled off. Patch inputs keep theirs, as it is part of the variable.
    if (auto *Vertices = dyn_cast<ArrayType>(T); Vertices && Kind == VertexInput)
      T = Vertices->getElementType();
    // With four channels, a variable at component 8 that needs two locations adds 2 and 3.
    const uint32_t First = getSymbolLocation(Infos, Global) / ZGLC_NUM_CHANNELS;
    for (uint32_t I = 0, Count = countLocations(T); I != Count; ++I)
      Locations.insert(First + I);
  }
  return Locations;
}

// Removes vertex outputs at locations that the control stage doesn't read, both the hinted memory
// stores and the register writes. Returns whether the module changed; other pairs of stages, or a
// module without address space bases, are left alone.
bool stripOutputsUnreadByTCS(ModuleUpdaterHelper &Updater, const ModuleUpdaterHelper &Next) {
  Module &M = *Updater.getModule();
  if (!M.getNamedMetadata(ModuleName::NamedAddrspaceBases) || Updater.getStage() != Stage::Vertex ||
      Next.getStage() != Stage::TessControl)
    return false;
  DenseSet<uint32_t> Read = collectLocations(*Next.getModule(), ModuleName::TcsIo, VertexInput);

  // Stores into the memory in which the next stage finds its vertices.
  SmallVector<Instruction *, 32> Unneeded;
  // Only instructions whose hint yields a location are judged; all others stay. They are gathered
  // first, since erasing one during the walk would break the iterator.
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (std::optional<uint32_t> Location =
              getIntOperand(I.getMetadata(ModuleName::VsStlwHint), 0);
          Location && !Read.contains(*Location / ZGLC_NUM_CHANNELS))
        Unneeded.push_back(&I);
  for (Instruction *I : Unneeded)
    I->eraseFromParent();

  bool Changed = !Unneeded.empty();
  const NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (!Outputs)
    return Changed;
  for (const MDNode *Node : Outputs->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    const bool IsRead = Read.contains(Info.getLocation() / ZGLC_NUM_CHANNELS);
    // A variable that is read, or has no register write, gives null here and is kept.
    CallInst *Set = Info.Var && !IsRead ? findRegisterSetCall(Info.Var) : nullptr;
    if (!Set)
      continue;
    Set->eraseFromParent();
    eraseGlobal(Info.Var);
    Changed = true;
  }
  return Changed;
}

// Removes stores to control stage outputs that neither the evaluation stage nor the control stage
// itself reads, then their variables. Returns whether a store was removed.
bool stripOutputsUnreadByTES(ModuleUpdaterHelper &Updater, const ModuleUpdaterHelper &Next) {
  Module &M = *Updater.getModule();
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Bases || Updater.getStage() != Stage::TessControl || Next.getStage() != Stage::TessEval)
    return false;
  const Module &Reader = *Next.getModule();
  // Vertex and patch locations are kept in separate sets, so a patch input at location 3 doesn't
  // keep a vertex output at location 3 alive.
  DenseSet<uint32_t> ReadByVertex = collectLocations(Reader, ModuleName::TesIo, VertexInput);
  DenseSet<uint32_t> ReadByPatch = collectLocations(Reader, ModuleName::TesIo, PatchInput);
  auto OfVertex = collectStageIo(M, ModuleName::TcsIo, VertexOutput);
  auto OfPatch = collectStageIo(M, ModuleName::TcsIo, PatchOutput);

  // The invocations of a patch may read each other's outputs.
  SmallPtrSet<GlobalVariable *, 16> ReadBack;
  // Stores are judged only after the whole module has been walked, because a read that keeps them
  // may come later or in another function.
  SmallVector<std::pair<Instruction *, GlobalVariable *>, 32> Stores;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (GlobalVariable *Base = getAccessedBase(I, Bases);
          Base && (OfVertex.contains(Base) || OfPatch.contains(Base))) {
        // Any access that is not a plain store counts as a read and keeps every store to that
        // variable.
        if (isa<StoreInst>(I))
          Stores.emplace_back(&I, Base);
        else
          ReadBack.insert(Base);
      }

  SymbolInfoMap Infos = buildSymbolInfoMap(M);
  SmallSetVector<GlobalVariable *, 16> Unneeded;
  for (auto [Store, Base] : Stores) {
    if (ReadBack.contains(Base))
      continue;
    uint32_t Location = getSymbolLocation(Infos, Base) / ZGLC_NUM_CHANNELS;
    if ((OfVertex.contains(Base) && ReadByVertex.contains(Location)) ||
        (OfPatch.contains(Base) && ReadByPatch.contains(Location)))
      continue;
    Store->eraseFromParent();
    // Several stores may share a variable, and the set holds it once. The tests above depend only
    // on the variable, so its stores all go or all stay, and none is left when it is erased.
    Unneeded.insert(Base);
  }
  for (GlobalVariable *Global : Unneeded)
    eraseGlobal(Global);
  return !Unneeded.empty();
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

void relocateBuiltInOutputs(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols) {
  constexpr uint32_t LayerOfView = 207;
  Module &M = *Updater.getModule();
  NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (!Outputs || Symbols[SymbolKind::BuiltInOutput].empty())
    return;
  // Highest location of a varying, or -1 if there is none. With the highest varying at component
  // 9, Last is 9 / 4 = 2 and the position moves to location 3.
  int32_t Last = -1;
  bool HasViewLayer = false;
  for (const MDNode *Node : Outputs->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    // The comparison is signed, so that location 0 wins over the initial -1.
    if (Info.Var && Info.Category == LGT_VARYING)
      Last = std::max<int32_t>(Last, Info.getLocation() / 4);
    HasViewLayer |= Info.Var && Info.Category == LGT_BUILTIN_OUTPUT && Info.getId() == LayerOfView;
  }
  GlobalNodeMap Nodes;
  buildGlobalToMetadataMap(Nodes, Outputs);
  for (GL_SYMBOL &Symbol : Symbols[SymbolKind::BuiltInOutput]) {
    if (Symbol.symbolID != BuiltInIndex::Position && Symbol.symbolID != BuiltInIndex::PointSize)
      continue;
    // Point size follows the position at the distance between their indices, so the two never
    // share a location.
    int16_t Location = Last + 1 + (Symbol.symbolID - BuiltInIndex::Position);
    if (Symbol.location == Location)
      continue;
    Symbol.location = Location;
    Symbol.component = 0;
    // The last argument is true only if no varying and no output with the LayerOfView id was found
    // above.
    expandSymbolLocations(Symbol, Stage::Vertex, SymbolKind::BuiltInOutput, M, Nodes, &Updater,
                          !HasViewLayer && Last == -1);
  }
}

} // namespace zcc
