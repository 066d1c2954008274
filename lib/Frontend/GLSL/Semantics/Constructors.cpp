//===- Constructors.cpp - Types used like functions -----------------------===//
//
//   vec4(v.xy, 0, 1)     float[](1.0, 2.0)     Light(position, colour)
//
// First the arguments are tested: whether they are enough, and not more than the type
// takes. Then each is converted to what the type holds. A constructor whose arguments
// are all constant is a constant.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

// Checks and builds constructor expressions. validateConstructorArguments works on the call's
// parameter types, gives errors by returning true, and leaves the result type in its reference
// parameter, with array sizes and the const qualifier filled in. addConstructor works on the
// argument nodes: it converts them in place, turns the list into a constructor node and hands that
// to foldConstantConstructor, which replaces it by a constant when every argument is a constant
// node. addConstructor indexes structure fields by argument position, so it relies on the count
// having been tested first.
static bool isMatrixConstructor(Operator Op) {
  return getKind(Op) == OperatorKind::MatrixConstructor;
}

//===----------------------------------------------------------------------===//
// Amounts
//===----------------------------------------------------------------------===//

/// Whether dimensions agree. Those that are 0 are open.
static bool matches(ArrayRef<uint32_t> Wanted, ArrayRef<uint32_t> Given) {
  // The sizes are compared first because zip stops at the shorter list. Wanted {0, 3} accepts {2,
  // 3} but not {2, 4} or {3}.
  return Wanted.size() == Given.size() && all_of(zip(Wanted, Given), [](auto Pair) {
           return !std::get<0>(Pair) || std::get<0>(Pair) == std::get<1>(Pair);
         });
}

/// Gives an array without a size as many elements as there are arguments.
bool ParseContext::checkArrayConstructor(uint32_t Location, const FunctionSymbol *Call,
                                         GlslType &Type) {
  auto Dimensions = getDimensions(Type);
  auto FirstArgument = getDimensions(*Call->parameters.front().type);
  uint32_t Count = Call->parameters.size();

  // The copy of an array.
  if (Count == 1 && matches(Dimensions, FirstArgument)) {
    setDimensions(Type, FirstArgument);
    return false;
  }
  ArrayRef<uint32_t> Inner = makeArrayRef(Dimensions).drop_front();
  // Inner may have open dimensions, so matching it is not enough: the arguments must also agree
  // with the first one, or the elements would differ in size.
  bool AllFit = all_of(Call->parameters, [&](const FunctionParameter &Argument) {
    return matches(Inner, getDimensions(*Argument.type)) &&
           getDimensions(*Argument.type) == FirstArgument;
  });
  if ((Dimensions.front() && Dimensions.front() != Count) || !AllFit) {
    error(Location, "array constructor needs one argument per array element", "constructor");
    return true;
  }
  // The outermost dimension comes first. For float[][2](a, b) with two float[2] arguments, {2}
  // becomes {2, 2}.
  FirstArgument.insert(FirstArgument.begin(), Count);
  setDimensions(Type, FirstArgument);
  return false;
}

/// `isampler2D` takes an `itexture2D`, and so does every other kind. Shadows are up to the sampler.
static bool isTextureWithSampler(ArrayRef<FunctionParameter> Arguments, const GlslType &Type) {
  if (Arguments.size() != 2)
    return false;
  const GlslType &Texture = *Arguments[0].type, &Sampler = *Arguments[1].type;
  if (!Texture.isTexture() || Texture.isArray() || !Sampler.isSeparateSampler() ||
      Sampler.isArray())
    return false;
  // Indexed by basic type, so the entries of BasicTypes.def must stay in the order of the
  // enumerators.
  static constexpr const char *Names[] = {
#define BASIC_TYPE(Code, Name, PrintedName, Mangled, Kind, Dimension) Name,
#include "Symbols/BasicTypes.def"
  };
  // The texture's name is derived from the sampler's: "isampler2D" splits into "i" and "2D",
  // giving "itexture2D". "sampler2DShadow" loses its suffix and gives "texture2D".
  auto [Before, After] = StringRef(Names[Type.basicType]).split("sampler");
  After.consume_back("Shadow");
  return Names[Texture.basicType] == (Before + "texture" + After).str();
}

bool ParseContext::validateConstructorArguments(uint32_t Location, TypedNode *First,
                                                FunctionSymbol *Call, GlslType &Type) {
  // True means refused, so each caller can return the result directly.
  auto Refuse = [&](const char *Reason) {
    error(Location, Reason, "constructor");
    return true;
  };
  Operator Op = Call->op;
  Type = Call->returnType;
  unsigned Size = getObjectSize(Type);
  unsigned Total = 0;
  bool AllConst = true, HasMatrix = false, IsFull = false, HasTooMany = false;
  for (const FunctionParameter &Argument : Call->parameters) {
    // IsFull still describes the arguments before this one. An argument may overrun the end but
    // not begin after it: vec3(vec2, vec2) passes with totals 2 and 4, while vec3(vec2, float,
    // float) is full at 3 and refuses the last.
    HasTooMany |= IsFull;
    // Saturating, since a sum that wrapped round would look like too little data.
    Total = SaturatingAdd(Total, getObjectSize(*Argument.type));
    IsFull |=
        Op != EOpConstructStruct && Op != EOpConstructSampler && !Type.isArray() && Total >= Size;
    AllConst &= Argument.type->qualifier == EvqConst;
    HasMatrix |= Argument.type->isMatrix();
  }
  // Set before arrays branch off, so that an array of constants is constant too.
  if (AllConst)
    Type.qualifier = EvqConst;

  if (Type.isArray())
    return checkArrayConstructor(Location, Call, Type);
  if (Op == EOpConstructSampler && !isTextureWithSampler(Call->parameters, Type))
    return Refuse("a sampler is made of a texture of its kind and a sampler");
  if (HasTooMany)
    return Refuse("too many arguments");
  unsigned Count = Call->parameters.size();
  if (Op == EOpConstructStruct && Type.structure && Count != Type.structure->size())
    return Refuse("Number of constructor parameters does not match the number of structure fields");
  // A structure gets no exception here, even for a single scalar. mat3(mat2) passes with 4 of 9
  // components, and fillMatrix supplies the others.
  if (Op != EOpConstructSampler && Total < Size) {
    // One scalar fills a vector or a diagonal; any matrix goes into any other.
    bool Suffices =
        Op != EOpConstructStruct &&
        (Total == 1 || (isMatrixConstructor(Op) && Count == 1 && First && First->isMatrix()));
    if (!Suffices)
      return Refuse("not enough data provided for construction");
  }
  if (isMatrixConstructor(Op) && Count > 1 && HasMatrix)
    return Refuse("if a matrix argument is given to a matrix constructor, it is an error to have "
                  "any other arguments.");
  if (!First)
    return Refuse("constructor argument does not have a type");
  for (const FunctionParameter &Argument : Call->parameters) {
    const GlslType &A = *Argument.type;
    // Structures are not exempt from this test, unlike the one for yuvCscStandardEXT below.
    if (Op != EOpConstructSampler && (A.isSamplerOrTexture() || A.isImage() || A.isAtomicCounter()))
      return Refuse("cannot convert a sampler");
    if (A.basicType == BasicType::Void)
      return Refuse("cannot convert a void");
    if (Op != EOpConstructStruct && A.basicType == BasicType::YuvCscStandard)
      return Refuse("cannot convert a yuvCscStandardEXT");
  }
  return false;
}

//===----------------------------------------------------------------------===//
// Conversions
//===----------------------------------------------------------------------===//

/// The constructor of the type's components.
static Operator getComponentConversion(Operator Op) {
  switch (Op) {
  case EOpConstructInt:
  case EOpConstructIVec2:
  case EOpConstructIVec3:
  case EOpConstructIVec4:
    return EOpConstructInt;
  case EOpConstructUInt:
  case EOpConstructUVec2:
  case EOpConstructUVec3:
  case EOpConstructUVec4:
    return EOpConstructUInt;
  case EOpConstructBool:
  case EOpConstructBVec2:
  case EOpConstructBVec3:
  case EOpConstructBVec4:
    return EOpConstructBool;
  // Matrices and float vectors end here, as does any constructor not listed above.
  default:
    return EOpConstructFloat;
  }
}

TypedNode *ParseContext::convertBuiltInArgument(TypedNode *Argument, Operator Op) {
  // A substitute passes through without a further error; addConstructor then makes the whole
  // constructor a substitute.
  if (Argument->isSubstitute)
    return Argument;
  if (!isConstructor(Op)) {
    error(Argument->getLine(), "unsupported construction", "");
    return nullptr;
  }
  // Only the component type is asked for, int for an ivec4; putting the components together is
  // left to the constructor node.
  TypedNode *Converted =
      treeBuilder.AddUnaryMath(getComponentConversion(Op), Argument, Argument->getLine());
  if (!Converted)
    error(Argument->getLine(), "can't convert", "constructor");
  return Converted;
}

TypedNode *ParseContext::convertStructOrArrayArgument(TypedNode *Argument, const GlslType &Expected,
                                                      unsigned Number) {
  if (Argument->isSubstitute)
    return Argument;
  TypedNode *Converted = treeBuilder.convertNode(EOpAssign, Expected, Argument);
  // A conversion that succeeds may still yield another type, so the result is compared with the
  // exact one wanted.
  if (Converted && Converted->getType() == Expected)
    return Converted;
  error(Argument->getLine(), "", "constructor",
        "cannot convert parameter " + Twine(Number) + " from '" + getNodeTypeString(Argument) +
            "' to '" + getValueTypeString(Expected) + "'");
  return nullptr;
}

//===----------------------------------------------------------------------===//
// Constant constructors
//===----------------------------------------------------------------------===//

/// A matrix out of one argument: a diagonal, or the part that both matrices have.
static void fillMatrix(ConstantUnion *Cells, const GlslType &Type, ConstantUnionNode *Argument) {
  const GlslType &Source = Argument->getType();
  for (unsigned Column = 0; Column < unsigned(Type.nominalSize); ++Column)
    for (unsigned Row = 0; Row < Type.matrixRows; ++Row) {
      ConstantUnion &Cell = Cells[Column * Type.matrixRows + Row];
      if (Source.isMatrix() && Column < unsigned(Source.nominalSize) && Row < Source.matrixRows)
        Cell = Argument->getCells()[Column * Source.matrixRows + Row];
      else if (Column != Row)
        Cell = ConstantUnion::getFloat(0);
      else
        Cell = Source.isMatrix() ? ConstantUnion::getFloat(1) : *Argument->getCells();
    }
}

TypedNode *ParseContext::foldConstantConstructor(AggregateNode *Constructor, const GlslType &Type) {
  // Done before the early return, so a constructor that can't be folded has its type as well.
  Constructor->setType(Type);
  auto &Arguments = Constructor->getSequence();
  if (Constructor->getOp() == EOpConstructSampler ||
      !all_of(Arguments, [](IntermNode *N) { return N->getAsConstantUnion(); }))
    return Constructor;

  unsigned Count = getObjectSize(Type);
  ConstantUnion *Cells = newConstantCells(Count);
  auto *First = Arguments.front()->getAsConstantUnion();
  bool IsSingle = Arguments.size() == 1;
  unsigned FirstSize = getObjectSize(First->getType());
  // mat2(vec4) is not caught here: its four components are copied in order below.
  if (IsSingle && Type.isMatrix() && !Type.isArray() && (First->isMatrix() || FirstSize == 1)) {
    fillMatrix(Cells, Type, First);
  } else if (IsSingle && FirstSize == 1) {
    std::fill_n(Cells, Count, *First->getCells());
  } else {
    unsigned Next = 0;
    for (IntermNode *Argument : Arguments) {
      ConstantUnionNode *Constant = Argument->getAsConstantUnion();
      // The last argument is cut off at the end: vec3(vec2(1, 2), vec2(3, 4)) takes two cells,
      // then one, giving 1, 2, 3. Next never passes Count, so the subtraction can't wrap.
      unsigned Size = std::min(getObjectSize(Constant->getType()), Count - Next);
      std::copy_n(Constant->getCells(), Size, Cells + Next);
      Next += Size;
    }
  }
  return treeBuilder.makeConstantNode(Cells, Type, Constructor->getLine());
}

//===----------------------------------------------------------------------===//
// The constructor
//===----------------------------------------------------------------------===//

TypedNode *ParseContext::addConstructor(IntermNode *Node, const GlslType &Type, Operator Op,
                                        uint32_t Location) {
  AggregateNode *List = Node->getAsAggregate();
  // Only an aggregate without an operator is an argument list. Any other, such as a constructor in
  // vec4(vec2(1), 0, 1) standing alone, is itself one argument and gets wrapped.
  if (!List || List->getOp() != EOpNull)
    List = treeBuilder.wrapInAggregate(Node, Location);
  auto &Arguments = List->getSequence();

  if (Type.isArray() && Arguments.size() == 1 && Arguments[0]->getAsTyped()->getType() == Type)
    return Arguments[0]->getAsTyped();

  GlslType Element = Type.isArray() ? Type.getArrayElementType() : Type;
  for (unsigned I = 0; I < Arguments.size(); ++I) {
    TypedNode *Argument = Arguments[I]->getAsTyped();
    // The texture and the sampler go into the node unconverted.
    if (Op == EOpConstructSampler)
      break;
    // Arrays are tested first, so an array of structures converts whole elements and not fields.
    TypedNode *Converted =
        Type.isArray() ? convertStructOrArrayArgument(Argument, Element, I + 1)
        : Op == EOpConstructStruct
            ? convertStructOrArrayArgument(Argument, *(*Type.structure)[I].type, I + 1)
            : convertBuiltInArgument(Argument, Op);
    // A null result has had its error reported by the conversion.
    if (!Converted || Converted->isSubstitute)
      return makeSubstitute(Location);
    // A conversion can be all that there is to do.
    if (Arguments.size() == 1 && Converted != Argument && Converted->getType() == Type)
      return Converted;
    Arguments[I] = Converted;
  }
  AggregateNode *Constructor = treeBuilder.setAggregateOp(List, Op, Location)->getAsAggregate();
  return foldConstantConstructor(Constructor, Type);
}

} // namespace zcc
