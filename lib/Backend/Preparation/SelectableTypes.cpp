//===- SelectableTypes.cpp - Brings the IR into types that have registers -===//
//
// Runs right before ZGPUISelPrepare. LLVM's optimisers use integers of any width and do
// arithmetic on whole vectors and structures. Selection knows arithmetic on 8, 16 and 32
// bits, so the rest is rewritten here:
//
//   vectors       element by element, where an instruction has no vector form
//   structures    loads and stores of their elements
//   i1            logical operations
//   odd widths    a wider integer, with whatever is above the value cleared or filled
//                 with the sign where it matters
//   i64           two words, see WideIntegers.cpp
//   wider ones    LLVM moves vectors through them; whoever reads bits gets them from the
//                 vector
//
//   lshr i24 %x, %n   =>   %c = and i32 (zext %x), 0xFFFFFF
//                          %s = lshr i32 %c, %n
//                          trunc %s to i24
//
// Values of odd widths stay what they are: selection puts them into the next wider
// register, where anything may stand above them.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/WideIntegers.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/TargetFolder.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/InstVisitor.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/IntegerDivision.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LowerMemIntrinsics.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

/// The widest integer that a pair of registers holds.
constexpr unsigned MaxBits = 64;
/// What a load can bring in at once.
constexpr unsigned MaxLoadRegs = 4;

/// Rewrites one function. Each visit function returns what takes the instruction's place: the
/// instruction itself when it was changed, or null when nothing is to be done.
class TypeRewriter : public InstVisitor<TypeRewriter, Value *> {
public:
  explicit TypeRewriter(Function &F)
      : F(F), DL(F.getParent()->getDataLayout()),
        B(F.getContext(), TargetFolder(DL), IRBuilderCallbackInserter([this](Instruction *I) {
            Worklist.push_back(I);
            MayBeDead.push_back(I);
          })) {}

  bool run();

  Value *visitInstruction(Instruction &) { return nullptr; }
  Value *visitBinaryOperator(BinaryOperator &I);
  Value *visitUnaryOperator(UnaryOperator &I) { return splitVector(I); }
  Value *visitICmpInst(ICmpInst &I);
  Value *visitFCmpInst(FCmpInst &I) { return splitVector(I); }
  Value *visitSelectInst(SelectInst &I);
  Value *visitCastInst(CastInst &I);
  Value *visitBitCastInst(BitCastInst &I);
  Value *visitIntrinsicInst(IntrinsicInst &I);
  Value *visitLoadInst(LoadInst &I);
  Value *visitStoreInst(StoreInst &I);
  Value *visitExtractValueInst(ExtractValueInst &I);
  Value *visitExtractElementInst(ExtractElementInst &I);
  Value *visitInsertElementInst(InsertElementInst &I);
  Value *visitGetElementPtrInst(GetElementPtrInst &I);
  Value *visitSwitchInst(SwitchInst &I);

private:
  void rewriteAll();
  void replace(Instruction &I, Value *New);
  Value *erase(Instruction &I) {
    I.eraseFromParent();
    Changed = true;
    return nullptr;
  }
  bool expandDivisions();
  void makeVoteValue(Instruction &GetOne);

  // Vectors.
  Value *getElement(Value *V, unsigned Index);
  Value *splitVector(Instruction &I);
  void splitPhi(PHINode &Phi);
  Value *castThroughInteger(Value *V, Type *To);

  // Odd widths.
  static bool isOdd(const Type *Ty) {
    if (!Ty->isIntegerTy())
      return false;
    const unsigned Bits = Ty->getIntegerBitWidth();
    return Bits != 1 && (Bits < 8 || !isPowerOf2_32(Bits));
  }
  /// Groups of registers hold elements of 8 bits and more, and flags stand alone.
  static bool hasOddElements(const Type *Ty) {
    return Ty->getScalarType()->isIntegerTy(1) || isOdd(Ty->getScalarType());
  }
  /// The register type that holds an odd integer.
  IntegerType *getContainer(const Type *Ty) {
    return B.getIntNTy(std::max<unsigned>(8, PowerOf2Ceil(Ty->getIntegerBitWidth())));
  }
  Value *getUntruncated(Value *V, Type *To);
  Value *extend(Value *V, Type *To, bool IsSigned);
  Value *rewriteOdd(BinaryOperator &I);
  Value *rewriteBool(BinaryOperator &I);

  // Intrinsics.
  Value *expandIntrinsic(IntrinsicInst &I);
  Value *expandOverflow(IntrinsicInst &I);
  Value *expandCopy(MemIntrinsic &I);
  Value *expandSaturation(IntrinsicInst &I);
  Value *reduceVector(IntrinsicInst &I);
  Value *countBits(IntrinsicInst &I);
  Value *makePair(Value *Result, Value *Overflow);

  Value *loadPieces(LoadInst &I);
  // Integers without registers.
  static bool isHuge(const Type *Ty) {
    return Ty->isIntOrIntVectorTy() && Ty->getScalarSizeInBits() > MaxBits;
  }
  bool rewriteHuge(Instruction &I);
  Value *getBits(Value *V, int Offset, IntegerType *To);
  [[noreturn]] void reportHuge(const Value &V) const;

  Function &F;
  const DataLayout &DL;
  IRBuilder<TargetFolder, IRBuilderCallbackInserter> B;
  std::vector<WeakVH> Worklist;
  /// Extensions into a container: nothing is to be done for them, as selection copies the register.
  SmallPtrSet<const Value *, 16> PlainCopies;
  std::map<std::pair<const PHINode *, std::vector<unsigned>>, PHINode *> MemberPhis;
  SmallVector<WeakVH, 4> WideDivisions;
  SmallVector<WeakTrackingVH, 32> MayBeDead;
  bool Changed = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// The function
//===----------------------------------------------------------------------===//

void TypeRewriter::replace(Instruction &I, Value *New) {
  if (isa<Instruction>(New) && !New->hasName())
    New->takeName(&I);
  for (Value *Operand : I.operands())
    if (isa<Instruction>(Operand))
      MayBeDead.push_back(Operand);
  // These may have been asked before I was taken apart.
  for (User *U : I.users()) {
    if (isa<ExtractValueInst, ExtractElementInst>(U))
      Worklist.push_back(U);
    if (isa<BitCastInst>(U) && I.getType()->isIntegerTy(64))
      append_range(Worklist, U->users());
  }
  I.replaceAllUsesWith(New);
  I.eraseFromParent();
}

void TypeRewriter::rewriteAll() {
  for (size_t N = 0; N != Worklist.size(); ++N) {
    auto *I = dyn_cast_or_null<Instruction>(static_cast<Value *>(Worklist[N]));
    if (!I || PlainCopies.count(I))
      continue;
    B.SetInsertPoint(I);
    if (rewriteHuge(*I) || isa<PHINode>(I))
      continue;
    if (Value *New = visit(*I)) {
      Changed = true;
      if (New != I)
        replace(*I, New);
    }
  }
  Worklist.clear();
}

[[noreturn]] static void report(StringRef Problem, const Value &V) {
  std::string Text = ("false && \"" + Problem + "\": ").str();
  raw_string_ostream(Text) << V;
  jumpToRecoveryPoint(Text.c_str());
}

/// Where V points in a table of constants, counted from the start of the table.
static Constant *getTableOffset(Constant &V, const DataLayout &DL) {
  APInt Offset(DL.getIndexTypeSizeInBits(V.getType()), 0);
  const Value *Base = V.stripAndAccumulateConstantOffsets(DL, Offset, /*AllowNonInbounds=*/true);
  return isa<GlobalVariable>(Base) ? ConstantExpr::getIntToPtr(
                                         ConstantInt::get(V.getContext(), Offset), V.getType())
                                   : &V;
}

/// Loads from data in constant registers are marked, and so are the offsets that they use. LLVM
/// takes the mark away from instructions that it moves, and lets loops begin with the address of a
/// table.
static void markOffsetsOfPromotedLoads(Function &F) {
  const DataLayout &DL = F.getParent()->getDataLayout();
  constexpr char Mark[] = "promote.to.buffer";
  SmallVector<Instruction *, 8> Marked;
  for (Instruction &I : instructions(F))
    if (I.getMetadata(Mark))
      Marked.push_back(&I);
  while (!Marked.empty()) {
    Instruction *I = Marked.pop_back_val();
    for (Use &V : I->operands()) {
      auto *Start = dyn_cast<Constant>(V);
      if (Start && isa<PHINode, SelectInst>(I) && Start->getType()->isPointerTy())
        V.set(getTableOffset(*Start, DL));
      auto *Offset = dyn_cast<Instruction>(V);
      if (!Offset || !Offset->getType()->isPointerTy() || Offset->getMetadata(Mark) ||
          !isa<GetElementPtrInst, BitCastInst, SelectInst, PHINode>(Offset))
        continue;
      Offset->setMetadata(Mark, I->getMetadata(Mark));
      Marked.push_back(Offset);
    }
  }
}

bool TypeRewriter::run() {
  markOffsetsOfPromotedLoads(F);
  SmallVector<Instruction *, 2> Votes;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(&I) == Intrinsic::zgpu_getone)
      Votes.push_back(&I);
  for (Instruction *Vote : Votes)
    makeVoteValue(*Vote);

  // A division makes a loop of operations that have to be rewritten, too.
  do {
    for (BasicBlock &Block : F)
      for (PHINode &Phi : make_early_inc_range(Block.phis()))
        if (Type *Ty = Phi.getType();
            Ty->isIntegerTy(64) || (Ty->isVectorTy() && hasOddElements(Ty)))
          splitPhi(Phi);
    for (Instruction &I : instructions(F))
      Worklist.push_back(&I);
    rewriteAll();
  } while (expandDivisions());
  for (const WeakTrackingVH &V : MayBeDead)
    RecursivelyDeleteTriviallyDeadInstructions(V);
  for (Instruction &I : instructions(F)) {
    if (isHuge(I.getType()))
      reportHuge(I);
    auto IsOtherFloat = [](const Value *V) {
      const Type *Ty = V->getType()->getScalarType();
      return Ty->isFloatingPointTy() && !Ty->isHalfTy() && !Ty->isFloatTy();
    };
    if ((IsOtherFloat(&I) || any_of(I.operands(), IsOtherFloat)) && !isInstructionTriviallyDead(&I))
      report("Invalid type", I);
  }
  return Changed;
}

void TypeRewriter::reportHuge(const Value &V) const {
  report("Integers of more than 64 bits aren't supported", V);
}

/// The bits of V from Offset on. Those outside V are 0.
Value *TypeRewriter::getBits(Value *V, int Offset, IntegerType *To) {
  const int Bits = V->getType()->getPrimitiveSizeInBits(), Count = To->getBitWidth();
  if (Offset >= Bits || Offset + Count <= 0)
    return ConstantInt::get(To, 0);
  if (auto *Int = dyn_cast<ConstantInt>(V)) {
    const APInt Wide = Int->getValue().zext(Bits + 2 * Count);
    return ConstantInt::get(To, (Offset < 0 ? Wide << -Offset : Wide.lshr(Offset)).trunc(Count));
  }
  if (isa<UndefValue>(V))
    return ConstantInt::get(To, 0);
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !V->getType()->isIntegerTy())
    reportHuge(*V);
  if (Bits <= int(MaxBits)) {
    Type *Wide = B.getInt64Ty();
    V = extend(V, Wide, false);
    return B.CreateTrunc(Offset < 0 ? B.CreateShl(V, -Offset) : B.CreateLShr(V, Offset), To);
  }

  Value *X = I->getOperand(0);
  auto GetOperandBits = [&](unsigned O) { return getBits(I->getOperand(O), Offset, To); };
  switch (I->getOpcode()) {
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return B.CreateBinOp(cast<BinaryOperator>(I)->getOpcode(), GetOperandBits(0),
                         GetOperandBits(1));
  case Instruction::Select:
    return B.CreateSelect(X, GetOperandBits(1), GetOperandBits(2));
  case Instruction::Freeze:
  case Instruction::ZExt:
    return GetOperandBits(0);
  case Instruction::Trunc:
    if (Offset + Count > Bits)
      break;
    return GetOperandBits(0);
  case Instruction::Shl:
  case Instruction::LShr:
    if (auto *Amount = dyn_cast<ConstantInt>(I->getOperand(1))) {
      const int By = Amount->getZExtValue();
      return getBits(X, I->getOpcode() == Instruction::Shl ? Offset - By : Offset + By, To);
    }
    break;
  case Instruction::BitCast:
    if (auto *Vector = dyn_cast<FixedVectorType>(X->getType())) {
      const int ElementBits = Vector->getScalarSizeInBits();
      Value *Sum = ConstantInt::get(To, 0);
      for (int E = 0, Begin = -Offset; E != int(Vector->getNumElements());
           ++E, Begin += ElementBits)
        if (Begin + ElementBits > 0 && Begin < Count)
          Sum = B.CreateOr(Sum, getBits(B.CreateBitCast(getElement(X, E), B.getIntNTy(ElementBits)),
                                        -Begin, To));
      return Sum;
    }
    break;
  default:
    break;
  }
  reportHuge(*I);
}

/// Instructions that make a huge integer wait for those that read it. Returns false when I has
/// nothing to do with one.
bool TypeRewriter::rewriteHuge(Instruction &I) {
  if (isHuge(I.getType())) {
    if (auto *Load = dyn_cast<LoadInst>(&I); Load && I.getType()->isIntegerTy()) {
      // As a vector, whose bits can be asked for.
      const unsigned Bytes = DL.getTypeStoreSize(I.getType());
      Type *Words = Bytes % 4 ? FixedVectorType::get(B.getInt8Ty(), Bytes)
                              : FixedVectorType::get(B.getInt32Ty(), Bytes / 4);
      Value *Pointer = B.CreateBitCast(Load->getPointerOperand(),
                                       Words->getPointerTo(Load->getPointerAddressSpace()));
      Value *V = B.CreateAlignedLoad(Words, Pointer, Load->getAlign(), Load->isVolatile());
      replace(I, B.CreateTrunc(B.CreateBitCast(V, B.getIntNTy(8 * Bytes)), I.getType()));
    }
    return true;
  }
  if (none_of(I.operands(), [](const Use &U) { return isHuge(U->getType()); }))
    return false;
  Value *V = I.getOperand(0), *New = nullptr;
  const unsigned Bits = V->getType()->getPrimitiveSizeInBits();
  if (auto *Store = dyn_cast<StoreInst>(&I)) {
    const unsigned Bytes = DL.getTypeStoreSize(V->getType()), Size = Bytes % 4 ? 1 : 4;
    auto *Words = FixedVectorType::get(B.getIntNTy(8 * Size), Bytes / Size);
    New = UndefValue::get(Words);
    for (unsigned E = 0; E != Words->getNumElements(); ++E)
      New = B.CreateInsertElement(
          New, getBits(V, 8 * Size * E, cast<IntegerType>(Words->getElementType())), B.getInt32(E));
    Value *Pointer = B.CreateBitCast(Store->getPointerOperand(),
                                     Words->getPointerTo(Store->getPointerAddressSpace()));
    B.CreateAlignedStore(New, Pointer, Store->getAlign(), Store->isVolatile());
    MayBeDead.push_back(V);
    erase(I);
    return true;
  }
  if (isa<TruncInst>(I) && I.getType()->isIntegerTy()) {
    New = getBits(V, 0, cast<IntegerType>(I.getType()));
  } else if (auto *To = dyn_cast<FixedVectorType>(I.getType()); To && isa<BitCastInst>(I)) {
    IntegerType *Element = B.getIntNTy(To->getScalarSizeInBits());
    New = UndefValue::get(To);
    for (unsigned E = 0; E != To->getNumElements(); ++E)
      New = B.CreateInsertElement(
          New,
          B.CreateBitCast(getBits(V, E * Element->getBitWidth(), Element), To->getElementType()),
          B.getInt32(E));
  } else if (auto *Compare = dyn_cast<ICmpInst>(&I); Compare && Compare->isEquality()) {
    Value *Differences = B.getInt32(0);
    for (unsigned Offset = 0; Offset < Bits; Offset += 32)
      Differences =
          B.CreateOr(Differences, B.CreateXor(getBits(V, Offset, B.getInt32Ty()),
                                              getBits(I.getOperand(1), Offset, B.getInt32Ty())));
    New = B.CreateICmp(Compare->getPredicate(), Differences, B.getInt32(0));
  } else {
    reportHuge(I);
  }
  replace(I, New);
  return true;
}

bool TypeRewriter::expandDivisions() {
  bool Expanded = false;
  for (Value *V : WideDivisions) {
    auto *I = dyn_cast_or_null<BinaryOperator>(V);
    if (!I)
      continue;
    Expanded = true;
    if (Constant *Known = ConstantFoldInstruction(I, DL)) { // LLVM can't expand these
      I->replaceAllUsesWith(Known);
      I->eraseFromParent();
      continue;
    }
    const bool IsRem = I->getOpcode() == Instruction::URem || I->getOpcode() == Instruction::SRem;
    IsRem ? expandRemainder(I) : expandDivision(I);
  }
  WideDivisions.clear();
  return Expanded;
}

/// The chosen fiber is known only by where it runs. A value needs a way for it alone:
///
///   %one = call getone   =>   br (call getone), %chosen, %join   ...   phi [true, %chosen],
///   [false]
void TypeRewriter::makeVoteValue(Instruction &GetOne) {
  BasicBlock *Block = GetOne.getParent();
  auto *Branch = GetOne.hasOneUse() ? dyn_cast<BranchInst>(*GetOne.user_begin()) : nullptr;
  if (GetOne.use_empty() || (Branch && Branch->getParent() == Block))
    return;
  BasicBlock *Join = SplitBlock(Block, GetOne.getNextNode());
  BasicBlock *Chosen = BasicBlock::Create(F.getContext(), "chosen", &F, Join);
  BranchInst::Create(Join, Chosen);
  PHINode *Phi = PHINode::Create(GetOne.getType(), 2, "", &Join->front());
  GetOne.replaceAllUsesWith(Phi);
  Phi->addIncoming(ConstantInt::getTrue(F.getContext()), Chosen);
  Phi->addIncoming(ConstantInt::getFalse(F.getContext()), Block);
  ReplaceInstWithInst(Block->getTerminator(), BranchInst::Create(Chosen, Join, &GetOne));
  Changed = true;
}

//===----------------------------------------------------------------------===//
// Vectors
//===----------------------------------------------------------------------===//

/// Looks through the insertions that splitVector makes.
Value *TypeRewriter::getElement(Value *V, unsigned Index) {
  for (auto *Insert = dyn_cast<InsertElementInst>(V); Insert;
       Insert = dyn_cast<InsertElementInst>(V)) {
    auto *Place = dyn_cast<ConstantInt>(Insert->getOperand(2));
    if (!Place)
      break;
    if (Place->getZExtValue() == Index)
      return Insert->getOperand(1);
    V = Insert->getOperand(0);
  }
  return B.CreateExtractElement(V, B.getInt32(Index));
}

/// Does the instruction for each element. Null when it isn't about vectors.
Value *TypeRewriter::splitVector(Instruction &I) {
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return nullptr;
  auto *Call = dyn_cast<IntrinsicInst>(&I);
  Value *Result = UndefValue::get(Ty);
  for (unsigned E = 0; E != Ty->getNumElements(); ++E) {
    SmallVector<Value *, 4> Operands;
    for (Value *V : Call ? Call->args() : I.operands())
      Operands.push_back(V->getType()->isVectorTy() ? getElement(V, E) : V);
    Value *Element;
    if (Call) {
      SmallVector<Type *, 2> Types{Ty->getElementType()};
      if (hasVectorInstrinsicOverloadedScalarOpd(Call->getIntrinsicID(), 1))
        Types.push_back(Call->getArgOperand(1)->getType());
      Element = B.CreateIntrinsic(Call->getIntrinsicID(), Types, Operands);
    } else {
      Instruction *Scalar = I.clone();
      Scalar->mutateType(Ty->getElementType());
      for (unsigned O = 0; O != Operands.size(); ++O)
        Scalar->setOperand(O, Operands[O]);
      Element = B.Insert(Scalar);
    }
    Result = B.CreateInsertElement(Result, Element, B.getInt32(E));
  }
  return Result;
}

/// Gives each element, or each word of an i64, a PHI of its own.
void TypeRewriter::splitPhi(PHINode &Phi) {
  auto *Vector = dyn_cast<FixedVectorType>(Phi.getType());
  const unsigned NumIncoming = Phi.getNumIncomingValues();
  SmallVector<PHINode *, 4> Parts;
  for (unsigned P = 0; P != (Vector ? Vector->getNumElements() : 2); ++P)
    Parts.push_back(
        PHINode::Create(Vector ? Vector->getElementType() : B.getInt32Ty(), NumIncoming, "", &Phi));
  B.SetInsertPoint(&*Phi.getParent()->getFirstInsertionPt());
  Value *Whole;
  if (Vector) {
    Whole = UndefValue::get(Vector);
    for (unsigned P = 0; P != Parts.size(); ++P)
      Whole = B.CreateInsertElement(Whole, Parts[P], B.getInt32(P));
  } else {
    Whole = joinWords(B, {Parts[0], Parts[1]});
  }
  Phi.replaceAllUsesWith(Whole);

  for (unsigned N = 0; N != NumIncoming; ++N) {
    BasicBlock *From = Phi.getIncomingBlock(N);
    Value *V = Phi.getIncomingValue(N);
    B.SetInsertPoint(From->getTerminator());
    // A switch can come from one block in several ways, always with the same value.
    const int Known = Parts[0]->getBasicBlockIndex(From);
    const Words W = Vector || Known >= 0 ? Words() : splitWords(B, V);
    for (unsigned P = 0; P != Parts.size(); ++P)
      Parts[P]->addIncoming(Known >= 0 ? Parts[P]->getIncomingValue(Known)
                            : Vector   ? getElement(V, P)
                            : P == 0   ? W.Low
                                       : W.High,
                            From);
  }
  Phi.eraseFromParent();
  Changed = true;
}

Value *TypeRewriter::visitSelectInst(SelectInst &I) {
  if (!I.getType()->isIntegerTy(64))
    return splitVector(I);
  const Words X = splitWords(B, I.getTrueValue()), Y = splitWords(B, I.getFalseValue());
  return joinWords(B, {B.CreateSelect(I.getCondition(), X.Low, Y.Low),
                       B.CreateSelect(I.getCondition(), X.High, Y.High)});
}

/// Elements of a width that no register has are put together and taken apart as one integer.
Value *TypeRewriter::castThroughInteger(Value *V, Type *To) {
  const unsigned Bits = V->getType()->getPrimitiveSizeInBits();
  IntegerType *Whole = getContainer(B.getIntNTy(Bits));
  if (auto *From = dyn_cast<FixedVectorType>(V->getType())) {
    const unsigned ElementBits = From->getScalarSizeInBits();
    Value *Sum = ConstantInt::get(Whole, 0);
    for (unsigned E = 0; E != From->getNumElements(); ++E) {
      Value *Element = B.CreateBitCast(getElement(V, E), B.getIntNTy(ElementBits));
      Sum = B.CreateOr(Sum, B.CreateShl(extend(Element, Whole, false), E * ElementBits));
    }
    V = Sum;
  } else {
    V = extend(B.CreateBitCast(V, B.getIntNTy(Bits)), Whole, false);
  }
  auto *Vector = dyn_cast<FixedVectorType>(To);
  if (!Vector)
    return B.CreateBitCast(B.CreateTrunc(V, B.getIntNTy(Bits)), To);
  const unsigned ElementBits = Vector->getScalarSizeInBits();
  Value *Result = UndefValue::get(Vector);
  for (unsigned E = 0; E != Vector->getNumElements(); ++E) {
    Value *Element = B.CreateTrunc(B.CreateLShr(V, E * ElementBits), B.getIntNTy(ElementBits));
    Result = B.CreateInsertElement(Result, B.CreateBitCast(Element, Vector->getElementType()),
                                   B.getInt32(E));
  }
  return Result;
}

Value *TypeRewriter::visitBitCastInst(BitCastInst &I) {
  Type *From = I.getSrcTy(), *To = I.getDestTy();
  auto HasRegisterWidth = [](Type *Ty) {
    const unsigned Bits = Ty->getScalarSizeInBits();
    return Bits == 8 || Bits == 16 || Bits == 32 || Bits == 64;
  };
  if (From == To || From->isPtrOrPtrVectorTy() || From->getScalarType() == To->getScalarType() ||
      (HasRegisterWidth(From) && HasRegisterWidth(To)))
    return nullptr;
  return castThroughInteger(I.getOperand(0), To);
}

/// An index that selection reads as a word.
static Value *makeWordIndex(IRBuilderBase &B, Value *Index, bool IsSigned) {
  if (isa<Constant>(Index) || Index->getType()->isIntegerTy(32) || Index->getType()->isVectorTy())
    return nullptr;
  return IsSigned ? B.CreateSExtOrTrunc(Index, B.getInt32Ty())
                  : B.CreateZExtOrTrunc(Index, B.getInt32Ty());
}

Value *TypeRewriter::visitExtractElementInst(ExtractElementInst &I) {
  Value *Vector = I.getVectorOperand(), *Index = I.getIndexOperand();
  if (Value *Word = makeWordIndex(B, Index, false)) {
    I.setOperand(1, Word);
    return &I;
  }
  if (auto *Insert = dyn_cast<InsertElementInst>(Vector);
      Insert && hasOddElements(Vector->getType()) && isa<ConstantInt>(Insert->getOperand(2)))
    if (auto *Known = dyn_cast<ConstantInt>(Index))
      return getElement(Vector, Known->getZExtValue());
  // A word of an i64 that has been made of words since it was taken apart.
  if (auto *Cast = dyn_cast<BitCastInst>(Vector); Cast && Cast->getSrcTy()->isIntegerTy(64) &&
                                                  I.getType()->isIntegerTy(32) &&
                                                  isa<ConstantInt>(Index))
    if (Optional<Words> Known = findWords(B, Cast->getOperand(0)))
      return match(Index, m_Zero()) ? Known->Low : Known->High;
  if (isa<Constant>(Index) || Vector->getType()->getScalarSizeInBits() <= 32)
    return nullptr;
  // Words can be found at run time, pairs of them can't.
  const unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
  Value *WordVector = B.CreateBitCast(Vector, FixedVectorType::get(B.getInt32Ty(), 2 * Count));
  Value *First = B.CreateShl(Index, 1);
  Value *Low = B.CreateExtractElement(WordVector, First);
  return joinWords(B, {Low, B.CreateExtractElement(WordVector, B.CreateOr(First, 1))});
}

Value *TypeRewriter::visitInsertElementInst(InsertElementInst &I) {
  Value *Index = I.getOperand(2);
  if (Value *Word = makeWordIndex(B, Index, false)) {
    I.setOperand(2, Word);
    return &I;
  }
  if (isa<Constant>(Index) || I.getType()->getScalarSizeInBits() <= 32)
    return nullptr;
  const Words New = splitWords(B, I.getOperand(1));
  Value *WordVector = B.CreateBitCast(
      I.getOperand(0),
      FixedVectorType::get(B.getInt32Ty(),
                           2 * cast<FixedVectorType>(I.getType())->getNumElements()));
  Value *First = B.CreateShl(Index, 1);
  WordVector = B.CreateInsertElement(WordVector, New.Low, First);
  WordVector = B.CreateInsertElement(WordVector, New.High, B.CreateOr(First, 1));
  return B.CreateBitCast(WordVector, I.getType());
}

Value *TypeRewriter::visitGetElementPtrInst(GetElementPtrInst &I) {
  bool HasNew = false;
  for (Use &Index : I.indices())
    if (Value *Word = makeWordIndex(B, Index, true)) {
      Index.set(Word);
      HasNew = true;
    }
  return HasNew ? &I : nullptr;
}

//===----------------------------------------------------------------------===//
// Integers of odd widths
//===----------------------------------------------------------------------===//

/// What V was cut out of, as an integer of type To: V with anything above it. Null when V has its
/// bits from elsewhere.
Value *TypeRewriter::getUntruncated(Value *V, Type *To) {
  auto *Trunc = dyn_cast<TruncInst>(V);
  return Trunc && !isOdd(Trunc->getSrcTy()) ? B.CreateZExtOrTrunc(Trunc->getOperand(0), To)
                                            : nullptr;
}

/// V as an integer of type To, which is at least as wide.
Value *TypeRewriter::extend(Value *V, Type *To, bool IsSigned) {
  Type *From = V->getType();
  if (From == To)
    return V;
  if (isa<Constant>(V) || !isOdd(From))
    return IsSigned ? B.CreateSExt(V, To) : B.CreateZExt(V, To);
  const unsigned Bits = From->getIntegerBitWidth();
  if (Value *Whole = IsSigned ? nullptr : getUntruncated(V, To)) {
    const unsigned Width = To->getIntegerBitWidth();
    const APInt Above = APInt::getHighBitsSet(Width, Width - Bits);
    return MaskedValueIsZero(Whole, Above, DL) ? Whole : B.CreateAnd(Whole, ~Above);
  }
  IntegerType *Container = getContainer(From);
  Value *Copy = B.CreateZExt(V, Container);
  PlainCopies.insert(Copy);
  const unsigned Above = Container->getBitWidth() - Bits;
  Value *Clean = IsSigned ? B.CreateAShr(B.CreateShl(Copy, Above), Above)
                          : B.CreateAnd(Copy, APInt::getLowBitsSet(Container->getBitWidth(), Bits));
  return IsSigned ? B.CreateSExt(Clean, To) : B.CreateZExt(Clean, To);
}

Value *TypeRewriter::rewriteOdd(BinaryOperator &I) {
  IntegerType *Container = getContainer(I.getType());
  const Instruction::BinaryOps Opcode = I.getOpcode();
  const bool IsSigned =
      Opcode == Instruction::SDiv || Opcode == Instruction::SRem || Opcode == Instruction::AShr;
  Value *X = extend(I.getOperand(0), Container, IsSigned),
        *Y = extend(I.getOperand(1), Container, IsSigned && !I.isShift());
  return B.CreateTrunc(B.CreateBinOp(Opcode, X, Y), I.getType());
}

/// The only amount of a shift is 0, and the only divisor is 1 or -1.
Value *TypeRewriter::rewriteBool(BinaryOperator &I) {
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
    return B.CreateXor(X, Y);
  case Instruction::Mul:
    return B.CreateAnd(X, Y);
  case Instruction::URem:
  case Instruction::SRem:
    return B.getFalse();
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return nullptr;
  default:
    return X;
  }
}

Value *TypeRewriter::visitBinaryOperator(BinaryOperator &I) {
  if (Value *New = splitVector(I))
    return New;
  if (I.getType()->isIntegerTy(1))
    return rewriteBool(I);
  if (isOdd(I.getType()))
    return rewriteOdd(I);
  if (!I.getType()->isIntegerTy(64))
    return nullptr;
  if (Value *New = expandWideOperation(B, I))
    return New;
  WideDivisions.push_back(&I);
  return nullptr;
}

Value *TypeRewriter::visitICmpInst(ICmpInst &I) {
  if (Value *New = splitVector(I))
    return New;
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  if (isOdd(X->getType())) {
    IntegerType *Container = getContainer(X->getType());
    return B.CreateICmp(I.getPredicate(), extend(X, Container, I.isSigned()),
                        extend(Y, Container, I.isSigned()));
  }
  if (X->getType()->isIntegerTy(64))
    return compareWide(B, I);
  if (!X->getType()->isIntegerTy(1))
    return nullptr;
  // As a signed number, true is -1.
  switch (I.isSigned() ? I.getSwappedPredicate() : I.getPredicate()) {
  case CmpInst::ICMP_EQ:
    return B.CreateNot(B.CreateXor(X, Y));
  case CmpInst::ICMP_NE:
    return B.CreateXor(X, Y);
  case CmpInst::ICMP_UGT:
  case CmpInst::ICMP_SGT:
    return B.CreateAnd(X, B.CreateNot(Y));
  case CmpInst::ICMP_UGE:
  case CmpInst::ICMP_SGE:
    return B.CreateOr(X, B.CreateNot(Y));
  case CmpInst::ICMP_ULT:
  case CmpInst::ICMP_SLT:
    return B.CreateAnd(B.CreateNot(X), Y);
  default:
    return B.CreateOr(B.CreateNot(X), Y);
  }
}

Value *TypeRewriter::visitCastInst(CastInst &I) {
  Value *V = I.getOperand(0);
  Type *From = I.getSrcTy(), *To = I.getDestTy();
  const bool ChangesKind = From->isFPOrFPVectorTy() != To->isFPOrFPVectorTy();
  if (I.getType()->isVectorTy() &&
      (ChangesKind || isOdd(From->getScalarType()) || isOdd(To->getScalarType())))
    return splitVector(I);
  switch (I.getOpcode()) {
  case Instruction::Trunc:
    if (!From->isIntegerTy(64) || To->getIntegerBitWidth() > 32)
      return nullptr;
    return B.CreateZExtOrTrunc(splitWords(B, V).Low, To);
  case Instruction::ZExt:
  case Instruction::SExt:
    if (isa<SExtInst>(I) && To->isIntegerTy(64) && !isOdd(From)) {
      Value *Low = B.CreateSExt(V, B.getInt32Ty());
      return joinWords(B, {Low, From->isIntegerTy(1) ? Low : B.CreateAShr(Low, 31)});
    }
    if (!isOdd(From) && !isOdd(To))
      return nullptr;
    if (isOdd(To))
      return B.CreateTrunc(extend(V, getContainer(To), isa<SExtInst>(I)), To);
    return extend(V, To, isa<SExtInst>(I));
  case Instruction::UIToFP:
  case Instruction::SIToFP: {
    const bool IsSigned = isa<SIToFPInst>(I);
    if (isOdd(From))
      return B.CreateCast(I.getOpcode(), extend(V, getContainer(From), IsSigned), To);
    if (!From->isIntegerTy(64))
      return nullptr;
    return B.CreateFPCast(convertWideToFloat(B, V, IsSigned), To);
  }
  case Instruction::FPToUI:
  case Instruction::FPToSI:
    if (isOdd(To) || To->isIntegerTy(1))
      return B.CreateTrunc(B.CreateCast(I.getOpcode(), V, getContainer(To)), To);
    if (!To->isIntegerTy(64))
      return nullptr;
    return convertFloatToWide(B, B.CreateFPCast(V, B.getFloatTy()), isa<FPToSIInst>(I));
  case Instruction::IntToPtr: {
    Type *Int = DL.getIntPtrType(To);
    // Data in constant registers has offsets in place of addresses.
    const bool IsOffset = isa<Constant>(V) && any_of(I.users(), [](const User *U) {
                            return cast<Instruction>(U)->getMetadata("promote.to.buffer");
                          });
    return From == Int || IsOffset ? nullptr : B.CreateIntToPtr(B.CreateZExtOrTrunc(V, Int), To);
  }
  case Instruction::PtrToInt: {
    Type *Int = DL.getIntPtrType(From);
    return To == Int ? nullptr : B.CreateZExtOrTrunc(B.CreatePtrToInt(V, Int), To);
  }
  default:
    return nullptr;
  }
}

Value *TypeRewriter::visitSwitchInst(SwitchInst &I) {
  Value *Condition = I.getCondition();
  const unsigned Bits = Condition->getType()->getIntegerBitWidth();
  if (Bits == 8 || Bits == 16 || Bits == 32)
    return nullptr;
  if (Bits < 32) {
    I.setCondition(extend(Condition, B.getInt32Ty(), false));
    for (auto Case : I.cases())
      Case.setValue(B.getInt32(Case.getCaseValue()->getZExtValue()));
    return &I;
  }
  // The number of the case that it is; one more than there are for none.
  Value *Number = B.getInt32(I.getNumCases());
  for (auto Case : I.cases()) {
    ConstantInt *CaseNumber = B.getInt32(Case.getCaseIndex());
    Number = B.CreateSelect(B.CreateICmpEQ(Condition, Case.getCaseValue()), CaseNumber, Number);
    Case.setValue(CaseNumber);
  }
  I.setCondition(Number);
  return &I;
}

//===----------------------------------------------------------------------===//
// Intrinsics
//===----------------------------------------------------------------------===//

Value *TypeRewriter::makePair(Value *Result, Value *Overflow) {
  Value *Pair = UndefValue::get(StructType::get(Result->getType(), Overflow->getType()));
  return B.CreateInsertValue(B.CreateInsertValue(Pair, Result, 0), Overflow, 1);
}

/// Makes a loop of it.
Value *TypeRewriter::expandCopy(MemIntrinsic &I) {
  if (auto *Set = dyn_cast<MemSetInst>(&I)) {
    expandMemSetAsLoop(Set);
    return erase(I);
  }
  auto *Copy = cast<MemTransferInst>(&I);
  if (auto *Move = dyn_cast<MemMoveInst>(Copy)) {
    // The loop compares the two places, which takes pointers of one type. Only generic pointers
    // can reach what is also in another address space.
    Type *To = Move->getRawDest()->getType(), *From = Move->getRawSource()->getType();
    if (From != To && From->getPointerAddressSpace() == AddressSpace::Generic)
      Move->setArgOperand(0, B.CreateAddrSpaceCast(Move->getRawDest(), From));
    else if (From != To && To->getPointerAddressSpace() == AddressSpace::Generic)
      Move->setArgOperand(1, B.CreateAddrSpaceCast(Move->getRawSource(), To));
    if (Move->getRawDest()->getType() == Move->getRawSource()->getType()) {
      expandMemMoveAsLoop(Move);
      return erase(I);
    }
    Copy = cast<MemTransferInst>(B.CreateMemCpy(Move->getRawDest(), Move->getDestAlign(),
                                                Move->getRawSource(), Move->getSourceAlign(),
                                                Move->getLength(), Move->isVolatile()));
  }
  expandMemCpyAsLoop(cast<MemCpyInst>(Copy), TargetTransformInfo(DL));
  if (Copy != &I)
    Copy->eraseFromParent();
  return erase(I);
}

/// Operations that also say whether the result has lost bits.
Value *TypeRewriter::expandOverflow(IntrinsicInst &I) {
  Value *X = I.getArgOperand(0), *Y = I.getArgOperand(1);
  Type *Ty = X->getType();
  Constant *Zero = ConstantInt::get(Ty, 0);
  auto IsNegative = [&](Value *V) { return B.CreateICmpSLT(V, Zero); };
  switch (I.getIntrinsicID()) {
  case Intrinsic::uadd_with_overflow: {
    Value *Sum = B.CreateAdd(X, Y);
    return makePair(Sum, B.CreateICmpULT(Sum, X));
  }
  case Intrinsic::usub_with_overflow:
    return makePair(B.CreateSub(X, Y), B.CreateICmpULT(X, Y));
  case Intrinsic::sadd_with_overflow: {
    Value *Sum = B.CreateAdd(X, Y);
    return makePair(Sum, IsNegative(B.CreateAnd(B.CreateXor(Sum, X), B.CreateXor(Sum, Y))));
  }
  case Intrinsic::ssub_with_overflow: {
    Value *Difference = B.CreateSub(X, Y);
    return makePair(Difference,
                    IsNegative(B.CreateAnd(B.CreateXor(X, Y), B.CreateXor(Difference, X))));
  }
  default:
    break;
  }

  const bool IsSigned = I.getIntrinsicID() == Intrinsic::smul_with_overflow;
  const unsigned Bits = Ty->getIntegerBitWidth();
  if (2 * Bits <= MaxBits) {
    Type *Wide = B.getIntNTy(2 * Bits);
    Value *Product =
        B.CreateMul(B.CreateIntCast(X, Wide, IsSigned), B.CreateIntCast(Y, Wide, IsSigned));
    Value *Result = B.CreateTrunc(Product, Ty);
    return makePair(Result, B.CreateICmpNE(B.CreateIntCast(Result, Wide, IsSigned), Product));
  }
  // The quotient tells. Nothing overflows with 0, which can't be a divisor.
  Value *Product = B.CreateMul(X, Y);
  Value *IsZero = B.CreateICmpEQ(Y, Zero);
  Value *Divisor = B.CreateSelect(IsZero, ConstantInt::get(Ty, 1), Y);
  Value *Differs =
      B.CreateICmpNE(IsSigned ? B.CreateSDiv(Product, Divisor) : B.CreateUDiv(Product, Divisor), X);
  Value *Overflow = B.CreateAnd(B.CreateNot(IsZero), Differs);
  if (IsSigned) // the smallest number times -1 is itself again
    Overflow = B.CreateOr(
        Overflow,
        B.CreateAnd(B.CreateICmpEQ(Y, Constant::getAllOnesValue(Ty)),
                    B.CreateICmpEQ(X, ConstantInt::get(Ty, APInt::getSignedMinValue(Bits)))));
  return makePair(Product, Overflow);
}

/// Intrinsics about single bits: in a word for short integers, by words for i64.
Value *TypeRewriter::countBits(IntrinsicInst &I) {
  const unsigned ID = I.getIntrinsicID(), Bits = I.getType()->getIntegerBitWidth();
  Value *X = I.getArgOperand(0);
  Type *Ty = I.getType();
  auto Call = [&](Value *V) -> Value * {
    if (ID == Intrinsic::ctlz || ID == Intrinsic::cttz)
      return B.CreateBinaryIntrinsic(ID, V, B.getFalse());
    return B.CreateUnaryIntrinsic(ID, V);
  };
  if (Bits == 64) {
    const Words W = splitWords(B, X);
    if (ID == Intrinsic::bswap || ID == Intrinsic::bitreverse)
      return joinWords(B, {Call(W.High), Call(W.Low)});
    Value *Low = Call(W.Low), *High = Call(W.High), *Count;
    if (ID == Intrinsic::ctpop) {
      Count = B.CreateAdd(Low, High);
    } else {
      // Begins in the one word, and goes on in the other one when that is 0.
      const bool FromTop = ID == Intrinsic::ctlz;
      Value *First = FromTop ? W.High : W.Low;
      Count =
          B.CreateSelect(B.CreateICmpEQ(First, B.getInt32(0)),
                         B.CreateAdd(FromTop ? Low : High, B.getInt32(32)), FromTop ? High : Low);
    }
    return B.CreateZExt(Count, Ty);
  }

  IntegerType *Wide = Bits > 32 ? B.getInt64Ty() : B.getInt32Ty();
  const unsigned Above = Wide->getBitWidth() - Bits;
  const bool ReversesOrder = ID == Intrinsic::bswap || ID == Intrinsic::bitreverse;
  Value *V = ReversesOrder ? getUntruncated(X, Wide) : nullptr; // what is above goes to the end
  if (!V)
    V = extend(X, Wide, false);
  switch (ID) {
  case Intrinsic::ctlz:
    V = B.CreateSub(Call(V), ConstantInt::get(Wide, Above));
    break;
  case Intrinsic::cttz:
    V = Call(B.CreateOr(V, ConstantInt::get(Wide, uint64_t(1) << Bits)));
    break;
  case Intrinsic::ctpop:
    V = Call(V);
    break;
  default: // the bits end up at the top
    V = B.CreateLShr(Call(V), Above);
  }
  return B.CreateTrunc(V, Ty);
}

/// The same in ordinary operations, for widths that no instruction has.
Value *TypeRewriter::expandIntrinsic(IntrinsicInst &I) {
  Value *X = I.getArgOperand(0), *Y = I.arg_size() > 1 ? I.getArgOperand(1) : nullptr;
  Type *Ty = X->getType();
  const unsigned Bits = Ty->getIntegerBitWidth();
  auto Choose = [&](CmpInst::Predicate Pred) {
    return B.CreateSelect(B.CreateICmp(Pred, X, Y), X, Y);
  };
  auto IsNegative = [&](Value *V) { return B.CreateICmpSLT(V, ConstantInt::get(Ty, 0)); };
  /// The end of the range on the side that a wrapped result has left.
  auto GetLimit = [&](Value *Wrapped) {
    return B.CreateXor(B.CreateAShr(Wrapped, Bits - 1),
                       ConstantInt::get(Ty, APInt::getSignedMinValue(Bits)));
  };
  switch (I.getIntrinsicID()) {
  case Intrinsic::abs:
    return B.CreateSelect(IsNegative(X), B.CreateNeg(X), X);
  case Intrinsic::smax:
    return Choose(CmpInst::ICMP_SGT);
  case Intrinsic::smin:
    return Choose(CmpInst::ICMP_SLT);
  case Intrinsic::umax:
    return Choose(CmpInst::ICMP_UGT);
  case Intrinsic::umin:
    return Choose(CmpInst::ICMP_ULT);
  case Intrinsic::uadd_sat: {
    Value *Sum = B.CreateAdd(X, Y);
    return B.CreateSelect(B.CreateICmpULT(Sum, X), Constant::getAllOnesValue(Ty), Sum);
  }
  case Intrinsic::usub_sat:
    return B.CreateSelect(B.CreateICmpUGT(X, Y), B.CreateSub(X, Y), ConstantInt::get(Ty, 0));
  case Intrinsic::sadd_sat: {
    Value *Sum = B.CreateAdd(X, Y);
    return B.CreateSelect(IsNegative(B.CreateAnd(B.CreateXor(Sum, X), B.CreateXor(Sum, Y))),
                          GetLimit(Sum), Sum);
  }
  case Intrinsic::ssub_sat: {
    Value *Difference = B.CreateSub(X, Y);
    return B.CreateSelect(IsNegative(B.CreateAnd(B.CreateXor(X, Y), B.CreateXor(Difference, X))),
                          GetLimit(Difference), Difference);
  }
  case Intrinsic::fshl:
  case Intrinsic::fshr: {
    const bool Left = I.getIntrinsicID() == Intrinsic::fshl;
    if (Bits == 1)
      return Left ? X : Y;
    if (auto *Known = dyn_cast<ConstantInt>(I.getArgOperand(2))) {
      const uint64_t By = Known->getValue().urem(Bits);
      if (By == 0)
        return Left ? X : Y;
      const uint64_t Up = Left ? By : Bits - By;
      return B.CreateOr(B.CreateShl(X, Up), B.CreateLShr(Y, Bits - Up));
    }
    Value *Amount = B.CreateURem(I.getArgOperand(2), ConstantInt::get(Ty, Bits));
    Value *Rest = B.CreateSub(ConstantInt::get(Ty, Bits - 1), Amount);
    // In two steps, because the other amount may be the whole width.
    Value *High = Left ? B.CreateShl(X, Amount) : B.CreateShl(B.CreateShl(X, 1), Rest);
    Value *Low = Left ? B.CreateLShr(B.CreateLShr(Y, 1), Rest) : B.CreateLShr(Y, Amount);
    return B.CreateOr(High, Low);
  }
  default:
    return nullptr;
  }
}

/// Combines the elements of a vector, one after the other.
Value *TypeRewriter::reduceVector(IntrinsicInst &I) {
  static constexpr struct {
    Intrinsic::ID Reduction;
    Instruction::BinaryOps Operation;
    Intrinsic::ID Call; ///< in place of an operation
  } Operations[] = {{Intrinsic::vector_reduce_add, Instruction::Add, 0},
                    {Intrinsic::vector_reduce_mul, Instruction::Mul, 0},
                    {Intrinsic::vector_reduce_and, Instruction::And, 0},
                    {Intrinsic::vector_reduce_or, Instruction::Or, 0},
                    {Intrinsic::vector_reduce_xor, Instruction::Xor, 0},
                    {Intrinsic::vector_reduce_fadd, Instruction::FAdd, 0},
                    {Intrinsic::vector_reduce_fmul, Instruction::FMul, 0},
                    {Intrinsic::vector_reduce_smax, {}, Intrinsic::smax},
                    {Intrinsic::vector_reduce_smin, {}, Intrinsic::smin},
                    {Intrinsic::vector_reduce_umax, {}, Intrinsic::umax},
                    {Intrinsic::vector_reduce_umin, {}, Intrinsic::umin},
                    {Intrinsic::vector_reduce_fmax, {}, Intrinsic::maxnum},
                    {Intrinsic::vector_reduce_fmin, {}, Intrinsic::minnum}};
  auto *Op = find_if(Operations, [&](auto &O) { return O.Reduction == I.getIntrinsicID(); });
  if (Op == std::end(Operations))
    return nullptr;
  Value *V = I.getArgOperand(I.arg_size() - 1);
  Value *Result = I.arg_size() == 2 ? I.getArgOperand(0) : nullptr;
  for (unsigned E = 0; E != cast<FixedVectorType>(V->getType())->getNumElements(); ++E) {
    Value *Element = getElement(V, E);
    Result = !Result    ? Element
             : Op->Call ? B.CreateBinaryIntrinsic(Op->Call, Result, Element)
                        : B.CreateBinOp(Op->Operation, Result, Element);
  }
  return Result;
}

/// The intrinsic of ours that rounds a float in the same way, or 0.
static unsigned getRounding(Intrinsic::ID ID) {
  switch (ID) {
  case Intrinsic::floor:
    return Intrinsic::zgpu_floor;
  case Intrinsic::ceil:
    return Intrinsic::zgpu_fceil;
  case Intrinsic::trunc:
    return Intrinsic::zgpu_trunc;
  case Intrinsic::round:
    return Intrinsic::zgpu_roundaz;
  case Intrinsic::rint:
  case Intrinsic::nearbyint:
  case Intrinsic::roundeven:
    return Intrinsic::zgpu_roundne;
  default:
    return 0;
  }
}

/// Shifts and conversions whose result stays at the end of its range. Also those of vectors.
Value *TypeRewriter::expandSaturation(IntrinsicInst &I) {
  Value *X = I.getArgOperand(0);
  Type *Ty = I.getType();
  const unsigned Bits = Ty->getScalarSizeInBits();
  const Intrinsic::ID Id = I.getIntrinsicID();
  const bool IsSigned = Id == Intrinsic::sshl_sat || Id == Intrinsic::fptosi_sat;
  const APInt Min = IsSigned ? APInt::getSignedMinValue(Bits) : APInt::getMinValue(Bits);
  const APInt Max = IsSigned ? APInt::getSignedMaxValue(Bits) : APInt::getMaxValue(Bits);
  Constant *Lowest = ConstantInt::get(Ty, Min), *Highest = ConstantInt::get(Ty, Max);

  if (Id == Intrinsic::sshl_sat || Id == Intrinsic::ushl_sat) {
    Value *By = I.getArgOperand(1), *Shifted = B.CreateShl(X, By);
    Value *Back = IsSigned ? B.CreateAShr(Shifted, By) : B.CreateLShr(Shifted, By);
    Value *Limit = Highest;
    if (IsSigned)
      Limit = B.CreateSelect(B.CreateICmpSLT(X, Constant::getNullValue(Ty)), Lowest, Highest);
    return B.CreateSelect(B.CreateICmpEQ(Back, X), Shifted, Limit);
  }

  // The limits as floats, none outside the range.
  auto GetFloat = [&](const APInt &Limit) {
    APFloat Float(X->getType()->getScalarType()->getFltSemantics());
    Float.convertFromAPInt(Limit, IsSigned, APFloat::rmTowardZero);
    return ConstantFP::get(X->getType(), Float);
  };
  Value *Result = IsSigned ? B.CreateFPToSI(X, Ty) : B.CreateFPToUI(X, Ty);
  Result = B.CreateSelect(B.CreateFCmpOLT(X, GetFloat(Min)), Lowest, Result);
  Result = B.CreateSelect(B.CreateFCmpOGT(X, GetFloat(Max)), Highest, Result);
  return B.CreateSelect(B.CreateFCmpUNO(X, X), Constant::getNullValue(Ty), Result);
}

Value *TypeRewriter::visitIntrinsicInst(IntrinsicInst &I) {
  if (I.getType()->isVectorTy() && isTriviallyVectorizable(I.getIntrinsicID()))
    return splitVector(I);
  if (unsigned Rounding = getRounding(I.getIntrinsicID()))
    return B.CreateCall(Intrinsic::getDeclaration(I.getModule(), Rounding, I.getType()),
                        I.getArgOperand(0));
  switch (I.getIntrinsicID()) {
  case Intrinsic::sshl_sat:
  case Intrinsic::ushl_sat:
  case Intrinsic::fptosi_sat:
  case Intrinsic::fptoui_sat:
    return expandSaturation(I);
  case Intrinsic::expect: // what is likely was of use to the optimiser
  case Intrinsic::expect_with_probability:
  case Intrinsic::ssa_copy:
    return I.getArgOperand(0);
  case Intrinsic::is_constant:
    return B.getFalse();
  default:
    break;
  }
  if (I.getIntrinsicID() == Intrinsic::fmuladd)
    return B.CreateFAdd(B.CreateFMul(I.getArgOperand(0), I.getArgOperand(1)), I.getArgOperand(2));
  if (Value *Result = reduceVector(I))
    return Result;
  if (auto *Memory = dyn_cast<MemIntrinsic>(&I); Memory && needsCopyLoop(*Memory))
    return expandCopy(*Memory);
  if (I.arg_size() == 0 || !I.getArgOperand(0)->getType()->isIntegerTy())
    return nullptr;
  const unsigned Bits = I.getArgOperand(0)->getType()->getIntegerBitWidth();
  const bool HasInstruction = Bits == 16 || Bits == 32;
  switch (I.getIntrinsicID()) {
  case Intrinsic::uadd_with_overflow:
  case Intrinsic::usub_with_overflow:
  case Intrinsic::sadd_with_overflow:
  case Intrinsic::ssub_with_overflow:
  case Intrinsic::smul_with_overflow:
    return expandOverflow(I);
  case Intrinsic::umul_with_overflow:
    return Bits == 32 ? nullptr : expandOverflow(I);
  case Intrinsic::ctlz:
  case Intrinsic::cttz:
  case Intrinsic::ctpop:
  case Intrinsic::bswap:
  case Intrinsic::bitreverse:
    return HasInstruction ? nullptr : countBits(I);
  default:
    return HasInstruction ? nullptr : expandIntrinsic(I);
  }
}

//===----------------------------------------------------------------------===//
// Memory, structures
//===----------------------------------------------------------------------===//

/// A load of a value that no group of registers takes at once, as loads of its parts.
Value *TypeRewriter::loadPieces(LoadInst &I) {
  Type *Ty = I.getType();
  Value *Pointer = I.getPointerOperand();
  auto Load = [&](Type *Part, uint64_t Offset) -> Value * {
    Value *Bytes = B.CreateBitCast(Pointer, B.getInt8PtrTy(I.getPointerAddressSpace()));
    if (Offset)
      Bytes = B.CreateGEP(B.getInt8Ty(), Bytes, B.getInt32(Offset));
    Value *At = B.CreateBitCast(Bytes, Part->getPointerTo(I.getPointerAddressSpace()));
    return B.CreateAlignedLoad(Part, At, commonAlignment(I.getAlign(), Offset), I.isVolatile());
  };
  Value *Result = UndefValue::get(Ty);
  if (auto *Struct = dyn_cast<StructType>(Ty)) {
    for (unsigned E = 0; E != Struct->getNumElements(); ++E)
      Result = B.CreateInsertValue(
          Result, Load(Struct->getElementType(E), DL.getStructLayout(Struct)->getElementOffset(E)),
          E);
  } else if (auto *Array = dyn_cast<ArrayType>(Ty)) {
    for (unsigned E = 0; E != Array->getNumElements(); ++E)
      Result = B.CreateInsertValue(
          Result, Load(Array->getElementType(), E * DL.getTypeAllocSize(Array->getElementType())),
          E);
  } else if (auto *Vector = dyn_cast<FixedVectorType>(Ty)) {
    Type *Element = Vector->getElementType();
    const uint64_t Size = DL.getTypeStoreSize(Element);
    const unsigned Step = isOdd(Element) ? 1 : MaxLoadRegs / divideCeil(Size, 4);
    for (unsigned Begin = 0, Count = Vector->getNumElements(); Begin < Count; Begin += Step) {
      const unsigned Part = std::min(Step, Count - Begin);
      Value *V = Load(Part == 1 ? Element : FixedVectorType::get(Element, Part), Begin * Size);
      for (unsigned E = 0; E != Part; ++E)
        Result =
            B.CreateInsertElement(Result, Part == 1 ? V : getElement(V, E), B.getInt32(Begin + E));
    }
  } else {
    IntegerType *Container = getContainer(Ty);
    Result = ConstantInt::get(Container, 0);
    for (uint64_t Byte = 0; Byte != DL.getTypeStoreSize(Ty); ++Byte)
      Result = B.CreateOr(
          Result, B.CreateShl(B.CreateZExt(Load(B.getInt8Ty(), Byte), Container), 8 * Byte));
    Result = B.CreateTrunc(Result, Ty);
  }
  return Result;
}

/// Vectors whose elements don't fill whole bytes lie in memory as one integer.
static bool isPackedVector(const Type *Ty) {
  return Ty->isVectorTy() && !Ty->isPtrOrPtrVectorTy() && Ty->getScalarSizeInBits() % 8 != 0;
}

Value *TypeRewriter::visitLoadInst(LoadInst &I) {
  Type *Ty = I.getType();
  if (isPackedVector(Ty)) {
    Type *Whole = B.getIntNTy(Ty->getPrimitiveSizeInBits());
    Value *Pointer =
        B.CreateBitCast(I.getPointerOperand(), Whole->getPointerTo(I.getPointerAddressSpace()));
    return B.CreateBitCast(B.CreateAlignedLoad(Whole, Pointer, I.getAlign(), I.isVolatile()), Ty);
  }
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  const bool IsLong =
      Vector &&
      Vector->getNumElements() * divideCeil(Vector->getScalarSizeInBits(), 32) > MaxLoadRegs;
  if (I.isAtomic() || I.getMetadata("promote.to.buffer"))
    return nullptr;
  return Ty->isAggregateType() || isOdd(Ty->getScalarType()) || IsLong ? loadPieces(I) : nullptr;
}

Value *TypeRewriter::visitStoreInst(StoreInst &I) {
  Value *V = I.getValueOperand(), *Pointer = I.getPointerOperand();
  Type *Ty = V->getType();
  const unsigned Space = I.getPointerAddressSpace();
  auto Store = [&](Value *Part, uint64_t Offset) {
    Value *Bytes = B.CreateBitCast(Pointer, B.getInt8PtrTy(Space));
    if (Offset)
      Bytes = B.CreateGEP(B.getInt8Ty(), Bytes, B.getInt32(Offset));
    Value *At = B.CreateBitCast(Bytes, Part->getType()->getPointerTo(Space));
    B.CreateAlignedStore(Part, At, commonAlignment(I.getAlign(), Offset), I.isVolatile());
  };
  if (isPackedVector(Ty)) {
    Store(B.CreateBitCast(V, B.getIntNTy(Ty->getPrimitiveSizeInBits())), 0);
  } else if (auto *Struct = dyn_cast<StructType>(Ty)) {
    for (unsigned E = 0; E != Struct->getNumElements(); ++E)
      Store(B.CreateExtractValue(V, E), DL.getStructLayout(Struct)->getElementOffset(E));
  } else if (auto *Array = dyn_cast<ArrayType>(Ty)) {
    for (unsigned E = 0; E != Array->getNumElements(); ++E)
      Store(B.CreateExtractValue(V, E), E * DL.getTypeAllocSize(Array->getElementType()));
  } else if (isOdd(Ty)) {
    Value *Whole = extend(V, getContainer(Ty), false);
    for (uint64_t Byte = 0; Byte != DL.getTypeStoreSize(Ty); ++Byte)
      Store(B.CreateTrunc(B.CreateLShr(Whole, 8 * Byte), B.getInt8Ty()), Byte);
  } else if (Ty->isVectorTy() && isOdd(Ty->getScalarType())) {
    const uint64_t Size = DL.getTypeStoreSize(Ty->getScalarType());
    for (unsigned E = 0; E != cast<FixedVectorType>(Ty)->getNumElements(); ++E)
      Store(getElement(V, E), E * Size);
  } else {
    return nullptr;
  }
  return erase(I);
}

Value *TypeRewriter::visitExtractValueInst(ExtractValueInst &I) {
  Value *Aggregate = I.getAggregateOperand();
  if (auto *Select = dyn_cast<SelectInst>(Aggregate))
    return B.CreateSelect(Select->getCondition(),
                          B.CreateExtractValue(Select->getTrueValue(), I.getIndices()),
                          B.CreateExtractValue(Select->getFalseValue(), I.getIndices()));
  if (auto *Freeze = dyn_cast<FreezeInst>(Aggregate))
    return B.CreateFreeze(B.CreateExtractValue(Freeze->getOperand(0), I.getIndices()));
  if (auto *Phi = dyn_cast<PHINode>(Aggregate)) {
    // A PHI of the member alone. In a loop it may come back to itself.
    PHINode *&Member = MemberPhis[{Phi, I.getIndices().vec()}];
    if (Member)
      return Member;
    Member = PHINode::Create(I.getType(), Phi->getNumIncomingValues(), "", Phi);
    PHINode *New = Member;
    for (unsigned N = 0; N != Phi->getNumIncomingValues(); ++N) {
      BasicBlock *From = Phi->getIncomingBlock(N);
      const int Known = New->getBasicBlockIndex(From);
      B.SetInsertPoint(From->getTerminator());
      New->addIncoming(Known >= 0 ? New->getIncomingValue(Known)
                                  : B.CreateExtractValue(Phi->getIncomingValue(N), I.getIndices()),
                       From);
    }
    return New;
  }
  Value *V = FindInsertedValue(Aggregate, I.getIndices(), &I);
  return V == &I ? nullptr : V;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class SelectableTypes : public FunctionPass {
public:
  static char ID;
  SelectableTypes() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override { return TypeRewriter(F).run(); }
};

} // namespace

char SelectableTypes::ID = 0;

static PassEntry<SelectableTypes> Entry("SelectableTypes", "Types that have registers");

FunctionPass *createSelectableTypes() { return new SelectableTypes; }

bool needsCopyLoop(const MemIntrinsic &I) {
  constexpr unsigned MaxBytes = 1024;
  constexpr unsigned MaxMovedBytes = 64; // all of them are in registers at once
  auto *Length = dyn_cast<ConstantInt>(I.getLength());
  return !Length || Length->getValue().ugt(isa<MemMoveInst>(I) ? MaxMovedBytes : MaxBytes);
}

} // namespace zgpu
