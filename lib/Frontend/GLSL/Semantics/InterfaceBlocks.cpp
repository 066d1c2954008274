//===- InterfaceBlocks.cpp - Structures and blocks between stages ---------===//
//
// Stages are linked by single variables, so each member of a structure or block that
// goes from one stage to the next becomes a variable:
//
//   out Vertex { vec4 colour; vec2 uv; } v;      v, v.colour, v.uv
//
// The members remember where they stand in the block. Per-patch blocks, outputs of
// tessellation control shaders and inputs of evaluation shaders stay whole.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zcc {

/// A member that becomes a variable.
struct ParseContext::IOMember {
  // Points into the structure itself, not to a copy: createIOMemberVariable writes the qualifier
  // and the interpolation back through it.
  GlslType *type;
  // Place in the block, counted from 0; for a part of an inner structure it is the place of that
  // structure.
  int32_t position;
  uint32_t line;
  // Prefix of the variable's name, or empty if the block has no instance name.
  StringRef instanceName;
  // Only a view of the instance's array sizes, whose owner has to outlive the member.
  ArrayRef<uint32_t> instanceDimensions;
  /// The variable isn't one that the stages are linked by.
  bool isWhole = false;
  /// The structure inside the block that it belongs to, or null, and the place in it.
  GlslType *parent = nullptr;
  // Stays -1 unless there is a parent.
  int32_t subPosition = -1;
};

/// Locations that a variable takes: one for each vector and each column of a matrix.
static uint32_t getIOSlotCount(const GlslType &Type) {
  // A structure takes the sum of its members, and arrays multiply: { mat3 m; vec2 uv[4]; } takes 3
  // + 4 = 7.
  uint32_t Count = Type.isMatrix() ? Type.nominalSize : 1;
  if (Type.structure) {
    Count = 0;
    for (const TypeListEntry &Member : *Type.structure)
      Count = SaturatingAdd(Count, getIOSlotCount(*Member.type));
  }
  // A dimension that isn't known yet is 0 and counts as 1, so that the product doesn't vanish.
  // Saturation keeps huge arrays from wrapping round to a small count.
  for (uint32_t Size : getDimensions(Type))
    Count = SaturatingMultiply(Count, std::max(Size, 1u));
  return Count;
}

VariableSymbol *ParseContext::createIOMemberVariable(const ParsedType &Block,
                                                     const IOMember &Member) {
  GlslType &Type = *Member.type;
  StringRef FieldName = Type.getFieldName();
  if (rejectMissingPrecision(Type, Member.line))
    return nullptr;
  rejectReservedName(Member.line, FieldName);

  ParsedType Variable;
  Variable.basicType = Type.basicType;
  Variable.qualifier = Block.qualifier;
  Variable.size = Type.nominalSize;
  Variable.matrixRows = Type.matrixRows;
  Variable.isMatrix = Type.matrix;
  Variable.precision = Type.precision;
  // Reads the basic type, the qualifier and the precision, so these have to be set before.
  raisePrecision(Variable);
  Variable.declaredPrecision = Type.declaredPrecision;
  Variable.line = Member.line;
  Variable.location = Type.location;
  Variable.component = Type.component;
  Variable.invariant = Type.invariant;

  // Each instance has its own array.
  SmallVector<uint32_t, 4> Dimensions(Member.instanceDimensions.begin(),
                                      Member.instanceDimensions.end());
  if (Type.isArray()) {
    // The instance's outer size comes first and the member's own sizes follow: float w[2] in a
    // block v[3] becomes an array with the dimensions 3 and 2.
    Dimensions.resize(std::min<size_t>(Dimensions.size(), 1));
    append_range(Dimensions, getDimensions(Type));
    if (!Block.ioBlock)
      error(Member.line, "Varying struct cannot contain an array member", FieldName);
  }
  if (!Dimensions.empty()) {
    Variable.isArray = true;
    Variable.arraySize = Dimensions.front();
    Variable.arrayDimensions = GlslType::newArrayDimensions();
    Variable.arrayDimensions->assign(Dimensions.begin(), Dimensions.end());
  }
  if (Type.isStruct()) {
    if (!Block.ioBlock)
      error(Member.line, "Varying struct cannot contain an struct member", FieldName);
    // The variable gets a copy, so that later changes to its structure don't reach the block.
    Variable.structType = new GlslType();
    Variable.structType->deepCopy(Type);
  }

  // Interpolation: members of a block have their own, those of a structure share one.
  if ((!Block.ioBlock || Member.parent) && (Type.flat || Type.centroid || Type.sample))
    error(Member.line, "struct member may not contain qualifiers other than precision qualifier",
          FieldName);
  if (Block.ioBlock) {
    // Parts of a structure inside a block follow the interpolation of that structure as a whole,
    // not their own.
    GlslType &Source = Member.parent ? *Member.parent : Type;
    Source.smooth = !Source.flat;
    Variable.flat = Source.flat;
    Variable.smooth = Source.smooth;
    Variable.noperspective = Source.noperspective;
    Variable.centroid = Source.centroid;
    Variable.sample = Source.sample;
  } else {
    Variable.flat = Block.flat;
    Variable.smooth = Block.smooth;
    Variable.noperspective = Block.noperspective;
    Variable.centroid = Block.centroid;
    Variable.sample = Block.sample;
  }
  // Integers can't be interpolated, so they are flat whatever the declaration says. This comes
  // after both branches above, as it overrides them.
  if (Type.basicType == BasicType::Int || Type.basicType == BasicType::UInt) {
    Variable.flat = true;
    Variable.smooth = Variable.noperspective = false;
  }
  // Overwrites the member's own qualifier, so callers compare the two before they get here.
  Type.qualifier = Block.qualifier;

  // The path is "colour" for a direct member and "light.colour" for a part of the member light.
  // With the instance v, the latter is declared as "v.light.colour".
  std::string Path = FieldName.str();
  if (Member.parent)
    Path = (Member.parent->getFieldName() + "." + Path).str();
  std::string Name = Member.instanceName.empty() ? Path : (Member.instanceName + "." + Path).str();
  VariableSymbol *Symbol =
      declareVariable(Member.line, toStringRef(*NewPoolTString(Name)), Variable);
  if (!Symbol) {
    error(Member.line, "", Name, "Varying IO member var creation failed");
    return nullptr;
  }

  GlslType &Declared = Symbol->type;
  if (Block.ioBlock) {
    Declared.ioBlockMember = true;
    Declared.ioBlockArray = Block.ioBlockArray;
    Declared.ioBlockInstance = Block.ioBlockInstance;
    // Uses the name of the block, not that of the instance, because two stages may give the same
    // block different instance names.
    Declared.setIoBlockName((Block.structType->getTypeName() + "." + Path).str());
    Declared.ioMemberIndex = Member.position;
  }
  if (!Block.ioBlock || Member.parent) {
    const GlslType &Owner = Member.parent ? *Member.parent : *Block.structType;
    Declared.insideStruct = true;
    // If light is the second member of a block and colour the first of light, v.light.colour has
    // the member index 1 and the sub-member index 0.
    Declared.ioSubMemberIndex = Member.parent ? Member.subPosition : Member.position;
    Declared.typeName = Owner.typeName;
  }
  if (!Member.isWhole)
    declaredSymbols.push_back(Symbol);
  return Symbol;
}

/// Gives the type of a block or structure members of its own.
static void ownStructure(ParsedType &Type) {
  // Member types are changed while variables are made from them. Without a copy, a structure used
  // first for an input and then for an output would fail the qualifier check the second time.
  auto *Copy = new GlslType();
  Copy->deepCopy(*Type.structType);
  Type.structType = Copy;
}

void ParseContext::declareIOStruct(ParsedType &Given, uint32_t Location, StringRef InstanceName,
                                   PoolUIntVector *Dimensions, bool SizePending, bool SizeCheck) {
  if (checkDeclarationQualifier(Location, Given) ||
      checkConstInitialized(Location, InstanceName, Given))
    return;
  if (Given.basicType != BasicType::Structure || !Given.structType) {
    error(Location, "must be a struct", "");
    return;
  }
  ParsedType Type = Given;
  ownStructure(Type);
  Type.isArray = Dimensions;
  Type.arrayDimensions = Dimensions;
  // Null means no array; a list that is given must have at least one size.
  Type.arraySize = Dimensions ? Dimensions->front() : 0;
  Type.ioBlockArray = Dimensions;

  VariableSymbol *Instance = nullptr;
  if (!InstanceName.empty()) {
    // The instance is declared before its members, and nothing more is declared if that fails.
    Instance = declareVariable(Location, InstanceName, Type);
    if (!Instance) {
      error(Location, "", InstanceName, "Varying IO struct var creation failed");
      return;
    }
    Instance->type.ioBlockMember = Type.ioBlock;
    Instance->type.ioBlockArray = Type.ioBlockArray;
    Instance->type.ioBlockInstance = Type.ioBlockInstance;
    if (SizePending)
      sizePendingArrays.push_back(Instance);
    else if (SizeCheck)
      sizeCheckArrays.push_back(Instance);
  }

  const TypeList *vioTypeList = Type.structType->structure;
  assert(vioTypeList && "vioTypeList is Null");
  // The outer dimension of these arrays counts vertices, and locations aren't used up by it.
  bool IsPerVertex = (Type.qualifier == EvqInput && stage >= GlslGeometry) ||
                     (Type.qualifier == EvqOutput && stage == GlslTessControl);
  // The next free location, or -1 as long as none has been given.
  int32_t Next = Type.location;

  // Declares one variable. The location is its own, or -1.
  auto Declare = [&](IOMember Member, int32_t MemberLocation) {
    Member.instanceName = InstanceName;
    if (Dimensions)
      Member.instanceDimensions = *Dimensions;
    VariableSymbol *Variable = createIOMemberVariable(Type, Member);
    if (!Variable)
      return false;
    if (SizePending)
      sizePendingArrays.push_back(Variable);
    if (MemberLocation != -1) {
      Variable->type.location = MemberLocation;
      // For out { mat4 m; vec4 c; } v[2] at location 1, m takes 4 * 2 = 8 and c lands on 9. If the
      // array is per vertex, m takes 4 and c lands on 5.
      Next = SaturatingAdd(uint32_t(MemberLocation),
                           getIOSlotCount(IsPerVertex ? *Member.type : Variable->type));
    }
    return true;
  };

  int32_t Position = -1;
  for (const TypeListEntry &Entry : *vioTypeList) {
    ++Position;
    GlslType &Member = *Entry.type;
    if (Member.qualifier > EvqGlobal && Member.qualifier != Type.qualifier)
      error(Entry.line, "varying struct and member qualifier mismatch", Member.getFieldName());
    if (!Type.ioBlock && (Member.isArray() || Member.isStruct())) {
      error(Entry.line, "varying struct cannot contain an array/struct", "");
      return;
    }
    if (Member.isArray() && Member.isStruct()) {
      error(Entry.line, "", Member.getFieldName(), "array of struct varying is not supported");
      return;
    }
    // Only members of a block can have locations of their own; otherwise a member follows the one
    // before it.
    int32_t MemberLocation = Type.ioBlock && Member.location != -1 ? Member.location : Next;
    IOMember Whole{&Member, Position, Entry.line, "", {}};
    if (!Member.structure) {
      if (!Declare(Whole, MemberLocation))
        return;
      continue;
    }
    // Without an instance there is no variable yet that holds the inner structure, so it is
    // declared under its own name. The -1 keeps it from using up locations, which its parts take
    // below.
    if (InstanceName.empty()) {
      Whole.isWhole = true;
      if (!Declare(Whole, -1))
        return;
    }
    int32_t SubPosition = -1;
    for (const TypeListEntry &Sub : *Member.structure) {
      if (Sub.type->isStruct()) {
        error(Entry.line, "varying struct cannot contain an array/struct", Member.getFieldName());
        return;
      }
      IOMember Part{Sub.type, Position, Entry.line, "", {}, false, &Member, ++SubPosition};
      if (!Declare(Part, MemberLocation))
        return;
      // The first part starts at the structure's location and the others follow: two vec4 parts at
      // location 3 take 3 and 4, and the next member gets 5.
      if (MemberLocation != -1)
        MemberLocation = Next;
    }
  }
}

void ParseContext::declareIOBlockMembers(ParsedType &Given) {
  if (checkDeclarationQualifier(Given.line, Given))
    return;
  ParsedType Type = Given;
  // createIOMemberVariable changes the member types, so the block needs its own copy here as well.
  ownStructure(Type);
  int32_t Next = Type.location, Position = -1;
  for (const TypeListEntry &Entry : *Type.structType->structure) {
    GlslType &Member = *Entry.type;
    if (Member.qualifier > EvqGlobal && Member.qualifier != Type.qualifier) {
      error(Entry.line, "varying struct and member qualifier mismatch", Member.getFieldName());
      return;
    }
    // With vec4 a at location 2, then mat3 b and vec4 c without one, b gets 3 and c gets 6.
    int32_t MemberLocation = Member.location != -1 ? Member.location : Next;
    VariableSymbol *Variable =
        createIOMemberVariable(Type, {&Member, ++Position, Entry.line, "", {}, /*isWhole=*/true});
    if (!Variable)
      return;
    if (MemberLocation != -1) {
      Variable->type.location = MemberLocation;
      Next = SaturatingAdd(uint32_t(MemberLocation), getIOSlotCount(Member));
    }
  }
}

void ParseContext::declareIOTypeName(const GlslType &Type, StringRef Name, uint32_t Location) {
  SymbolBase *Found = symbolTable.find(Name);
  if (!Found) {
    // A symbol holds the name, so that a later block of the same name and direction is found and
    // reported.
    auto *Reserved = new VariableSymbol(Name, Type);
    Reserved->isTypeName = true;
    symbolTable.insert(Reserved);
    return;
  }
  // An input and an output block can have the same name.
  VariableSymbol *Other = Found->getAsVariable();
  if (!Other || !Other->isTypeName || !Other->type.isStruct() ||
      Other->type.qualifier <= EvqGlobal || Other->type.qualifier == Type.qualifier)
    error(Location, "redefinition", Name, "varying struct or ioBlock");
}

void ParseContext::declareIOBlock(ParsedType &Given, TypeList &Members, StringRef InstanceName,
                                  uint32_t Location, StringRef BlockName, PoolUIntVector *Sizes,
                                  bool SizePending, bool SizeCheck) {
  auto *Block = new GlslType(&Members, BlockName.empty() ? InstanceName : BlockName, false,
                             getDefaultFloatPrecision());
  // Has to be set before declareIOTypeName, which tells input and output blocks of one name apart
  // by it.
  Block->qualifier = Given.qualifier;
  Block->location = Given.location;
  Block->component = Given.component;
  declareIOTypeName(*Block, Block->getTypeName(), Location);

  ParsedType Type = Given;
  Type.basicType = BasicType::Structure;
  Type.structType = Block;
  Type.size = Type.matrixRows = 1;
  // Lets createIOMemberVariable accept arrays and structures as members, which a plain varying
  // structure can't have.
  Type.ioBlock = true;
  Type.ioBlockArray = Sizes;
  Type.ioBlockInstance = !InstanceName.empty();
  Type.precision = Block->precision;

  unsigned Q = Type.qualifier;
  // Inputs of a geometry shader aren't in this set: they are split into members although they are
  // arrays over vertices.
  bool StaysWhole = Q == EvqPatchInput || Q == EvqPatchOutput ||
                    (Q == EvqOutput && stage == GlslTessControl) ||
                    (Q == EvqInput && stage == GlslTessEvaluation);
  if (!StaysWhole)
    declareIOStruct(Type, Location, InstanceName, Sizes, SizePending, SizeCheck);
  else if (Sizes)
    declareArrayVariable(Type, InstanceName, Sizes, Location, SizePending, SizeCheck);
  else if (InstanceName.empty())
    declareIOBlockMembers(Type);
  else
    declareNonArrayVariable(Type, InstanceName, Location);
}

} // namespace zcc
