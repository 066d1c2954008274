//===- RandomIR.cpp - Functions on integers for testing selection ---------===//

#include "RandomIR.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Passes/PassBuilder.h"
#include <random>

using namespace llvm;

namespace zgpu {

namespace {

class Writer {
public:
  // Shape is held by reference and must outlive the Writer. The builder starts in a new entry
  // block.
  Writer(Function &F, const RandomIRShape &Shape)
      : F(F), Shape(Shape), B(BasicBlock::Create(F.getContext(), "", &F)), Random(Shape.Seed) {}

  void write() {
    // The pointer argument is left out, as pickValue converts between integers; writeBuffer
    // fetches it from F instead.
    for (Argument &A : F.args())
      if (A.getType()->isIntegerTy())
        Values.push_back(&A);
    writeStatements(Shape.Statements, 2);
    // Folds all values that are visible at the end into the result, so that an error in one of
    // them is likely to show. The values 2 and 5 give 0 * 31 + 2 = 2, then 2 * 31 + 5 = 67,
    // wrapping at 32 bits.
    Value *Sum = B.getInt32(0);
    for (Value *V : Values)
      Sum = B.CreateAdd(B.CreateMul(Sum, B.getInt32(31)), toType(V, B.getInt32Ty()));
    B.CreateRet(Sum);
  }

private:
  unsigned pick(unsigned N) { return Random() % N; }

  IntegerType *pickType() {
    // The repeated entries make half of the plain types 32 bits wide, while the odd widths are
    // equally likely.
    static constexpr unsigned Plain[] = {1, 8, 16, 32, 32, 32},
                              Odd[] = {1, 8, 16, 32, 64, 33, 24, 5};
    return Shape.OddForms ? B.getIntNTy(Odd[pick(array_lengthof(Odd))])
                          : B.getIntNTy(Plain[pick(array_lengthof(Plain))]);
  }

  Value *toType(Value *V, Type *Ty) {
    // The choice matters where V is narrower than Ty: a true i1 becomes 1 or -1. Truncation is the
    // same both ways, and equal widths leave V as it is.
    return pick(2) ? B.CreateZExtOrTrunc(V, Ty) : B.CreateSExtOrTrunc(V, Ty);
  }

  Value *pickValue(Type *Ty) {
    // One operand in five is a constant, cut to the width of Ty: 256 becomes 0 in i8, for
    // instance.
    if (pick(5) == 0) {
      static constexpr int64_t Constants[] = {0,    1,     -1,    2,     7,         10,       255,
                                              256,  511,   512,   600,   1023,      1024,     -512,
                                              -513, 32767, 65535, 65536, INT32_MIN, INT32_MAX};
      return ConstantInt::get(Ty, Constants[pick(array_lengthof(Constants))], true);
    }
    // Prefers recent values by looking at the latest twelve at most. Values mustn't be empty, or
    // pick would divide by zero; the integer arguments put there by write see to that.
    Value *V = Values[Values.size() - 1 - pick(std::min<unsigned>(Values.size(), 12))];
    return V->getType() == Ty ? V : toType(V, Ty);
  }

  /// Less than the width of Ty.
  Value *pickAmount(Type *Ty) {
    // A shift by the width or more would yield poison. At a power of two, Bits - 1 is a mask of
    // ones that lets through all valid amounts, such as 0 to 31 for 32 bits.
    const unsigned Bits = Ty->getIntegerBitWidth();
    if (pick(2) || Bits == 1 || !isPowerOf2_32(Bits))
      return ConstantInt::get(Ty, pick(Bits));
    return B.CreateAnd(pickValue(Ty), Bits - 1);
  }

  Value *writeDivision(Type *Ty) {
    // Neither 0 nor -1.
    if (Ty->getIntegerBitWidth() < 8)
      return pickValue(Ty);
    // Setting bit 1 rules out 0, and clearing bit 0 rules out -1, with which the smallest signed
    // number would overflow. The mask 14 leaves the divisors 2, 6, 10 and 14; -2 also lets large
    // and negative ones through. In an i1 the 2 would be lost, hence the limit on the width above.
    Value *D = B.CreateOr(B.CreateAnd(pickValue(Ty), ConstantInt::get(Ty, pick(2) ? -2 : 14, true)),
                          ConstantInt::get(Ty, 2));
    static constexpr Instruction::BinaryOps Operations[] = {Instruction::UDiv, Instruction::SDiv,
                                                            Instruction::URem, Instruction::SRem};
    return B.CreateBinOp(Operations[pick(4)], pickValue(Ty), D);
  }

  Value *writeVector() {
    const unsigned Count = 2 + pick(3);
    Type *Ty = pick(3) ? B.getInt32Ty() : B.getInt16Ty();
    // The undefined start doesn't reach the result, because the loop below fills every lane first.
    Value *V = UndefValue::get(FixedVectorType::get(Ty, Count));
    for (unsigned I = 0; I != Count; ++I)
      V = B.CreateInsertElement(V, pickValue(Ty), I);
    // Yields an index below Count, either known or computed, because an access beyond the vector
    // would be poison. The remainder is unsigned, so a negative number can't give a negative
    // index.
    auto PickIndex = [&]() -> Value * {
      return pick(2) ? (Value *)B.getInt32(pick(Count))
                     : B.CreateURem(pickValue(B.getInt32Ty()), B.getInt32(Count));
    };
    if (pick(2))
      V = B.CreateInsertElement(V, pickValue(Ty), PickIndex());
    if (pick(3) == 0) {
      SmallVector<int, 4> Mask;
      // The indices stay below Count and thus within V. Higher ones would select from the second
      // operand, which has no defined contents here.
      for (unsigned I = 0; I != Count; ++I)
        Mask.push_back(pick(Count));
      V = B.CreateShuffleVector(V, Mask);
    }
    if (Shape.OddForms && pick(2))
      V = B.CreateAdd(V, B.CreateXor(V, B.CreateVectorSplat(Count, pickValue(Ty))));
    return B.CreateExtractElement(V, PickIndex());
  }

  Value *pickFloat() {
    static constexpr float Constants[] = {0.0f, -0.0f, 1.0f, -2.0f, 0.5f, 3.0f, -1e10f};
    if (pick(4) == 0)
      return ConstantFP::get(B.getFloatTy(), Constants[pick(array_lengthof(Constants))]);
    // Integers of up to 64 bits convert to finite floats, so no NaN or infinity comes from here.
    Value *V = pickValue(pickType());
    return pick(2) ? B.CreateSIToFP(V, B.getFloatTy()) : B.CreateUIToFP(V, B.getFloatTy());
  }

  /// Something about floats whose bits are certain: a NaN isn't returned.
  Value *writeFloat() {
    Value *X = pickFloat(), *Y = pickFloat();
    if (pick(8) == 0) // not on the left, where the host's compares go wrong
      Y = ConstantFP::getNaN(B.getFloatTy());
    // Covers all predicates, including the two that are constantly false or true. A comparison
    // yields an i1, so even a NaN operand leaves a certain result.
    if (pick(3) == 0)
      return B.CreateFCmp(CmpInst::Predicate(pick(CmpInst::LAST_FCMP_PREDICATE + 1)), X, Y);
    switch (pick(5)) {
    case 0:
      X = B.CreateFSub(X, Y);
      break;
    case 1:
      X = B.CreateFMul(X, B.CreateFNeg(Y));
      break;
    case 2:
      X = B.CreateFAdd(Y, X);
      break;
    case 3: {
      // 1 + pick(14) leaves out predicates 0 and 15, whose results don't depend on the operands.
      Value *Compare = pick(2) ? B.CreateFCmpOGE(X, ConstantFP::get(B.getFloatTy(), 0.0))
                               : B.CreateFCmp(CmpInst::Predicate(1 + pick(14)), X, Y);
      X = B.CreateSelect(Compare, X, Y);
      break;
    }
    default: {
      Type *Ty = pickType();
      // Converting a float that doesn't fit the integer type would be poison. Shifting by half the
      // width leaves room: an i32 ends up between -32768 and 32767. The factor 0.25 adds
      // fractions, which the conversion cuts off towards zero.
      Value *Small =
          B.CreateSIToFP(B.CreateAShr(pickValue(Ty), Ty->getIntegerBitWidth() / 2), B.getFloatTy());
      Small = B.CreateFMul(Small, ConstantFP::get(B.getFloatTy(), pick(2) ? 0.25 : 1.0));
      return B.CreateFPToSI(Small, Ty);
    }
    }
    // X compares as ordered with itself unless it is a NaN. The bits of a NaN aren't fixed, so 7
    // replaces them.
    return B.CreateSelect(B.CreateFCmpORD(X, X), B.CreateBitCast(X, B.getInt32Ty()), B.getInt32(7));
  }

  Value *writeMemory() {
    auto *Ty = ArrayType::get(pick(2)   ? B.getInt32Ty()
                              : pick(2) ? B.getInt16Ty()
                                        : B.getInt8Ty(),
                              4);
    // The array is allocated at the top of the entry block even if the builder is inside a loop,
    // where each pass would take more stack.
    IRBuilder<> Entry(&F.getEntryBlock(), F.getEntryBlock().begin());
    Value *Array = Entry.CreateAlloca(Ty);
    auto Address = [&](Value *Index) { return B.CreateGEP(Ty, Array, {B.getInt32(0), Index}); };
    // All four elements are written before one is read, so the load can't see undefined memory.
    // The mask 3 keeps its index within the array.
    for (unsigned I = 0; I != 4; ++I)
      B.CreateStore(pickValue(Ty->getElementType()), Address(B.getInt32(I)));
    return B.CreateLoad(Ty->getElementType(), Address(B.CreateAnd(pickValue(B.getInt32Ty()), 3)));
  }

  Value *writeIntrinsic(Type *Ty) {
    static constexpr Intrinsic::ID Binary[] = {
        Intrinsic::smax,     Intrinsic::smin,     Intrinsic::umax,     Intrinsic::umin,
        Intrinsic::uadd_sat, Intrinsic::usub_sat, Intrinsic::sadd_sat, Intrinsic::ssub_sat};
    static constexpr Intrinsic::ID Overflow[] = {
        Intrinsic::uadd_with_overflow, Intrinsic::usub_with_overflow, Intrinsic::umul_with_overflow,
        Intrinsic::sadd_with_overflow, Intrinsic::ssub_with_overflow};
    Value *X = pickValue(Ty), *Y = pickValue(Ty);
    switch (pick(5)) {
    case 0:
      // The false flag makes the smallest signed number map to itself instead of to poison.
      return B.CreateBinaryIntrinsic(Intrinsic::abs, X, B.getFalse());
    case 1: // the host gets those of other widths wrong
      if (!isPowerOf2_32(Ty->getIntegerBitWidth()))
        return X;
      return B.CreateIntrinsic(pick(2) ? Intrinsic::fshl : Intrinsic::fshr, {Ty},
                               {X, Y, pickValue(Ty)});
    case 2: {
      Value *Pair = B.CreateBinaryIntrinsic(Overflow[pick(array_lengthof(Overflow))], X, Y);
      // The flag of the pair takes part in the result: on overflow Y is chosen, otherwise the
      // wrapped or exact number.
      return B.CreateSelect(B.CreateExtractValue(Pair, 1), Y, B.CreateExtractValue(Pair, 0));
    }
    case 3:
      return B.CreateFreeze(X);
    default:
      return B.CreateBinaryIntrinsic(Binary[pick(array_lengthof(Binary))], X, Y);
    }
  }

  /// Writes and reads at some places of the buffer that the last argument points into.
  Value *writeBuffer() {
    Type *I32 = B.getInt32Ty(), *I16 = B.getInt16Ty();
    Type *Types[] = {I32,
                     I16,
                     B.getInt8Ty(),
                     FixedVectorType::get(I32, 3),
                     FixedVectorType::get(I16, 2),
                     StructType::get(I16, I32),
                     B.getInt64Ty(),
                     B.getIntNTy(24),
                     FixedVectorType::get(I32, 7)};
    // Moves the pointer by up to 8 bytes either way, then by -30 to 29 bytes or by a masked value
    // less 16, -16 to 15. Accesses thus start between -38 and 37, and with the largest type, 28
    // bytes, they stay within bytes -38 to 64 around the argument. The caller's buffer has to
    // cover these.
    auto GetAddress = [&](Type *Ty) {
      Value *P = F.getArg(F.arg_size() - 1);
      if (pick(3) == 0)
        P = B.CreateGEP(I32, B.CreateBitCast(P, I32->getPointerTo(1)), B.getInt32(pick(5) - 2));
      P = B.CreateBitCast(P, B.getInt8PtrTy(1));
      Value *Offset = pick(2) ? (Value *)B.getInt32(int(pick(60)) - 30)
                              : B.CreateSub(B.CreateAnd(pickValue(I32), 31), B.getInt32(16));
      if (pick(3) == 0)
        Offset = B.CreateSExt(Offset, B.getInt64Ty());
      P = B.CreateGEP(B.getInt8Ty(), P, Offset);
      // The address may now be the plain argument or the moved one, which is decided at run time.
      if (pick(4) == 0)
        P = B.CreateSelect(pickValue(B.getInt1Ty()), P, F.getArg(F.arg_size() - 1));
      return B.CreateBitCast(P, Ty->getPointerTo(1));
    };
    // Without odd forms the choice ends at the first five types, which leaves out the struct, the
    // wider and uneven integers and the long vector.
    const unsigned Kinds = Shape.OddForms ? array_lengthof(Types) : 5;
    Type *Ty = Types[pick(Kinds)];
    // Offsets may be odd, so no access may promise more than byte alignment. The places are drawn
    // separately and can overlap.
    Value *V = B.CreateAlignedLoad(Ty, GetAddress(Ty), Align(1));
    B.CreateAlignedStore(V, GetAddress(Ty), Align(1));
    Type *Simple = Types[pick(3)];
    B.CreateAlignedStore(pickValue(Simple), GetAddress(Simple), Align(1));
    // Values takes integers only, so one element or member stands for the whole.
    if (Ty->isVectorTy())
      return B.CreateExtractElement(V, B.getInt32(1));
    return Ty->isStructTy() ? B.CreateExtractValue(V, pick(2)) : V;
  }

  Value *writeValue() {
    Type *Ty = pickType();
    // Kinds 12 to 14, the intrinsics, come up with odd forms only. Kinds 10 and 11 have no case of
    // their own and fall to the default.
    switch (pick(Shape.OddForms ? 15 : 12)) {
    case 0:
    case 1: {
      static constexpr Instruction::BinaryOps Shifts[] = {Instruction::Shl, Instruction::LShr,
                                                          Instruction::AShr};
      // A statement of its own draws X before the amount; C++ leaves the order of a call's
      // arguments open.
      Value *X = pickValue(Ty);
      return B.CreateBinOp(Shifts[pick(3)], X, pickAmount(Ty));
    }
    case 2:
      return writeDivision(Ty);
    case 3:
    case 4: {
      Value *X = pickValue(Ty), *Y = pickValue(Ty);
      return B.CreateICmp(CmpInst::Predicate(CmpInst::FIRST_ICMP_PREDICATE + pick(10)), X, Y);
    }
    case 5: {
      Value *C = pickValue(B.getInt1Ty()), *X = pickValue(Ty), *Y = pickValue(Ty);
      return B.CreateSelect(C, X, Y);
    }
    case 6:
      return writeVector();
    case 7:
      return writeMemory();
    case 8:
      return writeFloat();
    case 9:
      return writeBuffer();
    case 12:
    case 13:
    case 14:
      return writeIntrinsic(Ty);
    default: {
      static constexpr Instruction::BinaryOps Operations[] = {Instruction::Add, Instruction::Sub,
                                                              Instruction::Mul, Instruction::And,
                                                              Instruction::Or,  Instruction::Xor};
      Value *X = pickValue(Ty), *Y = pickValue(Ty);
      return B.CreateBinOp(Operations[pick(6)], X, Y);
    }
    }
  }

  // Splits the code into 2 to 5 ways that meet again in Join, where a PHI of their results is the
  // one new value.
  void writeBranch(unsigned Depth) {
    const size_t Visible = Values.size();
    const unsigned Ways = 2 + (pick(2) ? pick(4) : 0);
    BasicBlock *Join = BasicBlock::Create(F.getContext(), "", &F);
    SmallVector<std::pair<Value *, BasicBlock *>, 6> Results;
    BasicBlock *Head = B.GetInsertBlock();
    IntegerType *Ty = pickType();
    // Drawn while the builder is still in Head, because pickValue may write conversions, and these
    // must stand before the terminator that is added once all ways exist.
    Value *Selector =
        Ways == 2 ? pickValue(B.getInt1Ty()) : pickValue(pick(2) ? B.getInt32Ty() : B.getInt8Ty());
    SmallVector<BasicBlock *, 6> Blocks;
    for (unsigned I = 0; I != Ways; ++I) {
      Blocks.push_back(BasicBlock::Create(F.getContext(), "", &F, Join));
      B.SetInsertPoint(Blocks.back());
      writeStatements(1 + pick(4), Depth - 1);
      Results.emplace_back(pickValue(Ty), nullptr);
      // Statements inside may have opened further blocks, so the PHI's predecessor is where the
      // builder stands now, not necessarily Blocks[I].
      Results.back().second = B.GetInsertBlock();
      B.CreateBr(Join);
      // What one way computes dominates neither the other ways nor Join, so it is forgotten here.
      Values.resize(Visible);
    }
    B.SetInsertPoint(Head);
    if (Ways == 2) {
      B.CreateCondBr(Selector, Blocks[0], Blocks[1]);
    } else {
      SwitchInst *Switch = B.CreateSwitch(Selector, Blocks[0]);
      auto *CaseTy = cast<IntegerType>(Selector->getType());
      for (unsigned I = 1; I != Ways; ++I)
        Switch->addCase(ConstantInt::get(CaseTy, pick(2) ? I : 150 + 20 * I), Blocks[I]);
    }
    B.SetInsertPoint(Join);
    PHINode *Phi = B.CreatePHI(Ty, Ways);
    for (auto [V, Block] : Results)
      Phi->addIncoming(V, Block);
    Values.push_back(Phi);
  }

  void writeLoop(unsigned Depth) {
    const size_t Visible = Values.size();
    IntegerType *Ty = pickType();
    BasicBlock *Head = B.GetInsertBlock(), *Body = BasicBlock::Create(F.getContext(), "", &F),
               *Exit = BasicBlock::Create(F.getContext(), "", &F);
    // Has to come before the branch to Body, as it may write a conversion into Head.
    Value *Start = pickValue(Ty);
    B.CreateBr(Body);
    B.SetInsertPoint(Body);
    // PHIs must stand at the top of their block, so they are created empty and get their inputs
    // once the body is written.
    PHINode *Counter = B.CreatePHI(B.getInt32Ty(), 2), *Carried = B.CreatePHI(Ty, 2);
    Values.push_back(Carried);
    Values.push_back(Counter);
    writeStatements(1 + pick(4), Depth - 1);
    Value *Next = B.CreateAdd(Counter, B.getInt32(1)), *Result = pickValue(Ty);
    Counter->addIncoming(B.getInt32(0), Head);
    // The back edge leaves from the block in which the body ended, which differs from Body if it
    // holds branches or loops.
    Counter->addIncoming(Next, B.GetInsertBlock());
    Carried->addIncoming(Start, Head);
    Carried->addIncoming(Result, B.GetInsertBlock());
    // The test is at the bottom, so the body runs 1 to 5 times and the loop is sure to end. With
    // the bound 3, Next is 1 and 2 on the way back and 3 on the way out.
    B.CreateCondBr(B.CreateICmpULT(Next, B.getInt32(1 + pick(5))), Body, Exit);
    B.SetInsertPoint(Exit);
    Values.resize(Visible);
    // Exit is reached through the end of the body only, so Result is available there without a
    // PHI.
    Values.push_back(Result);
  }

  // At depth 0 the kinds 0 and 1 turn into plain values too, which ends the recursion.
  void writeStatements(unsigned Count, unsigned Depth) {
    for (unsigned I = 0; I != Count; ++I) {
      const unsigned Kind = pick(12);
      if (Depth && Kind == 0)
        writeBranch(Depth);
      else if (Depth && Kind == 1)
        writeLoop(Depth);
      else
        Values.push_back(writeValue());
    }
  }

  Function &F;
  const RandomIRShape &Shape;
  IRBuilder<> B;
  std::mt19937_64 Random;
  SmallVector<Value *, 64> Values;
};

} // namespace

static void optimize(Function &F) {
  // The proxies registered below let the managers refer to each other. Declared in this order, MAM
  // is destroyed first and LAM last.
  LoopAnalysisManager LAM;
  FunctionAnalysisManager FAM;
  CGSCCAnalysisManager CGAM;
  ModuleAnalysisManager MAM;
  PipelineTuningOptions Tuning;
  Tuning.LoopVectorization = Tuning.SLPVectorization = false;
  PassBuilder Builder(nullptr, Tuning);
  Builder.registerModuleAnalyses(MAM);
  Builder.registerCGSCCAnalyses(CGAM);
  Builder.registerFunctionAnalyses(FAM);
  Builder.registerLoopAnalyses(LAM);
  // Without these links a function pass couldn't ask for loop analyses, so this has to come before
  // the run.
  Builder.crossRegisterProxies(LAM, FAM, CGAM, MAM);
  Builder.buildFunctionSimplificationPipeline(OptimizationLevel::O2, ThinOrFullLTOPhase::None)
      .run(F, FAM);
}

Function *buildRandomIR(Module &M, const RandomIRShape &Shape) {
  LLVMContext &Context = M.getContext();
  Type *I32 = Type::getInt32Ty(Context);
  // Writer relies on this signature: the integers are the first values to choose from, and the
  // pointer has to be last, where writeBuffer looks for it.
  auto *Type = FunctionType::get(I32,
                                 {I32, I32, Type::getInt16Ty(Context), Type::getInt8Ty(Context),
                                  Type::getInt8PtrTy(Context, /*Global=*/1)},
                                 false);
  auto *F = Function::Create(Type, GlobalValue::ExternalLinkage, "f" + Twine(Shape.Seed), M);
  Writer(*F, Shape).write();
  if (Shape.Optimize)
    optimize(*F);
  return F;
}

} // namespace zgpu
