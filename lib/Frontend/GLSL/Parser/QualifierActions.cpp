//===- QualifierActions.cpp - What stands in front of a type --------------===//
//
// Each qualifier makes a record of its own. When all are read, the context merges
// them, and mergeQualifiers adds what they say to the type behind them.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Parser/GlslActions.h"

using namespace llvm;
using namespace zcc;

namespace {

// The order matters: findLayoutWord takes a first and a last kind and accepts the kinds between
// them. makeLayout asks for Packing to Matrix, makeStageLayout for TessMode to TessOrdering. A
// kind put inside such a range is found by these searches too, and would land in their last
// `else`.
enum LayoutKind {
  Packing,
  Matrix,
  ImageFormat,
  GeometryPrimitive,
  TessMode,
  TessSpacing,
  TessOrdering,
  BlendEquation,
};

// Code means something else for each Kind: it is cast to BlockLayout or MatrixLayout, stored as an
// image format, or handed to the context as a mode, a primitive or a blend equation. Look at Kind
// before using it, unless the search was for a single kind.
struct LayoutWord {
  LayoutKind Kind;
  StringLiteral Word;
  uint32_t Code;
};
constexpr LayoutWord LayoutWords[] = {
#define LAYOUT_WORD(Kind, Word, Code) {Kind, Word, Code},
#include "Frontend/GLSL/Parser/LayoutWords.def"
};

// Looks for an exact match that respects case, row by row, and gives null when no row in the range
// of kinds has the name. The pointer is into the constant table, so it stays valid.
const LayoutWord *findLayoutWord(StringRef Name, LayoutKind First, LayoutKind Last) {
  for (const LayoutWord &Word : LayoutWords)
    if (Word.Kind >= First && Word.Kind <= Last && Word.Word == Name)
      return &Word;
  return nullptr;
}

} // namespace

void GlslActions::checkGlobal(uint32_t Line, StringRef Word) {
  Context.requireGlobalScope(Line, Context.atGlobalScope(), Word);
}

// The line is kept in the record because the checks in mergeQualifiers run much later and report
// at Q.line.
ParsedType *GlslActions::makeQualifier(uint32_t Line) {
  auto *Qualifier = new ParsedType();
  Qualifier->line = Line;
  return Qualifier;
}

ParsedType *GlslActions::makePrecise(uint32_t Line) {
  // From version 320 on the word belongs to the language, so no extension is asked for. The record
  // is made whatever the check finds, which lets parsing go on.
  if (Context.getVersion() < 320)
    Context.checkExtension(Line, extensionBit(GL_EXT_gpu_shader5_ext), "precise");
  ParsedType *Qualifier = makeQualifier(Line);
  Qualifier->precise = true;
  return Qualifier;
}

ParsedType *GlslActions::makeSample(uint32_t Line) {
  if (Context.getVersion() < 320)
    Context.checkExtension(Line, extensionBit(GL_OES_shader_multisample_interpolation_ext),
                           "sample");
  // This is a conflict between two features, so it is checked in every version, also where the
  // word needs no extension.
  if (Context.fragmentLayout.framebufferFetchRate)
    Context.error(Line,
                  "sample qualifier is not allowed with GL_TESSALY_shader_framebuffer_fetch_rate "
                  "extension",
                  "sample");
  ParsedType *Qualifier = makeQualifier(Line);
  Qualifier->sample = true;
  return Qualifier;
}

ParsedType *GlslActions::makeStorage(unsigned Storage, uint32_t Line) {
  ParsedType *Qualifier = makeQualifier(Line);
  Qualifier->qualifier = Storage;
  return Qualifier;
}

ParsedType *GlslActions::makeGlobalStorage(unsigned Storage, StringRef Word, uint32_t Line) {
  checkGlobal(Line, Word);
  ParsedType *Qualifier = makeStorage(Storage, Line);
  // Shared storage is left out here because mergeQualifiers sets EvpqHigh for it.
  if (Storage != EvqShared && !Context.options.forceUniform)
    Qualifier->precision = Context.getDefaultFloatPrecision();
  return Qualifier;
}

// The same word means a parameter's direction inside a function's declaration and a variable's
// storage outside. The caller passes both meanings and the context's outsideFunction picks one.
ParsedType *GlslActions::makeDirection(unsigned OfParameter, unsigned OfVariable, StringRef Word,
                                       uint32_t Line) {
  // The checks below are for variables: a parameter may be `inout` in any stage and needs no
  // extension.
  if (!Context.outsideFunction)
    return makeStorage(OfParameter, Line);
  // A global `inout` reads the framebuffer back, so it has two demands that `in` and `out` don't
  // have: the fragment stage and the framebuffer fetch extension.
  bool IsInout = OfVariable == EvqFragInout;
  if (IsInout && Context.stage != GlslFragment)
    Context.error(Line, " supported in fragment shaders only ", "global inout");
  checkGlobal(Line, Word);
  if (IsInout)
    Context.checkExtension(Line, extensionBit(GL_EXT_shader_framebuffer_fetch_ext), Word);
  return makeStorage(OfVariable, Line);
}

// Works on a copy, so the category is set on the new entry and the parser's own record stays as it
// was.
GlslType *GlslActions::makeEntry(const ParserValue &Qualifier, QualifierCategory Category) {
  auto *Entry = new GlslType(*Qualifier.type);
  Entry->setQualifierCategory(Category);
  return Entry;
}

// The entry has a void type and temporary storage, so it says nothing but its precision.
// mergeQualifiers recognizes a written precision by the bit of PrecisionCategory in the mask, not
// by the value, so the category has to be set.
GlslType *GlslActions::makePrecisionEntry(uint32_t Precision) {
  auto *Entry = new GlslType(BasicType::Void, EvqTemporary);
  // Both fields are needed: mergeQualifiers works out the type's precision from the first, which
  // options can change, and copies the second as what the shader said.
  Entry->precision = Entry->declaredPrecision = Precision;
  Entry->setQualifierCategory(PrecisionCategory);
  return Entry;
}

//===----------------------------------------------------------------------===//
// Layouts
//===----------------------------------------------------------------------===//

ParsedType *GlslActions::makeLayout(const ParserValue &Name, int32_t Value) {
  ParsedType *Layout = makeQualifier(Name.line);
  Context.setLayoutQualifierId(*Layout, Name.string, Name.line, Value);
  return Layout;
}

// A word without a value is tried as an image format, then as packing or matrix order, then as one
// of the fixed names, then as a word of the stage. Words of fragment shaders come last. An unknown
// word is reported, but the caller still gets a record, one that says nothing.
ParsedType *GlslActions::makeLayout(const ParserValue &NameValue) {
  StringRef Name = NameValue.string;
  uint32_t Line = NameValue.line;
  ParsedType *Layout = makeQualifier(Line);
  bool IsKnown = true;
  // Image formats return at once and so don't reach the version check for compute shaders below.
  if (const LayoutWord *Word = findLayoutWord(Name, ImageFormat, ImageFormat)) {
    Layout->imageFormat = Word->Code;
    return Layout;
  }
  // Packing and Matrix are neighbours in LayoutKind, so one search serves both, and Kind then
  // tells which field the code belongs to.
  if (const LayoutWord *Word = findLayoutWord(Name, Packing, Matrix)) {
    if (Word->Kind == Packing)
      Layout->blockPacking = static_cast<BlockLayout>(Word->Code);
    else
      Layout->matrixLayout = static_cast<MatrixLayout>(Word->Code);
  } else if (Name == "yuv") {
    if (Context.stage != GlslFragment)
      Context.error(Line, " supported in fragment shaders only ", Name);
    // Has to be nonzero, because mergeLayout takes zero as "no yuv here".
    static constexpr uint32_t YuvMarker = 6;
    Layout->yuvMarker = YuvMarker;
    Context.checkExtension(Line, extensionBit(GL_EXT_YUV_target_ext), Name);
  } else if (Name == "push_constant") {
    Context.checkSinglePushConstant(Line);
    // Set after the check, so the check for the first `push_constant` runs with the flag still
    // down and the check for a second one finds it up.
    Layout->pushConstant = Context.pushConstantSeen = true;
  } else if (Name == "subsampled") {
    Context.checkExtension(Line, extensionBit(GL_TESSALY_texture_foveated_subsampled_layout_ext),
                           Name);
    Layout->subsampled = true;
  } else {
    // Such words mostly change the context's layout of the stage. What comes back in Layout is at
    // most a storage qualifier.
    IsKnown = makeStageLayout(*Layout, Name, Line);
  }
  if (IsKnown) {
    if (Context.stage == GlslCompute && Context.getVersion() < 310)
      Context.error(Line, "compute shader is only supported in GLES 3.1 or above", Name);
    return Layout;
  }
  // makeStageLayout returns false for each word in a fragment shader, so its own words are tried
  // here. In other stages the first test fails and the word is reported without a search.
  if (Context.stage != GlslFragment || !makeFragmentLayout(*Layout, Name, Line))
    Context.error(Line, "not a legal layout qualifier id", Name);
  return Layout;
}

/// A mode of the whole stage. It can be named again, but not changed.
void GlslActions::setMode(uint32_t &Slot, uint32_t Value, uint32_t Unset, const char *What,
                          StringRef Name, uint32_t Line) {
  // Naming the same mode twice passes. With another value the first one stays and the error names
  // the new word: a slot holding 2 that is given 3 keeps 2.
  if (Slot == Unset || Slot == Value)
    Slot = Value;
  else
    Context.error(Line, (Twine(What) + " already specified and it is not " + Name).str().c_str(),
                  "");
}

/// Words of geometry and tessellation evaluation shaders. False for others.
bool GlslActions::makeStageLayout(ParsedType &Layout, StringRef Name, uint32_t Line) {
  if (Context.stage == GlslGeometry) {
    if (Context.getVersion() == 300)
      Context.checkExtension(Line, extensionBit(GL_EXT_geometry_shader_ext), Name);
    const LayoutWord *Word = findLayoutWord(Name, GeometryPrimitive, GeometryPrimitive);
    // The primitive goes to the context as pending and Layout stays empty. A null Word turns into
    // false on return, so makeLayout reports the name as unknown.
    if (Word)
      Context.mergeLayoutValue(Context.geometryLayout.pendingPrimitive, Word->Code, Line);
    return Word;
  }
  if (Context.stage != GlslTessEvaluation)
    return false;

  // Asked before the search, so a word that turns out to be unknown passes through this check as
  // well.
  if (Context.getVersion() == 300)
    Context.checkExtension(Line, extensionBit(GL_EXT_tessellation_shader_ext), Name);
  TessInfo &Modes = Context.tessLayout;
  const LayoutWord *Word = findLayoutWord(Name, TessMode, TessOrdering);
  // `point_mode` is a plain flag that can't contradict itself, so it needs no setMode. It is
  // tested before the null check because it doesn't depend on a row in the table.
  if (Name == "point_mode")
    Modes.pointMode = true;
  else if (!Word)
    return false;
  else if (Word->Kind == TessMode)
    setMode(Modes.primitiveMode, Word->Code, TessInfo::NoMode, "primitive mode", Name, Line);
  else if (Word->Kind == TessSpacing)
    setMode(Modes.spacing, Word->Code, TessInfo::NoSpacing, "vertex spacing", Name, Line);
  else
    setMode(Modes.ordering, Word->Code, TessInfo::NoOrdering, "ordering", Name, Line);
  // Marks the words as belonging to `in` alone. If a type follows them, checkQualifiedType reports
  // this storage.
  Layout.qualifier = EvqLayoutIn;
  return true;
}

bool GlslActions::makeFragmentLayout(ParsedType &Layout, StringRef Name, uint32_t Line) {
  if (Name == "early_fragment_tests" || Name == "post_depth_coverage") {
    // Goes on after the error and returns true, or makeLayout would report the same word a second
    // time.
    if (Context.getVersion() < 310)
      Context.error(Line, "not a legal layout qualifier id", Name);
    Layout.qualifier = EvqLayoutIn;
    if (Name == "early_fragment_tests") {
      Context.fragmentLayout.earlyFragmentTests = true;
      return true;
    }
    Context.checkExtension(Line, extensionBit(GL_EXT_post_depth_coverage_ext), Name);
    Context.fragmentLayout.postDepthCoverage = true;
    return true;
  }
  // The prefix is tested before the extension, so that a misspelled word of another sort brings no
  // complaint about blending. A word like `blend_foo` passes the extension check and is then
  // reported as unknown by makeLayout.
  if (!Name.startswith("blend_"))
    return false;
  Context.checkExtension(Line, extensionBit(GL_KHR_blend_equation_advanced_ext), Name);
  const LayoutWord *Word = findLayoutWord(Name, BlendEquation, BlendEquation);
  if (Word)
    Context.addBlendSupport(Word->Code, Line);
  return Word;
}

/// Takes what New says into the list.
void GlslActions::mergeLayout(ParsedType &List, const ParsedType &New) {
  // Fields without a line of their own below are left to takeLayout. The fields below are
  // overwritten when New has a value, so a later packing or image format replaces an earlier one,
  // and an empty record changes none of them.
  List.takeLayout(New);
  if (New.blockPacking != BlockLayout::None)
    List.blockPacking = New.blockPacking;
  if (New.imageFormat)
    List.imageFormat = New.imageFormat;
  if (New.yuvMarker)
    List.yuvMarker = New.yuvMarker;
  if (New.qualifier != EvqTemporary)
    List.qualifier = New.qualifier;

  // Numbers are unset at -1, since 0 is a proper location or binding. The test is on the merged
  // list and not on New, so `yuv` is caught both before and after the other word.
  bool HasOther = List.blockPacking != BlockLayout::None ||
                  List.matrixLayout != MatrixLayout::None || List.imageFormat ||
                  List.location != -1 || List.component != -1 || List.binding != -1 ||
                  List.offset != -1 || List.index != -1;
  if (List.yuvMarker && HasOther)
    Context.error(List.line, "layout 'yuv' can not be combined with other layout qualifiers.", "");
}

//===----------------------------------------------------------------------===//
// Type and qualifiers together
//===----------------------------------------------------------------------===//

void GlslActions::settleDeclaredPrecision(ParsedType &Type) {
  // mergeQualifiers calls this when no precision was written. Types that aren't numbers keep what
  // they have, so a sampler holds on to the value that setOpaquePrecision gave it.
  if (Type.basicType == BasicType::Int || Type.basicType == BasicType::UInt)
    Type.declaredPrecision = Context.getDefaultIntPrecisionTop();
  else if (Type.basicType == BasicType::Float)
    Type.declaredPrecision = Context.currentFloatPrecision();
}

// Looks into structures at every level, so one `int` deep inside is enough. The recursion ends
// because makeStruct limits how deep types can nest.
static bool hasInteger(const GlslType &Type) {
  if (Type.structure)
    return any_of(*Type.structure,
                  [](const TypeListEntry &Member) { return hasInteger(*Member.type); });
  return Type.basicType == BasicType::Int || Type.basicType == BasicType::UInt;
}

/// Combinations that the language doesn't have.
void GlslActions::checkQualifiedType(const ParsedType &Q, const ParsedType &Type,
                                     unsigned Storage) {
  bool IsCounter = Type.basicType == BasicType::AtomicCounter;
  bool IsInteger = Type.basicType == BasicType::Int || Type.basicType == BasicType::UInt;
  bool IsBool = Type.basicType == BasicType::Bool;
  // -1 stands for "not written" in all these fields, so `binding = 0` is checked like any other.
  if (Q.binding != -1 && !BasicType::isOpaque(Type.basicType))
    Context.error(Q.line, "Binding is only allow for sampler/image/atomic and interface block", "");
  if (Q.location != -1 && IsCounter)
    Context.error(Q.line, "Location is only allow for in/out/uniform", "");
  if (Q.offset != -1 && !IsCounter)
    Context.error(Q.line, "BindingOffset is only allow for atomic", "");
  // A vec3 at component 1 ends at 1 + 3 = 4 and fits; at component 2 it gives 5 and is reported. A
  // matrix counts as one. The sum is made in 64 bits, so a huge positive component can't wrap
  // round to a small one.
  if (Q.component != -1 && uint64_t(Q.component) + (Type.isMatrix ? 1 : Type.size) > 4)
    Context.error(Q.line, "a location has four components", "component");
  // These two storages come from layout words that speak about the whole stage, like those in
  // makeStageLayout. Coming here means that a type stands behind them.
  if (Storage == EvqLayoutOut)
    Context.error(Q.line, "certain layout qualifiers are allowed only for out", "");
  if (Storage == EvqLayoutIn)
    Context.error(Q.line, "certain layout qualifiers are allowed only for in", "");
  if (Storage == EvqBuffer)
    Context.error(Q.line, "can not delare SSBO without struct body", "");

  if (Q.matrixLayout != MatrixLayout::None && Storage == EvqUniform) {
    Context.error(Q.line, "Layout qualifier cannot be used with ", "uniform");
  } else if (Storage == EvqAttribute) {
    if (IsBool)
      Context.error(Q.line, "cannot be bool", "attribute");
  } else if (Storage == EvqVaryingIn || Storage == EvqVaryingOut) {
    // Integers can't be interpolated between vertices, so such an input needs `flat`, also when
    // the integer is in a member of a structure.
    if (Storage == EvqVaryingIn && !Q.flat &&
        (IsInteger || (Type.structType && hasInteger(*Type.structType))))
      Context.error(Q.line, "must be declared flat", "Int type Varying input");
    if (IsBool)
      Context.error(Q.line, "cannot be bool", "varying");
  } else if (Storage == EvqFragOut) {
    if (IsBool || Type.isMatrix)
      Context.error(Q.line, IsBool ? "cannot be bool" : "cannot be a matrix", "out");
  }
}

// Changes Type in place and returns it. Errors don't end the merge, so the caller gets a complete
// type in any case. The order counts: precision is settled with the type's old storage, then come
// the checks, then the new storage and the other fields.
ParsedType *GlslActions::mergeQualifiers(const ParsedType &Q, ParsedType &Type) {
  unsigned Storage = Q.qualifier ? Q.qualifier : Type.qualifier;
  // The value of a specialization constant comes later.
  if (Storage == EvqConst && Q.constantId != -1)
    Storage = EvqGlobal;

  bool IsFloat = Type.basicType == BasicType::Float;
  bool IsInteger = Type.basicType == BasicType::Int || Type.basicType == BasicType::UInt;
  // Shifts first and masks then, so this is the one bit for precision. It tells a written
  // precision from a field that merely has a default in it.
  bool HasPrecision = Q.qualifierMask >> PrecisionCategory & 1;
  uint32_t Precision = HasPrecision ? Q.precision
                       : IsInteger  ? Context.getDefaultIntPrecision()
                       : IsFloat    ? Context.getDefaultFloatPrecision()
                                    : EvpqUndefined;
  // Type.qualifier is still the one from before the merge here; moving the assignment of Storage
  // above this line would change what getForcedPrecision is asked. Types that have no number and
  // no written precision keep the precision they came with.
  if (HasPrecision || IsFloat || IsInteger)
    Type.precision =
        Precision == EvpqHigh ? EvpqHigh : Context.getForcedPrecision(Type.qualifier, EvpqHigh);
  if (HasPrecision)
    Type.declaredPrecision = Q.declaredPrecision;
  else
    settleDeclaredPrecision(Type);
  // Comes after the lines above because it overrides a written precision.
  if (Storage == EvqShared)
    Type.precision = EvpqHigh;

  // From version 310 on the declared precision decides, and samplers and images are asked for one
  // too. Below that only numbers are, and a default in scope is enough: a float whose default
  // comes back as zero is reported.
  bool NeedsPrecision;
  if (Context.getVersion() >= 310)
    NeedsPrecision = !Type.declaredPrecision && (IsFloat || BasicType::isSampler(Type.basicType) ||
                                                 BasicType::isImage(Type.basicType));
  else
    NeedsPrecision = (IsFloat || IsInteger) && !Precision;
  if (NeedsPrecision) {
    Context.error(Type.line,
                  "either a default precision should be defined or a precision qualifier should be "
                  "used",
                  "declaration");
    Type.declaredPrecision = EvpqHigh; // nobody needs to hear it again
  }

  // A rejected array goes on as a single element, so what follows sees a plain type.
  if (Type.isArray && Context.rejectArrayQualifier(Type.line, Q)) {
    Type.isArray = false;
    Type.arraySize = 0;
  }
  // Gets Storage as an argument because Type.qualifier doesn't have it yet.
  checkQualifiedType(Q, Type, Storage);

  Type.qualifier = Storage;
  Context.raisePrecision(Type);
  // From here on each field is overwritten, also with "not written" values such as -1. A new
  // qualifier needs a line here, or it is lost between the list and the type.
  Type.invariant = Q.invariant;
  Type.precise = Q.precise;
  Type.flat = Q.flat;
  Type.smooth = Q.smooth;
  Type.noperspective = Q.noperspective;
  Type.centroid = Q.centroid;
  Type.sample = Q.sample;
  Type.memoryFlags = Q.memoryFlags;
  Type.yuvMarker = Q.yuvMarker;
  Type.blockPacking = Q.blockPacking;
  Type.matrixLayout = Q.matrixLayout;
  Type.imageFormat = Q.imageFormat;
  Type.location = Q.location;
  Type.component = Q.component;
  Type.binding = Q.binding;
  Type.offset = Q.offset;
  Type.index = Q.index;
  Type.set = Context.getSet(Q);
  Type.inputAttachmentIndex = Q.inputAttachmentIndex;
  Type.constantId = Q.constantId;
  Type.subsampled = Q.subsampled;
  // Stands behind all other choices of precision, so that the option beats `highp` and shared
  // storage too. The declared precision stays what the shader said.
  if (Context.options.fragmentOverride)
    Type.precision = EvpqMedium;

  if (Type.location == -1 && Type.index != -1)
    Context.error(Type.line,
                  "layout qualifier 'index' can not be specified without the 'location' qualifier.",
                  "");
  return &Type;
}
