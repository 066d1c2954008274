//===- DeclarationActions.cpp - Variables, blocks and functions -----------===//

#include "Frontend/GLSL/Parser/GlslActions.h"
#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"
#include "Symbols/BuiltInVariables.h"

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

/// A structure between two stages, which is taken apart.
bool GlslActions::isInterfaceStruct(const ParsedType &Type) const {
  // Without Es3 a structure is declared like the other variables, so declareVariable and
  // declareArray take their usual path for it.
  return Es3 && Type.basicType == BasicType::Structure && isInterface(Type.qualifier);
}

// Reports `invariant` on what is not an output of the stage. The declaration itself goes on, so
// the name is still declared afterwards.
void GlslActions::checkInvariant(const ParserValue &Declaration) {
  const ParsedType &Type = *Declaration.type;
  if (Type.invariant && Type.qualifier != EvqVaryingOut && Type.qualifier != EvqFragOut &&
      Type.qualifier != EvqOutput && Type.qualifier != EvqPatchOutput)
    Context.error(Declaration.line, "Invalid declaration of 'invariant'", "");
}

/// A type without a name.
void GlslActions::declareNothing(ParserValue &Declaration) {
  const ParsedType &Type = *Declaration.type;
  // Nothing is declared, so there is no code to put into the tree. The checks below still run,
  // since a binding or an open size can be wrong without a name.
  Declaration.intermNode = nullptr;
  if (Type.basicType == BasicType::AtomicCounter)
    Context.checkAtomicCounterBinding(Type, Type.line);
  if (Es3 && Type.isArray && Type.arraySize == 0)
    Context.error(Type.line, "Unnamed unsized array declaration is not allowed!", "");
}

// Sends each name of a list to the path for its type: arrays of an interface, atomic counters,
// interface structures and the rest. Type refers to the type that the whole list shares, so a
// change to it also holds for the names that follow.
void GlslActions::declareVariable(ParserValue &Declaration, const ParserValue &Name) {
  // Behind `invariant a,` come more names that are declared already.
  if (!Declaration.type)
    return declareInvariant(Name);
  ParsedType &Type = *Declaration.type;
  if (Es3 && Type.isArray && isInterface(Type.qualifier)) { // `in S[3] a` is `in S a[3]`
    // The array moves from the type to the name, because the array actions expect an element type
    // and a separate list of sizes. For `in S[3] a` Element is S and Dimensions is {3}.
    ParsedType Element = Type;
    Element.isArray = false;
    Element.arraySize = 0;
    Element.arrayDimensions = nullptr;
    // The list's own type must keep its array for the next name, as in `in S[3] a, b`. So the
    // array actions get a copy that points to Element.
    ParserValue Elements = Declaration;
    Elements.type = &Element;
    auto *Dimensions = GlslType::newArrayDimensions();
    *Dimensions = *Type.arrayDimensions;
    // A size of 0 is an open one. {0, 3} is declared there without its outer size, while {3, 0}
    // goes the same way and is reported, as its first entry is not the open one.
    return is_contained(*Dimensions, 0u) ? declareUnsizedArray(Elements, Name, Dimensions)
                                         : declareArray(Elements, Name, Dimensions);
  }
  if (Context.stage == GlslCompute)
    Context.rejectComputeInterface(Type.line, Type);
  // There is no initializer on this path to take the size from, unlike in declareInitialized.
  // After the message the declaration goes on.
  if (Es3 && Type.qualifier != EvqInput && Type.qualifier != EvqOutput && Type.isArray &&
      Type.arraySize == 0)
    Context.error(Type.line, "Invalid empty array declaration, must followed by an initializer",
                  "");
  if (Type.basicType == BasicType::AtomicCounter) {
    // The copy keeps the offset for this name, so it has to be made before the list's offset is
    // reset. With `layout(offset = 8)` on `a, b`, a is declared with 8 and b comes here with -1.
    ParsedType Counter = Type;
    Context.assignAtomicCounterOffset(Counter, Type.line);
    // An explicit offset is that of the first counter only.
    Type.offset = -1;
    if (Type.declaredPrecision == EvpqLow || Type.declaredPrecision == EvpqMedium)
      Context.error(Type.line, "Invalid precision on atomic uint type", "");
    return Context.declareNonArrayVariable(Counter, Name.string, Name.line);
  }
  if (isInterfaceStruct(Type))
    Context.declareStructVariable(Type, Name.line, Name.string, nullptr, false, false);
  else
    Context.declareNonArrayVariable(Type, Name.string, Name.line);
}

// Declares a name with its sizes in brackets. Dimensions must have at least one entry, the
// outermost first. Type is a copy, so what the calls change in it does not reach the next name of
// the list.
void GlslActions::declareArray(ParserValue &Declaration, const ParserValue &Name,
                               PoolUIntVector *Dimensions) {
  if (!Declaration.type)
    return declareInvariant(Name);
  ParsedType Type = *Declaration.type;
  if (Context.stage == GlslCompute)
    Context.rejectComputeInterface(Type.line, Type);

  // The stage's layout fixes the size of arrays that have an element for each vertex.
  bool IsTess = Context.stage == GlslTessControl || Context.stage == GlslTessEvaluation;
  bool SizeCheck = false;
  if ((Type.qualifier == EvqInput && (Context.stage == GlslGeometry || IsTess)) ||
      (Type.qualifier == EvqOutput && Context.stage == GlslTessControl)) {
    // A size of 0 means that none is known yet, and SizeCheck then hands the comparison on to the
    // declaration. If the layout gives 3, `[4]` is an error, while `[3]` passes. The outermost
    // dimension alone is compared, as that is the one that counts vertices.
    uint32_t Size = Context.getImplicitArraySize(Type.qualifier);
    SizeCheck = Size == 0;
    if (Size && Size != Dimensions->front())
      Context.error(Type.line, "input/output array size doesn't match with layout declaration", "");
  }
  bool IsPatch = Type.qualifier == EvqPatchInput || Type.qualifier == EvqPatchOutput;
  // These structures take the path that takes them apart and carry their dimensions along. In the
  // other cases a structure stays whole in declareArrayVariable.
  bool IsVertexArray = Type.qualifier == EvqInput &&
                       (Context.stage == GlslGeometry || Context.stage == GlslTessControl);
  if (Es3 && Type.basicType == BasicType::Structure && (IsVertexArray || IsPatch))
    Context.declareStructVariable(Type, Name.line, Name.string, Dimensions, false, SizeCheck);
  else
    Context.declareArrayVariable(Type, Name.string, Dimensions, Name.line, false, SizeCheck);
  // The next counter of the list takes the next free offset.
  if (Type.basicType == BasicType::AtomicCounter)
    Declaration.type->offset = -1;
}

// Declares an array whose outermost size is open. Inner is null for `a[]`, else the full list with
// 0 as its first entry: {0, 3} is accepted, {3, 0} and {0, 0} are not.
void GlslActions::declareUnsizedArray(ParserValue &Declaration, const ParserValue &Name,
                                      PoolUIntVector *Inner) {
  if (!Declaration.type)
    return declareInvariant(Name);
  ParsedType Type = *Declaration.type;
  if (Inner && (Inner->front() || std::count(Inner->begin(), Inner->end(), 0u) != 1)) {
    Context.error(Name.line, "only the outermost dimension of an array can be without a size", "");
    // The name has to exist in spite of the mistake, so that later uses find something.
    Context.declareSubstitute(Name.string);
    return;
  }
  if (Context.stage == GlslCompute)
    Context.rejectComputeInterface(Type.line, Type);
  // This is a range over the order of the stage constants. A stage put between these two would
  // count as one whose arrays have an element for each vertex.
  bool HasVertices = Context.stage >= GlslGeometry && Context.stage <= GlslTessEvaluation;
  if (Es3 && !HasVertices) {
    Context.error(Type.line, "input array without size supported for Tessellation shaders only",
                  "");
    Context.declareSubstitute(Name.string);
    return;
  }
  // These two report without ending the declaration. A constant is an error here, because this
  // path has no initializer.
  Context.checkDeclarationQualifier(Name.line, Type);
  Context.checkConstInitialized(Name.line, Name.string, Type);
  if (Context.rejectArrayOfArrays(Name.line, Type) || Context.rejectArrayQualifier(Name.line, Type))
    return;

  Type.isArray = true;
  Type.arraySize = 0;
  // Here the size stays 0 in the symbol. The steps below, which take it from the stage's layout,
  // are for Es3.
  if (!Es3) {
    VariableSymbol *Variable = nullptr;
    Context.tryDeclareArraySymbol(Name.line, Name.string, Type, Variable);
    return;
  }
  Type.arraySize = Context.getImplicitArraySize(Type.qualifier);
  // The layout may come after the array. These are the same pairs of stage and qualifier for which
  // declareDefaults calls resolveIOArraySizes once the layout is there, so both places must change
  // together.
  bool SizePending =
      !Type.arraySize && ((Type.qualifier == EvqInput && Context.stage == GlslGeometry) ||
                          (Type.qualifier == EvqOutput && Context.stage == GlslTessControl));
  auto *Dimensions = GlslType::newArrayDimensions();
  Dimensions->push_back(Type.arraySize);
  // The first entry of Inner is the open one that the implicit size replaces. Inner {0, 2} with a
  // size of 3 becomes {3, 2}.
  if (Inner)
    Dimensions->insert(Dimensions->end(), Inner->begin() + 1, Inner->end());
  if (Type.basicType == BasicType::Structure && Type.qualifier == EvqInput &&
      Context.stage != GlslTessEvaluation) {
    // The sizes travel in Dimensions here. Left in the type as well, the array would be given
    // twice.
    Type.isArray = false;
    return Context.declareStructVariable(Type, Name.line, Name.string, Dimensions, SizePending,
                                         false);
  }
  Type.arrayDimensions = concatArrayDimensions(Type.arrayDimensions, Dimensions);
  VariableSymbol *Variable =
      Context.declareArraySymbol(Name.line, Name.string, Type, SizePending, false);
  // The symbol is null if the declaration failed. The other inputs and outputs are noted so that
  // the context knows them as declared.
  if (Variable && (Type.qualifier == EvqInput || Type.qualifier == EvqOutput))
    Context.declaredSymbols.push_back(Variable);
}

void GlslActions::appendInitialization(ParserValue &Declaration, IntermNode *Node, uint32_t Line) {
  // A constant that the compiler knows needs no code.
  if (!Node)
    return;
  // The first piece of code is wrapped in an aggregate and later ones are appended, so the
  // initializers of `a = x, b = y` stay in the order of the text.
  Declaration.intermNode = Declaration.intermNode
                               ? Builder.appendToAggregate(Declaration.intermNode, Node, Line)
                               : Builder.wrapInAggregate(Node, Line);
}

// Declares `T a = value`, where an array can be part of the type. For brackets behind the name
// there is declareInitializedArray.
void GlslActions::declareInitialized(ParserValue &Declaration, const ParserValue &Name,
                                     const ParserValue &Initializer, uint32_t Line) {
  if (!Declaration.type)
    return declareInvariant(Name);
  ParsedType Type = *Declaration.type;
  // A result of true means that the qualifiers were refused. This holds for the other checks and
  // for executeInitializer too, which is why success is tested with `!`.
  if (Context.checkDeclarationQualifier(Name.line, Type)) {
    Context.declareSubstitute(Name.string);
    return;
  }
  TypedNode *Value = Initializer.getTyped();
  // `float[] a = float[](1.0, 2.0, 3.0)` gets its size of 3 here. It must be set before the
  // initializer is run, which gets the finished type.
  if (Value && Type.isArray && Type.arraySize == 0) {
    Type.arraySize = Value->getType().arraySize;
    Type.arrayDimensions = Value->getType().arrayDimensions;
  }
  // Stays null when the initializer needs no code, and appendInitialization then leaves the
  // declaration as it is.
  IntermNode *Code = nullptr;
  if (!Value) {
    // The initializer's mistake was reported. Uses of the name shall bring no second message.
    if (Type.qualifier == EvqConst)
      Type.qualifier = EvqTemporary;
    Context.declareVariable(Name.line, Name.string, Type);
  } else if (!Context.executeInitializer(Name.line, Name.string, Type, Value, Code)) {
    appendInitialization(Declaration, Code, Line);
  }
}

// Declares `a[] = value` with null for Dimensions, or `a[2][] = value` with 0 for each open size.
// The type is completed from the value first, then the symbol is declared, and last the
// initializer is run on it.
void GlslActions::declareInitializedArray(ParserValue &Declaration, const ParserValue &Name,
                                          PoolUIntVector *Dimensions,
                                          const ParserValue &Initializer, uint32_t Line) {
  if (!Declaration.type)
    return declareInvariant(Name);
  ParsedType Type = *Declaration.type;
  Context.checkDeclarationQualifier(Name.line, Type);
  TypedNode *Value = Initializer.getTyped();
  // The null test of Value must stand before the look at isSubstitute. A missing or substitute
  // value writes no message here, so the error is marked by hand below.
  if (Context.rejectArrayOfArrays(Name.line, Type) ||
      Context.rejectArrayQualifier(Name.line, Type) || !Value || Value->isSubstitute) {
    Context.markError();
    Context.declareSubstitute(Name.string);
    return;
  }
  Type.isArray = true;
  if (Dimensions)
    Type.arrayDimensions = concatArrayDimensions(Type.arrayDimensions, Dimensions);
  // What is open has the size of the value.
  const auto Given = getDimensions(Value->getType());
  // Without brackets to go by, the value's dimensions are taken whole. Otherwise just the zeros
  // are filled: {0, 2} with a value of {3, 2} becomes {3, 2}, and a written size is never
  // replaced. If the number of dimensions differs, nothing is filled in.
  if (!Dimensions)
    Type.arrayDimensions = Value->getType().arrayDimensions;
  else if (Given.size() == Type.arrayDimensions->size())
    for (size_t I = 0; I != Given.size(); ++I)
      if (!(*Type.arrayDimensions)[I])
        (*Type.arrayDimensions)[I] = Given[I];
  // arraySize repeats the outermost dimension and has to follow it. A value without a list of
  // dimensions still has its own arraySize.
  Type.arraySize =
      Type.arrayDimensions ? Type.arrayDimensions->front() : Value->getType().arraySize;

  // Both ways below leave null here if the declaration fails, and then the initializer is not run.
  VariableSymbol *Variable = nullptr;
  if (Es3)
    Variable = Context.declareArraySymbol(Name.line, Name.string, Type, false, false);
  else
    Context.tryDeclareArraySymbol(Name.line, Name.string, Type, Variable);
  IntermNode *Code = nullptr;
  // The symbol exists already and is handed over, unlike in declareInitialized, where the call
  // gets just the name and the type.
  if (Variable && !Context.executeInitializer(Name.line, Name.string, Type, Value, Code, Variable))
    appendInitialization(Declaration, Code, Line);
}

/// `invariant v_position;` of GLSL ES 1.00.
void GlslActions::declareInvariant(const ParserValue &Name) {
  // True means that the statement stands inside a function, which was reported.
  if (Context.requireGlobalScope(Name.line, Context.atGlobalScope(), "invariant declaration"))
    return;
  SymbolBase *Symbol = Context.symbolTable.find(Name.string);
  VariableSymbol *Variable = Symbol ? Symbol->getAsVariable() : nullptr;
  if (!Variable)
    return Context.error(Name.line, Symbol ? "variable expected" : "undeclared identifier",
                         Name.string);
  if (Variable->type.qualifier == EvqFace)
    Context.error(Name.line, "'gl_FrontFacing' cannot be invariant", "Error");
  // The flag is set on the symbol that is declared already. No new symbol is made, so this also
  // works for built-in variables that the lookup finds.
  Variable->type.invariant = true;
}

void GlslActions::redeclare(const ParserValue &Qualifier, const ParserValue &Name) {
  Context.declareInvariantOrPrecise(*Qualifier.type, Context.symbolTable.find(Name.string),
                                    Name.string);
}

// Gives 1 if there is no usable expression. A 0 would be taken for an open size and bring further
// messages.
int32_t GlslActions::arraySize(const ParserValue &Size, uint32_t Line) {
  int32_t Result = 1;
  if (Size.getTyped())
    Context.evaluateArraySize(Line, Size.getTyped(), Result);
  return Result;
}

// Starts the list of sizes with its outermost entry: `[4]` gives {4}. The list comes from the
// pool, so nobody deletes it.
PoolUIntVector *GlslActions::arrayDimensions(const ParserValue &Size, uint32_t Line) {
  PoolUIntVector *Dimensions = GlslType::newArrayDimensions();
  Dimensions->push_back(arraySize(Size, Line));
  return Dimensions;
}

// Both mistakes are reported and the declaration goes on. A list that is too long is cut to its
// outermost entry, so that later steps never meet more than MaxTypeDepth dimensions.
void GlslActions::checkDimensions(PoolUIntVector &Dimensions, uint32_t Line) {
  if (Preprocessor.version < 310)
    Context.error(Line, "", "", "multi-dimension array not supported");
  if (Dimensions.size() > MaxTypeDepth) {
    Context.error(Line, "", "", "types are nested too deeply");
    Dimensions.resize(1);
  }
}

//===----------------------------------------------------------------------===//
// Defaults
//===----------------------------------------------------------------------===//

void GlslActions::declarePrecision(const ParserValue &PrecisionValue,
                                   const ParserValue &TypeValue) {
  const ParsedType &Type = *TypeValue.type;
  uint32_t Precision = PrecisionValue.precision;
  bool IsSampler = BasicType::isSampler(Type.basicType);
  // Without Es3 samplers are the sole opaque types that count, so other ones reach the error at
  // the end.
  bool IsOpaque = IsSampler || (Es3 && BasicType::isOpaque(Type.basicType));
  // Vectors, matrices and arrays have no default of their own and fall through to the error.
  if (Type.size == 1 && !Type.isMatrix && !Type.isArray) {
    if (Type.basicType == BasicType::Float) {
      // The last entry belongs to the current scope, so a statement in an inner scope leaves the
      // outer entries alone.
      Context.floatPrecision.back() = Precision;
      return;
    }
    if (Type.basicType == BasicType::Int || (Es3 && Type.basicType == BasicType::UInt)) {
      // Without Es3, a precision below highp is not taken as written. The context decides which
      // one is used in its place.
      if (!Es3 && Precision != EvpqHigh)
        Precision = Context.getForcedPrecision(EvqTemporary, EvpqUndefined);
      Context.intPrecision.back() = Precision;
      Context.declaresIntPrecision = true;
      return;
    }
    // Up to version 300 the statement is accepted and changes nothing.
    if (IsOpaque && Context.getVersion() < 310)
      return;
    if (IsOpaque && !BasicType::isTexture(Type.basicType) &&
        !BasicType::isSeparateSampler(Type.basicType)) {
      auto Default = Context.opaquePrecisions.find(Type.basicType);
      if (Default != Context.opaquePrecisions.end()) {
        // There is one default for each opaque type, not one for each scope. The old value is
        // therefore kept together with the depth of the scopes, and this must happen before it is
        // overwritten.
        Context.replacedPrecisions.push_back(
            {Context.intPrecision.size(), Type.basicType, Default->second});
        Default->second = Precision;
      }
      return;
    }
  }
  Context.error(Type.line, " invalid type", "Default Precision Qualifier",
                Es3 ? "Type for default precision qualifier can only be float, int, image, atomic "
                      "counter, or a sampler"
                    : "Type for default precision qualifier can only be float, int, or a sampler");
}

// Handles qualifiers without a declaration, such as `layout(triangles) in;` or `layout(std140)
// uniform;`. Entries must not be empty, as the last one is looked at separately.
void GlslActions::declareDefaults(const ParserValue &Qualifiers) {
  const TypeList &Entries = *Qualifiers.typeList;
  bool HasOnlyLayouts =
      std::all_of(Entries.begin(), std::prev(Entries.end()), [](const TypeListEntry &Entry) {
        return Entry.type->getQualifierCategory() == LayoutCategory;
      });
  // The storage qualifier has to be last, with one or more layouts and nothing else before it.
  if (Entries.size() > 1 && HasOnlyLayouts &&
      Entries.back().type->getQualifierCategory() == StorageCategory) {
    unsigned Storage = Entries.back().type->qualifier;
    // The layout must be known before the arrays that wait for it are resolved. After
    // `layout(triangles) in;` an earlier `in vec4 a[]` can get its size of 3.
    if (Context.stage == GlslGeometry)
      Context.declareGeometryLayout(Entries);
    if ((Context.stage == GlslGeometry && Storage == EvqInput) ||
        (Context.stage == GlslTessControl && Storage == EvqOutput))
      Context.resolveIOArraySizes(Storage);
  }

  ParsedType Type = Context.mergeDeclarationQualifiers(Entries);
  bool IsBuffer = Type.qualifier == EvqBuffer;
  // Uniform and buffer blocks have separate defaults. A refused std430 leaves the uniform default
  // unchanged.
  if (Type.blockPacking != BlockLayout::None) {
    if (Type.qualifier == EvqUniform && Type.blockPacking == BlockLayout::Std430)
      Context.error(Type.line, "", "", "UBO block layout can not be std430");
    else
      (IsBuffer ? Context.defaultBufferLayout : Context.defaultUniformLayout) = Type.blockPacking;
  }
  if (Type.matrixLayout != MatrixLayout::None)
    (IsBuffer ? Context.defaultBufferMatrixLayout : Context.defaultUniformMatrixLayout) =
        Type.matrixLayout;
  // -1 means that no binding was written. A binding belongs to a single block, so it cannot serve
  // as a default.
  if (Type.binding != -1 && Type.qualifier == EvqUniform)
    Context.error(Type.line, "", "", "can not specify binding id for a UBO without struct body");
  if (Type.binding != -1 && IsBuffer)
    Context.error(Type.line, "", "", "can not specify binding id for a SSBO without struct body");
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

void GlslActions::nameBlock(ParserValue &Block, const ParserValue &Name, const ParserValue &Members,
                            bool IsTypeName) {
  const ParsedType &Qualifier = *Block.type;
  bool IsInOut = Qualifier.qualifier == EvqVaryingIn || Qualifier.qualifier == EvqVaryingOut ||
                 Qualifier.qualifier == EvqInput || Qualifier.qualifier == EvqOutput;
  // A name that already stands for a type is accepted for an input or output block and is a
  // redefinition for the others. Even then the members are stored below, so the block can still be
  // declared.
  if (IsTypeName) {
    if (!IsInOut) {
      Context.error(Name.line, "", "", "Interface block redefinition.");
      Context.declareSubstitute(Name.string);
    }
  } else {
    Context.rejectReservedName(Name.line, Name.string, IsInOut);
    if (IsInOut && Context.getVersion() < 320)
      Context.checkExtension(Qualifier.line, extensionBit(GL_EXT_shader_io_blocks_ext),
                             Name.string);
  }
  checkMembers(*Members.typeList);
  // Whether an instance name follows is not known yet. The name and members wait in Block until
  // declareBlock, declareBlockInstance or declareBlockArray picks them up.
  Block.string = Name.string;
  Block.typeList = Members.typeList;
}

// For `uniform B { float a; };`, whose member is used as plain `a`.
void GlslActions::declareBlock(const ParserValue &Block) {
  Context.declareBlock(*Block.type, Block.string, *Block.typeList);
}

// For `uniform B { float a; } b;`, whose member is used as `b.a`.
void GlslActions::declareBlockInstance(const ParserValue &Block, const ParserValue &Name) {
  Context.declareBlockWithInstance(*Block.type, Block.string, *Block.typeList, Name.string,
                                   Name.line);
}

// For `uniform B { float a; } b[2];`, with the sizes in Dimensions.
void GlslActions::declareBlockArray(const ParserValue &Block, const ParserValue &Name,
                                    PoolUIntVector *Dimensions) {
  Context.declareBlockArray(*Block.type, Block.string, *Block.typeList, Name.string, Name.line,
                            Dimensions);
}

//===----------------------------------------------------------------------===//
// Functions
//===----------------------------------------------------------------------===//

void GlslActions::beginPrototype(ParserValue &Prototype, const ParserValue &Name) {
  // The function travels in Prototype from here on. addParameter fills it, declareFunction enters
  // it into the table, and then finishPrototype ends a mere declaration, or beginFunction and
  // finishFunction enclose a body.
  Prototype.function = Context.beginFunctionPrototype(*Prototype.type, Name.string, Name.line);
}

// Keeps highp. For another precision, or none, the context chooses, with highp as the one it is
// asked about.
void GlslActions::settleParameterPrecision(ParsedType &Type) {
  if (Type.precision != EvpqHigh)
    Type.precision = Context.getForcedPrecision(Type.qualifier, EvpqHigh);
}

void GlslActions::nameParameter(ParserValue &Parameter, const ParserValue &Name,
                                PoolUIntVector *Dimensions) {
  ParsedType &Type = *Parameter.type;
  if (!Dimensions && Type.basicType == BasicType::Void)
    Context.error(Name.line, "illegal use of type 'void'", Name.string);
  if (Dimensions)
    Context.rejectArrayOfArrays(Name.line, Type);
  Context.rejectReservedName(Name.line, Name.string);
  // The array has to be part of Type before the GlslType below is made from it, as Dimensions is
  // not stored anywhere else.
  if (Dimensions)
    Context.declareArrayVariable(Type, Name.string, Dimensions, Name.line, false, false,
                                 /*SpecOnly=*/true);
  Parameter.string = Name.string;
  Parameter.line = Name.line;
  Parameter.glslType = new GlslType(Type);
}

void GlslActions::qualifyParameter(ParserValue &Parameter, const ParsedType &Qualifier) {
  GlslType &Type = *Parameter.glslType;
  // Without a written precision the parameter keeps the one it had. The context is still asked
  // with the old storage qualifier, since the new one is set further down.
  if (Qualifier.qualifierMask >> PrecisionCategory & 1) {
    Type.precision = Qualifier.precision == EvpqHigh
                         ? EvpqHigh
                         : Context.getForcedPrecision(Type.qualifier, EvpqHigh);
    Type.declaredPrecision = Qualifier.declaredPrecision;
  }
  Type.precise = Qualifier.precise;
  Type.memoryFlags = Qualifier.memoryFlags;
  if (Type.memoryFlags && !Type.isImage())
    Context.error(Qualifier.line, "only images can have memory qualifiers as parameters",
                  Parameter.string);
  Type.qualifier = Qualifier.qualifier;
  Context.rejectSamplerOutParameter(Qualifier.line, Qualifier.qualifier, Type);
}

// For a storage and a parameter qualifier given singly, in place of a merged list of qualifiers.
void GlslActions::qualifyParameter(ParserValue &Parameter, unsigned StorageQualifier,
                                   unsigned ParameterQualifier) {
  if (StorageQualifier == EvqTemporary)
    Context.rejectSamplerOutParameter(Parameter.line, ParameterQualifier, *Parameter.glslType);
  Context.checkParameterQualifier(Parameter.line, StorageQualifier, ParameterQualifier,
                                  *Parameter.glslType);
}

void GlslActions::addParameter(ParserValue &Prototype, const ParserValue &Parameter, bool IsFirst) {
  // `(void)` means that there are none, so it stands alone.
  bool IsVoid = Parameter.glslType->basicType == BasicType::Void;
  // The list is empty at a later parameter just when the first was void. So `(void, int)` fails by
  // the second test and `(int, void)` by the first, while `(void)` passes and adds nothing.
  if (!IsFirst && (IsVoid || Prototype.function->parameters.empty()))
    Context.error(Parameter.line, "cannot be an argument type except for '(void)'", "void");
  if (!IsVoid)
    Prototype.function->addParameter({Parameter.string, Parameter.glslType});
}

void GlslActions::declareFunction(const ParserValue &Prototype) {
  // The check comes before the insertion, so that the new function is compared with the earlier
  // ones and not with itself.
  Context.checkOverloadConsistency(Prototype.function, Prototype.line);
  Context.symbolTable.insert(Prototype.function);
}

void GlslActions::finishPrototype(const ParserValue &Prototype, uint32_t Line) {
  Context.outsideFunction = true;
  // Es3 allows a repeated prototype. GLSL ES 1.00 does not, so the rest is for that version.
  if (Es3)
    return;
  // The flag belongs on the symbol in the table, which may be another object than
  // Prototype.function if the same signature was declared before.
  SymbolBase *Symbol = Context.symbolTable.find(Prototype.function->getMangledName());
  FunctionSymbol *Function = Symbol ? Symbol->getAsFunction() : nullptr;
  if (!Function)
    return;
  if (Function->prototypeDeclared)
    Context.error(Line, "duplicated function declarations.", Function->name);
  Function->prototypeDeclared = true;
}

void GlslActions::beginFunction(ParserValue &Prototype) {
  AggregateNode *Parameters = nullptr;
  Context.beginFunctionDefinition(Prototype.function, Parameters, Prototype.line);
  // Kept for finishFunction, which joins the parameters with the body once that is parsed.
  Prototype.intermNode = Parameters;
}

IntermNode *GlslActions::finishFunction(const ParserValue &Prototype, const ParserValue &Body) {
  AggregateNode *Parameters =
      Prototype.intermNode ? Prototype.intermNode->getAsAggregate() : nullptr;
  return Context.finishFunctionDefinition(Prototype.function, Parameters, Body.intermNode,
                                          Prototype.line);
}

// The root is set anew with each declaration, because appending can give another node than the one
// passed in. So the context has the tree of what was parsed so far.
IntermNode *GlslActions::appendDeclaration(const ParserValue &Declarations,
                                           const ParserValue &New) {
  return Context.parseTreeRoot =
             Builder.appendToAggregate(Declarations.intermNode, New.intermNode, 0);
}
