//===- Term.h - Formulas of single components --------------------------------===//
//
// Many built-in functions are formulas. With terms they read like ones:
//
//   Term T = Result * Result + 1.0;     // fmul, fadd
//   Term Bits = T.asBits() & 0x7FFF;    // bitcast, and
//
// A number takes the type of the term beside it. Instructions go to the end of the
// current block, in the order in which the formula is read.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_TERM_H
#define ZCC_FRONTEND_BUILDER_TERM_H

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

class Term {
public:
  Term(CodeGenHelper &Builder, llvm::Value *V) : Builder(&Builder), V(V) {}
  operator llvm::Value *() const { return V; }
  CodeGenHelper &getBuilder() const { return *Builder; }

  llvm::Type *getType() const { return V->getType(); }
  bool isHalf() const { return getType()->isHalfTy(); }
  /// A constant of the same type. Integers are cut to its width.
  Term number(double Number) const {
    llvm::Type *Ty = getType();
    if (Ty->isIntegerTy())
      return {*Builder, llvm::ConstantInt::get(Ty, int64_t(Number), true)};
    llvm::Constant *Constant = llvm::ConstantFP::get(Ty, Number);
    return {*Builder, isHalf() ? Builder->keepDigits(Constant, float(Number)) : Constant};
  }

#define ZCC_TERM_OPERATOR(Sign, IntegerOp, FloatOp)                                                \
  friend Term operator Sign(Term L, Term R) {                                                      \
    return L.combine(llvm::Instruction::IntegerOp, llvm::Instruction::FloatOp, R);                 \
  }                                                                                                \
  friend Term operator Sign(Term L, double R) { return L Sign L.number(R); }                       \
  friend Term operator Sign(double L, Term R) { return R.number(L) Sign R; }
  ZCC_TERM_OPERATOR(+, Add, FAdd)
  ZCC_TERM_OPERATOR(-, Sub, FSub)
  ZCC_TERM_OPERATOR(*, Mul, FMul)
  ZCC_TERM_OPERATOR(/, SDiv, FDiv)
  ZCC_TERM_OPERATOR(&, And, And)
  ZCC_TERM_OPERATOR(|, Or, Or)
  ZCC_TERM_OPERATOR(<<, Shl, Shl)
#undef ZCC_TERM_OPERATOR
  Term shiftRight(unsigned Bits, bool IsSigned = false) const {
    return {*Builder,
            Builder->createBinaryOp(IsSigned ? llvm::Instruction::AShr : llvm::Instruction::LShr, V,
                                    number(Bits))};
  }

  /// An i1. Predicates of floats and of integers.
  Term compare(llvm::CmpInst::Predicate Predicate, Term R) const {
    return {*Builder, Builder->createCmp(Predicate, V, R)};
  }
  Term compare(llvm::CmpInst::Predicate Predicate, double R) const {
    return compare(Predicate, number(R));
  }
  /// This term is the condition.
  Term select(Term True, Term False) const {
    return {*Builder, Builder->createSelect(V, True, False)};
  }

  /// An intrinsic that is declared for the type of its first argument.
  Term call(unsigned ID) const { return {*Builder, Builder->callIntrinsic(ID, getType(), V)}; }
  Term call(unsigned ID, llvm::Value *Second) const {
    return {*Builder, Builder->callIntrinsic(ID, getType(), {V, Second})};
  }
  Term call(unsigned ID, llvm::Value *Second, llvm::Value *Third) const {
    return {*Builder, Builder->callIntrinsic(ID, getType(), {V, Second, Third})};
  }
  Term negate() const { return call(zgpu::Intrinsic::zgpu_absneg, Builder->mConstI32One); }
  Term magnitude() const { return call(zgpu::Intrinsic::zgpu_absneg, Builder->mConstI32Zero); }
  Term reciprocal() const { return call(zgpu::Intrinsic::zgpu_rcp); }
  Term squareRoot() const { return call(zgpu::Intrinsic::sqrt); }

  Term cast(llvm::Instruction::CastOps Op, llvm::Type *Ty) const {
    return {*Builder, Builder->createCast(Op, V, Ty)};
  }
  /// The nearest float or half.
  Term toFloat(llvm::Type *Ty) const {
    if (Ty == getType())
      return *this;
    return cast(Ty->isHalfTy() ? llvm::Instruction::FPTrunc : llvm::Instruction::FPExt, Ty);
  }
  /// A float's bits as an integer.
  Term asBits() const {
    return cast(llvm::Instruction::BitCast, isHalf() ? Builder->mInt16Ty : Builder->mInt32Ty);
  }
  Term asFloat() const {
    return cast(llvm::Instruction::BitCast,
                getType()->isIntegerTy(16) ? Builder->mFloat16Ty : Builder->mFloat32Ty);
  }

private:
  Term combine(llvm::Instruction::BinaryOps IntegerOp, llvm::Instruction::BinaryOps FloatOp,
               Term R) const {
    return {*Builder,
            Builder->createBinaryOp(getType()->isIntegerTy() ? IntegerOp : FloatOp, V, R)};
  }

  CodeGenHelper *Builder;
  llvm::Value *V;
};

/// What Change makes of each component.
Operand *mapTerms(CodeGenHelper &Builder, Operand *O, llvm::function_ref<Term(Term)> Change);

} // namespace zcc

#endif
