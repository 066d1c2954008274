//===- Declarations.cpp - Declarations of variables -----------------------===//
//
// The grammar hands over each declarator with its type. After the checks a variable
// enters the innermost scope; those that the code generator has to know before it meets
// them in an expression also enter declaredSymbols.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Request/CompilerContext.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NameTables.h"
#include "Symbols/NamedConstants.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

static bool isVaryingIn(unsigned Qualifier) {
  return Qualifier == EvqVaryingIn || Qualifier == EvqPatchInput;
}

/// Whether the basic type or that of a member is such a one.
static bool holdsType(const GlslType &Type, bool (*IsSuch)(unsigned)) {
  return IsSuch(Type.basicType) ||
         (Type.isStruct() && Type.structure &&
          any_of(*Type.structure, [&](auto &Member) { return holdsType(*Member.type, IsSuch); }));
}

//===----------------------------------------------------------------------===//
// Checks of names and types
//===----------------------------------------------------------------------===//

bool ParseContext::rejectReservedName(uint32_t Location, StringRef Name, bool PerVertex) {
  if (symbolTable.atBuiltInLevel() || !Name.startswith("gl_"))
    return false;
  bool IsAllowed = StringSwitch<bool>(Name)
                       .Cases("gl_FragColor", "gl_SecondaryFragColorEXT", true)
                       .Cases("gl_ClipDistance", "gl_CullDistance", true)
                       .Cases("gl_LastFragDepthARM", "gl_LastFragStencilARM", "gl_LastFragData",
                              stage == GlslFragment)
                       .Case("gl_PerVertex", PerVertex)
                       .Default(false);
  if (!IsAllowed)
    error(Location, "reserved built-in name", Name);
  return !IsAllowed;
}

bool ParseContext::typeHoldsSampler(const GlslType &Type) const {
  if (Type.isSampler())
    return true;
  return Type.structure && (Type.isStruct() || Type.basicType == BasicType::UniformBuffer) &&
         any_of(*Type.structure, [&](auto &Member) { return typeHoldsSampler(*Member.type); });
}

bool ParseContext::rejectSamplerType(uint32_t Location, const ParsedType &Type,
                                     const char *Reason) {
  if (Type.basicType == BasicType::Structure) {
    if (!Type.structType || !typeHoldsSampler(*Type.structType))
      return false;
    error(Location, Reason, getBasicTypeName(Type.basicType), "(structure contains a sampler)");
    return true;
  }
  if (!BasicType::isSampler(Type.basicType))
    return false;
  error(Location, Reason, getBasicTypeName(Type.basicType));
  return true;
}

bool ParseContext::checkDeclarationQualifier(uint32_t Location, const ParsedType &Type) {
  bool IsStructure = BasicType::hasMembers(Type.basicType);
  bool IsVarying = Type.qualifier == EvqVaryingIn || Type.qualifier == EvqVaryingOut;
  if (IsStructure && (Type.qualifier == EvqFragOut || Type.qualifier == EvqAttribute ||
                      (IsVarying && getVersion() < 300))) {
    error(Location, "cannot be used with a structure", getQualifierName(Type.qualifier));
    return true;
  }
  const bool IsOutside = isInterface(Type.qualifier) || Type.qualifier == EvqUniform ||
                         Type.qualifier == EvqAttribute || Type.qualifier == EvqFragOut ||
                         Type.qualifier == EvqFragInout;
  // Conversions of colours are known to the shader alone: nobody could give it one or take one.
  if (IsOutside && holdsType(GlslType(Type),
                             [](unsigned Basic) { return Basic == BasicType::YuvCscStandard; })) {
    error(Location, "cannot be used with yuvCscStandardEXT", getQualifierName(Type.qualifier));
    return true;
  }
  if (Type.qualifier == EvqUniform) {
    // Members have no layout, so nobody knows the image's format.
    if (Type.basicType != BasicType::Structure || !holdsType(GlslType(Type), BasicType::isImage))
      return false;
    error(Location, "images can't be members of a structure", "uniform");
    return true;
  }
  if (BasicType::isImage(Type.basicType) || Type.basicType == BasicType::AtomicCounter) {
    error(Location, "images and atomic counters must be uniform", getBasicTypeName(Type.basicType));
    return true;
  }
  return rejectSamplerType(Location, Type, "samplers must be uniform");
}

bool ParseContext::rejectSamplerOutParameter(uint32_t Location, unsigned ParameterQualifier,
                                             const GlslType &Type) {
  if ((ParameterQualifier != EvqOut && ParameterQualifier != EvqInOut) ||
      !Type.isSamplerOrTexture())
    return false;
  error(Location, "samplers cannot be output parameters", getBasicTypeName(Type.basicType));
  return true;
}

bool ParseContext::rejectUnsizedMembers(unsigned BlockQualifier, const TypeList &Members) {
  for (const TypeListEntry &Member : Members) {
    bool IsRuntimeSized = BlockQualifier == EvqBuffer && &Member == &Members.back();
    if (!Member.type->isUnsizedArray() || IsRuntimeSized)
      continue;
    error(Member.line, "Invalide unsized array declaration!", Member.type->getFieldName());
    return true;
  }
  return false;
}

static bool isSelection(Operator Op) {
  return Op == EOpIndexDirect || Op == EOpIndexIndirect || Op == EOpIndexDirectStruct;
}

ConstantUnion ParseContext::specialize(int32_t Id, ConstantUnion Default) const {
  if (!specializations || !specializations->count(Id))
    return Default;
  const uint64_t Bits = specializations->at(Id)->readValue();
  return Default.type == BasicType::Bool ? ConstantUnion::getBool(Bits != 0)
                                         : ConstantUnion{uint32_t(Bits), Default.type};
}

/// The value that an expression has with the specialization constants as far as they are known:
/// their own values in a compile, the driver's in a link. Null for other expressions.
ConstantUnionNode *ParseContext::foldSpecialized(IntermNode *Node, unsigned Depth) {
  constexpr unsigned MostDepth = 100; // a row of operators can be longer than the stack is deep
  if (Depth == MostDepth)
    return nullptr;
  auto Fold = [&](IntermNode *Part) { return foldSpecialized(Part, Depth + 1); };
  if (ConstantUnionNode *Constant = Node->getAsConstantUnion())
    return Constant;
  if (SymbolNode *Symbol = Node->getAsSymbolNode()) {
    SymbolBase *Found = symbolTable.find(Symbol->getSymbol());
    VariableSymbol *Variable = Found ? Found->getAsVariable() : nullptr;
    if (Variable && Variable->type.qualifier == EvqWorkGroupSize)
      return makeWorkGroupSize(Node->getLine());
    return Variable && Variable->type.isSpecConstant() && Variable->constArray
               ? treeBuilder.makeConstantNode(Variable->constArray, Variable->type, Node->getLine())
               : nullptr;
  }
  if (UnaryNode *Unary = Node->getAsUnaryNode()) {
    ConstantUnionNode *Operand = Fold(Unary->getOperand());
    const Operator Op = Unary->getOp();
    if (Operand && isConversion(Op))
      return treeBuilder.convertConstantNode(Unary->getBasicType(), Operand);
    return Operand ? Operand->fold(Op, nullptr, treeBuilder.infoSink) : nullptr;
  }
  if (BinaryNode *Binary = Node->getAsBinaryNode()) {
    ConstantUnionNode *Left = Fold(Binary->getLeft());
    if (Left && Binary->getOp() == EOpVectorSwizzle)
      return selectFromConstant(*Binary, Left, nullptr);
    ConstantUnionNode *Right = Left ? Fold(Binary->getRight()) : nullptr;
    if (Right && isSelection(Binary->getOp()))
      return selectFromConstant(*Binary, Left, Right);
    return Right ? Left->fold(Binary->getOp(), Right, treeBuilder.infoSink) : nullptr;
  }
  if (SelectionNode *Choice = Node->getAsSelectionNode())
    if (ConstantUnionNode *Condition = Fold(Choice->getCondition()))
      return Fold(Condition->getCells()->asBool() ? Choice->getTrueBlock()
                                                  : Choice->getFalseBlock());
  if (AggregateNode *Call = Node->getAsAggregate()) {
    for (IntermNode *&Argument : Call->getSequence()) {
      ConstantUnionNode *Constant = Fold(Argument);
      if (!Constant)
        return nullptr;
      Argument = Constant;
    }
    return isConstructor(Call->getOp()) || Call->getOp() == EOpConstructStruct
               ? foldConstantConstructor(Call, Call->getType())->getAsConstantUnion()
               : treeBuilder.foldBuiltInCall(Call->getOp(), Call->getSequence());
  }
  return nullptr;
}

ConstantUnionNode *ParseContext::foldSpecialized(TypedNode *Node) {
  if (!isVulkan())
    return nullptr;
  foldsThem = true; // or the shader is refused
  return foldSpecialized(Node, 0);
}

bool ParseContext::evaluateArraySize(uint32_t Location, TypedNode *Node, int32_t &Size) {
  auto Refuse = [&](const char *Reason) {
    error(Location, Reason, "");
    return true;
  };
  Size = 256; // for the rest of a wrong shader, so that its indices are in range
  if (!Node || Node->isSubstitute)
    return !Node;
  ConstantUnionNode *Constant = Node->getAsConstantUnion();
  if (!Constant)
    Constant = foldSpecialized(Node);
  if (!Constant)
    return Refuse("array size must be a constant expression");
  if (Node->getBasicType() != BasicType::Int && Node->getBasicType() != BasicType::UInt)
    return Refuse("array size must be an integer expression");
  const int32_t Value = Constant->getCells()->asInt();
  if (Value <= 0 && !isProvisional())
    return Refuse("array size must be a positive integer");
  Size = std::max(Value, 1);
  return false;
}

bool ParseContext::rejectArrayQualifier(uint32_t Location, const ParsedType &Type) {
  if (Type.qualifier != EvqAttribute)
    return false;
  error(Location, "cannot declare arrays of this qualifier", getCompleteTypeString(GlslType(Type)));
  return true;
}

bool ParseContext::rejectArrayOfArrays(uint32_t Location, const ParsedType &Type) {
  if (getVersion() >= 310 || !Type.isArray)
    return false;
  error(Location, "cannot declare arrays of arrays", getCompleteTypeString(GlslType(Type)));
  return true;
}

bool ParseContext::checkConstInitialized(uint32_t Location, StringRef Token, ParsedType &Type) {
  const bool IsSpecConstant = Type.qualifier == EvqGlobal && Type.constantId != -1;
  if (Type.qualifier != EvqConst && !IsSpecConstant)
    return false;
  Type.qualifier = EvqTemporary;
  error(Location, "variables with qualifier 'const' must be initialized", Token);
  return true;
}

bool ParseContext::rejectMissingPrecision(const GlslType &Type, uint32_t Location) {
  bool NeedsOne = Type.basicType == BasicType::Float || Type.isSampler() || Type.isImage();
  if (getVersion() < 310 || Type.declaredPrecision || !NeedsOne)
    return false;
  error(Location,
        "either a default precision should be defined or a precision qualifier should be used",
        "declaration");
  return true;
}

void ParseContext::checkInvariant(const ParsedType &Type, uint32_t Location) {
  switch (Type.qualifier) {
  case EvqVaryingIn:
  case EvqVaryingOut:
  case EvqFragOut:
  case EvqOutput:
  case EvqPatchOutput:
    return;
  }
  if (Type.invariant)
    error(Location, "'invariant' is only legal type-qualifer for shader outputs and varyings",
          "Error");
}

//===----------------------------------------------------------------------===//
// Bindings
//===----------------------------------------------------------------------===//

namespace {
/// Kinds of symbols, as the compiler's limits count them.
enum ResourceKind : unsigned {
  UniformBlocks = 2,
  Samplers = 4,
  Images = 6,
  AtomicCounters = 7,
  BufferBlocks = 8,
  NoResource = 20
};
} // namespace

static ResourceKind getResourceKind(const ParsedType &Type) {
  switch (Type.qualifier) {
  case EvqUniformMember:
  case EvqUniformBuffer:
    return UniformBlocks;
  case EvqBufferMember:
  case EvqStorageBuffer:
    return BufferBlocks;
  case EvqUniform:
    if (BasicType::isImage(Type.basicType))
      return Images;
    if (Type.basicType == BasicType::AtomicCounter)
      return AtomicCounters;
    if (BasicType::isSamplerOrTexture(Type.basicType))
      return Samplers;
    return NoResource;
  default:
    return NoResource;
  }
}

bool ParseContext::checkBindingLimit(uint32_t Location, StringRef Name, const ParsedType &Type) {
  ResourceKind Kind = getResourceKind(Type);
  if (Type.binding == -1 || Kind == NoResource)
    return false;
  uint32_t Count = Type.isArray ? std::max(Type.arraySize, 1u) : 1;
  uint32_t Last = Type.binding;
  if (isVulkan()) {
    // Bindings of different sets overlap, so the resources are counted.
    unsigned Counter = Kind == UniformBlocks    ? 0
                       : Kind == Samplers       ? 1
                       : Kind == Images         ? 2
                       : Kind == AtomicCounters ? 3
                       : stage == GlslCompute   ? 5
                                                : 4;
    bindingCounters[Counter] =
        SaturatingAdd(bindingCounters[Counter], Kind == AtomicCounters ? 1u : Count);
    Last = bindingCounters[Counter];
  } else if (Kind != AtomicCounters) {
    Last = SaturatingAdd(Last, Count - 1);
  }

  static constexpr int32_t Stages[] = {0, 4, 3, 1, 2, 5};
  uint32_t StageLimit = 0, Total = 0;
  compilerContext.getSymbolLimits(Kind, stage < std::size(Stages) ? Stages[stage] : 8, StageLimit,
                                  Total);
  const bool HasBase = uint32_t(Type.binding) < NamedConstant::NumCounterBases;
  if (Last < Total && (Kind != AtomicCounters || HasBase))
    return false;
  error(Location, "binding exceeds limit", Name);
  return true;
}

bool ParseContext::checkSubsampledLayout(uint32_t Location, const ParsedType &Type) {
  if (!Type.subsampled)
    return false;
  constexpr unsigned Sampler2D = 13, Sampler2DArray = 19, ISampler2D = 23, ISampler2DArray = 27,
                     USampler2D = 30, USampler2DArray = 34, SamplerExternal = 42;
  switch (Type.basicType) {
  case Sampler2D:
  case SamplerExternal:
    return false;
  case Sampler2DArray:
  case ISampler2D:
  case ISampler2DArray:
  case USampler2D:
  case USampler2DArray:
    if (getVersion() >= 300)
      return false;
  }
  error(Location,
        getVersion() < 300
            ? "layout(subsampled) is not supported with this sampler type, only supported samplers "
              "for ES2.0 are sampler2D and samplerExternalOES"
            : "layout(subsampled) is not supported with this sampler type, only supported samplers "
              "for ES3.0+ are [i/u]sampler2D, [i/u]sampler2DArray, and samplerExternalOES",
        getBasicTypeName(Type.basicType));
  return true;
}

//===----------------------------------------------------------------------===//
// Entering a variable
//===----------------------------------------------------------------------===//

void ParseContext::noteSharedVariable(VariableSymbol &Variable) {
  if (Variable.type.qualifier != EvqShared)
    return;
  Variable.storageKind = StorageShared;
  uint32_t Bytes = SaturatingMultiply(4u, getObjectSize(Variable.type));
  computeLayout.sharedMemorySize = SaturatingAdd(computeLayout.sharedMemorySize, Bytes);
}

VariableSymbol *ParseContext::declareVariable(uint32_t Location, StringRef Name,
                                              const ParsedType &Type) {
  if (rejectReservedName(Location, Name) || checkSubsampledLayout(Location, Type) ||
      checkBindingLimit(Location, Name, Type))
    return nullptr;
  if (!Type.isArray) {
    bool IsInput = Type.qualifier == EvqInput, IsOutput = Type.qualifier == EvqOutput;
    if (IsInput && (stage == GlslGeometry || stage == GlslTessEvaluation)) {
      error(Location, "TessEvaluation/Geometry input has to be declared as array", Name);
      return nullptr;
    }
    if ((IsInput || IsOutput) && stage == GlslTessControl) {
      error(Location, "TessControl input/output has to be declared as array", Name);
      return nullptr;
    }
  }
  checkInvariant(Type, Location);

  auto *Variable = new VariableSymbol(Name, GlslType(Type));
  noteSharedVariable(*Variable);
  if (!symbolTable.insert(Variable)) {
    error(Location, "redefinition", Name);
    return nullptr;
  }
  if (!rejectVoidType(Location, Name, Type))
    return Variable;
  return nullptr;
}

/// `float a[]; float a[4];`
VariableSymbol *ParseContext::redeclareArray(uint32_t Location, const ParsedType &Type,
                                             SymbolBase *Found) {
  auto Refuse = [&](const char *Reason) -> VariableSymbol * {
    error(Location, Reason, Found->name);
    return nullptr;
  };
  VariableSymbol *Variable = Found->getAsVariable();
  if (!Variable)
    return Refuse("variable expected");
  GlslType &Earlier = Variable->type;
  if (!Earlier.isArray())
    return Refuse("redeclaring non-array as array");
  if (Earlier.arraySize)
    return Refuse("redeclaration of array with size");
  GlslType Later(Type);
  GlslType EarlierElement = Earlier.getArrayElementType(), LaterElement = Later;
  if (Later.isArray())
    LaterElement.removeOuterArrayDimension();
  if (EarlierElement != LaterElement)
    return Refuse("redeclaration of array with a different type");
  if (!Type.arraySize)
    return Variable;
  if (Earlier.implicitArraySize > Type.arraySize)
    return Refuse("higher index value already used for the array");
  auto Dimensions = getDimensions(Later);
  setDimensions(Earlier, Dimensions);
  for (GlslType *Reference = Variable->arrayInformationType; Reference;
       Reference = Reference->nextReference)
    setDimensions(*Reference, Dimensions);
  return Variable;
}

VariableSymbol *ParseContext::declareArraySymbol(uint32_t Location, StringRef Name,
                                                 const ParsedType &Type, bool SizePending,
                                                 bool SizeCheck) {
  if (checkBindingLimit(Location, Name, Type) || checkSubsampledLayout(Location, Type))
    return nullptr;
  checkInvariant(Type, Location);

  bool SameScope = false;
  VariableSymbol *Variable = nullptr;
  SymbolBase *Found = symbolTable.find(Name, nullptr, &SameScope);
  VariableSymbol *Earlier = Found ? Found->getAsVariable() : nullptr;
  if (Found && SameScope && !(Earlier && Earlier->isSubstitute)) {
    Variable = redeclareArray(Location, Type, Found);
    if (!Variable)
      return nullptr;
  } else {
    if (rejectReservedName(Location, Name))
      return nullptr;
    bool IsOpenOutput = stage == GlslTessEvaluation && Type.qualifier == EvqOutput;
    if (!SizePending && !IsOpenOutput && int32_t(Type.arraySize) <= 0) {
      error(Location, "Non-zero positive array size needs to be specified", Name);
      return nullptr;
    }
    if (IsOpenOutput && !Type.arraySize) // whoever knows the size has checked it
      checkInterfaceArrays(Type, getDimensions(GlslType(Type)), Name, Location);
    Variable = new VariableSymbol(Name, GlslType(Type));
    Variable->type.array = true;
    noteSharedVariable(*Variable);
    if (!symbolTable.insert(Variable)) {
      error(Location, "INTERNAL ERROR inserting new symbol", Name);
      return nullptr;
    }
    if (SizePending)
      sizePendingArrays.push_back(Variable);
    else if (SizeCheck)
      sizeCheckArrays.push_back(Variable);
  }
  return rejectVoidType(Location, Name, Type) ? nullptr : Variable;
}

bool ParseContext::tryDeclareArraySymbol(uint32_t Location, StringRef Name, const ParsedType &Type,
                                         VariableSymbol *&Variable) {
  Variable = declareArraySymbol(Location, Name, Type, false, false);
  return !Variable;
}

//===----------------------------------------------------------------------===//
// Declarators without an initializer
//===----------------------------------------------------------------------===//

PoolUIntVector *concatArrayDimensions(PoolUIntVector *TypeDimensions,
                                      PoolUIntVector *DeclaratorDimensions) {
  if (!TypeDimensions || !DeclaratorDimensions)
    return TypeDimensions ? TypeDimensions : DeclaratorDimensions;
  PoolUIntVector *Joined = GlslType::newArrayDimensions();
  *Joined = *DeclaratorDimensions;
  Joined->insert(Joined->end(), TypeDimensions->begin(), TypeDimensions->end());
  return Joined;
}

/// Inputs and outputs can't be arrays of arrays, and only blocks can be arrays of structures.
void ParseContext::checkInterfaceArrays(const ParsedType &Type, ArrayRef<uint32_t> Dimensions,
                                        StringRef Name, uint32_t Location) {
  unsigned Q = Type.qualifier;
  bool IsPatch = Q == EvqPatchInput || Q == EvqPatchOutput;
  if (Dimensions.size() > 1 && getVersion() >= 310) {
    if (Q == EvqVaryingOut || Q == EvqFragOut || Q == EvqFragInout || Q == EvqPatchOutput)
      error(Location, "", Name, "Do not support array of array output");
    else if (isVaryingIn(Q))
      error(Location, "", Name, "Do not support array of array input");
  } else if (Dimensions.size() == 1 && Type.basicType == BasicType::Structure && !Type.ioBlock) {
    if (Q == EvqVaryingIn || Q == EvqVaryingOut || (Q == EvqOutput && stage != GlslTessControl))
      error(Location, "", Name, "array of struct varying is not supported");
    else if (IsPatch)
      error(Location, "", Name, "array of struct per-patch input/output is not allowed");
  }
}

static bool holdsArray(const GlslType &Type) {
  return Type.isStruct() && Type.structure && any_of(*Type.structure, [](auto &Member) {
           return Member.type->isStruct() ? holdsArray(*Member.type) : Member.type->isArray();
         });
}

static void ownMembers(ParsedType &Type) {
  if (Type.qualifier != EvqUniform || Type.basicType != BasicType::Structure || !Type.structType)
    return;
  auto *Copy = new GlslType();
  Copy->deepCopy(*Type.structType);
  Type.structType = Copy;
}

/// What the rest of the compile has to know of a variable that has just been declared.
void ParseContext::noteDeclaredVariable(VariableSymbol *Variable, const ParsedType &Type,
                                        StringRef Name, uint32_t Location) {
  GlslType &Declared = Variable->type;
  if (Type.qualifier == EvqFragInout || Name == "gl_LastFragData") {
    checkFragmentInout(Variable, Name, EvqFragInout, Location);
    Variable->isInout = true;
    Declared.qualifier = EvqFragOut;
    fragmentOutputs.insert(Variable);
  } else if (Name == "gl_LastFragStencilARM" && !Type.isArray) {
    checkFragmentInout(Variable, Name, EvqLastFragStencil, Location);
    Declared.qualifier = EvqLastFragStencil;
    lastFragStencil = Variable;
  } else if (Name == "gl_LastFragDepthARM" && !Type.isArray) {
    checkFragmentInout(Variable, Name, EvqLastFragDepth, Location);
    Declared.qualifier = EvqLastFragDepth;
    lastFragDepth = Variable;
  } else if (isInterface(Type.qualifier)) {
    declaredSymbols.push_back(Variable);
  } else if (Type.qualifier == EvqUniform) {
    Variable->storageKind = StorageUniform;
    declaredSymbols.push_back(Variable);
  } else if (Type.qualifier == EvqFragOut &&
             (Declared.basicType == BasicType::Int || Declared.basicType == BasicType::UInt)) {
    Declared.setPrecision(EvpqHigh); // the hardware takes 32 bits as well, without a conversion
  }
  if (Type.qualifier == EvqUniform && Declared.isStruct())
    declareNestedSamplerArray(Declared, Name, Variable);
  if (Declared.isSampler() || Declared.isTexture())
    countSamplerSlots(Declared, 1);
  if (Type.ioBlock) {
    Declared.ioBlockMember = true;
    Declared.ioBlockArray = Type.ioBlockArray;
    Declared.ioBlockInstance = Type.ioBlockInstance;
    Declared.setIoBlockName(Type.structType->getTypeName());
    Declared.ioMemberIndex = -1;
    if (Type.isArray)
      Declared.ioSubMemberIndex = 0;
  }
}

void ParseContext::declareNonArrayVariable(ParsedType &Type, StringRef Name, uint32_t Location) {
  checkDeclarationQualifier(Location, Type);
  checkConstInitialized(Location, Name, Type);
  GlslType Declared(Type);
  if (rejectMissingPrecision(Declared, Location)) {
    declareSubstitute(Name);
    return;
  }
  checkInterfaceArrays(Type, getDimensions(Declared), Name, Location);
  bool IsPatch = Type.qualifier == EvqPatchInput || Type.qualifier == EvqPatchOutput;
  if (IsPatch && !Type.ioBlock && holdsArray(Declared))
    error(Location, "", Name, "struct that has array is not allowed for per-patch input/output");
  ParsedType Own = Type;
  ownMembers(Own);
  if (VariableSymbol *Variable = declareVariable(Location, Name, Own))
    noteDeclaredVariable(Variable, Own, Name, Location);
  else
    declareSubstitute(Name);
}

bool ParseContext::redeclareClipCull(const ParsedType &Type, StringRef Name, uint32_t Size,
                                     uint32_t Location) {
  bool IsClip = Name == "gl_ClipDistance";
  if (!atGlobalScope() || (!IsClip && Name != "gl_CullDistance") || stage == GlslCompute)
    return false;
  if (stage == GlslFragment) {
    if (checkExtension(Location, extensionBit(GL_EXT_clip_cull_distance_ext), Name))
      return false;
  } else if (!isInterface(Type.qualifier)) {
    error(Location, "reserved built-in name", Name);
    return true;
  } else if (!isEnabled(GL_EXT_clip_cull_distance_ext)) {
    error(Location,
          IsClip ? "gl_ClipDistance was used but extension is not enabled!"
                 : "gl_CullDistance was used but extension is not enabled!",
          Name);
  }
  (IsClip ? clipCull.clipDistanceRedeclaredSize : clipCull.cullDistanceRedeclaredSize) = Size;
  return true;
}

void ParseContext::declareArrayVariable(ParsedType &Type, StringRef Name,
                                        PoolUIntVector *Dimensions, uint32_t Location,
                                        bool SizePending, bool SizeCheck, bool SpecOnly) {
  if (!SpecOnly) { // parameters have rules of their own
    checkDeclarationQualifier(Location, Type);
    checkConstInitialized(Location, Name, Type);
  }
  if (rejectArrayOfArrays(Location, Type) || rejectArrayQualifier(Location, Type) ||
      (!SpecOnly && rejectMissingPrecision(GlslType(Type), Location))) {
    declareSubstitute(Name);
    return;
  }

  ParsedType Array = Type;
  Array.arrayDimensions = concatArrayDimensions(Type.arrayDimensions, Dimensions);
  Array.isArray = true;
  Array.arraySize = Array.arrayDimensions ? Array.arrayDimensions->front() : 0;
  if (SpecOnly) {
    Type = Array;
    return;
  }
  auto Sizes = getDimensions(GlslType(Array));
  uint32_t Elements = 1;
  for (uint32_t Size : Sizes)
    Elements = SaturatingMultiply(Elements, std::max(Size, 1u));
  if (Elements == UINT32_MAX || getObjectSize(GlslType(Array)) == UINT32_MAX) {
    error(Location, "the array is too large", Name);
    declareSubstitute(Name);
    return;
  }
  checkInterfaceArrays(Array, Sizes, Name, Location);
  if (redeclareClipCull(Type, Name, Array.arraySize, Location))
    return;
  ownMembers(Array);
  if (Type.qualifier == EvqUniform && Type.basicType == BasicType::AtomicCounter)
    assignAtomicCounterArrayOffsets(Array, Elements, Location);
  if (VariableSymbol *Variable = declareArraySymbol(Location, Name, Array, SizePending, SizeCheck))
    noteDeclaredVariable(Variable, Array, Name, Location);
  else
    declareSubstitute(Name);
}

void ParseContext::declareStructVariable(ParsedType &Type, uint32_t Location, StringRef Name,
                                         PoolUIntVector *Dimensions, bool SizePending,
                                         bool SizeCheck) {
  unsigned Q = Type.qualifier;
  if (Q == EvqVaryingIn || Q == EvqVaryingOut || (Q == EvqOutput && stage != GlslTessControl) ||
      (Q == EvqInput && stage != GlslTessEvaluation))
    declareIOStruct(Type, Location, Name,
                    Dimensions ? concatArrayDimensions(Type.arrayDimensions, Dimensions) : nullptr,
                    SizePending, SizeCheck);
  else if (Dimensions)
    declareArrayVariable(Type, Name, Dimensions, Location, SizePending, SizeCheck);
  else
    declareNonArrayVariable(Type, Name, Location);
}

//===----------------------------------------------------------------------===//
// Initializers
//===----------------------------------------------------------------------===//

/// Dimensions that the declaration leaves open are those of the initializer.
static bool completeDimensions(GlslType &Type, const GlslType &Initializer) {
  auto Given = getDimensions(Initializer), Declared = getDimensions(Type);
  if (!Type.arraySize && Type.arrayDimensions && !Type.arrayDimensions->empty() &&
      Type.arrayDimensions->front())
    Declared.insert(Declared.begin(), 0); // `float[2] a[]` lists only the 2
  else if (Declared.size() + 1 == Given.size())
    Declared.insert(Declared.begin(), Given.front());
  if (Declared.size() != Given.size())
    return false;
  for (unsigned I = 0; I < Given.size(); ++I)
    if (!Declared[I])
      Declared[I] = Given[I];
  setDimensions(Type, Declared);
  return true;
}

/// Gives a constant its value. True after an error.
bool ParseContext::initializeConstant(uint32_t Location, TypedNode *Initializer,
                                      VariableSymbol *Variable) {
  GlslType &Type = Variable->type;
  std::string TypeText = "'" + getCompleteTypeString(Type) + "'";
  const char *QualifierName = getQualifierName(EvqConst);
  auto Refuse = [&](const char *Reason, StringRef Token, StringRef Extra) {
    error(Location, Reason, Token, Extra);
    // Its value isn't known, and nobody needs to hear that again.
    Type.qualifier = EvqTemporary;
    Variable->isSubstitute = true;
    return true;
  };
  if (Initializer->getQualifier() != EvqConst) {
    Initializer = foldSpecialized(Initializer);
    if (!Initializer)
      return Refuse(" assigning non-constant to", "=", TypeText);
  }
  if (Type.isArray() && !completeDimensions(Type, Initializer->getType()))
    return Refuse(" non-matching dimension for const array initializer ", QualifierName, "");
  TypedNode *Value = treeBuilder.convertNode(EOpAssign, Type, Initializer);
  if (!Value || Value->getType() != Type)
    return Refuse(" non-matching types for const initializer ", QualifierName, "");
  ConstantUnionNode *Constant = Value->getAsConstantUnion();
  if (!Constant)
    return Refuse(" cannot assign to", "=", TypeText);
  Variable->constArray = Constant->getCells();
  // Below a default of mediump, `const float PI = 3.14159265` keeps its digits in a highp place, as
  // the number itself would. A table stays as small as it was declared.
  if (Type.basicType == BasicType::Float && !Type.isArray() && Type.precision != EvpqHigh &&
      getDefaultFloatPrecision() != EvpqHigh)
    Type.precision = EvpqUndefined;
  return false;
}

bool ParseContext::executeInitializer(uint32_t Location, StringRef Name, const ParsedType &Type,
                                      TypedNode *Initializer, IntermNode *&CodeNode,
                                      VariableSymbol *Variable) {
  constexpr unsigned TypeOfInitializer = 130;
  CodeNode = nullptr;
  reportGlobalReferences();
  if (!Initializer)
    return false;

  if (!Variable) {
    GlslType Declared =
        Type.basicType == TypeOfInitializer ? Initializer->getType() : GlslType(Type);
    bool IsWrong = rejectMissingPrecision(Declared, Location);
    if (rejectReservedName(Location, Name) || rejectVoidType(Location, Name, Type))
      return true;
    Variable = new VariableSymbol(Name, Declared);
    Variable->isSubstitute = IsWrong;
    if (!symbolTable.insert(Variable)) {
      error(Location, "redefinition", Name);
      declareSubstitute(Name);
      return true;
    }
    if (IsWrong)
      return true;
  }
  GlslType &T = Variable->type;
  if (Initializer->isSubstitute) {
    Variable->isSubstitute |= T.qualifier == EvqConst;
    if (T.qualifier == EvqConst)
      T.qualifier = EvqTemporary;
    return true;
  }

  if (isVulkan() && T.isSampler()) {
    if (T.basicType != Initializer->getBasicType())
      error(Location, " cannot construct sampler type with the constructor", "");
  } else if (T.qualifier > EvqConst) {
    error(Location, " cannot initialize this type of qualifier ", getQualifierName(T.qualifier));
    return true;
  }
  if (T.qualifier == EvqConst)
    return initializeConstant(Location, Initializer, Variable);

  if (T.isArray() && !Initializer->isArray()) {
    error(Location, " the initializer is not a valid array", "");
    return true;
  }
  if (T.isArray() && !completeDimensions(T, Initializer->getType())) {
    error(Location, " non-matching dimension for const array initializer ",
          getQualifierName(T.qualifier));
    return true;
  }
  if (T.isSpecConstant()) {
    // The driver replaces one number, and has to know which.
    const bool IsNumber = T.isScalar() && !T.isArray() && !T.isStruct();
    if (!IsNumber || !Initializer->getAsConstantUnion()) {
      error(Location, IsNumber ? " assigning non-constant to" : " only scalars have a constant_id",
            "=", "'" + getCompleteTypeString(T) + "'");
      return true;
    }
    Variable->constArray = newConstantCells(1);
    *Variable->constArray =
        specialize(T.constantId, *Initializer->getAsConstantUnion()->getCells());
  }
  TypedNode *Target = treeBuilder.makeSymbolNode(Variable->uniqueId, Name, T, Variable->storageKind,
                                                 Location, Variable->isInout);
  CodeNode = treeBuilder.makeAssignment(EOpAssign, Target, Initializer, Location, isVulkan());
  if (CodeNode)
    return false;
  reportConversionError(Location, "=", getValueTypeString(T), getNodeTypeString(Initializer));
  return true;
}

//===----------------------------------------------------------------------===//
// Redeclarations that add a qualifier
//===----------------------------------------------------------------------===//

void ParseContext::declareInvariantOrPrecise(const ParsedType &Type, SymbolBase *Symbol,
                                             StringRef Name) {
  constexpr unsigned FirstBuiltInOutput = EvqPosition, LastBuiltInOutput = EvqSampleMask;
  auto Refuse = [&](const char *Reason) { error(Type.line, Reason, "Error"); };
  if (!Symbol && isPerVertexName(stage, Name)) {
    symbolTable.declarePerVertexInterface(stage, getImplicitArraySize(EvqInput),
                                          getImplicitArraySize(EvqOutput), getPerVertexMembers());
    Symbol = symbolTable.find(Name);
  }
  VariableSymbol *Variable = Symbol ? Symbol->getAsVariable() : nullptr;
  if (!Variable)
    return Refuse("Invalid declaration, undefined variable name");
  bool IsConstantId = !Type.invariant && !Type.precise && Type.constantId != -1;
  if (!Type.invariant && !Type.precise && !IsConstantId)
    return Refuse("Invalid declaration, only invariant/precise allowed");

  if (!IsConstantId) {
    unsigned Q = Variable->type.qualifier;
    bool IsOutput = (Q >= FirstBuiltInOutput && Q <= LastBuiltInOutput) || Q == EvqOutput ||
                    Q == EvqPatchOutput || Q == EvqVaryingOut || Q == EvqFragOut;
    bool IsLocal = Q == EvqTemporary || Q == EvqGlobal;
    if (IsLocal && Type.invariant)
      return Refuse("Invalid invariant declaration on non-output var");
    if (!IsOutput && !IsLocal)
      return Refuse("Invalid precise/invariant declaration on non-writeable var");
  }
  if (IsConstantId)
    Variable->type.constantId = Type.constantId;
  else if (Type.precise)
    Variable->type.precise = true;
  else
    Variable->type.invariant = true;
}

} // namespace zcc
