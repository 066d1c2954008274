//===- ShaderMetaInfo.cpp - Which slots a stage uses ----------------------===//

#include "Symbols/ShaderMetaInfo.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/SymbolLookups.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

GlobalVariable *findDXMetaInfo(Module &M) { return M.getNamedGlobal(zgpu::ModuleName::DXMetaInfo); }
const GlobalVariable *findDXMetaInfo(const Module &M) {
  return M.getNamedGlobal(zgpu::ModuleName::DXMetaInfo);
}

StageSummary readDXMetaInfoGlobal(const GlobalVariable *Global) {
  StageSummary Info = {};
  if (Global && Global->hasInitializer())
    zgpu::readMetaRecord(Global->getInitializer(), Info);
  return Info;
}

// LLVM wants an initializer of exactly the global's value type, so Global must be an array of as
// many words as getMetaWords returns.
void writeDXMetaInfoGlobal(GlobalVariable &Global, const StageSummary &Info) {
  Global.setInitializer(ConstantDataArray::get(Global.getContext(), zgpu::getMetaWords(Info)));
}

void setModuleShaderStage(Module &M, uint32_t Stage) {
  zgpu::setNamedInt(M, zgpu::ModuleName::ModuleShaderStage, Stage);
}

//===----------------------------------------------------------------------===//
// Slots in use
//===----------------------------------------------------------------------===//

namespace {

/// Collects the slots of a table as the masks of the record.
class SlotUsage {
public:
  // Works on a copy of the record in Info; the module's global stays as it was until add writes
  // the copy back.
  SlotUsage(Module &M, const DescriptorBindings *Bindings)
      : M(M), Bindings(Bindings), Global(findDXMetaInfo(M)), Info(readDXMetaInfoGlobal(Global)) {
    assert(Global && "metaGV is null");
    if (!Bindings)
      return;
    // The front end has marked slots that it counted itself. Those of a layout are others.
    std::fill(std::begin(Info.textures), std::end(Info.textures), 0);
    Info.samplers = 0;
  }

  // Sorts each symbol by the unit that accesses it: storage access marks the UAV masks, fetches
  // through the texture unit mark the texture masks.
  void add(const StageSymbolTable &Symbols) {
    for (const GL_SYMBOL &Image : Symbols[SymbolKind::Image]) {
      if (Image.has(RecordFlag::UseUAVSlot)) {
        // For an array, or an image without a global of its name, the use isn't looked up. It then
        // counts as both read and written, so that no access is missed.
        const GlobalVariable *Variable =
            Image.has(RecordFlag::Array) ? nullptr : M.getNamedGlobal(Image.getName());
        addUAV(Image, Variable ? getImageUse(*Variable) : BufferUse{true, true}, Info.imagesRead,
               Info.imagesWritten);
        continue;
      }
      addFetchedTexture(Image);
    }
    // Collected once for the whole module, ahead of the loop. Buffers that the result doesn't hold
    // count as read and written.
    const BufferUses Uses = collectBufferUses(M);
    for (const GL_SYMBOL &Buffer : Symbols[SymbolKind::BufferBlock]) {
      const auto Use = Uses.find(M.getNamedGlobal(Buffer.getName()));
      if (Buffer.has(RecordFlag::UseTextureSlot))
        addFetchedTexture(Buffer);
      else
        addUAV(Buffer, Use == Uses.end() ? BufferUse{true, true} : Use->second, Info.buffersRead,
               Info.buffersWritten);
    }
    for (const GL_SYMBOL &Sampler : Symbols[SymbolKind::Sampler])
      addSampler(Sampler);
    writeDXMetaInfoGlobal(*Global, Info);
  }

private:
  // Sets Count bits from Slot on, across word borders: Slot 30 and Count 4 set bits 30 and 31 of
  // word 0 and bits 0 and 1 of word 1. The end is computed in 64 bits and cut at the mask's size,
  // so nothing is written past it. Slot must not be negative; callers test that first.
  static void mark(MutableArrayRef<uint32_t> Mask, int32_t Slot, uint32_t Count) {
    uint32_t End = std::min<uint64_t>(uint64_t(Slot) + Count, Mask.size() * 32);
    for (uint32_t I = Slot; I < End; ++I)
      Mask[I / 32] |= 1u << (I % 32);
  }

  /// The declaration can say that a resource is only read, or only written.
  void addUAV(const GL_SYMBOL &Symbol, BufferUse Use, MutableArrayRef<uint32_t> Read,
              MutableArrayRef<uint32_t> Written) {
    if (Symbol.UAVSlot < 0)
      return;
    bool ReadOnly = Symbol.has(RecordFlag::ReadOnly), WriteOnly = Symbol.has(RecordFlag::WriteOnly);
    uint32_t Count = Symbol.getSlotCount();
    // A layout can reserve more slots than the shader declares; the larger count wins.
    if (Bindings)
      Count = std::max(Count, Bindings->countSlots(Symbol, Symbol.UAVSlot));
    // Images and buffers share this mask, since both take UAV slots. Only the read and written
    // masks are kept apart by kind.
    mark(Info.buffers, Symbol.UAVSlot, Count);
    // An access is marked when the code makes it and the declaration allows it. With ReadOnly
    // alone, a write is never marked; with neither or both flags, the use found in the code
    // decides.
    if (Use.IsRead && (ReadOnly || !WriteOnly))
      mark(Read, Symbol.UAVSlot, Count);
    if (Use.IsWritten && (WriteOnly || !ReadOnly))
      mark(Written, Symbol.UAVSlot, Count);
  }

  void addTexture(const GL_SYMBOL &Symbol) {
    if (Symbol.textureSlot < 0)
      return;
    constexpr uint32_t MaxTextures = 128;
    uint32_t Count = Symbol.getSlotCount();
    // The range has to fit as a whole: slot 120 with 8 textures fills 120 to 127, while 9 textures
    // leave the texture mask unchanged and add warning 1 to the module's list.
    if (Count > MaxTextures - Symbol.textureSlot) {
      Constant *TooManyTextures = ConstantInt::get(Type::getInt32Ty(M.getContext()), 1);
      M.getOrInsertNamedMetadata(zgpu::ModuleName::Warnings)
          ->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(TooManyTextures)));
      return;
    }
    mark(Info.textures, Symbol.textureSlot, Count);
  }

  /// Images and buffers that are read through the texture unit.
  void addFetchedTexture(const GL_SYMBOL &Symbol) {
    addTexture(Symbol);
    if (Symbol.textureSlot >= 0)
      mark(Info.fetchedTextures, Symbol.textureSlot, Symbol.getSlotCount());
  }

  /// What is sampled through another variable has a layout without a sampler.
  bool isTextureAlone(const GL_SYMBOL &Symbol) const {
    if (!Bindings)
      return false;
    const auto Entries = Bindings->find(Symbol.bindingSet, Symbol.binding);
    // all_of holds for an empty list, hence the test before it: a binding that the layout doesn't
    // know still gets its sampler marked.
    return !Entries.empty() && all_of(Entries, [](const BindGroupElement *Entry) {
      return Entry->slotType == HwSlotType::Texture;
    });
  }

  void addSampler(const GL_SYMBOL &Symbol) {
    // A pure sampler has no texture slot and goes straight to the sampler part. Anything else
    // without a texture slot is left out entirely, its sampler slot included.
    if (Symbol.dataType != DriverType::ZGL_SAMPLER) {
      if (Symbol.textureSlot < 0)
        return;
      addTexture(Symbol);
    }
    if (DriverType::isTexture(Symbol.dataType) || Symbol.samplerSlot < 0 || isTextureAlone(Symbol))
      return;
    // Unlike in mark, slots wrap around in this single word: slot 30 with 4 samplers sets bits 30,
    // 31, 0 and 1. Beyond 32 samplers the bits would only repeat.
    for (uint32_t I = 0, E = std::min(Symbol.getSlotCount(), 32u); I != E; ++I)
      Info.samplers |= 1u << ((Symbol.samplerSlot + I) % 32);
  }

  Module &M;
  const DescriptorBindings *Bindings;
  // Must stay declared before Info, whose initializer reads through it.
  GlobalVariable *Global;
  StageSummary Info;
};

} // namespace

void collectDXResourceUsage(Module &M, const StageSymbolTable &Symbols,
                            const DescriptorBindings *Bindings) {
  SlotUsage(M, Bindings).add(Symbols);
}

// Changes only the field that belongs to the kind of slot, so a symbol with a texture and a
// sampler takes one call for each. Combined and Mutable have no case here and must not be passed.
void setHwSlot(GL_SYMBOL &Symbol, uint32_t SlotType, uint32_t Slot) {
  switch (SlotType) {
  case HwSlotType::Texture:
    Symbol.textureSlot = Slot;
    return;
  case HwSlotType::Sampler:
    Symbol.samplerSlot = Slot;
    return;
  case HwSlotType::ConstantBuffer:
  case HwSlotType::InlineUniformBlock:
    Symbol.uboSlot = Slot;
    return;
  case HwSlotType::UAV:
    Symbol.UAVSlot = Slot;
    return;
  case HwSlotType::AccelerationStructure:
    return;
  case HwSlotType::SharedConstants:
  case HwSlotType::SharedConstantsAlternate:
    // Plain constant buffers use uboSlot too, so the kind is stored along with the number.
    Symbol.hwSlotType = SlotType;
    Symbol.uboSlot = Slot;
    return;
  }
  llvm_unreachable("Assert Index:[53] invalid hw slot type");
}

//===----------------------------------------------------------------------===//
// Constant buffers
//===----------------------------------------------------------------------===//

MDNode *updateCBLocationNode(Module &M, MDNode *Node, StringRef GlobalName,
                             const CBLocationUpdate &Update) {
  // The slot takes the low 27 bits of word 0; the upper five bits survive an update.
  constexpr uint32_t SlotMask = (1u << 27) - 1;
  constexpr int32_t NumSlots = 32;
  const bool IsOfDriver = Update.Slot >= int32_t(UniformBlockSlot::NamedConstants) &&
                          Update.Slot <= int32_t(UniformBlockSlot::PushConstants);
  GlobalVariable *Global = M.getNamedGlobal(GlobalName);
  // In these cases nothing is changed and the caller gets its own node back, which can be null.
  if (!Node || !Global || Update.Slot < -1 || Update.Slot >= NumSlots || IsOfDriver ||
      Node->getNumOperands() < 2 || zgpu::getListedVariable(Node) != Global)
    return Node;

  std::array<uint32_t, 13> Old = {};
  zgpu::readMetaWords(zgpu::getConstantOperand(Node, 1), Old);
  std::array<uint32_t, 13> New = Old;
  if (Update.Slot != -1)
    New[0] = (New[0] & ~SlotMask) | Update.Slot;
  // These words are overwritten even when Slot is -1, so a field left at its default resets its
  // word to 0. Words 1 to 5 and 7 carry over from the old node.
  New[6] = Update.BindlessIndex;
  New[8] = Update.InlineForm;
  New[9] = Update.DescriptorStride;
  New[10] = Update.HasDynamicOffset;
  New[11] = Update.DynamicOffset;
  New[12] = Update.LastDynamicOffset;
  if (New == Old)
    return Node;
  Constant *Words = ConstantDataVector::get(M.getContext(), New);
  // The changed words go into another node, which takes the old one's place in the named lists.
  // Callers must go on with the returned node.
  MDNode *NewNode = MDNode::get(M.getContext(),
                                {ConstantAsMetadata::get(Global), ConstantAsMetadata::get(Words)});
  zgpu::replaceInNamedLists(M, Node, NewNode);
  return NewNode;
}

uint32_t selectImageFormatForType(const Type *T) {
  // The lambda takes itself as an argument because it can't name itself in its own body. It
  // descends through structures and arrays: a structure with an array of four-element vectors
  // gives RGBA32UI, while one with only scalars and two-element vectors gives R32UI.
  auto HasWideVector = [](const Type *T, auto &HasWideVector) -> bool {
    if (auto *Vector = dyn_cast<FixedVectorType>(T))
      return Vector->getNumElements() == 4;
    return any_of(T->subtypes(),
                  [&](const Type *Part) { return HasWideVector(Part, HasWideVector); });
  };
  return HasWideVector(T, HasWideVector) ? ImageFormat::RGBA32UI : ImageFormat::R32UI;
}

} // namespace zcc
