//===- SubsampledTextures.cpp - Textures that are sharp in places only ----===//
//
// A foveated image is stored in tiles, fine ones where the eye looks and coarse ones
// around them. Each sample finds the tile that its coordinates fall into and moves them
// to where the tile is stored:
//
//   tile = row * width + column
//   uv   = uv * scale[tile].xy + scale[tile].zw
//
// The driver gives the tables as named constants, or in a constant buffer that belongs to
// the texture and has the tables of each layer behind each other.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

class SubsampledTextures {
public:
  SubsampledTextures(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols,
                     const ResourceLayout &Layout)
      : Updater(Updater), Symbols(Symbols), Layout(Layout) {
    uint32_t Size = Updater.getCompileData()->stages[Updater.getStageKind()].SizeOfFoveatedBinData;
    NumTiles = Size ? Size : 384;
  }
  bool remap(CallInst &Sample);

private:
  GlobalVariable *getOrCreateBindlessConstantBuffer(const SamplerLayout &Texture);
  Value *loadElement(IRBuilder<> &Builder, GlobalVariable *Table, Value *Index) const;

  ModuleUpdaterHelper &Updater;
  StageSymbolTable &Symbols;
  const ResourceLayout &Layout;
  uint32_t NumTiles;
};

} // namespace

GlobalVariable *
SubsampledTextures::getOrCreateBindlessConstantBuffer(const SamplerLayout &Texture) {
  Module *M = Updater.getModule();
  std::string Name =
      (Twine(Texture.DescriptorSet) + "_" + Twine(*Texture.ConstantBuffer) + "_BindlessCB").str();
  if (GlobalVariable *Existing = M->getNamedGlobal(Name))
    return Existing;
  const GlobalVariable *metaGV = findDXMetaInfo(*M);
  assert(metaGV && "metaGV bogus Null check");
  uint32_t NumLayers = std::max(readDXMetaInfoGlobal(metaGV).numViews, 1u);
  auto *Row = FixedVectorType::get(Type::getFloatTy(M->getContext()), 4);
  auto *Table = ArrayType::get(Row, NumLayers * (NumTiles + 2));
  GlobalVariable *Buffer =
      Updater.getOrInsertSymbolGlobal(M, Updater.getStage(), Name, false, Table, zgpu::LGT_UNIFORM);
  zgpu::CBLocation Location;
  Location.Global = Buffer;
  // A slot that no block of the program has says that the descriptor's place counts.
  constexpr uint32_t ThroughDescriptor = 20;
  bool IsBindless = Updater.getCompileData()->EnableBindlessCBuffer;
  Location.cbSlot = IsBindless ? ThroughDescriptor : *Texture.ConstantBuffer;
  Location.MemberIndex = ~0u;
  Location.BufferSize = 16 * Table->getNumElements();
  Location.DescriptorSet = Texture.DescriptorSet;
  Location.BindlessIndex = *Texture.ConstantBuffer;
  Location.Binding = ~0u;
  Location.DescriptorStride = 64;
  Location.DynamicOffset = Location.LastDynamicOffset = ~0u;
  Updater.addConstantBufferLocation(M, Location);
  return Buffer;
}

Value *SubsampledTextures::loadElement(IRBuilder<> &Builder, GlobalVariable *Table,
                                       Value *Index) const {
  Type *T = Table->getValueType();
  Constant *Pointer = ModuleUpdaterHelper::getNamedPointer(T, Table->getAddressSpace());
  return Builder.CreateAlignedLoad(T->getArrayElementType(),
                                   Builder.CreateGEP(T, Pointer, {Builder.getInt32(0), Index}),
                                   Align(16));
}

bool SubsampledTextures::remap(CallInst &Sample) {
  enum : uint64_t { HasNamedConstants = 0x10000, HasConstantBuffer = 0x20000 };
  uint64_t Flags = cast<ConstantInt>(Sample.getArgOperand(0))->getZExtValue();
  GlobalVariable *Buffer = nullptr;
  if (!(Flags & HasNamedConstants)) {
    const SamplerLayout *Texture = Layout.SubsampledSamples.lookup(&Sample);
    if (!(Flags & HasConstantBuffer) || !Texture)
      return false;
    Buffer = getOrCreateBindlessConstantBuffer(*Texture);
  }

  constexpr unsigned CoordinateArgument = 5;
  Value *P = Sample.getArgOperand(CoordinateArgument);
  auto *CoordinateType = dyn_cast<FixedVectorType>(P->getType());
  assert(CoordinateType && "tex coord must be a vector type");
  Type *Element = CoordinateType->getElementType();
  assert(Element->isFloatingPointTy() && "tex coord must be a floating point vector type");
  unsigned Count = CoordinateType->getNumElements();
  assert(Count >= 2 && Count <= 4 && "tex coord must have 2, 3, or 4 elements");

  IRBuilder<> Builder(&Sample);
  Type *Float = Builder.getFloatTy(), *Int32 = Builder.getInt32Ty(), *Int16 = Builder.getInt16Ty();
  Value *Layer = Builder.getInt32(0), *Offsets, *Tiles;
  if (Buffer) {
    if (Count > 2)
      Layer = Builder.CreateMul(Builder.CreateFPToUI(Builder.CreateExtractElement(P, 2), Int32),
                                Builder.getInt32(NumTiles + 2));
    Tiles = loadElement(Builder, Buffer, Layer);
    Offsets = loadElement(Builder, Buffer, Builder.CreateAdd(Layer, Builder.getInt32(1)));
  } else {
    Offsets = Updater.loadNamedConstant(NamedConstant::TextureFovSubsampledOffsetConstants, &Sample,
                                        Symbols, DriverType::GL_FLOAT_VEC2);
    Tiles = Updater.loadNamedConstant(NamedConstant::TextureFovSubsampledConstants, &Sample,
                                      Symbols, DriverType::GL_FLOAT_VEC3);
  }

  // The tile. Coordinates at the right and lower edge still belong to the last one.
  Value *Coordinates[2], *Place[2];
  for (unsigned I = 0; I != 2; ++I) {
    Coordinates[I] = Builder.CreateFPCast(Builder.CreateExtractElement(P, I), Float);
    Value *Inside = Updater.emitIntrinsicCall(
        Intrinsic::zgpu_min, Float, {ConstantFP::get(Float, 0.9999f), Coordinates[I]}, "", &Sample);
    Inside = Updater.emitIntrinsicCall(Intrinsic::zgpu_clamp, Float, Inside, "", &Sample);
    Value *Scaled =
        Builder.CreateFMul(Builder.CreateFAdd(Inside, Builder.CreateExtractElement(Offsets, I)),
                           Builder.CreateExtractElement(Tiles, I));
    Place[I] = Builder.CreateFPToSI(Builder.CreateFPTrunc(Scaled, Builder.getHalfTy()), Int16);
  }
  Value *Width = Builder.CreateTrunc(
      Builder.CreateFPToSI(Builder.CreateExtractElement(Tiles, 2), Int32), Int16);
  Value *Tile = Builder.CreateAdd(Builder.CreateMul(Width, Place[1]), Place[0]);
  Tile = Builder.CreateSExt(Tile, Int32);
  GlobalVariable *Table = Buffer;
  if (Buffer)
    Tile = Builder.CreateAdd(Tile, Builder.CreateAdd(Layer, Builder.getInt32(2)));
  else
    Table = Updater.getOrCreateNamedConstantGlobal(NamedConstant::TextureFovSubsampledScaleFactor,
                                                   Symbols, DriverType::GL_FLOAT_VEC4, NumTiles);
  Value *Scale = loadElement(Builder, Table, Tile);

  SmallVector<Value *, 4> Moved;
  for (unsigned I = 0; I != Count; ++I) {
    if (I >= 2) {
      Moved.push_back(Builder.CreateExtractElement(P, I));
      continue;
    }
    Value *New = Builder.CreateFMul(Builder.CreateExtractElement(Scale, I), Coordinates[I]);
    New = Builder.CreateFAdd(New, Builder.CreateExtractElement(Scale, I + 2));
    Moved.push_back(Builder.CreateFPCast(New, Element));
  }
  static constexpr unsigned Maps[] = {Intrinsic::zgpu_fcreate_map2, Intrinsic::zgpu_fcreate_map3,
                                      Intrinsic::zgpu_fcreate_map4};
  Sample.setArgOperand(
      CoordinateArgument,
      Updater.emitIntrinsicCall(Maps[Count - 2], {CoordinateType, Element}, Moved, "", &Sample));
  return true;
}

bool remapSubsampledTextureCoordinates(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols,
                                       const ResourceLayout &Layout) {
  SmallVector<CallInst *, 16> Samples;
  for (Function &F : *Updater.getModule())
    for (Instruction &I : instructions(F))
      switch (zgpu::getIntrinsicID(&I)) {
      case Intrinsic::zgpu_fsample:
      case Intrinsic::zgpu_isample:
      case Intrinsic::zgpu_gather_4x:
        Samples.push_back(cast<CallInst>(&I));
      }
  SubsampledTextures Textures(Updater, Symbols, Layout);
  bool Changed = false;
  for (CallInst *Sample : Samples)
    Changed |= Textures.remap(*Sample);
  return Changed;
}

} // namespace zcc
