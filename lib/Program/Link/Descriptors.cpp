//===- Descriptors.cpp - Where the driver puts a stage's resources --------===//

#include "Program/Link/Descriptors.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Program/Link/LayoutFaults.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// The types are also the first word numbers in BindlessDescriptorOffsets. The parts of a combined
// sampler start at word 5 there, so a larger count would run into them.
constexpr unsigned NumAuxDescriptorTypes = 5;

static Metadata *getNumber(LLVMContext &C, uint32_t Number) {
  return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Number));
}

/// Word I of the first node in a list, or Default.
static uint32_t getFirstNodeWord(const Module &M, StringRef List, unsigned I, uint32_t Default) {
  // A missing list, an empty one and a word that is no integer all give Default.
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes || !Nodes->getNumOperands())
    return Default;
  return getIntOperand(Nodes->getOperand(0), I).value_or(Default);
}

// Storage descriptors have a switch of their own beside the general test, so either can make them
// bindless.
bool BindlessLinkContext::isBindless(uint32_t SlotType) const {
  return isBindlessSlot(data, SlotType) || (SlotType == HwSlotType::UAV && data.EnableBindlessUAV);
}

namespace {

// Places the resources of one stage. run() goes through the kinds; for each symbol the layout's
// entries are found, checked and turned into slots or offsets, which are stored in the record and
// then written to the module. What is gathered on the way, such as the slot types in use, decides
// at the end which named constants and meta flags the stage gets. An object serves for one run.
class DescriptorAssignment {
public:
  explicit DescriptorAssignment(BindlessLinkContext &Context);
  uint32_t run();

private:
  uint32_t assignKind(uint32_t Kind);
  bool findEntries(PlacedResource &R);
  void resolveMutableType(PlacedResource &R);
  void placeCombinedSampler(PlacedResource &R);
  void placeResource(PlacedResource &R);
  void placeSpecialImage(PlacedResource &R);
  void recordSampler(PlacedResource &R, const BindGroupElement &Entry);
  void writeLocation(PlacedResource &R, MDNode *Node);
  void listAuxDescriptors();
  void addNamedConstants();
  void writeMetaFlags();

  BindlessLinkContext &Context;
  Module &M;
  CompileData &Data;
  const StageOptions &Options;
  // Its sampler details are keyed by the address of the symbol record, so a record that moved
  // would lose them.
  ResourceLayout Layout;
  // Built from Layout.Bindings, so it has to be declared after Layout.
  const LayoutFaults Faults;
  const bool IsBindlessUAV;
  // Words 2 and 3 of the module's descriptor sizes, or 64 when they are missing. Strides in bytes
  // are divided by them to get steps in descriptors.
  uint32_t BufferDescriptorSize, StorageDescriptorSize;
  uint32_t UsedSlotTypes = 0; ///< a bit for each type
  // Gathered while images are placed and turned into meta flags at the end.
  bool ReadsImages = false, WritesImages = false;
  uint32_t NumDynamicOffsets = 0; ///< of the layout; storage buffers are counted with uniform ones
  // Set once a uniform block with a dynamic offset has been written. Without one, the named
  // constants for the offsets are not made.
  bool HasDynamicBuffer = false;
};

} // namespace

DescriptorAssignment::DescriptorAssignment(BindlessLinkContext &Context)
    : Context(Context), M(*Context.updater.getModule()), Data(Context.data),
      Options(Data.stages[Context.updater.getStageKind()]),
      Layout(Data.lists.bindGroupElements, Context.kind), Faults(Context, Layout.Bindings),
      IsBindlessUAV(Context.isBindless(HwSlotType::UAV)) {
  if (Data.EnableBindlessCBuffer)
    M.getOrInsertNamedMetadata(ModuleName::BindlessCb);
  if (IsBindlessUAV)
    M.getOrInsertNamedMetadata(ModuleName::BindlessUav);
  BufferDescriptorSize = getFirstNodeWord(M, ModuleName::BindlessDescriptorSize, 2, 64);
  StorageDescriptorSize = getFirstNodeWord(M, ModuleName::BindlessDescriptorSize, 3, 64);
  // Adding up the elements falls short if there are gaps. Two dynamic entries of one element each
  // make a sum of 2, but if the offsets of one end at 4, room for 4 is needed. So the larger
  // number counts, up to MaxDynamicOffsets. The sums have 64 bits so that large counts don't wrap
  // before they are limited.
  uint64_t Sum = 0, End = 0; // the driver can leave numbers out
  for (const BindGroupElement &Entry : Data.lists.bindGroupElements)
    if (Entry.isDynamic) {
      Sum += Entry.elementCount;
      End = std::max(End, getEndOfOffsets(Entry));
    }
  NumDynamicOffsets = std::min<uint64_t>(std::max(Sum, End), MaxDynamicOffsets);
}

//===----------------------------------------------------------------------===//
// The layout's entries for a resource
//===----------------------------------------------------------------------===//

bool DescriptorAssignment::findEntries(PlacedResource &R) {
  // Written back to the record, because later steps look up the layout again by set and binding.
  if (R.Symbol.binding == GL_SYMBOL::NoBinding)
    R.Symbol.binding = 0;
  for (const BindGroupElement *Entry :
       Layout.Bindings.find(R.Symbol.bindingSet, R.Symbol.binding)) {
    // Every entry looked at is noted in the module, also the one that ends the search.
    addNamedWords(M, ModuleName::ResourceBindlessInfo,
                  {0, uint32_t(Entry->elementType), Entry->bindlessIndex, Entry->elementOffset,
                   Entry->slotType, Entry->bindlessIndex, Entry->descriptorSetOffset,
                   Entry->elementCount});
    R.Entries.push_back(*Entry);
    // Texture and sampler can have types of their own.
    const bool IsPart =
        R.Kind == SymbolKind::Sampler && DriverType::isSampler(R.Symbol.dataType) &&
        (Entry->elementType == ElementType::Texture || Entry->elementType == ElementType::Sampler);
    // One entry is enough for most resources. Combined samplers go on, and so do texture and
    // sampler entries that together serve a sampler variable, up to three: texture, sampler and
    // constant buffer.
    if (R.Entries.size() == 3 || (Entry->elementType != ElementType::CombinedSampler && !IsPart))
      break;
  }
  // It is left to the caller whether a missing entry is an error.
  if (R.Entries.empty())
    return false;
  // The texture comes first.
  if (R.Entries.size() == 2 && R.Entries[0].slotType != HwSlotType::Texture)
    std::swap(R.Entries[0], R.Entries[1]);
  // Several entries make a combined sampler, whatever type each has for itself. The slot type
  // comes from the first entry, which is why the swap is done before.
  R.ElementType =
      R.Entries.size() > 1 ? int32_t(ElementType::CombinedSampler) : R.Entries[0].elementType;
  R.SlotType = R.Entries[0].slotType;
  return true;
}

/// The shader says what it takes the descriptor for.
void DescriptorAssignment::resolveMutableType(PlacedResource &R) {
  // The layout leaves the type open, so kind and data type of the symbol decide. A sampler
  // variable of a sampler type becomes a combined sampler, for example, and one of another type a
  // plain sampler.
  auto [Element, Slot] = [&]() -> std::pair<int32_t, uint32_t> {
    switch (R.Kind) {
    case SymbolKind::UniformBlock:
      return {ElementType::UniformBuffer, HwSlotType::ConstantBuffer};
    case SymbolKind::Sampler:
      // This flag goes before the data type, and the result is placed as a plain texture.
      if (R.Symbol.has(RecordFlag::SamplerInMutableSet))
        return {0, HwSlotType::Texture};
      if (DriverType::isSampler(R.Symbol.dataType))
        return {ElementType::CombinedSampler, HwSlotType::Combined};
      return {ElementType::Sampler, HwSlotType::Sampler};
    case SymbolKind::Image:
      return {ElementType::StorageImage, HwSlotType::UAV};
    case SymbolKind::BufferBlock:
      return {ElementType::StorageBuffer, HwSlotType::UAV};
    case SymbolKind::Unknown:
      return {ElementType::AccelerationStructure, HwSlotType::AccelerationStructure};
    }
    // The cases are exactly the kinds that run() goes through. A kind added there needs a case
    // here.
    llvm_unreachable("Shouldn't be hitting this case");
  }();
  R.ElementType = Element;
  R.SlotType = Slot;
  // The choice is noted as variable, set, binding, slot type and element type. A symbol without a
  // variable in the module needs no note.
  if (GlobalVariable *Global = M.getNamedGlobal(R.Symbol.getName())) {
    LLVMContext &C = M.getContext();
    M.getOrInsertNamedMetadata(ModuleName::MutableResources)
        ->addOperand(MDNode::get(
            C, {ConstantAsMetadata::get(Global), getNumber(C, R.Symbol.bindingSet),
                getNumber(C, R.Symbol.binding), getNumber(C, Slot), getNumber(C, Element)}));
  }
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

void DescriptorAssignment::recordSampler(PlacedResource &R, const BindGroupElement &Entry) {
  // Makes the details on first use, so a sampler has them even without a color space list.
  SamplerLayout &Sampler = Layout.Samplers[&R.Symbol];
  Sampler.DescriptorSet = R.Symbol.bindingSet;
  // The first list found is kept. It has one transform for each element of the entry, so the
  // driver's array must be that long.
  if (Entry.colorSpaceTransform && Sampler.ColorSpaces.empty()) {
    // The driver passes plain words, and the cast below reads them in threes.
    static_assert(sizeof(ColorSpaceTransform) == sizeof(uint32_t[3]));
    Sampler.ColorSpaces = {reinterpret_cast<const ColorSpaceTransform *>(Entry.colorSpaceTransform),
                           Entry.elementCount};
    R.Symbol.flags |= RecordFlag::HasSamplerList;
  }
}

void DescriptorAssignment::placeCombinedSampler(PlacedResource &R) {
  GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Texture = R.Entries[0];
  // With a single entry, texture, sampler and buffer all refer to it, and GetPart tells them
  // apart.
  const BindGroupElement &Sampler = R.Entries[R.Entries.size() > 1 ? 1 : 0];
  const BindGroupElement &Buffer = R.Entries.back();
  // A lone entry holds all parts behind each other, or the texture of texel fetches.
  const bool IsWhole = R.Entries.size() == 1 &&
                       (R.SlotType != HwSlotType::Texture || Data.EnableDeterministicBGE),
             IsTexture = R.Entries.size() == 1 && !IsWhole;
  // Distance of a part within a lone entry. If the module lists no distances, the parts follow
  // each other: an entry at 40 has its texture at 40, its sampler at 41 and its constant buffer at
  // 42. Separate entries have offsets of their own and add 0.
  auto GetPart = [&](unsigned Part) {
    return IsWhole ? getFirstNodeWord(M, ModuleName::BindlessDescriptorOffsets, 5 + Part, Part) : 0;
  };
  assert((IsWhole || !Data.EnableDeterministicBGE) &&
         "combined sampler only needs one bindless group entry");
  // The slot -1 means that the part is found through its bindless offset.
  Symbol.textureSlot = IsWhole || Data.EnableBindlessTexture ? -1 : int8_t(Texture.hwSlot);
  Symbol.samplerSlot = IsWhole || Data.EnableBindlessSampler ? -1 : int8_t(Sampler.hwSlot);
  // A texel fetch needs no sampler of its own, so the slot doesn't come from the entry.
  if (IsTexture)
    Symbol.samplerSlot = Data.EnableBindlessTexture ? -1 : 0;
  Symbol.bindlessOffset = Texture.descriptorSetOffset + GetPart(0);
  Symbol.bindlessSamplerOffset = Sampler.descriptorSetOffset + GetPart(1);
  // Despite its name the field holds the stride in bytes, and writeLocation divides it as such.
  Symbol.descriptorCount = Texture.strideInBytes;
  // Both bits are set here, since the combined slot type alone wouldn't switch on the texture and
  // sampler flags in writeMetaFlags.
  UsedSlotTypes |= 1u << HwSlotType::Texture | 1u << HwSlotType::Sampler;

  recordSampler(R, Sampler);
  SamplerLayout &Details = Layout.Samplers[&Symbol];
  Details.IsSubsampled = any_of(R.Entries, [](const auto &Entry) { return Entry.subsampled; });
  if (any_of(R.Entries, [](const auto &Entry) { return Entry.subsampledCB; })) {
    assert((IsWhole || R.Entries.size() == 3) &&
           "combined sampler using bindless cb needs 3 bindless group entries");
    // In the bindless case the slot is ~0 and ConstantBuffer is an offset; otherwise both hold the
    // hardware slot.
    Symbol.uboSlot = Data.EnableBindlessCBuffer ? ~0u : Buffer.hwSlot;
    Details.ConstantBuffer =
        Data.EnableBindlessCBuffer ? Buffer.descriptorSetOffset + GetPart(2) : Buffer.hwSlot;
  }
}

void DescriptorAssignment::placeResource(PlacedResource &R) {
  GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Entry = R.Entries[0];
  bool IsBlock = R.Kind == SymbolKind::BufferBlock || R.Kind == SymbolKind::UniformBlock;
  // An array of blocks has a symbol for each element, with the index in its name, and all of them
  // share one entry. Other kinds start at element 0.
  uint32_t Element = IsBlock ? getElementIndex(Symbol.getName()) : 0;
  UsedSlotTypes |= getSlotTypeBit(R.SlotType);
  Symbol.descriptorCount = Entry.strideInBytes;
  if (Context.isBindless(R.SlotType)) {
    // For kinds that aren't blocks Element is 0, so it doesn't matter which size they get here.
    uint32_t Size =
        R.Kind == SymbolKind::UniformBlock ? BufferDescriptorSize : StorageDescriptorSize;
    // The step between elements is counted in descriptors. With a size of 64, a stride of 128 and
    // a base of 10, element 3 lies at 10 + 3 * 2 = 16. A stride that is missing or smaller than a
    // descriptor gives a step of 1 instead of 0, which would put all elements in one place.
    bool HasSize = Entry.strideInBytes != NotGiven && Entry.strideInBytes >= Size;
    uint32_t Offset =
        Entry.descriptorSetOffset + Element * (HasSize ? Entry.strideInBytes / Size : 1);
    setHwSlot(Symbol, R.SlotType, ~0u);
    Symbol.bindlessOffset = Symbol.bindlessSamplerOffset = Offset;
  } else {
    setHwSlot(Symbol, R.SlotType, Entry.hwSlot + Element);
  }
  if (R.SlotType == HwSlotType::Sampler)
    recordSampler(R, Entry);
  // Has to come last, because it replaces the sampler slot and offset set above for texel buffers
  // and attachments.
  placeSpecialImage(R);
}

void DescriptorAssignment::placeSpecialImage(PlacedResource &R) {
  GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Entry = R.Entries[0];
  if (R.Kind == SymbolKind::Image) {
    // An image declared neither read-only nor write-only counts as both read and written.
    ReadsImages |= !Symbol.has(RecordFlag::WriteOnly);
    WritesImages |= !Symbol.has(RecordFlag::ReadOnly);
    if (Entry.packedImage)
      setImageStoreAttributeFlag(M, Symbol);
  }
  // A range test that depends on the order of the driver's type numbers.
  bool IsTexelBuffer = Symbol.dataType >= DriverType::GL_SAMPLER_BUFFER &&
                       Symbol.dataType <= DriverType::GL_UNSIGNED_INT_SAMPLER_BUFFER;
  bool IsAttachment = R.ElementType == ElementType::InputAttachment;
  // Both are read without a sampler, so no sampler place from the entry may remain in the record.
  if (IsTexelBuffer || IsAttachment) {
    Symbol.samplerSlot = Data.EnableBindlessTexture ? -1 : 0;
    Symbol.bindlessSamplerOffset = 0;
  }
  if (IsAttachment && Context.inputAttachments)
    Context.inputAttachments->push_back({Symbol.inputAttachmentIndex, Symbol.bindingSet,
                                         Symbol.binding, Entry.hwSlot,
                                         Symbol.has(RecordFlag::InputAttachment)});
  // The value ~0u marks an image that is no attachment. The element type is already the resolved
  // one if the descriptor was mutable.
  if (R.ElementType == ElementType::StorageImage && Symbol.imageAttachmentIndex != ~0u)
    addNamedWords(M, ModuleName::ImageAttachment,
                  {Symbol.imageAttachmentIndex, Symbol.bindingSet, Symbol.binding, Entry.hwSlot});
}

// Carries the place from the record into the module, so it must follow the placing. Uniform blocks
// have their own metadata nodes; the other kinds are moved through the updater.
void DescriptorAssignment::writeLocation(PlacedResource &R, MDNode *Node) {
  const GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Entry = R.Entries[0];
  bool InDescriptors = Context.isBindless(R.SlotType);
  if (R.Kind == SymbolKind::UniformBlock) {
    CBLocationUpdate Place;
    Place.Slot = InDescriptors ? -1 : int32_t(Symbol.uboSlot);
    Place.BindlessIndex = Symbol.bindlessOffset;
    Place.InlineForm = Symbol.hwSlotType;
    Place.DescriptorStride = Symbol.descriptorCount;
    Place.HasDynamicOffset = Options.EnableUBODynamicOffsetPatching && Entry.isDynamic;
    Place.DynamicOffset = Entry.dynamicOffsetArrayIndex;
    // The last index belongs to the array: 3 elements from index 4 on use the offsets 4 to 6.
    Place.LastDynamicOffset = Entry.dynamicOffsetArrayIndex + Entry.elementCount - 1;
    updateCBLocationNode(M, Node, Symbol.getName(), Place);
    if (Place.HasDynamicOffset) {
      M.getOrInsertNamedMetadata(ModuleName::HasDynamicOffsetUbo);
      HasDynamicBuffer = true;
    }
    return;
  }
  SymbolMove Move;
  Move.Kind = R.Kind;
  Move.Node = Node;
  // A bindless offset already includes the array element, as placeResource added it. The entry's
  // slot doesn't, so the element is added below for that case alone.
  Move.Location = InDescriptors ? Symbol.bindlessOffset : Entry.hwSlot;
  if (R.Kind == SymbolKind::BufferBlock && !InDescriptors)
    Move.Location += getElementIndex(Symbol.getName());
  // Converted from bytes to descriptors: 128 bytes at a size of 64 give 2, and a stride below one
  // descriptor gives 1 instead of 0.
  if (R.Kind == SymbolKind::BufferBlock && InDescriptors && Symbol.descriptorCount != NotGiven)
    Move.Stride = std::max(Symbol.descriptorCount / StorageDescriptorSize, 1u);
  updateSymbolGetRegLocations(M, Symbol.getName(), Move, &Context.updater);
}

//===----------------------------------------------------------------------===//
// The resources of one kind
//===----------------------------------------------------------------------===//

/// Buffers that the compiler has made for itself are placed by their makers.
static bool isOwnBuffer(const MDNode *Node) {
  ZGPUSymbolInfo Info;
  if (Node)
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
  return Info.Category == LGT_RAY_PAYLOAD || Info.Category == LGT_INCOMING_RAY_PAYLOAD ||
         Info.Category == LGT_CALLABLE_DATA || Info.Category == LGT_INCOMING_CALLABLE_DATA;
}

uint32_t DescriptorAssignment::assignKind(uint32_t Kind) {
  // The kinds keep their nodes in different lists. The map leads from a variable to its node and
  // gives null for a symbol that has none.
  StringRef List = Kind == SymbolKind::BufferBlock    ? ModuleName::SymbolsBuffer
                   : Kind == SymbolKind::UniformBlock ? ModuleName::CbLocations
                                                      : ModuleName::SymbolsConst;
  GlobalNodeMap Nodes;
  buildGlobalToMetadataMap(Nodes, M.getNamedMetadata(List));
  for (GL_SYMBOL &Symbol : Context.symbols[Kind]) {
    MDNode *Node = Nodes.lookup(M.getNamedGlobal(Symbol.getName()));
    // Blocks in reserved slots and the compiler's own buffers are not in the driver's layout and
    // would be reported as missing.
    if (Kind == SymbolKind::UniformBlock ? isReservedUboSlot(Symbol.uboSlot)
                                         : Kind == SymbolKind::BufferBlock && isOwnBuffer(Node))
      continue;
    PlacedResource R{Symbol, Kind};
    if (!findEntries(R)) {
      // If this is no error, the symbol stays as it is and the next one follows.
      if (Faults.reportMissing(Symbol))
        return LinkResult::Failure;
      continue;
    }
    // Must precede the checks and the placing, since both go by the types that are settled here.
    if (R.SlotType == HwSlotType::Mutable)
      resolveMutableType(R);
    if (Faults.report(R))
      return LinkResult::Failure;
    Symbol.fromBindGroup = R.Entries[0].isPartiallyBound;
    // Several entries for one symbol also lead here, because findEntries gives them this type.
    if (R.ElementType == ElementType::CombinedSampler)
      placeCombinedSampler(R);
    else
      placeResource(R);
    writeLocation(R, Node);
  }
  return 0;
}

uint32_t DescriptorAssignment::run() {
  for (uint32_t Kind : {SymbolKind::Image, SymbolKind::Sampler, SymbolKind::BufferBlock,
                        SymbolKind::UniformBlock, SymbolKind::Unknown}) {
    if (uint32_t Failure = assignKind(Kind))
      return Failure;
    // Checked when all samplers are recorded, before their locations are resolved below.
    if (Kind == SymbolKind::Sampler && Faults.reportSamplers())
      return LinkResult::Failure;
    MutableArrayRef<GL_SYMBOL> Symbols = Context.symbols[Kind];
    if (Kind == SymbolKind::Image) {
      if (Context.isVulkan)
        setImageDescriptorSets(M, Symbols);
      // Image arrays are unrolled instead of going through resolveSymbolLocations. Uniform blocks
      // need neither step, as writeLocation has updated their nodes.
      unrollImageArrays(Context.updater, Symbols);
    } else if (Kind != SymbolKind::UniformBlock) {
      Context.updater.resolveSymbolLocations(Symbols, Kind, &Layout);
    }
  }
  if (Context.isVulkan) {
    // Needs the bindless offsets of the storage buffers, which exist once their kind is done.
    if (IsBindlessUAV)
      listAuxDescriptors();
    removeDummyResourceAccesses(M);
    attachImageAccessResourceUsage(Context.updater, Layout.Bindings);
    addNamedConstants();
  }
  // Takes the sampler details that were gathered in Layout while the samplers were placed.
  remapSubsampledTextureCoordinates(Context.updater, Context.symbols, Layout);
  collectDXResourceUsage(M, Context.symbols, &Layout.Bindings);
  if (Context.isVulkan)
    writeMetaFlags();
  return 0;
}

//===----------------------------------------------------------------------===//
// Further descriptors of storage buffers
//===----------------------------------------------------------------------===//

/// Loads of small types go through descriptors of their own, which see the same memory as another
/// format.
void DescriptorAssignment::listAuxDescriptors() {
  LLVMContext &C = M.getContext();
  std::map<std::tuple<uint32_t, uint32_t, uint32_t>, const AuxBindGroupElement *> AuxEntries;
  // Of several entries with the same type, set and binding the first is kept.
  for (const AuxBindGroupElement &Entry : Data.lists.auxBindGroupElements)
    AuxEntries.try_emplace({Entry.auxDescType, Entry.bindlessIndex, Entry.elementOffset}, &Entry);

  for (const GL_SYMBOL &Symbol : Context.symbols[SymbolKind::BufferBlock]) {
    GlobalVariable *Global = M.getNamedGlobal(Symbol.getName());
    auto Entries = Layout.Bindings.find(Symbol.bindingSet, Symbol.binding);
    if (!Global || Entries.empty())
      continue;
    const BindGroupElement &Entry = *Entries[0];
    SmallVector<Metadata *, 6> Operands = {ConstantAsMetadata::get(Global)};
    // The distance is measured from the buffer's main descriptor and added to the symbol's own
    // offset, so array elements keep their shift. With the main entry at 16 and the further one at
    // 20, an element at 18 gets 22.
    auto Add = [&](uint32_t Type, uint32_t Set, uint32_t Distance, uint32_t Stride) {
      Operands.push_back(
          MDNode::get(C, {getNumber(C, Type), getNumber(C, Set),
                          getNumber(C, Symbol.bindlessOffset + Distance), getNumber(C, Stride)}));
    };
    for (uint32_t Type = 0; Type != NumAuxDescriptorTypes; ++Type) {
      if (Data.EnableDeterministicBGE) {
        // With one entry for everything the distances come from the module, and 0 means that there
        // is no descriptor of this type.
        if (uint32_t Distance = getFirstNodeWord(M, ModuleName::BindlessDescriptorOffsets, Type, 0))
          Add(Type, Entry.bindlessIndex, Distance, Entry.strideInBytes);
      } else if (auto Aux = AuxEntries.find({Type, Symbol.bindingSet, Symbol.binding});
                 Aux != AuxEntries.end()) {
        // The distance is unsigned. If the further descriptor lies before the main one, it wraps
        // around, and the addition in Add brings it back.
        Add(Type, Aux->second->auxBindlessIndex,
            Aux->second->auxDescSetOffset - Entry.descriptorSetOffset,
            Aux->second->auxDescStrideInBytes);
      }
    }
    // The first operand is the buffer itself, so a size of 1 means that nothing was found.
    if (Operands.size() > 1)
      M.getOrInsertNamedMetadata(ModuleName::AuxDescriptorList)
          ->addOperand(MDNode::get(C, Operands));
  }
}

//===----------------------------------------------------------------------===//
// What the driver gives beside the descriptors
//===----------------------------------------------------------------------===//

void DescriptorAssignment::addNamedConstants() {
  auto Add = [&](uint32_t Number, uint32_t Type, uint32_t Count) {
    Context.updater.getOrCreateNamedConstantGlobal(Number, Context.symbols, Type, Count);
  };
  bool HasSharedConstants = UsedSlotTypes >> HwSlotType::SharedConstants & 1;
  if ((IsBindlessUAV && Options.EnableDirectSSBOViaPhyAddr) || HasSharedConstants)
    Add(NamedConstant::BindlessBasesPtrs, DriverType::GL_INT_VEC2,
        getTargetFeatures().getValue(ChipValue::ZV_BINDLESS_BASE_COUNT));
  // Dynamic offsets in the layout don't matter if no uniform block of this stage uses them.
  if (!HasDynamicBuffer)
    return;
  // The array covers the offsets of the whole layout, not just those of this stage, because blocks
  // are given their index in the layout's numbering. The upper bounds below have the same length
  // for the same reason.
  Add(NamedConstant::DynamicDescriptorOffsets, DriverType::GL_UNSIGNED_INT, NumDynamicOffsets);
  if (Options.EnableRobustBufferAccess || Options.EnableRobustBufferAccess2)
    Add(NamedConstant::DynamicDescriptorUpperBound, DriverType::GL_UNSIGNED_INT, NumDynamicOffsets);
}

/// Named constants that the shader reads.
static uint32_t countUsedNamedConstantSymbols(const Module &M) {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsConst);
  return List
             ? count_if(List->operands(),
                        [](const MDNode *Node) {
                          ZGPUSymbolInfo Info;
                          ZGPUSymbolInfo::readFromMDNode(Node, Info);
                          // Counts symbols of this one category, and of these the ones whose
                          // variable still has a use.
                          return Info.Var && !Info.Var->use_empty() && Info.Category == LGT_SAMPLER;
                        })
             : 0;
}

void DescriptorAssignment::writeMetaFlags() {
  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  // A flag needs both: the driver has switched the bindless form on, and a resource of that slot
  // type was placed.
  auto AddIfUsed = [&](bool IsOn, uint32_t SlotType, uint32_t Flag) {
    if (IsOn && (UsedSlotTypes >> SlotType & 1))
      Info.flags |= Flag;
  };
  AddIfUsed(Data.EnableBindlessCBuffer, HwSlotType::ConstantBuffer,
            StageFlag::HasBindlessConstantBuffers);
  // Whether images are read or written matters only if storage descriptors are bindless at all.
  AddIfUsed(IsBindlessUAV, HwSlotType::UAV,
            StageFlag::HasBindlessBuffers | (ReadsImages ? StageFlag::ReadsBindlessImages : 0) |
                (WritesImages ? StageFlag::WritesBindlessImages : 0));
  AddIfUsed(Data.EnableBindlessTexture, HwSlotType::Texture, StageFlag::HasBindlessTextures);
  AddIfUsed(Data.EnableBindlessSampler, HwSlotType::Sampler, StageFlag::HasBindlessSamplers);
  Info.numUsedSamplers = countUsedNamedConstantSymbols(M) & 0xFFFF;
  writeDXMetaInfoGlobal(*metaGV, Info);
}

uint32_t assignBindlessDescriptors(BindlessLinkContext &Context) {
  // The index limits come first, because they look for variables and location calls that the
  // placing goes on to rewrite.
  if (!Context.data.lists.bindGroupElements.empty()) {
    limitDescriptorIndices(Context);
    return DescriptorAssignment(Context).run();
  }
  // Without any entries Vulkan first checks whether a layout should have been there. If that is no
  // error, the stage gets plain slots.
  if (Context.isVulkan && reportMissingLayout(Context))
    return LinkResult::Failure;
  return assignPlainSlots(Context);
}

} // namespace zcc
