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
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Request/CompileData.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;
using namespace TextureForm;

/// A lookup while it is put together.
struct TextureLookup {
  uint32_t Flags = 0; ///< TextureForm
  // Kind is derived from this, so after a change of the code Kind has to be looked up again.
  unsigned TypeCode = 0;
  SamplerKind Kind;
  Type *Ty = nullptr;           ///< of a coordinate
  IntegerType *IntTy = nullptr; ///< as wide as a coordinate
  SmallVector<Value *, 10> Coordinates;
  SmallVector<Value *, 5> Rest; ///< the last operand
  // Bits that end up at bit 8 and above of the descriptor. An offset sets 2 here; emitLookup adds
  // those for shadow, arrays and two of the flags.
  uint32_t Mode = 0;
  // The numbers go into the call as they are, and emitLookup compares them with <=, so their order
  // matters.
  enum : unsigned { Implicit, Bias, Level, GradientsInFragment, Gradients };
  unsigned LevelMode = Implicit;

  // True if at least one bit of Form is set. As a bool it counts as 0 or 1, which projectLookup
  // uses to add one component for a reference.
  bool has(uint32_t Form) const { return Flags & Form; }
  // The type of the coordinates alone decides between isample and fsample; no flag says so.
  bool isFetch() const { return Ty->isIntegerTy(); }
  bool is1D() const { return Kind.Dimension == 1; }
};

//===----------------------------------------------------------------------===//
// Kinds of textures
//===----------------------------------------------------------------------===//

SamplerKind getSamplerDimensionInfo(unsigned TypeCode) {
  const ResourceType Type = getResourceType(TypeCode);
  return {Type.Coordinates, Type.Shape, Type.Texels == ResourceType::Int, Type.Arrayed};
}

/// What a texture is when the driver gives it a layer for each view.
unsigned getArrayedSampler(unsigned TypeCode) {
  // The first of each pair is the single kind, the second its arrayed one.
  static constexpr std::pair<uint8_t, uint8_t> Arrayed[] = {
      {58, 59}, {61, 62},  {63, 64}, {65, 79},  {67, 100}, {76, 60}, {77, 80}, {78, 103},
      {81, 84}, {83, 101}, {85, 88}, {87, 102}, {94, 97},  {95, 98}, {96, 99}};
  for (auto [Single, Array] : Arrayed)
    if (Single == TypeCode)
      return Array;
  // A code that isn't on the left comes back unchanged, so 58 gives 59 and 59 stays 59.
  return TypeCode;
}

//===----------------------------------------------------------------------===//
// Slots
//===----------------------------------------------------------------------===//

CallInst *createTexturePointer(CodeGenHelper &Builder, Operand *Texture, bool OfSampler) {
  constexpr uint32_t SamplerSlot = 1, TextureSlot = 2;
  // A texture that was combined with a separate sampler has that one in mSampler. Without it the
  // texture's own record serves for both slots, and just the slot number tells them apart.
  const LLVMOperand *Record =
      (OfSampler && Texture->mSampler ? Texture->mSampler : Texture)->getLLVMOperand();
  // The updater keeps a block of its own, which has to follow the builder's before it creates the
  // call.
  Builder.getModuleUpdater().setCurrentBlock(Builder.getCurrentBlock());
  CallInst *Slot = Builder.getModuleUpdater().createBindlessSamplerElementPointer(
      Record->mSymbolPointer, Record->mAddrPointer, SymbolKind::Sampler,
      OfSampler ? SamplerSlot : TextureSlot, nullptr);
  Builder.setDebugLineInfo(Slot);
  return Slot;
}

// The texture's slot is the first of the pair and the sampler's the second. Fetches get the same
// pair, although they filter nothing.
Value *createTextureSamplerPair(CodeGenHelper &Builder, Operand *Texture) {
  Value *TextureSlot = createTexturePointer(Builder, Texture, false);
  Value *SamplerSlot = createTexturePointer(Builder, Texture, true);
  return Builder.callIntrinsic(Intrinsic::zgpu_icreate_map2, {Builder.mInt32x2Ty, Builder.mInt32Ty},
                               {TextureSlot, SamplerSlot});
}

void markTextureUse(CodeGenHelper &Builder, Instruction *I, const Symbol *Sym) {
  if (Builder.getCompileData().GLAPIType == 1 || !Sym)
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
Value *resizeNumber(CodeGenHelper &Builder, Value *V, Type *Ty) {
  // Just the widths are compared. A 32-bit integer with a float as Ty comes back as the same
  // integer, so a caller that needs the other kind must cast it itself.
  if (V->getType()->getScalarSizeInBits() == Ty->getScalarSizeInBits())
    return V;
  bool Narrows = V->getType()->getScalarSizeInBits() > Ty->getScalarSizeInBits();
  // The sign is extended so that negative offsets survive: -1 in 16 bits is still -1 in 32. If Ty
  // is a half, the result is an integer of 16 bits, not a half.
  if (V->getType()->isIntegerTy())
    return Builder.createCast(Narrows ? Instruction::Trunc : Instruction::SExt, V,
                              IntegerType::get(Builder.getContext(), Ty->getScalarSizeInBits()));
  return Builder.createCast(Narrows ? Instruction::FPTrunc : Instruction::FPExt, V,
                            getBasicScalarType(Builder, Ty->getScalarSizeInBits() == 16, false));
}

/// The components of an offset in texels, as integers that are as wide as the coordinates.
SmallVector<Value *, 5> getTexelOffset(CodeGenHelper &Builder, const LLVMOperand &Offset,
                                       Type *CoordinateTy) {
  SmallVector<Value *, 5> Texels;
  for (int I = 0; I < Offset.mSize; ++I) {
    Value *V = Offset.mValues[I];
    // The cast cuts off the fraction, so 1.0 gives 1 and -1.0 gives -1. For half coordinates the
    // next step narrows that to 16 bits.
    if (V->getType()->isFloatingPointTy())
      V = Builder.createCast(Instruction::FPToSI, V, Builder.mInt32Ty);
    Texels.push_back(resizeNumber(Builder, V, CoordinateTy));
  }
  return Texels;
}

// Collects the coordinates and finds out what kind of texture it is. The steps after it rely on
// Ty, IntTy and Kind, and on the components still being in the order the shader gave them.
static TextureLookup beginLookup(CodeGenHelper &Builder, const SampleOperands &O) {
  TextureLookup L;
  L.Flags = O.Flags;
  LLVMOperand P = Builder.getOperandValue(O.Coordinate);
  L.Coordinates.append(P.mValues, P.mValues + P.mSize);
  if (L.has(WideCoordinates) && !L.has(Projective))
    for (Value *&V : L.Coordinates)
      V = resizeNumber(Builder, V, Builder.mInt32Ty);
  // Taken after the widening, because offsets, levels and references are later resized to this
  // type.
  L.Ty = L.Coordinates[0]->getType();
  L.IntTy = IntegerType::get(Builder.getContext(), L.Ty->getScalarSizeInBits());

  L.TypeCode = O.Sampler->mSymbol->type.dimension;
  // Only attachments have a layer for each view, and a coordinate that says which one.
  if (L.has(SampleIndex) && Builder.getCompileData().NumViews >= 2 &&
      L.Coordinates.size() > getSamplerDimensionInfo(L.TypeCode).Coordinates)
    L.TypeCode = getArrayedSampler(L.TypeCode);
  // Looked up only now, since the code may just have become that of an array.
  L.Kind = getSamplerDimensionInfo(L.TypeCode);
  constexpr unsigned Sampler1DShadow = 76;
  if (!Builder.isVulkanShader() && L.TypeCode == Sampler1DShadow && L.Coordinates.size() > 2)
    L.Coordinates.erase(L.Coordinates.begin() + 1); // GLSL's P has a component that nobody uses

  // The GPU rounds down to a layer.
  unsigned Layer = L.Kind.Coordinates;
  // Adding a half turns rounding down into rounding to the nearest: layer 1.6 becomes 2.1 and
  // selects 2, while 1.4 becomes 1.9 and selects 1. The layer follows the plain coordinates, so in
  // a 2D array it is component 2. Fetches have integers and need none of this.
  if (!L.isFetch() && L.Kind.Arrayed && !O.KeepLayer && L.Coordinates.size() > Layer)
    L.Coordinates[Layer] =
        Builder.createBinaryOp(Instruction::FAdd, L.Coordinates[Layer], ConstantFP::get(L.Ty, 0.5));
  return L;
}

/// Divides the coordinates of a projective lookup, and adds SPIR-V's reference to them.
static void projectLookup(CodeGenHelper &Builder, TextureLookup &L, Operand *Reference) {
  auto &C = L.Coordinates;
  // GLSL has the divisor last, whatever lies between: in (u, v, unused, q) it is q.
  Value *Divisor = L.has(Projective) ? C.back() : nullptr;
  if (Builder.isVulkanShader()) {
    // SPIR-V has it right behind the coordinates, which needn't be the end. It has to be read
    // before the resize below drops it.
    if (Divisor && C.size() > L.Kind.Coordinates)
      Divisor = C[L.Kind.Coordinates];
    C.resize(std::min<size_t>(C.size(), L.Kind.Coordinates + L.Kind.Arrayed));
    // The reference is added before the division, so a projective lookup divides it too: (u, v, q)
    // with reference r becomes (u / q, v / q, r / q).
    if (Reference)
      C.push_back(resizeNumber(Builder, Builder.getOperandValue(Reference).mValues[0], L.Ty));
  }
  if (!Divisor)
    return;
  size_t Count = L.Kind.Coordinates + L.has(Shadow);
  Value *Factor = Builder.callIntrinsic(Intrinsic::zgpu_rcp, Divisor->getType(), Divisor);
  // Cuts off the divisor and unused components before multiplying. A 2D shadow lookup keeps three
  // of (u, v, r, q), one without a reference keeps two.
  C.resize(std::min(Count, C.size()));
  for (Value *&V : C)
    V = Builder.createBinaryOp(Instruction::FMul, V, Factor);
}

/// The coordinates padded to four, and how they change from pixel to pixel.
static void addGradients(CodeGenHelper &Builder, TextureLookup &L, Operand *DPdx, Operand *DPdy) {
  assert(DPdx && "Gradient operand dPdx is missing!");
  assert(DPdy && "Gradient operand dPdy is missing!");
  auto &C = L.Coordinates;
  LLVMOperand Changes[] = {Builder.getOperandValue(DPdx), Builder.getOperandValue(DPdy)};
  // From pixel to pixel a coordinate can change by less than a half holds.
  if (L.Ty->isHalfTy() && any_of(Changes, [&](const LLVMOperand &D) {
        return D.mValues[0]->getType() == Builder.mFloat32Ty;
      })) {
    // Both types change together, as the offset and level that are added later must be as wide as
    // the coordinates. If just one of the changes is a float, the other is widened below.
    L.Ty = Builder.mFloat32Ty;
    L.IntTy = Builder.mInt32Ty;
    for (Value *&V : C)
      V = resizeNumber(Builder, V, L.Ty);
  }
  // The second coordinate is added here because the padding would otherwise not leave it in place;
  // generateTextureSample skips its own insertion when there are gradients.
  if (L.is1D())
    C.insert(C.begin() + 1, Builder.getCompileData().EnableFilterCubicPatching && !L.isFetch()
                                ? ConstantFP::get(L.Ty, 0.5)
                                : UndefValue::get(L.Ty));
  // The changes start at component 4, or behind the coordinates if there are more than four, as in
  // an array of cube shadow maps.
  C.resize(std::max<size_t>(C.size(), 4), UndefValue::get(L.Ty));
  for (const LLVMOperand &D : Changes)
    for (int I = 0; I < std::max(D.mSize, 2); ++I)
      C.push_back(I < D.mSize ? resizeNumber(Builder, D.mValues[I], L.Ty) : UndefValue::get(L.Ty));
  L.LevelMode = Builder.mShaderType == ZGLC_SHADERTYPE_Fragment && !L.isFetch()
                    ? TextureLookup::GradientsInFragment
                    : TextureLookup::Gradients;
}

/// Offset, then level or bias, whichever there are.
static void addOffsetAndLevel(CodeGenHelper &Builder, TextureLookup &L, Operand *Offset,
                              const LLVMOperand &LevelOrBias) {
  // Only fragments have neighbours to compute a level from, and in Vulkan compute shaders.
  bool NeedsLevel = L.has(ExplicitLevel) ||
                    (Builder.mShaderType != ZGLC_SHADERTYPE_Fragment && !L.has(Gradient) &&
                     !(Builder.mCSData && Builder.getCompileData().GLAPIType == 1));
  auto &C = L.Coordinates;
  if (Offset) {
    SmallVector<Value *, 5> Texels = getTexelOffset(Builder, Builder.getOperandValue(Offset), L.Ty);
    if (L.isFetch()) {
      // A fetch has no operand for offsets, so they are added to the coordinates. The shorter
      // count wins: (i, j, layer) with an offset of two leaves the layer alone.
      for (unsigned I = 0; I < std::min(Texels.size(), C.size()); ++I)
        C[I] = Builder.createBinaryOp(Instruction::Add, C[I], Texels[I]);
    } else {
      L.Rest = std::move(Texels);
      // The level has to come third, so an offset in one dimension is filled up to two.
      if (L.Rest.size() < 2)
        L.Rest.push_back(UndefValue::get(L.IntTy));
      // Tells the GPU that the last operand begins with an offset.
      L.Mode |= 2;
    }
  }
  for (int I = 0; I < LevelOrBias.mSize; ++I) {
    // The last operand is a vector of integers, so a float goes in as its bits: level 1.0 is
    // 0x3F800000, or 0x3C00 as a half. The level of a fetch is an integer already.
    Value *V = resizeNumber(Builder, LevelOrBias.mValues[I], L.Ty);
    L.Rest.push_back(
        V->getType()->isIntegerTy() ? V : Builder.createCast(Instruction::BitCast, V, L.IntTy));
  }
  // Without neighbours a plain lookup reads level 0. The bits of a zero are the same for integers
  // and floats.
  if (!LevelOrBias.mSize && NeedsLevel)
    L.Rest.push_back(ConstantInt::get(L.IntTy, 0));
  // Gradients keep the mode that addGradients chose. A fetch with a level gets 1, the number of
  // Bias, since Level is for filtered lookups and samples of a pixel.
  if (!L.has(Gradient))
    L.LevelMode = NeedsLevel && !L.isFetch()        ? TextureLookup::Level
                  : NeedsLevel || LevelOrBias.mSize ? TextureLookup::Bias
                                                    : TextureLookup::Implicit;
}

// Leaves both numbers on the instruction. The named node in the module has no content here; it
// shows that there are candidates at all, and repeated calls share it.
static void markBalanceCandidate(CodeGenHelper &Builder, Instruction &I, uint32_t Kind, bool Flag) {
  Metadata *Operands[] = {ConstantAsMetadata::get(ConstantInt::get(Builder.mInt32Ty, Kind)),
                          ConstantAsMetadata::get(ConstantInt::get(Builder.mInt32Ty, Flag))};
  I.setMetadata(zgpu::ModuleName::BalanceCandidate, MDNode::get(Builder.getContext(), Operands));
  Builder.getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasBalanceCandidate);
}

static Operand *emitLookup(CodeGenHelper &Builder, const TextureLookup &L, Operand *Sampler) {
  Value *Where = packComponents(Builder, L.Coordinates);
  // The operand must be there even if it has nothing to say, and its type is part of the
  // intrinsic's name.
  Value *Last = L.Rest.empty() ? UndefValue::get(L.IntTy) : packComponents(Builder, L.Rest);
  // An array of shadow maps with an offset has 8 | 4 | 2 = 14, which becomes 0xE00 in the
  // descriptor.
  uint32_t Mode = L.Mode | (L.has(Shadow) ? 8 : 0) | (L.Kind.Arrayed ? 4 : 0) |
                  (L.has(0x20000) ? 0x100 : 0) | (L.has(0x40000) ? 0x400 : 0);
  // Dimension has bits 4 to 6, below the sign in bit 7, so it must stay under 8.
  uint32_t Descriptor =
      (L.has(0x1000) ? 0xC : 0) | L.Kind.Dimension << 4 | L.Kind.Signed << 7 | Mode << 8;

  bool Is16Bit = L.has(Result16Bit), IsInt = L.has(ResultInt), IsUint = L.has(ResultUint);
  // Signed and unsigned texels have the same type here. The descriptor and the precision of the
  // resulting operand keep them apart.
  Type *TexelTy = FixedVectorType::get(getBasicScalarType(Builder, Is16Bit, IsInt || IsUint), 4);
  Value *Base =
      ConstantInt::get(Builder.mInt32Ty, Builder.getCompileData().EnableBlendShaderGenReqs ? 7 : 0);
  Value *Args[] = {ConstantInt::get(Builder.mInt32Ty, Descriptor),
                   Base,
                   Base,
                   createTextureSamplerPair(Builder, Sampler),
                   ConstantInt::get(Builder.mInt32Ty, L.LevelMode),
                   Where,
                   Last};
  // The fetch also names the type of the slots among its overloads, the filtered lookup doesn't.
  CallInst *Texel =
      L.isFetch()
          ? Builder.callIntrinsic(Intrinsic::zgpu_isample,
                                  {TexelTy, Builder.mInt32x2Ty, Where->getType(), Last->getType()},
                                  Args)
          : Builder.callIntrinsic(Intrinsic::zgpu_fsample,
                                  {TexelTy, Where->getType(), Last->getType()}, Args);
  markTextureUse(Builder, Texel, Sampler->mSymbol);

  // Buffers can also be read as uniform data; a later pass chooses.
  constexpr uint8_t BufferShape = 3;
  const bool IsBuffer = getResourceType(L.TypeCode).ImageShape == BufferShape;
  // Null if the level is undefined, computed or part of a vector. Only a level that is known not
  // to be zero rules the candidate out.
  auto *FetchLevel = dyn_cast<ConstantInt>(Last);
  if (L.isFetch() && IsBuffer && Builder.getCompileData().IntrBalancingMode == 1 &&
      L.LevelMode <= TextureLookup::Bias && !(FetchLevel && !FetchLevel->isZero()))
    markBalanceCandidate(Builder, *Texel, 1, false);

  LLVMOperand Result = Builder.scatterVector(Texel);
  // A comparison gives one number, in the first component.
  if (L.has(Shadow))
    Result = LLVMOperand(Result.mValues[0]);
  return Builder.createOperandWithPrecision(Result, Is16Bit, IsInt, IsUint);
}

// The order of the steps matters. The division comes first, while components are where the shader
// put them; then the reference moves before the layer; gradients settle the type before offset and
// level are resized to it; samples and the second coordinate of 1D textures are inserted last.
Operand *generateTextureSample(CodeGenHelper &Builder, const SampleOperands &O) {
  Builder.mShaderFlags |= ShaderFlag::HasTextureSample;
  TextureLookup L = beginLookup(Builder, O);
  auto &C = L.Coordinates;
  projectLookup(Builder, L, O.Reference);

  LLVMOperand Extra;
  // Depending on the form this is a level, a bias, the index of a sample or, for GLSL's arrays of
  // cube shadow maps, the reference.
  if (O.LodBiasOrSample)
    Extra = Builder.getOperandValue(O.LodBiasOrSample);
  if (L.has(Shadow) && L.Kind.Arrayed) {
    if (!O.IsShadowCubeArray) {
      // Turns (u, v, layer, reference) into (u, v, reference, layer). SPIR-V's reference was
      // appended by projectLookup, so it is last as well.
      std::swap(C.back(), C[C.size() - 2]); // the layer comes last
    } else if (Builder.isVulkanShader() && O.Reference) {
      // Here (x, y, z, layer, reference) becomes (x, y, z, reference, layer).
      std::swap(C[3], C[4]);
    } else {
      assert(O.LodBiasOrSample && "GLSL expect shadeow cube array Dref in biasOrLodOP");
      // GLSL's four components are full with (x, y, z, layer), so the reference came separately
      // and goes in before the layer.
      C.insert(C.begin() + 3, resizeNumber(Builder, Extra.mValues[0], L.Ty));
      // Emptied, or the reference would be taken for a level or bias below.
      Extra = LLVMOperand();
    }
  }
  if (L.has(Gradient))
    addGradients(Builder, L, O.DPdx, O.DPdy);
  // The index of a sample is held back, because it belongs to the coordinates and not to the last
  // operand.
  addOffsetAndLevel(Builder, L, O.Offset, L.has(SampleIndex) ? LLVMOperand() : Extra);
  if (L.has(SampleIndex)) {
    // The sample follows the position, and the layer if there is one: (i, j, sample) or (i, j,
    // layer, sample).
    C.insert(C.begin() + std::min<size_t>(C.size(), L.Kind.Arrayed ? 3 : 2),
             resizeNumber(Builder, Extra.mValues[0], L.Ty));
    // Drops the level that was added for want of one; the last operand is then undefined. The
    // offset of a fetch is already in the coordinates.
    L.Rest.clear();
    L.LevelMode = TextureLookup::Level;
  }
  // Textures with one dimension are looked up as if they had two. This waits until now because the
  // steps above count components without the extra one: (u, reference, layer) becomes (u, 0,
  // reference, layer).
  if (L.is1D() && !L.has(Gradient))
    C.insert(C.begin() + 1, Builder.getCompileData().EnableFilterCubicPatching && !L.isFetch()
                                ? ConstantFP::get(L.Ty, 0.5)
                                : Constant::getNullValue(L.Ty));
  return emitLookup(Builder, L, O.Sampler);
}

} // namespace zcc
