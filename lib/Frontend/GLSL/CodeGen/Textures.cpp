//===- Textures.cpp - Texture lookups and what the framebuffer holds ------===//
//
// All lookups have one form: a sampler, a coordinate, and what the shape says. The last
// arguments are taken off first, as their place depends on which others there are.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Textures.h"
#include "Foundation/LocationField.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Indexing.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Frontend/GLSL/Semantics/TextureShape.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;

namespace zcc {

/// What keeps a lookup from going straight to an output.
static constexpr uint32_t NotPlain = TextureShape::Lod | TextureShape::Offset | TextureShape::Grad |
                                     TextureShape::Compare | TextureShape::Proj |
                                     TextureShape::Size | TextureShape::Gather;

// This is compared with the raw getBasicType() of a call's first argument in visitTextureCall, so
// it has to follow the numbering of BasicType.
static constexpr unsigned CubeArrayShadow = 40; // as a basic type

/// What a texel becomes.
uint32_t Codegen::getResultShape(const GlslType &Type) const {
  // The shift relies on these type flags lying five bits below the shape bits they turn into.
  // Moving a bit in either enum breaks the match without a compile error.
  constexpr uint32_t Kinds = TypeFlag::Bits16 | TypeFlag::Integer | TypeFlag::Unsigned;
  return (getTypeFlags(Type) & Kinds) << 5;
}

// Arguments are popped from the back until only the sampler, O[0], and the coordinate, O[1], are
// left. Each branch must therefore take exactly the optional arguments that its shape and Count
// imply; one pop too many would remove the coordinate.
Operand *Codegen::visitTextureCall(TypedNode *Node, uint32_t Shape, bool DirectOutput) {
  Shape |= getResultShape(Node->getType());
  if (Context.options.forceTexCoord)
    Shape |= TextureShape::HighpCoordinate;

  // A unary node yields a single operand, which is enough only for a size query without a level.
  // All other paths read O[1] as well.
  SmallVector<Operand *, 8> O;
  if (AggregateNode *Call = Node->getAsAggregate()) {
    if (Call->getFlagB())
      Shape |= TextureShape::Subsampled;
    O = evaluateAll(Call);
  } else {
    O.push_back(evaluate(Node->getAsUnaryNode()->getOperand()));
  }
  // Count is taken before anything is popped, so the tests below speak of the arguments as
  // written, not of those still left in O.
  size_t Count = O.size();
  auto Next = [&] { return O.pop_back_val(); };

  if (Shape & TextureShape::Size) {
    Operand *Level = Count == 2 ? Next() : nullptr;
    return generateTextureSizeQuery(Builder, O[0], Level, Shape);
  }

  // The third argument is a level, a bias, a sample, a component or a reference.
  Operand *Extra = nullptr, *Offset = nullptr, *DPdx = nullptr, *DPdy = nullptr;
  if (Shape & TextureShape::Gather) {
    // Without a comparison, three arguments and an offset mean (sampler, P, offset): Third is null
    // and Last is the offset. Four mean (sampler, P, offset, component), so Last is the component
    // and Third the offset. With a comparison the reference comes before the offset, (sampler, P,
    // reference, offset), and Last is the offset again.
    if (Count > 3 ||
        (Shape & TextureShape::Offset && !(Shape & TextureShape::Compare) && Count == 3)) {
      Operand *Last = Next();
      Operand *Third = Count > 3 ? Next() : nullptr;
      bool OffsetIsLast = Shape & TextureShape::Compare || !Third;
      Offset = OffsetIsLast ? Last : Third;
      Extra = OffsetIsLast ? Third : Last;
    } else if (Count == 3) {
      // There is no offset in this case, so the third argument is the component or, for a shadow
      // sampler, the reference.
      Extra = Next();
    }
    Symbol *Sampler = O[0]->getSymbol();
    // The operand may have no symbol. Where it has one, the flag stays on the symbol after this
    // call and so concerns the sampler as a whole.
    if (Sampler)
      Sampler->flags |= SymbolFlag::isSamplerForGather;
    return generateTextureGather(Builder, O[0], O[1], Extra, Offset, Shape,
                                 Context.options.disableArrayRounding);
  }
  if (Shape & TextureShape::Offset) {
    // A bias follows the offset, but a level comes before it. For textureOffset(s, P, offset,
    // bias) Count is 4 and the bias is popped first; for textureLodOffset(s, P, lod, offset) the
    // offset is. With gradients, as in textureGradOffset(s, P, dPdx, dPdy, offset), Count is 5 and
    // only the offset is taken here, which leaves dPdy on top for the next step.
    if (Count > 3 && !(Shape & (TextureShape::Lod | TextureShape::Grad))) {
      Extra = Next();
      Offset = Next();
    } else {
      Offset = Next();
      if (Shape & TextureShape::Lod)
        Extra = Next();
    }
  }
  if (Shape & TextureShape::Grad) {
    // dPdy is written after dPdx, so it comes off first.
    DPdy = Next();
    DPdx = Next();
  } else if (!(Shape & TextureShape::Offset) && Count == 3) {
    // The test for Offset above matters: textureOffset(s, P, offset) also has three arguments, but
    // its third is already gone, and another pop would take the coordinate.
    Extra = Next();
  }

  Operand *Coordinate = O[1], *Sampler = O[0];
  Symbol *Input = Coordinate->getSymbol(), *Texture = Sampler->getSymbol();
  bool IsExternal = Texture && Texture->type.isExternalSampler() && !Context.options.disableYUV;
  // A SamplerExternalY2Y texture is external too, but its texel is handed on as it was sampled,
  // without a conversion to RGB.
  bool Converts = IsExternal && Texture->getBasicType() != BasicType::SamplerExternalY2Y;
  // A direct lookup needs a fragment input as its coordinate, read through two neighbouring
  // components in rising order. For .zw the swizzle gives 3 == 2 + 1 and passes; for .yx it gives
  // 0 == 1 + 1 and fails.
  bool IsDirect = DirectOutput && !(Shape & NotPlain) && Input &&
                  Input->type.qualifier == EvqVaryingIn &&
                  Coordinate->mSwizzle[1] == Coordinate->mSwizzle[0] + 1;
  // Both preparations come before the sample is generated. A direct lookup only names its
  // conversion standard and returns the sample as it is. Any other one has its matrix put into the
  // Builder here and goes through convertYUVSample at the end.
  if (Converts && IsDirect)
    setYuvConversionStandard(Builder, Texture->YUVIndex);
  else if (Converts)
    selectYuvMatrix(Texture);
  SampleOperands Sample{Sampler, Coordinate, Extra, Offset, DPdx, DPdy};
  Sample.Flags = Shape;
  // Not the symbol's type: that of a texture without its sampler doesn't tell.
  const AggregateNode *Call = Node->getAsAggregate();
  Sample.IsShadowCubeArray =
      Call && Call->getSequence()[0]->getAsTyped()->getBasicType() == CubeArrayShadow;
  Sample.KeepLayer = Context.options.disableArrayRounding;
  Operand *Result = generateTextureSample(Builder, Sample);
  return Converts && !IsDirect ? convertYUVSample(Builder, Sampler, Result, Shape) : Result;
}

/// The texture is one of those whose matrices begin at First.
void Codegen::setYuvIndex(Symbol *Texture, TypedNode *Index, uint32_t First) {
  if (ConstantUnionNode *Constant = Index->getAsConstantUnion()) {
    // With First = 2 and a constant index of 3, the texture uses matrix 5. The number is stored in
    // the symbol, where both the direct and the matrix path read it.
    Texture->YUVIndex = First + Constant->getCells()->asUInt();
    return;
  }
  Value *Number = Builder.createImplicitCast(evaluateScalar(Index), Builder.mInt32Ty,
                                             Index->getBasicType() != BasicType::UInt, true);
  // An index known only at run time can't be stored in the symbol, so its sum with First is kept
  // as an operand under the texture. selectYuvMatrix looks here before it turns to YUVIndex.
  YuvIndices[Texture] = Builder.createOperand(
      LLVMOperand(Builder.createBinaryOp(Instruction::Add, Number,
                                         ConstantInt::get(Builder.mInt32Ty, First))),
      TypeFlag::Integer);
}

/// External textures hold luminance and chroma; the driver supplies a matrix for each.
void Codegen::selectYuvMatrix(Symbol *Sampler) {
  // The array is declared at the first lookup that needs it and used again by later ones. It has
  // one 4x4 float matrix for each external sampler, so an index has to stay below
  // externalSamplerCount.
  if (!YuvMatrices) {
    GlslType Type = makeType(BasicType::Float, EvqUniform);
    Type.matrix = true;
    Type.nominalSize = Type.matrixRows = 4;
    Type.array = true;
    Type.arraySize = Context.externalSamplerCount;
    YuvMatrices = declareYUVMatrixArray(
        Builder, getOrCreateNamedConstantSymbol(Builder, NamedConstant::YUVConversion,
                                                getSymbolTypeForGlslType(Builder, Type)));
  }
  // lookup() gives null for a texture without a computed index, and then the constant YUVIndex
  // applies.
  Operand *Index = YuvIndices.lookup(Sampler);
  Builder.mYUVMatrix =
      Index ? generateIndexing(Builder, YuvMatrices, Index)
            : indexOperandByConstant(YuvMatrices, Sampler->YUVIndex, nullptr, nullptr);
  Builder.mYUVMatrix->set(OperandFlag::Constant);
  // This is written at every call, with null for other dimensions, so that the control symbol of
  // an earlier sampler doesn't stay behind.
  Builder.mYUVControlSymbol =
      Sampler->type.dimension == ST_SAMPLER_EXTERNAL
          ? getOrCreateNamedConstantSymbol(
                Builder, NamedConstant::YUVControl,
                getSymbolTypeForGlslType(Builder, makeType(BasicType::Int, EvqUniform)))
          : nullptr;
}

//===----------------------------------------------------------------------===//
// The framebuffer
//===----------------------------------------------------------------------===//

/// Where the fragment lies in sixteenths of a pixel, whatever the shader is told in gl_FragCoord.
/// The GPU gives the packed coordinate only to shaders that don't name the other one.
Operand *Codegen::getFetchCoordinate() {
  if (usePackedFragCoord(Builder) && !Builder.mFoveatedFragCoord && !Context.fragCoordRefCount)
    return getPackedFragCoordSymbol(Builder, mSymbolManager)->operand;
  // The variable is declared once. Later fetches share it through RawFragCoord.
  if (RawFragCoord)
    return RawFragCoord;
  Symbol *S = mSymbolManager.createSymbol(SymbolType(ST_VEC4, EvpqHigh, false, EvqGlobal, 0), 0);
  S->name = "$unpatchedFragCoord";
  S->category = zgpu::LGT_INPUT_8;
  S->locationWord = uint64_t(EvqGlobal) << zgpu::LocationField::Qualifier;
  // The symbol and the cache get the same operand, so a use through either one reaches the same
  // variable.
  return S->operand = RawFragCoord =
             Builder.createOperand(declareVariable(Builder, S->name, Builder.mFloat32Ty, S), 0, S);
}

// The optional operands follow the input in the order sample, coordinate. They are popped in
// reverse, and O[0] is left as the input itself.
Operand *Codegen::visitSubpassLoad(TypedNode *Node, bool HasCoordinate, bool HasSample) {
  SmallVector<Operand *, 8> O;
  if (AggregateNode *Call = Node->getAsAggregate())
    O = evaluateAll(Call);
  else
    O.push_back(evaluate(Node->getAsUnaryNode()->getOperand()));
  Operand *Coordinate = HasCoordinate ? O.pop_back_val() : nullptr;
  // A load that names no sample reads the one the shader is running for, which is why it asks for
  // sample rate.
  Operand *Sample = HasSample ? O.pop_back_val() : getSampleIndex(/*SampleRate=*/true);
  return generateSubpassLoad(
      Builder, {O[0], getFetchCoordinate(), Coordinate, Sample, getResultShape(Node->getType())});
}

/// Each sample has a colour of its own, so whoever reads it runs once a sample.
Operand *Codegen::getSampleIndex(bool SampleRate) {
  // Callers must use the operand returned here and not that of the sample ID symbol, as the index
  // still passes through selectSampleIdForConditionalMsaa.
  Symbol *Sample = declareSampleID(Builder, mSymbolManager, SampleRate);
  Value *Index = selectSampleIdForConditionalMsaa(
      Builder, Builder.getOperandValue(Sample->operand).mValues[0]);
  return Builder.createOperand(LLVMOperand(Index), TypeFlag::Integer);
}

Operand *Codegen::fetchFramebufferAtSample(Operand *Sampler, const GlslType &Type) {
  // With framebufferFetchRate set, one covered sample stands for the fragment and no sample ID is
  // declared. Otherwise the sample ID is used, at sample rate unless
  // EnableConditionalMsaaForFbFetch is on.
  Operand *Sample =
      Context.fragmentLayout.framebufferFetchRate
          ? getFirstCoveredSample(Builder, mSymbolManager)
          : getSampleIndex(!Builder.getStageOptions().EnableConditionalMsaaForFbFetch);
  return generateFramebufferFetch(Builder, Sampler, getFetchCoordinate(), Sample, Type);
}

// The callers pass what FetchSamplers.lookup() returns, which is null for a name that has no
// sampler. The assertion catches this in builds that have assertions.
static SymbolNode *makeFetchNode(const VariableSymbol *Sampler) {
  assert(Sampler && "sampleVar == NULL");
  auto *Node = new SymbolNode(Sampler->uniqueId, Sampler->name, Sampler->type);
  Node->readsFramebuffer = true;
  return Node;
}

Operand *Codegen::visitLastFragDepthStencil(SymbolNode *Node) {
  VariableSymbol *Sampler =
      Node->getQualifier() == EvqLastFragStencil ? StencilSampler : DepthSampler;
  Operand *Result = fetchFramebufferAtSample(evaluate(makeFetchNode(Sampler)), Node->getType());
  // Depth and stencil are single values, so only the first component of the fetched colour is
  // named.
  Result->setSwizzle({0, NoComponent, NoComponent, NoComponent});
  return Result;
}

/// An output can begin in the middle of its location.
static Operand *selectOwnComponents(Operand *Colour, const GlslType &Output) {
  if (Output.component <= 0)
    return Colour;
  uint32_t Selectors[4] = {NoComponent, NoComponent, NoComponent, NoComponent};
  // An output of two components that begins at component 2 selects 2 and 3. The bound of 4 stops
  // the loop at the end of the location, whatever the size says.
  for (int I = 0; I != Output.nominalSize && Output.component + I < 4; ++I)
    Selectors[I] = Output.component + I;
  Colour->setSwizzle(Selectors);
  return Colour;
}

/// What an output held before. Of an array only some elements have a sampler.
Operand *Codegen::visitLastFragData(TypedNode *Node) {
  if (SymbolNode *Variable = Node->getAsSymbolNode())
    return selectOwnComponents(
        fetchFramebufferAtSample(
            evaluate(makeFetchNode(FetchSamplers.lookup(Variable->getSymbol()))), Node->getType()),
        Node->getType());

  BinaryNode *Element = Node->getAsBinaryNode();
  assert(Element && Element->getLeft()->getAsSymbolNode() &&
         "fb fetch node is not symbol or binary!");
  StringRef Name = Element->getLeft()->getAsSymbolNode()->getSymbol();
  SymbolNode *Samplers = makeFetchNode(FetchSamplers.lookup(Name));
  // The index has to be a constant by now, as the node is used without a test for null.
  uint32_t Index = Element->getRight()->getAsConstantUnion()->getCells()->asUInt();
  // The sampler array is packed, so an index into the output must be translated. If Elements[2] is
  // 1, a read of element 2 uses the sampler at position 1.
  const SmallVector<uint32_t, 8> &Elements = FetchElements[Name];
  assert(Index < Elements.size() && "an output without a sampler is read");
  GlslType Type = Samplers->getType().getArrayElementType();
  Type.qualifier = EvqTemporary;
  // The access is built as a tree node so that evaluate() indexes the sampler array just as it
  // would for an expression of the shader.
  BinaryNode *Sampler =
      makeBinary(EOpIndexDirect, Samplers, makeIndexConstant(Elements[Index]), Type);
  // The value has the type of the element, but the first component is taken from the type of the
  // whole array, on which the layout was declared.
  return selectOwnComponents(fetchFramebufferAtSample(evaluate(Sampler), Node->getType()),
                             Element->getLeft()->getType());
}

} // namespace zcc
