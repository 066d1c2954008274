//===- InputReads.cpp - Loads of inputs become register reads --------------===//
//
//   %uv = load <2 x float>, <2 x float> addrspace(8388608)* null
//
// becomes a read for each component. A varying of a fragment shader then has the values
// of three vertices; they are weighed by where the fragment lies in the triangle:
//
//   %r = call float @llvm.zgpu.global.fget.reg(<2 x float>* @v_uv, i32 0, i32 1)
//   %x = call float @llvm.zgpu.interpolate(i32 1, float %r, i32 4, i32 2, <2 x float> %bary)
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using zgpu::ZGPUSymbolInfo;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;
namespace LocationField = zgpu::LocationField;

uint64_t getConstantPointerOffset(const Value *Pointer) {
  const auto *Expr = dyn_cast<ConstantExpr>(Pointer);
  if (!Expr || Expr->getOpcode() != Instruction::IntToPtr)
    return 0;
  return cast<ConstantInt>(Expr->getOperand(0))->getZExtValue();
}

//===----------------------------------------------------------------------===//
// Barycentric coordinates
//===----------------------------------------------------------------------===//

/// The coordinates that an interpolation needs; none for a flat one.
static std::optional<unsigned> getCoordinatesKind(unsigned InterpolationCode) {
  switch (InterpolationCode) {
  case InterpolationMode::Smooth:
    return 0;
  case InterpolationMode::NoPerspective:
    return 1;
  case InterpolationMode::SmoothCentroid:
    return 2;
  case InterpolationMode::NoPerspectiveCentroid:
    return 3;
  case InterpolationMode::SmoothSample:
    return 4;
  case InterpolationMode::NoPerspectiveSample:
    return 5;
  default:
    return std::nullopt;
  }
}

/// Both coordinates as an earlier step has read them, moved to the start of the shader. Null when
/// nobody has.
static Value *findCoordinates(GlobalVariable *Global, Instruction *Start) {
  CallInst *bary_ij[2] = {};
  SmallVector<User *, 4> Users(Global->users());
  for (User *U : Global->users())
    if (isa<ConstantExpr>(U))
      Users.append(U->user_begin(), U->user_end());
  for (User *U : Users) {
    if (zgpu::getIntrinsicID(U) != Intrinsic::zgpu_global_fget_reg)
      continue;
    auto *Read = cast<CallInst>(U);
    Read->moveBefore(Start);
    if (Read->getType()->isVectorTy())
      return Read;
    uint64_t channelIndex = cast<ConstantInt>(Read->getArgOperand(1))->getZExtValue();
    assert(channelIndex < 2 && "barycoord has two channles");
    bary_ij[channelIndex] = Read;
  }
  if (!bary_ij[0] && !bary_ij[1])
    return nullptr;
  assert((bary_ij[0] && bary_ij[1]) && " missing baryCoord getreg");
  IRBuilder<> Builder(Start);
  Value *Both = UndefValue::get(FixedVectorType::get(bary_ij[0]->getType(), 2));
  for (unsigned I = 0; I != 2; ++I)
    Both = Builder.CreateInsertElement(Both, bary_ij[I], I);
  return Both;
}

Value *ModuleUpdaterHelper::getBaryCoordinates(unsigned baryCoord) {
  constexpr unsigned ZCC_PSBaryCoordinates_numBaryCoordinates = std::size(BaryInputs);
  assert(baryCoord < ZCC_PSBaryCoordinates_numBaryCoordinates);
  if (Value *Known = BaryCoordinates[baryCoord])
    return Known;

  // Read before all else, so that every use comes later.
  Instruction *Start = &*getMainEntryBlock(*mLLVMModule)->getFirstInsertionPt();
  const StringRef Name = BaryInputs[baryCoord];
  Type *Pair = FixedVectorType::get(Type::getFloatTy(getContext()), 2);
  GlobalVariable *Global = mLLVMModule->getGlobalVariable(Name);
  Value *Result = Global ? findCoordinates(Global, Start) : nullptr;
  if (!Global) {
    Global = getOrInsertSymbolGlobal(mLLVMModule, StageNumber, Name, false, Pair,
                                     zgpu::LGT_SPECIAL_INPUT, UndefValue::get(Pair));
    addSymbolInfo(mLLVMModule, Global, uint64_t(baryCoord) << LocationField::Interpolation,
                  zgpu::makeSymbolIdWord(zgpu::Semantic::FirstBarycentrics + baryCoord, 2,
                                         /*IsInteger=*/false),
                  2, zgpu::LGT_SPECIAL_INPUT);
  }
  if (!Result) {
    Type *Pointer = Type::getFloatPtrTy(getContext());
    IRBuilder<> Builder(Start);
    Result = emitIntrinsicCall(
        Intrinsic::zgpu_global_fget_reg, {Pair, Pointer},
        {ConstantExpr::getBitCast(Global, Pointer), Builder.getInt32(0), Builder.getInt32(2)},
        "bary", Start);
  }
  BaryCoordinates[baryCoord] = Result;
  return Result;
}

void ModuleUpdaterHelper::interpolateInputComponents(LLVMOperand &Reads, uint64_t LocationWord,
                                                     unsigned Count, bool IsHalf,
                                                     Instruction *InsertBefore) {
  unsigned Code = LocationWord >> LocationField::Interpolation & 15;
  unsigned First = LocationWord >> LocationField::VPCPlace & 0xFF;
  std::optional<unsigned> Kind = getCoordinatesKind(Code);
  IRBuilder<> Builder(InsertBefore);
  Value *Weights = Kind ? getBaryCoordinates(*Kind)
                        : UndefValue::get(FixedVectorType::get(Builder.getFloatTy(), 2));
  for (unsigned I = 0; I != Count; ++I)
    Reads.set(I, emitIntrinsicCall(Intrinsic::zgpu_interpolate, Reads.mValues[I]->getType(),
                                   {Builder.getInt32(getBaryModeOfInterpolation(Code)),
                                    Reads.mValues[I], Builder.getInt32(First + I),
                                    Builder.getInt32(IsHalf ? 1 : 2), Weights},
                                   "", InsertBefore));
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

/// Gives the shader what it wants to see, which may be the bits in another type. Adds what nobody
/// needs any more to Dead.
static void replaceLoad(LoadInst *Load, ArrayRef<Value *> Components,
                        SmallVectorImpl<Instruction *> &Dead) {
  Dead.push_back(Load);
  Type *Wanted = Load->getType();
  IRBuilder<> Builder(Load);
  Type *Element = Components.front()->getType();
  bool SameElements = Element == Wanted->getScalarType();
  if (SameElements && !Wanted->isVectorTy())
    return Load->replaceAllUsesWith(Components.front());

  // Single components take no detour through the vector.
  if (SameElements)
    for (User *U : Load->users()) {
      auto *Extract = dyn_cast<ExtractElementInst>(U);
      auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
      if (!Index || Index->getValue().uge(Components.size()))
        continue;
      Extract->replaceAllUsesWith(Components[Index->getZExtValue()]);
      Dead.push_back(Extract);
    }
  if (all_of(Load->users(),
             [](const User *U) { return U->use_empty() && isa<ExtractElementInst>(U); }))
    return;
  Value *Whole = Components.front();
  if (Components.size() > 1 || Wanted->isVectorTy()) {
    Whole = UndefValue::get(FixedVectorType::get(Element, Components.size()));
    for (unsigned I = 0; I != Components.size(); ++I)
      Whole = Builder.CreateInsertElement(Whole, Components[I], I);
  }
  Load->replaceAllUsesWith(Builder.CreateBitCast(Whole, Wanted));
}

Value *ModuleUpdaterHelper::lowerInputLoad(LoadInst *Load, const ZGPUSymbolInfo &Input,
                                           bool PerElement) {
  uint64_t Offset = getConstantPointerOffset(Load->getPointerOperand());
  GlobalVariable *Global = Input.Var;
  uint64_t LocationWord = Input.LocationWord;
  auto MoveBy = [&](uint64_t Components) {
    LocationWord = LocationField::withVPCPlace(
        LocationWord, (LocationWord >> LocationField::VPCPlace) + Components);
  };
  if (PerElement) {
    Type *Element = Global->getValueType();
    while (auto *Array = dyn_cast<ArrayType>(Element))
      Element = Array->getElementType();
    uint64_t Size = getTargetData().getTypeAllocSize(Element);
    Global = getArrayElement(Global, Offset / Size);
    MoveBy(Offset / Size * getVectorLength(Element));
    Offset %= Size;
  }

  // Registers are read in the type that the variable has, whatever the load makes of them.
  Type *Element = Global->getValueType()->getScalarType();
  uint64_t ElementBits = Element->getPrimitiveSizeInBits();
  uint64_t LoadBits = Load->getType()->getPrimitiveSizeInBits();
  assert(ElementBits && LoadBits % ElementBits == 0 && Offset * 8 % ElementBits == 0 &&
         "a part of an input's component can't be read");
  unsigned First = Offset * 8 / ElementBits, Count = LoadBits / ElementBits;
  assert(Count <= MaxComponents && First + Count <= getVectorLength(Global->getValueType()) &&
         "the input has fewer components than are read");
  MoveBy(First);

  if (Input.Category != zgpu::LGT_INTERPOLATED_VARYING) {
    LLVMOperand Reads = createAddressOperand(Global, Count, Load, First);
    replaceLoad(Load, ArrayRef<Value *>(Reads.mValues, Count), DeadInstructions);
    return Reads.mValues[0];
  }

  // Only floats are interpolated. The bits of integers pass through a flat one unchanged, in two
  // halves when there are 64.
  bool IsInteger = Element->isIntegerTy();
  unsigned Pieces = IsInteger && ElementBits == 64 ? 2 : 1;
  LLVMOperand Reads = createAddressOperand(Global, Count * Pieces, Load, First * Pieces, IsInteger);
  interpolateInputComponents(Reads, LocationWord, Count * Pieces, isHalfPrecisionType(Element),
                             Load);
  IRBuilder<> Builder(Load);
  for (unsigned I = 0; IsInteger && I != Count; ++I) {
    Value *Bits = Reads.mValues[I * Pieces];
    if (Pieces == 2)
      Bits = Builder.CreateInsertElement(
          Builder.CreateInsertElement(UndefValue::get(FixedVectorType::get(Bits->getType(), 2)),
                                      Bits, uint64_t(0)),
          Reads.mValues[I * 2 + 1], uint64_t(1));
    Reads.mValues[I] = Builder.CreateBitCast(Bits, Element);
  }
  replaceLoad(Load, ArrayRef<Value *>(Reads.mValues, Count), DeadInstructions);
  return Reads.mValues[0];
}

} // namespace zcc
