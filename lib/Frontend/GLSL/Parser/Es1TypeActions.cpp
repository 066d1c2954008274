//===- Es1TypeActions.cpp - Qualifiers of GLSL ES 1.00 --------------------===//
//
// This language has `attribute` and `varying`, a few fixed combinations in place of a
// list, and refuses integers and truth values between the stages.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Parser/GlslActions.h"

using namespace llvm;
using namespace zcc;

// Builds the qualifier records of GLSL ES 1.00 and merges them into the types that they stand
// before. The makers return a record of their own that carries storage, flags or a layout.
// mergeEs1Qualifier first lets settleEs1Type check the precision of the type, then copies the
// storage, flags and layout of the qualifier over those of the type. After an error the actions
// still return a record, so the parser can go on.
ParsedType *GlslActions::makeFlatModifier(uint32_t Line) {
  Context.requireLegacyExtension(Line, "GL_AMD_flat_varying");
  ParsedType *Modifier = makeQualifier(Line);
  Modifier->flat = true;
  return Modifier;
}

ParsedType *GlslActions::makeAttribute(uint32_t Line) {
  if (Context.stage != GlslVertex)
    Context.error(Line, " supported in vertex shaders only ", "attribute");
  checkGlobal(Line, "attribute");
  return makeStorage(EvqAttribute, Line);
}

ParsedType *GlslActions::makeVarying(uint32_t Line, const ParsedType *First,
                                     const ParsedType *Second) {
  checkGlobal(Line, "varying");
  // A pair needs both modifiers: First must not be null when Second is given, since both are
  // dereferenced.
  if (Second)
    Context.checkQualifierPair(Line, "varying", *First, *Second);
  // Only a vertex shader writes a varying; in any other stage the same word declares an input.
  ParsedType *Type = makeStorage(Context.stage == GlslVertex ? EvqVaryingOut : EvqVaryingIn, Line);
  // Starts from the setting for the whole shader. The loop below only adds flags, so a modifier
  // can't take invariance away again.
  Type->invariant = Context.invariantAll;
  for (const ParsedType *Modifier : {First, Second}) {
    if (!Modifier)
      continue;
    Type->invariant |= Modifier->invariant;
    Type->flat |= Modifier->flat;
  }
  return Type;
}

/// Words that this language doesn't know are passed over.
ParsedType *GlslActions::makeEs1Layout(const ParserValue &Name) {
  // takeEs1Layout copies the location and `subsampled` but not this storage.
  ParsedType *Layout = makeStorage(EvqConst, Name.line);
  if (Name.string == "subsampled") {
    Context.checkExtension(
        Name.line, extensionBit(GL_TESSALY_texture_foveated_subsampled_layout_ext), Name.string);
    Layout->subsampled = true;
  }
  return Layout;
}

void GlslActions::takeEs1Layout(ParsedType &Type, const ParsedType &Layout) {
  Type.location = Layout.location;
  Type.subsampled = Layout.subsampled;
}

void GlslActions::setPrecision(ParsedType &Type, uint32_t Precision) {
  // Keeps what the source says, even where the precision in use differs: with fragmentOverride, a
  // declared highp gives EvpqHigh here and EvpqMedium in `precision`.
  Type.declaredPrecision = Precision;
  if (Precision != EvpqHigh)
    Type.precision = Context.getForcedPrecision(Type.qualifier, EvpqHigh);
  else
    Type.precision = Context.options.fragmentOverride ? EvpqMedium : EvpqHigh;
}

void GlslActions::settleEs1Type(ParsedType &Type) {
  bool NeedsPrecision = (Type.basicType == BasicType::Float && !Type.precision &&
                         !Context.getDefaultFloatPrecision()) ||
                        (Type.basicType == BasicType::Int && !Context.getDefaultIntPrecision());
  if (NeedsPrecision)
    Context.error(Type.line,
                  "either a default precision should be defined or a precision qualifier should be "
                  "used",
                  "declaration");
  if (Context.isDrawBuffersUpdatePending())
    Context.updateDrawBufferBuiltins();
  if (Context.isDualSourceUpdatePending())
    Context.updateDualSourceBuiltins();
}

ParsedType *GlslActions::mergeEs1Qualifier(const ParsedType &Qualifier, ParsedType &Type) {
  settleEs1Type(Type);
  // A refused array goes on as a single element, so the rest of the merge has a type that it can
  // use.
  if (Type.isArray && Context.rejectArrayQualifier(Type.line, Qualifier)) {
    Type.isArray = false;
    Type.arraySize = 0;
  }
  // The test below looks at the basic type alone, so an ivec3 is refused just as an int is.
  bool IsAttribute = Qualifier.qualifier == EvqAttribute;
  bool IsVarying = Qualifier.qualifier == EvqVaryingIn || Qualifier.qualifier == EvqVaryingOut;
  if ((IsAttribute || IsVarying) &&
      (Type.basicType == BasicType::Int || Type.basicType == BasicType::Bool))
    Context.error(Type.line, "cannot be bool or int", IsAttribute ? "attribute" : "varying");

  // Has to come before raisePrecision, which is given only the type and can find the new storage
  // nowhere else.
  Type.qualifier = Qualifier.qualifier;
  Context.raisePrecision(Type);
  // These replace what the type had and aren't combined with it. makeVarying has already collected
  // the flags of its modifiers.
  Type.invariant = Qualifier.invariant;
  Type.flat = Qualifier.flat;
  Type.location = Qualifier.location;
  Type.subsampled = Qualifier.subsampled;
  // Stands last so that the override wins over any precision set before.
  if (Context.options.fragmentOverride)
    Type.precision = EvpqMedium;
  return &Type;
}
