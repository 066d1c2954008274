//===- RegisterAccess.cpp - Inputs and outputs in registers -----------------===//
//
// An input or output is a global variable, and intrinsics read and write its registers
// by component:
//
//   %y = call float @llvm.zgpu.global.fget.reg(<4 x float>* @a_position, i32 1, i32 1)
//   call void @llvm.zgpu.global.fset.reg(float* @v_uv, <2 x float> %uv, i32 0, i32 2)
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using zgpu::ZGPUSymbolInfo;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

IRBuilder<> ModuleUpdaterHelper::getBuilder(Instruction *InsertBefore) const {
  if (InsertBefore)
    return IRBuilder<>(InsertBefore);
  assert(CurrentBlock && "there is no block to insert into");
  Instruction *Terminator = CurrentBlock->getTerminator();
  return Terminator ? IRBuilder<>(Terminator) : IRBuilder<>(CurrentBlock);
}

CallInst *ModuleUpdaterHelper::emitIntrinsicCall(unsigned ID, ArrayRef<Type *> Types,
                                                 ArrayRef<Value *> Arguments, const Twine &Name,
                                                 Instruction *InsertBefore,
                                                 PrecisionKind Precision) {
  Function *Callee = Intrinsic::getDeclaration(mLLVMModule, ID, Types);
  CallInst *Call = getBuilder(InsertBefore).CreateCall(Callee, Arguments);
  if (!Call->getType()->isVoidTy())
    Call->setName(Name);
  setPreciseOrFastMath(Call, Precision);
  return Call;
}

Value *ModuleUpdaterHelper::emitExtractElement(Value *Vector, uint32_t Index, const Twine &Name,
                                               Instruction *InsertBefore) const {
  IRBuilder<> Builder = getBuilder(InsertBefore);
  return Builder.CreateExtractElement(Vector, Builder.getInt32(Index), Name);
}

Value *ModuleUpdaterHelper::createInsertElement(Value *Vector, Value *Element, uint32_t Index,
                                                const Twine &Name,
                                                Instruction *InsertBefore) const {
  IRBuilder<> Builder = getBuilder(InsertBefore);
  return Builder.CreateInsertElement(Vector, Element, Builder.getInt32(Index), Name);
}

void ModuleUpdaterHelper::setPreciseOrFastMath(Value *V, PrecisionKind Precision) const {
  if (auto *I = dyn_cast<Instruction>(V))
    applyFloatPolicy(*I, Precision, mFloatPolicy);
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

LLVMOperand ModuleUpdaterHelper::createAddressOperand(GlobalVariable *gv, unsigned Count,
                                                      Instruction *InsertBefore, uint32_t First,
                                                      bool AsFloat) {
  assert(gv && "gv is null");
  Type *Element = gv->getValueType()->getScalarType();
  if (AsFloat)
    Element = isHalfPrecisionType(Element) ? Type::getHalfTy(getContext())
                                           : Type::getFloatTy(getContext());
  unsigned ID =
      Element->isIntegerTy() ? Intrinsic::zgpu_global_iget_reg : Intrinsic::zgpu_global_fget_reg;
  Type *Int32 = Type::getInt32Ty(getContext());
  LLVMOperand Reads;
  for (unsigned I = 0; I != Count; ++I)
    Reads.set(
        I, emitIntrinsicCall(ID, {Element, gv->getType()},
                             {gv, ConstantInt::get(Int32, First + I), ConstantInt::get(Int32, 1)},
                             "reg_" + gv->getName() + "_" + Twine(I), InsertBefore));
  return Reads;
}

CallInst *ModuleUpdaterHelper::emitRegisterSet(GlobalVariable *gv, unsigned Count, Value *V,
                                               Instruction *InsertBefore, uint32_t First,
                                               PrecisionKind Precision) {
  assert(gv != NULL && "Invalid GV");
  Type *Element = gv->getValueType()->getScalarType();
  bool IsInteger = Element->isIntegerTy();
  unsigned ID =
      Count == 1 ? (IsInteger ? Intrinsic::zgpu_global_scalar_iset_reg
                              : Intrinsic::zgpu_global_scalar_fset_reg)
                 : (IsInteger ? Intrinsic::zgpu_global_iset_reg : Intrinsic::zgpu_global_fset_reg);
  Type *Pointer = PointerType::get(Element, 0), *Int32 = Type::getInt32Ty(getContext());
  return emitIntrinsicCall(ID, {Pointer, V->getType()},
                           {ConstantExpr::getPointerBitCastOrAddrSpaceCast(gv, Pointer), V,
                            ConstantInt::get(Int32, First), ConstantInt::get(Int32, Count)},
                           "", InsertBefore, Precision);
}

bool isGlobalReadByIntrinsic(const GlobalVariable *Global) {
  if (!Global)
    return false;
  auto IsTaken = [](const User *U) {
    if (zgpu::getIntrinsicID(U))
      return true;
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    return Index && Index->equalsInt(3);
  };
  return any_of(Global->users(),
                [&](const User *U) { return isa<LoadInst>(U) && any_of(U->users(), IsTaken); });
}

//===----------------------------------------------------------------------===//
// The position
//===----------------------------------------------------------------------===//

Instruction *ModuleUpdaterHelper::getEndOfMainInsertPoint() const {
  assert(Main && "main function is expected");
  if (mLLVMModule->getNamedMetadata(ModuleName::Gluecode))
    for (Instruction &I : instructions(*Main))
      if (zgpu::getIntrinsicID(&I) == Intrinsic::zgpu_endvs)
        return &I;
  return getReturnBlock(*Main)->getTerminator();
}

void ModuleUpdaterHelper::ensurePositionOutput() {
  GlobalVariable *Position = nullptr;
  if (const NamedMDNode *Outputs = mLLVMModule->getNamedMetadata(ModuleName::SymbolsOutput))
    for (const MDNode *Node : Outputs->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (Info.getId() == zgpu::Semantic::Position && Info.Var)
        Position = Info.Var;
    }
  Type *Float = Type::getFloatTy(getContext());
  if (!Position) {
    Position = getOrInsertSymbolGlobal(mLLVMModule, StageNumber, "gl_Position", false,
                                       FixedVectorType::get(Float, 4), zgpu::LGT_BUILTIN_OUTPUT);
    addSymbolInfo(mLLVMModule, Position, uint64_t(EvqPosition) << zgpu::LocationField::Qualifier,
                  zgpu::makeSymbolIdWord(zgpu::Semantic::Position, 4, /*IsInteger=*/false), 4,
                  zgpu::LGT_BUILTIN_OUTPUT, 0, 0, InvariantPrecision);
  }
  float Origin[] = {0, 0, 0, 1};
  emitRegisterSet(Position, 4, ConstantDataVector::get(getContext(), Origin),
                  getEndOfMainInsertPoint(), 0, PrecisePrecision);
  PositionWritten = true;
}

} // namespace zcc
