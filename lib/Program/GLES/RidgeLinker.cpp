//===- RidgeLinker.cpp - Links an OpenGL ES program -----------------------===//

#include "Program/GLES/RidgeLinker.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassTimers.h"
#include "Foundation/ResourceUsage.h"
#include "Metadata/Containers/ShaderContainer.h"
#include "Program/GLES/RidgeCompiler.h"
#include "Program/Passes/Passes.h"
#include "Request/CompilerContext.h"
#include "Symbols/Locations.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

std::unique_ptr<Compiler> RidgeLinker::createCompiler(uint32_t ShaderType, uint32_t Stage) {
  return std::make_unique<RidgeCompiler>(ShaderType, Stage, mCompileData);
}

//===----------------------------------------------------------------------===//
// Modules
//===----------------------------------------------------------------------===//

uint32_t RidgeLinker::constructModules() {
  TimeRegion Timing(getPassTimer("Linker - Module Construct"));
  SmallVector<StringRef, NumShaderStages> Containers;
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    const CSizedBuf *Container = mCompileData.stages[stages[I].stage].GLIRShader;
    if (!Container || !Container->data || !Container->size) {
      context.dumpString("Need valid shader object handle");
      addError("Error: a shader to be linked is missing\n");
      return LinkResult::Failure;
    }
    Containers.push_back({static_cast<const char *>(Container->data), size_t(Container->size)});
  }
  if (!binaryKindsAgree(Containers)) {
    addError("Error: a shader to be linked is damaged, or another compiler made it\n");
    return LinkResult::Failure;
  }
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    std::unique_ptr<Module> M;
    if (uint32_t Failure =
            loadIrShaderBinary(Containers[I], mCompileData, M, &stages[I].symbols, stages[I].kind))
      return Failure;
    if (!addModule(I, std::move(M)))
      return LinkResult::Failure;
  }
  dumpStageModules("Pre Linking");
  return 0;
}

//===----------------------------------------------------------------------===//
// Interfaces
//===----------------------------------------------------------------------===//

uint32_t RidgeLinker::linkStageInterface(uint32_t I) {
  StringRef Name;
  LinkStatus Status = compareIOBlockMembers(stages[I].symbols[SymbolKind::BuiltInOutput],
                                            stages[I + 1].symbols[SymbolKind::BuiltInInput],
                                            stages[I].kind, stages[I + 1].kind, Name);
  if (Status != LinkStatus::Success) {
    reportLinkError(Status, "input", Name);
    addError("Error: Linking failed.");
    return LinkResult::Failure;
  }
  stages[I + 1].updater.adoptPerVertexLayout(stages[I].updater);
  return LinkResult::Success;
}

/// The application can say which colour buffer an output goes to.
void RidgeLinker::linkPixelOutputs() {
  LinkedStage &Last = stages[mNumInShaders - 1];
  if (Last.kind != Stage::Fragment)
    return;
  bool HasSecondSource = false;
  for (const FragDataBinding &Binding : mCompileData.lists.fragDataBindings) {
    FoundSymbol Output = findRecordByName(Binding.name, Last.symbols[SymbolKind::Output]);
    if (!Output)
      continue;
    Output->location = Binding.location;
    if (Binding.index == NotGiven)
      continue;
    Output->dualSrcBlendingIndex = Binding.index;
    HasSecondSource |= Binding.index != 0;
  }
  if (!HasSecondSource || Last.module->getNamedMetadata(ModuleName::HasDualSrcBlending))
    return;
  GlobalVariable *metaGV = Last.module->getNamedGlobal(ModuleName::PSMetaInfo);
  assert(metaGV && "metaGV expected to exist");
  PixelStageRecord Record = {};
  if (metaGV->hasInitializer())
    readMetaRecord(metaGV->getInitializer(), Record);
  Record.flags |= PixelBlendsTwoSources;
  metaGV->setInitializer(ConstantDataArray::get(metaGV->getContext(), getMetaWords(Record)));
  Last.module->getOrInsertNamedMetadata(ModuleName::HasDualSrcBlending);
}

//===----------------------------------------------------------------------===//
// Transform feedback
//===----------------------------------------------------------------------===//

/// The application gives a list of names, with gaps and steps to the next buffer between them.
uint32_t RidgeLinker::linkTransformFeedback(uint32_t I) {
  ArrayRef<TFDataVarying> Names = mCompileData.lists.tfDataVaryings;
  uint32_t Buffer = 0, Offset = 0, NumLocations = 0;
  uint64_t NumComponents = 0;
  for (size_t N = 0; N != Names.size(); ++N) {
    StringRef Name(Names[N].name, Names[N].nameLength);
    const uint32_t NextBuffer = N + 1 != Names.size() ? Buffer + 1 : Buffer;
    if (Buffer >= MaxCaptureBuffers) {
      addError("Error: transform feedback captures into more than " + Twine(MaxCaptureBuffers) +
               " buffers\n");
      return LinkResult::Failure;
    }
    if (Name == "gl_NextBuffer") {
      Buffer = NextBuffer;
      Offset = 0;
      continue;
    }
    if (uint32_t Skipped = StringSwitch<uint32_t>(Name)
                               .Case("gl_SkipComponents1", 1)
                               .Case("gl_SkipComponents2", 2)
                               .Case("gl_SkipComponents3", 3)
                               .Case("gl_SkipComponents4", 4)
                               .Default(0)) {
      Offset += 4 * Skipped;
      tfBuffers.Strides[Buffer] = Offset;
      continue;
    }

    tfWritesPosition |= Name == "gl_Position";
    tfWritesPointSize |= Name == "gl_PointSize";
    const bool IsBuiltIn = Name == "gl_Position" || Name == "gl_PointSize";
    const uint32_t Kind = IsBuiltIn ? SymbolKind::BuiltInOutput : SymbolKind::Output;
    SmallVector<GL_SYMBOL *, 4> Found;
    SmallVector<uint32_t, 2> Indices;
    auto FailToCapture = [&] {
      addError("Error: transform feedback can't capture " + Name +
               ", which the last vertex stage doesn't write\n");
      return LinkResult::Failure;
    };
    if (!collectTransformFeedbackRecords(Name, stages[I].symbols[Kind], Found, Indices, IsBuiltIn))
      return FailToCapture();
    for (GL_SYMBOL *Output : Found) {
      TransformFeedbackEntry Entry{Output, Buffer, Offset};
      if (!Entry.selectElement(Indices))
        return FailToCapture();
      // The members of a structure that is captured as a whole have entries of their own.
      std::string Key = Name.str();
      StringRef Own = Output->has(RecordFlag::IOBlock) ? Output->getBlockName() : Output->getName();
      if (Output->has(RecordFlag::InsideStruct) && Own.count('.') != Name.count('.'))
        Key += ("." + Own.rsplit('.').second).str();
      const bool IsCaptured = any_of(transformFeedbackRecord, [&](const auto &Captured) {
        return Captured.second.overlaps(Entry);
      });
      if (IsCaptured || !transformFeedbackRecord.try_emplace(Key, Entry).second) {
        addError("Error: transform feedback captures " + Name + " twice\n");
        return LinkResult::Failure;
      }
      Output->flags |= RecordFlag::Captured;
      uint32_t Count =
          getPerElementLocationCount(*Output, stages[I].kind, Kind, *stages[I].module).Count /
          Entry.count;
      const uint32_t Components = getSymbolRecordComponentCount(*Output) * Count;
      Offset += 4 * Components;
      NumComponents += Components;
      NumLocations += Count;
    }
    tfBuffers.Strides[Buffer] = Offset;
    if (!mCompileData.TFDataIsInterleaved) {
      Buffer = NextBuffer;
      Offset = 0;
    }
  }
  // 0 when the driver gives none.
  const uint32_t Most =
      context.getLimit(ShaderLimit::MAX_TRANSFORM_FEEDBACK_INTERLEAVED_COMPONENTS);
  if (mCompileData.TFDataIsInterleaved && Most && NumComponents > Most) {
    addError("Error: transform feedback captures " + Twine(NumComponents) + " components, " +
             Twine(Most) + " are possible\n");
    return LinkResult::Failure;
  }
  tfBuffers.ComponentCount = NumLocations;
  tfBuffers.BufferCount = Buffer + 1;
  return 0;
}

//===----------------------------------------------------------------------===//
// Which slots a stage uses
//===----------------------------------------------------------------------===//

namespace {

constexpr uint32_t AllUsageFlags = StageFlag::IndexesConstantBuffers | StageFlag::IndexesSamplers |
                                   StageFlag::IndexesTextures | StageFlag::WritesImages |
                                   StageFlag::HasBuffers | StageFlag::HasConstantBuffers;

struct SlotUsage {
  std::array<uint32_t, 4> Textures = {};
  std::array<uint32_t, 2> UAVs = {};
  uint32_t Samplers = 0, Blocks = 0, Flags = 0;

  /// Slots behind the end of the mask are passed over.
  static void add(MutableArrayRef<uint32_t> Mask, uint32_t First, uint32_t Count) {
    const uint64_t End = std::min<uint64_t>(uint64_t(First) + Count, 32 * Mask.size());
    for (uint64_t Slot = First; Slot < End; ++Slot)
      Mask[Slot / 32] |= 1u << Slot % 32;
  }
  void addCall(const CallInst &Call);

private:
  void addUnmarkedCall(const CallInst &Call, unsigned ID, bool IsRawUAV, bool IsBlock);
};

/// Some calls never have a mark, and those that were moved out of a loop have lost it. The slot
/// stands in the call, or it can be any.
void SlotUsage::addUnmarkedCall(const CallInst &Call, unsigned ID, bool IsRawUAV, bool IsBlock) {
  auto AddSlot = [](MutableArrayRef<uint32_t> Mask, const Value *Slot) {
    auto *Known = dyn_cast_or_null<ConstantInt>(Slot);
    add(Mask, Known ? Known->getZExtValue() : 0, Known ? 1 : 32 * Mask.size());
  };
  if (IsBlock)
    return AddSlot(Blocks, Call.getArgOperand(2));
  if (IsRawUAV)
    return AddSlot(UAVs, Call.getArgOperand(2));
  switch (ID) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_texture_getlod: {
    // Texture and sampler are a pair.
    auto *Pair = dyn_cast<Constant>(Call.getArgOperand(3));
    const bool IsPair = Pair && Pair->getType()->isVectorTy();
    AddSlot(Textures, IsPair ? Pair->getAggregateElement(0u) : Pair);
    AddSlot(Samplers, IsPair ? Pair->getAggregateElement(1u) : Pair);
    break;
  }
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
    AddSlot(Textures, Call.getArgOperand(2));
    break;
  case Intrinsic::zgpu_uav_resfmt:
  case Intrinsic::zgpu_uav_resinfo:
    AddSlot(UAVs, Call.getArgOperand(2));
    break;
  }
}

void SlotUsage::addCall(const CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  const bool IsRawUAV = ID == Intrinsic::zgpu_load_uav || ID == Intrinsic::zgpu_store_uav ||
                        ID == Intrinsic::zgpu_atomic_op_uav ||
                        ID == Intrinsic::zgpu_atomic64_op_uav;
  const bool IsBlock = ID == Intrinsic::zgpu_ldc || ID == Intrinsic::zgpu_scalar_ldc;
  SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(Call);
  if (Usage.empty())
    return addUnmarkedCall(Call, ID, IsRawUAV, IsBlock);
  assert(Usage.size() == 1 && "Expects one resource usage");
  constexpr uint32_t IsTexture = 1;
  const ResourceUsage &Resource = Usage.front();
  const uint32_t First = Resource.descriptorSetOffset;
  const uint32_t Count = std::max(Resource.descriptorCount, 1u);
  const uint32_t IfMany = Count > 1 ? ~0u : 0;
  switch (ID) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_texture_getlod:
    add(Samplers, Resource.samplerSetOffset, Count);
    Flags |= StageFlag::IndexesSamplers & IfMany;
    LLVM_FALLTHROUGH;
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
    add(Textures, First, Count);
    Flags |= StageFlag::IndexesTextures & IfMany;
    break;
  case Intrinsic::zgpu_image_store:
    Flags |= StageFlag::WritesImages;
    LLVM_FALLTHROUGH;
  case Intrinsic::zgpu_image_atomics:
  case Intrinsic::zgpu_image_atomics64:
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_image_query:
  case Intrinsic::zgpu_uav_resfmt:
  case Intrinsic::zgpu_uav_resinfo:
    if (Resource.slotType == IsTexture)
      add(Textures, First, Count);
    else
      add(UAVs, First, Count);
    break;
  default:
    if (IsRawUAV)
      add(UAVs, First, Count);
    if (IsBlock) {
      add(Blocks, First, Count);
      Flags |= StageFlag::IndexesConstantBuffers & IfMany;
    }
  }
}

} // namespace

/// A binning variant uses less than the stage that it was made of.
void RidgeLinker::collectResourceUsage(Module &M, bool IsBinning) {
  SlotUsage Used;
  for (const Function &F : M)
    for (const Instruction &I : instructions(F))
      if (auto *Call = dyn_cast<CallInst>(&I))
        Used.addCall(*Call);

  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  Info.uniformBlocks = Used.Blocks;
  if (IsBinning) {
    Info.samplers &= Used.Samplers;
    for (unsigned W = 0; W != Used.Textures.size(); ++W)
      Info.textures[W] &= Used.Textures[W];
    for (unsigned W = 0; W != Used.UAVs.size(); ++W)
      Info.buffers[W] &= Used.UAVs[W];
    for (MutableArrayRef<uint32_t> Mask : {MutableArrayRef<uint32_t>(Info.fetchedTextures),
                                           {Info.imagesRead},
                                           {Info.imagesWritten},
                                           {Info.buffersRead},
                                           {Info.buffersWritten},
                                           {Info.imagesWithoutFormat}})
      std::fill(Mask.begin(), Mask.end(), 0);
    if (Used.UAVs[0] | Used.UAVs[1])
      Used.Flags |= StageFlag::HasBuffers;
    if (Used.Blocks)
      Used.Flags |= StageFlag::HasConstantBuffers;
    Info.flags &= ~AllUsageFlags | Used.Flags;
  }
  writeDXMetaInfoGlobal(*metaGV, Info);
}

Pass *RidgeLinker::createPatcher(uint32_t I) {
  return createRidgePatcherPass(stages[I].updater, stages[I].symbols);
}

} // namespace zcc
