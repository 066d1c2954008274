//===- StageLayouts.cpp - Layout qualifiers of a whole stage --------------===//
//
//   layout(triangles) in;    layout(local_size_x = 64) in;    layout(binding = 1) ...
//
// Values are collected while the shader is read. At its end defaults fill what is
// missing; what a shader had to say and didn't is an error of the program, which is
// reported when it is linked.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Request/CompilerContext.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Values that may be given more than once
//===----------------------------------------------------------------------===//

void ParseContext::mergeLayoutValue(uint32_t &Slot, uint32_t Value, uint32_t Location) {
  // Here 0 means that nothing was given yet. Repeating the same value is allowed; after a conflict
  // the later value stays.
  if (Slot && Slot != Value)
    error(Location, "layout qualifier does not match existing one", "");
  Slot = Value;
}

void ParseContext::mergeLayoutInt(int32_t &Slot, int32_t Value, uint32_t Location) {
  // The same rule for values where 0 could be written in the shader, so -1 marks the empty slot.
  if (Slot != -1 && Slot != Value)
    error(Location, "layout qualifier value had been setup multiple times with different value.",
          "");
  Slot = Value;
}

void ParseContext::addBlendSupport(uint32_t Equation, uint32_t Location) {
  // Equation 15 stands for all of them and sets the low 16 bits. A smaller one sets its own bit:
  // equation 3 adds 1 << 3 = 8.
  constexpr uint32_t AllEquations = 15;
  if (Equation > AllEquations)
    error(Location, "blending layout qualifier is not supported", "");
  else
    blendEquationMask |= Equation == AllEquations ? 0xFFFF : 1u << Equation;
}

bool ParseContext::checkSinglePushConstant(uint32_t Location) {
  // Tests the flag but doesn't set it. The result is true when a block has been seen before.
  if (pushConstantSeen)
    error(Location, "Only one push_constant block is allowed per stage.", "");
  return pushConstantSeen;
}

//===----------------------------------------------------------------------===//
// Qualifiers with a value
//===----------------------------------------------------------------------===//

void ParseContext::setLocalSize(unsigned Dimension, uint32_t Location, int32_t Value) {
  static constexpr const char *Names[] = {"local_size_x", "local_size_y", "local_size_z"};
  static constexpr const char *ZeroTexts[] = {
      "invalid local_size_x of 0", "invalid local_size_y of 0", "invalid local_size_z of 0"};
  static constexpr ShaderLimit Limits[] = {ShaderLimit::MAX_COMPUTE_WORK_GROUP_SIZE_X,
                                           ShaderLimit::MAX_COMPUTE_WORK_GROUP_SIZE_Y,
                                           ShaderLimit::MAX_COMPUTE_WORK_GROUP_SIZE_Z};
  // The cast also catches negative values, which become huge and exceed the limit.
  if (uint32_t(Value) > compilerContext.getLimit(Limits[Dimension]))
    error(Location, "fixed local group size is greater than the maximum size supported", "");
  if (Value == 0)
    error(Location, ZeroTexts[Dimension], "");
  // -1 means not declared. `local_size_x = 8` may be repeated in a later declaration, but 16 would
  // then be a conflict.
  int32_t &Declared = computeLayout.declaredLocalSize[Dimension];
  if (Declared != -1 && Declared != Value)
    error(Location, "local group size value should be same if declared more than once",
          Names[Dimension]);
  if (computeLayout.variableLocalSize)
    error(Location, "cannot declare fixed and variable work group sizes at the same time", "");
  // Stored even after an error. localSizeDeclared keeps finishComputeLayout from reporting a
  // missing size on top.
  computeLayout.localSize[Dimension] = Declared = Value;
  computeLayout.localSizeDeclared = true;
}

bool ParseContext::setStageLayoutId(ParsedType &Type, StringRef Name, uint32_t Location,
                                    int32_t Value) {
  // Just version 300 has to enable the extension for these stages here; other versions pass
  // without this test.
  auto NeedsInVersion300 = [&](GlslExtension E) {
    if (getVersion() == 300)
      checkExtension(Location, extensionBit(E), Name);
  };
  switch (stage) {
  case GlslCompute: {
    if (getVersion() < 310)
      error(Location, "compute shader is only supported in GLES 3.1 or above", "");
    unsigned Dimension = StringSwitch<unsigned>(Name)
                             .Case("local_size_x", 0)
                             .Case("local_size_y", 1)
                             .Case("local_size_z", 2)
                             .Default(3);
    // False means that the name isn't known in this stage. setLayoutQualifierId then reports it as
    // illegal.
    if (Dimension == 3)
      return false;
    setLocalSize(Dimension, Location, Value);
    Type.qualifier = EvqLayoutIn;
    return true;
  }
  case GlslTessControl:
    NeedsInVersion300(GL_EXT_tessellation_shader_ext);
    if (Name != "vertices")
      return false;
    // 0 means that no count was given yet. getImplicitArraySize later uses this number as the size
    // of the output arrays.
    if (tessLayout.outputVertices && tessLayout.outputVertices != uint32_t(Value))
      error(Location, "tessellation vertex count mismatch", "");
    tessLayout.outputVertices = Value;
    Type.qualifier = EvqLayoutOut;
    return true;
  case GlslGeometry:
    NeedsInVersion300(GL_EXT_geometry_shader_ext);
    if (Name == "invocations") {
      // Kept as pending, because it isn't known until `in` or `out` is read which side the list
      // belongs to. declareGeometryLayout moves it to its final place.
      mergeLayoutInt(geometryLayout.pendingInvocations, Value, Location);
      if (Value <= 0)
        error(Location, "number of invocations should be a non-zero value", "");
      const uint32_t Most = compilerContext.getLimit(ShaderLimit::MAX_GEOMETRY_SHADER_INVOCATIONS);
      // A limit of 0 turns this test off. Values of 0 or less already had their error above.
      if (Most && Value > 0 && uint32_t(Value) > Most)
        error(Location, "too many invocations", Name);
      return true;
    }
    if (Name != "max_vertices")
      return false;
    mergeLayoutInt(geometryLayout.pendingMaxVertices, Value, Location);
    if (uint32_t(Value) > compilerContext.getLimit(ShaderLimit::MAX_GEOMETRY_OUTPUT_VERTICES))
      error(Location, "max_vertices is greater than the maximum supported", "");
    return true;
  default:
    return false;
  }
}

void ParseContext::setLayoutQualifierId(ParsedType &Type, StringRef Name, uint32_t Location,
                                        int32_t Value) {
  // Starts from an empty type, so that after this call it holds this one qualifier and nothing
  // from an earlier use.
  Type = ParsedType();
  Type.line = Location;

  if (isVulkan()) {
    int32_t *Slot = StringSwitch<int32_t *>(Name)
                        .Case("set", &Type.set)
                        .Case("constant_id", &Type.constantId)
                        .Case("local_size_x_id", &computeLayout.localSizeId[0])
                        .Case("local_size_y_id", &computeLayout.localSizeId[1])
                        .Case("local_size_z_id", &computeLayout.localSizeId[2])
                        .Default(nullptr);
    // Outside fragment shaders Slot stays null, and the name runs through to the error at the end.
    if (Name == "input_attachment_index" && stage == GlslFragment)
      Slot = &Type.inputAttachmentIndex;
    if (Slot) {
      *Slot = Value;
      if (stage == GlslCompute && Name.startswith("local_size")) { // 1 until the driver chooses
        // A size given through a specialization constant counts as declared, so
        // finishComputeLayout doesn't ask for a fixed one.
        computeLayout.localSizeDeclared = true;
        Type.qualifier = EvqLayoutIn;
      }
      return;
    }
  }
  int32_t *Slot = StringSwitch<int32_t *>(Name)
                      .Case("location", &Type.location)
                      .Case("component", &Type.component)
                      .Case("binding", &Type.binding)
                      .Case("offset", &Type.offset)
                      .Default(nullptr);
  // These four are taken in any stage. Whether they suit the variable can't be judged before its
  // declaration is known.
  if (Slot) {
    *Slot = Value;
    return;
  }

  if (Name == "index") {
    if (stage == GlslFragment && getVersion() >= 300 && isEnabled(GL_EXT_blend_func_extended_ext)) {
      Type.index = Value;
      return;
    }
    error(Location,
          "index layout qualifier only supported in fragment shaders of ES3.0+ with "
          "GL_EXT_blend_func_extended extension",
          "");
  } else if (Name == "num_views" &&
             (stage == GlslVertex || stage == GlslGeometry || stage == GlslTessEvaluation)) {
    if (getVersion() < 300)
      markError();
    else
      checkExtension(Location, extensionBit(GL_OVR_multiview_ext), Name);
    // Kept in two places: in the type of this declaration and in the context for the whole stage.
    Type.numViews = numViews = Value;
    Type.qualifier = EvqLayoutIn;
    return;
  } else if (setStageLayoutId(Type, Name, Location, Value)) {
    return;
  }
  error(Location, "not a legal layout qualifier id", Name);
}

//===----------------------------------------------------------------------===//
// Geometry
//===----------------------------------------------------------------------===//

void ParseContext::declareGeometryLayout(const TypeList &Entries) {
  uint32_t Line = Entries.front().line;
  // The last entry carries the storage qualifier that tells input from output; the first one gives
  // the line for messages.
  GlslType &Storage = *Entries.back().type;
  GSInfo &Layout = geometryLayout;
  bool IsInput = Storage.qualifier == EvqInput;
  if (!IsInput && Storage.qualifier != EvqOutput)
    return;

  // What the list doesn't give stays as it is.
  uint32_t Primitive = Layout.pendingPrimitive;
  // `invocations` belongs to the input and `max_vertices` to the output. The reference lets the
  // reset below clear the right one.
  int32_t &PendingCount = IsInput ? Layout.pendingInvocations : Layout.pendingMaxVertices;
  // Input primitives form one unbroken range of the enumeration, so two comparisons do. The three
  // for output don't and are listed.
  bool IsInputPrimitive = Primitive >= uint32_t(Primitive::Points) &&
                          Primitive <= uint32_t(Primitive::TrianglesAdjacency);
  bool IsOutputPrimitive = Primitive == uint32_t(Primitive::Points) ||
                           Primitive == uint32_t(Primitive::LineStrip) ||
                           Primitive == uint32_t(Primitive::TriangleStrip);
  // Two mistakes share this message: a list that gives nothing for its side, and a primitive of
  // the wrong side. `layout(invocations = 2) in` passes without a primitive, `layout(line_strip)
  // in` doesn't, and a stream is enough for `out`.
  if ((!Primitive && PendingCount == -1 && (IsInput || Layout.pendingStream == -1)) ||
      (Primitive && !(IsInput ? IsInputPrimitive : IsOutputPrimitive)))
    error(Line,
          IsInput ? "Not a correct geometry shader input primitive type."
                  : "Not a correct geometry shader output primitive type.",
          "");
  else if (Primitive)
    mergeLayoutValue(IsInput ? Layout.inputPrimitive : Layout.outputPrimitive, Primitive, Line);
  if (PendingCount != -1)
    mergeLayoutInt(IsInput ? Layout.invocations : Layout.maxVertices, PendingCount, Line);
  // The pending values are used up. If they stayed, the next declaration would take them for its
  // own.
  Layout.pendingPrimitive = 0;
  PendingCount = -1;
  Storage.qualifier = IsInput ? EvqLayoutIn : EvqLayoutOut;
}

static uint32_t getVertexCount(uint32_t Primitive) {
  // Indexed by the number of the primitive: number 4 has 3 vertices and number 5 has 6. Entry 0 is
  // for no primitive yet, and numbers behind the table give 0 as well.
  static constexpr uint32_t Counts[] = {0, 1, 2, 4, 3, 6};
  return Primitive < std::size(Counts) ? Counts[Primitive] : 0;
}

uint32_t ParseContext::getImplicitArraySize(unsigned Qualifier) const {
  bool IsInput = Qualifier == EvqInput, IsOutput = Qualifier == EvqOutput;
  uint32_t PatchVertices = compilerContext.getLimit(ShaderLimit::MAX_PATCH_VERTICES);
  switch (stage) {
  case GlslTessControl:
    // For outputs this is 0 until `vertices` has been read, so the answer depends on when it is
    // asked. Inputs have the size of the largest patch, whatever the shader says.
    return IsOutput ? tessLayout.outputVertices : IsInput ? PatchVertices : 0;
  case GlslTessEvaluation:
    return IsInput ? PatchVertices : 0;
  case GlslGeometry:
    return IsInput ? getVertexCount(geometryLayout.inputPrimitive) : 0;
  default:
    return 0;
  }
}

void ParseContext::resolveIOArraySizes(unsigned Qualifier) {
  uint32_t Size = getImplicitArraySize(Qualifier);
  auto Matches = [&](const VariableSymbol *Variable) {
    // Interface blocks have a qualifier of their own, so arrays of blocks are matched along with
    // plain variables of the same direction.
    unsigned Q = Variable->type.qualifier;
    return Q == Qualifier ||
           Q == (Qualifier == EvqInput ? EvqInterfaceBlockIn : EvqInterfaceBlockOut);
  };
  // These arrays were declared with a size, which must now agree. Leaving the list means that an
  // array is tested once.
  erase_if(sizeCheckArrays, [&](VariableSymbol *Variable) {
    if (!Matches(Variable))
      return false;
    if (Variable->type.arraySize != Size)
      error(0, "Input/Output ArraySize dosn't match with layout declaration", "");
    return true;
  });
  erase_if(sizePendingArrays, [&](VariableSymbol *Variable) {
    if (!Matches(Variable))
      return false;
    auto Dimensions = getDimensions(Variable->type);
    // front() needs an element, so a type without dimensions gets one first.
    if (Dimensions.empty())
      Dimensions.push_back(Size);
    // The first dimension counts the vertices. Inner ones, as in `in float a[][2]`, keep their
    // sizes.
    Dimensions.front() = Size;
    // linkArrayReference has noted the highest index. With triangles Size is 3, and an earlier
    // `a[3]` has raised the implicit size to 4, which is too many.
    if (Variable->type.implicitArraySize > Size)
      error(0, "higher index value already used for the array", Variable->name);
    setDimensions(Variable->type, Dimensions);
    // Nodes made while the array was open have types of their own, so the new size has to be
    // written into each of them too.
    for (GlslType *Type = Variable->arrayInformationType; Type; Type = Type->nextReference)
      setDimensions(*Type, Dimensions);
    return true;
  });
}

//===----------------------------------------------------------------------===//
// Atomic counters
//===----------------------------------------------------------------------===//

bool ParseContext::isFreeCounterOffset(int32_t Binding, int32_t Offset) const {
  // The order matters: the cast turns a binding of -1 into a huge number, and the range test comes
  // before the array is read. A counter takes 4 bytes, so offsets are multiples of 4.
  return uint32_t(Binding) < std::size(atomicCounterBindings) && Offset >= 0 && Offset % 4 == 0 &&
         uint32_t(Offset) < compilerContext.getLimit(ShaderLimit::MAX_ATOMIC_COUNTER_BUFFER_SIZE) &&
         !is_contained(atomicCounterBindings[Binding].usedOffsets, Offset);
}

void ParseContext::placeAtomicCounter(int32_t Binding, int32_t Offset) {
  AtomicCounterBinding &Slot = atomicCounterBindings[Binding];
  // nextOffset holds the offset just used, not the one after it. The flag `placed` tells
  // assignAtomicCounterOffset to go 4 further.
  Slot.nextOffset = Offset;
  Slot.placed = true;
  Slot.usedOffsets.push_back(Offset);
}

void ParseContext::checkAtomicCounterBinding(const ParsedType &Type, uint32_t Location) {
  // A binding alone sets no new start, so it just has to be in range.
  if (Type.offset == -1 && uint32_t(Type.binding) < std::size(atomicCounterBindings))
    return;
  if (Type.offset == -1 || !isFreeCounterOffset(Type.binding, Type.offset)) {
    error(Location, "Invalid atomic counter binding", "");
    return;
  }
  atomicCounterBindings[Type.binding].nextOffset = Type.offset;
  // No counter is here yet, so the next one gets this very offset: after `layout(binding = 1,
  // offset = 8) uniform atomic_uint;` it is placed at 8 and the one after at 12.
  atomicCounterBindings[Type.binding].placed = false;
}

void ParseContext::assignAtomicCounterOffset(ParsedType &Type, uint32_t Location) {
  bool IsExplicit = Type.offset != -1;
  int32_t Offset = Type.offset;
  if (!IsExplicit && uint32_t(Type.binding) < std::size(atomicCounterBindings)) {
    const AtomicCounterBinding &Slot = atomicCounterBindings[Type.binding];
    // Three cases: a binding that was not used yet starts at 0, a start that was only set is taken
    // as it is, and after a placed counter at 8 comes 12.
    Offset = Slot.nextOffset == -1 ? 0 : Slot.nextOffset + (Slot.placed ? 4 : 0);
  }
  if (isFreeCounterOffset(Type.binding, Offset)) {
    placeAtomicCounter(Type.binding, Offset);
    Type.offset = Offset;
    return;
  }
  // Offset is still -1 when the binding itself was out of range, so the message then names the
  // binding as well.
  error(Location,
        IsExplicit || Offset == -1 ? "Invalid atomic counter binding/offset"
                                   : "Invalid atomic counter offset or offset conflict",
        "");
}

void ParseContext::assignAtomicCounterArrayOffsets(ParsedType &Type, uint32_t Count,
                                                   uint32_t Location) {
  // assignAtomicCounterOffset returns nothing, so a change of the error count shows that it failed
  // and Type.offset isn't usable.
  unsigned ErrorsBefore = errorCount;
  assignAtomicCounterOffset(Type, Location);
  if (errorCount != ErrorsBefore)
    return;
  int32_t First = Type.offset;
  // Element 0 has been placed above. An array of 3 at offset 8 takes 8, 12 and 16, and the next
  // counter gets 20. On a conflict the elements before it stay placed.
  for (uint32_t I = 1; I < Count; ++I) {
    int32_t Offset = First + 4 * int32_t(I);
    if (!isFreeCounterOffset(Type.binding, Offset)) {
      error(Location, "Invalid atomic counter binding/offset", "");
      return;
    }
    placeAtomicCounter(Type.binding, Offset);
  }
}

//===----------------------------------------------------------------------===//
// The end of the shader
//===----------------------------------------------------------------------===//

void ParseContext::finishGeometryLayout() {
  GSInfo &Layout = geometryLayout;
  if (Layout.invocations == -1)
    Layout.invocations = 1;
  Layout.stream = 0;
  // A missing value is noted for the link and then filled, so that the layout is complete from
  // here on. Filling it first would hide that it was missing.
  if (!Layout.inputPrimitive) {
    addDeferredError(DeferredError::NoGeometryInput);
    Layout.inputPrimitive = uint32_t(Primitive::TrianglesAdjacency);
  }
  if (!Layout.outputPrimitive) {
    addDeferredError(DeferredError::NoGeometryOutput);
    Layout.outputPrimitive = uint32_t(Primitive::TriangleStrip);
  }
  if (Layout.maxVertices == -1) {
    addDeferredError(DeferredError::NoMaxVertices);
    Layout.maxVertices = 3;
  }
}

void ParseContext::finishComputeLayout() {
  // The product is taken in 64 bits and saturates, so three large sizes can't wrap round to a
  // number below the limit.
  uint64_t Invocations = 1;
  for (uint32_t Size : computeLayout.localSize)
    Invocations = SaturatingMultiply(Invocations, uint64_t(Size));
  // The product is judged just when a size was declared, so a shader gets one of these two errors
  // and not both.
  if (!computeLayout.localSizeDeclared)
    addDeferredError(DeferredError::NoLocalSize);
  else if (Invocations > compilerContext.getLimit(ShaderLimit::MAX_COMPUTE_WORK_GROUP_INVOCATIONS))
    addDeferredError(DeferredError::LocalSizeTooLarge);
  if (computeLayout.sharedMemorySize >
      compilerContext.getLimit(ShaderLimit::MAX_COMPUTE_SHARED_MEMORY_SIZE))
    addDeferredError(DeferredError::SharedMemoryTooLarge);
}

void ParseContext::finishFragmentFlags() {
  // The flag can be raised here but not cleared, so a reason found earlier is kept.
  fragmentLayout.outputsReferencedTwice |= fragOutputRefCount >= 2;
}

bool ParseContext::checkClipCullLimits() const {
  auto GetCount = [](bool Used, uint32_t Redeclared, int32_t MaxIndex) {
    // An array that isn't used counts 0. A redeclared size goes before the highest index; without
    // one, index 7 means 8 distances, and -1 for no index means 0.
    return !Used ? 0 : Redeclared ? Redeclared : uint32_t(MaxIndex + 1);
  };
  auto Fit = [&](int32_t MaxClipIndex, int32_t MaxCullIndex) {
    const uint32_t Clip =
        GetCount(clipCull.clipDistanceUsed, clipCull.clipDistanceRedeclaredSize, MaxClipIndex);
    const uint32_t Cull =
        GetCount(clipCull.cullDistanceUsed, clipCull.cullDistanceRedeclaredSize, MaxCullIndex);
    // Both arrays can fit by themselves and still be too many together: with limits of 8, 8 and 8,
    // five clip and four cull distances fail on the sum of 9.
    return Clip <= compilerContext.getLimit(ShaderLimit::MAX_CLIP_DISTANCES) &&
           Cull <= compilerContext.getLimit(ShaderLimit::MAX_CULL_DISTANCES) &&
           Clip + Cull <= compilerContext.getLimit(ShaderLimit::MAX_COMBINED_CLIP_CULL_DISTANCES);
  };
  // What is read from the input block and the rest are separate interfaces, so each has to fit and
  // they aren't added up.
  return Fit(clipCull.clipDistanceMaxIndex, clipCull.cullDistanceMaxIndex) &&
         Fit(clipCull.clipDistanceMaxRead, clipCull.cullDistanceMaxRead);
}

} // namespace zcc
