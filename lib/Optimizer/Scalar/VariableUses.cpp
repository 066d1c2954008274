//===- VariableUses.cpp - Who reads and writes a variable of a function ---===//

#include "Optimizer/Scalar/VariableUses.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

// Follows the address of a stack variable to its readers and writers, describes pointers as byte
// offsets plus array indices, recognizes loops that count from 0, and erases writes nobody needs.
// The constructor walks through address computations and casts; a use it cannot classify clears
// IsKnown and stops the walk, so both lists are complete only while IsKnown holds. Place and its
// terms tell where an access lands, getCounted which values its index takes, and eraseWrites also
// ends loops left idle.
VariableUses::VariableUses(AllocaInst &Variable) {
  SmallVector<Value *, 16> Addresses = {&Variable};
  while (!Addresses.empty() && IsKnown)
    for (Use &U : Addresses.pop_back_val()->uses()) {
      auto *I = cast<Instruction>(U.getUser());
      // The operand decides, not just the instruction: storing the address itself lets it escape,
      // and a copy within the variable has two uses and enters both lists.
      auto *Copy = dyn_cast<MemCpyInst>(I);
      auto *Mark = dyn_cast<IntrinsicInst>(I);
      if (isa<GetElementPtrInst, BitCastInst>(I))
        Addresses.push_back(I);
      else if (isa<LoadInst>(I) || (Copy && &Copy->getRawSourceUse() == &U))
        Reads.push_back(I);
      else if ((isa<StoreInst>(I) && U.getOperandNo() == StoreInst::getPointerOperandIndex()) ||
               (Copy && &Copy->getRawDestUse() == &U) || (Mark && Mark->isLifetimeStartOrEnd()))
        Writes.push_back(I);
      else
        IsKnown = false;
    }
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

static void addIndices(const GetElementPtrInst &Address, const DataLayout &DL, Place &To) {
  // What the previous index stepped into. The first index has no such type, so its count stays 0,
  // unknown. For [8 x float] indexed by 0 and %i, the 0 adds nothing and %i gets 4 bytes and a
  // count of 8.
  Type *Whole = nullptr;
  for (auto T = gep_type_begin(Address); T != gep_type_end(Address); ++T) {
    auto *Known = dyn_cast<ConstantInt>(T.getOperand());
    const int64_t Bytes = DL.getTypeAllocSize(T.getIndexedType());
    if (StructType *Struct = T.getStructTypeOrNull())
      To.Start += DL.getStructLayout(Struct)->getElementOffset(Known->getZExtValue());
    else if (Known)
      To.Start += Known->getSExtValue() * Bytes;
    else
      To.Indices.push_back(
          {T.getOperand(), Bytes, Whole && Whole->isArrayTy() ? Whole->getArrayNumElements() : 0});
    Whole = T.getIndexedType();
  }
}

Place::Place(Value *Pointer, const DataLayout &DL) {
  Pointer = Pointer->stripPointerCasts();
  while (auto *Address = dyn_cast<GetElementPtrInst>(Pointer)) {
    addIndices(*Address, DL, *this);
    Pointer = Address->getPointerOperand()->stripPointerCasts();
  }
  // Start and Indices are filled for other bases too, so they are places in a variable only when
  // this is not null.
  Variable = dyn_cast<AllocaInst>(Pointer);
}

AddressTerms Place::getTerms(const DataLayout &DL) const {
  AddressTerms Sum;
  Sum.Offset = Start;
  for (const ArrayIndex &I : Indices) {
    // An index i + 2 of 16-byte elements, once split, adds 32 to the offset and i * 16 to the
    // terms. Equal parts of two indices stay separate terms.
    const AddressTerms Parts = decomposeAddressTerms(I.Index, DL);
    Sum.Offset += Parts.Offset * I.Bytes;
    for (const auto &[Part, Scale] : Parts.Terms)
      Sum.Terms.push_back({Part, Scale * I.Bytes});
  }
  return Sum;
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

Optional<Counted> getCounted(const Value *V, const BasicBlock &Block) {
  auto *Counter = dyn_cast<PHINode>(V);
  if (!Counter || Counter->getNumIncomingValues() != 2)
    return None;
  // The operand that is not the initial 0: 1 when operand 0 is zero, otherwise 0.
  const unsigned Back = match(Counter->getIncomingValue(0), m_Zero());
  Value *Next = Counter->getIncomingValue(Back);
  const APInt *Step, *End;
  if (!match(Counter->getIncomingValue(!Back), m_Zero()) ||
      !match(Next, m_Add(m_Specific(Counter), m_APInt(Step))) || !Step->isStrictlyPositive())
    return None;
  // Either the block repeats itself, or the loop asks in front of it.
  const BasicBlock *Header = Counter->getParent();
  // A block that repeats itself tests the next number, after its first round has run untested;
  // hence End must be above 0. Otherwise the header tests the counter itself, and a second way
  // into Block would bypass that. With Step 4 and End 16, both give 0, 4, 8, 12.
  const bool RepeatsItself = Header == &Block;
  ICmpInst::Predicate Less;
  if (!match(Header->getTerminator(),
             m_Br(m_ICmp(Less, m_Specific(RepeatsItself ? Next : Counter), m_APInt(End)),
                  m_SpecificBB(const_cast<BasicBlock *>(&Block)), m_BasicBlock())) ||
      (Less != ICmpInst::ICMP_ULT && Less != ICmpInst::ICMP_SLT) || !End->isStrictlyPositive() ||
      !(RepeatsItself || Block.getSinglePredecessor()))
    return None;
  return Counted{Step->getSExtValue(), End->getSExtValue()};
}

/// Without loops of their own, shaders have no passes that would find it.
static void endIdleLoop(BasicBlock &Block) {
  auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  const bool IsIdle = any_of(Block.phis(), [&](PHINode &Phi) { return getCounted(&Phi, Block); }) &&
                      all_of(Block, [&](const Instruction &I) {
                        return !I.mayHaveSideEffects() && !I.isUsedOutsideOfBlock(&Block);
                      });
  // IsIdle implies that getCounted matched a conditional branch here, so Branch is not null. The
  // block now runs once, and its edges and phis stay valid.
  if (IsIdle && Branch->getSuccessor(0) == &Block)
    Branch->setCondition(ConstantInt::getFalse(Block.getContext()));
}

void eraseWrites(ArrayRef<Instruction *> Writes) {
  SmallVector<WeakTrackingVH, 64> Unused;
  SmallSetVector<BasicBlock *, 8> Blocks;
  for (Instruction *Write : Writes) {
    // Operands must be noted before the write is gone. The handles become null when deleting one
    // value takes another along. Each write may be listed only once.
    Unused.append(Write->op_begin(), Write->op_end());
    Blocks.insert(Write->getParent());
    Write->eraseFromParent();
  }
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
  for (BasicBlock *Block : Blocks)
    endIdleLoop(*Block);
}

} // namespace zgpu
