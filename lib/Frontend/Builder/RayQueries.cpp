//===- RayQueries.cpp - Searches of a scene, and the scenes themselves ------===//
//
// A ray query is a record in the shader's own memory, and all that happens to it are
// calls of linked functions. A scene is a handle of three words:
//
//   descriptor set, place in the set, 0      bound by the driver
//   lower half, upper half, 1                an address that the shader knows
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Rays/RTCodeGenHelper.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

RTCodeGenHelper &CodeGenHelper::getRays() {
  if (!mRTHelper) {
    mRTHelper = std::make_unique<RTCodeGenHelper>(*getModule(), Data);
    mRTHelper->UseRestartTraceVariant = Data.UseRayQueryProceedWithRestartTrace;
    mRTHelper->UseTTUVariant = Data.EnableTTU;
    mRTHelper->UseIndirectASharp = Data.UseIndirectASharp;
  }
  BasicBlock *Block = getCurrentBlock();
  if (Instruction *End = Block->getTerminator())
    mRTHelper->setInsertPoint(End);
  else
    mRTHelper->setInsertPoint(Block);
  return *mRTHelper;
}

void CodeGenHelper::finishRays() {
  if (mRTHelper)
    mRTHelper->linkImportedFunctions();
}

Type *CodeGenHelper::getRayQueryTy() {
  if (!mRayQueryTy)
    mRayQueryTy = getRays().getRayQueryType();
  assert(mRayQueryTy && "OpTypeRayQueryProceedKHR is not supported");
  return mRayQueryTy;
}

void CodeGenHelper::disableTTURayQuery() {
  RTCodeGenHelper &Rays = getRays();
  if (!Rays.UseTTUVariant || !zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_RAY_TRAVERSAL))
    return;
  Rays.UseTTUVariant = false;
  if (std::exchange(mRayQueryTy, nullptr))
    getRayQueryTy();
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

void CodeGenHelper::generateRayQueryInitialize(ArrayRef<Operand *> Operands) {
  assert(Operands.size() == 8 && "Index < Length && \"Invalid index!\"");
  const LLVMOperand Structure = getOperandValue(Operands[1]);
  assert(Structure.mSize == 3 && "a ray query needs an acceleration structure");
  Function *Initialize = getRays().getRayQueryInitialize();
  FunctionType *Ty = Initialize->getFunctionType();
  auto Get = [&](unsigned I, unsigned Parameter) {
    Value *V = getOperandAsValue(Operands[I]);
    Type *Wanted = Ty->getParamType(Parameter);
    return V->getType() == Wanted
               ? V
               : createCast(CastInst::getCastOpcode(V, false, Wanted, false), V, Wanted);
  };
  Value *Flags = Get(2, 2), *Mask = Get(3, 3), *Origin = Get(4, 4), *Nearest = Get(5, 5);
  Value *Direction = Get(6, 6), *Farthest = Get(7, 7);

  RTCodeGenHelper::ResolvedStructure Scene;
  BasicBlock *Next = getRays().resolveAccelStruct(Scene, Structure.mValues[0], Structure.mValues[1],
                                                  Structure.mValues[2]);
  setInsertBlock(Next);
  getRays().createCall(Initialize, {Operands[0]->getAddress(), Scene.root, Flags, Mask, Origin,
                                    Nearest, Direction, Farthest, Scene.word0, Scene.word1,
                                    Scene.structure, Scene.isAddress});
  mShaderFlags |= ShaderFlag::HasCall;
  invalidateValueCaches();
}

Value *CodeGenHelper::callRayQueryFunction(StringRef Name, Operand *Query, Operand *Extra) {
  Value *Argument = Extra ? getOperandAsValue(Extra) : nullptr;
  Value *Result = getRays().createRayQueryCall(Name, Query->getAddress(), Argument);
  mShaderFlags |= ShaderFlag::HasCall;
  invalidateValueCaches();
  return Result;
}

Value *CodeGenHelper::generateRayQueryProceed(Operand *Query) {
  Value *Result = getRays().createRayQueryProceed(Query->getAddress());
  mShaderFlags |= ShaderFlag::HasCall;
  invalidateValueCaches();
  return Result;
}

void CodeGenHelper::generateRayQueryTerminate(Operand *Query) {
  getRays().createRayQueryTerminate(Query->getAddress());
  mShaderFlags |= ShaderFlag::HasCall;
  invalidateValueCaches();
}

//===----------------------------------------------------------------------===//
// Transforms
//===----------------------------------------------------------------------===//

static constexpr unsigned TransformColumns = 4, TransformRows = 3;

/// The function leaves three rows of four.
Operand *CodeGenHelper::getRayQueryTransformMatrix(StringRef Name, Operand *Query, Operand *Hit) {
  Value *Rows = callRayQueryFunction(Name, Query, Hit);
  Value *Elements[4][4] = {};
  for (unsigned Row = 0; Row != TransformRows; ++Row) {
    Type *Ty = Rows->getType()->getPointerElementType();
    Value *Vector = createLoad(
        insertInstruction(GetElementPtrInst::Create(Ty, Rows, ConstantInt::get(mInt32Ty, Row))));
    for (unsigned Column = 0; Column != TransformColumns; ++Column)
      Elements[Column][Row] = createExtractElement(Vector, Column);
  }
  return createMatrixOperand(Elements, TransformColumns, TransformRows, E_WIDTH_SINGLE);
}

Value *CodeGenHelper::subtractRootAABBDelta(Value *Position, Operand *Query, Operand *Hit) {
  Value *Delta = callRayQueryFunction("get_delta_root_aabb", Query, Hit);
  return createBinaryOp(Instruction::FSub, Position, Delta);
}

static void checkTransform(const Operand *Matrix) {
  assert(Matrix->isMatrix() && "transformMat->isMatrix() && \"expect a matrix\"");
  const LLVMOperand &Record = *Matrix->getLLVMOperand();
  assert(Record.mColSize == int(TransformColumns) && Record.mRowSize == int(TransformRows) &&
         "expect a 3x4 matrix");
  (void)Record;
}

void CodeGenHelper::adjustObjectToWorldByRootDelta(Operand *Matrix, Operand *Query, Operand *Hit) {
  checkTransform(Matrix);
  Value *Delta = callRayQueryFunction("get_delta_root_aabb", Query, Hit);
  LLVMOperand &Record = *Matrix->getLLVMOperand();
  for (unsigned Row = 0; Row != TransformRows; ++Row) {
    Value *&Moved = Record.mValues[3 * TransformRows + Row];
    for (unsigned Column = TransformRows; Column-- != 0;)
      Moved = callIntrinsic(Intrinsic::zgpu_mad, mFloat32Ty,
                            {Record.mValues[Column * TransformRows + Row],
                             createExtractElement(Delta, Column), Moved});
  }
}

void CodeGenHelper::adjustWorldToObjectByRootDelta(Operand *Matrix, Operand *Query, Operand *Hit) {
  checkTransform(Matrix);
  Value *Delta = callRayQueryFunction("get_delta_root_aabb", Query, Hit);
  LLVMOperand &Record = *Matrix->getLLVMOperand();
  for (unsigned Row = 0; Row != TransformRows; ++Row) {
    Value *&Moved = Record.mValues[3 * TransformRows + Row];
    Moved = createBinaryOp(Instruction::FSub, Moved, createExtractElement(Delta, Row));
  }
}

//===----------------------------------------------------------------------===//
// Scenes
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::convertToAccelerationStructure(Operand *Address) {
  LLVMOperand Source = getOperandValue(Address);
  if (Source.mSize == 1 && Source.mValues[0]->getType() == mInt64Ty) {
    Type *Words = FixedVectorType::get(mInt32Ty, 2);
    Source = scatterVector(createCast(Instruction::BitCast, Source.mValues[0], Words));
  }
  assert(Source.mSize == 2 && "Wrong vector type for physical AS ptr");
  Value *Handle = callIntrinsic(Intrinsic::zgpu_icreate_map3, {mAccelStructTy, mInt32Ty},
                                {Source.mValues[0], Source.mValues[1], mConstI32One});
  return createOperand(scatterVector(Handle), TypeFlag::Integer | TypeFlag::Unsigned);
}

/// The handle of an element, given by its address in an array of words at 0.
static Value *createHandle(CodeGenHelper &Builder, const Symbol &Sym, GlobalVariable *Variable,
                           Value *Element, Instruction *Before) {
  constexpr uint32_t PlaceInSet = 2;
  Type *Int32 = Builder.mInt32Ty;
  Value *Place = Builder.getModuleUpdater().createBindlessSamplerElementPointer(
      Variable, Element, SymbolKind::Unknown, PlaceInSet, Before);
  return Builder.callIntrinsic(
      Intrinsic::zgpu_icreate_map3, {Builder.mAccelStructTy, Int32},
      {ConstantInt::get(Int32, Sym.bindingSet), Place, Builder.mConstI32Zero}, Before);
}

void CodeGenHelper::lowerAccelerationStructureArrays(ArrayRef<Symbol *> Symbols) {
  for (const Symbol *Sym : Symbols) {
    GlobalVariable *Variable = getModule()->getNamedGlobal(Sym->name);
    if (!Variable || !Sym->has(SymbolFlag::isUsed))
      continue;
    if (!Variable->getValueType()->isArrayTy()) {
      Value *First = ConstantPointerNull::get(mInt32Ty->getPointerTo());
      createStore(createHandle(*this, *Sym, Variable, First, mEntryInsertPoint), Variable,
                  mEntryInsertPoint);
      continue;
    }
    // Each access writes what it is about to read.
    SmallVector<GetElementPtrInst *, 8> Accesses;
    for (User *U : Variable->users())
      RTCodeGenHelper::collectAccelStructGeps(U, Accesses);
    for (GetElementPtrInst *Access : Accesses) {
      Value *Element = RTCodeGenHelper::createAccelStructIndexGep(Access);
      Instruction *Next = Access->getNextNode();
      createStore(createHandle(*this, *Sym, Variable, Element, Next), Access, Next);
    }
  }
}

} // namespace zcc
