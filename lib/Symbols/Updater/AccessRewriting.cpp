//===- AccessRewriting.cpp - Accesses by name become accesses to registers --===//
//
// Front ends read and write inputs and outputs through pointers of named address spaces.
// Here each such load or store turns into accesses to the variable's registers. An array
// first becomes a variable for each element, `lights[2]`, since a register can't be
// chosen by an index.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using zgpu::ZGPUNamedPointer;
using zgpu::ZGPUSymbolInfo;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Arrays
//===----------------------------------------------------------------------===//

GlobalVariable *ModuleUpdaterHelper::getArrayElement(const GlobalVariable *Array,
                                                     uint32_t Index) const {
  GlobalVariable *Element =
      mLLVMModule->getGlobalVariable(makeArrayElementName(Array->getName(), Index));
  assert(Element && "the array has no such element");
  return Element;
}

bool ModuleUpdaterHelper::splitArrayedSymbol(GlobalVariable *Global, const ZGPUSymbolInfo &Info) {
  Type *Element = Global->getValueType();
  auto [Known, IsNew] = SplitSymbols.try_emplace(Global, Element->isArrayTy());
  if (!IsNew || !Known->second)
    return Known->second;

  uint64_t Count = 1;
  while (auto *Array = dyn_cast<ArrayType>(Element)) {
    Count *= Array->getNumElements();
    Element = Array->getElementType();
  }
  Type *Scalar = Element->getScalarType();
  unsigned Components = getVectorLength(Element);
  uint32_t TypeWord = zgpu::makeSymbolIdWord(Info.getId(), Components, Scalar->isIntegerTy(),
                                             isHalfPrecisionType(Scalar));
  NamedMDNode *PerVertex = mLLVMModule->getNamedMetadata(ModuleName::SymbolsPervertexKHR);
  for (uint64_t I = 0; I != Count; ++I) {
    std::string Name = makeArrayElementName(Global->getName(), I);
    if (mLLVMModule->getGlobalVariable(Name))
      continue;
    GlobalVariable *New = getOrInsertSymbolGlobal(mLLVMModule, StageNumber, Name, Components == 1,
                                                  Element, Info.Category);
    if (PerVertex && isPerVertexSymbol(Global)) {
      addPerVertexSymbol(New);
      PerVertex->addOperand(MDNode::get(getContext(), ConstantAsMetadata::get(New)));
    }
    addSymbolInfo(mLLVMModule, New, Info.LocationWord + 4 * I, TypeWord, Components, Info.Category,
                  Info.DescriptorSet, Info.Binding, Info.Precision);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

void ModuleUpdaterHelper::rewriteNamedPointerStore(StoreInst *Store, const ZGPUSymbolInfo &Info,
                                                   bool IsSplit) {
  uint64_t Offset = getConstantPointerOffset(Store->getPointerOperand());
  GlobalVariable *Global = Info.Var;
  if (IsSplit) {
    Type *Element = Global->getValueType();
    while (auto *Array = dyn_cast<ArrayType>(Element))
      Element = Array->getElementType();
    uint64_t Size = getTargetData().getTypeAllocSize(Element);
    Global = getArrayElement(Global, Offset / Size);
    Offset %= Size;
  }

  // The value goes into the registers in the type that the variable has.
  Value *V = Store->getValueOperand();
  Type *Element = Global->getValueType()->getScalarType();
  uint64_t ElementBits = Element->getPrimitiveSizeInBits();
  uint64_t Bits = V->getType()->getPrimitiveSizeInBits();
  assert(ElementBits && Bits % ElementBits == 0 && Offset * 8 % ElementBits == 0 &&
         "a part of an output's component can't be written");
  unsigned Count = Bits / ElementBits, First = Offset * 8 / ElementBits;
  assert(First + Count <= getVectorLength(Global->getValueType()) &&
         "the output has fewer components than are written");
  Type *Wanted = Count == 1 ? Element : FixedVectorType::get(Element, Count);
  V = getBuilder(Store).CreateBitCast(V, Wanted);
  emitRegisterSet(Global, Count, V, Store, First, PrecisionKind(Info.Precision));
  DeadInstructions.push_back(Store);
}

void ModuleUpdaterHelper::rewriteMeshAttrCall(CallInst *Call, bool IsSplit) {
  auto *Element = dyn_cast<ConstantInt>(Call->getArgOperand(3));
  if (IsSplit) {
    // The call has the number of the element beside an address that may lead to it, too.
    auto *Array = cast<GlobalVariable>(getUnderlyingObject(Call->getArgOperand(0), 0));
    GlobalVariable *Global = getArrayElement(Array, Element ? Element->getZExtValue() : 0);
    Call->setArgOperand(0, ConstantExpr::getBitCast(Global, Call->getArgOperand(0)->getType()));
  }
  if (Element)
    Call->setArgOperand(3, ConstantInt::get(Element->getType(), 0));
}

//===----------------------------------------------------------------------===//
// Accesses
//===----------------------------------------------------------------------===//

void ModuleUpdaterHelper::rewriteNamedPointerAccess(Instruction *I, const SymbolInfoMap &Infos) {
  GlobalVariable *Global = nullptr;
  bool IsMeshAttribute = zgpu::getIntrinsicID(I) == Intrinsic::zgpu_set_mesh_attr;
  if (IsMeshAttribute) {
    Value *Pointer = cast<CallInst>(I)->getArgOperand(0);
    Global = dyn_cast<GlobalVariable>(getUnderlyingObject(Pointer, 0));
  } else if (const Value *Pointer = getLoadStorePointerOperand(I);
             Pointer && ZGPUNamedPointer::IsNamedPointer(Pointer)) {
    Global = ZGPUNamedPointer::getAddrSpaceBase(
        Pointer->getType(), mLLVMModule->getNamedMetadata(ModuleName::NamedAddrspaceBases));
  }
  // Uniforms, buffers and shared memory keep their address spaces.
  if (!Global || zgpu::isNamedAddressSpace(Global->getAddressSpace()))
    return;

  auto It = Infos.find(Global);
  assert(It != Infos.end() && "Unknown named pointer type or missing metadata");
  const ZGPUSymbolInfo &Info = It->second;
  bool IsSplit = splitArrayedSymbol(Global, Info);
  if (auto *Load = dyn_cast<LoadInst>(I)) {
    if (Info.getId() == zgpu::Semantic::ViewId) {
      mViewIEDGV = Global;
      mLoadInstOfViewID = Load;
      return;
    }
    lowerInputLoad(Load, Info, IsSplit);
    return;
  }
  PositionWritten |= Info.getId() == zgpu::Semantic::Position;
  if (IsMeshAttribute)
    return rewriteMeshAttrCall(cast<CallInst>(I), IsSplit);
  rewriteNamedPointerStore(cast<StoreInst>(I), Info, IsSplit);
}

void ModuleUpdaterHelper::eraseDeadInstructions() {
  // They may use one another in any order.
  for (Instruction *I : DeadInstructions)
    I->dropAllReferences();
  for (Instruction *I : DeadInstructions)
    I->eraseFromParent();
  DeadInstructions.clear();
}

//===----------------------------------------------------------------------===//
// Queries for the places of resources and inputs
//===----------------------------------------------------------------------===//

void ModuleUpdaterHelper::collectSymbolLocationQueries(GlobalVariable *Global,
                                                       SmallVectorImpl<CallInst *> &Queries) const {
  constexpr uint64_t PlaceOfInput = 8;
  if (StageNumber != Stage::Fragment)
    return;
  const NamedMDNode *Bases = mLLVMModule->getNamedMetadata(ModuleName::NamedAddrspaceBases);
  for (Function &F : *mLLVMModule) {
    if (!F.isDeclaration() || zgpu::getIntrinsicID(F) != Intrinsic::zgpu_get_sym_loc_by_enum)
      continue;
    for (User *U : F.users()) {
      auto *Call = cast<CallInst>(U);
      if (!cast<ConstantInt>(Call->getArgOperand(2))->equalsInt(PlaceOfInput))
        continue;
      assert(Bases && "Can't find named meta data");
      Type *Pointer = Call->getArgOperand(0)->getType()->getScalarType();
      if (ZGPUNamedPointer::getAddrSpaceBase(Pointer, Bases) == Global)
        Queries.push_back(Call);
    }
  }
}

CallInst *ModuleUpdaterHelper::createBindlessSamplerPointer(Value *ptrVal, uint32_t Kind,
                                                            uint32_t LocationType, Value *Index,
                                                            Instruction *InsertBefore) {
  assert(ptrVal);
  IRBuilder<> Builder = getBuilder(InsertBefore);
  if (!Index)
    Index = Builder.getInt32(0);
  if (Kind != SymbolKind::Unknown) {
    bool IsSmall =
        Kind == SymbolKind::Sampler && !mLLVMModule->getNamedMetadata(ModuleName::BindlessSampler);
    Type *Element = IsSmall ? Builder.getInt16Ty() : Builder.getInt32Ty();
    ptrVal = Builder.CreatePointerBitCastOrAddrSpaceCast(ptrVal, Element->getPointerTo());
    Index = Builder.CreateZExtOrTrunc(Index, Builder.getInt32Ty());
  }
  return emitIntrinsicCall(Intrinsic::zgpu_get_sym_loc_by_enum,
                           {Builder.getInt32Ty(), ptrVal->getType(), Index->getType()},
                           {ptrVal, Index, Builder.getInt32(LocationType)}, "", InsertBefore);
}

Value *ModuleUpdaterHelper::createSymbolElementPointer(Value *offsetVal,
                                                       Instruction *InsertBefore) {
  assert(offsetVal);
  auto *ptrTy = dyn_cast<PointerType>(offsetVal->getType());
  assert(ptrTy && "non-pointer type for symbol pointer");
  uint64_t elementSize = getTargetData().getTypeAllocSize(ptrTy->getNonOpaquePointerElementType());
  assert((elementSize == 2) || (elementSize == 4) || (elementSize == 16));
  IRBuilder<> Builder = getBuilder(InsertBefore);
  Value *Offset = Builder.CreatePtrToInt(offsetVal, Builder.getInt32Ty());
  return Builder.CreateLShr(Offset, elementSize == 2 ? 1 : 2);
}

CallInst *ModuleUpdaterHelper::createBindlessSamplerElementPointer(Value *Pointer,
                                                                   Value *OffsetPointer,
                                                                   uint32_t Kind,
                                                                   uint32_t LocationType,
                                                                   Instruction *InsertBefore) {
  Value *Index = createSymbolElementPointer(OffsetPointer, InsertBefore);
  return createBindlessSamplerPointer(Pointer, Kind, LocationType, Index, InsertBefore);
}

} // namespace zcc
