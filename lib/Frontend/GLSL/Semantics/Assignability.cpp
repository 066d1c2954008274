//===- Assignability.cpp - What a shader may write ------------------------===//
//
// The target of an assignment is followed through indices, members and components down
// to its variable, whose storage qualifier decides.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NameTables.h"

using namespace llvm;

namespace zcc {

namespace {
/// Built-in outputs with a rule of their own.
enum BuiltInOutput : unsigned {
  // These numbers are compared with what getQualifier() returns, so they have to match the
  // numbering of the storage qualifiers.
  PrimitiveShadingRate = 86,
  FragColor = 87,
  FragDepth = 89,
  FragData = 90,
  SecondaryFragColor = 92,
  SecondaryFragData = 93,
  Layer = 102,
  ViewportIndex = 103,
  PrimitiveID = 104
};
} // namespace

static bool isSelection(Operator Op) {
  switch (Op) {
  case EOpIndexDirect:
  case EOpIndexIndirect:
  case EOpIndexDirectStruct:
  case EOpIndexUniformBuffer:
  case EOpIndexStorageBuffer:
    return true;
  default:
    return false;
  }
}

// Each component number gets one bit in Seen. For v.xyx the numbers are 0, 1, 0: Seen grows from 1
// to 3, and the third component finds bit 1 set. The right side must be a list of constants, as
// neither cast is tested.
static bool hasDuplicateComponents(BinaryNode *Swizzle) {
  AggregateNode *Components = Swizzle->getRight()->getAsAggregate();
  unsigned Seen = 0;
  for (IntermNode *Component : Components->getSequence()) {
    unsigned Bit = 1u << Component->getAsConstantUnion()->getCells()->value;
    if (Seen & Bit)
      return true;
    Seen |= Bit;
  }
  return false;
}

// The tessellation levels are results of the control stage, so only the evaluation stage has them
// as inputs. That is why the stage is needed beside the table of built-in variables.
static bool isReadOnlyBuiltIn(unsigned Qualifier, uint32_t Stage) {
  const BuiltInVariable *Row = findBuiltInVariable(Qualifier);
  return (Row && Row->isInput()) ||
         (Stage == GlslTessEvaluation &&
          (Qualifier == EvqTessLevelOuter || Qualifier == EvqTessLevelInner));
}

/// Why a variable with this type can't be written; empty when it can.
static std::string getReadOnlyReason(const GlslType &Type, StringRef Name, uint32_t Stage) {
  // This comes before the qualifiers, because being a specialization constant is asked of the type
  // and not of its qualifier.
  if (Type.isSpecConstant())
    return "can't modify a const";
  switch (Type.qualifier) {
  case EvqConst:
  case EvqConstIn:
    return "can't modify a const";
  case EvqAttribute:
    return "can't modify an attribute";
  case EvqVaryingIn:
    return "can't modify a varying";
  case EvqUniform:
    return "can't modify a uniform";
  case EvqUniformMember:
  case EvqUniformBuffer:
    return "can't modify a default Uniform Block member";
  case EvqInput:
  case EvqPatchInput:
  case EvqInterfaceBlockIn:
    return "can't modify an input";
  }
  const QualifierInfo *Info = getQualifierInfo(Type.qualifier);
  if (Info && Info->IsReadOnly)
    return std::string("can't modify ") + Info->MessageName;
  if (isReadOnlyBuiltIn(Type.qualifier, Stage))
    return ("can't modify " + Name).str();
  if (Type.basicType == BasicType::Void)
    return "can't modify void";
  if (Type.isSamplerOrTexture() || Type.isImage() || Type.isAtomicCounter())
    return "can't modify a sampler";
  return "";
}

// Only a constant can be judged here. Without a value, or with one that isn't constant, Flags
// stays 0 and no problem is found. Bits 1 and 2 exclude each other, as do 4 and 8: a value of 5
// passes both tests, 3 fails the first and 12 the second.
static const char *getShadingRateProblem(TypedNode *Value) {
  ConstantUnionNode *Constant = Value ? Value->getAsConstantUnion() : nullptr;
  uint32_t Flags = Constant ? Constant->getCells()->value : 0;
  if ((Flags & 3) == 3)
    return "gl_PrimitiveShadingRateEXT cannot contain gl_ShadingRateFlag2VerticalPixelsEXT and "
           "gl_ShadingRateFlag4VerticalPixelsEXT simultaneously, only one vertical flag is allowed";
  if ((Flags & 12) == 12)
    return "gl_PrimitiveShadingRateEXT cannot contain gl_ShadingRateFlag2HorizontalPixelsEXT and "
           "gl_ShadingRateFlag4HorizontalPixelsEXT simultaneously, only one horizontal flag is "
           "allowed";
  return "";
}

// True means that the target can't be written, so callers treat true as failure. A node that is
// missing or has no type gives true without a message, and a substitute gives false to keep
// further errors away.
bool ParseContext::validateAssignable(uint32_t Location, StringRef Op, IntermNode *Node,
                                      TypedNode *Right) {
  TypedNode *Target = Node ? Node->getAsTyped() : nullptr;
  if (!Target)
    return true;
  if (Target->isSubstitute)
    return false;

  bool IsWholeVariable = true;
  // Within a buffer a member can be read-only, or the whole block.
  bool IsReadOnly = false;
  auto NoteMember = [&] {
    // For an image, readonly speaks of its texels and not of the variable. Assigning to an image
    // is refused by getReadOnlyReason instead.
    IsReadOnly |=
        !Target->isImage() && Target->getType().hasMemoryQualifier(MemoryQualifier::ReadOnly);
  };
  // The full expression is noted before the loop and each parent after a step, so readonly counts
  // wherever it stands between the member and the block.
  NoteMember();
  while (BinaryNode *Binary = Target->getAsBinaryNode()) {
    if (Binary->getOp() == EOpVectorSwizzle) {
      // Swizzles can be nested, so each level on the way down is tested, not only the outermost.
      if (hasDuplicateComponents(Binary)) {
        error(Location, " l-value of swizzle cannot have duplicate components", Op);
        return true;
      }
    } else if (!isSelection(Binary->getOp())) {
      // The result of any other operator has no variable behind it. Target stays on that node,
      // Symbol becomes null and the end of the function reports it.
      break;
    }
    Target = Binary->getLeft();
    IsWholeVariable = false;
    if (!Target)
      return true;
    NoteMember();
  }
  // The value on the right belongs to the whole variable only when nothing was selected. For a
  // part of it the flags test would look at the wrong value.
  if (!IsWholeVariable)
    Right = nullptr;

  SymbolNode *Symbol = Target->getAsSymbolNode();

  std::string Reason;
  switch (Target->getQualifier()) {
  case PrimitiveShadingRate:
    Reason = getShadingRateProblem(Right);
    break;
  case FragColor:
  case SecondaryFragColor:
    // The two flags live in the context and outlast this call. After a write to gl_FragColor, a
    // later gl_FragData[0] = c is followed down to gl_FragData, finds colourWritten set and is
    // refused.
    if (dataArrayWritten)
      Reason = "can't write gl_FragColor or gl_SecondaryFragColorEXT while gl_FragData or "
               "gl_SecondaryFragDataEXThas been written";
    else
      colourWritten = true;
    break;
  case FragData:
  case SecondaryFragData:
    if (colourWritten)
      Reason = "can't write gl_FragData or gl_SecondaryFragDataEXT while gl_FragColor or "
               "gl_SecondaryFragColorEXThas been written";
    else
      dataArrayWritten = true;
    break;
  case FragDepth:
    if (stage == GlslFragment && fragmentLayout.earlyFragmentTests)
      Reason = "can't statically write to gl_FragDepth when early_fragment_tests is set";
    break;
  case Layer:
  case ViewportIndex:
  case PrimitiveID:
    if (stage != GlslGeometry)
      Reason = std::string("can't modify ") + getQualifierName(Target->getQualifier());
    break;
  default:
    Reason = getReadOnlyReason(Target->getType(), Symbol ? Symbol->getSymbol() : "", stage);
  }

  // A reason found from the qualifier is more precise and is kept. This one is only used when
  // there is no other.
  if (Reason.empty() && IsReadOnly)
    Reason = "can't modify a readonly buffer";
  // A writable type isn't enough. Something like a + b has no reason against it but no variable
  // either, and gets the message without a reason.
  if (Reason.empty() && Symbol)
    return false;
  if (Reason.empty())
    error(Location, " l-value required", Op);
  else if (Symbol)
    error(Location, " l-value required", Op, "\"" + Symbol->getSymbol() + "\" (" + Reason + ")");
  else
    error(Location, " l-value required", Op, "(" + Reason + ")");
  return true;
}

} // namespace zcc
