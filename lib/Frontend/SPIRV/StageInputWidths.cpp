//===- StageInputWidths.cpp - Inputs as wide as the outputs before them -----===//
//
// A tessellation or geometry shader may read fewer components of a vector than the
// previous stage writes. Its inputs lie side by side in memory, so the variable must be as
// wide as the output is:
//
//   @colour = [3 x <2 x float>]       becomes  [3 x <4 x float>]
//   load <2 x float> from @colour[1]  becomes  a load of four components, of which two count
//
// All accesses are rewritten when the functions are complete. The shader's values keep
// their type.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zcc {

llvm::Type *SPVCodegen::getWidenedType(llvm::Type *Ty, uint32_t Count) {
  auto [Known, IsNew] = mWidenedTypeCache.insert({{Ty, Count}, nullptr});
  if (!IsNew)
    return Known->second;
  auto Widen = [&](llvm::Type *Element) {
    llvm::Type *Widened = getWidenedType(Element, Count);
    return Widened ? Widened : Element;
  };
  llvm::Type *Result = Ty;
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty)) {
    Result = FixedVectorType::get(Vector->getElementType(), Count);
  } else if (auto *Array = dyn_cast<ArrayType>(Ty)) {
    Result = ArrayType::get(Widen(Array->getElementType()), Array->getNumElements());
  } else if (auto *Pointer = dyn_cast<PointerType>(Ty)) {
    Result = Widen(Pointer->getPointerElementType())->getPointerTo(Pointer->getAddressSpace());
  } else if (auto *Struct = dyn_cast<StructType>(Ty)) {
    SmallVector<llvm::Type *, 8> Elements;
    for (llvm::Type *Element : Struct->elements())
      Elements.push_back(Widen(Element));
    if (!equal(Elements, Struct->elements()))
      Result = StructType::get(Ty->getContext(), Elements);
  }
  if (Result == Ty)
    return nullptr;
  return mWidenedTypeCache[{Ty, Count}] = Result;
}

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

namespace {

/// Moves all accesses to one input over to its wider storage.
class InputAccesses {
public:
  InputAccesses(GlobalVariable *Old, Value *NewAddress) : Old(Old), NewAddress(NewAddress) {}

  void rewrite(Instruction &I);

private:
  bool isInput(const Value *V) const;
  Value *getAddress(Value *Pointer, Instruction *Before);
  static Value *resize(Value *V, llvm::Type *Ty, IRBuilder<> &Builder);

  GlobalVariable *Old;
  Value *NewAddress;
};

/// Variables in a named address space are reached through its null pointer.
bool InputAccesses::isInput(const Value *V) const {
  return V == Old || (isa<ConstantPointerNull>(V) &&
                      NewAddress->getType()->getPointerAddressSpace() ==
                          V->getType()->getPointerAddressSpace() &&
                      NewAddress->getType()->getPointerAddressSpace());
}

/// The place in the new storage that Pointer names in the old one; null when it leads elsewhere.
Value *InputAccesses::getAddress(Value *Pointer, Instruction *Before) {
  if (isInput(Pointer))
    return NewAddress;
  auto *Chain = dyn_cast<GEPOperator>(Pointer);
  if (!Chain)
    return nullptr;
  Value *Base = getAddress(Chain->getPointerOperand(), Before);
  if (!Base)
    return nullptr;
  SmallVector<Value *, 4> Indices(Chain->indices());
  IRBuilder<> Builder(Before);
  return Builder.CreateGEP(Base->getType()->getPointerElementType(), Base, Indices);
}

/// Between vectors of different length: the first components are the same.
Value *InputAccesses::resize(Value *V, llvm::Type *Ty, IRBuilder<> &Builder) {
  if (V->getType() == Ty)
    return V;
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty)) {
    const int Common = std::min<int>(Vector->getNumElements(),
                                     cast<FixedVectorType>(V->getType())->getNumElements());
    SmallVector<int, 4> Mask(Vector->getNumElements(), UndefMaskElem);
    std::iota(Mask.begin(), Mask.begin() + Common, 0);
    return Builder.CreateShuffleVector(V, Mask);
  }
  Value *Result = UndefValue::get(Ty);
  const unsigned Count = Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
  for (unsigned I = 0; I != Count; ++I) {
    llvm::Type *ElementTy = ExtractValueInst::getIndexedType(Ty, I);
    Result = Builder.CreateInsertValue(
        Result, resize(Builder.CreateExtractValue(V, I), ElementTy, Builder), I);
  }
  return Result;
}

void InputAccesses::rewrite(Instruction &I) {
  IRBuilder<> Builder(&I);
  Builder.SetCurrentDebugLocation(I.getDebugLoc());
  if (auto *Load = dyn_cast<LoadInst>(&I)) {
    if (Value *Address = getAddress(Load->getPointerOperand(), Load)) {
      Value *V = Builder.CreateLoad(Address->getType()->getPointerElementType(), Address,
                                    Load->isVolatile());
      Load->replaceAllUsesWith(resize(V, Load->getType(), Builder));
      Load->eraseFromParent();
    }
  } else if (auto *Store = dyn_cast<StoreInst>(&I)) {
    if (Value *Address = getAddress(Store->getPointerOperand(), Store)) {
      Value *V =
          resize(Store->getValueOperand(), Address->getType()->getPointerElementType(), Builder);
      Builder.CreateStore(V, Address, Store->isVolatile());
      Store->eraseFromParent();
    }
  } else if (!isa<GetElementPtrInst>(I)) {
    // Whatever else takes an address gets one of the type that it knows.
    for (Use &U : I.operands()) {
      if (!U->getType()->isPointerTy())
        continue;
      auto *Phi = dyn_cast<PHINode>(&I);
      Instruction *Before = Phi ? Phi->getIncomingBlock(U)->getTerminator() : &I;
      if (Value *Address = getAddress(U, Before))
        U.set(CastInst::CreatePointerCast(Address, U->getType(), "", Before));
    }
  }
}

/// Named lists speak of the new global from now on.
void replaceInNamedMetadata(Module &M, GlobalVariable *From, GlobalVariable *To) {
  for (NamedMDNode &List : M.named_metadata())
    for (unsigned N = 0; N != List.getNumOperands(); ++N) {
      SmallVector<Metadata *, 8> Operands(List.getOperand(N)->op_begin(),
                                          List.getOperand(N)->op_end());
      auto IsFrom = [&](const Metadata *Node) {
        auto *Constant = dyn_cast_or_null<ConstantAsMetadata>(Node);
        return Constant && Constant->getValue() == From;
      };
      if (none_of(Operands, IsFrom))
        continue;
      std::replace_if(Operands.begin(), Operands.end(), IsFrom, ConstantAsMetadata::get(To));
      List.setOperand(N, MDNode::get(M.getContext(), Operands));
    }
}

} // namespace

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

/// Gives the input's storage vectors of Count components.
void SPVCodegen::widenStageInput(Symbol &Sym, GlobalVariable *Old, uint32_t Count) {
  llvm::Type *Ty = getWidenedType(Old->getValueType(), Count);
  if (!Ty)
    return;
  assert((!Old->hasInitializer() || Old->getInitializer()->isNullValue()) &&
         "Non null initializer???");
  auto *New = new GlobalVariable(*getModule(), Ty, Old->isConstant(), Old->getLinkage(),
                                 Old->hasInitializer() ? Constant::getNullValue(Ty) : nullptr, "",
                                 Old, Old->getThreadLocalMode(), Old->getAddressSpace(),
                                 Old->isExternallyInitialized());
  New->copyAttributesFrom(Old);
  New->takeName(Old);

  Value *Address = New;
  if (isa<ConstantPointerNull>(Sym.operand->getAddress()))
    Address = getNullPointerInAddressSpace(New, New->getAddressSpace());
  InputAccesses Accesses(Old, Address);
  for (Function &F : *getModule())
    for (Instruction &I : make_early_inc_range(instructions(F)))
      Accesses.rewrite(I);
  SmallVector<Instruction *, 16> Addresses;
  for (Function &F : *getModule())
    for (Instruction &I : instructions(F))
      if (isa<GetElementPtrInst>(I))
        Addresses.push_back(&I);
  for (Instruction *I : reverse(Addresses)) // an address comes behind those that it is made of
    if (I->use_empty())
      I->eraseFromParent();

  replaceInNamedMetadata(*getModule(), Old, New);
  Old->removeDeadConstantUsers();
  if (!Old->use_empty())
    Old->replaceAllUsesWith(ConstantExpr::getBitCast(New, Old->getType()));
  Old->eraseFromParent();
  Sym.operand->getLLVMOperand()->mAddrPointer = Address;
}

void SPVCodegen::widenStageInputs() {
  if (mExecutionModel < ModelTessellationControl || mExecutionModel > ModelGeometry ||
      !mCGHelper.getStageOptions().EnableRelaxedVectorMatching)
    return;
  static constexpr uint32_t InputQualifiers[] = {3, 4, 16, 18, 20, 23};
  for (const auto &Sym : mSymbolManager.getAllSymbols()) {
    if (!is_contained(InputQualifiers, Sym->qualifier) || !Sym->type.isVector() ||
        Sym->type.getVectorSize() > 3 || !Sym->operand)
      continue;
    if (!mCGHelper.mPreviousStage) {
      mStopMissingStageInfo = true;
      return;
    }
    const GL_SYMBOL *Output = findReferenceSymbolRecord(mCGHelper, Sym->location);
    const uint32_t Count = Output ? getSymbolRecordComponentCount(*Output) : 0;
    if (Count < 3 || Count == Sym->type.getVectorSize())
      continue;
    GlobalVariable *Storage = getModule()->getGlobalVariable(Sym->name, true);
    if (!Storage)
      continue;
    // The codes of vectors come in threes.
    Sym->type.dimension += Count - Sym->type.getVectorSize();
    widenStageInput(*Sym, Storage, Count);
  }
}

} // namespace zcc
