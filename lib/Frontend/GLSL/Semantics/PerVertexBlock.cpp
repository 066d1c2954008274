//===- PerVertexBlock.cpp - Redeclarations of gl_PerVertex ----------------===//
//
// A shader may say which members the built-in block of each vertex has, and how large
// its arrays are: as the output block without a name, as `gl_in[]` and as `gl_out[]`.
// The position stays the first member in any case, under another name when the shader
// leaves it out.
//
// Draw buffers have built-in arrays, too. In version 100 they get their sizes behind the
// first declaration of a shader.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Request/CompilerContext.h"
#include "Symbols/BuiltInVariables.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Where it is allowed
//===----------------------------------------------------------------------===//

bool ParseContext::isPerVertexRedeclaration(StringRef BlockName, unsigned Qualifier,
                                            uint32_t Location) {
  // Another block name is no error: the answer is simply false, and no message is given.
  if (BlockName != "gl_PerVertex")
    return false;
  // redeclarePerVertexBlock and the gl_out case of redeclarePerVertexArray set this pointer, so it
  // also marks that the output block has already been redeclared.
  if (symbolTable.perVertexOutputBlock) {
    error(Location, "gl_PerVertex redefinition", "");
    return false;
  }
  // The output qualifier differs by stage: EvqVaryingOut in a vertex shader, EvqOutput in the
  // other two. A wrong qualifier in these stages gives false without a message, while any other
  // stage is reported.
  switch (stage) {
  case GlslVertex:
    return Qualifier == EvqVaryingOut;
  case GlslGeometry:
  case GlslTessEvaluation:
    return Qualifier == EvqOutput;
  default:
    error(Location, "gl_PerVertex declared in wrong shader", "");
    return false;
  }
}

/// Stages with `gl_in` or `gl_out`.
bool ParseContext::hasPerVertexArrays() const {
  // This covers both arrays together; redeclarePerVertexArray narrows gl_out down to tessellation
  // control.
  return stage == GlslGeometry || stage == GlslTessControl || stage == GlslTessEvaluation;
}

//===----------------------------------------------------------------------===//
// Members
//===----------------------------------------------------------------------===//

bool ParseContext::checkPerVertexMembers(const TypeList &Members, RedeclaredMembers &Found) {
  // Checking goes on after a problem, so one pass reports everything that is wrong in the list.
  // Found is filled along the way even if the result is false.
  bool IsRight = true;
  auto Complain = [&](uint32_t Line, const char *Reason) {
    error(Line, Reason, "");
    IsRight = false;
  };
  // front() is valid here because the list has at least five entries.
  if (Members.size() > 4)
    Complain(Members.front().line, "gl_PerVertex type list is too long!");

  uint32_t MaxClip = compilerContext.getLimit(ShaderLimit::MAX_CLIP_DISTANCES);
  uint32_t MaxCull = compilerContext.getLimit(ShaderLimit::MAX_CULL_DISTANCES);
  for (const TypeListEntry &Member : Members) {
    const GlslType &Type = *Member.type;
    StringRef Name = Type.getFieldName();
    bool IsKnown = true;
    if (Name == "gl_Position") {
      Found.position = true;
      if (Type.nominalSize != 4)
        Complain(Member.line, "gl_Position vector size is wrong!");
    } else if (Name == "gl_PointSize") {
      Found.pointSize = true;
      if (Type.nominalSize != 1)
        Complain(Member.line, "gl_PointSize must be a scalar float!");
    } else if (Name == "gl_ClipDistance") {
      Found.clip = true;
      // The size is kept for the combined test below and for the type that getMembers makes later.
      // An array without a size counts as 0.
      Found.clipSize = Type.arraySize;
      if (Type.arraySize > MaxClip)
        Complain(Member.line, "gl_ClipDistance array size is wrong!");
    } else if (Name == "gl_CullDistance") {
      Found.cull = true;
      Found.cullSize = Type.arraySize;
      if (Type.arraySize > MaxCull)
        Complain(Member.line, "gl_CullDistance array size is wrong!");
    } else {
      Complain(Member.line, "gl_PerVertex member name is wrong!");
      IsKnown = false;
    }
    if (Type.basicType != BasicType::Float)
      Complain(Member.line, "gl_PerVertex member type is wrong!");
    if (!IsKnown)
      Complain(Member.line, "Wrong gl_PerVertex field!");
  }
  // Each array can be within its own limit while the two together are not: with a combined limit
  // of 8, sizes 6 and 4 add up to 10 and are refused. The sum is made in 64 bits so that two large
  // 32-bit sizes can't wrap around to a small one.
  if (Found.clip && Found.cull &&
      uint64_t(Found.clipSize) + Found.cullSize >
          compilerContext.getLimit(ShaderLimit::MAX_COMBINED_CLIP_CULL_DISTANCES))
    Complain(Members.front().line,
             "total size of gl_ClipDistance/gl_CullDistance array size exceed limit!");
  return IsRight;
}

namespace {
// A built-in member, whether the shader listed it, and the type it gets. The type is made afresh
// from the built-in definition; only the sizes of the two distance arrays come from the shader.
struct BuiltInMember {
  const char *Name;
  bool IsThere;
  GlslType Type;
};
} // namespace

/// The four members in their order.
static SmallVector<BuiltInMember, 4> getMembers(const RedeclaredMembers &Found) {
  auto MakeType = [](unsigned Qualifier, int Size, bool IsArray = false, uint32_t ArraySize = 0) {
    GlslType Type(BasicType::Float, Qualifier, Size, false, 1, IsArray, false, EvpqHigh);
    Type.arraySize = ArraySize;
    return Type;
  };
  // This order decides the layout of the block, whatever order the shader used. A shader that
  // lists gl_PointSize before gl_Position still gets the position first.
  return {{"gl_Position", Found.position, MakeType(EvqPosition, 4)},
          {"gl_PointSize", Found.pointSize, MakeType(EvqPointSize, 1)},
          {"gl_ClipDistance", Found.clip, MakeType(EvqClipDistanceOut, 1, true, Found.clipSize)},
          {"gl_CullDistance", Found.cull, MakeType(EvqCullDistanceOut, 1, true, Found.cullSize)}};
}

TypeList *ParseContext::buildPerVertexMembers(const TypeList &Members, RedeclaredMembers &Found) {
  // Found must come in freshly initialized, because the check only ever sets its flags and never
  // clears them. Null means that at least one error has been reported.
  if (!checkPerVertexMembers(Members, Found))
    return nullptr;
  auto *memory = new TypeList();
  assert(memory && "could not allocate type list");
  for (const BuiltInMember &Member : getMembers(Found)) {
    // The position is kept even when it wasn't listed. A block with only gl_PointSize becomes
    // $dummy_Position followed by gl_PointSize.
    bool IsPosition = Member.Type.qualifier == EvqPosition;
    if (!Member.IsThere && !IsPosition)
      continue;
    // The entries of getMembers live only as long as this loop, so the list needs a copy of its
    // own.
    auto *Type = new GlslType(Member.Type);
    Type->setFieldName(Member.IsThere ? Member.Name : "$dummy_Position");
    memory->push_back({Type, 0});
  }
  return memory;
}

void ParseContext::noteRedeclaredSizes(const RedeclaredMembers &Found, StringRef InstanceName,
                                       uint32_t Location) {
  // A missing extension is reported, but the sizes are recorded all the same. A member that wasn't
  // redeclared leaves its recorded size untouched.
  bool HasDistances = isEnabled(GL_EXT_clip_cull_distance_ext);
  if (Found.clip && !HasDistances)
    error(Location, "gl_ClipDistance was used but extension is not enable!", InstanceName);
  if (Found.cull && !HasDistances)
    error(Location, "gl_CullDistance was used but extension is not enable!", InstanceName);
  if (Found.clip)
    clipCull.clipDistanceRedeclaredSize = Found.clipSize;
  if (Found.cull)
    clipCull.cullDistanceRedeclaredSize = Found.cullSize;
}

//===----------------------------------------------------------------------===//
// Redeclarations
//===----------------------------------------------------------------------===//

void ParseContext::redeclarePerVertexBlock(const ParsedType &Type, const TypeList &Members) {
  // Neither this error nor a missing extension ends the redeclaration; only a wrong member list
  // does, and that has been reported by then.
  if (perVertexUsed)
    error(Type.line, "gl_PerVertex declared after use", "");
  if (getVersion() < 320)
    checkExtension(Type.line, extensionBit(GL_EXT_shader_io_blocks_ext), "gl_PerVertex");
  RedeclaredMembers Found;
  TypeList *Fields = buildPerVertexMembers(Members, Found);
  if (!Fields)
    return;

  VariableSymbol *Block = symbolTable.makePerVertexBlockSymbol(Fields, {});
  Block->type.qualifier = EvqInterfaceBlockOut;
  Block->type.precision = Block->type.declaredPrecision = getDefaultFloatPrecision();
  // Setting this makes isPerVertexRedeclaration refuse a second block. It is set in each stage
  // that gets here, whereas the block symbol itself enters the table only for a vertex shader.
  symbolTable.perVertexOutputBlock = Block;
  if (stage == GlslVertex)
    symbolTable.insert(0, Block);

  int32_t Index = 0;
  for (const BuiltInMember &Member : getMembers(Found)) {
    // A member that the shader left out gets no variable, and neither does the dummy position.
    if (!Member.IsThere)
      continue;
    // The block has no instance name, so its members are used by their bare names and each needs a
    // variable of its own. The block name ties it back to the block, as in
    // gl_PerVertex.gl_PointSize.
    auto *Variable = new VariableSymbol(Member.Name, Member.Type);
    Variable->type.setIoBlockName((StringRef("gl_PerVertex.") + Member.Name).str());
    Variable->type.ioBlockMember = true;
    Variable->type.ioMemberIndex = Index++;
    symbolTable.insert(0, Variable);
  }
  noteRedeclaredSizes(Found, "gl_PerVertex", Type.line);
}

void ParseContext::redeclareSizedPerVertexArray(unsigned Qualifier, const TypeList &Members,
                                                StringRef InstanceName, uint32_t Location,
                                                const PoolUIntVector &Sizes) {
  // The first condition that holds picks the message, so the name is tested before the qualifier,
  // and an earlier gl_in before a use of the block.
  const char *Problem = InstanceName != "gl_in" ? "Can not redeclare gl_out with array size"
                        : Qualifier != EvqInput ? "gl_in[..] redefinition is only allowed for in"
                        : symbolTable.find("gl_in") ? "gl_PerVertex redeclared multiple times"
                        : perVertexUsed             ? "gl_PerVertex declared after use"
                                                    : nullptr;
  if (Problem) {
    error(Location, Problem, "");
    return;
  }
  // Exactly one dimension with a size other than zero is accepted. Sizes must hold at least one
  // entry, since front() is read without a test for an empty list.
  if (Sizes.size() > 1 || !Sizes.front()) {
    markError();
    return;
  }
  RedeclaredMembers Found;
  TypeList *Fields = buildPerVertexMembers(Members, Found);
  if (!Fields) {
    error(Location, "gl_PerVertex wrong declaration", "");
    return;
  }
  noteRedeclaredSizes(Found, "gl_in", Location);
  // The block and the array are declared with the same member list. The size is known here, so the
  // array never has to wait in sizePendingArrays.
  symbolTable.declarePerVertexBlock(Fields, {});
  symbolTable.declarePerVertexArray("gl_in", EvqInterfaceBlockIn, Sizes.front(), Fields, {});
}

void ParseContext::redeclarePerVertexArray(const ParsedType &Type, const TypeList &Members,
                                           StringRef InstanceName, uint32_t Location) {
  auto Complain = [&](const char *Reason) { error(Location, Reason, ""); };
  bool IsInput = InstanceName == "gl_in";
  // A wrong stage or a repeated declaration is reported without leaving the method; only an
  // unknown instance name or a bad member list ends it early.
  if (IsInput) {
    if (symbolTable.find("gl_in"))
      Complain("gl_PerVertex redefinition");
    if (!hasPerVertexArrays())
      Complain("gl_in[] can only be defined in GS/TCS/TES");
  } else if (InstanceName == "gl_out") {
    if (symbolTable.perVertexOutputBlock)
      Complain("gl_PerVertex redefinition");
    if (stage != GlslTessControl)
      Complain("gl_out[] can only be defined in TCS");
  } else {
    return Complain("gl_PerVertex wrong declaration");
  }

  RedeclaredMembers Found;
  TypeList *Fields = buildPerVertexMembers(Members, Found);
  if (!Fields)
    return Complain("gl_PerVertex wrong declaration");
  noteRedeclaredSizes(Found, InstanceName, Location);
  // The output block is kept in perVertexOutputBlock, where the test above finds it when gl_out[]
  // is declared again. The input case is recognized by looking up gl_in instead.
  if (IsInput)
    symbolTable.declarePerVertexBlock(Fields, {});
  else
    symbolTable.perVertexOutputBlock = symbolTable.makePerVertexBlockSymbol(Fields, {});
  uint32_t Size = getImplicitArraySize(Type.qualifier);
  VariableSymbol *Array = symbolTable.declarePerVertexArray(
      IsInput ? "gl_in" : "gl_out", IsInput ? EvqInterfaceBlockIn : EvqInterfaceBlockOut, Size,
      Fields, {});
  // A size of 0 means that the implicit size isn't known yet. The array is then put on the list of
  // those that still wait for one.
  if (Array && !Size)
    sizePendingArrays.push_back(Array);
}

//===----------------------------------------------------------------------===//
// Draw buffers
//===----------------------------------------------------------------------===//

static VariableSymbol *findBuiltIn(SymbolTable &Table, StringRef Name) {
  // Callers dereference the result at once, so the built-in must already be in the symbol table.
  SymbolBase *Symbol = Table.find(Name);
  VariableSymbol *var = Symbol ? Symbol->getAsVariable() : nullptr;
  assert(var && "can not find builtin varirable");
  return var;
}

void ParseContext::updateDrawBufferBuiltins() {
  // The limit goes into the constant and into both arrays, which keeps them in step: with a limit
  // of 4, gl_MaxDrawBuffers reads 4 and each array has 4 elements.
  uint32_t Count = compilerContext.getLimit(ShaderLimit::MAX_DRAW_BUFFERS);
  *findBuiltIn(symbolTable, "gl_MaxDrawBuffers")->getConstStorage() = ConstantUnion::getInt(Count);
  if (stage == GlslFragment)
    for (const char *Name : {"gl_LastFragData", "gl_FragData"})
      setDimensions(findBuiltIn(symbolTable, Name)->type, Count);
  drawBuffersUpdatePending = false;
}

void ParseContext::updateDualSourceBuiltins() {
  // Blending takes two colours only with a single buffer.
  compilerContext.shaderLimits[unsigned(ShaderLimit::MAX_DUAL_SOURCE_DRAW_BUFFERS_EXT)] = 1;
  *findBuiltIn(symbolTable, "gl_MaxDualSourceDrawBuffersEXT")->getConstStorage() =
      ConstantUnion::getInt(1);
  // The array is looked up for fragment shaders only, because findBuiltIn insists that the name
  // exists.
  if (stage == GlslFragment)
    setDimensions(findBuiltIn(symbolTable, "gl_SecondaryFragDataEXT")->type, 1);
  // Clearing the flag records that the update has been made.
  dualSourceUpdatePending = false;
}

} // namespace zcc
