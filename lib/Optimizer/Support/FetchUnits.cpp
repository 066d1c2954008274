#include "Optimizer/Support/FetchUnits.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Bits of both words of attributes that mean the same.
struct SharedBits {
  uint8_t InSample, InLoad, Count;
};
constexpr SharedBits Shared[] = {{0, 0, 1}, {2, 1, 6}, {10, 8, 1}, {12, 11, 1}, {22, 26, 1}};

constexpr uint32_t LoadIsMultisampled = 1 << 12, LoadWasSample = 1 << 19;
constexpr unsigned MultisampledMode = 2; ///< of a sample

} // namespace

/// The word's bits from From on, moved to To.
static uint32_t moveBits(uint32_t Word, unsigned From, unsigned To, unsigned Count) {
  return (Word >> From & ((1u << Count) - 1)) << To;
}

static CallInst *replaceFetch(IRBuilder<> &Builder, CallInst &Old, unsigned ID,
                              ArrayRef<Type *> Types, ArrayRef<Value *> Operands) {
  CallInst *New =
      Builder.CreateCall(Intrinsic::getDeclaration(Old.getModule(), ID, Types), Operands);
  New->addFnAttr(Attribute::NoUnwind);
  New->setMetadata(ModuleName::ResourceUsage, Old.getMetadata(ModuleName::ResourceUsage));
  return New;
}

Value *appendSampleIndex(Value *SampleID, Value *Coordinate, IRBuilder<> &Builder) {
  assert(SampleID && Coordinate && "sampleIDVal or coordVal is null");
  assert(isa<IntegerType>(SampleID->getType()) && "Sample Index should be integer");
  Type *Element = Coordinate->getType()->getScalarType();
  assert(isa<IntegerType>(Element) && "coord element should be integer");
  auto *Vector = dyn_cast<FixedVectorType>(Coordinate->getType());
  const unsigned Count = Vector ? Vector->getNumElements() : 1;
  Value *Longer = UndefValue::get(FixedVectorType::get(Element, Count + 1));
  for (unsigned I = 0; I != Count; ++I) {
    Value *Component = Vector ? Builder.CreateExtractElement(Coordinate, I) : Coordinate;
    Longer = Builder.CreateInsertElement(Longer, Component, I);
  }
  return Builder.CreateInsertElement(Longer, Builder.CreateZExtOrTrunc(SampleID, Element), Count);
}

CallInst *convertSampleToLoad(CallInst *Sample) {
  const unsigned ID = getIntrinsicID(Sample);
  assert((ID == Intrinsic::zgpu_isample || ID == Intrinsic::zgpu_isam_t) &&
         "only fetches of texels have a form for the load unit");
  auto *Attributes = dyn_cast<ConstantInt>(Sample->getArgOperand(0));
  assert(Attributes && "the attributes of a sample are constant");
  uint32_t Word = LoadWasSample;
  for (auto [InSample, InLoad, Count] : Shared)
    Word |= moveBits(Attributes->getZExtValue(), InSample, InLoad, Count);

  IRBuilder<> Builder(Sample);
  Value *At = Sample->getArgOperand(5);
  auto *Mode = dyn_cast<ConstantInt>(Sample->getArgOperand(4));
  if (Mode && Mode->equalsInt(MultisampledMode)) {
    Word |= LoadIsMultisampled;
    At = appendSampleIndex(Sample->getArgOperand(6), At, Builder);
  }
  Value *Slot = Sample->getArgOperand(3);
  if (Slot->getType()->isVectorTy())
    Slot = Builder.CreateExtractElement(Slot, uint64_t(0));
  return replaceFetch(Builder, *Sample,
                      ID == Intrinsic::zgpu_isample ? Intrinsic::zgpu_load_uav
                                                    : Intrinsic::zgpu_ldib_t,
                      {Sample->getType(), At->getType()},
                      {Builder.getInt32(Word), Sample->getArgOperand(1), Slot, At});
}

CallInst *convertLoadToSample(CallInst *Load) {
  assert(getIntrinsicID(Load) == Intrinsic::zgpu_load_uav &&
         "only this load has a form for the texture unit");
  auto *Attributes = dyn_cast<ConstantInt>(Load->getArgOperand(0));
  assert(Attributes && "the attributes of a load are constant");
  const uint32_t Old = Attributes->getZExtValue();
  uint32_t Word = 0;
  for (auto [InSample, InLoad, Count] : Shared)
    Word |= moveBits(Old, InLoad, InSample, Count);

  IRBuilder<> Builder(Load);
  Value *At = Load->getArgOperand(3), *SampleID = UndefValue::get(Builder.getInt32Ty());
  if (Old & LoadIsMultisampled) {
    auto *Vector = dyn_cast<FixedVectorType>(At->getType());
    assert(Vector && "coord should be vector for ldib.m");
    const unsigned Last = Vector->getNumElements() - 1;
    SampleID = Builder.CreateExtractElement(At, Last);
    SmallVector<int, 4> Others(Last);
    std::iota(Others.begin(), Others.end(), 0);
    At = Last == 1 ? Builder.CreateExtractElement(At, uint64_t(0))
                   : Builder.CreateShuffleVector(At, Others);
  }
  Type *Pair = FixedVectorType::get(Builder.getInt32Ty(), 2);
  Value *Slots =
      Builder.CreateCall(Intrinsic::getDeclaration(Load->getModule(), Intrinsic::zgpu_icreate_map2,
                                                   {Pair, Builder.getInt32Ty()}),
                         {Load->getArgOperand(2), Builder.getInt32(0)});
  const uint32_t Mode = Old & LoadIsMultisampled ? MultisampledMode : 0;
  return replaceFetch(Builder, *Load, Intrinsic::zgpu_isample,
                      {Load->getType(), Pair, At->getType(), SampleID->getType()},
                      {Builder.getInt32(Word), Load->getArgOperand(1), Builder.getInt32(0), Slots,
                       Builder.getInt32(Mode), At, SampleID});
}

} // namespace zgpu
