//===- Checks.cpp - What expressions and statements may be ----------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/SmallSet.h"

using namespace llvm;

namespace zcc {

// The checks below return true after a failure, and they accept a node with isSubstitute set. A
// float 0 marked this way can stand where an expression was refused, and the same mistake isn't
// reported again by the next check.
TypedNode *ParseContext::makeSubstitute(uint32_t Location) {
  TypedNode *Node = treeBuilder.makeScalarConstant(ConstantUnion::getFloat(0), Location);
  Node->isSubstitute = true;
  return Node;
}

//===----------------------------------------------------------------------===//
// Kinds of expressions
//===----------------------------------------------------------------------===//

bool ParseContext::requireConstant(TypedNode *Node) {
  // Without a node there is no line to report, so the failure is returned silently.
  if (!Node)
    return true;
  // For Vulkan every expression passes, so a false result doesn't prove that the node has a
  // constant value.
  if (Node->isSubstitute || Node->getQualifier() == EvqConst || isVulkan())
    return false;
  error(Node->getLine(), "constant expression required", "");
  // Marked only after the message: the next check of this node then passes, although this call
  // still returns true.
  Node->isSubstitute = true;
  return true;
}

bool ParseContext::requireIntegerScalar(TypedNode *Node, StringRef Token) {
  if (!Node)
    return true;
  // Signed and unsigned both count. Unlike requireConstant, a failure leaves the node unmarked, so
  // checking it again reports it again.
  bool IsInteger =
      Node->getBasicType() == BasicType::Int || Node->getBasicType() == BasicType::UInt;
  if (Node->isSubstitute || (IsInteger && Node->isScalar() && !Node->isArray()))
    return false;
  error(Node->getLine(), "integer expression required", Token);
  return true;
}

// A missing node is an error with a message here, which is why the location comes as a parameter
// and not from the node.
bool ParseContext::requireBoolScalar(uint32_t Location, TypedNode *Node) {
  if (Node && (Node->isSubstitute ||
               (Node->getBasicType() == BasicType::Bool && !Node->isArray() && Node->isScalar())))
    return false;
  error(Location, "boolean expression expected", "");
  return true;
}

bool ParseContext::requireBoolType(uint32_t Location, const ParsedType &Type) {
  // Sizes 0 and 1 both pass as a scalar; a size of 2 or more is refused.
  if (Type.basicType == BasicType::Bool && !Type.isMatrix && !Type.isArray && Type.size < 2)
    return false;
  error(Location, "boolean expression expected", "");
  return true;
}

//===----------------------------------------------------------------------===//
// Places and types of declarations
//===----------------------------------------------------------------------===//

bool ParseContext::requireGlobalScope(uint32_t Location, bool AtGlobalScope, StringRef Token) {
  if (!AtGlobalScope)
    error(Location, "only allowed at global scope", Token);
  return !AtGlobalScope;
}

bool ParseContext::rejectVoidType(uint32_t Location, StringRef Token, const ParsedType &Type) {
  if (Type.basicType != BasicType::Void)
    return false;
  error(Location, "illegal use of type 'void'", Token);
  return true;
}

// The shader stage isn't asked here, so this is to be called for compute shaders only. Qualifiers
// other than EvqInput and EvqOutput pass.
bool ParseContext::rejectComputeInterface(uint32_t Location, const ParsedType &Type) {
  if (Type.qualifier != EvqInput && Type.qualifier != EvqOutput)
    return false;
  error(Location, "compute shader cannot have user-defined input/output", "");
  return true;
}

bool ParseContext::isNonPrecisionMemberQualifier(const ParsedType &Type) const {
  // The whole mask is compared, so the precision bit together with another bit still gives true,
  // while an empty mask or bit 0 alone gives false.
  return Type.qualifierMask > 1 && Type.qualifierMask != 1u << PrecisionCategory;
}

bool ParseContext::requireLegacyExtension(uint32_t Location, StringRef Extension) {
  // Other extension names pass unexamined; only this one depends on a switch of the context.
  if (Extension != "GL_AMD_flat_varying" || flatVaryingEnabled)
    return false;
  error(Location, "parse error (GL_AMD_flat_varying not enabled)", "");
  return true;
}

bool ParseContext::checkQualifierPair(uint32_t Location, StringRef Token, const ParsedType &First,
                                      const ParsedType &Second) {
  if (First.flat == Second.flat) {
    if (First.invariant != Second.invariant && First.precise != Second.precise)
      return false;
    error(Location, "multiple same type qualifiers not allowed", Token);
    return true;
  }
  if (First.smooth == Second.smooth || First.noperspective == Second.noperspective ||
      (First.invariant != Second.invariant && First.precise != Second.precise))
    return false;
  error(Location, "Interpolation qualifiers mismatch", Token);
  return true;
}

//===----------------------------------------------------------------------===//
// Switch
//===----------------------------------------------------------------------===//

bool ParseContext::validateSwitchBody(AggregateNode *Body) {
  // An empty switch has neither a first nor a last statement, so it must leave before front() and
  // back() are used.
  if (!Body || Body->getSequence().empty())
    return false;
  auto Refuse = [&](IntermNode *Place, const char *Reason) {
    error(Place->getLine(), Reason, "");
    return true;
  };
  // The message goes to the line of the body, as the first statement is the one that lacks a
  // label.
  if (!getAsLabel(Body->getSequence().front()))
    return Refuse(
        Body, "No statements are allowed in a switch statement before the first case statement");
  if (BranchNode *Last = getAsLabel(Body->getSequence().back()))
    return Refuse(
        Last,
        "It is an error to have no statement between a label and the end of the switch statement");

  SmallSet<int32_t, 16> Values;
  // Only the direct statements of the body are visited; labels inside nested statements aren't
  // compared with these.
  for (IntermNode *Node : Body->getSequence()) {
    BranchNode *Label = getAsLabel(Node);
    // A label that isn't a case has no value to compare.
    if (!Label || Label->getFlowOp() != EOpCase)
      continue;
    ConstantUnionNode *Value =
        Label->getExpression() ? Label->getExpression()->getAsConstantUnion() : nullptr;
    // The insertion tells whether the value was new. With case 3, case 5, case 3 the third
    // insertion fails, and that label is the one reported.
    const bool IsNew = Values.insert(Value ? Value->getCells()->asInt() : 0).second;
    // While the context is provisional a repeated value is let through without a message.
    if (!IsNew && !isProvisional())
      return Refuse(Label, "Duplicated constant expression in a case label");
  }
  return false;
}

//===----------------------------------------------------------------------===//
// Shifts
//===----------------------------------------------------------------------===//

TypedNode *ParseContext::matchShiftOperandSign(TypedNode *Left, TypedNode *Right,
                                               uint32_t Location) {
  ConstantUnionNode *L = Left ? Left->getAsConstantUnion() : nullptr;
  ConstantUnionNode *R = Right ? Right->getAsConstantUnion() : nullptr;
  // Only two constants of different types go on. In all other cases the right operand comes back
  // as it was.
  if (!L || !R || L->getBasicType() == R->getBasicType())
    return Right;
  auto IsInteger = [](TypedNode *N) {
    return N->getBasicType() == BasicType::Int || N->getBasicType() == BasicType::UInt;
  };
  if (!IsInteger(L) || !IsInteger(R))
    return Right;
  // What is left is one Int and one UInt. In 1 << 3u the count becomes an Int 3 to match the left
  // side. The caller has to use the returned node.
  return treeBuilder.convertConstantNode(L->getBasicType(), R);
}

} // namespace zcc
