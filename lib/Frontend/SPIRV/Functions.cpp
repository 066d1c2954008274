//===- Functions.cpp - Functions, parameters and calls ---------------------===//
//
// The entry point becomes `main`, any other function `$func` and its id. All are inlined
// later. Structures, arrays and matrices come back through a pointer, which is the first
// parameter. A texture has two parameters: its sampler, and a place holder for its address.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/Marks.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Symbols/SPIRVSymbolType.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zcc {

bool SPVCodegen::visitFunctionInst(SPVWords operands, uint32_t opcode) {
  switch (opcode) {
  case OpFunction:
    return emitFunction(operands);
  case OpFunctionParameter: {
    // The function has bound all its parameters.
    const SPVResult R = readResultHeader(operands);
    assert(mValues.count(R.id) && "a function has more parameters than its type");
    return true;
  }
  case OpFunctionEnd:
    return emitFunctionEnd();
  case OpFunctionCall:
    return emitFunctionCall(operands);
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Types of functions
//===----------------------------------------------------------------------===//

ArrayRef<SPVModuleScan::Parameter> SPVCodegen::getParameters(uint32_t functionId) const {
  auto Found = mScan.mFunctionParamMap.find(functionId);
  if (Found == mScan.mFunctionParamMap.end())
    return {};
  return Found->second;
}

std::string SPVCodegen::getFunctionName(uint32_t functionId) const {
  return functionId == mEntryPointId ? "main" : "$func" + std::to_string(functionId);
}

bool SPVCodegen::returnsThroughPointer(const SPVTypeRecord &Result) const {
  return isAggregate(Result) || Result.kind == SPVTypeKind::Matrix || isBufferPointerType(&Result);
}

FunctionType *SPVCodegen::getFunctionType(uint32_t functionId) {
  auto TypeId = mScan.mFunctionTypeMap.find(functionId);
  assert(TypeId != mScan.mFunctionTypeMap.end() && "a function that isn't there is called");
  const SPVTypeRecord &Type = getType(TypeId->second);
  assert(Type.kind == SPVTypeKind::Function && "the type of a function is none of a function");
  assert(!isResource(getScalarType(getType(Type.data1))) &&
         "a function can't return textures or images");
  const ArrayRef<SPVModuleScan::Parameter> Parameters = getParameters(functionId);
  assert(Parameters.size() == Type.operands.size() &&
         "a function has other parameters than its type");

  SmallVector<bool, 8> Relaxed;
  for (unsigned I = 0; I != Parameters.size(); ++I) {
    assert(Parameters[I].typeId == Type.operands[I] &&
           "a function has other parameters than its type");
    Relaxed.push_back(isRelaxedPrecision(Parameters[I].id));
  }
  return getLLVMFunctionType(mCGHelper, &Type, isRelaxedPrecision(functionId), Relaxed);
}

SPVCodegen::ResourceKind SPVCodegen::getResourceKind(uint32_t parameterTypeId) const {
  const SPVTypeRecord *Type = &getType(parameterTypeId);
  if (Type->kind == SPVTypeKind::Pointer)
    Type = &getType(Type->data2);
  if (mTypeManager.isSamplerType(Type) || mTypeManager.isSamplerArray(Type))
    return ResourceKind::Texture;
  while (Type->kind == SPVTypeKind::Array)
    Type = &getType(Type->data1);
  return Type->kind == SPVTypeKind::Image ? ResourceKind::StorageImage : ResourceKind::None;
}

//===----------------------------------------------------------------------===//
// Definitions
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitFunction(SPVWords operands) {
  assert(mCurrentFunctionId == NoId && "a function begins within another one");
  const SPVResult R = readResultHeader(operands);
  const bool IsEntry = R.id == mEntryPointId;
  assert((!IsEntry || getParameters(R.id).empty()) && "an entry point has parameters");
  const bool HasResultPointer = returnsThroughPointer(*R.type);
  FunctionType *Ty = getFunctionType(R.id);
  assert(getType(operands[1]).data1 == R.typeId && "a function has another result than its type");

  std::vector<std::string> Names;
  if (HasResultPointer)
    Names.push_back("$aggRet");
  for (const SPVModuleScan::Parameter &Parameter : getParameters(R.id)) {
    if (getResourceKind(Parameter.typeId) == ResourceKind::Texture)
      Names.push_back("$sampler_sym");
    const char *Name = mNames.lookup(Parameter.id);
    Names.push_back(Name ? Name : "$param" + std::to_string(Parameter.id));
  }

  mCGHelper.mReturnValue = mCGHelper.createOperand(LLVMOperand(), R.flags);
  Function *F = mCGHelper.createFunctionOfType(Ty, getFunctionName(R.id), Names, IsEntry);
  if (HasResultPointer)
    F->addParamAttr(0, Attribute::getWithStructRetType(
                           F->getContext(), Ty->getParamType(0)->getPointerElementType()));
  mFunctionMap[R.id] = F;
  mCurrentFunctionId = R.id;
  mFirstLabelPending = true;
  mCGHelper.mGlobalScopeCode = false;

  auto Arg = F->arg_begin() + HasResultPointer;
  for (const SPVModuleScan::Parameter &Parameter : getParameters(R.id))
    bindParameter(Parameter, Arg);
  bindRayVariables(IsEntry);
  if (IsEntry)
    storeMeshInitialValues();
  return true;
}

void SPVCodegen::bindParameter(const SPVModuleScan::Parameter &Parameter,
                               Function::arg_iterator &Arg) {
  const SPVTypeRecord &Type = getType(Parameter.typeId);
  noteType(Parameter.id, Parameter.typeId);
  const ResourceKind Resource = getResourceKind(Parameter.typeId);
  if (Resource != ResourceKind::None) {
    Argument *Sampler = Resource == ResourceKind::Texture ? &*Arg++ : nullptr;
    setValue(Parameter.id, bindResource(Parameter, Sampler, &*Arg++));
    return;
  }

  Argument *Own = &*Arg++;
  const bool IsPointer =
      Type.kind == SPVTypeKind::Pointer || Type.kind == SPVTypeKind::PhysicalPointer;
  if (!IsPointer) {
    setValue(Parameter.id, createValueOperand(Own, Parameter.typeId,
                                              getResultFlags(Parameter.typeId, Parameter.id)));
    return;
  }
  // A pointer into a buffer comes as the address of its descriptor.
  Value *Address = isBufferPointerType(&Type) ? mCGHelper.createLoad(Own) : (Value *)Own;
  uint32_t Flags = getResultFlags(Type.data2, Parameter.id);
  if (Address->getType()->isPointerTy() && !(Flags & TypeFlag::Bits8)) {
    const unsigned Bits =
        getInnermostElementType(Address->getType()->getPointerElementType())->getScalarSizeInBits();
    Flags = Bits == 16 ? Flags | TypeFlag::Bits16 : Flags & ~TypeFlag::Bits16;
  }
  mPointerLayouts[Parameter.id] = getDefaultLayout(Parameter.typeId);
  setValue(Parameter.id, createPointerOperand(Address, Type.data2, Flags));
}

/// The symbol says what kind of texture or image the parameter is.
Operand *SPVCodegen::bindResource(const SPVModuleScan::Parameter &Parameter, Argument *Sampler,
                                  Argument *Own) {
  const SPVTypeRecord &Type = getType(Parameter.typeId);
  const uint32_t TypeId = Type.kind == SPVTypeKind::Pointer ? Type.data2 : Parameter.typeId;
  const char *Name = mNames.lookup(Parameter.id);
  Symbol *Sym = mSymbolManager.createSymbol(
      makeSymbolTypeFromTypeId(mTypeManager, TypeId, EvqIn,
                               getPrecisionOfDecoration(findDecoration(Parameter.id))),
      0);
  Sym->name = Name ? Name : "$paramImage" + std::to_string(Parameter.id);
  Sym->category = 25;
  Sym->flags |= SymbolFlag::isParameter;
  if (!Sampler) {
    ImageInfo Image;
    mTypeManager.getImageInfo(&getType(TypeId), Image);
    Sym->formatCode = mapImageFormat(Image.format);
  }

  LLVMOperand Record = LLVMOperand::atAddress(
      Own->getType()->isPointerTy()
          ? Own
          : (Value *)Constant::getNullValue(PointerType::getUnqual(Own->getType())));
  Record.mSymbolPointer = Sampler;
  Operand *O = mCGHelper.createOperand(
      Record, isDecorated(Parameter.id, DecoRelaxedPrecision) ? uint32_t(TypeFlag::Bits16) : 0,
      Sym);
  Sym->operand = O;
  return O;
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

Function *SPVCodegen::getCallee(uint32_t functionId) {
  Function *&Callee = mFunctionMap[functionId];
  if (!Callee) { // it comes later
    FunctionType *Ty = getFunctionType(functionId);
    Callee = mCGHelper.createFunctionDeclaration(Ty, getFunctionName(functionId));
  }
  Callee->addFnAttr(Attribute::AlwaysInline);
  Callee->addFnAttr(Attribute::InlineHint);
  return Callee;
}

bool SPVCodegen::emitFunctionCall(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t FunctionId = operands[0];
  operands = operands.drop_front();
  assert(FunctionId != mEntryPointId && "the entry function is called");
  applyFloatControls(R.id, R.typeId);
  Function *Callee = getCallee(FunctionId);
  assert(isSameInMemory(R.typeId, getType(mScan.mFunctionTypeMap.lookup(FunctionId)).data1) &&
         "a call has another type than its function returns");
  FunctionType *Ty = Callee->getFunctionType();
  const ArrayRef<SPVModuleScan::Parameter> Parameters = getParameters(FunctionId);
  assert(operands.size() == Parameters.size() && "a call has other arguments than its function");

  SmallVector<Value *, 8> Arguments;
  auto GetFormalType = [&] { return Ty->getParamType(Arguments.size()); };
  Value *ResultPointer = nullptr;
  if (returnsThroughPointer(*R.type)) {
    ResultPointer = mCGHelper.createEntryAlloca(GetFormalType()->getPointerElementType());
    Arguments.push_back(ResultPointer);
  }

  struct Copy { // a variable of another width than the parameter
    uint32_t Id, TypeId;
    Value *Temporary;
  };
  SmallVector<Copy, 2> Copies;
  for (unsigned I = 0; I != operands.size(); ++I) {
    const uint32_t Id = operands[I], TypeId = Parameters[I].typeId;
    const SPVTypeRecord &Type = getType(TypeId);
    assert(getTypeIdOf(Id) == TypeId && "an argument has another type than its parameter");
    checkCarriedPointer(Id);
    const ResourceKind Resource = getResourceKind(TypeId);
    if (Resource != ResourceKind::None) {
      const LLVMOperand &Record = *getIdOperand(Id)->getLLVMOperand();
      auto Pass = [&](Value *V) {
        assert(V && "a resource has no address");
        Arguments.push_back(V->getType() == GetFormalType()
                                ? V
                                : mCGHelper.createCast(Instruction::BitCast, V, GetFormalType()));
      };
      if (Resource == ResourceKind::Texture)
        Pass(Record.mSymbolPointer ? Record.mSymbolPointer : Record.mAddrPointer);
      Pass(Record.mAddrPointer);
      continue;
    }
    if (isBufferPointerType(&Type)) {
      Operand *Variable = createVkPointerVariable(mCGHelper);
      storeAsVkPointer(mCGHelper, getIdOperand(Id), Variable->getAddress());
      Arguments.push_back(Variable->getAddress());
      continue;
    }
    if (Type.kind == SPVTypeKind::Pointer) {
      Value *Pointer = getCarriedPointer(Id);
      auto *FormalTy = cast<PointerType>(GetFormalType());
      if (Pointer->getType() != FormalTy) {
        Value *Temporary = mCGHelper.createEntryAlloca(FormalTy->getPointerElementType());
        assert(Temporary->getType() == FormalTy && "an argument points to another kind of memory");
        copyTypedMemory(Type.data2, Temporary, PointerLayout(), Type.data2, Pointer,
                        getPointerLayout(Id));
        Copies.push_back({Id, Type.data2, Temporary});
        Pointer = Temporary;
      }
      Arguments.push_back(Pointer);
      continue;
    }
    Arguments.push_back(castTo(getWholeValue(Id), GetFormalType(), !getIdOperand(Id)->isUint()));
  }

  CallInst *Call = mCGHelper.createCall(Callee, Arguments);
  for (const Copy &C : Copies)
    copyTypedMemory(C.TypeId, getPointerValue(C.Id), getPointerLayout(C.Id), C.TypeId, C.Temporary,
                    PointerLayout());
  if (R.type->kind == SPVTypeKind::Void)
    return true;
  Value *Result = Call;
  if (ResultPointer)
    Result = isBufferPointerType(R.type) ? mCGHelper.createLoad(ResultPointer)
                                         : loadComposite(R.typeId, ResultPointer, PointerLayout());
  return setValue(R.id, narrowFor(R, createValueOperand(Result, R)));
}

//===----------------------------------------------------------------------===//
// The end of a function
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitFunctionEnd() {
  assert(mCurrentFunctionId != NoId && "a function ends that hasn't begun");
  assert(!mFirstLabelPending && "a function has no blocks");
  for (const auto &[Id, Block] : mLabelMap) {
    assert(mDefinedLabels.count(Id) && "a branch to a label that never comes");
    (void)Block;
  }
  assert(!mCGHelper.isBlockOpen(mCGHelper.getCurrentBlock()) && "a block has no end");
  mCGHelper.appendBlockToFunction(mCGHelper.mCurrentExitBB);

  markStructuredBranches();
  resolvePhiIncomings();
  expandPerWaveStores();
  if (mKillsJoin)
    repairDominance();

  mLabelMap.clear();
  mDefinedLabels.clear();
  mBlockEndMap.clear();
  mLoopMergeMap.clear();
  mSelectionMergeMap.clear();
  mLoopControlMap.clear();
  mKillsJoin = false;
  mCurrentFunctionId = mCurrentLabelId = NoId;
  mCGHelper.mGlobalScopeCode = true;
  return true;
}

/// Subgroup operations need the structure that the shader has: the branches around them stay.
void SPVCodegen::markStructuredBranches() {
  if (mCGHelper.mShaderFlags & ShaderFlag::HasPreservedCondition)
    for (const IdMap<BasicBlock *> *Merges : {&mLoopMergeMap, &mSelectionMergeMap})
      for (const auto &Merge : *Merges) {
        setPreserveCfg(mCGHelper, Merge.second->getTerminator());
        for (BasicBlock *Predecessor : predecessors(Merge.second))
          setPreserveCfg(mCGHelper, Predecessor->getTerminator());
      }
  for (CallInst *Ballot : mBallotCalls)
    setPreserveCfg(mCGHelper, Ballot->getParent()->getTerminator());
  mBallotCalls.clear();
}

/// Each phi is a variable. Its values are stored at the ends of the blocks that they come from,
/// which all exist now.
void SPVCodegen::resolvePhiIncomings() {
  for (const Phi &P : mPhis) {
    const uint32_t TypeId = getTypeIdOf(P.Id);
    applyFloatControls(P.Id, TypeId);
    for (SPVWords Pairs = P.Incoming; Pairs.size() >= 2; Pairs = Pairs.drop_front(2)) {
      auto Parent = mLabelMap.find(Pairs[1]);
      assert(Parent != mLabelMap.end() && "a phi has a value from a block that isn't there");
      assert(isSameInMemory(getTypeIdOf(Pairs[0]), TypeId) && "a phi has a value of another type");
      BasicBlock *End = mBlockEndMap.lookup(Pairs[1]);
      mCGHelper.setInsertBlock(End ? End : Parent->second);
      if (isAggregate(getType(TypeId))) // a copy from place to place may be a loop
        storeTypedValue(TypeId, P.Variable->getAddress(), getWholeValue(Pairs[0]), PointerLayout());
      else
        storeOperand(P.Variable, TypeId, PointerLayout(), Pairs[0]);
    }
  }
  mPhis.clear();
}

/// A value that one invocation stores for its whole wave.
void SPVCodegen::expandPerWaveStores() {
  for (CallInst *Call : mPerWaveStores) {
    BasicBlock *Head = Call->getParent();
    for (BasicBlock *Predecessor : predecessors(Head))
      setPreserveCfg(mCGHelper, Predecessor->getTerminator());
    Instruction *terminator = Head->getTerminator();
    assert(terminator && "terminator for the basic block is NULL.");
    (void)terminator;
    BasicBlock *Footer = Head->splitBasicBlock(Call, "getone_footerBlock");
    BasicBlock *Body =
        BasicBlock::Create(Head->getContext(), "getone_trueBlock", Head->getParent(), Footer);
    Head->getTerminator()->eraseFromParent();
    BranchInst::Create(Body, Footer, Call->getArgOperand(1), Head);
    IRBuilder<> Builder(Body);
    Builder.CreateStore(Call->getArgOperand(2), Call->getArgOperand(0));
    Builder.CreateBr(Footer);
    mCGHelper.callIntrinsic(zgpu::Intrinsic::zgpu_sub_group_barrier, {},
                            {mCGHelper.mConstI32One, ConstantInt::get(mCGHelper.mInt32Ty, 5)},
                            Call);
    Call->eraseFromParent();
  }
  mPerWaveStores.clear();
}

/// A killed invocation goes on behind its construct, since its neighbours may still need it. In the
/// module nothing comes from there, so values can be used behind the construct that this way
/// passes by. They are kept in memory.
void SPVCodegen::repairDominance() {
  Function &F = *mCGHelper.mCurrentFunction;
  const DominatorTree Tree(F);
  SmallVector<Instruction *, 8> Passed;
  for (Instruction &I : instructions(F))
    if (any_of(I.uses(), [&](const Use &U) { return !Tree.dominates(&I, U); }))
      Passed.push_back(&I);
  for (Instruction *I : Passed)
    DemoteRegToStack(*I);
}

} // namespace zcc
