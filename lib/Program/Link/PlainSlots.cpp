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
#include "Program/Link/LayoutFaults.h"
#include "Request/CompilerContext.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Numbers of 8 bits; the last one means none. Who needs so many is refused by name.
static int8_t takeSlots(uint32_t &Next, uint32_t Count) {
  const uint32_t First = std::min(Next, 254u);
  Next += Count;
  return First;
}

static void setFirstBits(MutableArrayRef<uint32_t> Mask, uint32_t Count) {
  for (uint32_t &Word : Mask) {
    const uint32_t InWord = std::min(Count, 32u);
    Word = maskTrailingOnes<uint32_t>(InWord);
    Count -= InWord;
  }
}

/// The table has no variables any more that the stage doesn't use. The others lie together, and
/// behind the samplers those images that are read as textures.
static void closeGaps(BindlessLinkContext &Context) {
  Module &M = *Context.updater.getModule();
  const MutableArrayRef<GL_SYMBOL> Samplers = Context.symbols[SymbolKind::Sampler];
  // Those of a structure are in the driver's list of members, too.
  std::vector<SmallVector<NestedSampler, 8>> Members;
  for (GL_SYMBOL &Sampler : Samplers)
    Members.push_back(dropUnreadSamplers(M, Context.symbols, Sampler));
  for (GL_SYMBOL &Member : Context.symbols[SymbolKind::UniformSubElement])
    if (DriverType::isSampler(Member.dataType))
      Member.textureSlot = Member.samplerSlot = -1;

  uint32_t NumTextures = 0, NumSamplers = 0;
  for (auto [Sampler, Nested] : zip(Samplers, Members)) {
    if (Sampler.dataType != DriverType::ZGL_SAMPLER)
      Sampler.textureSlot = takeSlots(NumTextures, Sampler.getSlotCount());
    if (!DriverType::isTexture(Sampler.dataType))
      Sampler.samplerSlot = takeSlots(NumSamplers, Sampler.getSlotCount());
    for (const NestedSampler &Member : Nested) {
      Member.Symbol->textureSlot = Sampler.textureSlot + Member.Element;
      Member.Symbol->samplerSlot = Sampler.samplerSlot + Member.Element;
    }
  }
  for (GL_SYMBOL &Image : Context.symbols[SymbolKind::Image])
    if (!Image.has(RecordFlag::UseUAVSlot))
      Image.textureSlot = takeSlots(NumTextures, Image.getSlotCount());

  GlobalVariable *Record = findDXMetaInfo(M);
  assert(Record && "a stage has no record");
  StageSummary Info = readDXMetaInfoGlobal(Record);
  setFirstBits(Info.textures, NumTextures);
  setFirstBits(Info.samplers, NumSamplers);
  writeDXMetaInfoGlobal(*Record, Info);
}

/// Returns whether the shader samples with more samplers than the hardware has.
static bool reportExcessSampler(BindlessLinkContext &Context) {
  const uint32_t NumSlots = getChipValue(ChipValue::ZV_MAX_SAMPLER_SLOTS);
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
