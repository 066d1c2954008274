//===- MainFunction.cpp - What `main` has beside the shader's statements --===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Finalization.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Request/CompileData.h"
#include "Request/CompilerContext.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Builds in front of all statements, behind the variables.
void Codegen::buildAtMainStart(function_ref<void()> Build) {
  BasicBlock &Entry = Builder.mCurrentFunction->getEntryBlock();
  BasicBlock *Current = Builder.getCurrentBlock();
  auto First = find_if(Entry, [](Instruction &I) { return !isa<AllocaInst>(I); });
  BasicBlock *Rest = Entry.splitBasicBlock(First);
  if (Current == &Entry)
    Builder.setInsertBlock(Rest);
  buildIn(&Entry, Build);
}

void Codegen::finishMain() {
  const CodegenOptions &Options = Context.options;
  Operand *Rotation = nullptr;
  if (Context.stage == GlslVertex && Options.rotationShaderPatching && Options.forceRotationAll) {
    GlslType Type = makeType(BasicType::Float, EvqUniform);
    Type.matrix = true;
    Type.nominalSize = Type.matrixRows = 2;
    Symbol *S = getOrCreateNamedConstantSymbol(Builder, NamedConstant::PositionRotation,
                                               getSymbolTypeForGlslType(Builder, Type));
    buildAtMainStart([&] { Rotation = loadRotationMatrixConstant(Builder, S, /*Negate=*/false); });
  }
  if (Builder.mSampleMaskInSymbol && !Builder.mSampleIDSymbol && Builder.mSampleRateRequested)
    declareSampleID(Builder, mSymbolManager, /*SampleRate=*/true);
  AdvancedBlendInfo Blend = makeBlendInfo();
  fetchBlendCandidates();
  if (Context.stage == GlslFragment)
    finishFragCoord();

  // The limits of the stages follow each other.
  unsigned Limit = unsigned(ShaderLimit::MAX_VERTEX_ATOMIC_COUNTERS) + Builder.getShaderStage();
  if (mSymbolManager.mAtomicCounterCount > Context.compilerContext.getLimit(ShaderLimit(Limit)))
    Context.addDeferredError(DeferredError::TooManyAtomicCounters);

  finalizeShader(Builder, mSymbolManager, Rotation, Blend.mEquations ? &Blend : nullptr,
                 Context.stage == GlslTessControl && Context.tessLayout.outputVertices == 1,
                 Context.stage == GlslFragment && Context.fragmentLayout.framebufferFetchRate);
}

/// For shaders that blend by `blend_support` equations. Empty for others.
AdvancedBlendInfo Codegen::makeBlendInfo() {
  AdvancedBlendInfo Blend = {};
  Blend.mEquations = Context.blendEquationMask;
  if (!Blend.mEquations)
    return Blend;
  constexpr unsigned NoEquation = 8, Sampler2D = 13;
  Blend.mEquationMask = declareNamedConstantVariable(
      Builder,
      getOrCreateNamedConstantSymbol(
          Builder, NamedConstant::AdvancedBlendingEquationsMask,
          getSymbolTypeForGlslType(Builder, makeType(BasicType::UInt, EvqUniform))),
      ConstantInt::get(Builder.mInt32Ty, NoEquation));
  Blend.mSampleID = declareSampleID(Builder, mSymbolManager, /*SampleRate=*/true)->operand;
  Blend.mDestination = visitSymbol(
      new SymbolNode(0, "$reservedSampler4AdvancedBlending", makeType(Sampler2D, EvqUniform)));
  Blend.mDestination->getSymbol()->flags |= SymbolFlag::isSamplerForBlending;
  Blend.mFragCoord = getFetchCoordinate();
  return Blend;
}

/// Outputs that the shader reads begin with what the framebuffer holds.
void Codegen::fetchBlendCandidates() {
  if (BlendCandidates.empty())
    return;
  buildAtMainStart([&] {
    // Fetching names outputs again.
    SmallVector<TypedNode *, 4> Candidates;
    std::swap(Candidates, BlendCandidates);
    auto Fetch = [&](TypedNode *Output) {
      Operand *Value = visitLastFragData(Output);
      generateAssignment(Builder, evaluate(Output), Value);
    };
    StringSet<> FetchedArrays;
    for (TypedNode *Candidate : Candidates) {
      BinaryNode *Element = Candidate->getAsBinaryNode();
      TypedNode *Output = Element ? Element->getLeft() : Candidate;
      if (!Output->isArray()) {
        Fetch(Output);
        continue;
      }
      // It may be used as a whole, or with an index that has no value yet.
      StringRef Name = Output->getAsSymbolNode()->getSymbol();
      if (!FetchedArrays.insert(Name).second)
        continue;
      GlslType Type = Output->getType().getArrayElementType();
      Type.qualifier = EvqTemporary;
      ArrayRef<uint32_t> Samplers = FetchElements[Name];
      for (uint32_t I = 0; I != Samplers.size(); ++I)
        if (Samplers[I] != ~0u)
          Fetch(makeBinary(EOpIndexDirect, Output, makeIndexConstant(I), Type));
    }
    BlendCandidates.clear();
  });
}

/// The rest of the shader sees the coordinate as the screen is turned; fetches from the framebuffer
/// need it as it came.
void Codegen::finishFragCoord() {
  if (!RawFragCoord && !FragCoord)
    return;
  if (!FragCoord) {
    SymbolBase *Found = Context.symbolTable.find("gl_FragCoord");
    assert(Found && Found->getAsVariable() && "fragCoordVar is NULL!");
    visitSymbol(makeSymbolNode(*Found->getAsVariable()), /*KeepRaw=*/true);
  }
  if (!RawFragCoord && !patchFragCoordAtMainEntry)
    return;
  buildAtMainStart([&] {
    if (RawFragCoord)
      generateAssignment(Builder, RawFragCoord, FragCoord);
    if (patchFragCoordAtMainEntry)
      patchFragCoord(Builder, FragCoord, /*Rotate=*/true, /*Foveate=*/false);
  });
}

} // namespace zcc
