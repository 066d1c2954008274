//===- References.cpp - Names in expressions ------------------------------===//
//
// A name becomes a constant or a symbol node. The built-in variables of each vertex
// are declared when a shader first names one of them, since their shape depends on
// what the shader has said about its stage until then.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Request/CompilerContext.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

/// Qualifiers of the constants for rates of shading.
constexpr unsigned FirstShadingRateFlag = 195, LastShadingRateFlag = 198;

// Describes the built-in block of each vertex as the shader has shaped it so far. A redeclared
// size of 0 means that there was no redeclaration. Point size is a plain member in vertex shaders
// only; for the arrays it depends on an extension, that of geometry for geometry shaders and that
// of tessellation for all other stages.
SymbolTable::PerVertexMembers ParseContext::getPerVertexMembers() const {
  SymbolTable::PerVertexMembers Members;
  Members.pointSize = stage == GlslVertex;
  Members.clip = Members.cull = isEnabled(GL_EXT_clip_cull_distance_ext);
  Members.clipSize = clipCull.clipDistanceRedeclaredSize;
  Members.cullSize = clipCull.cullDistanceRedeclaredSize;
  Members.pointSizeInArrays = isEnabled(stage == GlslGeometry ? GL_EXT_geometry_point_size_ext
                                                              : GL_EXT_tessellation_point_size_ext);
  return Members;
}

// Called when a lookup of a per-vertex name has found nothing. A missing extension is reported,
// but the interface is declared all the same, so the compile can go on.
void ParseContext::declarePerVertexOnDemand(StringRef Name, uint32_t Location) {
  bool HasDistances = isEnabled(GL_EXT_clip_cull_distance_ext);
  if (!HasDistances && Name == "gl_ClipDistance")
    error(Location, "gl_ClipDistance was used but extension is not enable!", Name);
  if (!HasDistances && Name == "gl_CullDistance")
    error(Location, "gl_CullDistance was used but extension is not enable!", Name);

  // The array sizes are taken as they are known at this moment, so whatever the shader says about
  // its stage has to be handled before the first such name.
  symbolTable.declarePerVertexInterface(stage, getImplicitArraySize(EvqInput),
                                        getImplicitArraySize(EvqOutput), getPerVertexMembers());
  // Stays set once the interface has been declared with neither distance array redeclared.
  clipCull.declaredWithoutSizes |=
      !clipCull.clipDistanceRedeclaredSize && !clipCull.cullDistanceRedeclaredSize;
  clipCull.clipDistanceUsed |= Name == "gl_ClipDistance";
  clipCull.cullDistanceUsed |= Name == "gl_CullDistance";
  clipCull.clipDeclared = clipCull.cullDeclared = HasDistances;
}

// Collects references that a global initialiser may not make instead of reporting them at once:
// whether one is harmless can turn out later, when allowMeasuredReference takes it back.
// reportGlobalReferences reports those that are left. Inside functions, or with the extension,
// nothing is collected.
void ParseContext::checkGlobalInitializer(const SymbolNode *Reference, unsigned Qualifier) {
  if (currentFunction || isEnabled(GL_EXT_shader_non_constant_global_initializers_ext))
    return;
  bool IsConstant = Qualifier == EvqConst || isInternalConstant(Qualifier) ||
                    (Qualifier >= FirstShadingRateFlag && Qualifier <= LastShadingRateFlag);
  // For Vulkan, members of uniform blocks and plain globals are let through as well.
  if (IsConstant || (isVulkan() && (Qualifier == EvqUniformMember || Qualifier == EvqGlobal)))
    return;
  if (!options.allowUniformInGlobalInit || Qualifier != EvqUniform)
    globalReferences.push_back(Reference);
}

/// `weights[1].length()` is constant, whatever the weights are.
void ParseContext::allowMeasuredReference(const TypedNode *Array) {
  // Walks down the left operands to the array itself: from `weights[1]` to the symbol `weights`,
  // which is the node that was collected. If the walk ends at something else, nothing is removed.
  while (const BinaryNode *Element = const_cast<TypedNode *>(Array)->getAsBinaryNode())
    Array = Element->getLeft();
  erase_value(globalReferences, Array);
}

void ParseContext::reportGlobalReferences() {
  for (const SymbolNode *Reference : globalReferences)
    error(Reference->getLine(),
          options.allowUniformInGlobalInit
              ? "Only consts and uniforms can be used in a global initializer"
              : "Only consts can be used in a global initializer",
          Reference->getSymbol());
  // Without this the next call would report the same references again.
  globalReferences.clear();
}

/// Counts and marks that the end of the compile and the code generator ask for.
void ParseContext::noteReference(VariableSymbol *Variable, uint32_t Location) {
  // Such outputs are handled here entirely. The return keeps an EvqFragOut from being counted a
  // second time in the switch.
  if (Variable->isInout && stage == GlslFragment && getVersion() < 300) {
    fragmentOutputs.insert(Variable);
    if (Variable->type.qualifier == EvqFragOut)
      ++fragOutputRefCount;
    return;
  }
  switch (Variable->type.qualifier) {
  case EvqUniform:
    // The others are there since their declaration.
    if (Variable->name == "gl_DepthRange" && !is_contained(declaredSymbols, Variable))
      declaredSymbols.push_back(Variable);
    break;
  case EvqFace:
    // The three reference counts must grow by one for each reference. keepReached later subtracts
    // the symbol nodes found in functions that `main` doesn't reach, and a count of 0 then means
    // that the shader doesn't use the variable.
    ++frontFacingRefCount;
    break;
  case EvqFragCoord:
    ++fragCoordRefCount;
    break;
  case EvqClipDistanceOut:
    clipCull.clipDistanceUsed = perVertexUsed = true;
    break;
  case EvqCullDistanceOut:
    clipCull.cullDistanceUsed = perVertexUsed = true;
    break;
  case EvqPosition:
  case EvqPointSize:
  case EvqInterfaceBlockIn:
  case EvqInterfaceBlockOut:
    perVertexUsed = true;
    break;
  case EvqFragColor:
  case EvqSecondaryFragColor:
  case EvqFragOut:
    ++fragOutputRefCount;
    break;
  case EvqLastFragStencil:
    // The first reference sets the pointer and later ones leave it alone; keepReached clears it if
    // only dropped functions named the variable.
    if (!lastFragStencil)
      lastFragStencil = Variable;
    break;
  case EvqLastFragDepth:
    if (!lastFragDepth)
      lastFragDepth = Variable;
    break;
  case EvqSamplePosition:
    if (fragmentLayout.framebufferFetchRate)
      error(Location,
            "gl_SamplePosition cannot be used with GL_TESSALY_shader_framebuffer_fetch_rate "
            "extension",
            "gl_SamplePosition");
    break;
  case EvqSampleID:
    if (fragmentLayout.framebufferFetchRate)
      error(Location,
            "gl_SampleID cannot be used with GL_TESSALY_shader_framebuffer_fetch_rate extension",
            "gl_SampleID");
    break;
  }
}

// Puts a highp float under the unknown name into the current scope, so that later uses find a
// symbol and bring no further errors. A variable that this very scope already has is marked
// instead of being replaced; one from an outer scope isn't touched.
VariableSymbol *ParseContext::declareSubstitute(StringRef Name) {
  bool SameScope = false;
  SymbolBase *Found = symbolTable.find(Name, nullptr, &SameScope);
  VariableSymbol *Variable = Found && SameScope ? Found->getAsVariable() : nullptr;
  if (!Variable) {
    Variable = new VariableSymbol(
        toStringRef(*NewPoolTString(Name)),
        GlslType(BasicType::Float, EvqTemporary, 1, false, 1, false, false, EvpqHigh));
    symbolTable.insert(Variable);
  }
  Variable->isSubstitute = true;
  return Variable;
}

// Turns a name into a constant node, if its value is known, or else into a symbol node. An unknown
// name still gives a node, for its substitute; null comes back only if the name stands for
// something that is no variable, such as a function or a type.
TypedNode *ParseContext::handleVariableReference(SymbolBase *Symbol, StringRef Name,
                                                 uint32_t Location) {
  if (!Symbol && getVersion() >= 300 && isPerVertexName(stage, Name)) {
    declarePerVertexOnDemand(Name, Location);
    // Looks again, because the declaration has just added the names. If this one is still missing,
    // it is reported as undeclared.
    Symbol = symbolTable.find(Name);
  }
  if (!Symbol) {
    error(Location, "undeclared identifier", Name);
    Symbol = declareSubstitute(Name);
  }

  VariableSymbol *Variable = Symbol->getAsVariable();
  // Leaves before extensions, counts and initialisers are looked at, as the error has been
  // reported already.
  if (Variable && Variable->isSubstitute) {
    SymbolNode *Node = treeBuilder.makeSymbolNode(Variable->uniqueId, Name, Variable->type,
                                                  StorageNone, Location, false);
    Node->isSubstitute = true;
    return Node;
  }
  if (!Variable || Variable->functionNameMarker || Variable->isTypeName) {
    error(Location, "variable expected", Name);
    return nullptr;
  }
  checkExtension(Location, Variable->extensionMask, Name);
  if (Name == "gl_BoundingBox" && getVersion() < 320)
    error(Location, "gl_BoundingBox is only allowed in ES3.2+", "");
  noteReference(Variable, Location);

  if (Variable->type.qualifier == EvqConst)
    return treeBuilder.makeConstantNode(Variable->getConstStorage(), Variable->type, Location);
  // Null means that the variable has no value to put in its place, and the name goes on as an
  // ordinary symbol.
  if (TypedNode *Constant = foldBuiltInConstant(Variable, Location))
    return Constant;
  SymbolNode *Reference = treeBuilder.makeSymbolNode(
      Variable->uniqueId, Name, Variable->type, Variable->storageKind, Location, Variable->isInout);
  // Names that became constants have returned by now, so only symbols are tested. A work group
  // size with a specialisation id does arrive here and passes as an internal constant.
  checkGlobalInitializer(Reference, Variable->type.qualifier);
  if (stage == GlslFragment && Variable->type.isUnsizedArray()) {
    // All shaders share the variable, so that a redeclaration can't give it its size.
    const bool IsClip = Name == "gl_ClipDistance";
    if (uint32_t Size = IsClip                      ? clipCull.clipDistanceRedeclaredSize
                        : Name == "gl_CullDistance" ? clipCull.cullDistanceRedeclaredSize
                                                    : 0) {
      // The size goes to a type that belongs to this node alone, which leaves the shared variable
      // unsized for other shaders.
      Reference->makeOwnType().arraySize = Size;
      (IsClip ? clipCull.clipDistanceUsed : clipCull.cullDistanceUsed) = true;
    }
  }
  if (Variable->isInout && Variable->type.isArray())
    wholeInouts.insert(Reference);
  return Reference;
}

//===----------------------------------------------------------------------===//
// Built-in constants
//===----------------------------------------------------------------------===//

/// The values of the built-in limit that has a qualifier: one, or one for each dimension.
static SmallVector<int32_t, 3> getLimitValues(const CompilerContext &Context, unsigned Code) {
  SmallVector<int32_t, 3> Values;
// Each entry of the included list expands to one test. Several entries with the same qualifier add
// their values in the order of the list, which is how a limit with three dimensions becomes three
// values. Entries with an empty GLSL name are passed over.
#define SHADER_LIMIT(Name, QueryId, Default, GLSLName, Qualifier, ...)                             \
  if (Qualifier == Code && *GLSLName)                                                              \
    Values.push_back(Context.getLimit(ShaderLimit::Name));
#include "zcc/ShaderLimits.def"
#undef SHADER_LIMIT
  return Values;
}

static ConstantUnionNode *makeVector(TreeBuilder &Builder, ArrayRef<ConstantUnion> Cells,
                                     uint32_t Location) {
  // Cells must not be empty, since the first one gives the type. The callers collect them in local
  // vectors, hence the copy into cells that outlive the call.
  ConstantUnion *Copy = newConstantCells(Cells.size());
  llvm::copy(Cells, Copy);
  return Builder.makeConstantNode(Copy, GlslType(Cells[0].type, EvqConst, Cells.size()), Location);
}

ConstantUnionNode *ParseContext::makeWorkGroupSize(uint32_t Location) {
  SmallVector<ConstantUnion, 3> Cells;
  for (unsigned I = 0; I != 3; ++I)
    Cells.push_back(specialize(computeLayout.localSizeId[I],
                               ConstantUnion::getUInt(computeLayout.localSize[I])));
  return makeVector(treeBuilder, Cells, Location);
}

// Gives the value of a built-in that is known at compile time, or null if the name has to stay a
// symbol.
TypedNode *ParseContext::foldBuiltInConstant(const VariableSymbol *Variable, uint32_t Location) {
  unsigned Code = Variable->type.qualifier;
  if (Code >= EvqFirstYuvStandard && Code <= EvqLastYuvStandard) {
    GlslType Type = Variable->type;
    Type.qualifier = EvqConst;
    ConstantUnion *Number = newConstantCells(1);
    *Number = ConstantUnion::getFloat(Code); // by which conversions know the standard
    return treeBuilder.makeConstantNode(Number, Type, Location);
  }
  bool IsFlag = Code >= FirstShadingRateFlag && Code <= LastShadingRateFlag;
  // Before version 300 nothing below is folded, and a variable with a constant id keeps its
  // symbol.
  if (getVersion() < 300 || Variable->type.constantId != -1 ||
      (!isInternalConstant(Code) && !IsFlag))
    return nullptr;

  SmallVector<ConstantUnion, 3> Cells;
  if (Code == EvqWorkGroupSize) {
    // One dimension with a specialisation id is enough to keep the whole vector a symbol, even if
    // the other two are plain numbers.
    if (any_of(computeLayout.localSizeId, [](int32_t Id) { return Id != -1; }))
      return nullptr;
    // Reports but goes on, so the expression still gets a constant of the right type.
    if (!isVulkan() && !computeLayout.localSizeDeclared)
      error(Location, "gl_WorkGroupSize was used before layout declaration!", "");
    return makeWorkGroupSize(Location);
  }
  if (IsFlag) {
    // The distance from the first flag is the number of the bit: 195 gives 1 << 0 = 1, and 198
    // gives 1 << 3 = 8.
    Cells.push_back(ConstantUnion::getInt(1 << (Code - FirstShadingRateFlag)));
  } else {
    for (int32_t Value : getLimitValues(compilerContext, Code))
      Cells.push_back(ConstantUnion::getInt(Value));
  }
  // No matching limit leaves the list empty, which makeVector couldn't handle.
  return Cells.empty() ? nullptr : makeVector(treeBuilder, Cells, Location);
}

//===----------------------------------------------------------------------===//
// Elements of fragment outputs that are read
//===----------------------------------------------------------------------===//

void ParseContext::recordInoutArrayIndex(BinaryNode *Node) {
  // handleVariableReference enters each inout array as used whole, since it can't know yet whether
  // an index follows. When one does, the index node is recorded here and the entry is withdrawn,
  // so that only arrays named without an index remain.
  SymbolNode *Array = Node->getLeft()->getAsSymbolNode();
  if (Array && Array->isInout) {
    inoutIndices.push_back(Node);
    wholeInouts.remove(Array);
  }
}

void ParseContext::getUsedElements(const VariableSymbol *Variable, uint32_t &Mask,
                                   uint32_t &Count) const {
  // Mask has 32 bits, so elements behind the first 32 aren't tracked. With 4 elements All is 0xF;
  // maskTrailingOnes also copes with 32, where a plain shift would be undefined.
  uint32_t Size = std::min(Variable->type.arraySize, 32u);
  uint32_t All = maskTrailingOnes<uint32_t>(Size);
  bool IsUsedWhole =
      any_of(wholeInouts, [&](SymbolNode *Node) { return Node->getSymbol() == Variable->name; });
  Mask = IsUsedWhole ? All : 0;
  for (BinaryNode *Node : inoutIndices) {
    SymbolNode *Array = Node->getLeft()->getAsSymbolNode();
    // One that is only written counts, too: the shader may do that for some pixels, or for some
    // components.
    if (Array->getSymbol() != Variable->name)
      continue;
    ConstantUnionNode *Index = Node->getRight()->getAsConstantUnion();
    // An index known only at run time can reach any element. All bits are set then, and further
    // nodes couldn't add to them.
    if (!Index) {
      Mask = All;
      break;
    }
    // Keeps the shift within the mask and drops indices outside the array. With 4 elements, the
    // indices 1, 3 and 3 again give the mask 0b1010 and a count of 2.
    if (Index->getCells()->value < Size)
      Mask |= 1u << Index->getCells()->value;
  }
  Count = countPopulation(Mask);
}

} // namespace zcc
