//===- Slots.h - Which blocks and textures have which slots ---------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_SLOTS_H
#define ZCC_FRONTEND_BUILDER_SLOTS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

uint32_t allocateTextureSlots(CodeGenHelper &Builder, uint32_t Count, bool NoMark);
uint32_t assignTextureSlots(CodeGenHelper &Builder, const Symbol *Sym, uint32_t &RunningSlot);
/// Without a type it is one of the two blocks that no shader declares.
Symbol *getOrCreateUniformBlock(CodeGenHelper &Builder, llvm::StringRef Name,
                                const GlslType *BlockType, uint32_t Index,
                                const SymbolType *Ty = nullptr);

/// The symbol of a block of a SPIR-V module.
Symbol *declareBlockSymbol(CodeGenHelper &Builder, llvm::StringRef Name,
                           const SPVTypeRecord *Record, const SymbolType &Ty, bool IsPushConstant);
/// A member, or the whole block, by its full name. TypePath names the structures around it.
struct BlockMember {
  uint32_t TypeId;
  llvm::StringRef Name, TypePath = {};
  uint32_t Offset = 0;
};
/// The numbers that the next ones in a block get.
struct MemberNumbers {
  uint32_t Member = 0, Sampler = 0;
};
/// Symbols for the members that hold data. Flatten also makes some for structures.
Symbol *declareBlockMemberSymbols(CodeGenHelper &Builder, const BlockMember &Outer, Symbol *Block,
                                  MemberNumbers &Next, bool Flatten);

//===--- What several of the builder's files need ----------------------------===//

/// The shader reads the texture of this slot.
void markTextureSlot(CodeGenHelper &Builder, uint32_t Slot);
uint32_t takeBlockNumber(CodeGenHelper &Builder, bool IsReserved, bool IsArray);

} // namespace zcc

#endif
