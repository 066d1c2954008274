//===- TypeActions.cpp - Words for types, structures and their members ----===//

#include "Foundation/InstructionBudget.h"
#include "Frontend/GLSL/Parser/GlslActions.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;
using namespace zcc;

unsigned GlslActions::getScopeQualifier() const {
  return Context.atGlobalScope() ? EvqGlobal : EvqTemporary;
}

// Starts the record with the storage of the scope. mergeQualifiers falls back on it when the
// qualifiers in front name no storage.
ParsedType *GlslActions::makeType(unsigned BasicType, uint32_t Line) {
  auto *Type = new ParsedType();
  Type->basicType = BasicType;
  Type->qualifier = getScopeQualifier();
  Type->line = Line;
  return Type;
}

void GlslActions::setOpaquePrecision(ParsedType &Type, TypePrecision Precision, bool HasDefault) {
  // Relies on the order of TypePrecision: OpaqueFloat and what follows it are opaque, and what
  // comes before are numbers. A new value must go on the proper side.
  bool IsOpaque = Precision >= OpaqueFloat;
  // With the option on, opaque types get no precision here. The exception is OpaqueByStage in a
  // fragment shader, which is still given one.
  bool Forced = Context.options.forceUniform &&
                !(Precision == OpaqueByStage && Context.stage == GlslFragment);
  if (Precision != High && !(IsOpaque && Forced))
    Type.precision = Precision == Int || Precision == OpaqueInt
                         ? Context.getDefaultIntPrecision()
                         : Context.getDefaultFloatPrecision();
  // Up to here it was the precision in use; below is the declared one, which mergeQualifiers
  // checks from version 310 on. In version 300 neither branch below applies and the field stays
  // unset.
  if (!HasDefault || Precision == High)
    return;
  // GLSL ES 1.00 has defaults for numbers only, and all its samplers take that of floats.
  if (!Es3 || (!IsOpaque && Context.getVersion() >= 310))
    Type.declaredPrecision = Precision == Int || Precision == OpaqueInt
                                 ? Context.getDefaultIntPrecisionTop()
                                 : Context.currentFloatPrecision();
  else if (Context.getVersion() >= 310)
    Type.declaredPrecision = Context.getDefaultOpaquePrecision(Type.basicType);
}

ParsedType *GlslActions::makeKeywordType(const ParserValue &Token) {
  const TypeKeyword &Keyword = *Token.keyword;
  // An empty message marks a word that needs no Vulkan. After the error the type is built as
  // usual.
  if (!Keyword.vulkanMessage.empty() && !Context.isVulkan())
    Context.error(Token.line, Keyword.vulkanMessage.data(), Keyword.vulkanToken);
  ParsedType *Type = makeType(Keyword.basicType, Token.line);
  Type->size = Keyword.size;
  Type->matrixRows = Keyword.matrixRows;
  // Vectors and scalars have one row at most, so more than one row is what makes a matrix.
  Type->isMatrix = Keyword.matrixRows > 1;
  setOpaquePrecision(*Type, Keyword.precision, Keyword.hasDefault);
  // In ES 3 the table names the extensions for each word. The checks below are for ES 1.00, where
  // matrices and opaque types go through a check of the stage and one word needs an extension.
  if (Es3) {
    Context.checkExtension(Token.line, Keyword.extensions, Keyword.extensionToken);
    return Type;
  }
  if (Type->isMatrix || BasicType::isOpaque(Type->basicType))
    checkDrawingStage(Token.line, Keyword.word);
  if (Keyword.word == "samplerExternalOES")
    Context.checkExtension(Token.line, extensionBit(GL_OES_EGL_image_external_ext), Keyword.word);
  return Type;
}

/// `NV12 samplerExternalOES`. The types of the formats follow each other.
ParsedType *GlslActions::makeExternalType(const ParserValue &Format, uint32_t Line,
                                          unsigned FirstType) {
  Context.checkExtension(
      Line, extensionBit(Es3 ? GL_OES_EGL_image_external_essl3_ext : GL_OES_EGL_image_external_ext),
      "samplerExternalOES");
  // The order has to match the numbers of the types, because the place in this table is added to
  // FirstType. NV21 is at 2, so it gives 43 + 2 = 45 as a sampler and 83 + 2 = 85 as a texture.
  // The order in the message below has no such meaning.
  static const StringLiteral Formats[] = {"YUYV", "UYVY", "NV21", "NV12Tiled", "YV12", "NV12"};
  const StringLiteral *Found = find(Formats, Format.string);
  if (Found != std::end(Formats))
    return makeType(FirstType + (Found - Formats), Line);
  Context.error(
      Format.line,
      " is not a valid layout specifier. Should be one of: YUYV, UYVY, YV12, NV21, NV12 or "
      "NV12Tiled.",
      Format.string);
  // Void is the sign of an unknown format. makeExternalSampler tests for it.
  return makeType(BasicType::Void, Line);
}

ParsedType *GlslActions::makeExternalTexture(const ParserValue &Format, uint32_t Line) {
  static constexpr unsigned FirstExternalTexture = 83;
  if (!Context.isVulkan())
    Context.error(Format.line, " type is for Vulkan api only", "textureExternalXXX");
  ParsedType *Type = makeExternalType(Format, Line, FirstExternalTexture);
  // Without a default, the declared precision stays unset and has to come from a qualifier.
  setOpaquePrecision(*Type, OpaqueFloat, /*HasDefault=*/false);
  return Type;
}

ParsedType *GlslActions::makeExternalSampler(const ParserValue &Format, uint32_t Line) {
  static constexpr unsigned FirstExternalSampler = 43;
  if (!Es3)
    checkDrawingStage(Line, "samplerExternalOES");
  ParsedType *Type = makeExternalType(Format, Line, FirstExternalSampler);
  // Leaves out void, the result of an unknown format, so that no default is looked up for it.
  setOpaquePrecision(*Type, OpaqueFloat, /*HasDefault=*/Type->basicType != BasicType::Void);
  return Type;
}

ParsedType *GlslActions::makeAtomicCounter(uint32_t Line) {
  if (Context.structNestingLevel > 0)
    Context.error(Line, "", "", "Atomic uint inside structure definition.");
  ParsedType *Type = makeType(BasicType::AtomicCounter, Line);
  // Replaces the storage that makeType took from the scope: a counter is global wherever it is
  // written.
  Type->qualifier = EvqGlobal;
  Type->precision = Context.getDefaultIntPrecisionTop();
  if (Context.getVersion() >= 310)
    Type->declaredPrecision = Context.getDefaultOpaquePrecision(BasicType::AtomicCounter);
  return Type;
}

ParsedType *GlslActions::makeNamedType(const ParserValue &Name) {
  ParsedType *Type = makeType(BasicType::Structure, Name.line);
  // Points into the symbol and makes no copy, so the type is good as long as the symbol is.
  // Name.symbol must be a variable here, which is how makeStruct enters the names of structures.
  Type->structType = &Name.symbol->getAsVariable()->type;
  // The one built-in structure is made as the type of a uniform.
  unsigned Q = Type->structType->qualifier;
  if (!Type->structType->isStruct() || (Q > EvqGlobal && Q != EvqUniform))
    Context.error(Name.line, "a block is no type", Name.string);
  if (!Es3)
    setOpaquePrecision(*Type, Float, /*HasDefault=*/true);
  return Type;
}

void GlslActions::makeArrayType(ParsedType &Type, PoolUIntVector *Dimensions, uint32_t Line) {
  // Returns with Type unchanged after an error, so the declaration goes on with the element or the
  // array it already had.
  if (Context.rejectArrayOfArrays(Line, Type))
    return;
  Type.isArray = true;
  Type.arrayDimensions = Dimensions;
  // The first dimension is the outermost: `float[2][3]` has the dimensions 2, 3 and the size 2.
  // Dimensions must not be empty.
  Type.arraySize = Dimensions->front();
}

//===----------------------------------------------------------------------===//
// Structures
//===----------------------------------------------------------------------===//

void GlslActions::openStruct(uint32_t Line, StringRef Name) {
  // The count goes up in the test itself, also when there is an error. The first structure sees 0
  // and passes; one inside it sees 1, is reported, and makes it 2, so leaving both brings it back
  // to 0.
  if (Context.structNestingLevel++ > 0 || Context.inBlockBody)
    Context.error(Line, "nested structure definition not allowed", Name);
}

/// Takes the members off Left, with those of structures in them; an array has those of one element.
/// Returns false when there are more.
static bool countMembers(const TypeList &Members, unsigned &Left) {
  // The size is compared before it is subtracted, or the unsigned count would wrap and allow
  // nearly anything. Left is shared by all levels: with 10 left, four members leave 6, and a
  // structure of seven inside them fails.
  return Members.size() <= Left && (Left -= Members.size(), all_of(Members, [&](auto &Member) {
                                      return !Member.type->structure ||
                                             countMembers(*Member.type->structure, Left);
                                    }));
}

// Each dimension of an array counts as a level. For `S a[2][3]`, with S of depth 1, this is 2 + 1
// = 3, and the structure that holds it gets 4.
static uint32_t getDepth(const GlslType &Type) {
  return getDimensions(Type).size() + (Type.structure ? Type.structure->Depth : 0);
}

/// Says so and returns false when a structure has too much in it.
bool GlslActions::checkSize(const GlslType &Structure, uint32_t Line, StringRef Name) {
  // The depth comes first because countMembers calls itself for each level. As a chain of `else`,
  // it reports one reason at most.
  unsigned MembersLeft = zgpu::Most::StructureMembers;
  if (Structure.structure->Depth > MaxTypeDepth)
    Context.error(Line, "types are nested too deeply", Name);
  else if (Structure.structComponentCount() > zgpu::Most::StructureComponents ||
           !countMembers(*Structure.structure, MembersLeft))
    Context.error(Line, "the structure is too large", Name);
  else
    return true;
  return false;
}

ParsedType *GlslActions::makeStruct(const ParserValue &Keyword, StringRef Name, uint32_t NameLine,
                                    TypeList &Members) {
  uint32_t Precision = Context.getDefaultFloatPrecision();
  // Keeps the list itself and not a copy: the depth set below, and the cut after a failed check,
  // are seen through Structure as well. So Members has to live as long as the type.
  auto *Structure = new GlslType(&Members, Name, /*IsArray=*/false, Precision);
  checkMembers(Members);
  for (const TypeListEntry &Member : Members)
    Members.Depth = std::max(Members.Depth, 1 + getDepth(*Member.type));
  // Structures of structures grow so fast that a few lines ask for more than there is.
  if (!checkSize(*Structure, Keyword.line, Name)) {
    // Or what the next lines make of it would take all memory.
    Members.resize(1);
    // The one member left may itself be the structure that grew too large, so it loses its members
    // and becomes a float. The depth goes back to 1 to match.
    Members.front().type->structure = nullptr;
    Members.front().type->basicType = BasicType::Float;
    Members.Depth = 1;
  }
  if (Es3)
    Context.rejectUnsizedMembers(EvqTemporary, Members);
  // A structure without a name gets no symbol, and can be used only by the declaration it stands
  // in.
  if (!Name.empty()) {
    if (Es3)
      Context.rejectReservedName(NameLine, Name);
    auto *Symbol = new VariableSymbol(Name, *Structure);
    Symbol->isTypeName = true;
    // After a redefinition the earlier symbol stays, but this declaration still gets the new
    // structure as its type.
    if (!Context.symbolTable.insert(Symbol))
      Context.error(NameLine, "redefinition", Name, "struct");
  }
  ParsedType *Type = makeType(BasicType::Structure, Keyword.line);
  Type->qualifier = EvqTemporary;
  Type->structType = Structure;
  if (Es3)
    Type->precision = Precision;
  else
    setOpaquePrecision(*Type, Float, /*HasDefault=*/true);
  return Type;
}

// Has just the name. The type stands in front of the whole list of names, and typeMembers fills it
// in when the list is complete.
GlslType *GlslActions::makeMember(const ParserValue &Name) {
  auto *Member = new GlslType();
  Member->setFieldName(Name.string);
  return Member;
}

void GlslActions::makeArrayMember(GlslType &Member, bool Unsized, PoolUIntVector *Dimensions) {
  Member.array = true;
  Member.arrayDimensions = Dimensions;
  // For `a[3]` this is 3, and Dimensions must be there. For `a[]` the size is 0 and Dimensions may
  // be null.
  Member.arraySize = Unsized ? 0 : Dimensions->front();
  if (!Unsized || !Dimensions)
    return;
  // For `a[][3]` the dimensions come in as 3 and become 0, 3 in a new vector. The zero keeps the
  // place of the open dimension, so that the 3 isn't taken for the outermost.
  Member.arrayDimensions = GlslType::newArrayDimensions();
  Member.arrayDimensions->push_back(0);
  Member.arrayDimensions->insert(Member.arrayDimensions->end(), Dimensions->begin(),
                                 Dimensions->end());
}

// Gives one type and its qualifiers to each name of a declaration such as `float a, b[2];`. What
// makeArrayMember stored for a name is kept and joined with the type's own dimensions. Members
// must not be empty.
void GlslActions::typeMembers(const ParsedType *Q, const ParsedType &Type, TypeList &Members) {
  if (Q) {
    if (Context.structNestingLevel > 0 && Context.isNonPrecisionMemberQualifier(*Q))
      Context.error(Q->line, "Only precision qualifiers are allowed for struct member declarators",
                    "");
    if (Q->qualifier == EvqLayoutOut)
      Context.error(Q->line, "certain layout qualifiers are allowed only for out", "");
    if (Q->qualifier == EvqLayoutIn)
      Context.error(Q->line, "certain layout qualifiers are allowed only for in", "");
  }
  // Done once for the declaration, so `void a, b;` is reported with the first name alone.
  Context.rejectVoidType(Type.line, Members.front().type->getFieldName(), Type);

  for (TypeListEntry &Entry : Members) {
    GlslType &Member = *Entry.type;
    Member.basicType = Type.basicType;
    Member.nominalSize = Type.size;
    Member.matrix = Type.isMatrix;
    Member.matrixRows = Type.matrixRows;
    Member.precision = Type.precision;
    if (!Es3 || Context.getVersion() >= 310)
      Member.declaredPrecision = Type.declaredPrecision;
    if (Type.structType) {
      // All members of this type share one list of inner members, so a change to that list shows
      // in each of them.
      Member.structure = Type.structType->structure;
      if (Type.structType->typeName)
        Member.setTypeName(Type.structType->getTypeName());
    }

    if (Member.array)
      Context.rejectArrayOfArrays(Type.line, Type);
    if (Type.isArray) {
      // `float[2] a[3]` is an array of three.
      if (Member.array && !Member.arrayDimensions)
        Member.arrayDimensions = new PoolUIntVector{0};
      // Reads Member.array while it still tells about the name alone, so it must stay above the
      // line that sets it. In `float[2] a` the size is the type's 2; in `float[2] a[3]` the name's
      // own 3 stays.
      Member.arraySize = Member.array ? Member.arraySize : Type.arraySize;
      Member.arrayDimensions = concatArrayDimensions(Type.arrayDimensions, Member.arrayDimensions);
      Member.array = true;
    }

    if (!Q)
      continue;
    Member.qualifier = Q->qualifier;
    Member.blockLayout = Q->blockPacking;
    Member.matrixLayout = Q->matrixLayout;
    Member.layoutFormat = Q->imageFormat;
    Member.binding = Q->binding;
    Member.offset = Q->offset;
    Member.set = Q->set;
    Member.location = Q->location;
    Member.component = Q->component;
    Member.index = Q->index;
    Member.memoryFlags = Q->memoryFlags;
    Member.flat = Q->flat;
    Member.smooth = Q->smooth;
    Member.noperspective = Q->noperspective;
    Member.centroid = Q->centroid;
    Member.sample = Q->sample;
    if (Q->qualifierMask >> PrecisionCategory & 1) {
      // The override for fragment shaders wins, then `highp` is kept as written, and lower
      // precisions are handed to getForcedPrecision, which may answer with another.
      uint32_t Precision = Q->precision;
      Member.precision = Context.options.fragmentOverride ? EvpqMedium
                         : Precision == EvpqHigh
                             ? EvpqHigh
                             : Context.getForcedPrecision(Q->qualifier, Precision);
      if (Context.getVersion() < 310)
        Member.declaredPrecision = Precision;
    }
    // A written precision replaces the one taken from the type above. When none was written the
    // field is zero, and the type's default stays.
    if (Context.getVersion() >= 310 && Q->declaredPrecision)
      Member.declaredPrecision = Q->declaredPrecision;
  }
}

void GlslActions::mergeMembers(TypeList &Members, const TypeList &New) {
  // Copies the entries but not the types they point to. Depth isn't merged, because makeStruct
  // works it out when the list is complete.
  Members.insert(Members.end(), New.begin(), New.end());
}

/// Checks that need the whole list.
void GlslActions::checkMembers(const TypeList &Members) {
  DenseSet<StringRef> Names;
  for (const TypeListEntry &Member : Members) {
    StringRef Name = Member.type->getFieldName();
    // The insertion fails when the name is already there, so for `float a; int a;` the error is at
    // the second. makeStruct calls this before a structure that is too large is cut to one member,
    // so duplicates are found there too.
    if (!Names.insert(Name).second)
      Context.error(Member.line, "duplicate field name in structure:", "struct", Name);
  }
}
