//===- Functions.cpp - Functions of a shader --------------------------------===//
//
// A function has a first block for its variables, an exit block that all returns go to,
// and between them what the front end builds. The exit block gets its place in the
// function when the front end continues in it. `main` of a tessellation or geometry
// shader also gets the code that its stage needs around the body.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ResourceUsage.h"
#include "Frontend/Builder/DebugInfoSetup.h"
#include "Frontend/Builder/StageVariables.h"
#include "Request/CompileData.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

Function *CodeGenHelper::createFunctionDeclaration(FunctionType *Ty, StringRef Name) {
  return Function::Create(Ty, GlobalValue::ExternalLinkage, Name, getModule());
}

Function *CodeGenHelper::createFunction(StringRef Name, Type *Result, ArrayRef<Type *> Parameters,
                                        ArrayRef<std::string> ParameterNames, bool IsEntry) {
  Function *F = getModule()->getFunction(Name);
  if (!F)
    F = createFunctionDeclaration(FunctionType::get(Result, Parameters, false), Name);
  setupFunction(*F, ParameterNames, IsEntry);
  return F;
}

Function *CodeGenHelper::createFunctionOfType(FunctionType *Ty, StringRef Name,
                                              ArrayRef<std::string> ParameterNames, bool IsEntry) {
  Function *F = getModule()->getFunction(Name);
  if (!F || F->getFunctionType() != Ty)
    F = createFunctionDeclaration(Ty, Name);
  setupFunction(*F, ParameterNames, IsEntry);
  return F;
}

void CodeGenHelper::setupFunction(Function &F, ArrayRef<std::string> ParameterNames, bool IsEntry) {
  if (mDebugInfo)
    mIREmitter.DebugScope = mDebugInfo->createFunction(F);
  for (auto [Argument, Name] : zip(F.args(), ParameterNames))
    Argument.setName(Name);

  mCurrentFunction = &F;
  mInMainFunction = IsEntry;
  mGlobalScopeCode = false;
  if (IsEntry) {
    // It holds what was built before the function existed.
    BasicBlock *First = mIREmitter.takeDetachedBlock();
    assert(First && "a shader has one entry function");
    First->insertInto(&F);
    setInsertBlock(First);
  } else {
    setInsertBlock(BasicBlock::Create(getContext(), "", &F));
    F.setLinkage(GlobalValue::PrivateLinkage);
  }

  bool IsGeometryMain = IsEntry && mShaderType == ZGLC_SHADERTYPE_Geometry;
  mCurrentExitBB = createDetachedBasicBlock(IsGeometryMain ? "gs_exit_bb" : "");
  Type *ResultTy = F.getReturnType();
  mReturnValue = nullptr;
  Value *Result = nullptr;
  if (!ResultTy->isVoidTy()) {
    AllocaInst *Slot = createAlloca(ResultTy);
    insertInstruction(Slot);
    mReturnValue = createOperand(LLVMOperand::atAddress(Slot),
                                 ResultTy->isIntOrIntVectorTy() ? TypeFlag::Integer : 0);
    Result = new LoadInst(ResultTy, Slot, "", false, Slot->getAlign(), mCurrentExitBB);
  }
  ReturnInst::Create(getContext(), Result, mCurrentExitBB);

  if (mShaderType == ZGLC_SHADERTYPE_Geometry)
    declareGeometryGlobals(*this);
  if (!IsEntry)
    return;
  if (mShaderType == ZGLC_SHADERTYPE_TessellationControl)
    setupTessControlEntry(*this);
  else if (mShaderType == ZGLC_SHADERTYPE_TessellationEval)
    setupTessEvalEntry(*this);
  else if (mShaderType == ZGLC_SHADERTYPE_Geometry)
    setupGeometryEntry(*this);
}

} // namespace zcc
