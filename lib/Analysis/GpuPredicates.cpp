#include "Analysis/GpuPredicates.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include <cassert>

using namespace llvm;

namespace zgpu {

/// Is operand Index of a call this integer?
static bool hasOperand(const Instruction *I, unsigned Index, uint64_t Value) {
  auto *Constant = dyn_cast<ConstantInt>(cast<CallBase>(I)->getArgOperand(Index));
  return Constant && Constant->getValue() == Value;
}

bool isDerivativeIntrinsicCall(const Instruction *I) {
  // Operand 4 of a sample says how it finds its level.
  switch (unsigned ID = getIntrinsicID(I)) {
  case Intrinsic::zgpu_fsample:
    return hasOperand(I, 4, 0) || hasOperand(I, 4, 1);
  case Intrinsic::zgpu_fsample16_packed:
    return hasOperand(I, 4, 2);
  default:
    return Intrinsic::hasTrait(ID, Intrinsic::Derivative);
  }
}

/// What atomic operations on images do.
enum ImageOperation : unsigned { AddToImage = 3, OrIntoImage = 8, XorIntoImage = 9 };

/// None when only run time knows.
static Optional<unsigned> getImageOperation(const Instruction &I) {
  const bool Is64Bit = getIntrinsicID(&I) == Intrinsic::zgpu_image_atomics64;
  auto *Code = dyn_cast<ConstantInt>(I.getOperand(Is64Bit ? 6 : 5));
  return Code ? Optional<unsigned>(Code->getZExtValue()) : None;
}

const Value *getAtomicAddend(const Instruction &I) {
  if (auto *Change = dyn_cast<AtomicRMWInst>(&I))
    switch (Change->getOperation()) {
    case AtomicRMWInst::Add:
    case AtomicRMWInst::Sub:
    case AtomicRMWInst::Xor:
    case AtomicRMWInst::FAdd:
    case AtomicRMWInst::FSub:
      return Change->getValOperand();
    default:
      return nullptr;
    }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_atomic_add_oob:
  case Intrinsic::zgpu_atomic_xor_oob:
  case Intrinsic::zgpu_atomic64_add_oob:
  case Intrinsic::zgpu_atomic64_xor_oob:
    return I.getOperand(1);
  case Intrinsic::zgpu_image_atomics:
  case Intrinsic::zgpu_image_atomics64: {
    const unsigned Operation = getImageOperation(I).getValueOr(AddToImage);
    return Operation == AddToImage || Operation == XorIntoImage ? I.getOperand(3) : nullptr;
  }
  default:
    return nullptr;
  }
}

/// The bits that an atomic operation sets; null for all others.
static const Value *getAtomicBits(const Instruction &I) {
  if (auto *Change = dyn_cast<AtomicRMWInst>(&I))
    return Change->getOperation() == AtomicRMWInst::Or ? Change->getValOperand() : nullptr;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_atomic_or_oob:
  case Intrinsic::zgpu_atomic64_or_oob:
    return I.getOperand(1);
  case Intrinsic::zgpu_image_atomics:
  case Intrinsic::zgpu_image_atomics64:
    return getImageOperation(I) == unsigned(OrIntoImage) ? I.getOperand(3) : nullptr;
  default:
    return nullptr;
  }
}

bool isAtomicRead(const Instruction &I) {
  const Value *Addend = getAtomicAddend(I), *Change = Addend ? Addend : getAtomicBits(I);
  return Change && match(Change, PatternMatch::m_Zero());
}

bool readsImageAsTexture(const Instruction *I) {
  constexpr unsigned ReadsImage = 22;
  if (getIntrinsicID(I) != Intrinsic::zgpu_isample)
    return false;
  auto *Attributes = dyn_cast<ConstantInt>(cast<CallBase>(I)->getArgOperand(0));
  return Attributes && Attributes->getValue()[ReadsImage];
}

bool accessesNamedBuffer(const Instruction *I) {
  const Value *Pointer = getLoadStorePointerOperand(I);
  const Module &M = *I->getModule();
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Bases || !Pointer || !isNamedAddressSpace(Pointer->getType()->getPointerAddressSpace()))
    return false;
  return isListed(M, ModuleName::SymbolsBuffer,
                  ZGPUNamedPointer::getAddrSpaceBase(Pointer->getType(), Bases));
}

bool writesGlobalMemory(const Instruction *I) {
  if (!I)
    return false;
  if (isa<AtomicCmpXchgInst>(I) || isa<AtomicRMWInst>(I) || isAtomicIntrinsicCall(I))
    return true;
  if (auto *Store = dyn_cast<StoreInst>(I))
    return Store->getPointerAddressSpace() == AddressSpace::Global || accessesNamedBuffer(I);
  unsigned ID = getIntrinsicID(I);
  return ID == Intrinsic::zgpu_image_store || ID == Intrinsic::zgpu_store_uav;
}

bool isConstantBufferLocationLoad(const Instruction *I) {
  auto *Load = dyn_cast_or_null<LoadInst>(I);
  if (!Load || !isNamedAddressSpace(Load->getPointerAddressSpace()))
    return false;
  const Module &M = *I->getModule();
  const NamedMDNode *Locations = M.getNamedMetadata(ModuleName::CbLocations);
  const NamedMDNode *Bases = M.getNamedMetadata(ModuleName::NamedAddrspaceBases);
  if (!Locations || !Bases)
    return false;
  const GlobalVariable *Base =
      ZGPUNamedPointer::getAddrSpaceBase(Load->getPointerOperandType(), Bases);
  // Only the first node counts: one of another buffer ends the search.
  return Base && Locations->getNumOperands() &&
         getListedVariable(Locations->getOperand(0)) == Base &&
         isa<ConstantExpr>(Load->getPointerOperand());
}

bool isUsedAsAddressOrIndex(const Instruction *User, const Value *V) {
  if (isa<ExtractElementInst>(User) || isa<InsertElementInst>(User))
    return User->getOperand(User->getNumOperands() - 1) == V;
  if (isa<IntToPtrInst>(User))
    return true;
  switch (getIntrinsicID(User)) {
  case Intrinsic::zgpu_isample:
    return User->getOperand(5) == V;
  case Intrinsic::zgpu_ldc:
    return User->getOperand(3) == V && User->getMetadata(ModuleName::PromoteLdc);
  case Intrinsic::zgpu_load_uav:
    return User->getOperand(3) == V;
  default:
    return false;
  }
}

Function *getCreateMapDeclaration(unsigned numOfOp, Type *Element, Module *M) {
  constexpr unsigned NUM_OF_MAP_ID = 65;
  assert(numOfOp < NUM_OF_MAP_ID && "missing f/imap decleration");
  assert(numOfOp >= 2 && "a map has at least two values");
  // The names are numbered, the IDs stand in the order of the names.
  std::string Name = Element->isIntegerTy() ? "llvm.zgpu.icreate.map" : "llvm.zgpu.fcreate.map";
  unsigned ID = Intrinsic::lookupIntrinsicID(Name + std::to_string(numOfOp) + ".");
  return Intrinsic::getDeclaration(M, ID, {FixedVectorType::get(Element, numOfOp), Element});
}

} // namespace zgpu
