//===- Blocks.cpp - Uniform and storage blocks ----------------------------===//
//
//   uniform Lights { vec4 sun; } lights;     lights.sun
//   buffer Data { float values[]; };         values[i]
//
// A block's variable has the name of the instance. Without an instance the members are
// variables of their own that remember their block. The name of the block is then taken,
// but names nothing in an expression.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zcc {

/// Whether a block with this qualifier goes from stage to stage. Nothing comes before or behind a
/// compute shader.
static bool isIOQualifier(unsigned Qualifier, uint32_t Stage) {
  // This has to be asked before the qualifiers, as the same ones would count in other stages.
  if (Stage == GlslCompute)
    return false;
  switch (Qualifier) {
  case EvqVaryingIn:
  case EvqVaryingOut:
  case EvqInput:
  case EvqOutput:
  case EvqPatchInput:
  case EvqPatchOutput:
    return true;
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Which kind of block
//===----------------------------------------------------------------------===//

static constexpr const char *WrongQualifier =
    "block definitions are allowed only for uniforms/buffers";

// Handles a block without an instance name. The redeclaration of the built-in per-vertex block
// must be recognised first, or it would be taken for a new block of the shader.
void ParseContext::declareBlock(ParsedType &Type, StringRef BlockName, TypeList &Members) {
  rejectUnsizedMembers(Type.qualifier, Members);
  if (isPerVertexRedeclaration(BlockName, Type.qualifier, Type.line))
    return redeclarePerVertexBlock(Type, Members);

  switch (Type.qualifier) {
  case EvqUniform:
  case EvqBuffer:
    return declareUniformBlock(Type, BlockName, Members, "", Type.line, nullptr);
  case EvqOutput:
    // The outputs of a tessellation control shader are arrays with an element per vertex, so a
    // block without an instance can't be one. Leaving the switch leads to the error below.
    if (stage == GlslTessControl || stage == GlslCompute)
      break;
    LLVM_FALLTHROUGH;
  case EvqVaryingIn:
  case EvqVaryingOut:
  case EvqPatchInput:
  case EvqPatchOutput:
    // The result of the extension check isn't used: the block is declared even after an error, so
    // that its members are known to the rest of the shader.
    if (getVersion() < 320)
      checkExtension(Type.line, extensionBit(GL_EXT_shader_io_blocks_ext), BlockName);
    return declareIOBlock(Type, Members, "", Type.line, BlockName, nullptr, false, false);
  }
  error(Type.line, WrongQualifier, getQualifierName(Type.qualifier));
}

void ParseContext::declareBlockWithInstance(ParsedType &Type, StringRef BlockName,
                                            TypeList &Members, StringRef InstanceName,
                                            uint32_t Location) {
  rejectUnsizedMembers(Type.qualifier, Members);
  // Uniform and storage blocks are picked out first because isIOQualifier doesn't know them.
  // Type.qualifier is still what the shader wrote; createBlockType turns it into the qualifier of
  // the block.
  if (Type.qualifier == EvqUniform || Type.qualifier == EvqBuffer)
    declareUniformBlock(Type, BlockName, Members, InstanceName, Location, nullptr);
  else if (isIOQualifier(Type.qualifier, stage))
    declareIOBlock(Type, Members, InstanceName, Location, BlockName, nullptr, false, false);
  else
    error(Type.line, WrongQualifier, getQualifierName(Type.qualifier));
}

// Sizes is null when the brackets are empty, as in "lights[]". The size then has to come from the
// stage or its layout, and Implied is 0 as long as that isn't known.
void ParseContext::declareBlockArray(ParsedType &Type, StringRef BlockName, TypeList &Members,
                                     StringRef InstanceName, uint32_t Location,
                                     PoolUIntVector *Sizes) {
  rejectUnsizedMembers(Type.qualifier, Members);
  unsigned Q = Type.qualifier;
  uint32_t Implied = getImplicitArraySize(Q);
  // A layout that says how many vertices there are can still follow.
  bool IsOpen =
      (Q == EvqInput && stage == GlslGeometry) || (Q == EvqOutput && stage == GlslTessControl);

  if (!Sizes) {
    if (BlockName == "gl_PerVertex")
      return redeclarePerVertexArray(Type, Members, InstanceName, Location);
    // Empty brackets are only possible where a size can be implied, which leaves out uniform and
    // storage blocks as well as the varying and patch qualifiers.
    if (Q != EvqInput && Q != EvqOutput) {
      error(Location, "IO Block wrong declaration", "");
      return;
    }
    bool IsOpenOutput = Q == EvqOutput && stage == GlslTessEvaluation;
    if (!Implied && !IsOpen && !IsOpenOutput)
      error(Location, "Non-zero positive array size needs to be specified", "");
    // From here on an implied size is treated like a written one. It is 0 when the layout is still
    // to come, and the flag passed below tells declareIOBlock of that case.
    PoolUIntVector *Size = GlslType::newArrayDimensions();
    Size->push_back(Implied);
    return declareIOBlock(Type, Members, InstanceName, Location, BlockName, Size,
                          IsOpen && !Implied, false);
  }

  if (BlockName == "gl_PerVertex" && hasPerVertexArrays())
    return redeclareSizedPerVertexArray(Q, Members, InstanceName, Location, *Sizes);
  // This must come before the test for stage qualifiers, which would refuse both of these.
  if (Q == EvqUniform || Q == EvqBuffer)
    return declareUniformBlock(Type, BlockName, Members, InstanceName, Location, Sizes);
  if (!isIOQualifier(Q, stage)) {
    error(Type.line, WrongQualifier, getQualifierName(Q));
    return;
  }
  // If the layout implies 3 vertices, "[2]" is reported and "[3]" passes. With Implied at 0 there
  // is nothing to compare yet, and the last argument below passes this on for an open array. The
  // block is declared even after the error.
  if (Implied && Implied != Sizes->front())
    error(Location, "input/output array size doesn't match with layout declaration", "");
  declareIOBlock(Type, Members, InstanceName, Location, BlockName, Sizes, false,
                 IsOpen && !Implied);
}

//===----------------------------------------------------------------------===//
// The type of a uniform or storage block
//===----------------------------------------------------------------------===//

static uint32_t getBaseAlignment(const GlslType &Type) {
  // Alignment in bytes by the std140 and std430 rules. Std140 rounds the elements of an array up
  // to 16; std430 uses the alignment of the element itself. Other layouts get 4, the size of one
  // component.
  bool IsStd140 = Type.blockLayout == BlockLayout::Std140;
  if (IsStd140 && Type.isArray())
    return 16;
  if (!IsStd140 && Type.blockLayout != BlockLayout::Std430)
    return 4;
  // A matrix is stored as vectors, so what counts is the length of one of them. With 2 columns and
  // 3 rows in std430, column-major storage has vectors of 3 and aligns to 16, row-major storage
  // has vectors of 2 and aligns to 8.
  uint32_t Size = !Type.isMatrix()    ? uint32_t(Type.nominalSize)
                  : Type.isRowMajor() ? uint32_t(Type.nominalSize)
                                      : Type.matrixRows;
  // Three components align like four: a vec3 gives 16, a vec2 gives 8 and a float gives 4.
  return Size == 1 ? 4 : Size == 2 ? 8 : 16;
}

static constexpr const char *WrongMemberType =
    "ubo/ssbo member type can only be int/uint, float, vector, or matrix. It can not be: ";

// Takes the largest alignment among the members, going down into nested structures, and writes
// packing, matrix layout and precision into them on the way. A structure of a float and a vec2 has
// max(4, 8) = 8 in std430, and std140 rounds this up to 16. Since it changes the types it visits,
// the caller must own them.
uint32_t ParseContext::computeStructAlignment(GlslType &Structure, BlockLayout Packing,
                                              MatrixLayout Layout) {
  const GlslType *structType = &Structure;
  assert(structType->getBasicType() == BasicType::Structure && structType->structure &&
         "a block without members");
  uint32_t Alignment = 4;
  for (TypeListEntry &Member : *Structure.structure) {
    GlslType &Type = *Member.type;
    Type.precision = Structure.precision;
    Type.blockLayout = Packing;
    // A matrix layout written at the member wins over the one handed down.
    if (Type.matrixLayout == MatrixLayout::None)
      Type.matrixLayout = Layout;
    // A nested structure stores its own alignment before it is compared, so each level ends with a
    // value in structAlignment.
    if (Type.isStruct())
      Alignment = std::max(Alignment, computeStructAlignment(Type, Packing, Layout));
    else if (BasicType::isValue(Type.basicType))
      Alignment = std::max(Alignment, getBaseAlignment(Type));
    else
      error(Member.line, WrongMemberType, Type.getFieldName(), getBasicTypeName(Type.basicType));
  }
  if (Packing == BlockLayout::Std140)
    Alignment = alignTo(Alignment, 16);
  Structure.structAlignment = Alignment;
  return Alignment;
}

/// Tests a member and gives it what the block says for all of them.
void ParseContext::finishBlockMember(GlslType &BlockType, TypeListEntry &Member) {
  bool IsUniform = BlockType.qualifier == EvqUniformBuffer;
  GlslType *Type = Member.type;
  StringRef Name = Type->getFieldName();
  const char *QualifierName = getQualifierName(Type->qualifier);
  // A member may have no storage qualifier or repeat the one of its block. "uniform" inside a
  // buffer block is an error, as is any other qualifier above EvqGlobal.
  if (Type->qualifier > EvqGlobal && Type->qualifier != (IsUniform ? EvqUniform : EvqBuffer))
    error(Member.line, "Wrong UBO/SSBO member type qualifier", QualifierName, Name);

  Type->precision = BlockType.precision;
  // A float member without a written precision takes the default that is valid at this point of
  // the shader, as a later precision statement may change it.
  if (IsUniform && !Type->declaredPrecision && Type->basicType == BasicType::Float)
    Type->declaredPrecision = currentFloatPrecision();
  if (Type->isStruct()) {
    // Other blocks with such a member can have another layout.
    Type = new GlslType();
    // computeStructAlignment writes the layout deep into the structure. If one structure is used
    // in a std140 and in a std430 block, the second block would overwrite the alignment of the
    // first. A shallow copy would still share the nested member types.
    Type->deepCopy(*Member.type);
    Member.type = Type;
  }
  // This test has to come before the assignment of the block's layout below. Afterwards the field
  // is set for members that had nothing written.
  if (Type->blockLayout != BlockLayout::None)
    error(Member.line, "Block layout qualifiers cannot be used on member declaration",
          QualifierName, Name);
  // A binding of -1 means that none was given.
  if (Type->binding != -1)
    error(Member.line, "SSBO/UBO member can not take binding id", QualifierName, Name);
  Type->blockLayout = BlockType.blockLayout;
  if (Type->matrixLayout == MatrixLayout::None)
    Type->matrixLayout = BlockType.matrixLayout;
  // The flags are added to those of the member. In a readonly block every member becomes readonly,
  // which validateAssignable then sees at the member itself.
  Type->memoryFlags |= BlockType.memoryFlags;

  // This needs the layouts set above, since they are passed down to the members of the structure.
  if (Type->isStruct())
    computeStructAlignment(*Type, Type->blockLayout, Type->matrixLayout);
  else if (!BasicType::isValue(Type->basicType))
    error(Member.line, WrongMemberType, Name, getBasicTypeName(Type->basicType));
}

// Settings are applied from weak to strong: first the default of the shader or of Vulkan, then
// what the block itself says. Errors are reported but a type is always returned, so the caller
// needs no test for null.
GlslType *ParseContext::createBlockType(const ParsedType &Type, StringRef BlockName,
                                        TypeList &Members, uint32_t Location) {
  bool IsUniform = Type.qualifier == EvqUniform;
  auto *Block = new GlslType(&Members, BlockName, false, getDefaultFloatPrecision());
  Block->basicType = IsUniform ? BasicType::UniformBuffer : BasicType::Buffer;
  Block->qualifier = IsUniform ? EvqUniformBuffer : EvqStorageBuffer;

  // Uniform and storage blocks have separate defaults.
  Block->matrixLayout = IsUniform ? defaultUniformMatrixLayout : defaultBufferMatrixLayout;
  if (!isVulkan()) {
    Block->blockLayout = IsUniform ? defaultUniformLayout : defaultBufferLayout;
  } else {
    if (Type.blockPacking == BlockLayout::Shared || Type.blockPacking == BlockLayout::Packed)
      error(Location, "", BlockName, "Vulkan block layout can only be std140 or std430");
    // Without a written layout, Vulkan uniform blocks are std140, while push constants and storage
    // blocks are std430.
    Block->blockLayout =
        IsUniform && !Type.pushConstant ? BlockLayout::Std140 : BlockLayout::Std430;
  }
  if (Type.blockPacking != BlockLayout::None)
    Block->blockLayout = Type.blockPacking;
  if (Type.matrixLayout != MatrixLayout::None)
    Block->matrixLayout = Type.matrixLayout;
  Block->pushConstant = IsUniform && Type.pushConstant;
  // Tested after the written packing is applied, so that it sees the final layout. A uniform block
  // marked std430 is refused, a push constant block with the same layout is accepted.
  if (IsUniform && Block->blockLayout == BlockLayout::Std430 && !Type.pushConstant)
    error(Location, "", BlockName, "UBO block layout can not be std430");

  Block->explicitOffsets = isVulkan();
  Block->binding = Type.binding;
  Block->offset = Type.offset;
  Block->set = getSet(Type);
  Block->memoryFlags = Type.memoryFlags;
  Block->precision = EvpqHigh;
  Block->declaredPrecision = Type.declaredPrecision;
  // The members come last because finishBlockMember copies layout, precision and memory flags from
  // the block, which must be complete by then.
  for (TypeListEntry &Member : Members)
    finishBlockMember(*Block, Member);
  return Block;
}

//===----------------------------------------------------------------------===//
// The variables of a uniform or storage block
//===----------------------------------------------------------------------===//

VariableSymbol *ParseContext::declareBlockSymbol(unsigned Qualifier, GlslType *Block,
                                                 StringRef Name, uint32_t Location,
                                                 uint32_t InstanceCount) {
  // The block's type is unpacked into the form in which the grammar delivers declarations, so that
  // declareVariable can treat the block like any other variable. A field that is not copied here
  // is lost to it.
  ParsedType Type;
  Type.basicType = Block->basicType;
  Type.qualifier = Block->qualifier;
  Type.structType = Block;
  Type.line = Location;
  Type.location = Block->location;
  Type.binding = Block->binding;
  Type.offset = Block->offset;
  Type.set = Block->set;
  Type.blockPacking = Block->blockLayout;
  Type.matrixLayout = Block->matrixLayout;
  Type.memoryFlags = Block->memoryFlags;
  Type.pushConstant = Block->pushConstant;
  Type.precision = Block->precision;
  Type.declaredPrecision = Block->declaredPrecision;
  // A count of 0 stands for a block that is no array, so this becomes false.
  Type.isArray = InstanceCount;
  Type.arraySize = InstanceCount;
  VariableSymbol *Variable = declareVariable(Location, Name, Type);
  // The name gets a substitute after a failed declaration, so that later uses still find
  // something. Null tells the caller to stop before it declares members.
  if (!Variable) {
    declareSubstitute(Name);
    return nullptr;
  }
  Variable->storageKind = Qualifier == EvqUniform ? StorageUniformMember : StorageBufferMember;
  declaredSymbols.push_back(Variable);
  // Each element of an array has an id of its own.
  symbolTable.idCounter += InstanceCount;
  return Variable;
}

// InstanceName is empty for a block without an instance, and Sizes is null for one that is no
// array.
void ParseContext::declareUniformBlock(ParsedType &Type, StringRef BlockName, TypeList &Members,
                                       StringRef InstanceName, uint32_t Location,
                                       PoolUIntVector *Sizes) {
  if (Sizes && Sizes->size() > 1) {
    error(Location, "UBO/SSBO cannot be multidimensional", InstanceName);
    return;
  }
  // An array of size 0 only marks the shader as failed and prints nothing. Going on would pass 0
  // to declareBlockSymbol, where it means a single block.
  if (Sizes && !Sizes->front()) {
    markError();
    return;
  }
  GlslType *Block = createBlockType(Type, BlockName, Members, Location);
  bool HasInstance = !InstanceName.empty();
  VariableSymbol *Variable =
      declareBlockSymbol(Type.qualifier, Block, HasInstance ? InstanceName : BlockName, Location,
                         Sizes ? Sizes->front() : 0);
  if (!Variable)
    return;
  if (HasInstance) {
    // The variable has the name of the instance, so the name of the block needs an entry of its
    // own. It makes a second declaration with this name a redefinition. Without an instance the
    // variable itself holds the name.
    auto *Reserved = new VariableSymbol(BlockName, *Block);
    Reserved->isTypeName = true;
    if (!symbolTable.insert(Reserved))
      error(Location, "redefinition", BlockName, "UBO");
    return;
  }

  // The index is counted up before a member can be skipped, so it stays the position in the
  // block's structure. If the second of three members has a reserved name, the third still gets 2,
  // which isRuntimeSized relies on.
  int32_t Index = -1;
  for (const TypeListEntry &Entry : Members) {
    ++Index;
    const GlslType &Member = *Entry.type;
    StringRef Name = Member.getFieldName();
    if (rejectReservedName(Entry.line, Name))
      continue;
    auto *Global = new VariableSymbol(Name, Member);
    // The member qualifier is what validateAssignable meets later: members of uniform blocks are
    // refused there by it, members of storage blocks only when they are readonly.
    Global->type.qualifier = Type.qualifier == EvqUniform ? EvqUniformMember : EvqBufferMember;
    // With this link and the index, a plain name in an expression can be traced back to its place
    // in the block.
    Global->type.blockSymbol = Variable;
    Global->type.blockMemberIndex = Index;
    Global->storageKind = Variable->storageKind;
    if (!symbolTable.insert(Global))
      error(Entry.line, "redefinition", Name);
  }
}

} // namespace zcc
