//===- BlockSymbols.cpp - Blocks of SPIR-V modules for the driver ------------===//
//
// The driver learns the name, place and type of each member of a uniform or storage
// block that holds data: "light.colour" at byte 16. Structures in between have symbols of
// their own only where the front end asks for it.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Slots.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/SPIRVSymbolType.h"

using namespace llvm;

namespace zcc {

// Turns the SPIR-V type of a block into symbols for the driver, first one for the block and then
// those of its members. The walk over the members strips arrays and descends into structures until
// it reaches numeric types, adding up names and byte offsets on the way. The block's symbol must
// exist before that, because members take their slot, containing block and some flags from it. The
// running numbers in MemberNumbers are shared by the whole recursion, so the order of the walk
// decides the index of each member.
Symbol *declareBlockSymbol(CodeGenHelper &Builder, StringRef Name, const SPVTypeRecord *Record,
                           const SymbolType &Ty, bool IsPushConstant) {
  bool IsArray = Record->kind == SPVTypeKind::Array;
  Symbol *Block =
      Builder.mSymbolManager->createSymbol(Ty, takeBlockNumber(Builder, IsPushConstant, IsArray));
  Block->name = Name.str();
  // A block contains itself, so members of a root uniform can copy this pointer from their parent.
  Block->m_containingUBO = Block;
  Block->offsetInBytes = 0;
  // In an array of blocks the size is that of one.
  const SPVTypeRecord *Element = Record;
  // The type id of an array's element is in data1. Arrays of arrays need more than one step.
  while (Element->kind == SPVTypeKind::Array)
    Element = Builder.mTypeManager->getTypeRecord(Element->data1);
  Block->type.structSize = Element->size;
  if (IsArray)
    Builder.mSymbolManager->addUniformBlockArraySymbol(Block);
  else
    Builder.mSymbolManager->addUniformBlockSymbol(Block);
  return Block;
}

// The length of an array is in data2, and zero stands for one that is known only at run time. Only
// the outermost dimension is looked at.
static bool isRuntimeArray(const SPVTypeRecord &Record) {
  return Record.kind == SPVTypeKind::Array && !Record.data2;
}

// Creates the symbol and advances the numbers, but doesn't register it: the caller picks the list
// that it belongs to.
static Symbol *declareBlockMemberSymbol(CodeGenHelper &Builder, const BlockMember &Member,
                                        Symbol *Block, MemberNumbers &Next) {
  assert(Block && "parentSym is Null");
  const SPVTypeRecord *Record = Builder.mTypeManager->getTypeRecord(Member.TypeId);
  SymbolType Ty =
      makeSymbolTypeFromTypeId(*Builder.mTypeManager, Member.TypeId, EvqUniform, EvpqHigh);
  uint32_t Slot = Block->symbolID;
  if (Record->kind == SPVTypeKind::Sampler) {
    Slot = Next.Sampler;
    Next.Sampler += Ty.getLocationCount();
  }
  Symbol *Sym = Builder.mSymbolManager->createSymbol(Ty, Slot);
  Sym->name = Member.Name.str();
  Sym->structName = Member.TypePath.str();
  Sym->offsetInBytes = Member.Offset;
  Sym->blockMemberIndex = Next.Member;
  // Only a storage block can have an array without a length.
  if (isRuntimeArray(*Record)) {
    assert(Block->type.qualifier == EvqStorageBuffer && "parentSym->isSymbolSSBO()");
    Sym->flags |= SymbolFlag::isUsed | SymbolFlag::hasUnsizedArray | SymbolFlag::isActive;
  }
  // A root uniform is itself part of the default block. Its members therefore name that block as
  // the containing one, and keep their direct parent in m_container.
  if (Block->has(SymbolFlag::isRootUniform)) {
    assert(Block->m_containingUBO &&
           Block->m_containingUBO->symbolID == UniformBlockSlot::DefaultBlock &&
           "defaultUBO->isSymbolDefaultUBO()");
    Sym->m_containingUBO = Block->m_containingUBO;
    Sym->m_container = Block;
  } else {
    Sym->m_containingUBO = Block;
    // The mask lets only this one flag through to the member.
    Sym->flags |= Block->flags & SymbolFlag::isAnonymousBlock;
  }

  // Each array element takes a number: float[2][3] advances the index by 6. A runtime array counts
  // as one element, since a zero would make the whole product vanish.
  uint32_t Count = 1;
  for (; Record && Record->kind == SPVTypeKind::Array;
       Record = Builder.mTypeManager->getTypeRecord(Record->data1))
    Count *= std::max(Record->data2, 1u);
  Next.Member += Count;
  return Sym;
}

// Returns a symbol only if Outer is numeric or an array of numeric elements. For structures the
// result is null, although symbols of their members have been made.
Symbol *declareBlockMemberSymbols(CodeGenHelper &Builder, const BlockMember &Outer, Symbol *Block,
                                  MemberNumbers &Next, bool Flatten) {
  assert(Block && "parentSym != NULL");
  assert((Block->type.qualifier == EvqUniformBuffer || Block->type.qualifier == EvqStorageBuffer) &&
         "(qualifier == EvqUniformBuffer) || (qualifier == EvqStorageBuffer)");
  // The id has to move along with the record, because member names are looked up by the id of the
  // structure and not by that of the array around it.
  uint32_t ElementId = Outer.TypeId;
  const SPVTypeRecord *Element = Builder.mTypeManager->getTypeRecord(Outer.TypeId);
  while (Element && Element->kind == SPVTypeKind::Array)
    Element = Builder.mTypeManager->getTypeRecord(ElementId = Element->data1);
  if (!Element)
    return nullptr;

  // Outer still has its array type here, so an array of numbers gets one symbol and not one for
  // each element.
  if (Element->typeFlags & TypeFlag::Numeric) {
    Symbol *Leaf = declareBlockMemberSymbol(Builder, Outer, Block, Next);
    if (Block->type.qualifier == EvqStorageBuffer)
      Builder.mSymbolManager->addBufferSubElementSymbol(Leaf);
    else
      Builder.mSymbolManager->addUniformSubElementSymbol(Leaf);
    return Leaf;
  }
  if (Element->kind != SPVTypeKind::Struct)
    return nullptr;

  // An array of structures is walked once, with the offsets of its first element.
  for (unsigned I = 0; I < Element->members.size(); ++I) {
    const SPVStructMember &Member = Element->members[I];
    const SPVTypeRecord *MemberType = Builder.mTypeManager->getTypeRecord(Member.typeId);
    const std::string *Given = Builder.mTypeManager->getMemberName(ElementId, I);
    // Modules may come without debug names, so a member is then named by its index, such as
    // "$member0".
    std::string Name = Given ? *Given : "$member" + std::to_string(I);
    if (!Outer.Name.empty())
      Name = (Outer.Name + "." + Name).str();
    // Member offsets count from the start of their own structure. One at 16 in a structure at 32
    // lies at 48.
    uint32_t Place = Outer.Offset + Member.offset;

    bool IsStruct = MemberType->kind == SPVTypeKind::Struct;
    std::string Path = Outer.TypePath.str();
    if (IsStruct) {
      if (Flatten) {
        MemberNumbers Same = Next; // its own members start with the same one
        Symbol *Sym = declareBlockMemberSymbol(
            Builder, {Member.typeId, Name, Outer.TypePath, Place}, Block, Same);
        Sym->flags |= SymbolFlag::isUsed | SymbolFlag::isSSBOTopLevel | SymbolFlag::isActive;
        Builder.mSymbolManager->addBufferSubElementSymbol(Sym);
      }
      // The path grows by one type name for each structure, such as ".Light", or ".$type12" if the
      // type has no name.
      const std::string *TypeName = Builder.mTypeManager->getTypeName(Member.typeId);
      Path += "." + (TypeName ? *TypeName : "$type" + std::to_string(Member.typeId));
    }
    Symbol *Leaf = declareBlockMemberSymbols(Builder, {Member.typeId, Name, Path, Place}, Block,
                                             Next, Flatten);
    if (!Flatten)
      continue;
    // Leaf is null for a structure, whose own symbol got this flag above.
    if (Leaf)
      Leaf->flags |= SymbolFlag::isSSBOTopLevel;
    // The length follows from the size of the buffer, so the block keeps where the array starts
    // and how far apart its elements are. With offset 16 and stride 16, a buffer of 80 bytes holds
    // 4 elements.
    if (isRuntimeArray(*MemberType)) {
      Block->flags |= SymbolFlag::hasUnsizedArray;
      Block->unsizedArrayOffset = Member.offset;
      Block->unsizedArrayStride = MemberType->data3[0];
    }
  }
  return nullptr;
}

} // namespace zcc
