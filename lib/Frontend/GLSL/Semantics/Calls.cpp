//===- Calls.cpp - Function calls -----------------------------------------===//
//
// The grammar hands over each call with the types of its arguments. It is the length of
// an array, a constructor, or the call of a function, which is looked up by its mangled
// name. Built-in functions with an operator of their own become that operator; what
// remains is a call of a function of the shader.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Frontend/GLSL/Builtins/BuiltinFunctions.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

// Null when there is no list or it is too short, so callers can ask for optional arguments without
// testing the count.
static TypedNode *getArgument(AggregateNode *Arguments, unsigned I) {
  return Arguments && I < Arguments->getSequence().size()
             ? Arguments->getSequence()[I]->getAsTyped()
             : nullptr;
}

// Returns null when the grammar has no usable call: no symbol at all, or parameters without a node
// for them. Most errors found later give a substitute instead, which lets the surrounding
// expression go on.
TypedNode *ParseContext::handleFunctionCall(FunctionSymbol *Call, IntermNode *Node,
                                            uint32_t Location) {
  if (!Call || (!Node && !Call->parameters.empty()))
    return nullptr;
  if (fragmentLayout.framebufferFetchRate && Call->name == "interpolateAtSample")
    error(Location,
          "interpolateAtSample cannot be used with GL_TESSALY_shader_framebuffer_fetch_rate "
          "extension",
          Call->name);
  // Here Node isn't an argument but the array in front of ".length()". That is why parameters must
  // be empty although a node is there.
  if (Call->op == EOpArrayLength) {
    if (Call->parameters.empty())
      return addLengthCall(Node ? Node->getAsTyped() : nullptr, Location);
    error(Location, "no matching overloaded function found", Call->name);
    return makeSubstitute(Location);
  }

  // A list has no operator yet, a single argument comes as it is.
  AggregateNode *Arguments = Node ? Node->getAsAggregate() : nullptr;
  // An aggregate with an operator is itself a single argument, as in f(vec3(1.0)), and must be
  // wrapped too. Only one with EOpNull is already the list.
  if (Node && (!Arguments || Arguments->getOp() != EOpNull))
    Arguments = treeBuilder.wrapInAggregate(Node, Location);
  // One failed argument makes the whole call a substitute. Looking for a function with its type
  // would only add a second message for the same mistake.
  if (Arguments)
    for (IntermNode *Argument : Arguments->getSequence())
      if (Argument->getAsTyped()->isSubstitute)
        return makeSubstitute(Location);
  // Constructors arrive with their operator already set; a call by name has none until
  // findFunction has found its match.
  return Call->op == EOpNull ? addNamedCall(Call, Arguments, Location)
                             : addConstructorCall(Call, Arguments, Location);
}

//===----------------------------------------------------------------------===//
// The length of an array
//===----------------------------------------------------------------------===//

/// Whether the array is the last member of a storage block, whose size the application gives.
static bool isRuntimeSized(TypedNode *Array) {
  // The array can be reached in two ways. As a plain name it remembers its block and index, which
  // is the case of a block without an instance. Through an instance it is an access to a member of
  // the block. In both the index must be the last: with 3 members only index 2 fits, as 2 + 1 = 3.
  const GlslType &Type = Array->getType();
  if (Type.blockSymbol && Type.blockSymbol->type.structure)
    return Type.blockSymbol->type.basicType == BasicType::Buffer &&
           Type.blockMemberIndex + 1 == int32_t(Type.blockSymbol->type.structure->size());
  BinaryNode *Member = Array->getAsBinaryNode();
  if (!Member || Member->getOp() != EOpIndexStorageBuffer)
    return false;
  const TypeList *Members = Member->getLeft()->getType().structure;
  return Member->getRight()->getAsConstantUnion()->getCells()->value + 1 == Members->size();
}

// A known size becomes a constant, so "float a[3]; a.length()" is simply 3 and can stand where a
// constant is required. Only the last member of a storage block needs an operation when the shader
// runs.
TypedNode *ParseContext::addLengthCall(TypedNode *Array, uint32_t Location) {
  if (!Array) {
    markError();
    return nullptr;
  }
  if (Array->isSubstitute)
    return Array;
  allowMeasuredReference(Array);
  if (uint32_t Size = Array->getType().arraySize)
    return treeBuilder.makeScalarConstant(ConstantUnion::getInt(Size), Location);
  // Only reached with a size of 0, that is for an array without one. From version 300 on it may
  // still have a length if a storage block ends with it.
  if (getVersion() >= 300 && isRuntimeSized(Array)) {
    TypedNode *Length = treeBuilder.setAggregateOp(treeBuilder.wrapInAggregate(Array, Location),
                                                   EOpArrayLength, Location);
    // The aggregate was made around the array, so the type of the result has to be set to int
    // here.
    Length->setType(GlslType(BasicType::Int, EvqTemporary));
    return Length;
  }
  error(Location, "", "length", "array must be declared with a size before using this method");
  return makeSubstitute(Location);
}

//===----------------------------------------------------------------------===//
// Constructors
//===----------------------------------------------------------------------===//

TypedNode *ParseContext::addConstructorCall(FunctionSymbol *Call, AggregateNode *Arguments,
                                            uint32_t Location) {
  // validateConstructorArguments fills this in and returns true after an error. The type is usable
  // only when that check has passed.
  GlslType Type;
  if (!Arguments) {
    error(Location, "not enough data provided for construction", "constructor");
    return makeSubstitute(Location);
  }
  if (validateConstructorArguments(Location, getArgument(Arguments, 0), Call, Type))
    return makeSubstitute(Location);
  TypedNode *Node = addConstructor(Arguments, Type, Call->op, Location);
  // A substitute keeps the type it was made with; anything else takes the type that was asked for.
  if (!Node->isSubstitute)
    Node->setType(Type);
  return Node;
}

//===----------------------------------------------------------------------===//
// The function
//===----------------------------------------------------------------------===//

/// Up to version 100 the names of texture functions say the kind of texture: texture2DLod.
static std::string getNewTextureFunction(StringRef Name) {
  // What may follow the kind of texture, apart from EXT. texture2DProjLodEXT loses "texture", "2D"
  // and "EXT", leaves "ProjLod" and gives textureProjLod. A name like textureSize has no kind
  // behind "texture" and gives an empty string.
  static constexpr StringLiteral Forms[] = {"", "Lod", "Proj", "ProjLod", "Grad", "ProjGrad"};
  if (!Name.consume_front("texture"))
    return "";
  for (StringRef Kind : {"2D", "Cube", "3D"})
    if (Name.consume_front(Kind)) {
      Name.consume_back("EXT");
      if (is_contained(Forms, Name))
        return ("texture" + Name).str();
    }
  return "";
}

// Returns null after reporting an error. BuiltIn is set by the lookup and tells the caller whether
// the match belongs to the language or to the shader.
FunctionSymbol *ParseContext::findFunction(uint32_t Location, const FunctionSymbol *Call,
                                           bool &BuiltIn) {
  FunctionSymbol *Function = nullptr;
  // With implicit conversions several overloads can fit, so they have to be compared. Otherwise
  // the mangled name, which includes the argument types, must match exactly.
  if (treeBuilder.implicitConversions)
    Function = symbolTable.findOverload(*Call, BuiltIn);
  else if (SymbolBase *Symbol = symbolTable.find(Call->getMangledName(), &BuiltIn))
    Function = Symbol->getAsFunction();
  // The old names are only looked at when nothing was found. A shader of version 300 may thus have
  // its own function texture2D and call it.
  const std::string NewName = Function ? "" : getNewTextureFunction(Call->name);
  if (!NewName.empty() && getVersion() >= 300) {
    error(Location, "", Call->name, "this version of the language calls it '" + NewName + "'");
    return nullptr;
  }
  if (!Function) {
    // The plain name is looked up just to choose the message: calling a variable deserves another
    // one than a missing overload. A variable that merely marks the name of a function doesn't
    // count as one.
    SymbolBase *Symbol = symbolTable.find(Call->name);
    VariableSymbol *Variable = Symbol ? Symbol->getAsVariable() : nullptr;
    bool IsVariable = Variable && !Variable->functionNameMarker;
    error(Location, IsVariable ? "function name expected" : "no matching overloaded function found",
          Call->name);
    return nullptr;
  }
  // checkExtension returns true when the function may not be used, so this turns a refused
  // extension into no match.
  return checkExtension(Location, Function->extensionMask, Function->name) ? nullptr : Function;
}

// The allowed names differ by version, as texture2D became texture in version 300. The name is
// compared as the shader wrote it.
void ParseContext::checkSubsampledCall(const FunctionSymbol *Call, uint32_t Location) {
  StringRef Name = Call->name;
  if (getVersion() < 300) {
    if (Name != "texture2D")
      error(Location, "", Name,
            "samplers specified with subsampled layout can only be used with texture2D function.");
  } else if (Name != "texture" && Name != "textureSize" && Name != "textureGather") {
    error(Location, "", Name,
          "samplers specified with subsampled layout can only be used with texture, textureSize, "
          "and textureGather functions.");
  }
}

TypedNode *ParseContext::addNamedCall(FunctionSymbol *Call, AggregateNode *Arguments,
                                      uint32_t Location) {
  // Asked of the types of the arguments, not of the parameters of the match.
  bool IsSubsampled =
      any_of(Call->parameters, [](const FunctionParameter &P) { return P.type->subsampled; });

  bool BuiltIn = false;
  FunctionSymbol *Match = findFunction(Location, Call, BuiltIn);
  if (!Match)
    return makeSubstitute(Location);
  if (!BuiltIn) {
    // Only functions of the shader are entered, as built-in ones can't call back into it.
    // checkCallGraph later walks these edges to find recursion and functions without a body.
    callGraph[currentFunction].insert(Match);
    if (!Match->firstCall)
      Match->firstCall = Location;
  }
  if (IsSubsampled)
    checkSubsampledCall(Call, Location);

  // The arguments are converted before the call is built, because the node takes over the list as
  // it is then.
  if (Arguments)
    convertArguments(Match, Arguments);
  // A built-in function without an operator of its own stays a call by name, so addUserCall also
  // sees built-in functions and has to be told.
  TypedNode *Node = Match->op != EOpNull && BuiltIn
                        ? addBuiltInCall(Match, Arguments, Location)
                        : addUserCall(Match, BuiltIn, Arguments, Location);
  AggregateNode *Aggregate = Node ? Node->getAsAggregate() : nullptr;
  if (IsSubsampled && Aggregate)
    Aggregate->setFlagB();
  return Node;
}

/// Gives arguments the basic types of the parameters that they are read into.
void ParseContext::convertArguments(const FunctionSymbol *Match, AggregateNode *Arguments) {
  for (unsigned I = 0, E = Match->parameters.size(); I < E; ++I) {
    const GlslType &Parameter = *Match->parameters[I].type;
    TypedNode *Argument = getArgument(Arguments, I);
    // Only parameters that are read are converted. A converted "out" argument would be an
    // expression and no longer a variable, and checkOutArguments would refuse it.
    if (Argument->getBasicType() == Parameter.basicType ||
        (Parameter.qualifier != EvqIn && Parameter.qualifier != EvqConstIn))
      continue;
    // If there is no conversion, the argument stays as it was.
    if (TypedNode *Converted = treeBuilder.convertNode(EOpFunctionCall, Parameter, Argument))
      Arguments->getSequence()[I] = Converted;
  }
}

/// False when an argument can't take what the function writes.
bool ParseContext::checkOutArguments(const FunctionSymbol *Match, AggregateNode *Arguments) {
  for (unsigned I = 0, E = Match->parameters.size(); I < E; ++I) {
    unsigned Qualifier = Match->parameters[I].type->qualifier;
    if (Qualifier != EvqOut && Qualifier != EvqInOut)
      continue;
    // validateAssignable returns true when the target can't be written, so false means that this
    // argument is fine. The call also counts as a write: passing gl_FragColor to an "out"
    // parameter sets colourWritten.
    if (!validateAssignable(Arguments->getLine(), "assign", getArgument(Arguments, I)))
      continue;
    if (Match->op == EOpModf)
      error(Arguments->getLine(), "", Match->name, "second argument must be an l-value");
    else
      error(Arguments->getLine(),
            "Constant value cannot be passed for 'out' or 'inout' parameters.", "Error");
    // The first bad argument ends the search. It has then caused two messages, the reason from
    // validateAssignable and the one above.
    return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Functions of the shader
//===----------------------------------------------------------------------===//

void ParseContext::checkArrayArguments(const FunctionSymbol *Match, AggregateNode *Arguments) {
  // The dimensions are compared as lists. A float[2][3] given for a float[3] differs in their
  // number, a float[2] for a float[3] only in size, and the two cases have separate messages.
  for (unsigned I = 0, E = Match->parameters.size(); I < E; ++I) {
    const GlslType &Parameter = *Match->parameters[I].type;
    const GlslType &Argument = getArgument(Arguments, I)->getType();
    auto Wanted = getDimensions(Parameter), Given = getDimensions(Argument);
    if (Wanted.size() != Given.size())
      error(Arguments->getLine(), "array parameters dimension mismatches.", "Error");
    else if (Wanted != Given)
      error(Arguments->getLine(), "array parameters dimension size mismatches.", "Error");
  }
}

TypedNode *ParseContext::addUserCall(FunctionSymbol *Match, bool BuiltIn, AggregateNode *Arguments,
                                     uint32_t Location) {
  if (getVersion() >= 300 && !BuiltIn &&
      isReservedFunction(symbolTable, Match->name, enabledExtensions))
    error(Location, "", Match->name, "can't redefine/overload built-in functions!");

  // Arguments is null for a call like f(). The result of setAggregateOp is used before this is
  // tested, so it must deliver a node in that case as well.
  AggregateNode *Call =
      treeBuilder.setAggregateOp(Arguments, EOpFunctionCall, Location)->getAsAggregate();
  Call->setType(Match->returnType);
  // The mangled name keeps overloads apart, as they all share the plain one.
  Call->setName(Match->getMangledName());
  if (!Arguments)
    return Call;

  // The result isn't used: the call is kept in the tree after an error, while addBuiltInCall
  // replaces it by a substitute.
  checkOutArguments(Match, Arguments);
  if (getVersion() >= 300)
    checkArrayArguments(Match, Arguments);
  for (unsigned I = 0, E = Match->parameters.size(); I < E; ++I) {
    const FunctionParameter &Parameter = Match->parameters[I];
    if (Parameter.type->isImage())
      checkImageArgument(getArgument(Arguments, I), Parameter, Location);
    // The qualifiers are recorded in the order of the arguments, so that later steps can tell
    // which ones the function writes without looking up its symbol.
    Call->addParameter(Parameter.type->qualifier);
  }
  return Call;
}

//===----------------------------------------------------------------------===//
// Built-in functions
//===----------------------------------------------------------------------===//

/// True after an error.
bool ParseContext::checkAtomicMemory(const FunctionSymbol *Match, TypedNode *First,
                                     uint32_t Location) {
  auto IsShared = [](TypedNode *N) {
    return N->storageKind == StorageBufferMember || N->storageKind == StorageShared;
  };
  // The argument can be the shared variable itself or one selection away from it, as in
  // counters[i], where the left side is the variable.
  BinaryNode *Binary = First->getAsBinaryNode();
  if (IsShared(First) || (Binary && IsShared(Binary->getLeft())))
    return false;
  error(Location, "", Match->name, "atomic memory function argument is not shared/SSBO variable");
  return true;
}

// Only tessellation control shaders limit where barrier() may stand. The conditions are tested in
// turn and just the first that applies is reported.
void ParseContext::checkBarrier(uint32_t Location) {
  if (stage != GlslTessControl)
    return;
  if (!isCurrentFunctionMain())
    error(Location, "", "", "barrier() can only be placed in the function main()");
  else if (returnSeenInMain)
    error(Location, "", "", "barrier() can't be at any point after a return statement");
  else if (flowControlDepth)
    error(Location, "", "", "barrier() can't be called in flow control.");
}

void ParseContext::checkTextureOffset(const FunctionSymbol *Match, AggregateNode *Arguments,
                                      uint32_t Location) {
  TypedNode *Offset = getArgument(Arguments, Match->constantArgIndex);
  // The offset can be missing from the call, and a constant one always fits.
  if (!Offset || Offset->getQualifier() == EvqConst)
    return;
  // Some functions also take an offset that isn't constant if the extension for it is on. An array
  // of offsets has to be constant even then.
  if (Match->constantArgRelaxable && !Offset->isArray() &&
      !checkExtension(Location, extensionBit(GL_EXT_gpu_shader5_ext),
                      getBasicTypeName(Offset->getBasicType())))
    return;
  error(Location, "", Match->name, "offset must be constant");
}

// Goes down through array and vector indices to the input itself. For v[1] it arrives at v, while
// v.x is refused at once. Any other selection ends the loop on a node that is no symbol and gets
// the second message.
void ParseContext::checkInterpolant(const FunctionSymbol *Match, TypedNode *First,
                                    uint32_t Location) {
  while (BinaryNode *Binary = First->getAsBinaryNode()) {
    if (Binary->getOp() == EOpVectorSwizzle) {
      error(Location, "", Match->name, "component selection cannot be used for interpolant");
      return;
    }
    if (Binary->getOp() != EOpIndexDirect && Binary->getOp() != EOpIndexIndirect)
      break;
    First = Binary->getLeft();
  }
  if (!First->getAsSymbolNode() || First->getQualifier() != EvqVaryingIn)
    error(Location, "", Match->name, "interpolant must be varying input");
}

/// Behind an offset or the place stands which component of the texels is wanted. Textures that are
/// compared have none.
void ParseContext::checkGatheredComponent(const FunctionSymbol *Match, TypedNode *Last,
                                          uint32_t Location) {
  // The type of the last parameter tells what stands there. A comparison value is a float and an
  // offset is a vector, so only a single int is the component. A constant 3 is accepted; 4 or a
  // variable is an error.
  const GlslType &Type = *Match->parameters.back().type;
  if (Type.basicType != BasicType::Int || !Type.isScalar() || Type.isArray())
    return;
  ConstantUnionNode *Component = Last->getAsConstantUnion();
  if (!Component || Component->getCells()->asUInt() > 3)
    error(Location, "the component must be a constant from 0 to 3", Match->name);
}

// Follows members and elements down to the variable, so images[1] counts as a parameter if images
// is one. "out" and "inout" are not included.
static bool isParameter(TypedNode *Node) {
  while (BinaryNode *Part = Node->getAsBinaryNode())
    Node = Part->getLeft();
  return Node->getQualifier() == EvqIn || Node->getQualifier() == EvqConstIn;
}

/// Parameters have the format of what is passed.
void ParseContext::checkImageFormat(const GlslType &Image, uint32_t Location) {
  // Image formats, by their numbers in layouts.
  constexpr unsigned R32F = 3, LastFloat = 5, R32I = 9, LastInt = 9, R32UI = 13;
  // A format of 0 means that none was written. Nothing else can be tested without it, so the
  // function returns here.
  unsigned Format = Image.layoutFormat;
  if (!Format)
    return error(Location, "all images have to define layout format", "");
  // The two flags are equal when both are missing or both are set. In that case only the three
  // formats with a single 32-bit channel are allowed; an image that is just readonly or just
  // writeonly can have any.
  if (Image.hasMemoryQualifier(MemoryQualifier::ReadOnly) ==
          Image.hasMemoryQualifier(MemoryQualifier::WriteOnly) &&
      Format != R32F && Format != R32I && Format != R32UI)
    error(Location, "unsupported format on read/write image", "");
  // The numbers fall into three ranges: up to 5 for float images, 6 to 9 for signed and from 10
  // for unsigned ones. Format 9 fits a signed image, but on an unsigned one 9 > 9 fails and the
  // mismatch is reported.
  bool Fits = Image.isIntegerImage()    ? Format > LastFloat && Format <= LastInt
              : Image.isUnsignedImage() ? Format > LastInt
                                        : Format <= LastFloat;
  if (!Fits)
    error(Location, "image layout format and type mismatch", "");
}

void ParseContext::checkImageAccess(Operator Op, TypedNode *Image, uint32_t Location) {
  const GlslType &Type = Image->getType();
  // The format of a parameter isn't known inside the function. It was or will be tested at each
  // call, where checkImageArgument sees the image that is passed.
  if (!isParameter(Image))
    checkImageFormat(Type, Location);
  auto Complain = [&](const char *Reason) { error(Location, Reason, ""); };
  bool IsReadOnly = Type.hasMemoryQualifier(MemoryQualifier::ReadOnly);
  bool IsWriteOnly = Type.hasMemoryQualifier(MemoryQualifier::WriteOnly);
  const OperatorKind Kind = getKind(Op);
  if (Kind == OperatorKind::ImageStore && IsReadOnly)
    Complain("invalid store on RO image");
  else if (Kind == OperatorKind::ImageLoad && IsWriteOnly)
    Complain("invalid load on WO image");
  // An atomic operation reads and writes at once, so either qualifier rules it out.
  if (Kind == OperatorKind::ImageAtomic && (IsReadOnly || IsWriteOnly))
    Complain("invalid atomic op on WO or RO image");
}

/// A function may promise more of an image than its declaration, never less.
void ParseContext::checkImageArgument(TypedNode *Image, const FunctionParameter &Parameter,
                                      uint32_t Location) {
  if (!isParameter(Image))
    checkImageFormat(Image->getType(), Location);
  // Inside the function checkImageAccess sees only the qualifiers of the parameter. If a readonly
  // image could be passed to a parameter without readonly, the function would be able to store to
  // it. The same holds for the other qualifiers here; the reverse, a stricter parameter, is
  // accepted.
  static constexpr std::pair<unsigned, const char *> Kept[] = {
      {MemoryQualifier::ReadOnly, "readonly"},
      {MemoryQualifier::WriteOnly, "writeonly"},
      {MemoryQualifier::Coherent, "coherent"},
      {MemoryQualifier::Volatile, "volatile"}};
  for (auto [Qualifier, Name] : Kept)
    if (Image->getType().hasMemoryQualifier(Qualifier) &&
        !Parameter.type->hasMemoryQualifier(Qualifier))
      error(Location, "the image has this qualifier, so the parameter must have it, too", Name);
}

// The checks run before the node is built, since they need the arguments as the shader gave them
// and building can fold them into a constant. Atomic memory and "out" arguments end the call with
// a substitute, while the checks between them only report.
TypedNode *ParseContext::addBuiltInCall(FunctionSymbol *Match, AggregateNode *Arguments,
                                        uint32_t Location) {
  Operator Op = Match->op;
  TypedNode *First = getArgument(Arguments, 0);
  if (First && getKind(Op) == OperatorKind::Atomic && checkAtomicMemory(Match, First, Location))
    return makeSubstitute(Location);
  if (Op == EOpBarrier)
    checkBarrier(Location);
  // A negative index means that no argument of this function has to be constant.
  if (First && Match->constantArgIndex >= 0)
    checkTextureOffset(Match, Arguments, Location);
  if (getKind(Op) == OperatorKind::Interpolation)
    checkInterpolant(Match, First, Location);
  // With two parameters there are only the sampler and the place, so a component can't be there.
  // The last argument is the one to test in all longer forms.
  if (Match->name.startswith("textureGather") && Match->parameters.size() > 2)
    checkGatheredComponent(Match, getArgument(Arguments, Match->parameters.size() - 1), Location);
  if (Op == EOpCalcBlockInfo &&
      !zgpu::getTargetFeatures().getWorkarounds().has(zgpu::Workaround::WACalculateBlockInfo))
    error(Location, "the GPU can't do this", Match->name);
  // Asking for the size touches no texels, so neither format nor access qualifiers matter for it.
  if (First && First->isImage() && getVersion() >= 300 && Op != EOpImageSize)
    checkImageAccess(Op, First, Location);
  if (Arguments && !checkOutArguments(Match, Arguments))
    return makeSubstitute(Location);

  TypedNode *Node;
  // One parameter makes a unary node, which can also come back as a folded constant. Functions
  // with none or several become an aggregate.
  if (Match->parameters.size() == 1) {
    Node = treeBuilder.AddUnaryMath(Op, First, Location);
    if (!Node) {
      error(First->getLine(), " wrong operand type", "Internal Error",
            "built in unary operator function.  Type: " + getNodeTypeString(First));
      return makeSubstitute(Location);
    }
  } else {
    Node = treeBuilder.setAggregateOp(Arguments, Op, Location);
  }

  // The node can be a unary one, an aggregate or a constant. A constant has no texture shape to
  // store.
  if (UnaryNode *Unary = Node->getAsUnaryNode())
    Unary->textureShape = Match->textureShape;
  else if (AggregateNode *Aggregate = Node->getAsAggregate())
    Aggregate->textureShape = Match->textureShape;
  ConstantUnionNode *Value = Node->getAsConstantUnion();
  // Read before setType, which replaces the whole type together with its qualifier. A folded call
  // such as sin(0.0) thus remains constant and can be used where a constant is required, for
  // instance as a texture offset.
  unsigned Qualifier = Value ? Value->getQualifier() : unsigned(EvqTemporary);
  Node->setType(Match->returnType);
  Node->setQualifier(Qualifier);
  return Node;
}

//===----------------------------------------------------------------------===//
// Who calls whom
//===----------------------------------------------------------------------===//

FunctionSymbol *ParseContext::checkCallGraph(FunctionSymbol *&Undefined) const {
  // NotVisited has to stay 0, because lookup() returns that for a function not yet in the map.
  enum State : uint32_t { NotVisited, OnPath, Finished };
  DenseMap<FunctionSymbol *, State> States;
  Undefined = nullptr;

  // Functions on the current path, each with the number of its next callee.
  SmallVector<std::pair<FunctionSymbol *, unsigned>, 16> Path;
  for (const auto &Caller : callGraph) {
    // A function reached from an earlier caller is finished already, so each one is walked only
    // once.
    if (States.lookup(Caller.first) != NotVisited)
      continue;
    States[Caller.first] = OnPath;
    Path.push_back({Caller.first, 0});
    while (!Path.empty()) {
      FunctionSymbol *Function = Path.back().first;
      auto Entry = callGraph.find(Function);
      // A function without an entry calls nothing of the shader and is finished at once, like one
      // whose callees have all been visited.
      if (Entry == callGraph.end() || Path.back().second == Entry->second.size()) {
        States[Function] = Finished;
        Path.pop_back();
        continue;
      }
      // The number is moved on before the callee is pushed, so the walk continues with the next
      // callee when it comes back to this function.
      FunctionSymbol *Callee = Entry->second[Path.back().second++];
      if (!Callee->defined && !Undefined)
        Undefined = Callee;
      State CalleeState = States.lookup(Callee);
      // Only a function still on the path closes a cycle. If a calls b and b calls a, then a is
      // found here. If a calls b and c and both call d, then d is already finished when c reaches
      // it, and that is no recursion.
      if (CalleeState == OnPath)
        return Callee;
      if (CalleeState == NotVisited) {
        States[Callee] = OnPath;
        Path.push_back({Callee, 0});
      }
    }
  }
  return nullptr;
}

} // namespace zcc
