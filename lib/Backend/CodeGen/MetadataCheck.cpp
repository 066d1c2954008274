//===- MetadataCheck.cpp - Is the module's metadata as we read it? --------===//
//
// Front ends and the linker leave lists in the module and marks on instructions.
// Many passes read them and rely on their form. It is checked here, once and before
// all of them, so that whoever wrote a wrong one learns which it is:
//
//   !zgpu.substate.list: operand 0 must be a function, in !{i32 3}
//
// Lists and marks that nobody has written are all right, and so are unknown ones.
//
//===----------------------------------------------------------------------===//

#include "Backend/CodeGen/MetadataCheck.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

namespace {

/// The form of a list or mark; ModuleNames.def tells what the letters mean.
struct Rule {
  const char *Name;
  const char *Operands = nullptr;
  /// How many nodes the list has at least; checked when it is there at all.
  unsigned MinNodes = 0;
  /// 1 leaves out the last node, which sums up the others.
  unsigned OtherNodes = 0;
  bool MayBeEmpty = false; ///< a node without operands stands for zeros
};

// Names without operands have no rule.
constexpr Rule Lists[] = {
#define MODULE_LIST(Id, Name, ...) {Name, ##__VA_ARGS__},
#include "Foundation/ModuleNames.def"
};

constexpr Rule Marks[] = {
#define INSTRUCTION_MARK(Id, Name, ...) {Name, ##__VA_ARGS__},
#include "Foundation/ModuleNames.def"
};

} // namespace

static bool fits(const Metadata *Operand, char Letter) {
  const bool MayBeDeleted = Letter < 'a';
  if (!Operand)
    return MayBeDeleted;
  if (toLower(Letter) == 'm')
    return isa<MDNode>(Operand);
  const Constant *C = mdconst::dyn_extract<Constant>(Operand);
  if (!C)
    return false;
  switch (toLower(Letter)) {
  case 'n':
    return isa<ConstantInt>(C) && C->getType()->getIntegerBitWidth() <= 64;
  case 'r':
    return isa<ConstantFP>(C);
  case 'd':
    return isa<ConstantAggregateZero, ConstantDataSequential>(C);
  case 'g':
    return isa<GlobalVariable>(C) || (MayBeDeleted && isa<UndefValue>(C));
  case 'f':
    return isa<Function>(C) || (MayBeDeleted && isa<UndefValue>(C));
  }
  llvm_unreachable("unknown letter in a rule for metadata");
}

static const char *describe(char Letter) {
  switch (toLower(Letter)) {
  case 'n':
    return "a number";
  case 'r':
    return "a float";
  case 'd':
    return "a vector of numbers";
  case 'g':
    return "a global variable";
  case 'f':
    return "a function";
  default:
    return "a node";
  }
}

/// The first wrong operand as the end of a sentence, or an empty text.
static std::string checkNode(const MDNode &Node, const Rule &R, const Module &M) {
  const bool IsRepeated = R.Operands[0] == '*';
  const unsigned Count = IsRepeated || (R.MayBeEmpty && !Node.getNumOperands())
                             ? Node.getNumOperands()
                             : strlen(R.Operands);
  for (unsigned I = 0; I != Count; ++I) {
    const char Letter = R.Operands[IsRepeated ? 1 : I];
    if (I < Node.getNumOperands() && fits(Node.getOperand(I), Letter))
      continue;
    std::string Text;
    raw_string_ostream OS(Text);
    OS << "operand " << I << " must be " << describe(Letter) << ", in ";
    Node.print(OS, &M);
    return OS.str();
  }
  return "";
}

static std::string checkList(const NamedMDNode &List, const Rule &R, const Module &M) {
  if (List.getNumOperands() < R.MinNodes)
    return "it needs " + std::to_string(R.MinNodes) + (R.MinNodes == 1 ? " node" : " nodes");
  for (unsigned I = 0; I + R.OtherNodes < List.getNumOperands(); ++I)
    if (std::string Problem = checkNode(*List.getOperand(I), R, M); !Problem.empty())
      return Problem;
  return "";
}

std::string findMetadataProblem(const Module &M) {
  for (const Rule &R : Lists)
    if (const NamedMDNode *List = R.Operands ? M.getNamedMetadata(R.Name) : nullptr)
      if (std::string Problem = checkList(*List, R, M); !Problem.empty())
        return "!" + std::string(R.Name) + ": " + Problem;

  SmallDenseMap<unsigned, const Rule *> RuleOfKind;
  for (const Rule &R : Marks)
    if (R.Operands)
      RuleOfKind[M.getMDKindID(R.Name)] = &R;
  SmallVector<std::pair<unsigned, MDNode *>, 4> OfInstruction;
  for (const Function &F : M)
    for (const Instruction &I : instructions(F)) {
      if (!I.hasMetadataOtherThanDebugLoc())
        continue;
      OfInstruction.clear(); // LLVM adds to it
      I.getAllMetadataOtherThanDebugLoc(OfInstruction);
      for (auto [Kind, Node] : OfInstruction) {
        const Rule *R = RuleOfKind.lookup(Kind);
        std::string Problem = R ? checkNode(*Node, *R, M) : "";
        if (!Problem.empty())
          return "!" + std::string(R->Name) + ": " + Problem;
      }
    }
  return "";
}

} // namespace zgpu
