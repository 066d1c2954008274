//===- TextureSample.cpp - Lookups in textures --------------------------------===//
//
// All forms of a lookup become one call. What they differ in goes into the coordinates,
// one more operand and two words:
//
//   texture(t, uv)             fsample(descriptor, 0, 0, slots, 0, (u, v), undef)
//   textureLod(t, uv, l)       ... 2, (u, v), bits of l
//   textureGrad(t, uv, dx, dy) ... 3 or 4, (u, v, -, -, dx.xy, dy.xy), undef
//   textureOffset(t, uv, o)    ... 0, (u, v), (o.x, o.y, 0)
//   array of shadow maps       ... 0, (u, v, reference, layer), undef
//   texelFetch(t, ij, l)       isample(..., 1, (i, j), l)
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Builder/TextureForms.h"
#include "Request/CompileData.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Kinds of textures
//===----------------------------------------------------------------------===//

SamplerKind getSamplerDimensionInfo(unsigned TypeCode) {
  switch (TypeCode) {
#define SAMPLER_KIND(Code, Coordinates, Dimension, Signed, Arrayed)                                \
  case Code:                                                                                       \
    return {Coordinates, Dimension, Signed, Arrayed};
#include "Frontend/Builder/SamplerKinds.def"
#undef SAMPLER_KIND
  default:
    return {};
  }
}

/// What a texture is when the driver gives it a layer for each view.
unsigned getArrayedSampler(unsigned TypeCode) {
  static constexpr std::pair<uint8_t, uint8_t> Arrayed[] = {
      {58, 59}, {61, 62},  {63, 64}, {65, 79},  {67, 100}, {76, 60}, {77, 80}, {78, 103},
      {81, 84}, {83, 101}, {85, 88}, {87, 102}, {94, 97},  {95, 98}, {96, 99}};
  for (auto [Single, Array] : Arrayed)
    if (Single == TypeCode)
      return Array;
  return TypeCode;
}

//===----------------------------------------------------------------------===//
// Slots
//===----------------------------------------------------------------------===//

CallInst *CodeGenHelper::createTexturePointer(Operand *Texture, bool OfSampler) {
  constexpr uint32_t SamplerSlot = 1, TextureSlot = 2;
  const LLVMOperand *Record = Texture->getLLVMOperand();
  if (OfSampler && Texture->mAuxLLVMOperand)
    Record = Texture->mAuxLLVMOperand.get();
  mModuleUpdater->setCurrentBlock(getCurrentBlock());
  CallInst *Slot = mModuleUpdater->createBindlessSamplerElementPointer(
      Record->mSymbolPointer, Record->mAddrPointer, SymbolKind::Sampler,
      OfSampler ? SamplerSlot : TextureSlot, nullptr);
  setDebugLineInfo(Slot);
  return Slot;
}

Value *CodeGenHelper::createTextureSamplerPair(Operand *Texture) {
  Value *TextureSlot = createTexturePointer(Texture, false);
  Value *SamplerSlot = createTexturePointer(Texture, true);
  return callIntrinsic(Intrinsic::zgpu_icreate_map2, {mInt32x2Ty, mInt32Ty},
                       {TextureSlot, SamplerSlot});
}

void CodeGenHelper::markTextureUse(Instruction *I, const Symbol *Sym) {
  if (Data.GLAPIType == 1 || !Sym)
    return;
  zgpu::ResourceUsage Usage;
  Usage.descriptorSetOffset = Usage.samplerSetOffset = Sym->symbolID;
  Usage.descriptorCount = Sym->type.arraySize;
  Usage.slotType = 1;
  zgpu::setResourceUsageMetadata(*I, Usage);
}

//===----------------------------------------------------------------------===//
// The lookup
//===----------------------------------------------------------------------===//

/// V as a number of Ty: narrowed or widened, never changed in kind.
Value *CodeGenHelper::resizeNumber(Value *V, Type *Ty) {
  if (V->getType()->getScalarSizeInBits() == Ty->getScalarSizeInBits())
    return V;
  bool Narrows = V->getType()->getScalarSizeInBits() > Ty->getScalarSizeInBits();
  if (V->getType()->isIntegerTy())
    return createCast(Narrows ? Instruction::Trunc : Instruction::SExt, V,
                      IntegerType::get(getContext(), Ty->getScalarSizeInBits()));
  return createCast(Narrows ? Instruction::FPTrunc : Instruction::FPExt, V,
                    getBasicScalarType(Ty->getScalarSizeInBits() == 16, false));
}

/// One value for one or more components, made by a map intrinsic of their number.
Value *CodeGenHelper::packComponents(ArrayRef<Value *> Components) {
  if (Components.size() == 1)
    return Components.front();
  Type *Ty = Components.front()->getType();
  bool IsInteger = Ty->isIntegerTy();
  unsigned ID;
  switch (Components.size()) {
  case 2:
    ID = IsInteger ? Intrinsic::zgpu_icreate_map2 : Intrinsic::zgpu_fcreate_map2;
    break;
  case 3:
    ID = IsInteger ? Intrinsic::zgpu_icreate_map3 : Intrinsic::zgpu_fcreate_map3;
    break;
  case 4:
    ID = IsInteger ? Intrinsic::zgpu_icreate_map4 : Intrinsic::zgpu_fcreate_map4;
    break;
  case 5:
    ID = IsInteger ? Intrinsic::zgpu_icreate_map5 : Intrinsic::zgpu_fcreate_map5;
    break;
  case 8:
    ID = Intrinsic::zgpu_fcreate_map8;
    break;
  default:
    assert(Components.size() == 10 && "vec8/10 is expected");
    ID = Intrinsic::zgpu_fcreate_map10;
  }
  return callIntrinsic(ID, {FixedVectorType::get(Ty, Components.size()), Ty}, Components);
}

/// The coordinates of a projective lookup, divided by the last one.
void CodeGenHelper::projectCoordinates(SmallVectorImpl<Value *> &Coordinates, Value *Divisor,
                                       unsigned Count) {
  Type *Ty = Divisor->getType();
  Value *Factor = callIntrinsic(Intrinsic::zgpu_rcp, Ty, Divisor);
  Coordinates.resize(std::min<size_t>(Count, Coordinates.size()));
  for (Value *&V : Coordinates)
    V = createBinaryOp(Instruction::FMul, V, Factor);
}

Operand *CodeGenHelper::generateTextureSample(Operand *Sampler, Operand *Coordinate,
                                              Operand *LodBiasOrSample, Operand *Offset,
                                              Operand *DPdx, Operand *DPdy, bool ShadowCubeArray,
                                              uint32_t Flags, bool KeepLayer, Operand *Reference) {
  using namespace TextureForm;
  mShaderFlags |= ShaderFlag::HasTextureSample;
  bool IsShadow = Flags & Shadow, HasSampleIndex = Flags & SampleIndex;

  LLVMOperand P = getOperandValue(Coordinate);
  SmallVector<Value *, 10> C(P.mValues, P.mValues + P.mSize);
  if (Flags & WideCoordinates && !(Flags & Projective))
    for (Value *&V : C)
      V = resizeNumber(V, mInt32Ty);
  Type *Ty = C[0]->getType();
  bool IsFetch = Ty->isIntegerTy();
  IntegerType *IntTy = IntegerType::get(getContext(), Ty->getScalarSizeInBits());

  unsigned TypeCode = Sampler->mSymbol->type.dimension;
  if (HasSampleIndex && Data.NumViews >= 2)
    TypeCode = getArrayedSampler(TypeCode);
  SamplerKind Kind = getSamplerDimensionInfo(TypeCode);
  bool Is1D = Kind.Dimension == 1;
  constexpr unsigned Sampler1DShadow = 76;
  if (!IsVulkan && TypeCode == Sampler1DShadow && C.size() > 2)
    C.erase(C.begin() + 1); // GLSL's P has a component that nobody uses

  // The GPU rounds down to a layer.
  if (!IsFetch && Kind.Arrayed && !KeepLayer && C.size() > Kind.Coordinates)
    C[Kind.Coordinates] =
        createBinaryOp(Instruction::FAdd, C[Kind.Coordinates], ConstantFP::get(Ty, 0.5));

  Value *Divisor = Flags & Projective ? C.back() : nullptr;
  size_t Given = C.size();
  if (IsVulkan) {
    if (Divisor && C.size() > Kind.Coordinates)
      Divisor = C[Kind.Coordinates];
    C.resize(std::min<size_t>(C.size(), Kind.Coordinates + Kind.Arrayed));
    if (Reference)
      C.push_back(resizeNumber(getOperandValue(Reference).mValues[0], Ty));
  }
  if (Divisor) {
    bool Is2D = TypeCode == 65 || TypeCode == 81 || TypeCode == 85;
    projectCoordinates(C, Divisor, Given == 4 && Is2D ? 2 : Kind.Coordinates + IsShadow);
  }

  LLVMOperand Extra;
  if (LodBiasOrSample)
    Extra = getOperandValue(LodBiasOrSample);
  bool UsesExtra = LodBiasOrSample;
  if (IsShadow && Kind.Arrayed) {
    if (ShadowCubeArray) {
      Value *Depth = IsVulkan && Reference ? C.pop_back_val() : nullptr;
      if (!Depth) {
        assert(LodBiasOrSample && "GLSL expect shadeow cube array Dref in biasOrLodOP");
        Depth = resizeNumber(Extra.mValues[0], Ty);
        UsesExtra = false;
      }
      C.insert(C.begin() + 3, Depth);
    } else {
      std::swap(C.back(), C[C.size() - 2]);
    }
  }

  unsigned Mode = IsShadow ? 8 : 0;
  Mode |= (Kind.Arrayed ? 4 : 0) | (Flags & 0x20000 ? 0x100 : 0) | (Flags & 0x40000 ? 0x400 : 0);
  enum : unsigned { Implicit, Bias, Level, GradientsInFragment, Gradients };
  unsigned LevelMode = Implicit;
  bool HasGradients = Flags & Gradient;
  Value *Middle = Data.EnableFilterCubicPatching && !IsFetch ? ConstantFP::get(Ty, 0.5) : nullptr;
  if (HasGradients) {
    assert(DPdx && "Gradient operand dPdx is missing!");
    assert(DPdy && "Gradient operand dPdy is missing!");
    if (Is1D)
      C.insert(C.begin() + 1, Middle ? Middle : UndefValue::get(Ty));
    C.resize(4, UndefValue::get(Ty));
    for (Operand *O : {DPdx, DPdy}) {
      LLVMOperand D = getOperandValue(O);
      for (int I = 0; I < std::max(D.mSize, 2); ++I)
        C.push_back(I < D.mSize ? resizeNumber(D.mValues[I], Ty) : UndefValue::get(Ty));
    }
    LevelMode =
        mShaderType == ZGLC_SHADERTYPE_Fragment && !IsFetch ? GradientsInFragment : Gradients;
  }

  // Only fragments have neighbours to compute a level from, and in Vulkan compute shaders.
  bool NeedsLevel = Flags & ExplicitLevel || (mShaderType != ZGLC_SHADERTYPE_Fragment &&
                                              !HasGradients && !(mCSData && Data.GLAPIType == 1));

  SmallVector<Value *, 5> Rest; // what becomes the last operand
  if (UsesExtra && !HasSampleIndex)
    for (int I = 0; I < Extra.mSize; ++I) {
      Value *V = resizeNumber(Extra.mValues[I], Ty);
      Rest.push_back(V->getType()->isIntegerTy() ? V : createCast(Instruction::BitCast, V, IntTy));
    }
  bool HasLevelOrBias = !Rest.empty();
  if (Offset) {
    LLVMOperand O = getOperandValue(Offset);
    if (IsFetch) {
      for (int I = 0; I < O.mSize && I < int(C.size()); ++I)
        C[I] = createBinaryOp(Instruction::Add, C[I], resizeNumber(O.mValues[I], Ty));
    } else {
      SmallVector<Value *, 5> Texels;
      for (int I = 0; I < std::max(O.mSize, 2); ++I)
        Texels.push_back(I < O.mSize ? resizeNumber(O.mValues[I], Ty)
                                     : static_cast<Value *>(UndefValue::get(IntTy)));
      Rest.insert(Rest.begin(), Texels.begin(), Texels.end());
      if (!HasLevelOrBias && NeedsLevel)
        Rest.push_back(ConstantInt::get(IntTy, 0));
      Mode |= 2;
    }
  } else if (!HasLevelOrBias && NeedsLevel) {
    Rest.push_back(ConstantInt::get(IntTy, 0));
  }
  if (!HasGradients)
    LevelMode = NeedsLevel ? (IsFetch ? Bias : Level) : HasLevelOrBias ? Bias : Implicit;

  if (HasSampleIndex) {
    C.insert(C.begin() + std::min<size_t>(C.size(), Kind.Arrayed ? 3 : 2),
             resizeNumber(Extra.mValues[0], Ty));
    Rest.clear();
    LevelMode = Level;
  }
  if (Is1D && !HasGradients)
    C.insert(C.begin() + 1, Middle ? Middle : Constant::getNullValue(Ty));

  Value *Where = packComponents(C);
  Value *Last = Rest.empty() ? UndefValue::get(IntTy) : packComponents(Rest);

  bool Is16Bit = Flags & Result16Bit, IsInt = Flags & ResultInt, IsUint = Flags & ResultUint;
  Type *TexelTy = FixedVectorType::get(getBasicScalarType(Is16Bit, IsInt || IsUint), 4);
  uint32_t Descriptor =
      (Flags & 0x1000 ? 0xC : 0) | Kind.Dimension << 4 | Kind.Signed << 7 | Mode << 8;
  Value *Base = ConstantInt::get(mInt32Ty, Data.EnableBlendShaderGenReqs ? 7 : 0);
  Value *Slots = createTextureSamplerPair(Sampler);
  Value *Args[] = {ConstantInt::get(mInt32Ty, Descriptor), Base,  Base, Slots,
                   ConstantInt::get(mInt32Ty, LevelMode),  Where, Last};
  CallInst *Texel =
      IsFetch ? callIntrinsic(Intrinsic::zgpu_isample,
                              {TexelTy, mInt32x2Ty, Where->getType(), Last->getType()}, Args)
              : callIntrinsic(Intrinsic::zgpu_fsample, {TexelTy, Where->getType(), Last->getType()},
                              Args);
  markTextureUse(Texel, Sampler->mSymbol);
  // Buffers can also be read as uniform data; a later pass chooses.
  auto *FetchLevel = dyn_cast<ConstantInt>(Last);
  if (IsFetch && TypeCode >= 91 && TypeCode <= 93 && Data.IntrBalancingMode == 1 &&
      LevelMode <= Bias && !(FetchLevel && !FetchLevel->isZero()))
    markBalanceCandidate(*Texel, 1, false);

  LLVMOperand Result = scatterVector(Texel);
  if (IsShadow)
    Result = LLVMOperand(Result.mValues[0]);
  return createOperandWithPrecision(Result, Is16Bit, IsInt, IsUint);
}

void CodeGenHelper::markBalanceCandidate(Instruction &I, uint32_t Kind, bool Flag) {
  Metadata *Operands[] = {ConstantAsMetadata::get(ConstantInt::get(mInt32Ty, Kind)),
                          ConstantAsMetadata::get(ConstantInt::get(mInt32Ty, Flag))};
  I.setMetadata("zgpu.balance.candidate", MDNode::get(getContext(), Operands));
  getModule()->getOrInsertNamedMetadata("zgpu.has.balance.candidate");
}

} // namespace zcc
