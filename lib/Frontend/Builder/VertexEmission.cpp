//===- VertexEmission.cpp - Vertices of geometry shaders ------------------------===//
//
// A geometry shader runs once for each vertex that it emits, and each run emits only the
// vertex whose number it was given: the emission that reaches this number leaves for the
// block that writes the outputs, all others only count.
//
// A shader that also writes to memory can't stop there. In its bounded form the last
// vertex's run goes on to the end, and code behind the most vertices does nothing.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

bool CodeGenHelper::beginBoundedEmit(BasicBlock *&EmitBlock, BasicBlock *&JoinBlock) {
  if (!mBoundedEmit)
    return false;
  Term Count(*this, createLoad(mGSData->emit_counter));
  Term IsFull = Count.compare(CmpInst::ICMP_UGE, getMaxVertexCount());
  BasicBlock *Current = getCurrentBlock();
  EmitBlock = BasicBlock::Create(getContext(), "", mCurrentFunction, Current->getNextNode());
  JoinBlock = BasicBlock::Create(getContext(), "", mCurrentFunction, EmitBlock->getNextNode());
  createCondBranchFromCurrent(JoinBlock, EmitBlock, IsFull);
  setInsertBlock(EmitBlock);
  return true;
}

uint32_t CodeGenHelper::getMaxVertexCount() const { return mGSMetaInfo.maxOutputVertices; }

/// The stream, whether a primitive ends here, and where the vertex is drawn.
Value *CodeGenHelper::buildEmitControlWord(unsigned Stream) {
  constexpr unsigned NumLayers = 2048, NumViewports = 16;
  Term Layer(*this, createLoad(mGSData->Layer[Stream]));
  Term Viewport(*this, createLoad(mGSData->ViewportIndex[Stream]));
  Term Cut(*this, createLoad(mGSData->CutStatus[Stream]));
  auto LimitTo = [](Term V, unsigned Count) {
    return V.compare(CmpInst::ICMP_ULT, Count).select(V, V.number(0));
  };
  return Stream | Cut | LimitTo(Layer, NumLayers) << 7 | LimitTo(Viewport, NumViewports) << 3;
}

void CodeGenHelper::generateEmitVertex(unsigned Stream) {
  assert(Stream < GeometryRecord::NumStreams && "a geometry shader has four streams");
  if (mCurrentFunction->getName() != "main") {
    callIntrinsic(zgpu::Intrinsic::zgpu_emit_vertex, {}, {});
    mShaderFlags |= ShaderFlag::EmitsInFunctions;
    return;
  }
  GeometryRecord &GS = *mGSData;
  BasicBlock *EmitBlock = nullptr, *JoinBlock = nullptr;
  bool IsBounded = beginBoundedEmit(EmitBlock, JoinBlock);
  Term Count(*this, createLoad(GS.emit_counter)), Wanted(*this, createLoad(GS.gs_fiber_id));
  Term IsWanted = Count.compare(CmpInst::ICMP_EQ, Wanted);
  createStore(buildEmitControlWord(Stream), GS.oMisc);
  Value *Emitted = ConstantInt::get(mInt32Ty, GeometryRecord::EmittedMark);
  Term Next = Count + 1;
  createStore(IsBounded ? static_cast<Value *>(Next) : Emitted, GS.emit_counter);

  BasicBlock *Current = getCurrentBlock(), *Rest;
  if (Instruction *Terminator = Current->getTerminator()) {
    Rest = Current->splitBasicBlock(Terminator);
    Current->getTerminator()->eraseFromParent();
  } else {
    Rest = createBasicBlock();
  }
  BasicBlock *Target = GS.ExitBlock;
  if (IsBounded)
    Target = BasicBlock::Create(getContext(), "", mCurrentFunction, Rest);
  createCondBranch(Current, Target, Rest, IsWanted);
  if (IsBounded) {
    setInsertBlock(Target);
    createStore(Emitted, GS.emit_flag);
    createCondBranchFromCurrent(JoinBlock, GS.ExitBlock,
                                Wanted.compare(CmpInst::ICMP_EQ, getMaxVertexCount() - 1));
  }

  setInsertBlock(Rest);
  if (!IsBounded)
    createStore(Next, GS.emit_counter);
  // Layer and viewport stay as they are, like all other outputs: many shaders set them once for a
  // whole primitive.
  for (GlobalVariable *GV : {GS.oMisc, GS.CutStatus[Stream]})
    createStore(mConstI32Zero, GV);
  if (IsBounded)
    createBranchAndSetInsertBlock(JoinBlock);
}

void CodeGenHelper::generateEndPrimitive(unsigned Stream) {
  assert(Stream < GeometryRecord::NumStreams && "a geometry shader has four streams");
  createStore(mConstI32Four, mGSData->CutStatus[Stream]);
}

} // namespace zcc
