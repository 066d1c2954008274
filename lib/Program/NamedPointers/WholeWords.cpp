//===- WholeWords.cpp - Words whose bytes the shader takes apart ------------===//
//
// LLVM moves casts into the accesses next to them:
//
//   %row = load <4 x i32>, ...             %bytes = load <16 x i8>, ...
//   %first = extractelement %row, 0   =>   %low = extractelement %bytes, 0
//   %low = trunc i32 %first to i8
//
// Drivers have a view of bytes only for buffers that the shader declares with bytes. The
// others are accessed by words again. Where no buffer has such a view, all of them are: a byte
// would be put into its word by two atomics.
//
//===----------------------------------------------------------------------===//

#include "Program/NamedPointers/WholeWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

static constexpr unsigned WordBytes = 4;

static bool holdsBytes(const Type *T) {
  return T->isIntegerTy(8) || any_of(T->subtypes(), holdsBytes);
}

/// The words that a vector of bytes fills; null when it doesn't.
static Type *getWords(const Type *T, Align Alignment) {
  auto *Bytes = dyn_cast<FixedVectorType>(T);
  if (!Bytes || !Bytes->getElementType()->isIntegerTy(8) || Alignment < WordBytes ||
      Bytes->getNumElements() % WordBytes)
    return nullptr;
  Type *Word = Type::getInt32Ty(T->getContext());
  const unsigned Count = Bytes->getNumElements() / WordBytes;
  return Count == 1 ? Word : FixedVectorType::get(Word, Count);
}

void accessWholeWords(Module &M, bool HasByteViews) {
  const NamedMDNode *Bases = M.getNamedMetadata(zgpu::ModuleName::NamedAddrspaceBases);
  SmallVector<Instruction *, 8> Accesses;
  for (Function &F : M)
    for (Instruction &I : instructions(F)) {
      const Value *Pointer = getLoadStorePointerOperand(&I);
      if (!Pointer || !zgpu::ZGPUNamedPointer::IsNamedPointer(Pointer) ||
          !getWords(getLoadStoreType(&I), getLoadStoreAlignment(&I)))
        continue;
      const GlobalVariable *Variable =
          zgpu::ZGPUNamedPointer::getAddrSpaceBase(Pointer->getType(), Bases);
      if (Variable && !(HasByteViews && holdsBytes(Variable->getValueType())))
        Accesses.push_back(&I);
    }

  for (Instruction *Old : Accesses) {
    IRBuilder<> Builder(Old);
    const Align Alignment = getLoadStoreAlignment(Old);
    Type *Words = getWords(getLoadStoreType(Old), Alignment);
    Value *Pointer = getLoadStorePointerOperand(Old);
    Pointer = Builder.CreatePointerCast(
        Pointer, Words->getPointerTo(Pointer->getType()->getPointerAddressSpace()));
    Instruction *New;
    if (auto *Store = dyn_cast<StoreInst>(Old)) {
      Value *Data = Builder.CreateBitCast(Store->getValueOperand(), Words);
      New = Builder.CreateAlignedStore(Data, Pointer, Alignment, Store->isVolatile());
    } else {
      New = Builder.CreateAlignedLoad(Words, Pointer, Alignment, cast<LoadInst>(Old)->isVolatile());
      Old->replaceAllUsesWith(Builder.CreateBitCast(New, Old->getType()));
    }
    New->copyMetadata(*Old);
    Old->eraseFromParent();
  }
}

} // namespace zcc
