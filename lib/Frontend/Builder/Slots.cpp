//===- Slots.cpp - Numbers of textures and implicit blocks ------------------===//

#include "Frontend/Builder/Slots.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/Variables.h"
#include "Symbols/DriverSymbols.h"

using namespace llvm;

namespace zcc {

namespace {
/// Behind the blocks that the counter leaves out.
constexpr uint32_t FirstFreeBlockBehind = 20;
} // namespace

/// Notes a texture slot as used, if the mask has a bit for it.
void markTextureSlot(CodeGenHelper &Builder, uint32_t Slot) {
  // Slot 37 is bit 5 of word 1. A slot past the last word is skipped, as writing it would run over
  // the end of the array.
  if (Slot / 32 < array_lengthof(Builder.mDXMetaInfo.textures))
    Builder.mDXMetaInfo.textures[Slot / 32] |= 1u << Slot % 32;
}

// Takes Count slots in a row from the counter shared through the symbol manager and returns the
// first. With the counter at 4 and a Count of 3 it returns 4 and leaves 7.
uint32_t allocateTextureSlots(CodeGenHelper &Builder, uint32_t Count, bool NoMark) {
  uint32_t First = Builder.mSymbolManager->mNextTextureSlot;
  // The marking stops after 1024 slots, which bounds the loop for huge arrays; the counter still
  // moves on by the full Count.
  for (uint32_t I = 0; I < std::min<uint32_t>(Count, 1024); ++I) {
    // The mask has 32 bits and slots wrap around in it: slot 33 sets bit 1.
    Builder.mDXMetaInfo.samplers |= 1u << (First + I) % 32;
    if (!NoMark)
      markTextureSlot(Builder, First + I);
  }
  Builder.mSymbolManager->mNextTextureSlot += Count;
  return First;
}

// Like allocateTextureSlots, but it counts in the caller's RunningSlot and leaves the shared
// counter and the sampler mask alone.
uint32_t assignTextureSlots(CodeGenHelper &Builder, const Symbol *Sym, uint32_t &RunningSlot) {
  uint32_t First = RunningSlot;
  uint32_t Count = Sym->type.getLocationCount();
  for (uint32_t I = 0; I < std::min<uint32_t>(Count, 1024); ++I)
    markTextureSlot(Builder, First + I);
  RunningSlot += Count;
  return First;
}

uint32_t takeBlockNumber(CodeGenHelper &Builder, bool IsReserved, bool IsArray) {
  if (IsReserved)
    return UniformBlockSlot::PushConstants;
  uint32_t &Counter = Builder.mSymbolManager->mUniformBlockCount;
  // The test is for equality, which works because the counter moves by one. On reaching
  // NamedConstants it jumps to 20, so a plain block gets 20 and the next one 21.
  if (Counter == UniformBlockSlot::NamedConstants)
    Counter = FirstFreeBlockBehind;
  // An array gets the current number without using it up, so the next block gets the same one.
  return IsArray ? Counter : Counter++;
}

Symbol *getOrCreateUniformBlock(CodeGenHelper &Builder, StringRef Name, const GlslType *BlockType,
                                uint32_t Index, const SymbolType *Ty) {
  // A reference to the map's entry: the assignment further down also files the new symbol under
  // its name.
  Symbol *&Block = Builder.mUniformBlocks[Name];
  if (Block)
    return Block;

  bool IsArray = BlockType && BlockType->isArray();
  // For a declared block the Index passed in is replaced. Implicit blocks have no type and bring
  // one of two fixed numbers.
  if (BlockType)
    Index = takeBlockNumber(Builder, BlockType->pushConstant, IsArray);
  else
    assert((Index == UniformBlockSlot::NamedConstants || Index == UniformBlockSlot::DefaultBlock) &&
           "can only be default UBO or named constant UBO");
  SymbolType BlockSymbolType = Ty ? *Ty
                               : BlockType
                                   ? getSymbolTypeForGlslType(Builder, *BlockType)
                                   : SymbolType(ST_SCALAR, EvpqHigh, true, EvqUniformBuffer, 1);
  Block = Builder.mSymbolManager->createSymbol(BlockSymbolType, Index);
  Block->name = Name.str();
  Block->m_containingUBO = Block;
  Block->offsetInBytes = 0;
  if (BlockType) {
    Block->binding = BlockType->binding;
    Block->bindingSet = BlockType->set;
  }
  if (IsArray)
    Builder.mSymbolManager->addUniformBlockArraySymbol(Block);
  else
    Builder.mSymbolManager->addUniformBlockSymbol(Block);
  // An implicit block gets its global at once and counts as used and active from the start.
  if (!BlockType) {
    getOrInsertSymbolGlobal(Builder, Name, true, Builder.mInt32Ty, zgpu::LGT_UNIFORM, nullptr,
                            false);
    Block->flags |= SymbolFlag::isUsed | SymbolFlag::isActive;
  }
  return Block;
}

} // namespace zcc
