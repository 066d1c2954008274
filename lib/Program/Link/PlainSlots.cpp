//===- PlainSlots.cpp - Slots of resources without a pipeline layout ------===//
//
// The front end counts the slots of each kind as a shader declares them. OpenGL ES has
// the numbers from the compiler, so here the gaps close that unused variables leave:
//
//   uniform sampler2D shadows[16], picture;     // only the picture is read: slot 0
//
// A driver of Vulkan counts the declarations itself, and the slots stay.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/StageRecords.h"
#include "Program/Link/Descriptors.h"
#include "Request/CompilerContext.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

/// The textures or the samplers of a stage.
class SlotRange {
public:
  void take(int8_t First, uint32_t Count) {
    for (uint32_t Slot = uint8_t(First); Count && Slot != NumSlots; ++Slot, --Count)
      Taken.set(Slot);
  }
  /// Where a slot is when all lie together.
  int8_t move(int8_t Slot) const {
    uint32_t New = 0;
    for (uint32_t I = 0; I != uint8_t(Slot); ++I)
      New += Taken.test(I);
    return New;
  }
  void writeMask(MutableArrayRef<uint32_t> Mask) const {
    const uint32_t Count = std::min<uint32_t>(Taken.count(), 32 * Mask.size());
    std::fill(Mask.begin(), Mask.end(), 0);
    for (uint32_t Slot = 0; Slot != Count; ++Slot)
      Mask[Slot / 32] |= 1u << Slot % 32;
  }

private:
  static constexpr uint32_t NumSlots = 256;
  BitVector Taken{NumSlots};
};

} // namespace

/// The table has no variables any more that the stage doesn't use.
static void closeGaps(BindlessLinkContext &Context) {
  // The shader's code has the slots of images that it reads as textures.
  if (any_of(Context.symbols[SymbolKind::Image],
             [](const GL_SYMBOL &Image) { return !Image.has(RecordFlag::UseUAVSlot); }))
    return;
  SlotRange Textures, Samplers;
  auto ForEachSlot = [&](function_ref<void(SlotRange &, int8_t & Slot, uint32_t Count)> Visit) {
    for (GL_SYMBOL &Sampler : Context.symbols[SymbolKind::Sampler]) {
      if (Sampler.dataType != DriverType::ZGL_SAMPLER)
        Visit(Textures, Sampler.textureSlot, Sampler.getSlotCount());
      if (!DriverType::isTexture(Sampler.dataType))
        Visit(Samplers, Sampler.samplerSlot, Sampler.getSlotCount());
    }
  };
  ForEachSlot([](SlotRange &Range, int8_t &Slot, uint32_t Count) { Range.take(Slot, Count); });
  // A structure's samplers lie in an array. Each is in the driver's list of members, too, where it
  // has the number that the front end gave.
  for (GL_SYMBOL &Member : Context.symbols[SymbolKind::UniformSubElement]) {
    if (!DriverType::isSampler(Member.dataType))
      continue;
    auto GetElement = [&](const GL_SYMBOL &Array) {
      return uint8_t(Member.samplerSlot - Array.samplerSlot);
    };
    const auto Array = find_if(Context.symbols[SymbolKind::Sampler], [&](const GL_SYMBOL &S) {
      return S.has(RecordFlag::Array) && GetElement(S) < S.getSlotCount();
    });
    const bool IsUsed = Array != Context.symbols[SymbolKind::Sampler].end();
    Member.textureSlot = IsUsed ? Textures.move(Array->textureSlot) + GetElement(*Array) : -1;
    Member.samplerSlot = IsUsed ? Samplers.move(Member.samplerSlot) : -1;
  }
  ForEachSlot([](SlotRange &Range, int8_t &Slot, uint32_t) { Slot = Range.move(Slot); });

  GlobalVariable *Record = findDXMetaInfo(*Context.updater.getModule());
  assert(Record && "a stage has no record");
  StageSummary Info = readDXMetaInfoGlobal(Record);
  Textures.writeMask(Info.textures);
  Samplers.writeMask(Info.samplers);
  writeDXMetaInfoGlobal(*Record, Info);
}

/// Returns whether the shader samples with more samplers than the hardware has.
static bool reportExcessSampler(BindlessLinkContext &Context) {
  const uint32_t NumSlots = getTargetFeatures().getUnsignedValue(ChipValue::ZV_MAX_SAMPLER_SLOTS);
  StringMap<const GL_SYMBOL *> Excess;
  for (const GL_SYMBOL &Symbol : Context.symbols[SymbolKind::Sampler])
    if (!DriverType::isTexture(Symbol.dataType) &&
        uint8_t(Symbol.samplerSlot) + std::max(Symbol.getSlotCount(), 1u) > NumSlots)
      Excess[Symbol.getName()] = &Symbol;
  if (Excess.empty())
    return false;
  for (const SampledTexture &Sampled : collectSampledTextures(*Context.updater.getModule()))
    if (const GL_SYMBOL *Sampler = Excess.lookup(Sampled.Sampler->getName())) {
      reportResource(
          Context.data, *Sampler, "The hardware has no slot for the sampler ",
          (Context.isVulkan ? ": without a pipeline layout there are " : ": there are ") +
              Twine(NumSlots));
      return true;
    }
  return false;
}

/// In OpenGL ES, buffers that are only read can be textures: behind those that the shader has.
static void turnReadOnlyBuffersIntoTextures(BindlessLinkContext &Context) {
  Module &M = *Context.updater.getModule();
  LLVMContext &C = M.getContext();
  auto GetNumber = [&](uint32_t Number) -> Metadata * {
    return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Number));
  };
  int32_t NextSlot = 0;
  for (uint32_t Kind : {SymbolKind::Sampler, SymbolKind::Image})
    for (const GL_SYMBOL &Symbol : Context.symbols[Kind])
      if (Symbol.textureSlot >= 0)
        NextSlot = std::max<int32_t>(NextSlot, Symbol.textureSlot + Symbol.getSlotCount());

  for (GL_SYMBOL &Symbol : Context.symbols[SymbolKind::BufferBlock]) {
    GlobalVariable *Global = M.getNamedGlobal(Symbol.getName());
    if (!Symbol.has(RecordFlag::ReadOnly) || !Global)
      continue;
    uint32_t Mode = Context.data.TextureFormatForSSBO;
    assert(Mode <= 3 && "Unknown image format");
    Symbol.textureFormat = Mode == 3   ? selectImageFormatForType(Global->getValueType())
                           : Mode == 2 ? uint32_t(ImageFormat::RGBA32UI)
                                       : uint32_t(ImageFormat::R32UI);
    Symbol.textureSlot = NextSlot;
    Symbol.flags |= RecordFlag::UseTextureSlot;
    MDNode *Place =
        MDNode::get(C, {GetNumber(5), GetNumber(0), GetNumber(NextSlot++), GetNumber(1)});
    M.getOrInsertNamedMetadata(ModuleName::AuxDescriptorList)
        ->addOperand(MDNode::get(C, {ConstantAsMetadata::get(Global), Place}));
    M.getOrInsertNamedMetadata(ModuleName::ReadOnlySsbo)
        ->addOperand(MDNode::get(C, ConstantAsMetadata::get(Global)));
  }
}

uint32_t assignPlainSlots(BindlessLinkContext &Context) {
  if (!Context.isVulkan)
    closeGaps(Context);
  if (reportExcessSampler(Context))
    return LinkResult::Failure;
  Module &M = *Context.updater.getModule();
  bool ReadOnlyBuffersAreTextures = Context.data.EnableUseTextureForROSSBO;
  for (uint32_t Kind : {SymbolKind::Image, SymbolKind::BufferBlock})
    updateResourceSymbolLocations(M, Kind, Context.kind, Context.symbols[Kind],
                                  ReadOnlyBuffersAreTextures);
  unrollImageArrays(Context.updater, Context.symbols[SymbolKind::Image]);
  for (uint32_t Kind : {SymbolKind::Sampler, SymbolKind::BufferBlock, SymbolKind::Unknown})
    Context.updater.resolveSymbolLocations(Context.symbols[Kind], Kind);
  if (ReadOnlyBuffersAreTextures && !Context.isVulkan)
    turnReadOnlyBuffersIntoTextures(Context);
  removeDummyResourceAccesses(M);
  remapSubsampledTextureCoordinates(
      Context.updater, Context.symbols,
      ResourceLayout(Context.data.lists.bindGroupElements, Context.kind));
  collectDXResourceUsage(M, Context.symbols);
  return LinkResult::Success;
}

} // namespace zcc
