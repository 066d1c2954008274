//===- Slots.cpp - Numbers of textures and implicit blocks ------------------===//

#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/CodeGenHelper.h"

using namespace llvm;

namespace zcc {

namespace {
/// Block numbers that the counter leaves out.
constexpr uint32_t NamedConstantBlock = 14, DefaultBlock = 15, PushConstantBlock = 19,
                   FirstFreeBlockBehind = 20;
} // namespace

/// Notes a texture slot as used, if the mask has a bit for it.
void CodeGenHelper::markTextureSlot(uint32_t Slot) {
  if (Slot / 32 < array_lengthof(mDXMetaInfo.textures))
    mDXMetaInfo.textures[Slot / 32] |= 1u << Slot % 32;
}

uint32_t CodeGenHelper::allocateTextureSlots(uint32_t Count, bool NoMark) {
  uint32_t First = mSymbolManager->mNextTextureSlot;
  for (uint32_t I = 0; I < std::min<uint32_t>(Count, 1024); ++I) {
    mDXMetaInfo.samplers |= 1u << (First + I) % 32;
    if (!NoMark)
      markTextureSlot(First + I);
  }
  mSymbolManager->mNextTextureSlot += Count;
  if (!NoMark)
    mSymbolManager->mMarkedTextureSlotCount += Count;
  return First;
}

uint32_t CodeGenHelper::assignTextureSlots(const Symbol *Sym, uint32_t &RunningSlot) {
  uint32_t First = RunningSlot;
  uint32_t Count = Sym->type.getLocationCount();
  for (uint32_t I = 0; I < std::min<uint32_t>(Count, 1024); ++I)
    markTextureSlot(First + I);
  RunningSlot += Count;
  return First;
}

uint32_t CodeGenHelper::takeBlockNumber(bool IsReserved, bool IsArray) {
  if (IsReserved)
    return PushConstantBlock;
  uint32_t &Counter = mSymbolManager->mUniformBlockCount;
  if (Counter == NamedConstantBlock)
    Counter = FirstFreeBlockBehind;
  return IsArray ? Counter : Counter++;
}

Symbol *CodeGenHelper::getOrCreateUniformBlock(StringRef Name, const GlslType *BlockType,
                                               uint32_t Index, const SymbolType *Ty) {
  Symbol *&Block = mUniformBlocks[Name];
  if (Block)
    return Block;

  bool IsArray = BlockType && BlockType->isArray();
  if (BlockType)
    Index = takeBlockNumber(BlockType->pushConstant, IsArray);
  else
    assert((Index == NamedConstantBlock || Index == DefaultBlock) &&
           "can only be default UBO or named constant UBO");
  SymbolType BlockSymbolType = Ty ? *Ty
                               : BlockType
                                   ? getSymbolTypeForGlslType(*BlockType)
                                   : SymbolType(ST_SCALAR, EvpqHigh, true, EvqUniformBuffer, 1);
  Block = mSymbolManager->createSymbol(BlockSymbolType, Index);
  Block->name = Name.str();
  Block->m_containingUBO = Block;
  Block->offsetInBytes = 0;
  if (BlockType) {
    Block->binding = BlockType->binding;
    Block->bindingSet = BlockType->set;
  }
  if (IsArray)
    mSymbolManager->addUniformBlockArraySymbol(Block);
  else
    mSymbolManager->addUniformBlockSymbol(Block);
  if (!BlockType) {
    getOrInsertSymbolGlobal(Name, true, mInt32Ty, zgpu::LGT_UNIFORM, nullptr, false);
    Block->flags |= SymbolFlag::isUsed | SymbolFlag::isActive;
  }
  return Block;
}

} // namespace zcc
