//===- LayoutFaults.cpp - Pipeline layouts that can't be right ------------===//

#include "Program/Link/LayoutFaults.h"
#include "Foundation/Chips.h"
#include "Request/CompilerContext.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Compares the resources that a shader uses with what the pipeline layout gives them, and logs the
// first fault of each check. Resources without any row go to reportMissing and placed ones to
// report, while reportSamplers looks at pairs and so needs the slots of all textures and samplers
// to be set. reportMissingLayout stands in when there is no layout at all. All of them write
// through reportResource and return true once they have written a message, which tells the caller
// that the link can't go on.
constexpr uint32_t OwnBinding = 92121; ///< of resources that the compiler adds

// Puts the name and place between the two parts of the text, so Problem has to end with a space
// and Rest begins with its own punctuation. A texture "tex" at set 0, binding 3 gives "Error: The
// pipeline layout has no slots for tex (set=0,binding=3): it gives ...". The log is added to, not
// replaced, and is also dumped if there is a compiler context.
void reportResource(CompileData &Data, const GL_SYMBOL &Symbol, const Twine &Problem,
                    const Twine &Rest) {
  Data.infoLog += ("Error: " + Problem + Symbol.getName() + " (set=" + Twine(Symbol.bindingSet) +
                   ",binding=" + Twine(Symbol.binding) + ")" + Rest + "\n")
                      .str();
  if (Data.compilerContext)
    Data.compilerContext->dumpString(Data.infoLog.c_str());
}

// The sum is made in 64 bits because both numbers come from the driver: 4294967295 + 2 stays above
// every limit instead of wrapping to 1.
uint64_t getEndOfOffsets(const BindGroupElement &Entry) {
  return uint64_t(Entry.dynamicOffsetArrayIndex) + Entry.elementCount;
}

// Reads only the last pair of brackets: "lights[2]" gives 2 and "a[1][3]" gives 3. A name without
// brackets, or with something other than a decimal number in them, gives 0, as getAsInteger
// returns true on failure.
uint32_t getElementIndex(StringRef Name) {
  uint32_t Index = 0;
  StringRef Digits = Name.rsplit('[').second;
  return Digits.consume_back("]") && !Digits.getAsInteger(10, Index) ? Index : 0;
}

// Keeps references only, so the context and the bindings must outlive this object. The options are
// those of the stage that the updater works on.
LayoutFaults::LayoutFaults(const BindlessLinkContext &Context, const DescriptorBindings &Bindings)
    : Context(Context), Data(Context.data), Options(Data.stages[Context.updater.getStageKind()]),
      Bindings(Bindings) {}

// Resources that the compiler has added itself are passed over, since no layout can know of them.
bool LayoutFaults::reportMissing(const GL_SYMBOL &Symbol) const {
  if (!Symbol.has(RecordFlag::Used) || Symbol.binding == OwnBinding)
    return false;
  reportResource(Data, Symbol, "Bind group info mismatches the shader source for symbol ");
  return true;
}

// The checks stop at the first fault, so a resource gets one message at most. Those for reserved
// slots and dynamic offsets read Entries[0], so a used uniform block must come with at least one
// entry.
bool LayoutFaults::report(const PlacedResource &R) const {
  return R.Symbol.has(RecordFlag::Used) &&
         (reportOtherKind(R) || reportMissingSlots(R) || reportReservedSlot(R) ||
          reportMissingSet(R) || reportFarOffset(R));
}

// The pairs are compared by place only if no half is missing.
bool LayoutFaults::reportSamplers() const { return reportMissingHalf() || reportUnfitPlaces(); }

/// The layout has a resource of another kind there. The shader would go on with a slot that nobody
/// has chosen.
bool LayoutFaults::reportOtherKind(const PlacedResource &R) const {
  constexpr uint32_t Textures = 1 << HwSlotType::Texture, Accesses = 1 << HwSlotType::UAV,
                     Samplers = Textures | 1 << HwSlotType::Sampler | 1 << HwSlotType::Combined,
                     Blocks = 1 << HwSlotType::ConstantBuffer |
                              1 << HwSlotType::InlineUniformBlock |
                              1 << HwSlotType::SharedConstants |
                              1 << HwSlotType::SharedConstantsAlternate;
  // Each row lists the slot types that suit a kind of symbol. Kinds without a row aren't checked
  // here.
  static constexpr struct {
    uint32_t Kind;
    const char *Name;
    uint32_t SlotTypes;
  } Rows[] = {{SymbolKind::UniformBlock, "uniform block", Blocks},
              {SymbolKind::BufferBlock, "storage buffer", Accesses | Textures},
              {SymbolKind::Image, "image", Accesses | Textures},
              {SymbolKind::Sampler, "texture or sampler", Samplers}};
  const auto *Row = find_if(Rows, [&](const auto &Row) { return Row.Kind == R.Kind; });
  // An input attachment in a descriptor is accepted whatever its slot type is.
  const bool IsFetched =
      R.ElementType == ElementType::InputAttachment && Context.isBindless(R.SlotType);
  // A slot type of 32 or more has no bit, so it suits no row and is reported as another kind,
  // unless it belongs to such an attachment.
  if (Row == std::end(Rows) || Row->SlotTypes & getSlotTypeBit(R.SlotType) || IsFetched)
    return false;
  reportResource(Data, R.Symbol, "The pipeline layout has another kind of resource for ",
                 Twine(": its slot type is ") + Twine(R.SlotType) + ", but the shader has a " +
                     Row->Name);
  return true;
}

/// The layout puts the resource into slots that the hardware doesn't have.
bool LayoutFaults::reportMissingSlots(const PlacedResource &R) const {
  constexpr uint32_t NumBlocks = 32, NumBuffers = 64;
  const GpuCapabilities &Chip = getTargetFeatures();
  for (const BindGroupElement &Entry : R.Entries) {
    // With several entries, as for a texture and its sampler, each one is measured by its own slot
    // type. A single entry goes by the type recorded for the resource.
    const uint32_t SlotType = R.Entries.size() > 1 ? Entry.slotType : R.SlotType;
    uint32_t Limit = 0;
    if (SlotType == HwSlotType::Texture)
      Limit = Chip.getUnsignedValue(ChipValue::ZV_MAX_TEXTURE_SLOTS);
    else if (SlotType == HwSlotType::Sampler)
      Limit = Chip.getUnsignedValue(ChipValue::ZV_MAX_SAMPLER_SLOTS);
    else if (SlotType == HwSlotType::ConstantBuffer)
      Limit = NumBlocks;
    else if (SlotType == HwSlotType::UAV)
      Limit = NumBuffers;
    // End lies one behind the last slot, and a count of 0 is taken as 1. For uniform blocks, slot
    // 30 with two elements ends at 32 and fits; slot 31 with two ends at 33 and is reported as "31
    // to 32". The 64-bit sum can't wrap. A limit of 0 means that the slot type isn't checked, and
    // descriptors take no slots.
    const uint64_t End = uint64_t(Entry.hwSlot) + std::max(Entry.elementCount, 1u);
    if (!Limit || Context.isBindless(SlotType) || End <= Limit)
      continue;
    reportResource(Data, R.Symbol, "The pipeline layout has no slots for ",
                   ": it gives " + Twine(Entry.hwSlot) + " to " + Twine(End - 1) +
                       ", but there are " + Twine(Limit));
    return true;
  }
  return false;
}

/// The layout puts a uniform block where driver and compiler have their own.
bool LayoutFaults::reportReservedSlot(const PlacedResource &R) const {
  constexpr uint32_t First = UniformBlockSlot::NamedConstants,
                     Last = UniformBlockSlot::PushConstants;
  if (R.Kind != SymbolKind::UniformBlock || R.SlotType != HwSlotType::ConstantBuffer ||
      Context.isBindless(R.SlotType))
    return false;
  // Elements of an array can have records of their own, while the entry gives the slot of the
  // first. With hwSlot 5, "lights[2]" is checked at slot 7.
  const uint32_t Slot = R.Entries[0].hwSlot + getElementIndex(R.Symbol.getName());
  if (Slot < First || Slot > Last)
    return false;
  reportResource(Data, R.Symbol, "The pipeline layout has no free slot for ",
                 ": it gives " + Twine(Slot) + ", but " + Twine(First) + " to " + Twine(Last) +
                     " are the driver's own");
  return true;
}

/// The descriptor lies in a set that the hardware has no base address for. How many it has differs
/// between samples, accesses to buffers and images, and loads of constants.
bool LayoutFaults::reportMissingSet(const PlacedResource &R) const {
  const GpuCapabilities &Chip = getTargetFeatures();
  // This is the highest set number, not a count, which is why the count for accesses is reduced by
  // 1 below. The sampler case comes first, so on chips without the flag it holds for a sampler
  // symbol whatever its slot type is.
  uint32_t Last = Chip.getUnsignedValue(ChipValue::ZV_MAX_BINDLESS_BASE);
  if (R.Kind == SymbolKind::Sampler && !getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS))
    Last = 4;
  else if (R.SlotType == HwSlotType::UAV)
    Last = Chip.getUnsignedValue(ChipValue::ZV_BINDLESS_BASE_COUNT) - 1;
  // Resources in slots may come from any set, since no base address is needed for them.
  if (R.Symbol.bindingSet <= Last || !Context.isBindless(R.SlotType))
    return false;
  reportResource(Data, R.Symbol, "The hardware can't reach ",
                 ": descriptors can be in the sets 0 to " + Twine(Last));
  return true;
}

/// The offset that each draw gives has a number that no driver needs.
bool LayoutFaults::reportFarOffset(const PlacedResource &R) const {
  // Offsets are numbered from 0 and the end is exclusive: index 4095 with one element ends at 4096
  // and passes, index 4096 ends at 4097 and is reported. Without patching the numbers aren't used
  // here, so they aren't checked.
  if (R.Kind != SymbolKind::UniformBlock || !Options.EnableUBODynamicOffsetPatching ||
      !R.Entries[0].isDynamic || getEndOfOffsets(R.Entries[0]) <= MaxDynamicOffsets)
    return false;
  reportResource(Data, R.Symbol, "The pipeline layout has no dynamic offset for ",
                 ": it gives " + Twine(R.Entries[0].dynamicOffsetArrayIndex) + ", but there are " +
                     Twine(MaxDynamicOffsets));
  return true;
}

/// Has the layout such a row for the texture or sampler? Some rows stand for both.
bool LayoutFaults::hasRow(const GL_SYMBOL &Symbol, uint32_t SlotType) const {
  // One binding can have several rows, such as one for the texture and one for the sampler, so a
  // single match is enough.
  return any_of(Bindings.find(Symbol.bindingSet, Symbol.binding), [&](const BindGroupElement *Row) {
    return Row->slotType == SlotType || Row->slotType == HwSlotType::Combined ||
           Row->slotType == HwSlotType::Mutable ||
           Row->elementType == ElementType::InputAttachment ||
           (Row->elementType == ElementType::CombinedSampler && Data.EnableDeterministicBGE);
  });
}

/// The layout lacks the texture or the sampler of a pair. The shader would take whatever another
/// slot holds. Only samples need a sampler: texel fetches and sizes don't.
bool LayoutFaults::reportMissingHalf() const {
  // Collects the symbols that lack a sampler row. They become a fault only if the shader really
  // samples with them, which the second loop finds out.
  StringMap<const GL_SYMBOL *> WithoutSampler;
  for (const GL_SYMBOL &Symbol : Context.symbols[SymbolKind::Sampler]) {
    // A binding without any row is left to reportMissing, which has a message of its own for it.
    if (!Symbol.has(RecordFlag::Used) || Bindings.find(Symbol.bindingSet, Symbol.binding).empty())
      continue;
    // A pure sampler has no texture half that could be missing. For the others a missing texture
    // is a fault at once, as fetches need it too.
    if (Symbol.dataType != DriverType::ZGL_SAMPLER && !hasRow(Symbol, HwSlotType::Texture)) {
      reportResource(Data, Symbol, "The pipeline layout has no texture for ",
                     ": it has only a row for the sampler");
      return true;
    }
    if (!hasRow(Symbol, HwSlotType::Sampler))
      WithoutSampler[Symbol.getName()] = &Symbol;
  }
  if (WithoutSampler.empty())
    return false;
  // Records and sampled globals are matched by name. lookup gives null for a sampler that isn't in
  // the map, so samplers with a row pass.
  for (const SampledTexture &Sampled : collectSampledTextures(*Context.updater.getModule()))
    if (const GL_SYMBOL *Symbol = WithoutSampler.lookup(Sampled.Sampler->getName())) {
      reportResource(Data, *Symbol, "The pipeline layout has no sampler for ",
                     ": it has only a row for the texture");
      return true;
    }
  return false;
}

/// The shader samples with a slot and a descriptor at once, or processes an image in a descriptor.
/// The hardware takes texture and sampler from the same kind of place, and older chips process only
/// what has a slot.
bool LayoutFaults::reportUnfitPlaces() const {
  // With none of these options, textures and samplers have no descriptors that could clash with
  // slots.
  if (!Data.EnableBindlessTexture && !Data.EnableBindlessSampler && !Data.EnableDeterministicBGE)
    return false;
  StringMap<const GL_SYMBOL *> ByName;
  for (const GL_SYMBOL &Symbol : Context.symbols[SymbolKind::Sampler])
    ByName[Symbol.getName()] = &Symbol;
  for (const SampledTexture &Sampled : collectSampledTextures(*Context.updater.getModule())) {
    const GL_SYMBOL *Texture = ByName.lookup(Sampled.Texture->getName()),
                    *Sampler = ByName.lookup(Sampled.Sampler->getName());
    // A global without a record has no known place, so the pair can't be judged.
    if (!Texture || !Sampler)
      continue;
    // A negative slot number means that the resource is in a descriptor. That alone is a fault for
    // processed images on chips without the feature, even if the sampler is in a descriptor too.
    if (Sampled.IsProcessed && Texture->textureSlot < 0 &&
        !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_IMG_BINDLESS)) {
      reportResource(
          Data, *Texture, "The hardware can't process the image ",
          ": on this chip it needs a slot, but the pipeline layout has it in a descriptor");
      return true;
    }
    // Both sides are equal when both halves have slots or both have descriptors. Texture slot 3
    // with sampler slot -1 compares false with true and is reported.
    if ((Texture->textureSlot < 0) == (Sampler->samplerSlot < 0))
      continue;
    const bool HasSlot = Sampler->samplerSlot >= 0;
    reportResource(Data, *Sampler, "The hardware can't sample with ",
                   Twine(": the pipeline layout has the sampler in a ") +
                       (HasSlot ? "slot" : "descriptor") + ", but the texture in a " +
                       (HasSlot ? "descriptor" : "slot"));
    return true;
  }
  return false;
}

// Asks for each kind whether its slot type would be placed in descriptors, and reports the first
// used resource for which that holds. Uniform blocks in reserved slots are excepted, as are
// resources that the compiler adds: neither gets its place from a layout.
bool reportMissingLayout(const BindlessLinkContext &Context) {
  // The order of the rows decides which resource is named when several are at fault. Samplers are
  // judged by the texture's slot type alone.
  static constexpr std::pair<uint32_t, uint32_t> Kinds[] = {
      {SymbolKind::Image, HwSlotType::UAV},
      {SymbolKind::Sampler, HwSlotType::Texture},
      {SymbolKind::BufferBlock, HwSlotType::UAV},
      {SymbolKind::UniformBlock, HwSlotType::ConstantBuffer}};
  for (auto [Kind, SlotType] : Kinds)
    for (const GL_SYMBOL &Symbol : Context.symbols[Kind])
      if (Context.isBindless(SlotType) && Symbol.has(RecordFlag::Used) &&
          Symbol.binding != OwnBinding &&
          (Kind != SymbolKind::UniformBlock || !isReservedUboSlot(Symbol.uboSlot))) {
        reportResource(Context.data, Symbol, "There is no pipeline layout with a descriptor for ");
        return true;
      }
  return false;
}

} // namespace zcc
