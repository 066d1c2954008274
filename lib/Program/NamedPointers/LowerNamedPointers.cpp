//===- LowerNamedPointers.cpp - From variables to where they lie ------------===//
//
// Until a program is linked, a shader reaches its variables by pointers that name them:
// each variable has an address space of its own, and an address is an offset in it. Now
// it is known where everything lies, and each such access becomes one to
//
//   a row of a constant buffer       uniforms and what the driver gives
//   an element of a storage buffer   buffers
//   an address in local memory       shared variables
//
// Afterwards the variables are ordinary globals, which only metadata mentions.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/RayStages.h"
#include "Foundation/ResourceUsage.h"
#include "Foundation/Semantics.h"
#include "Frontend/Rays/StageCalls.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Program/NamedPointers/Passes.h"
#include "Program/NamedPointers/PerViewConstants.h"
#include "Program/NamedPointers/PointerQueries.h"
#include "Program/NamedPointers/ResourceHandles.h"
#include "Program/NamedPointers/StageMemory.h"
#include "Program/NamedPointers/StorageBuffers.h"
#include "Program/NamedPointers/WholeWords.h"
#include "Request/Trust.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using zgpu::ZGPUSymbolInfo;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

namespace {

/// The lowering of one module.
class Lowering {
public:
  Lowering(Module &M, CompileData *Data, const NamedPointerOptions &Options, CBLocInfo &Locations)
      : State(M, Data, Options, Locations), Blocks(M), Resources(State),
        Uniforms(State, Blocks, Resources), Buffers(State, Blocks, Resources, Uniforms),
        Shared(State, Uniforms), Queries(State, Blocks, Resources, Shared),
        Handles(State, Blocks, Resources, Shared), Vertices(State, Uniforms) {
    findReadOnlyBuffers();
  }

  void run();

private:
  void findReadOnlyBuffers();
  bool goesThroughTextures(const LoadInst *Load, GlobalVariable *Buffer) const;
  bool goesByAddress(GlobalVariable *Buffer) const;

  void lowerAccess(Instruction *I);
  void lowerInputLoad(LoadInst *Load, const ZGPUSymbolInfo &Info);
  void lowerRayAccess(Instruction *I, const ZGPUSymbolInfo &Info);
  void emitProfileBufferBase();
  void lowerBufferAccess(Instruction *I, GlobalVariable *Buffer);
  void markCoherentBuffers(Function &F);
  void replaceBases();

  LoweringState State;
  BlockIndices Blocks;
  Descriptors Resources;
  ConstantBuffers Uniforms;
  StorageBuffers Buffers;
  SharedVariables Shared;
  PointerQueries Queries;
  ResourceHandles Handles;
  StageMemory Vertices;

  SmallPtrSet<const GlobalVariable *, 8> ReadOnlyBuffers;
  /// Does the shader choose among read-only buffers? Some chips then read the others directly.
  bool ChoosesReadOnlyBuffers = false;
};

class LowerNamedPointers : public ModulePass {
public:
  static char ID;
  LowerNamedPointers() : ModulePass(ID) {}
  LowerNamedPointers(CompileData *Data, CBLocInfo *Locations, const NamedPointerOptions &Options)
      : ModulePass(ID), Data(Data), Locations(Locations), Options(Options) {}

  StringRef getPassName() const override { return "RODeza Lower named pointer loads/stores"; }
  bool runOnModule(Module &M) override;

private:
  CompileData *Data = nullptr;
  CBLocInfo *Locations = nullptr;
  NamedPointerOptions Options;
};

} // namespace

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

/// These have the form for 64 bits, whatever their width.
static bool isPointerAtomic(const Instruction &I) {
  const unsigned ID = zgpu::getIntrinsicID(&I);
  if (!Intrinsic::hasTrait(ID, Intrinsic::Atomic))
    return false;
  const StringRef Name = Intrinsic::getInfo(ID).Name;
  return Name.startswith("llvm.zgpu.atomic64.") && Name.endswith(".oob");
}

/// A front end asks for the size of a buffer through a pointer that may lead into several.
static bool isPointerSize(const Instruction &I) {
  if (zgpu::getIntrinsicID(&I) != Intrinsic::zgpu_uav_resinfo)
    return false;
  auto *Flags = dyn_cast<ConstantInt>(I.getOperand(0));
  return Flags && Flags->getZExtValue() & zgpu::AsksForBytes;
}

void Lowering::run() {
  for (Function &F : State.M) {
    if (F.isDeclaration())
      continue;
    State.setFunction(F);
    markCoherentBuffers(F);
    SmallVector<Instruction *, 64> Accesses;
    for (Instruction &I : instructions(F)) {
      Value *Pointer = getAccessedPointer(&I);
      if ((Pointer && State.getBase(Pointer)) || PointerQueries::isQuery(&I) ||
          isPointerAtomic(I) || isPointerSize(I))
        Accesses.push_back(&I);
    }
    for (Instruction *I : Accesses)
      lowerAccess(I);
    if (F.getName() != ModuleName::Main)
      continue;
    Shared.finish();
    Vertices.finish();
    emitProfileBufferBase();
  }
  State.eraseReplaced();
  Buffers.finish();
  replaceBases();
}

void Lowering::lowerAccess(Instruction *I) {
  if (PointerQueries::isQuery(I))
    return Queries.lower(cast<CallInst>(I));
  if (isPointerSize(*I))
    return Buffers.lowerPointerSize(cast<CallInst>(I));
  GlobalVariable *Variable = State.getBase(getAccessedPointer(I));
  if (!Variable && isPointerAtomic(*I))
    return Buffers.lowerPointerAtomic(cast<CallInst>(I));
  if (auto *Load = dyn_cast<LoadInst>(I)) {
    if (lowerPerViewConstant(State, Load, Variable))
      return;
    if (const zgpu::CBLocation *Location = State.getCBLocation(Variable))
      return Uniforms.lowerLoad(Load, *Location);
    const ZGPUSymbolInfo *Info = State.getSymbolInfo(Variable);
    if (Info && Info->Category == zgpu::LGT_ACCELERATION_STRUCTURE)
      return State.replace(Load, Constant::getNullValue(Load->getType()));
  }
  if (zgpu::getIntrinsicID(I) == Intrinsic::zgpu_create_resource_handle)
    return Handles.lower(cast<CallInst>(I), Variable, ReadOnlyBuffers.contains(Variable));
  if (const ZGPUSymbolInfo *Info = State.getSymbolInfo(Variable);
      Info && (Info->Category == zgpu::LGT_HIT_ATTRIBUTE ||
               Info->Category == zgpu::LGT_SHADER_RECORD_BUFFER))
    return lowerRayAccess(I, *Info);
  if (State.isBuffer(Variable))
    return lowerBufferAccess(I, Variable);
  if (State.isShared(Variable))
    return Shared.lowerAccess(I, Variable);
  if (Vertices.contains(Variable))
    return Vertices.lowerAccess(I, Variable);
  auto *Load = dyn_cast<LoadInst>(I);
  assert(Load && State.getSymbolInfo(Variable) && "Unknown named pointer type or missing metadata");
  lowerInputLoad(Load, *State.getSymbolInfo(Variable));
}

/// An input that the linker has left to us.
void Lowering::lowerInputLoad(LoadInst *Load, const ZGPUSymbolInfo &Info) {
  if (Info.getId() != zgpu::Semantic::ViewId || State.Options.InputsInMemory) {
    if (State.EntryPoint == Load) // which goes now
      State.EntryPoint = Load->getNextNode();
    State.Updater.clearDeadInstructions();
    State.Updater.lowerInputLoad(Load, Info, false);
    return State.Updater.eraseDeadInstructions();
  }
  // All vertices of a draw have the same view, so the driver gives it.
  Value *View = nullptr;
  if (State.Options.IsVulkan)
    View =
        State.Updater.createAddressOperand(getOrCreateViewIdConstant(State.M), 1, State.EntryPoint)
            .mValues[0];
  else
    View = Uniforms.loadNamedConstant(NamedConstant::GLViewID);
  State.replace(Load, IRBuilder<>(Load).CreateZExtOrTrunc(View, Load->getType()));
}

/// Only the driver knows how long a variable is that ends with an array without a length.
static bool hasKnownLength(Type *T) {
  if (auto *Struct = dyn_cast<StructType>(T))
    return !Struct->getNumElements() || hasKnownLength(Struct->elements().back());
  return !T->isArrayTy() || T->getArrayNumElements();
}

/// Hit attributes and the record of a ray shader. The pipeline knows where they are.
void Lowering::lowerRayAccess(Instruction *I, const ZGPUSymbolInfo &Info) {
  const bool IsAttribute = Info.Category == zgpu::LGT_HIT_ATTRIBUTE;
  IRBuilder<> Builder(I);
  Value *Offset = Builder.CreatePtrToInt(getAccessedPointer(I), Builder.getInt32Ty());
  if (auto *Known = dyn_cast<Constant>(Offset))
    Offset = ConstantFoldConstant(Known, State.DL);
  // Behind a record lie others, and any address is only a number away.
  if (Type *T = Info.Var->getValueType(); State.Options.IsUntrusted && hasKnownLength(T)) {
    const uint32_t Size = State.DL.getTypeAllocSize(T),
                   Needed = State.DL.getTypeStoreSize(getLoadStoreType(I));
    Offset = zgpu::createCallOrFold(Builder, Intrinsic::zgpu_umin, {Offset->getType()},
                                    {Offset, Builder.getInt32(Size - std::min(Size, Needed))});
  }
  if (IsAttribute)
    Offset = packHitAttributeOffset(Builder, State.DL, Info.Var->getValueType(), Offset);
  if (auto *Store = dyn_cast<StoreInst>(I)) {
    assert(IsAttribute && "a shader writes to its record");
    createHitAttrStore(Builder, Store->getValueOperand(), Offset);
    return State.replace(Store, nullptr);
  }
  assert(isa<LoadInst>(I) && "hit attributes and shader records have no atomics");
  State.replace(I, IsAttribute ? createHitAttrLoad(Builder, Offset, I->getType())
                               : createShaderRecordLoad(Builder, Offset, I->getType(),
                                                        zgpu::getRayStageKind(State.M)));
}

/// Where an instrumented shader counts.
void Lowering::emitProfileBufferBase() {
  if (!State.Options.Profile)
    return;
  const zgpu::CBLocation *Location = State.getCBLocation(
      State.M.getNamedGlobal(getNamedConstantName(NamedConstant::ShaderProfileBufferBasePtr64)));
  assert(Location && "the linker gives profiled shaders the address of their buffer");
  // The code generator wants the row itself, since it needs the registers in which the row lies.
  // The mark says where in the row the address begins.
  constexpr uint32_t RowBytes = 16, WordBytes = 4;
  IRBuilder<> Builder(State.EntryPoint);
  Type *RowType = FixedVectorType::get(Builder.getInt32Ty(), RowBytes / WordBytes);
  const uint32_t Start = Location->Offset % RowBytes;
  Value *Row = Uniforms.read(RowType, *Location, 0 - Start, State.EntryPoint);
  Function *SetBase = Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_get_profile_buffer_base,
                                                {RowType, RowType});
  Builder.CreateCall(SetBase, {Row})
      ->setMetadata(ModuleName::ShaderProfilerBufferBaseLdc,
                    MDNode::get(State.M.getContext(),
                                ConstantAsMetadata::get(Builder.getInt32(Start / WordBytes))));
}

void Lowering::lowerBufferAccess(Instruction *I, GlobalVariable *Buffer) {
  if (auto *Load = dyn_cast<LoadInst>(I)) {
    if (goesByAddress(Buffer))
      return Buffers.lowerPhysicalAccess(Load, Buffer);
    if (goesThroughTextures(Load, Buffer))
      return Buffers.lowerLoadToImageSample(Load, Buffer);
    return Buffers.lowerLoad(Load, Buffer);
  }
  if (auto *Store = dyn_cast<StoreInst>(I))
    return goesByAddress(Buffer) ? Buffers.lowerPhysicalAccess(Store, Buffer)
                                 : Buffers.lowerStore(Store, Buffer);
  auto *Call = dyn_cast<CallInst>(I);
  assert(Call && "Unknown named pointer type or missing metadata");
  if (zgpu::getIntrinsicID(I) == Intrinsic::zgpu_get_ssbo_unsized_array_length)
    return Buffers.lowerLengthQuery(Call, Buffer,
                                    ReadOnlyBuffers.contains(Buffer) && !State.HasBindlessUAV);
  Buffers.lowerAtomic(Call, Buffer);
}

//===----------------------------------------------------------------------===//
// Ways to a buffer
//===----------------------------------------------------------------------===//

static cl::opt<bool> ForcePhysicalBuffers("force-phy-ssbo", cl::init(false), cl::Hidden,
                                          cl::desc("Force physical ssbo"));

bool Lowering::goesByAddress(GlobalVariable *Buffer) const {
  bool IsPossible = State.Options.IsVulkan && State.HasBindlessUAV && State.IsComputeLike &&
                    State.Options.PhysicalBuffers;
  const ZGPUSymbolInfo *Info = State.getSymbolInfo(Buffer);
  return (IsPossible || ForcePhysicalBuffers) && Info &&
         (Info->Category == zgpu::LGT_UAV || Info->Category == zgpu::LGT_STORAGE_BUFFER);
}

void Lowering::findReadOnlyBuffers() {
  const NamedMDNode *List = State.M.getNamedMetadata(ModuleName::ReadOnlySsbo);
  if (!List || !State.Options.ReadOnlyBuffersAreTextures)
    return;
  for (const MDNode *Node : List->operands())
    ReadOnlyBuffers.insert(zgpu::getListedVariable(Node));
  for (Function &F : State.M)
    for (Instruction &I : instructions(F))
      if (isa<LoadInst>(I) && (I.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad) ||
                               (Blocks.getBlockIndex(&I) &&
                                ReadOnlyBuffers.contains(State.getBase(getAccessedPointer(&I))))))
        ChoosesReadOnlyBuffers = true;
}

bool Lowering::goesThroughTextures(const LoadInst *Load, GlobalVariable *Buffer) const {
  using zgpu::ChipFlag;
  using zgpu::Workaround;
  if (!State.Options.ReadOnlyBuffersAreTextures)
    return false;
  // The texture unit has no texels of 64 bits, and on some chips none of 8.
  unsigned Bits = Load->getType()->getScalarSizeInBits();
  if (Bits == 64 ||
      (Bits == 8 && State.HasByteBuffers &&
       zgpu::getTargetFeatures().getWorkarounds().has(Workaround::ByteLoadsStayInBuffers)))
    return false;
  if (Load->getMetadata(ModuleName::ReadOnlyGlobalUniformLoad))
    return true;
  if (!ReadOnlyBuffers.contains(Buffer))
    return false;
  bool ReadsFixedDirectly = State.Options.IsVulkan && State.IsComputeLike &&
                            zgpu::getTargetFeatureFlag(ChipFlag::ZF_READS_FIXED_BUFFERS_DIRECTLY) &&
                            ChoosesReadOnlyBuffers;
  return Blocks.getBlockIndex(Load) || !ReadsFixedDirectly;
}

/// The driver must know of coherent buffers that a loop reads again and again.
void Lowering::markCoherentBuffers(Function &F) {
  const NamedMDNode *Coherent =
      State.M.getNamedMetadata(ModuleName::GlslAddrspaceCoherentReadwriteGvSet);
  if (!Coherent || !Coherent->getNumOperands() ||
      State.M.getNamedMetadata(ModuleName::HasCoherentBuffer))
    return;
  SmallPtrSet<const GlobalVariable *, 8> Variables;
  for (const MDNode *Node : Coherent->operands())
    for (const MDOperand &Operand : Node->operands())
      Variables.insert(mdconst::dyn_extract_or_null<GlobalVariable>(Operand));
  DominatorTree DT(F);
  LoopInfo Loops(DT);
  for (Instruction &I : instructions(F)) {
    if (I.use_empty() || !Loops.getLoopFor(I.getParent()))
      continue;
    const Value *Pointer = getAccessedPointer(&I);
    const GlobalVariable *Base = Pointer ? State.getBase(Pointer) : nullptr;
    if (Base && Variables.contains(Base)) {
      State.M.getOrInsertNamedMetadata(ModuleName::HasCoherentBuffer);
      return;
    }
  }
}

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

void Lowering::replaceBases() {
  SmallVector<GlobalVariable *, 32> Named;
  for (const MDNode *Node : State.Bases->operands())
    if (auto *Old = zgpu::getListedVariable(Node);
        Old && zgpu::isNamedAddressSpace(Old->getAddressSpace()))
      Named.push_back(Old);

  for (GlobalVariable *Old : Named) {
    unsigned Space = State.isBuffer(Old) ? zgpu::AddressSpace::Global : zgpu::AddressSpace::Private;
    auto *New =
        new GlobalVariable(State.M, Old->getValueType(), Old->isConstant(), Old->getLinkage(),
                           Old->hasInitializer() ? Old->getInitializer() : nullptr, "", Old,
                           GlobalValue::NotThreadLocal, Space);
    New->takeName(Old);
    // Records must name the new variable itself. Replacing all uses would leave a cast in them.
    if (Old->isUsedByMetadata())
      ValueAsMetadata::handleRAUW(Old, New);
    Old->removeDeadConstantUsers();
    if (!Old->use_empty())
      Old->replaceAllUsesWith(ConstantExpr::getPointerBitCastOrAddrSpaceCast(New, Old->getType()));
    Old->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

bool LowerNamedPointers::runOnModule(Module &M) {
  if (!M.getNamedMetadata(ModuleName::NamedAddrspaceBases))
    return false;
  accessWholeWords(M, /*HasByteViews=*/!hasByteBuffers(Options));
  CBLocInfo Own;
  if (!Locations) {
    ModuleUpdaterHelper Updater;
    Updater.initialize(&M, Data, Options.Stage);
    Updater.readConstantBufferLocations(Own);
  }
  Lowering(M, Data, Options, Locations ? *Locations : Own).run();
  if (Options.IsVulkan)
    zgpu::listResourceUsage(M);
  return true;
}

char LowerNamedPointers::ID;
static zgpu::PassEntry<LowerNamedPointers> Entry("LowerNamedPointers", "Lower Named Pointers");

ModulePass *createLowerNamedPointersPass(CompileData *Data, CBLocInfo *Locations,
                                         const NamedPointerOptions &Options) {
  return new LowerNamedPointers(Data, Locations, Options);
}

/// Whether a buffer's descriptor says where it lies.
static bool describesAddresses() {
  return zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_HAS_LOON_FORMS) ||
         zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_HAS_ORIOLE_ENCODING);
}

NamedPointerOptions getNamedPointerOptions(const CompileData &Data, uint32_t Stage, uint32_t Kind) {
  const StageOptions &OfStage = Data.stages[Stage];
  NamedPointerOptions Options;
  Options.IsVulkan = Data.isVulkan();
  Options.Stage = Stage;
  copy_if(Data.lists.bindGroupElements, std::back_inserter(Options.Bindings),
          [&](const BindGroupElement &Element) { return Element.shaderStageMask >> Kind & 1; });
  Options.AuxBindings = Data.lists.auxBindGroupElements;
  Options.DeterministicAuxBindings = Data.EnableDeterministicBGE;
  Options.RobustBufferAccess =
      OfStage.EnableRobustBufferAccess || OfStage.EnableRobustBufferAccess2;
  Options.IsUntrusted = isUntrusted(Data, OfStage);
  Options.ReadsZerosOutside = OfStage.EnableRobustBufferAccess2;
  // An address says nothing about where the buffer ends.
  Options.PhysicalBuffers =
      OfStage.EnableDirectSSBOViaPhyAddr && describesAddresses() && !Options.RobustBufferAccess;
  Options.NativeByteBuffers = Data.EnableNative8bSSBO;
  Options.Has16BitStorage = Data.Enable16BitStorage;
  Options.PairsAsTyped = Data.EnableVec2RawAccessAsTyped;
  Options.ReadOnlyBuffersAreTextures = Data.EnableUseTextureForROSSBO;
  Options.TextureFormat = Data.TextureFormatForSSBO;
  Options.PackSmallWorkGroups = Data.EnablePackSmallWorkGroup;
  Options.PerDrawOffsets = OfStage.EnableUBODynamicOffsetPatching;
  Options.ReadsInlineBlocksEarly = OfStage.EnableLDGK;
  Options.Profile = OfStage.ShaderProfileFlags &&
                    zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_SHADER_PROFILING);
  return Options;
}

} // namespace zcc
