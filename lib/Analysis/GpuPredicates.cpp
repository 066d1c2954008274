#include "Analysis/GpuPredicates.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "llvm/Analysis/VectorUtils.h"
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

namespace {

/// The numbers of atomic operations in intrinsics, as far as they matter here.
enum AtomicCode : uint64_t { OtherAtomic = 0, Add = 3, CompareExchange = 6, And, Or, Xor };

struct AtomicOperation {
  uint64_t Code = OtherAtomic;
  const Value *Data = nullptr, *Expected = nullptr;
};

} // namespace

static AtomicOperation getAtomicOperation(const Instruction &I) {
  auto GetCode = [&](unsigned Operand) {
    auto *Code = dyn_cast<ConstantInt>(I.getOperand(Operand));
    return Code ? Code->getZExtValue() : Add; // when only run time knows
  };
  if (auto *Swap = dyn_cast<AtomicCmpXchgInst>(&I))
    return {CompareExchange, Swap->getNewValOperand(), Swap->getCompareOperand()};
  if (auto *Change = dyn_cast<AtomicRMWInst>(&I))
    switch (Change->getOperation()) {
    case AtomicRMWInst::Add:
    case AtomicRMWInst::Sub:
    case AtomicRMWInst::FAdd:
    case AtomicRMWInst::FSub:
      return {Add, Change->getValOperand()};
    case AtomicRMWInst::And:
      return {And, Change->getValOperand()};
    case AtomicRMWInst::Or:
      return {Or, Change->getValOperand()};
    case AtomicRMWInst::Xor:
      return {Xor, Change->getValOperand()};
    default:
      return {};
    }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_atomic_add_oob:
  case Intrinsic::zgpu_atomic64_add_oob:
    return {Add, I.getOperand(1)};
  case Intrinsic::zgpu_atomic_and_oob:
  case Intrinsic::zgpu_atomic64_and_oob:
    return {And, I.getOperand(1)};
  case Intrinsic::zgpu_atomic_or_oob:
  case Intrinsic::zgpu_atomic64_or_oob:
    return {Or, I.getOperand(1)};
  case Intrinsic::zgpu_atomic_xor_oob:
  case Intrinsic::zgpu_atomic64_xor_oob:
    return {Xor, I.getOperand(1)};
  case Intrinsic::zgpu_atomic_cmp_xchg_oob:
  case Intrinsic::zgpu_atomic64_cmp_xchg_oob:
    return {CompareExchange, I.getOperand(1), I.getOperand(2)};
  case Intrinsic::zgpu_atomic_op_uav:
  case Intrinsic::zgpu_atomic64_op_uav:
    return {GetCode(3), I.getOperand(5), I.getOperand(6)};
  case Intrinsic::zgpu_image_atomics:
    return {GetCode(5), findScalarElement(I.getOperand(3), 0),
            findScalarElement(I.getOperand(3), 1)};
  case Intrinsic::zgpu_image_atomics64:
    return {GetCode(6), I.getOperand(3), I.getOperand(4)};
  default:
    return {};
  }
}

const Value *getAtomicAddend(const Instruction &I) {
  const AtomicOperation Operation = getAtomicOperation(I);
  return Operation.Code == Add || Operation.Code == Xor ? Operation.Data : nullptr;
}

bool isAtomicRead(const Instruction &I) {
  const AtomicOperation Operation = getAtomicOperation(I);
  if (!Operation.Data)
    return false;
  switch (Operation.Code) {
  case Add:
  case Or:
  case Xor:
    return match(Operation.Data, PatternMatch::m_Zero());
  case And:
    return match(Operation.Data, PatternMatch::m_AllOnes());
  case CompareExchange:
    return Operation.Data == Operation.Expected;
  default:
    return false;
  }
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

AccessedPlace getAccessedPlace(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_image_atomics:
  case Intrinsic::zgpu_image_atomics64:
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_image_store:
    return {I.getOperand(0), I.getOperand(1)};
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_store_uav:
    return {I.getOperand(2), I.getOperand(3)};
  case Intrinsic::zgpu_atomic_op_uav:
  case Intrinsic::zgpu_atomic64_op_uav:
    return {I.getOperand(2), I.getOperand(4)};
  default:
    if (isAtomicIntrinsicCall(&I) || isa<AtomicRMWInst, AtomicCmpXchgInst>(I))
      return {I.getOperand(0)};
    return {getLoadStorePointerOperand(&I)};
  }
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
