//===- ZGPULiteralLoweringTables.cpp - Tables that registers don't hold ---===//
//
// A table that has found no place in constant registers becomes one flat vector of its
// scalars, and each access an extract from it:
//
//   load float, getelementptr @Table, 0, %i   =>   extractelement <40 x float> <...>, %i
//
// An extract from a long vector then reads the driver's constant buffer (DCB). The pass
// collects its words for the whole module and hands them over as metadata. What can't
// go there is copied to the stack.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/TableAddresses.h"
#include "Backend/Preparation/ZGPULiteralLowering.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned RegisterWords = 4, RegisterBytes = 16;
/// Up to here a vector is a literal, or lies in general registers.
static constexpr unsigned MaxShortVector = 32;

//===----------------------------------------------------------------------===//
// Accesses of tables
//===----------------------------------------------------------------------===//

static Type *getFirstScalar(Type *T) {
  while (T->getNumContainedTypes() && !T->isPointerTy())
    T = T->getContainedType(0);
  return T;
}

bool isTable(const GlobalVariable &G) {
  Type *T = G.getValueType();
  if (G.getAddressSpace() == AddressSpace::Constant && !G.isConstant())
    return false; // registers that the preamble writes
  const bool IsReadHere = G.getAddressSpace() == AddressSpace::Private ||
                          G.getAddressSpace() == AddressSpace::Constant || G.isConstant();
  return IsReadHere && (T->isAggregateType() || T->isVectorTy());
}

/// The table that I reads or writes and that has no place in registers.
static GlobalVariable *getTable(Instruction &I, TableAddresses &Addresses, bool IgnoreMarks) {
  const unsigned ID = getIntrinsicID(&I);
  Value *Pointer = ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component
                       ? cast<CallInst>(I).getArgOperand(0)
                       : getLoadStorePointerOperand(&I);
  if (!Pointer || (!IgnoreMarks && I.getMetadata(ModuleName::PromoteToBuffer)))
    return nullptr;
  GlobalVariable *G = Addresses.getGlobal(Pointer);
  return G && isTable(*G) ? G : nullptr;
}

/// All scalars of G in the order and at the distances in which they lie in memory.
Constant &ZGPULiteralLowering::flatten(const GlobalVariable &G, Type *Scalar) {
  Constant *&Flat = FlatTables[{&G, Scalar}];
  if (Flat)
    return *Flat;
  assert(G.hasInitializer() && "No initializer found to replace constant GV");
  const DataLayout &DL = m_module->getDataLayout();
  const unsigned Bytes = DL.getTypeStoreSize(Scalar);
  const unsigned Width = DL.getIndexTypeSizeInBits(G.getType());
  const uint64_t End = DL.getTypeAllocSize(G.getValueType());
  constexpr uint64_t MostElements = 1 << 24; // a damaged module can name any number
  if (End / Bytes > MostElements)
    jumpToRecoveryPoint(("the table '" + G.getName() + "' has " + Twine(End / Bytes) +
                         " elements and may have " + Twine(MostElements))
                            .str()
                            .c_str());
  SmallVector<Constant *, 64> Elements;
  for (uint64_t Offset = 0; Offset + Bytes <= End; Offset += Bytes) {
    Constant *Element = ConstantFoldLoadFromConst(const_cast<Constant *>(G.getInitializer()),
                                                  Scalar, APInt(Width, Offset), DL);
    const bool IsGap = !Element || isa<UndefValue>(Element);
    Elements.push_back(IsGap ? Constant::getNullValue(Scalar) : Element);
  }
  return *(Flat = ConstantVector::get(Elements));
}

static Value *readElement(IRBuilder<> &B, Constant &Table, Value *Index) {
  if (auto *Number = dyn_cast<ConstantInt>(Index))
    if (Constant *Element = Table.getAggregateElement(Number))
      return Element;
  if (Constant *Splat = Table.getSplatValue())
    return Splat;
  return B.CreateExtractElement(&Table, Index);
}

void ZGPULiteralLowering::rewriteTableAccesses(Function &F) {
  const DataLayout &DL = m_module->getDataLayout();
  TableAddresses Addresses;
  SmallVector<std::pair<Instruction *, GlobalVariable *>, 16> Accesses;
  for (Instruction &I : instructions(F))
    if (GlobalVariable *G = getTable(I, Addresses, writesLiteralsInPreamble()))
      Accesses.push_back({&I, G});

  SmallVector<WeakTrackingVH, 16> MayBeDead;
  for (auto [Access, G] : Accesses) {
    assert((isa<LoadInst>(Access) || isa<CallInst>(Access)) &&
           "Unable to rewrite constant aggregate access");
    Type *Scalar = getFirstScalar(G->getValueType()), *Ty = Access->getType();
    const bool IsScalar = Ty->isSingleValueType() && !Ty->isPtrOrPtrVectorTy();
    if (isa<LoadInst>(Access) && IsScalar &&
        Ty->getScalarSizeInBits() != Scalar->getScalarSizeInBits())
      Scalar = Ty->getScalarType(); // a structure's members can have several sizes
    const unsigned Bytes = DL.getTypeStoreSize(Scalar);
    const bool HasSameSize = IsScalar && Ty->getScalarSizeInBits() == Scalar->getScalarSizeInBits();
    if (isa<LoadInst>(Access))
      assert(HasSameSize && "Mismatch between load type and element type");
    [[maybe_unused]] Instruction *II = Access;
    [[maybe_unused]] Type *eltTy = HasSameSize ? II->getType() : Scalar;
    assert(II->getType() == eltTy);

    Constant &Table = flatten(*G, Scalar);
    Value *Pointer = Access->getOperand(0);
    Value *X = Addresses.getIndex(Pointer, G, Bytes, DL);
    IRBuilder<> B(Access);
    auto Add = [&](Value *Offset) {
      auto *Number = dyn_cast<ConstantInt>(Offset);
      return Number && Number->isZero() ? X : B.CreateAdd(X, Offset);
    };
    if (auto *Component = dyn_cast<CallInst>(Access))
      X = Add(Component->getArgOperand(1));
    auto Read = [&](Value *Index) {
      return B.CreateBitCast(readElement(B, Table, Index), Ty->getScalarType());
    };
    Value *Result;
    if (auto *Vector = dyn_cast<FixedVectorType>(Ty)) {
      Result = UndefValue::get(Ty);
      for (unsigned I = 0; I != Vector->getNumElements(); ++I)
        Result = B.CreateInsertElement(Result, Read(Add(B.getInt32(I))), I);
    } else {
      Result = Read(X);
    }
    Access->replaceAllUsesWith(Result);
    Access->eraseFromParent();
    if (isa<Instruction>(Pointer))
      MayBeDead.push_back(Pointer);
  }
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(MayBeDead);
}

void ZGPULiteralLowering::lowerConstantArrayAccesses(Function &F) {
  m_stackCopies.clear();
  copyAddressedTables(F);
  rewriteTableAccesses(F);

  const bool MayUseDCB = m_shaderType != ShaderType::RayTracing ||
                         m_module->getModuleFlag(ModuleName::RayPipelineEnableDcb);
  constexpr unsigned KeptMixedVector = 64;
  SmallVector<ExtractElementInst *, 16> Extracts;
  for (Instruction &I : instructions(F))
    if (auto *E = dyn_cast<ExtractElementInst>(&I))
      if (isa<Constant>(E->getVectorOperand()))
        Extracts.push_back(E);
  for (ExtractElementInst *E : Extracts) {
    const Value *Vector = E->getVectorOperand();
    const unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
    if (Count <= MaxShortVector) {
      if (!writesLiteralsInPreamble())
        lowerInstructionLiterals(*E);
      continue;
    }
    if (!isa<ConstantDataVector>(Vector) &&
        !(isa<ConstantVector>(Vector) && Count != KeptMixedVector))
      continue;
    if (!MayUseDCB || !lowerExtractToDCB(*E))
      lowerExtractToStack(*E);
    m_eraseQueue.push_back(E);
  }
  for (Instruction *E : m_eraseQueue)
    E->eraseFromParent();
  m_eraseQueue.clear();
}

//===----------------------------------------------------------------------===//
// The driver's constant buffer
//===----------------------------------------------------------------------===//

/// Appends the words of K, in whole registers.
const ZGPULiteralLowering::DCBBlock &ZGPULiteralLowering::appendToDCB(Constant &K) {
  auto It = m_dcbBlocks.find(&K);
  if (It != m_dcbBlocks.end())
    return It->second;
  Type *S = K.getType()->getScalarType();
  const unsigned Bits = S->getScalarSizeInBits(), Start = m_dcbWords.size();
  assert((S->isFloatTy() || (S->isIntegerTy() && Bits <= 64)) &&
         "Unimplemented type for lowering to DCB");
  assert((Bits <= 32 || isa<ConstantDataVector>(K)) && "Not implemented.");
  for (unsigned I = 0, E = cast<FixedVectorType>(K.getType())->getNumElements(); I != E; ++I) {
    uint64_t Word = 0;
    const Constant *Element = K.getAggregateElement(I);
    if (auto *Int = dyn_cast<ConstantInt>(Element))
      Word = Int->getZExtValue();
    else if (auto *Float = dyn_cast<ConstantFP>(Element))
      Word = Float->getValueAPF().bitcastToAPInt().getZExtValue();
    m_dcbWords.push_back(Word);
    if (Bits > 32)
      m_dcbWords.push_back(Word >> 32);
  }
  m_dcbWords.resize(alignTo(m_dcbWords.size(), RegisterWords));
  const unsigned End = m_dcbWords.size() / RegisterWords;
  assert(End > Start / RegisterWords && "Unable to lower extract element to DCB");
  return m_dcbBlocks.insert({&K, {Start / RegisterWords, End}}).first->second;
}

/// Two words on the use of constant buffers, a bit for each.
static Optional<std::array<uint32_t, 2>> readCBUsageData(const NamedMDNode *List) {
  if (!List || !List->getNumOperands())
    return None;
  std::array<uint32_t, 2> Words = {0, 0};
  const MDNode *Node = List->getOperand(0);
  if (!Node->getNumOperands())
    return Words;
  auto *Data = mdconst::dyn_extract_or_null<Constant>(Node->getOperand(0));
  for (unsigned I = 0; Data && I != Words.size(); ++I)
    Words[I] = getConstantElement(Data, I).value_or(0);
  return Words;
}

static void addWordsNode(NamedMDNode &List, LLVMContext &Context, ArrayRef<uint32_t> Words) {
  if (Words.empty())
    List.addOperand(MDNode::get(Context, {}));
  else
    List.addOperand(
        MDNode::get(Context, ConstantAsMetadata::get(ConstantDataVector::get(Context, Words))));
}

/// The shader itself reads the buffer from now on, so the driver must not leave it out.
static void clearUsageBit(Module &M, unsigned Slot) {
  NamedMDNode *List = M.getNamedMetadata(ModuleName::Cbusagedata);
  Optional<std::array<uint32_t, 2>> Words = readCBUsageData(List);
  if (!Words || !((*Words)[0] >> Slot & 1))
    return;
  (*Words)[0] &= ~(1u << Slot);
  List->clearOperands();
  addWordsNode(*List, M.getContext(), *Words);
}

bool ZGPULiteralLowering::lowerExtractToDCB(ExtractElementInst &E) {
  auto *K = cast<Constant>(E.getVectorOperand());
  const bool IsHalf = K->getType()->getScalarType()->isHalfTy();
  if (K->getType()->getScalarSizeInBits() == 16)
    K = widenLiteralTo32Bit(*K);
  Type *S = K->getType()->getScalarType();
  IRBuilder<> B(&E);
  auto Finish = [&](Value *R) {
    if (R->getType() != E.getType())
      R = IsHalf ? B.CreateFPTrunc(R, E.getType()) : B.CreateTrunc(R, E.getType());
    R->takeName(&E);
    E.replaceAllUsesWith(R);
    return true;
  };
  if (GlobalVariable *Literal = m_literalGlobals.lookup(K))
    if (MDNode *Symbol = m_literalSymbols.lookup(Literal))
      return Finish(createIndexedLiteralLoad(*Symbol, S, E.getIndexOperand(), E));
  if (!m_dcbBlocks.count(K) && (m_binningScs || IsHalf))
    return false;
  const DCBBlock Block = appendToDCB(*K);

  const unsigned Slot = m_isLang8to13 ? 18 : 16;
  clearUsageBit(*m_module, Slot);
  const bool IsWide = S->isIntegerTy(64);
  Type *WordTy = S->isIntegerTy() ? m_i32Ty : m_floatTy;
  Value *X = B.CreateZExtOrTrunc(E.getIndexOperand(), m_i32Ty);
  if (IsWide)
    X = B.CreateShl(X, 1);
  Value *Row = B.CreateAShr(X, 2);
  if (Block.First)
    Row = B.CreateAdd(Row, B.getInt32(Block.First));
  const bool IsBindless = m_module->getNamedMetadata(ModuleName::BindlessCb);
  Value *Loaded = B.CreateCall(
      Intrinsic::getDeclaration(m_module, Intrinsic::zgpu_ldc,
                                {FixedVectorType::get(WordTy, RegisterWords)}),
      {B.getInt32(IsBindless), B.getInt32(-1), B.getInt32(Slot), Row,
       B.getInt32(Block.First * RegisterBytes), B.getInt32(Block.End * RegisterBytes)});
  Value *Component = B.CreateAnd(X, RegisterWords - 1);
  Value *R = B.CreateExtractElement(Loaded, Component);
  if (IsWide) {
    Value *High = B.CreateExtractElement(Loaded, B.CreateAdd(Component, B.getInt32(1)));
    R = B.CreateCall(Intrinsic::getDeclaration(m_module, Intrinsic::zgpu_compose_i64), {R, High});
  }
  return Finish(R);
}

//===----------------------------------------------------------------------===//
// The stack
//===----------------------------------------------------------------------===//

/// The first one of the shader that isn't a stack slot.
Instruction &ZGPULiteralLowering::getFirstInstruction() {
  BasicBlock *BB = m_preambleBegin ? &getMainBlock() : &m_function->getEntryBlock();
  return *find_if(*BB, [](const Instruction &I) { return !isa<AllocaInst>(I); });
}

void ZGPULiteralLowering::lowerExtractToStack(ExtractElementInst &E) {
  auto *K = cast<Constant>(E.getVectorOperand());
  auto *Vector = cast<FixedVectorType>(K->getType());
  auto *Array = ArrayType::get(Vector->getElementType(), Vector->getNumElements());
  AllocaInst *&Copy = m_stackCopies[K];
  if (!Copy) {
    Copy = new AllocaInst(Array, m_module->getDataLayout().getAllocaAddrSpace(), "",
                          &m_function->getEntryBlock().front());
    IRBuilder<> B(&getFirstInstruction());
    for (unsigned I = 0; I != Vector->getNumElements(); ++I) {
      Constant *Element = K->getAggregateElement(I);
      assert(Element && "ArrayElement == NULL");
      B.CreateStore(Element, B.CreateConstInBoundsGEP2_32(Array, Copy, 0, I));
    }
  }
  IRBuilder<> B(&E);
  Value *Address = B.CreateInBoundsGEP(Array, Copy, {B.getInt32(0), E.getIndexOperand()});
  Value *Load = B.CreateLoad(Vector->getElementType(), Address);
  Load->takeName(&E);
  E.replaceAllUsesWith(Load);
}

//===----------------------------------------------------------------------===//
// What the driver gets
//===----------------------------------------------------------------------===//

void ZGPULiteralLowering::emitDriverConstantBuffer() {
  if (m_dcbWords.empty() && m_literalSymbols.empty())
    return;
  LLVMContext &Context = m_module->getContext();
  NamedMDNode *Data = m_module->getOrInsertNamedMetadata(ModuleName::ConstantDcbData);
  Data->clearOperands();
  m_dcbWords.resize(alignTo(m_dcbWords.size(), std::max(m_slotGranule, RegisterWords)));
  addWordsNode(*Data, Context, m_dcbWords);
  if (!isCLModule && !m_isRegAllocLang && m_shaderType != ShaderType::Fragment) {
    auto GetNumber = [&](unsigned N) -> Metadata * {
      return ConstantAsMetadata::get(ConstantInt::get(m_i32Ty, N));
    };
    if (!m_dcbBlocks.empty()) {
      NamedMDNode *Blocks = m_module->getOrInsertNamedMetadata(ModuleName::DcbScs);
      for (auto &[K, Block] : m_dcbBlocks) // made in the order of their registers
        Blocks->addOperand(MDNode::get(
            Context, {GetNumber(Block.First), GetNumber(Block.End), ConstantAsMetadata::get(K)}));
    }
    // The cursor only moves forward, so the literals are in the order of their places, too.
    for (auto &[G, Symbol] : m_literalSymbols)
      if (!m_writtenLiterals.count(G))
        Data->addOperand(MDNode::get(
            Context, {Symbol->getOperand(3).get(),
                      ConstantAsMetadata::get(const_cast<Constant *>(G->getInitializer()))}));
  }
  m_dcbWords.clear();
  m_dcbBlocks.clear();
}

} // namespace zgpu
