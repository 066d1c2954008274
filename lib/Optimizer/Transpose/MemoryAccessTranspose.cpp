//===- MemoryAccessTranspose.cpp - Shared arrays in the best layout -------===//
//
// Finds the arrays of scalars that a work group shares, and all that the function does with them.
// An array keeps its layout when somebody takes its address, reads it as something else, or uses it
// for atomics. What a new layout gains, TransposeCandidate knows.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Transpose/Passes.h"
#include "Optimizer/Transpose/TransposeCandidate.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Smaller groups don't wait for local memory.
constexpr uint64_t SmallestGroup = 16;

class MemoryAccessTranspose : public FunctionPass {
public:
  static char ID;
  MemoryAccessTranspose() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Memory Access Transpose"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<PostDominatorTreeWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  void findArrays(const Function &F);
  void addArray(const Value *Array, Type *Contents);
  TransposeCandidate *findArray(const Value *Address);
  void visitInstruction(Instruction &I);

  /// By what an address of theirs shows: in modules of our own the address space, which no other
  /// variable has, else the variable.
  MapVector<const Value *, TransposeCandidate> Arrays;
  DenseMap<unsigned, const Value *> ArraysBySpace;
  bool HasOwnSpaces = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// The arrays
//===----------------------------------------------------------------------===//

void MemoryAccessTranspose::addArray(const Value *Array, Type *Contents) {
  auto *ArrayTy = dyn_cast<ArrayType>(Contents);
  Type *Element = ArrayTy ? ArrayTy->getElementType() : Contents;
  const bool IsScalar = Element->isHalfTy() || Element->isFloatTy() ||
                        (Element->isIntegerTy() && Element->getIntegerBitWidth() <= 32);
  if (!IsScalar || (!ArrayTy && isa<GlobalVariable>(Array)))
    return;
  auto Entry =
      Arrays.insert({Array, TransposeCandidate(Element, ArrayTy ? ArrayTy->getNumElements() : 0)});
  const Value *&Owner = ArraysBySpace[Array->getType()->getPointerAddressSpace()];
  if (HasOwnSpaces && Owner) { // nobody can tell their addresses apart
    Entry.first->second.giveUp();
    Arrays.find(Owner)->second.giveUp();
  }
  Owner = Array;
}

void MemoryAccessTranspose::findArrays(const Function &F) {
  const Module &M = *F.getParent();
  Arrays.clear();
  ArraysBySpace.clear();
  HasOwnSpaces = isOwnGraphicsModule(&M);
  if (HasOwnSpaces) {
    if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsShared))
      for (const MDNode *Node : List->operands())
        if (auto *Array = getListedVariable(Node))
          addArray(Array, Array->getValueType());
    return;
  }
  for (const GlobalVariable &Global : M.globals())
    if (Global.getAddressSpace() == AddressSpace::Local)
      addArray(&Global, Global.getValueType());
  if (isKernel(F))
    for (const Argument &Argument : F.args())
      if (auto *Ty = dyn_cast<PointerType>(Argument.getType());
          Ty && Ty->getAddressSpace() == AddressSpace::Local)
        addArray(&Argument, Ty->getPointerElementType());
}

/// The array whose address this is, or is made from.
TransposeCandidate *MemoryAccessTranspose::findArray(const Value *Address) {
  if (!Address->getType()->isPtrOrPtrVectorTy())
    return nullptr;
  const Value *Owner =
      HasOwnSpaces
          ? ArraysBySpace.lookup(Address->getType()->getScalarType()->getPointerAddressSpace())
          : getUnderlyingObject(Address, /*MaxLookup=*/0);
  auto Found = Owner ? Arrays.find(Owner) : Arrays.end();
  return Found == Arrays.end() ? nullptr : &Found->second;
}

//===----------------------------------------------------------------------===//
// Their uses
//===----------------------------------------------------------------------===//

/// An element, counted from the array's beginning. In an address space of its own that is null.
static bool isElementAddress(const Value *Address) {
  auto *Element = dyn_cast<GetElementPtrInst>(Address);
  return Element &&
         isa<GlobalVariable, Argument, ConstantPointerNull>(Element->getPointerOperand()) &&
         Element->getResultElementType()->isSingleValueType() &&
         (Element->getNumIndices() == 1 ||
          (Element->getNumIndices() == 2 && isa<ConstantInt>(Element->getOperand(1)) &&
           cast<ConstantInt>(Element->getOperand(1))->isZero()));
}

void MemoryAccessTranspose::visitInstruction(Instruction &I) {
  if (TransposeCandidate *Array = findArray(&I)) {
    if (isElementAddress(&I))
      Array->recordAddress(cast<GetElementPtrInst>(I));
    else
      Array->giveUp();
  }
  for (const Use &Operand : I.operands()) {
    TransposeCandidate *Array = findArray(Operand);
    if (!Array || isa<GetElementPtrInst>(I))
      continue;
    const bool IsPlain = isa<LoadInst>(I) ? cast<LoadInst>(I).isSimple()
                                          : isa<StoreInst>(I) && cast<StoreInst>(I).isSimple();
    const bool IsAddress = IsPlain && &Operand == &I.getOperandUse(isa<StoreInst>(I) ? 1 : 0);
    if (IsAddress && isElementAddress(Operand) &&
        cast<GetElementPtrInst>(Operand)->getResultElementType() == getLoadStoreType(&I))
      Array->recordAccess(I);
    else
      Array->giveUp();
  }
}

//===----------------------------------------------------------------------===//
// The function
//===----------------------------------------------------------------------===//

bool MemoryAccessTranspose::runOnFunction(Function &F) {
  const Module &M = *F.getParent();
  if (!getTargetFeatureFlag(ChipFlag::ZF_ENABLE_MEMORY_TRANSPOSE) ||
      getShaderLangFirstElement(&M) != ShaderType::Compute)
    return false;
  findArrays(F);
  // Another function could know an array in its old layout.
  if (Arrays.empty() ||
      any_of(M, [&](const Function &Other) { return &Other != &F && !Other.isDeclaration(); }))
    return false;

  ScalarEvolution &Evolution = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  IndexDecomposer Decomposer(Evolution);
  TransposeFacts Facts = {Evolution,
                          getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                          getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree(),
                          Decomposer,
                          /*LocalId=*/nullptr,
                          /*Barriers=*/{}};
  Value *Sizes[3] = {};
  CallInst *Ids[3] = {};
  for (Instruction &I : instructions(F)) {
    auto *Call = dyn_cast<CallInst>(&I);
    auto *Dimension =
        Call && Call->arg_size() ? dyn_cast<ConstantInt>(Call->getArgOperand(0)) : nullptr;
    const bool HasDimension = Dimension && Dimension->getValue().ult(3);
    switch (getIntrinsicID(&I)) {
    case Intrinsic::opencl_get_local_id:
    case Intrinsic::zgpu_get_packed_local_id:
      if (HasDimension)
        Ids[Dimension->getZExtValue()] = Call;
      break;
    case Intrinsic::opencl_get_local_size:
      if (HasDimension && !Sizes[Dimension->getZExtValue()])
        Sizes[Dimension->getZExtValue()] = Call;
      break;
    case Intrinsic::opencl_reqd_work_group_size:
      std::copy(Call->arg_begin(), Call->arg_end(), Sizes);
      break;
    case Intrinsic::tessaly_barrier:
    case Intrinsic::zgpu_sub_group_barrier:
      Facts.Barriers.push_back(&I);
      for (auto &[Array, Candidate] : Arrays)
        Candidate.recordBarrier();
      break;
    default:
      visitInstruction(I);
    }
  }

  uint64_t GroupSize = 1;
  for (const Value *Size : Sizes)
    GroupSize *=
        Size && isa<ConstantInt>(Size) ? cast<ConstantInt>(Size)->getZExtValue() : SmallestGroup;
  if (none_of(Sizes, [](const Value *Size) { return Size; }) || GroupSize < SmallestGroup)
    return false;
  Decomposer.setWorkGroupFacts(Sizes, Ids);
  Facts.LocalId = Ids[0];
  bool Changed = false;
  for (auto &[Array, Candidate] : Arrays)
    Changed |= Candidate.attempt(Facts);
  return Changed;
}

char MemoryAccessTranspose::ID = 0;
static PassEntry<MemoryAccessTranspose> Entry("mat", "Memory access transpose pass");

FunctionPass *createMemoryAccessTransposePass() { return new MemoryAccessTranspose(); }

} // namespace zgpu
