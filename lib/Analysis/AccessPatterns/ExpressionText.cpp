//===- ExpressionText.cpp - Values as an engineer would write them --------===//

#include "Analysis/AccessPatterns/ExpressionText.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

// Writes IR values and scalar evolution expressions as short text, and compares two expressions by
// that text. The functions at the end start fresh Printers, whose two print methods recurse
// through operands: the one for expressions hands unknown values to the one for values, which
// sends intrinsics to printIntrinsic and other instructions to printInstruction. Both draw on one
// budget of parts, and leaveOut clears the flag that haveSameText needs to tell whether a text can
// stand for its expression. A recurrence is shown by the counter of its loop: getInductionVariable
// takes the canonical one, else the first affine PHI in the header, else null.
PHINode *getInductionVariable(const Loop &L, ScalarEvolution &SE) {
  if (PHINode *Counter = L.getCanonicalInductionVariable())
    return Counter;
  // With one way in and one way back, a PHI in the header has a single start and a single next
  // value.
  if (!L.getLoopLatch() || !L.getLoopPredecessor())
    return nullptr;
  for (PHINode &PHI : L.getHeader()->phis()) {
    auto *Recurrence =
        SE.isSCEVable(PHI.getType()) ? dyn_cast<SCEVAddRecExpr>(SE.getSCEV(&PHI)) : nullptr;
    // Affine means that the step doesn't change from round to round: 0, 2, 4 qualifies, 0, 1, 3, 6
    // doesn't.
    if (Recurrence && Recurrence->isAffine())
      return &PHI;
  }
  return nullptr;
}

namespace {

class Printer {
public:
  std::string print(const Value *V);
  std::string print(const SCEV *S, ScalarEvolution &SE);

  /// False when the text leaves something out.
  bool IsWhole = true;

private:
  using Operands = iterator_range<User::const_op_iterator>;

  std::string printInstruction(const Instruction &I);
  std::string printCall(const CallBase &Call);
  std::string printIntrinsic(const CallBase &Call, unsigned ID);
  std::string join(const Twine &Begin, Operands List, StringRef Separator);
  template <typename RangeT>
  std::string joinExprs(const RangeT &List, StringRef Separator, ScalarEvolution &SE);
  // The flag is cleared and never set again, so one gap anywhere in the operands marks the whole
  // text. The comma makes the text the result.
  std::string leaveOut(StringRef Text) { return IsWhole = false, Text.str(); }
  // Names are unique within a function, so a name stands for its value. The substitute for an
  // unnamed value could stand for several, which is why it counts as left out.
  std::string printName(const Value &V, StringRef Unnamed) {
    return V.hasName() ? V.getName().str() : leaveOut(Unnamed);
  }

  /// A value that is used twice is printed twice, and so are its operands.
  unsigned PartsLeft = 200;
};

} // namespace

static std::string printFloat(const APFloat &Number) {
  SmallString<16> Text;
  // Precision 0 asks for as many digits as the number needs; the padding limits how many zeros are
  // filled in before an exponent is used.
  Number.toString(Text, /*FormatPrecision=*/0, /*FormatMaxPadding=*/3);
  return Text.str().str();
}

// Signed and unsigned comparisons share one sign, as do the ordered ones of fractions, so the text
// shows the relation but not the type.
static StringRef getPredicateText(CmpInst::Predicate P) {
  switch (P) {
  case CmpInst::ICMP_EQ:
  case CmpInst::FCMP_OEQ:
    return " == ";
  case CmpInst::ICMP_NE:
  case CmpInst::FCMP_ONE:
    return " != ";
  case CmpInst::ICMP_UGT:
  case CmpInst::ICMP_SGT:
  case CmpInst::FCMP_OGT:
    return " > ";
  case CmpInst::ICMP_UGE:
  case CmpInst::ICMP_SGE:
  case CmpInst::FCMP_OGE:
    return " >= ";
  case CmpInst::ICMP_ULT:
  case CmpInst::ICMP_SLT:
  case CmpInst::FCMP_OLT:
    return " < ";
  case CmpInst::ICMP_ULE:
  case CmpInst::ICMP_SLE:
  case CmpInst::FCMP_OLE:
    return " <= ";
  default:
    return " ? ";
  }
}

static std::string getDimName(const Value *Dimension) {
  auto *Number = dyn_cast<ConstantInt>(Dimension);
  // The comparison is unsigned, so -1 counts as a huge number and is refused too. What passes is
  // 0, 1 or 2, and 1 gives Y.
  if (!Number || Number->getValue().ugt(2))
    return "Invalid Dim";
  return std::string(1, "XYZ"[Number->getZExtValue()]);
}

std::string Printer::join(const Twine &Begin, Operands List, StringRef Separator) {
  // Begin has to bring the opening bracket, as only the closing one is added here: max( with x and
  // 4 becomes max(x,4). The first operand is known by its address in the list, so an operand with
  // empty text still gets its separator.
  std::string Text = Begin.str();
  for (const Use &U : List)
    Text += (&U == List.begin() ? "" : Separator.str()) + print(U);
  return Text + ")";
}

std::string Printer::print(const Value *V) {
  if (!V)
    return leaveOut("null");
  // Tested before counting down, since the unsigned budget would wrap around at 0. Once it is used
  // up, each further part becomes dots and the text is no longer whole.
  if (!PartsLeft)
    return leaveOut("...");
  --PartsLeft;
  if (isa<Argument>(V))
    return printName(*V, "");
  // Printed with its sign, so an i8 of 255 appears as -1.
  if (auto *Number = dyn_cast<ConstantInt>(V))
    return toString(Number->getValue(), 10, /*Signed=*/true);
  if (auto *Number = dyn_cast<ConstantFP>(V))
    return printFloat(Number->getValueAPF());
  // Has to follow the two checks above, because numbers are constants too. What remains, such as
  // globals and undefined values, has no text.
  if (isa<Constant>(V))
    return leaveOut("");
  auto *I = dyn_cast<Instruction>(V);
  const unsigned ID = getIntrinsicID(V);
  // Intrinsics are calls as well; left to printInstruction they would show only a name and
  // numbered arguments.
  if (ID)
    return printIntrinsic(*cast<CallBase>(V), ID);
  const std::string Text = I ? printInstruction(*I) : "";
  // Empty text, as for a store, becomes a question mark and counts as left out.
  return Text.empty() ? leaveOut("?") : Text;
}

std::string Printer::printInstruction(const Instruction &I) {
  if (isa<BinaryOperator>(I))
    return "(" + print(I.getOperand(0)) + " " + I.getOpcodeName() + " " + print(I.getOperand(1)) +
           ")";
  // Casts vanish, so an index and its extension to 64 bits read the same.
  if (isa<CastInst>(I))
    return print(I.getOperand(0));
  // One pair of brackets for each index, the leading one included: indices 0, y, x behind tile
  // give tile[0][y][x].
  if (auto *Address = dyn_cast<GetElementPtrInst>(&I)) {
    std::string Text = print(Address->getPointerOperand());
    for (const Use &Index : Address->indices())
      Text += "[" + print(Index) + "]";
    return Text;
  }
  if (isa<LoadInst>(I)) // behind a store the same address has another value
    return leaveOut(I.hasName() ? I.getName().str() : print(I.getOperand(0)));
  if (isa<AllocaInst>(I))
    return printName(I, "alloc");
  // Only the name, since following the incoming values could lead round the loop and back here.
  if (isa<PHINode>(I))
    return printName(I, "phi");
  if (auto *Compare = dyn_cast<CmpInst>(&I))
    return "(" + print(I.getOperand(0)) + getPredicateText(Compare->getPredicate()).str() +
           print(I.getOperand(1)) + ")";
  if (isa<ExtractElementInst>(I))
    return print(I.getOperand(0)) + "[" + print(I.getOperand(1)) + "]";
  if (auto *Call = dyn_cast<CallBase>(&I))
    return printCall(*Call);
  if (isa<StoreInst>(I))
    return "";
  return leaveOut("? " + std::string(I.getOpcodeName()));
}

/// Arguments of functions aren't printed, as nobody knows what the function makes of them.
std::string Printer::printCall(const CallBase &Call) {
  const Function *Callee = Call.getCalledFunction();
  std::string Text = (Callee ? Callee->getName().str() : "func?") + "(";
  // Gives f(arg0, arg1) for a function f with two arguments.
  for (unsigned I = 0; I != Call.arg_size(); ++I)
    Text += (I ? ", arg" : "arg") + std::to_string(I);
  return leaveOut(Text + ")");
}

std::string Printer::printIntrinsic(const CallBase &Call, unsigned ID) {
  const Operands Args = Call.args();
  // An argument that the call doesn't have becomes empty text instead of an access out of bounds.
  const auto Argument = [&](unsigned I) {
    return I < Call.arg_size() ? print(Call.getArgOperand(I)) : "";
  };
  switch (ID) {
  case Intrinsic::fabs:
  case Intrinsic::iabs:
    return "abs(" + Argument(0) + ")";
  case Intrinsic::zgpu_floor:
    return "floor(" + Argument(0) + ")";
  case Intrinsic::zgpu_fceil:
    return join(Call.getCalledFunction()->getName() + "(", Args, ",");
  // The letter in front tells the calls apart: for dimension 0 the global id is X, the global size
  // NX, the group GX, the local id LX and the local size LNX.
  case Intrinsic::opencl_get_global_id:
    return getDimName(Call.getArgOperand(0));
  case Intrinsic::opencl_get_global_size:
    return "N" + getDimName(Call.getArgOperand(0));
  case Intrinsic::opencl_get_group_id:
    return "G" + getDimName(Call.getArgOperand(0));
  case Intrinsic::opencl_get_local_id:
    return "L" + getDimName(Call.getArgOperand(0));
  case Intrinsic::opencl_get_local_size:
    return "LN" + getDimName(Call.getArgOperand(0));
  // Names only the image and not the coordinate, so two reads at different places have the same
  // text and must not count as whole.
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_opencl_image_load:
    return leaveOut("read from image_" + Argument(0));
  case Intrinsic::zgpu_image_store:
    return leaveOut("write to image_" + Argument(0));
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_umax:
    return join("max(", Args, ",");
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_umin:
    return join("min(", Args, ",");
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_smad24:
  case Intrinsic::zgpu_umad24:
    return join("mad(", Args, ", ");
  case Intrinsic::zgpu_sad:
    return join("sad(", Args, ", ");
  case Intrinsic::zgpu_mul16:
  case Intrinsic::zgpu_smul24:
  case Intrinsic::zgpu_umul16:
  case Intrinsic::zgpu_umul24:
    return "(" + Argument(0) + " mul " + Argument(1) + ")";
  case Intrinsic::zgpu_ldc:
    // The arguments aren't shown, so any two of these calls look alike; the cleared flag keeps
    // haveSameText from matching them.
    return leaveOut("c");
  case Intrinsic::zgpu_texture_getsize:
    return leaveOut("N");
  default:
    return leaveOut("? func()");
  }
}

template <typename RangeT>
std::string Printer::joinExprs(const RangeT &List, StringRef Separator, ScalarEvolution &SE) {
  // Unlike join, this opens the bracket itself, at the first operand. Sums and products have at
  // least two operands, so the closing bracket always has its partner.
  std::string Text;
  for (const SCEV *Operand : List)
    Text += (Text.empty() ? "(" : Separator.str()) + print(Operand, SE);
  return Text + ")";
}

std::string Printer::print(const SCEV *S, ScalarEvolution &SE) {
  if (!S)
    return leaveOut("Not Computable");
  if (!PartsLeft)
    return leaveOut("...");
  // The same budget as for values, so a sum of unknown values pays for both the sum and what is
  // inside them.
  --PartsLeft;
  std::string Text;
  if (auto *Number = dyn_cast<SCEVConstant>(S))
    return toString(Number->getAPInt(), 10, /*Signed=*/true);
  if (auto *Unknown = dyn_cast<SCEVUnknown>(S))
    Text = print(Unknown->getValue());
  else if (auto *Cast = dyn_cast<SCEVCastExpr>(S))
    Text = print(Cast->getOperand(), SE);
  else if (auto *Sum = dyn_cast<SCEVAddExpr>(S))
    Text = joinExprs(Sum->operands(), " + ", SE);
  else if (auto *Product = dyn_cast<SCEVMulExpr>(S))
    Text = joinExprs(Product->operands(), " * ", SE);
  else if (auto *Quotient = dyn_cast<SCEVUDivExpr>(S))
    Text = "(" + print(Quotient->getLHS(), SE) + " / " + print(Quotient->getRHS(), SE) + ")";
  else if (auto *Recurrence = dyn_cast<SCEVAddRecExpr>(S)) // only which loop, not how fast
    Text = leaveOut(print(getInductionVariable(*Recurrence->getLoop(), SE)));
  // Kinds without a case above, such as minimum and maximum, end here with empty text.
  return Text.empty() ? leaveOut("Not Recognizable") : Text;
}

std::string printValueExpr(const Value *V) { return Printer().print(V); }

std::string printSCEVExpr(const SCEV *S, ScalarEvolution &SE) { return Printer().print(S, SE); }

// Two printers, so that each side has its own budget and flag. The flags are read last because
// they are cleared while printing. Constants 3 of 32 and of 64 bits match; two loads from a may
// both print as a but don't match, as a store could lie between them.
bool haveSameText(const SCEV *A, const SCEV *B, ScalarEvolution &SE) {
  Printer First, Second;
  return First.print(A, SE) == Second.print(B, SE) && First.IsWhole && Second.IsWhole;
}

} // namespace zgpu
