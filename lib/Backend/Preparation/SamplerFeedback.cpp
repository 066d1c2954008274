//===- SamplerFeedback.cpp - Which texels would a sample read? -------------===//
//
// A sample can ask for nothing but notes on what it touches. The texture unit answers with
// the place of the notes and two words of bits, for each of eight parts:
//
//   %note = fsample(feedback, part 0, ...)           ; <4 x i32>: address, address, bits, bits
//   if (%note[2] | %note[3]) {
//     atomicrmw or %address, %note[2]
//     atomicrmw or %address + 4, %note[3]
//   }
//   ...
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// Bits of a sample's first operand.
static constexpr uint32_t AsksForFeedback = 1 << 23, GivesFeedback = 1 << 24;
// The part number takes bits 25 to 27. NumParts - 1 serves as its mask, so the number of parts has
// to stay a power of two.
static constexpr unsigned FirstPartBit = 25, NumParts = 8;

namespace {

class SamplerFeedback : public FunctionPass {
public:
  static char ID;
  SamplerFeedback() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Notes on the texels of a sample"; }
  bool runOnFunction(Function &F) override;
};

} // namespace

// A request has the first bit set and the second clear. The calls that createPart makes carry
// both, so they don't count as requests if the pass meets them again.
static bool asksForFeedback(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample: {
    auto *Mode = dyn_cast<ConstantInt>(I.getOperand(0));
    assert(Mode && "The attributes of a sample aren't constant");
    return (Mode->getZExtValue() & (AsksForFeedback | GivesFeedback)) == AsksForFeedback;
  }
  default:
    return false;
  }
}

// Copies the request with all its operands but the mode. The result type differs, so the intrinsic
// has to be declared anew for its overloaded types, listed in the order of its signature: the
// result first, then those of the operands.
static CallInst *createPart(IRBuilder<> &Builder, CallInst &Request, unsigned Part) {
  SmallVector<Value *, 7> Operands(Request.args());
  SmallVector<Type *, 4> Types = {FixedVectorType::get(Builder.getInt32Ty(), 4)};
  if (getIntrinsicID(&Request) == Intrinsic::zgpu_isample)
    Types.push_back(Operands[3]->getType());
  Types.append({Operands[5]->getType(), Operands[6]->getType()});
  constexpr uint32_t AllParts = (NumParts - 1) << FirstPartBit;
  const uint32_t Mode = cast<ConstantInt>(Operands[0])->getZExtValue();
  // Old part bits are cleared before the new ones go in. With only bit 23 set, part 3 gives
  // 0x00800000 | 0x01000000 | 0x06000000 = 0x07800000.
  Operands[0] = Builder.getInt32((Mode & ~AllParts) | GivesFeedback | Part << FirstPartBit);
  CallInst *Sample = Builder.CreateCall(
      Intrinsic::getDeclaration(Request.getModule(), getIntrinsicID(&Request), Types), Operands);
  Sample->copyMetadata(Request);
  Sample->setAttributes(Request.getAttributes());
  return Sample;
}

/// Notes the bits of a part, where there are any.
static void writeNotes(CallInst &Note, Instruction &Next) {
  IRBuilder<> Builder(&Next);
  Value *Words[4];
  // These stand before the split, in the block that dominates the one that writes.
  for (unsigned I = 0; I != 4; ++I)
    Words[I] = Builder.CreateExtractElement(&Note, I);
  // Kept from before the split, which moves Next and all that follows it to a new block.
  BasicBlock *Block = Next.getParent();
  Value *HasBits = Builder.CreateICmpNE(Builder.CreateOr(Words[2], Words[3]), Builder.getInt32(0));
  Instruction *End = SplitBlockAndInsertIfThen(HasBits, &Next, /*Unreachable=*/false);
  End->getParent()->setName(Block->getName() + ".write");
  Next.getParent()->setName(Block->getName() + ".split");

  Builder.SetInsertPoint(End);
  Function *Compose = Intrinsic::getDeclaration(Note.getModule(), Intrinsic::zgpu_compose_i64);
  Value *Place = Builder.CreateIntToPtr(Builder.CreateCall(Compose, {Words[0], Words[1]}),
                                        Builder.getInt32Ty()->getPointerTo(AddressSpace::Generic));
  // The first round writes Words[2] at Place, the second Words[3] four bytes on. Bits are only
  // ever added, so the order of the writes doesn't change the result.
  for (unsigned I = 0; I != 2; ++I)
    Builder.CreateAtomicRMW(AtomicRMWInst::Or,
                            I ? Builder.CreateConstGEP1_32(Builder.getInt32Ty(), Place, 1) : Place,
                            Words[2 + I], Align(4), AtomicOrdering::Monotonic);
}

bool SamplerFeedback::runOnFunction(Function &F) {
  SmallVector<CallInst *, 4> Requests;
  if (!isCalled(*F.getParent(),
                {Intrinsic::zgpu_fsample, Intrinsic::zgpu_gather_4x, Intrinsic::zgpu_isample}))
    return false;
  // Collected first, because the rewriting splits the blocks that this loop walks through.
  for (Instruction &I : instructions(F))
    if (asksForFeedback(I))
      Requests.push_back(cast<CallInst>(&I));
  for (CallInst *Request : Requests) {
    // Stays valid through all the splits, as it is moved and never replaced, even if it is the
    // next request.
    Instruction *Next = Request->getNextNode();
    for (unsigned Part = 0; Part != NumParts; ++Part) {
      // Made anew for each part: the last split has put Next into another block, and the next
      // sample belongs there, behind the join.
      IRBuilder<> Builder(Next);
      writeNotes(*createPart(Builder, *Request, Part), *Next);
    }
    // The notes have gone to memory, so whatever still reads the request's own result gets an
    // undefined value.
    Request->replaceAllUsesWith(UndefValue::get(Request->getType()));
    Request->eraseFromParent();
  }
  return !Requests.empty();
}

char SamplerFeedback::ID = 0;
static PassEntry<SamplerFeedback> Entry("SamplerFeedback", "Notes on the texels of a sample");

FunctionPass *createSamplerFeedback() { return new SamplerFeedback; }

} // namespace zgpu
