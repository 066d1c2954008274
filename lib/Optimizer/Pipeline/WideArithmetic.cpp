//===- WideArithmetic.cpp - Medium precision begins with all its bits -----===//
//
// `mediump` allows 16 bits, it doesn't ask for them. Arithmetic that swings between both widths is
// computed in 32, and its conversions go:
//
//     %h = fptrunc float %x to half, !reassoc       %w = fpext half %y to float, !reassoc
//     %p = fmul half %h, %y                     =>  %r = fmul float %x, %w
//     %r = fpext half %p to float, !reassoc
//
// Unrolling, regrouping and all others then see the same shader as with `highp`.
//
// Values that are computed from each other or compared make a group. It becomes wide when
//
//   1. a conversion of medium precision leads into it or out of it, or 16 bits are few for it: it
//      reads a number with many digits, as in fract(1234.567), or a loop adds to one of its halves:
//      a counter would stop at 2048
//   2. no member comes from memory, and the shader allows each another result than its text gives;
//      GLSL always does, since it has no halves but those of medium precision
//   3. its integers are known to be signed, or unsigned: the upper bits depend on it
//
// Integers that become narrow keep their upper bits only at first. Later, LLVM's combiner has left
// anything there, since nobody reads it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/KeptOrder.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "Optimizer/Support/MediumNumbers.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

//===----------------------------------------------------------------------===//
// What an instruction says
//===----------------------------------------------------------------------===//

static bool isHalf(const Value *V) { return V->getType()->getScalarType()->isHalfTy(); }
static bool isShort(const Value *V) { return V->getType()->getScalarType()->isIntegerTy(16); }

/// An array that lives in registers is a long vector. It would need twice as many.
static bool isLargeArray(const Value *V) {
  constexpr unsigned Largest = 16;
  auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  return Vector && Vector->getNumElements() > Largest;
}

static bool isNarrow(const Value *V) { return isHalf(V) || isShort(V); }

static Type *getWideType(const Value *V) {
  LLVMContext &C = V->getContext();
  return V->getType()->getWithNewType(isHalf(V) ? Type::getFloatTy(C) : Type::getInt32Ty(C));
}

/// Are they both halves or both integers?
static bool hasTypeOf(const Value *V, const Instruction &I) {
  return V->getType()->getScalarType() == I.getType()->getScalarType();
}

static bool isWidening(const Instruction &I) {
  return isa<FPExtInst, SExtInst, ZExtInst>(I) && isNarrow(I.getOperand(0)) &&
         I.getType() == getWideType(I.getOperand(0));
}

/// Texture units give what they are asked for.
static bool isSample(unsigned ID) {
  return ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_gather_4x ||
         ID == Intrinsic::zgpu_isample || ID == Intrinsic::zgpu_image_load;
}

/// Has the call one type for its result and its operands, which each call chooses?
static bool isFloatArithmetic(const CallInst &Call, unsigned ID) {
  return Intrinsic::isOverloaded(ID) && getOverloadTypes(Call).size() == 1 &&
         any_of(Call.args(), [&](const Value *V) { return V->getType() == Call.getType(); });
}

enum Signs : unsigned { Unknown = 0, Signed = 1, Unsigned = 2 };

/// What I says about the integers that it reads or computes.
static Signs getSigns(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::SExt:
  case Instruction::SIToFP:
  case Instruction::FPToSI:
  case Instruction::SDiv:
  case Instruction::SRem:
  case Instruction::AShr:
    return Signed;
  case Instruction::ZExt:
  case Instruction::UIToFP:
  case Instruction::FPToUI:
  case Instruction::UDiv:
  case Instruction::URem:
  case Instruction::LShr:
    return Unsigned;
  // LLVM makes x + 65533 of x - 3, -x of x * 65535, and ~x of 65535 - x.
  case Instruction::Add:
    return match(&I, m_c_Add(m_Value(), m_Negative())) ? Signed : Unknown;
  case Instruction::Sub:
    return match(&I, m_Neg(m_Value())) ? Signed : Unknown;
  case Instruction::Xor:
    return match(&I, m_Not(m_Value())) ? Signed : Unknown;
  case Instruction::ICmp:
    return cast<ICmpInst>(I).isSigned()     ? Signed
           : cast<ICmpInst>(I).isUnsigned() ? Unsigned
                                            : Unknown;
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::iabs:
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
    return Signed;
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
    return Unsigned;
  }
  return Unknown;
}

namespace {

class WideArithmetic : public FunctionPass {
public:
  static char ID;
  explicit WideArithmetic(MediumTypes Medium = {/*Integers=*/true}, bool IsFirst = true)
      : FunctionPass(ID), Medium(Medium), IsFirst(IsFirst) {}
  StringRef getPassName() const override { return "Compute medium precision in 32 bits"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  /// Values of one type that are computed from each other or compared.
  struct Group {
    SmallVector<Instruction *, 16> Members;
    unsigned Signs = Unknown;
    bool IsConverted = false;
  };
  /// What stands for a narrow value.
  struct WideValue {
    Value *V = nullptr;
    bool IsUnsigned = false;
  };

  bool allowsMoreDigits(const Instruction &I) const;
  bool canBeWide(const Instruction &I) const;
  void findGroup(Instruction &First, Group &Found);
  bool chooseGroups(Function &F);
  void widenAll(Function &F);
  Value *buildWide(Instruction &I, bool IsUnsigned);
  Value *getWide(Value *V, bool IsUnsigned);
  void replaceReader(Instruction &I);
  void removeNarrow(Instruction &Narrow);

  const MediumTypes Medium;
  const bool IsFirst;
  SmallPtrSet<const Instruction *, 32> Seen;
  DenseMap<Value *, WideValue> Members;
  DenseMap<PointerIntPair<Value *, 1, bool>, Value *> Others; ///< widened for some member
};

} // namespace

//===----------------------------------------------------------------------===//
// Which values
//===----------------------------------------------------------------------===//

/// Whoever computes in 16 bits what is only read in 16 bits counts on it.
static bool mayWrap(const Instruction &I) {
  auto *Operator = dyn_cast<OverflowingBinaryOperator>(&I);
  return Operator && !Operator->hasNoSignedWrap() && !Operator->hasNoUnsignedWrap();
}

/// Halves that stay in the shader's order have lost `reassoc`, but not `contract`.
bool WideArithmetic::allowsMoreDigits(const Instruction &I) const {
  return Medium.Halves || I.hasAllowReassoc() || I.hasAllowContract();
}

/// Is this a sum of halves that a loop makes larger, in some rounds at least?
static bool isGrowing(const Instruction &I) {
  constexpr unsigned MostChoices = 8; // on the way back to the sum
  if (!isHalf(&I) ||
      !match(&I, m_CombineOr(m_FAdd(m_Value(), m_Value()), m_FSub(m_Value(), m_Value()))))
    return false;
  SmallSetVector<const Value *, MostChoices> Before(I.value_op_begin(), I.value_op_end());
  for (unsigned N = 0; N != Before.size() && N != MostChoices; ++N)
    if (auto *Choice = dyn_cast<Instruction>(Before[N]);
        isa_and_nonnull<PHINode, SelectInst>(Choice))
      Before.insert(Choice->value_op_begin(), Choice->value_op_end());
  return Before.count(&I);
}

bool WideArithmetic::canBeWide(const Instruction &I) const {
  if (!isNarrow(&I) || (!IsFirst && isShort(&I) && (isa<TruncInst>(I) || mayWrap(I))))
    return false;
  // A shader with halves of its own needs the registers.
  if (!Medium.Halves && (isLargeArray(&I) || any_of(I.operands(), isLargeArray)))
    return false;
  // Without the mark the shader asks for the rounding.
  if (isa<FPTruncInst, UIToFPInst, SIToFPInst>(I))
    return Medium.Halves || (I.hasMetadataOtherThanDebugLoc() && I.getMetadata(ConversionMark));
  if (isa<PHINode, SelectInst, ExtractElementInst, InsertElementInst, ShuffleVectorInst, FreezeInst,
          TruncInst, SExtInst, ZExtInst, FPToSIInst, FPToUIInst>(I))
    return true;
  if (isa<BinaryOperator, UnaryOperator>(I))
    return isShort(&I) || allowsMoreDigits(I);
  auto *Call = dyn_cast<CallInst>(&I);
  switch (const unsigned ID = getIntrinsicID(Call)) {
  case Intrinsic::not_intrinsic:
    return false;
  case Intrinsic::iabs:
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
    return true;
  default:
    return isHalf(&I) &&
           (isSample(ID) || (allowsMoreDigits(*Call) && isFloatArithmetic(*Call, ID)));
  }
}

void WideArithmetic::findGroup(Instruction &First, Group &Found) {
  auto Add = [&](Value *V) {
    auto *I = dyn_cast<Instruction>(V);
    if (I && hasTypeOf(I, First) && canBeWide(*I) && Seen.insert(I).second)
      Found.Members.push_back(I);
  };
  Add(&First);
  for (unsigned N = 0; N != Found.Members.size(); ++N) {
    Instruction &I = *Found.Members[N];
    Found.Signs |= getSigns(I);
    Found.IsConverted |= isa<FPTruncInst, TruncInst, UIToFPInst, SIToFPInst>(I) || isGrowing(I) ||
                         any_of(I.operands(), getMediumNumber);
    for (Value *Operand : I.operands())
      Add(Operand);
    for (User *U : I.users()) {
      auto *Reader = cast<Instruction>(U);
      Found.Signs |= getSigns(*Reader);
      Found.IsConverted |= isWidening(*Reader);
      if (isa<CmpInst>(Reader))
        for (Value *Operand : Reader->operands())
          Add(Operand);
      Add(Reader);
    }
  }
}

bool WideArithmetic::chooseGroups(Function &F) {
  for (Instruction &I : instructions(F)) {
    if (!isNarrow(&I) || (isShort(&I) && !Medium.Integers) || Seen.count(&I) || !canBeWide(I))
      continue;
    Group Found;
    findGroup(I, Found);
    if (Found.IsConverted && (isHalf(&I) || Found.Signs == Signed || Found.Signs == Unsigned))
      for (Instruction *Member : Found.Members)
        Members[Member] = {nullptr, Found.Signs == Unsigned};
  }
  Seen.clear();
  return !Members.empty();
}

//===----------------------------------------------------------------------===//
// What stands for them
//===----------------------------------------------------------------------===//

/// Converts V where it is known.
static Value *convert(Instruction::CastOps Op, Value *V, Type *T, Value *From) {
  auto *I = dyn_cast<Instruction>(From);
  BasicBlock &Block = I ? *I->getParent() : cast<Argument>(From)->getParent()->getEntryBlock();
  Instruction *Place = I && !isa<PHINode>(I) ? I->getNextNode() : &*Block.getFirstInsertionPt();
  CastInst *Conversion = CastInst::Create(Op, V, T, "", Place);
  if (isa<FPExtInst, FPTruncInst>(Conversion))
    Conversion->setMetadata(ConversionMark, MDNode::get(V->getContext(), {}));
  return Conversion;
}

/// What comes from elsewhere is widened there.
Value *WideArithmetic::getWide(Value *V, bool IsUnsigned) {
  if (Value *Known = Members.lookup(V).V)
    return Known;
  if (Value *Number = getMediumNumber(V); Number && allowsMoreDigits(*cast<Instruction>(V)))
    return Number;
  const Instruction::CastOps Op = isHalf(V)    ? Instruction::FPExt
                                  : IsUnsigned ? Instruction::ZExt
                                               : Instruction::SExt;
  if (auto *Number = dyn_cast<Constant>(V))
    return ConstantExpr::getCast(Op, Number, getWideType(V));
  Value *&Widened = Others[{V, IsUnsigned}];
  return Widened ? Widened : Widened = convert(Op, V, getWideType(V), V);
}

Value *WideArithmetic::buildWide(Instruction &I, bool IsUnsigned) {
  Type *T = getWideType(&I);
  if (isa<FPTruncInst, TruncInst>(I) && I.getOperand(0)->getType() == T) {
    auto *Rounded = dyn_cast<Instruction>(I.getOperand(0));
    if (Rounded && isHalf(&I) && Rounded->hasOneUse())
      markRounded(*Rounded);
    return I.getOperand(0);
  }
  if (auto *Call = dyn_cast<CallInst>(&I)) {
    SmallVector<Type *, 4> Types = getOverloadTypes(*Call);
    Types[0] = T;
    SmallVector<Value *, 8> Operands(Call->args());
    if (!isSample(getIntrinsicID(Call)))
      for (Value *&Operand : Operands)
        if (Operand->getType() == I.getType())
          Operand = getWide(Operand, IsUnsigned);
    return createLike(*Call, getIntrinsicID(Call), Types, Operands);
  }
  Instruction *New = I.clone();
  New->mutateType(T);
  New->insertBefore(&I);
  New->takeName(&I);
  for (Use &Operand : New->operands())
    if (isa<CastInst>(I) ? Members.count(Operand) : hasTypeOf(Operand, I))
      Operand.set(getWide(Operand, IsUnsigned));
  return New;
}

/// Conversions, comparisons and addresses read the wide value.
void WideArithmetic::replaceReader(Instruction &I) {
  auto IsMember = [this](const Value *V) { return Members.count(V); };
  if (isWidening(I) && (IsMember(I.getOperand(0)) || getMediumNumber(I.getOperand(0)))) {
    I.replaceAllUsesWith(getWide(I.getOperand(0), isa<ZExtInst>(I)));
    I.eraseFromParent();
  } else if (isa<CmpInst>(I) && any_of(I.operands(), IsMember)) {
    const bool IsUnsigned =
        any_of(I.operands(), [this](const Value *V) { return Members.lookup(V).IsUnsigned; });
    for (Use &Operand : I.operands())
      Operand.set(getWide(Operand, IsUnsigned));
  } else if (isa<CastInst>(I) && !isa<BitCastInst>(I) && IsMember(I.getOperand(0)) &&
             !isa<FPExtInst>(I)) {
    I.setOperand(0, getWide(I.getOperand(0), false));
  }
}

/// Operands come before their readers, but for those of PHIs.
void WideArithmetic::widenAll(Function &F) {
  SmallVector<std::pair<PHINode *, PHINode *>, 16> Phis;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    for (Instruction &I : make_early_inc_range(*Block)) {
      auto Member = Members.find(&I);
      if (Member == Members.end()) {
        replaceReader(I);
      } else if (auto *Phi = dyn_cast<PHINode>(&I)) {
        Phis.push_back(
            {Phi, PHINode::Create(getWideType(Phi), Phi->getNumIncomingValues(), "", Phi)});
        Member->second.V = Phis.back().second;
      } else {
        Value *Wide = buildWide(I, Member->second.IsUnsigned);
        Member->second.V = Wide;
      }
    }
  for (auto [Narrow, Wide] : Phis) {
    if (isa<FPMathOperator>(Narrow))
      Wide->copyFastMathFlags(Narrow);
    const bool IsUnsigned = Members[Narrow].IsUnsigned;
    for (unsigned N = 0; N != Narrow->getNumIncomingValues(); ++N)
      Wide->addIncoming(getWide(Narrow->getIncomingValue(N), IsUnsigned),
                        Narrow->getIncomingBlock(N));
  }
}

/// Whoever still reads the narrow value gets one that is made of the wide one.
void WideArithmetic::removeNarrow(Instruction &Narrow) {
  Value *Wide = Members.lookup(&Narrow).V;
  if (!Narrow.use_empty())
    Narrow.replaceAllUsesWith(convert(isHalf(&Narrow) ? Instruction::FPTrunc : Instruction::Trunc,
                                      Wide, Narrow.getType(), &Narrow));
  Narrow.eraseFromParent();
}

bool WideArithmetic::runOnFunction(Function &F) {
  if (!F.getParent()->getNamedMetadata(ModuleName::AllowFpConvFolding) || !chooseGroups(F))
    return roundMediumNumbers(F);
  widenAll(F);
  SmallVector<Instruction *, 64> Replaced, Reordered;
  for (BasicBlock &Block : F)
    for (Instruction &I : Block)
      if (Value *Wide = Members.lookup(&I).V) { // none in a block that nobody enters
        Replaced.push_back(&I);
        if (isHalf(&I) && isa<Instruction>(Wide) && !isa<FPTruncInst>(I))
          markMedium(cast<Instruction>(*Wide));
        if (isa<FPMathOperator>(I) && (I.hasAllowReassoc() || I.hasAllowContract()))
          Reordered.push_back(cast<Instruction>(Wide));
      }
  for (Instruction *Narrow : Replaced)
    Narrow->dropAllReferences();
  for (Instruction *Narrow : Replaced)
    removeNarrow(*Narrow);
  for (Instruction *Wide : Reordered)
    Wide->setHasAllowReassoc(true);
  if (!IsFirst) // or numbers are folded before somebody asks
    for (Instruction *Wide : Reordered)
      keepOrder(*Wide);
  Members.clear();
  Others.clear();
  roundMediumNumbers(F);
  return true;
}

char WideArithmetic::ID = 0;
static PassEntry<WideArithmetic> Entry("wide-arithmetic", "Compute medium precision in 32 bits");

FunctionPass *createWideArithmeticPass(MediumTypes Medium, bool IsFirst) {
  return new WideArithmetic(Medium, IsFirst);
}

} // namespace zgpu
