//===- TreeDump.cpp - The syntax tree as text -----------------------------===//
//
// One line a node, indented by its depth, behind the place in the source:
//
//   0:17          Assign = (float) (mediump)
//   0:17            'alpha' (float) (mediump)
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/TextureShape.h"
#include "Frontend/GLSL/Semantics/Tree.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/ADT/Twine.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zcc {

// The words come out in reading order: qualifier, array, shape, basic type, and then the sizes if
// there is more than one dimension. With nominalSize 3 and matrixRows 2 the shape reads "3X2
// matrix of ". The result is cut to 99 characters, so a type with many dimensions can lose its
// last sizes.
std::string getCompleteTypeString(const GlslType &Type) {
  std::string Text;
  raw_string_ostream OS(Text);
  if (Type.qualifier >= EvqConst)
    OS << getQualifierName(Type.qualifier) << ' ';
  if (Type.isArray())
    OS << "array of ";
  if (Type.isMatrix())
    OS << int(Type.nominalSize) << 'X' << Type.matrixRows << " matrix of ";
  else if (Type.isVector())
    OS << int(Type.nominalSize) << "-component vector of ";
  OS << getBasicTypeName(Type.basicType);
  // Arrays of arrays mostly differ in their sizes.
  if (const auto Sizes = getDimensions(Type); Sizes.size() > 1)
    for (uint32_t Size : Sizes)
      OS << '[' << Size << ']';
  return OS.str().substr(0, 99);
}

namespace {

struct OperatorTexts {
  const char *Unary = "", *Binary = "", *Aggregate = "";
};

/// "Texture2dProjLod", by the sampler and the shape.
std::string getTextureText(AggregateNode *Node) {
  // The sampler is the first operand, so the sequence must not be empty. For "sampler2DShadow" the
  // split leaves "2DShadow", which keeps its capital because only the bare kinds 2D and 3D are
  // changed.
  StringRef Kind = getBasicTypeName(Node->getSequence().front()->getAsTyped()->getBasicType());
  Kind = Kind.split("sampler").second;
  std::string Text = ("Texture" + (Kind == "2D" ? "2d" : Kind == "3D" ? "3d" : Kind)).str();
  // The order of the rows is the order of the words. A 2DShadow sampler with the Grad and Offset
  // bits gives "Texture2DShadowGradOffset"; with those rows swapped, the case for it below would
  // no longer match.
  static constexpr std::pair<uint32_t, const char *> Parts[] = {
      {TextureShape::Gather, "Gather"}, {TextureShape::Fetch, "Fetch"},
      {TextureShape::Size, "Size"},     {TextureShape::Proj, "Proj"},
      {TextureShape::Lod, "Lod"},       {TextureShape::Grad, "Grad"},
      {TextureShape::Offset, "Offset"}};
  for (auto [Bit, Word] : Parts)
    if (Node->textureShape & Bit)
      Text += Word;
  // Readers of dumps know these by other names.
  return StringSwitch<std::string>(Text)
      .Case("TextureCubeShadowGrad", "Texture2DShadowCubeGrad")
      .Case("Texture2DShadowGradOffset", "Texture2DShadowgradOffset")
      .Case("Texture2DArrayShadowGradOffset", "Texture2DShadowArrayGradOffset")
      .Default(Text);
}

OperatorTexts getTexts(Operator Op) {
  switch (Op) {
#define OPERATOR(Code, Name, Kind, Unary, Binary, Aggregate)                                       \
  case Name:                                                                                       \
    return {Unary, Binary, Aggregate};
#include "Frontend/Builder/Operators.def"
  }
  // Reached by an operator without a row. The empty texts make the visitors fall back to words
  // such as "<unknown unary op>".
  return {};
}

const char *getPrecisionWord(const TypedNode *Node) {
  switch (Node->getNodePrecision()) {
  case EvpqLow:
    return "lowp";
  case EvpqMedium:
    return "mediump";
  case EvpqHigh:
    return "highp";
  default:
    return "undefined";
  }
}

// Visitors that return true leave the children to the traversal. Those for selections, loops and
// branches walk the children themselves, to put titles between them, and return false so that
// nothing is dumped twice.
struct Dumper : TreeTraverser {
  explicit Dumper(raw_ostream &OS) : OS(OS) {
    visitSymbol = [](SymbolNode *N, TreeTraverser *T) { get(T).dump(N); };
    visitConstantUnion = [](ConstantUnionNode *N, TreeTraverser *T) { get(T).dump(N); };
    visitBinary = [](bool, BinaryNode *N, TreeTraverser *T) {
      const char *Text = getTexts(N->getOp()).Binary;
      return get(T).dumpOperator(N, *Text ? Text : "<unknown binary op>");
    };
    visitUnary = [](bool, UnaryNode *N, TreeTraverser *T) {
      const char *Text = getTexts(N->getOp()).Unary;
      return get(T).dumpOperator(N, *Text ? Text : "<unknown unary op>");
    };
    visitAggregate = [](bool, AggregateNode *N, TreeTraverser *T) { return get(T).dump(N); };
    visitSelection = [](bool, SelectionNode *N, TreeTraverser *T) { return get(T).dump(N); };
    visitLoop = [](bool, LoopNode *N, TreeTraverser *T) { return get(T).dump(N); };
    visitBranch = [](bool, BranchNode *N, TreeTraverser *T) { return get(T).dump(N); };
  }

private:
  static Dumper &get(TreeTraverser *T) { return *static_cast<Dumper *>(T); }

  /// In a row of ten thousand operators, each is one deeper. Nobody reads such columns, which
  /// together have gigabytes.
  static constexpr uint32_t MostIndentedLevels = 100;

  raw_ostream &begin(IntermNode *Node) {
    std::string Place = std::to_string(Node->getStringNumber()) + ":";
    Place += Node->getLineNumber() ? std::to_string(Node->getLineNumber()) : "? ";
    OS << Place;
    // The sizes are unsigned, so the test keeps 6 - size from wrapping to a huge indent when the
    // place is longer than six characters.
    return OS.indent((Place.size() < 6 ? 6 - Place.size() : 0) +
                     2 * std::min(depth, MostIndentedLevels));
  }

  // Text is written out before the return, so callers may build the Twine from temporaries.
  bool dumpOperator(TypedNode *Node, const Twine &Text) {
    begin(Node) << Text << " (" << getCompleteTypeString(Node->getType()) << ") ("
                << getPrecisionWord(Node) << ")\n";
    return true;
  }

  void dump(SymbolNode *Node) { dumpOperator(Node, "'" + Node->getSymbol() + "'"); }

  void dump(ConstantUnionNode *Node) {
    // One line a cell, worded by the cell's own type and not the node's. The node must hold at
    // least as many cells as getObjectSize gives.
    unsigned Count = getObjectSize(Node->getType());
    for (const ConstantUnion &Cell : makeArrayRef(Node->getCells(), Count)) {
      switch (Cell.type) {
      case BasicType::Float:
        begin(Node) << format("%f", Cell.asFloat()) << " (const float)\n";
        break;
      case BasicType::Int:
      case BasicType::UInt:
        begin(Node) << Cell.asInt() << " (const int)\n";
        break;
      case BasicType::Bool:
        begin(Node) << (Cell.asBool() ? "true" : "false") << " (const bool)\n";
        break;
      }
    }
  }

  bool dump(AggregateNode *Node) {
    switch (Node->getOp()) {
    // A list that setAggregateOp never named. The result is still true, so its children appear
    // below the error.
    case EOpNull:
      OS << "ERROR: node is still EOpNull!\n";
      return true;
    case EOpSequence:
    case EOpComma:
      begin(Node) << getTexts(Node->getOp()).Aggregate << "\n";
      return true;
    case EOpFunction:
      begin(Node) << "Function - " << getBasicTypeName(Node->getBasicType()) << ' '
                  << Node->getName() << "\n";
      return true;
    case EOpFunctionCall:
      return dumpOperator(Node, "Function Call: " + Node->getName());
    case EOpParameters:
      begin(Node) << "Function Parameters:  (" << getPrecisionWord(Node) << ")\n";
      return true;
    case EOpTexture:
      return dumpOperator(Node, getTextureText(Node));
    default:
      const char *Text = getTexts(Node->getOp()).Aggregate;
      return dumpOperator(Node, *Text ? Text : "Bad aggregation op");
    }
  }

  /// A child behind a line that says what it is.
  void dumpChild(IntermNode *Parent, const char *Title, IntermNode *Child) {
    // The title takes the parent's place in the source because Child may be null; then the title
    // stands alone.
    begin(Parent) << Title << "\n";
    if (Child)
      Child->traverse(*this);
  }

  bool dump(SelectionNode *Node) {
    const uint32_t Outer = depth;
    // A chain of else-ifs is walked in a loop and not by recursion, so its length doesn't cost
    // stack. Every node in the row must be a selection.
    for (IntermNode *Next = Node; Next; Next = Next->getNextInRow()) {
      Node = Next->getAsSelectionNode();
      begin(Node) << "Test condition and select (" << getCompleteTypeString(Node->getType())
                  << ")\n";
      // Not undone in the loop: in a row of three, the tests stand at Outer, Outer + 1 and Outer +
      // 2, as if nested, and depth ends at Outer + 3.
      ++depth;
      dumpChild(Node, "Condition", Node->getCondition());
      dumpChild(Node, Node->getTrueBlock() ? "true case" : "true case is null",
                Node->getTrueBlock());
      // When another selection follows in the row, only the title is printed here, since the next
      // round dumps that selection. Passing the false block as well would print it twice.
      if (Node->getFalseBlock())
        dumpChild(Node, "false case", Node->getNextInRow() ? nullptr : Node->getFalseBlock());
    }
    depth = Outer;
    return false;
  }

  bool dump(LoopNode *Node) {
    begin(Node) << "Loop with condition " << (Node->isTestFirst() ? "" : "not ")
                << "tested first\n";
    ++depth;
    dumpChild(Node, Node->getCondition() ? "Loop Condition" : "No loop condition",
              Node->getCondition());
    dumpChild(Node, Node->getBody() ? "Loop Body" : "No loop body", Node->getBody());
    if (Node->getTerminal())
      dumpChild(Node, "Loop Terminal Expression", Node->getTerminal());
    --depth;
    return false;
  }

  bool dump(BranchNode *Node) {
    const char *Text = "Branch: Unknown Branch";
    switch (Node->getFlowOp()) {
    case EOpKill:
      Text = "Branch: Kill";
      break;
    case EOpReturn:
      Text = "Branch: Return";
      break;
    case EOpBreak:
      Text = "Branch: Break";
      break;
    case EOpContinue:
      Text = "Branch: Continue";
      break;
    default:
      break;
    }
    begin(Node) << Text << (Node->getExpression() ? " with expression\n" : "\n");
    if (Node->getExpression()) {
      ++depth;
      Node->getExpression()->traverse(*this);
      --depth;
    }
    return false;
  }

  raw_ostream &OS;
};

} // namespace

// A null root gives an empty string.
std::string getTreeText(IntermNode *Root) {
  std::string Text;
  raw_string_ostream OS(Text);
  Dumper D(OS);
  if (Root)
    Root->traverse(D);
  return OS.str();
}

// Writes to BaseName with ".ast" appended. Without a root or a name, or when the file can't be
// opened, it returns silently.
void dumpTree(IntermNode *Root, const char *BaseName) {
  if (!Root || !BaseName)
    return;
  std::error_code Error;
  raw_fd_ostream File(std::string(BaseName) + ".ast", Error, sys::fs::OF_Text);
  if (Error)
    return;
  File << getTreeText(Root);
  // The destructor of raw_fd_ostream ends the program if an error is still pending. Closing first
  // flushes the text, so a write error, such as a full disk, has shown up before clear_error drops
  // it.
  File.close();
  File.clear_error();
}

} // namespace zcc
