//===- BufferBlocks.cpp - Uniform, push-constant and storage blocks --------===//

#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Slots.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Symbols/SPIRVSymbolType.h"

using namespace llvm;

namespace zcc {

bool SPVCodegen::isTileAttachmentStorageBlock(const SPVResult &R, uint32_t storageClass) const {
  if (storageClass != StorageClassTileAttachmentTESSALY)
    return false;
  const SPVTypeRecord &Pointee = getType(R.type->data2);
  return isDecorated(Pointee.kind == SPVTypeKind::Array ? Pointee.data1 : R.type->data2,
                     DecoBufferBlock);
}

bool SPVCodegen::declareBufferBlockVariable(const SPVResult &R, uint32_t storageClass) {
  const SPVTypeRecord &Pointee = getType(R.type->data2);
  const bool IsArray = Pointee.kind == SPVTypeKind::Array;
  const uint32_t BlockId = IsArray ? Pointee.data1 : R.type->data2;
  const bool IsStorageBlock =
      storageClass == StorageClassStorageBuffer || isDecorated(BlockId, DecoBufferBlock);
  const std::string InternalName = (IsStorageBlock ? "$SSBO_" : "$UBO_") + std::to_string(R.id);
  if (getType(BlockId).kind == SPVTypeKind::Array)
    return reportError("'" + InternalName +
                       "' : GLSL ES does not support multi-dim ubo/ssbo array");
  assert(getType(BlockId).kind == SPVTypeKind::Struct && "a buffer variable is no structure");

  // An array has a symbol for the whole and one for its first block, by which it is accessed.
  std::string Name, Prefix;
  if (IsArray) {
    createBufferBlockSymbol(R.id, R.type->data2, storageClass, IsStorageBlock, InternalName + "[]");
    Name = Prefix = InternalName + "[0]";
  } else if (mNames.count(R.id)) {
    Name = Prefix = getUniqueName(R.id);
  } else {
    Name = InternalName;
  }
  Symbol *Block = createBufferBlockSymbol(R.id, BlockId, storageClass, IsStorageBlock, Name);
  if (Prefix.empty())
    Block->flags |= SymbolFlag::isAnonymousBlock;

  checkMemberCount(BlockId);
  MemberNumbers Next;
  declareBlockMemberSymbols(mCGHelper, {BlockId, Prefix}, Block, Next, IsStorageBlock);
  setVec2x32PromotionBlocked(mCGHelper, Block->name, IsStorageBlock);
  mSymbols[R.id] = Block;
  if (IsArray)
    mBlockArraySymbols[R.id] = Block;
  return true;
}

/// GLSL's compilers mark the members of a buffer, not the buffer itself.
uint32_t SPVCodegen::getMarksOfMembers(uint32_t typeId) {
  while (getType(typeId).kind == SPVTypeKind::Array)
    typeId = getType(typeId).data1;
  uint32_t Marks = 0;
  if (const DecorationInfo *Block = findDecoration(typeId))
    for (const auto &Member : Block->members)
      Marks |= Member.second->flags;
  return Marks;
}

Symbol *SPVCodegen::createBufferBlockSymbol(uint32_t variableId, uint32_t typeId,
                                            uint32_t storageClass, bool isStorageBlock,
                                            StringRef name) {
  const SPVTypeRecord &Record = getType(typeId);
  const bool IsArray = Record.kind == SPVTypeKind::Array;
  const DecorationInfo *Decoration = findDecoration(variableId);
  const uint32_t Qualifier = isStorageBlock ? EvqStorageBuffer : EvqUniformBuffer;
  const SymbolType Type = makeSymbolTypeFromTypeId(
      mTypeManager, typeId, Qualifier,
      getSymbolPrecision(getPrecisionOfDecoration(Decoration), storageClass));

  Symbol *Sym;
  if (isStorageBlock) {
    Sym = mSymbolManager.createSymbol(Type, mSymbolManager.mStorageBlockCount);
    if (!IsArray)
      ++mSymbolManager.mStorageBlockCount;
    Sym->name = name.str();
    Sym->m_containingUBO = Sym;
    Sym->offsetInBytes = 0;
    Sym->numLocations = 1;
    Sym->flags |= SymbolFlag::useUAVSlot;
    Sym->category = zgpu::LGT_STORAGE_BUFFER;
    if (IsArray)
      mSymbolManager.addStorageBufferArray(Sym);
    else
      mSymbolManager.addStorageBuffer(Sym);
  } else {
    Sym = declareBlockSymbol(mCGHelper, name, &Record, Type,
                             storageClass == StorageClassPushConstant);
    if (Decoration)
      Sym->blockMemberIndex = 0;
    Sym->category = zgpu::LGT_UNIFORM;
  }
  if (Decoration) {
    Sym->bindingSet = Decoration->getDescriptorSet();
    Sym->binding = Decoration->Binding;
  }
  Sym->type.blockLayout = BlockLayout::Shared;
  if (IsArray)
    Sym->flags |= SymbolFlag::isArray;
  Sym->locationWord = uint64_t(Qualifier) << LocationField::Qualifier;

  LLVMOperand Storage =
      declarePlainGlobal(mCGHelper, name, Sym, getLLVMTypeForTypeId(mCGHelper, typeId, false));
  if (isStorageBlock && Decoration) {
    const uint32_t Space = Storage.mAddrPointer->getType()->getPointerAddressSpace();
    // Other views of a buffer are the same memory, also where the module doesn't say so.
    const auto First = mSpacesOfBindings.insert({{Sym->bindingSet, Sym->binding}, Space}).first;
    if (Decoration->has(DecoAliased) || First->second != Space)
      mAliasedAddressSpaces.push_back(Space);
    if (First->second != Space && !is_contained(mAliasedAddressSpaces, First->second))
      mAliasedAddressSpaces.push_back(First->second);
    const uint32_t Marks = Decoration->flags | getMarksOfMembers(typeId);
    if (Marks & DecoWatched)
      mCoherentVolatileAddressSpaces.push_back(Space);
    if (Marks & DecoCoherent)
      mCoherentAddressSpaces.push_back(Space);
  }
  Sym->operand = mCGHelper.createOperand(Storage, 0, Sym);
  Sym->operand->set(OperandFlag::Constant, !isStorageBlock);
  return Sym;
}

Operand *SPVCodegen::indexBlockArray(Symbol *Block, Value *Index) {
  Value *baseAddr = Block->operand->getAddress();
  assert(baseAddr && "indexing a null pointer");
  zgpu::ResourceUsage Range;
  Range.bindlessIndex = Block->bindingSet;
  Range.descriptorCount = Block->type.arraySize;
  Value *Address = Block->qualifier == EvqStorageBuffer
                       ? createSsboIndex(mCGHelper, baseAddr, Index, Range)
                       : createUboIndex(mCGHelper, baseAddr, Index, Range);
  Operand *O = mCGHelper.createOperand(LLVMOperand::atAddress(Address), 0, Block);
  O->set(OperandFlag::Constant, Block->qualifier != EvqStorageBuffer);
  return O;
}

} // namespace zcc
