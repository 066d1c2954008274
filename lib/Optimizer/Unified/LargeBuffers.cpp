//===- LargeBuffers.cpp - Buffers with more texels than the GPU counts ----===//
//
// A texel buffer that is too large for buffer accesses is bound as a texture of 16384 x 16384 x 32
// texels. Front ends have marked the accesses; the buffer's size stands in its descriptor:
//
//   load.uav(.., %i)   =>   if (%i < count)
//                             load.uav(.., ((%i + offset) & 16383, .. >> 14 & 16383, .. >> 28))
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Where a call has what. Operand 0 says how it accesses the resource.
struct AccessRow {
  unsigned ID, Index, Resource;
  uint32_t Mark;       ///< the bits of operand 0 that a large buffer has
  uint32_t Clear, Set; ///< what makes it an access to a texture
};

/// What the descriptor tells.
struct Descriptor {
  Value *Count, *Offset, *HasAlpha;
};

} // namespace

static constexpr unsigned NoIndex = ~0u;
static constexpr uint32_t BufferMark = 6, TextureMark = 12;

static constexpr AccessRow Rows[] = {
    {Intrinsic::zgpu_atomic_op_uav, 4, 2, BufferMark, 0x13E, 0x110},
    {Intrinsic::zgpu_atomic64_op_uav, 4, 2, BufferMark, 0x13E, 0x110},
    {Intrinsic::zgpu_load_uav, 3, 2, BufferMark, 0x13E, 0x110},
    {Intrinsic::zgpu_store_uav, 3, 2, BufferMark, 0x13E, 0x110},
    {Intrinsic::zgpu_isample, 5, 3, TextureMark, 0x47C, 0x420},
    {Intrinsic::zgpu_uav_resinfo, NoIndex, 2, BufferMark, 0, 0},
    {Intrinsic::zgpu_texture_getbuf, NoIndex, 2, TextureMark, 0, 0},
};

static const AccessRow *findRow(const CallInst &Call) {
  auto *Row = find_if(Rows, [ID = getIntrinsicID(&Call)](auto &R) { return R.ID == ID; });
  return Row == std::end(Rows) ? nullptr : Row;
}

static uint32_t getAttributes(const CallInst &Call) {
  auto *Attributes = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  assert(Attributes && "uav ldst/tex attrs should a constant int");
  return Attributes->getZExtValue();
}

/// Of a vector or a map, the first element.
static Value *getFirstElement(IRBuilder<> &B, Value *V) {
  if (isCreateMapCall(V))
    return cast<CallInst>(V)->getArgOperand(0);
  return V->getType()->isVectorTy() ? B.CreateExtractElement(V, uint64_t(0)) : V;
}

static Descriptor readResourceDescriptor(IRBuilder<> &B, Value *Set, Value *Resource) {
  constexpr unsigned ReadsSize = 1057, AlphaBit = 12;
  if (match(Set, PatternMatch::m_AllOnes())) // bound, without a set
    Set = B.getInt32(0);
  Value *Words = createCall(B, Intrinsic::zgpu_get_resbase, {},
                            {B.getInt32(ReadsSize), Set, getFirstElement(B, Resource)});
  Value *Low = B.CreateExtractElement(Words, uint64_t(0));
  Value *High = B.CreateExtractElement(Words, uint64_t(1));
  Descriptor D;
  D.Count = B.CreateOr(B.CreateLShr(Low, 6), B.CreateShl(High, 26));
  D.Offset = B.CreateAnd(B.CreateLShr(High, 6), 63);
  D.HasAlpha =
      createCall(B, Intrinsic::zgpu_getbit, {B.getInt32Ty()}, {High, B.getInt32(AlphaBit)});
  return D;
}

/// (x, y, z) of a texel. The sum can have 33 bits.
static Value *getTexel(IRBuilder<> &B, Value *Index, Value *Offset) {
  constexpr unsigned SideBits = 14, Mask = (1 << SideBits) - 1, Carry = 1 << (32 - 2 * SideBits);
  Value *Sum = B.CreateAdd(Index, Offset);
  Value *HasCarry = B.CreateICmpULT(Sum, Index);
  Value *Slice = B.CreateOr(B.CreateLShr(Sum, 2 * SideBits),
                            B.CreateSelect(HasCarry, B.getInt32(Carry), B.getInt32(0)));
  Value *Row = B.CreateAnd(B.CreateLShr(Sum, SideBits), Mask);
  return createCall(B, Intrinsic::zgpu_icreate_map3,
                    {FixedVectorType::get(B.getInt32Ty(), 3), B.getInt32Ty()},
                    {B.CreateAnd(Sum, Mask), Row, Slice});
}

/// Behind the end, texels with four components have the alpha of the buffer's format.
static Value *getTexelBehindEnd(IRBuilder<> &B, Type *Ty, Value *HasAlpha) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  Constant *Zero = Constant::getNullValue(Ty);
  if (!Vector || Vector->getNumElements() != 4)
    return Zero;
  Type *Element = Vector->getElementType();
  Value *Alpha = Element->isFloatingPointTy() ? B.CreateUIToFP(HasAlpha, Element)
                                              : B.CreateZExtOrTrunc(HasAlpha, Element);
  return B.CreateInsertElement(Zero, Alpha, 3);
}

bool Expander::isOversizedAccess(const CallInst &Call) const {
  const AccessRow *Row = Options.LargeBuffersAsTextures ? findRow(Call) : nullptr;
  return Row && (getAttributes(Call) & Row->Mark) == Row->Mark;
}

void Expander::emulateOversizedAsTexture(CallInst &Call) {
  const AccessRow &Row = *findRow(Call);
  Type *Ty = Call.getType();
  IRBuilder<> B(&Call);
  const Descriptor D =
      readResourceDescriptor(B, Call.getArgOperand(1), Call.getArgOperand(Row.Resource));
  if (Row.Index == NoIndex) {
    Call.replaceAllUsesWith(
        Ty->isVectorTy() ? B.CreateInsertElement(Constant::getNullValue(Ty), D.Count, uint64_t(0))
                         : D.Count);
    Call.eraseFromParent();
    return;
  }

  Value *Index = getFirstElement(B, Call.getArgOperand(Row.Index));
  Index = B.CreateZExtOrTrunc(Index, B.getInt32Ty());
  Value *Outside = Ty->isVoidTy() ? nullptr : getTexelBehindEnd(B, Ty, D.HasAlpha);
  BasicBlock *Before = Call.getParent();
  Instruction *End = SplitBlockAndInsertIfThen(B.CreateICmpULT(Index, D.Count), &Call,
                                               /*Unreachable=*/false);
  End->getParent()->setName(Before->getName() + "_overszOperationBB");

  B.SetInsertPoint(End);
  SmallVector<Value *, 8> Operands(Call.args());
  Operands[0] = B.getInt32((getAttributes(Call) & ~Row.Clear) | Row.Set);
  Operands[Row.Index] = getTexel(B, Index, D.Offset);
  Type *Texel = Operands[Row.Index]->getType();
  SmallVector<Type *, 4> Types;
  if (!Ty->isVoidTy() && Row.ID != Intrinsic::zgpu_atomic_op_uav)
    Types.push_back(Ty);
  if (Row.ID == Intrinsic::zgpu_isample)
    Types.append({Operands[3]->getType(), Texel, Operands[6]->getType()});
  else
    Types.push_back(Texel);
  if (Row.ID == Intrinsic::zgpu_store_uav)
    Types.push_back(Operands[4]->getType());
  CallInst *Access = createCall(B, Row.ID, Types, Operands);
  Access->copyMetadata(Call);

  if (Outside) {
    B.SetInsertPoint(&Call);
    PHINode *Result = B.CreatePHI(Ty, 2);
    Result->addIncoming(Access, End->getParent());
    Result->addIncoming(Outside, Before);
    Call.replaceAllUsesWith(Result);
  }
  Call.eraseFromParent();
  expand(*Access); // 64-bit atomics have steps of their own
}

} // namespace zgpu
