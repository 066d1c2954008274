//===- GlobalAccesses.cpp - Loads and stores that add to their address ------===//
//
//   %a = getelementptr float, %p, %i       =>   fldga(%p, %i * 4, 0, 0)
//   load float, %a
//
// The base may lie in constant registers then. Constants up to 511 have room in the instruction,
// behind a distance that is known to have no sign: then it doesn't matter how the hardware
// extends it.
//
//   %a = getelementptr {float, float}, %p, %i, 1    =>   fldga(%p, %i, 2, 1)
//   load float, %a
//
// Kite counts elements instead: an index moves by a small vector of them, and the access begins
// with one of its first four.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Preparation/Addresses/BreakComplexExpr.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

struct MovedAddress {
  Value *Base; ///< a pointer, or a number of 64 bits
  AddressTerms Distance;
};

} // namespace

/// A number of 32 bits that was made longer, or null. Distances are signed, so an unsigned one of 2
/// GB and more isn't short.
static Value *getShortNumber(Value *V, const DataLayout &DL) {
  Value *Short;
  if (V->getType()->isIntegerTy(32))
    return V;
  if (!match(V, m_ZExtOrSExt(m_Value(Short))) || !Short->getType()->isIntegerTy(32))
    return nullptr;
  return match(V, m_SExt(m_Value())) || gpuKnownBits(Short, DL).isNonNegative() ? Short : nullptr;
}

/// The two summands of V, the one that may be short last.
static bool matchSum(Value *V, Value *&Base, Value *&Distance, const DataLayout &DL) {
  const unsigned ID = getIntrinsicID(V);
  if (ID == Intrinsic::zgpu_calc_addr || ID == Intrinsic::zgpu_add64) {
    Base = cast<CallInst>(V)->getArgOperand(0);
    Distance = cast<CallInst>(V)->getArgOperand(1);
    return ID == Intrinsic::zgpu_add64 || match(Distance, m_IntToPtr(m_Value(Distance)));
  }
  if (!match(V, m_Add(m_Value(Base), m_Value(Distance))))
    return false;
  if (!isa<ConstantInt>(Distance) && !getShortNumber(Distance, DL))
    std::swap(Base, Distance);
  return true;
}

/// Moves a part of the base to the distance. Returns false when there is none.
static bool splitBase(MovedAddress &Address, const DataLayout &DL) {
  Value *V = Address.Base;
  if (V->getType()->isPointerTy())
    V = V->stripPointerCasts();
  if (auto *Element = dyn_cast<GetElementPtrInst>(V)) {
    std::optional<AddressTerms> Distance = getDistance(*Element, DL);
    if (!Distance)
      return false;
    Address.Base = Element->getPointerOperand();
    Address.Distance.Offset += Distance->Offset;
    Address.Distance.Terms.append(Distance->Terms);
    return true;
  }
  Value *Base, *Distance;
  if (match(V, m_IntToPtr(m_Value(Base))) && Base->getType()->isIntegerTy(64)) {
    Address.Base = Base;
    return true;
  }
  if (!matchSum(V, Base, Distance, DL))
    return false;
  if (auto *Number = dyn_cast<ConstantInt>(Distance); Number && Number->getValue().isSignedIntN(32))
    Address.Distance.Offset += uint32_t(Number->getSExtValue());
  else if (Value *Short = getShortNumber(Distance, DL))
    Address.Distance.Terms.push_back({Short, 1});
  else
    return false;
  Address.Base = Base;
  return true;
}

static MovedAddress splitAddress(Value *Pointer, const DataLayout &DL) {
  constexpr unsigned MostSteps = 8;
  MovedAddress Address = {Pointer, {}};
  for (unsigned Step = 0; Step != MostSteps && splitBase(Address, DL); ++Step)
    ;
  return Address;
}

static bool isPossible(Type *T) {
  auto *Vector = dyn_cast<FixedVectorType>(T);
  const Type *Element = T->getScalarType();
  return (!Vector || Vector->getNumElements() <= 4) && !T->isAggregateType() &&
         (Element->isIntegerTy(32) || Element->isIntegerTy(16) || Element->isHalfTy() ||
          Element->isFloatTy());
}

static CallInst *createAccess(IRBuilder<> &Builder, Instruction &I, ArrayRef<Value *> Place) {
  auto *Store = dyn_cast<StoreInst>(&I);
  Type *T = getLoadStoreType(&I), *PointerType = Place[0]->getType();
  const bool IsFloat = T->isFPOrFPVectorTy();
  const unsigned ID = Store     ? IsFloat ? Intrinsic::zgpu_fstga : Intrinsic::zgpu_stga
                      : IsFloat ? Intrinsic::zgpu_fldga
                                : Intrinsic::zgpu_ildga;
  SmallVector<Value *, 5> Operands(Place.begin(), Place.end());
  if (Store)
    Operands.insert(Operands.begin(), Store->getValueOperand());
  CallInst *Call =
      Builder.CreateCall(Intrinsic::getDeclaration(I.getModule(), ID, {T, PointerType}), Operands);
  for (StringRef Mark :
       {ModuleName::ReadOnlyGlobalUniformLoad, ModuleName::UniformLoad, ModuleName::ResourceUsage})
    Call->setMetadata(Mark, I.getMetadata(Mark));
  return Call;
}

/// Where I accesses global memory, when the address has a part that the shader computes.
static std::optional<MovedAddress> getMovedAddress(Instruction &I) {
  Value *Pointer = getLoadStorePointerOperand(&I);
  if (!Pointer || Pointer->getType()->getPointerAddressSpace() != AddressSpace::Global ||
      I.isAtomic() || I.isVolatile() || !isPossible(getLoadStoreType(&I)) ||
      I.getMetadata(ModuleName::PromoteToBuffer)) // a read of constant registers
    return std::nullopt;
  MovedAddress Address = splitAddress(Pointer, I.getModule()->getDataLayout());
  if (Address.Distance.isConstant())
    return std::nullopt;
  return Address;
}

/// First and Second are the constants of the access.
static void replaceAccess(IRBuilder<> &Builder, Instruction &I, Value *Base, Value *Index,
                          uint32_t First, uint32_t Second) {
  Type *PointerType = getLoadStorePointerOperand(&I)->getType();
  Base = Base->getType()->isPointerTy() ? Builder.CreateBitCast(Base, PointerType)
                                        : Builder.CreateIntToPtr(Base, PointerType);
  CallInst *Call =
      createAccess(Builder, I, {Base, Index, Builder.getInt32(First), Builder.getInt32(Second)});
  I.replaceAllUsesWith(Call);
  I.eraseFromParent();
}

bool formAddressIntrinsicFromGEP(Instruction &I) {
  constexpr uint32_t MostElements = 8, Room = 4;
  std::optional<MovedAddress> Address = getMovedAddress(I);
  if (!Address)
    return false;
  AddressTerms &Distance = Address->Distance;
  Type *T = getLoadStoreType(&I);
  auto *Vector = dyn_cast<FixedVectorType>(T);
  const uint32_t Size = T->getScalarSizeInBits() / 8, Count = Vector ? Vector->getNumElements() : 1,
                 Offset = Distance.Offset;
  if (Offset % Size || !Distance.moveBy(Size))
    return false;
  // The largest vectors that the index can count.
  uint32_t Elements = MostElements;
  while (!Distance.moveBy(Elements * Size) || Offset / Size % Elements + Count > Room)
    Elements /= 2;
  const uint32_t First = Offset / Size % Elements;
  const int32_t Unit = Elements * Size;
  for (auto &Term : Distance.Terms)
    Term.second = uint32_t(int32_t(Term.second) / Unit);
  Distance.Offset = uint32_t(int32_t(Offset - First * Size) / Unit);
  IRBuilder<> Builder(&I);
  replaceAccess(Builder, I, Address->Base, emitAddressOffset(Builder, Distance), Elements, First);
  return true;
}

bool formAddressIntrinsicFromInteger(Instruction &I) {
  constexpr uint32_t MostImmediate = 511;
  std::optional<MovedAddress> Moved = getMovedAddress(I);
  if (!Moved)
    return false;
  MovedAddress &Address = *Moved;
  const DataLayout &DL = I.getModule()->getDataLayout();
  IRBuilder<> Builder(&I);
  const uint32_t Constant = std::exchange(Address.Distance.Offset, 0);
  Value *Distance = emitAddressOffset(Builder, Address.Distance);
  uint32_t Immediate = 0;
  if (Constant <= MostImmediate && gpuKnownBits(Distance, DL).isNonNegative())
    Immediate = Constant;
  else if (Constant)
    Distance = Builder.CreateAdd(Distance, Builder.getInt32(Constant));
  replaceAccess(Builder, I, Address.Base, Distance, Immediate, 0);
  return true;
}

} // namespace zgpu
