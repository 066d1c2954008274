//===- OpenGLGSLowering.cpp - One run for each vertex that is emitted -----===//
//
// The GPU runs a geometry shader once for each vertex that may come out of it. Each run
// counts the emissions, and leaves at its own:
//
//   emit.vertex()  =>  if (emit_counter == gs_fiber_id) { oMisc = ...; goto gs_exit_bb; }
//                      emit_counter++;
//
// Its outputs hold what the shader has written until then. `oMisc` tells the GPU whether a
// new primitive begins, and where the vertex goes.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

/// No emission has this number: who has found its own doesn't find another one.
static constexpr uint32_t HasEmitted = 1000000;

namespace {

class OpenGLGSLowering : public FunctionPass {
public:
  static char ID;
  OpenGLGSLowering() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "OpenGL GS Lowering Pass"; }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// All returns of the shader have become jumps to one block.
static BasicBlock *findExit(Function &F) {
  for (BasicBlock &Block : reverse(F))
    if (isa<ReturnInst>(Block.getTerminator()))
      return &Block;
  return nullptr;
}

/// Adds what the shader has written to a variable of the vertex, when it has one and the value is
/// below Limit.
static Value *addPlace(IRBuilder<> &Builder, Value *Misc, GlobalVariable *Variable, uint32_t Limit,
                       unsigned Shift) {
  if (!Variable || Variable->getValueType() != Builder.getInt32Ty())
    return Misc;
  Value *Place = Builder.CreateLoad(Builder.getInt32Ty(), Variable);
  Place = Builder.CreateSelect(Builder.CreateICmpULT(Place, Builder.getInt32(Limit)), Place,
                               Builder.getInt32(0));
  return Builder.CreateOr(Misc, Builder.CreateShl(Place, Shift));
}

bool OpenGLGSLowering::runOnFunction(Function &F) {
  if (F.getName() != ModuleName::Main)
    return false;
  SmallVector<CallInst *, 8> Emissions;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(&I) == Intrinsic::zgpu_emit_vertex)
      Emissions.push_back(cast<CallInst>(&I));
  BasicBlock *Exit = findExit(F);
  if (Emissions.empty() || !Exit)
    return false;

  Module &M = *F.getParent();
  auto Find = [&](StringRef Name) { return M.getGlobalVariable(Name, /*AllowInternal=*/true); };
  GlobalVariable *Counter = Find("emit_counter"), *Fiber = Find("gs_fiber_id"),
                 *Misc = Find("oMisc"), *CutStatus = Find("cut_status_0"),
                 *EmitFlag = Find("emit_flag"), *WrittenLayer = Find("gl_Layer"),
                 *WrittenViewport = Find("gl_ViewportIndex");
  if (!Counter || !Fiber || !Misc || !CutStatus) // the others may be gone, since nobody uses them
    return false;

  for (CallInst *Emission : Emissions) {
    IRBuilder<> Builder(Emission);
    Type *Word = Builder.getInt32Ty();
    Value *Count = Builder.CreateLoad(Word, Counter);
    Value *IsMine = Builder.CreateICmpEQ(Count, Builder.CreateLoad(Word, Fiber));

    BasicBlock *Head = Emission->getParent(), *Next = Head->splitBasicBlock(Emission);
    BasicBlock *Leave = BasicBlock::Create(F.getContext(), "", &F, Next);
    Head->getTerminator()->eraseFromParent();
    BranchInst::Create(Leave, Next, IsMine, Head);

    Builder.SetInsertPoint(Leave);
    Value *Places = Builder.CreateLoad(Word, CutStatus);
    Places = addPlace(Builder, Places, WrittenLayer, /*Limit=*/2048, /*Shift=*/7);
    Places = addPlace(Builder, Places, WrittenViewport, /*Limit=*/16, /*Shift=*/3);
    Builder.CreateStore(Places, Misc);
    Builder.CreateStore(Builder.getInt32(HasEmitted), Counter);
    if (EmitFlag)
      Builder.CreateStore(Builder.getInt32(HasEmitted), EmitFlag);
    Builder.CreateBr(Exit);
    for (PHINode &Phi : Exit->phis())
      Phi.addIncoming(UndefValue::get(Phi.getType()), Leave);

    Builder.SetInsertPoint(Emission);
    Builder.CreateStore(Builder.CreateAdd(Count, Builder.getInt32(1)), Counter);
    // Layer and viewport stay as they are, like all other outputs.
    for (GlobalVariable *OfVertex : {Misc, CutStatus})
      Builder.CreateStore(Constant::getNullValue(OfVertex->getValueType()), OfVertex);
    Emission->eraseFromParent();
  }
  return true;
}

char OpenGLGSLowering::ID = 0;
static PassEntry<OpenGLGSLowering> Entry("OpenGLGSLowering", "OpenGL GS Lowering Pass");

FunctionPass *createOpenGLGSLoweringPass() { return new OpenGLGSLowering(); }

} // namespace zgpu
