//===- SelectableTypes.h - Brings the IR into types that have registers ---===//
//
// Runs before ZGPUEmulate and ZGPUISelPrepare. LLVM's optimisers use integers of any width and do
// arithmetic on whole vectors and structures. Selection knows arithmetic on 8, 16 and 32
// bits, so the rest is rewritten here:
//
//   vectors       element by element, where an instruction has no vector form
//   structures    loads and stores of their elements
//   i1            logical operations
//   odd widths    a wider integer, with whatever is above the value cleared or filled
//                 with the sign where it matters
//   33 to 63 bits i64, which ZGPUEmulate takes apart
//   wider ones    LLVM moves vectors through them; whoever reads bits gets them from the
//                 vector. What is computed is such a vector, too
//
//   lshr i24 %x, %n   =>   %c = and i32 (zext %x), 0xFFFFFF
//                          %s = lshr i32 %c, %n
//                          trunc %s to i24
//
// Values of odd widths stay what they are: selection puts them into the next wider
// register, where anything may stand above them.
//
// SelectableTypes.cpp         the walk through a function
// ...Integers.cpp             i1 and odd widths
// ...HugeIntegers.cpp         integers without registers
// ...Vectors.cpp              vectors
// ...Memory.cpp               loads, stores and structures
// ...Intrinsics.cpp           what LLVM has intrinsics for and the GPU no instruction
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_SELECTABLETYPES_H
#define ZGPU_BACKEND_PREPARATION_SELECTABLETYPES_H

#include "llvm/Analysis/TargetFolder.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstVisitor.h"
#include "llvm/IR/ValueHandle.h"
#include <map>

namespace zgpu {

/// Rewrites one function. Each visit function returns what takes the instruction's place: the
/// instruction itself when it was changed, or null when nothing is to be done.
class TypeRewriter : public llvm::InstVisitor<TypeRewriter, llvm::Value *> {
public:
  explicit TypeRewriter(llvm::Function &F)
      : F(F), DL(F.getParent()->getDataLayout()),
        B(F.getContext(), llvm::TargetFolder(DL),
          llvm::IRBuilderCallbackInserter([this](llvm::Instruction *I) {
            Worklist.push_back(I);
            MayBeDead.push_back(I);
          })) {}

  bool run();

  llvm::Value *visitInstruction(llvm::Instruction &) { return nullptr; }
  llvm::Value *visitBinaryOperator(llvm::BinaryOperator &I);
  llvm::Value *visitUnaryOperator(llvm::UnaryOperator &I) { return splitVector(I); }
  llvm::Value *visitICmpInst(llvm::ICmpInst &I);
  llvm::Value *visitFCmpInst(llvm::FCmpInst &I) { return splitVector(I); }
  llvm::Value *visitSelectInst(llvm::SelectInst &I) { return splitVector(I); }
  llvm::Value *visitCastInst(llvm::CastInst &I);
  llvm::Value *visitBitCastInst(llvm::BitCastInst &I);
  llvm::Value *visitIntrinsicInst(llvm::IntrinsicInst &I);
  llvm::Value *visitLoadInst(llvm::LoadInst &I);
  llvm::Value *visitStoreInst(llvm::StoreInst &I);
  llvm::Value *visitExtractValueInst(llvm::ExtractValueInst &I);
  llvm::Value *visitExtractElementInst(llvm::ExtractElementInst &I);
  llvm::Value *visitInsertElementInst(llvm::InsertElementInst &I);
  llvm::Value *visitGetElementPtrInst(llvm::GetElementPtrInst &I);
  llvm::Value *visitSwitchInst(llvm::SwitchInst &I);

private:
  /// The widest integer that a pair of registers holds.
  static constexpr unsigned MaxBits = 64;

  void rewriteAll();
  void rewrite(llvm::Instruction &I);
  void checkTypes() const;
  void replace(llvm::Instruction &I, llvm::Value *New);
  llvm::Value *erase(llvm::Instruction &I) {
    I.eraseFromParent();
    Changed = true;
    return nullptr;
  }
  void makeVoteValues();
  void makeVoteValue(llvm::Instruction &GetOne);

  // Vectors.
  llvm::Value *getElement(llvm::Value *V, unsigned Index);
  llvm::Value *splitVector(llvm::Instruction &I);
  void splitPhi(llvm::PHINode &Phi);
  llvm::Value *castThroughInteger(llvm::Value *V, llvm::Type *To);
  llvm::Value *extendElements(llvm::Value *Vector);
  llvm::Value *getPieceOfElement(llvm::Value *Vector, const llvm::ConstantInt &Index);
  llvm::Value *makeWordIndex(llvm::Value *Index, bool IsSigned);

  // Odd widths.
  static bool isOdd(const llvm::Type *Ty) {
    if (!Ty->isIntegerTy())
      return false;
    const unsigned Bits = Ty->getIntegerBitWidth();
    return Bits != 1 && (Bits < 8 || !llvm::isPowerOf2_32(Bits));
  }
  /// Groups of registers hold elements of 8 bits and more, and flags stand alone.
  static bool hasOddElements(const llvm::Type *Ty) {
    return Ty->getScalarType()->isIntegerTy(1) || isOdd(Ty->getScalarType());
  }
  /// Most of a shader: numbers as registers hold them.
  static bool isPlainArithmetic(const llvm::Instruction &I) {
    const llvm::Type *Ty = I.getType();
    return llvm::isa<llvm::BinaryOperator>(I) && !Ty->isVectorTy() && !isStrange(Ty) &&
           !hasOddElements(Ty);
  }
  /// The register type that holds an odd integer.
  llvm::IntegerType *getContainer(const llvm::Type *Ty) {
    return B.getIntNTy(std::max<unsigned>(8, llvm::PowerOf2Ceil(Ty->getIntegerBitWidth())));
  }
  llvm::Value *getUntruncated(llvm::Value *V, llvm::Type *To);
  llvm::Value *widen(llvm::Value *V, llvm::Type *To);
  llvm::IntegerType *chooseContainer(const llvm::User &I);
  llvm::Value *extend(llvm::Value *V, llvm::Type *To, bool IsSigned);
  llvm::Value *rewriteOdd(llvm::BinaryOperator &I);
  llvm::Value *castToGeneric(llvm::Value *V);
  void cutSwitch(llvm::SwitchInst &I);
  llvm::Value *rewriteBool(llvm::BinaryOperator &I);

  // Intrinsics.
  llvm::Value *expandIntrinsic(llvm::IntrinsicInst &I);
  llvm::Value *expandOverflow(llvm::IntrinsicInst &I);
  llvm::Value *expandCopy(llvm::MemIntrinsic &I);
  llvm::Value *fillByWords(llvm::MemSetInst &I);
  llvm::Value *expandSaturation(llvm::IntrinsicInst &I);
  llvm::Value *reduceVector(llvm::IntrinsicInst &I);
  llvm::Value *widenSubgroupArithmetic(llvm::IntrinsicInst &I);
  llvm::Value *countBits(llvm::IntrinsicInst &I);
  llvm::Value *makePair(llvm::Value *Result, llvm::Value *Overflow);

  llvm::Value *loadPieces(llvm::LoadInst &I);

  // Integers without registers.
  static bool isHuge(const llvm::Type *Ty) {
    return Ty->isIntOrIntVectorTy() && Ty->getScalarSizeInBits() > MaxBits;
  }
  /// Is it neither for registers nor for memory?
  static bool isStrange(const llvm::Type *Ty) {
    Ty = Ty->getScalarType();
    return Ty->isIntegerTy() ? Ty->getIntegerBitWidth() > MaxBits
                             : Ty->isFloatingPointTy() && !Ty->isHalfTy() && !Ty->isFloatTy();
  }
  using WordList = llvm::SmallVector<llvm::Value *, 4>;
  WordList getWords(llvm::Value *V, bool IsSigned);
  llvm::Value *joinWords(llvm::ArrayRef<llvm::Value *> Words, llvm::Type *To);
  WordList addWords(llvm::ArrayRef<llvm::Value *> X, llvm::ArrayRef<llvm::Value *> Y,
                    bool IsDifference);
  WordList multiplyWords(llvm::ArrayRef<llvm::Value *> X, llvm::ArrayRef<llvm::Value *> Y);
  WordList shiftWords(WordList Words, llvm::Value *By, llvm::Instruction::BinaryOps Opcode);
  WordList computeWords(llvm::Instruction &I);
  llvm::Value *compareWords(llvm::ICmpInst &I);
  void loadAsVector(llvm::LoadInst &Load);
  void splitHugeArithmetic();
  bool rewriteHuge(llvm::Instruction &I);
  llvm::Value *getBits(llvm::Value *V, int Offset, llvm::IntegerType *To);
  [[noreturn]] void reportHuge(const llvm::Value &V) const;

  llvm::Function &F;
  const llvm::DataLayout &DL;
  llvm::IRBuilder<llvm::TargetFolder, llvm::IRBuilderCallbackInserter> B;
  std::vector<llvm::WeakVH> Worklist; ///< what has been made, or may be simpler now
  /// Extensions into a container: nothing is to be done for them, as selection copies the register.
  llvm::SmallPtrSet<const llvm::Value *, 16> PlainCopies;
  std::map<std::pair<const llvm::PHINode *, std::vector<unsigned>>, llvm::PHINode *> MemberPhis;
  llvm::SmallVector<llvm::WeakTrackingVH, 32> MayBeDead;
  bool Changed = false, HasStrangeTypes = false;
};

} // namespace zgpu

#endif
