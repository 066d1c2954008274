//===- VertexEmission.cpp - Vertices of geometry shaders ------------------------===//
//
// A geometry shader runs once for each vertex that it emits, and each run emits only the
// vertex whose number it was given: the emission that reaches this number leaves for the
// block that writes the outputs, all others only count.
//
// A shader that also writes to memory can't stop there. In its bounded form the last
// vertex's run goes on to the end, and emissions behind the most vertices do nothing. What
// this run still writes to outputs belongs to no vertex, so each emission keeps them. The other
// runs write nothing to memory (Optimizer/Pipeline/OpenGLGSLowering.cpp).
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/VertexEmission.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

static uint32_t getMaxVertexCount(const CodeGenHelper &Builder) {
  return Builder.mGSMetaInfo.maxOutputVertices;
}

/// Returns whether a block was opened that runs only while the shader may emit vertices. It ends
/// with a branch to JoinBlock.
static bool beginBoundedEmit(CodeGenHelper &Builder, BasicBlock *&EmitBlock,
                             BasicBlock *&JoinBlock) {
  if (!Builder.mBoundedEmit)
    return false;
  Term Count(Builder, Builder.createLoad(Builder.mGSData->emit_counter));
  Term IsFull = Count.compare(CmpInst::ICMP_UGE, getMaxVertexCount(Builder));
  BasicBlock *Current = Builder.getCurrentBlock();
  EmitBlock = BasicBlock::Create(Builder.getContext(), "", Builder.mCurrentFunction,
                                 Current->getNextNode());
  JoinBlock = BasicBlock::Create(Builder.getContext(), "", Builder.mCurrentFunction,
                                 EmitBlock->getNextNode());
  Builder.createCondBranchFromCurrent(JoinBlock, EmitBlock, IsFull);
  Builder.setInsertBlock(EmitBlock);
  return true;
}

/// The stream, whether a primitive ends here, and where the vertex is drawn.
static Value *buildEmitControlWord(CodeGenHelper &Builder, unsigned Stream) {
  constexpr unsigned NumLayers = 2048, NumViewports = 16;
  Term Layer(Builder, Builder.createLoad(Builder.mGSData->Layer[Stream]));
  Term Viewport(Builder, Builder.createLoad(Builder.mGSData->ViewportIndex[Stream]));
  Term Cut(Builder, Builder.createLoad(Builder.mGSData->CutStatus[Stream]));
  auto LimitTo = [](Term V, unsigned Count) {
    return V.compare(CmpInst::ICMP_ULT, Count).select(V, V.number(0));
  };
  return Stream | Cut | LimitTo(Layer, NumLayers) << 7 | LimitTo(Viewport, NumViewports) << 3;
}

Constant *keepOutput(CodeGenHelper &Builder, Constant *Output) {
  // The control word is set by the emission itself.
  if (!Builder.mGSData || Builder.mGSData->Emissions.empty() || Output == Builder.mGSData->oMisc)
    return Output;
  auto *Kept = new GlobalVariable(*Builder.getModule(), Output->getType()->getPointerElementType(),
                                  false, GlobalValue::ExternalLinkage, nullptr, "emitted_output");
  for (Value *Emission : Builder.mGSData->Emissions)
    if (auto *I = cast_or_null<Instruction>(Emission))
      Builder.createStore(Builder.createLoad(Output, "", I), Kept, I);
  return Kept;
}

void generateEmitVertex(CodeGenHelper &Builder, unsigned Stream) {
  assert(Stream < GeometryRecord::NumStreams && "a geometry shader has four streams");
  GeometryRecord &GS = *Builder.mGSData;
  BasicBlock *EmitBlock = nullptr, *JoinBlock = nullptr;
  bool IsBounded = beginBoundedEmit(Builder, EmitBlock, JoinBlock);
  if (Builder.mCurrentFunction->getName() != zgpu::ModuleName::Main) {
    // A pass leaves at the wanted vertex when the function has become a part of `main`.
    if (IsBounded) {
      Builder.createBranchAndSetInsertBlock(JoinBlock);
      GS.Emissions.push_back(EmitBlock->getTerminator());
    }
    Builder.createStore(ConstantInt::get(Builder.mInt32Ty, Stream),
                        Builder.getModule()->getOrInsertGlobal("emit_stream", Builder.mInt32Ty));
    Builder.callIntrinsic(zgpu::Intrinsic::zgpu_emit_vertex, {}, {});
    Builder.mShaderFlags |= ShaderFlag::EmitsInFunctions;
    return;
  }
  Term Count(Builder, Builder.createLoad(GS.emit_counter)),
      Wanted(Builder, Builder.createLoad(GS.gs_fiber_id));
  // Unrolled loops know the count: as the second operand it makes a switch of these comparisons.
  Term IsWanted = Wanted.compare(CmpInst::ICMP_EQ, Count);
  StoreInst *Control = Builder.createStore(buildEmitControlWord(Builder, Stream), GS.oMisc);
  if (IsBounded)
    GS.Emissions.push_back(Control);
  Value *Emitted = ConstantInt::get(Builder.mInt32Ty, GeometryRecord::EmittedMark);
  Term Next = Count + 1;
  Builder.createStore(IsBounded ? static_cast<Value *>(Next) : Emitted, GS.emit_counter);

  BasicBlock *Current = Builder.getCurrentBlock(), *Rest;
  if (Instruction *Terminator = Current->getTerminator()) {
    Rest = Current->splitBasicBlock(Terminator);
    Current->getTerminator()->eraseFromParent();
  } else {
    Rest = Builder.createBasicBlock();
  }
  BasicBlock *Target = GS.ExitBlock;
  if (IsBounded)
    Target = BasicBlock::Create(Builder.getContext(), "", Builder.mCurrentFunction, Rest);
  Builder.createCondBranch(Current, Target, Rest, IsWanted);
  if (IsBounded) {
    Builder.setInsertBlock(Target);
    Builder.createStore(Emitted, GS.emit_flag);
    Builder.createCondBranchFromCurrent(
        JoinBlock, GS.ExitBlock, Wanted.compare(CmpInst::ICMP_EQ, getMaxVertexCount(Builder) - 1));
  }

  Builder.setInsertBlock(Rest);
  if (!IsBounded)
    Builder.createStore(Next, GS.emit_counter);
  // Layer and viewport stay as they are, like all other outputs: many shaders set them once for a
  // whole primitive.
  for (GlobalVariable *GV : {GS.oMisc, GS.CutStatus[Stream]})
    Builder.createStore(Builder.mConstI32Zero, GV);
  if (IsBounded)
    Builder.createBranchAndSetInsertBlock(JoinBlock);
}

void generateEndPrimitive(CodeGenHelper &Builder, unsigned Stream) {
  assert(Stream < GeometryRecord::NumStreams && "a geometry shader has four streams");
  Builder.createStore(Builder.mConstI32Four, Builder.mGSData->CutStatus[Stream]);
}

} // namespace zcc
