//===- RowLoads.cpp - Rows of elements that end with the texture's row ----===//
//
// A buffer that is read as a texture has 256 or 512 elements in a row. A load of several elements
// that begins near the end goes on in the next row:
//
//   isam.ext(.., %i)   =>   if (%i % 512 + 4 > 512)
//                             one element at a time
//                           else
//                             isample(.., (%i / 512, %i % 512))
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

Value *Expander::expandIsamExt(CallInst &Call) {
  auto *Ty = cast<FixedVectorType>(Call.getType());
  const unsigned Bits = Ty->getScalarSizeInBits(), Count = Ty->getNumElements();
  assert((Bits == 16 || Bits == 32) && "ISAM return type can only be 16bits or 32 bits.");
  const unsigned RowShift = Options.Uses16BitStorage && Bits == 32 ? 8 : 9;
  const unsigned RowLength = 1u << RowShift;

  IRBuilder<> B(&Call);
  Value *Coordinate = Call.getArgOperand(5);
  Type *IndexTy = Coordinate->getType()->getScalarType();
  auto Sample = [&](Type *Result, Value *Element) {
    Value *Place =
        createCall(B, Intrinsic::zgpu_icreate_map2, {FixedVectorType::get(IndexTy, 2), IndexTy},
                   {B.CreateLShr(Element, RowShift), B.CreateAnd(Element, RowLength - 1)});
    SmallVector<Value *, 8> Operands(Call.args());
    Operands[5] = Place;
    CallInst *New = createCall(
        B, Intrinsic::zgpu_isample,
        {Result, Operands[3]->getType(), Place->getType(), Operands[6]->getType()}, Operands);
    New->copyMetadata(Call);
    return New;
  };

  Value *Index = Coordinate->getType()->isVectorTy()
                     ? B.CreateExtractElement(Coordinate, uint64_t(0))
                     : Coordinate;
  Value *Column = B.CreateAnd(Index, RowLength - 1);
  Value *IsSplit = B.CreateICmpUGT(Column, ConstantInt::get(IndexTy, RowLength - Count));
  Instruction *SplitEnd, *SingleEnd;
  SplitBlockAndInsertIfThenElse(IsSplit, &Call, &SplitEnd, &SingleEnd);
  SplitEnd->getParent()->setName("splited_load_BB");
  SingleEnd->getParent()->setName("single_load_BB");
  Call.getParent()->setName("load_merge_BB");

  B.SetInsertPoint(SingleEnd);
  Value *Single = Sample(Ty, Index);
  B.SetInsertPoint(SplitEnd);
  Value *Parts = UndefValue::get(Ty);
  for (unsigned N = 0; N != Count; ++N) {
    Value *Element = B.CreateAdd(Index, ConstantInt::get(IndexTy, N));
    Value *One = Sample(FixedVectorType::get(Ty->getElementType(), 1), Element);
    Parts = B.CreateInsertElement(Parts, B.CreateExtractElement(One, uint64_t(0)), N);
  }
  B.SetInsertPoint(&Call);
  PHINode *Result = B.CreatePHI(Ty, 2);
  Result->addIncoming(Single, SingleEnd->getParent());
  Result->addIncoming(Parts, SplitEnd->getParent());
  return Result;
}

} // namespace zgpu
