//===- IndicesInRange.cpp - No register beside an array is touched --------===//
//
// An array in registers is a vector, and the GPU finds the element by counting registers from the
// first one. Behind the last one lie other values, also those of other waves. LLVM takes it for
// granted that an access with a wrong index does nothing but give a useless value, and lets it run
// without the test that the shader had put in front:
//
//   if (n < 8) a[n] = 1;   =>   a' = insertelement <8 x i32> a, 1, n      writes any register
//                               a = n < 8 ? a' : a
//
// So an index that may be too large becomes the last one. The ranges of loop counters and the tests
// that are still there save most of the work.
//
// Optimisers may still find out which element is meant: when they unroll a loop, or when an array
// that held the index lies in registers. LLVM takes an element that isn't there for undefined, and
// with a branch on it all that the shader writes. So the limits are there before, and those that
// weren't needed go in the end. A loop that goes a round too far doesn't write the last element.
//
// Shaders that nobody trusts get limits for arrays in memory, too, and for those of textures and
// samplers. Buffers need none: their descriptors say how far they go.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Analysis/LoopRounds.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/RayStages.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class IndicesInRange : public FunctionPass {
public:
  static char ID;
  explicit IndicesInRange(IndexLimits Which = IndexLimits::All)
      : FunctionPass(ID), IsEarly(Which != IndexLimits::All),
        IsForMemory(Which == IndexLimits::EarlyAndInMemory) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionOnDemand>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool limit(Use &Index, uint64_t Count, Instruction &I);

  const bool IsEarly, IsForMemory;
  const DataLayout *DL = nullptr;
  const LoopInfo *Loops = nullptr;
  ScalarEvolutionOnDemand *Evolution = nullptr;
  /// For each access ScalarEvolution looks at the branches on the way there. Returns whether that
  /// would take seconds: it thinks about each for ten microseconds or more.
  bool isTooLong(const BasicBlock &Place) {
    constexpr size_t ManyBlocks = 2500, MostBranches = 40'000;
    const DomTreeNode *Node = Dominators->getNode(&Place); // none in a block that nobody enters
    NumBranches += Node ? Node->getLevel() : 0;
    return NumBlocks > ManyBlocks || NumBranches > MostBranches;
  }
  bool isBelow(const SCEV &Counted, uint64_t Count, const Instruction &I);
  /// What ScalarEvolution has said in Asked, the block that was looked at last. The components of a
  /// matrix have the same indices.
  struct Answer {
    const SCEV *Counted;
    uint64_t Count;
    bool IsBelow;
  };
  SmallVector<Answer, 8> Answers;
  const BasicBlock *Asked = nullptr;
  const DominatorTree *Dominators = nullptr;
  size_t NumBlocks = 0, NumBranches = 0;
  bool HasManyLoops = false;
};

} // namespace

/// The operand with the index of an element, when only run time knows it; else null. The vector may
/// be a constant: short ones are written to registers, too.
static Use *getIndex(Instruction &I) {
  const bool IsAccess = isa<InsertElementInst, ExtractElementInst>(I);
  Use *Index = IsAccess ? &I.getOperandUse(I.getNumOperands() - 1) : nullptr;
  return Index && !isa<Constant>(Index) ? Index : nullptr;
}

static DenseSet<unsigned> getWrittenSpaces(Function &F) {
  DenseSet<unsigned> Spaces;
  for (const Instruction &I : instructions(F))
    if (auto *Store = dyn_cast<StoreInst>(&I))
      Spaces.insert(Store->getPointerAddressSpace());
  return Spaces;
}

/// Nobody ever finds out what a shader is given, but what it writes itself.
static bool isInput(const Value *V, function_ref<bool(unsigned)> IsWritten) {
  for (unsigned Steps = 0; Steps != 4; ++Steps) {
    auto *I = dyn_cast<Instruction>(V);
    if (!I || !(isa<CastInst, ExtractElementInst>(I) ||
                (isa<BinaryOperator>(I) && isa<Constant>(I->getOperand(1)))))
      break;
    V = I->getOperand(0);
  }
  auto *Load = dyn_cast<LoadInst>(V);
  return Load && isNamedAddressSpace(Load->getPointerAddressSpace()) &&
         !IsWritten(Load->getPointerAddressSpace());
}

static bool isKnownWhenUnrolled(Value *Index, ScalarEvolution &SE) {
  auto *Counter = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(Index));
  return Counter && SE.getSmallConstantMaxTripCount(Counter->getLoop());
}

/// The index without a limit that is there already.
static Value *getUnlimited(Value *Index, uint64_t Last) {
  Value *Unlimited;
  return match(Index, m_Intrinsic<llvm::Intrinsic::umin>(m_Value(Unlimited), m_SpecificInt(Last)))
             ? Unlimited
             : Index;
}

namespace {

/// a[i][2] is the third element behind the one at which the row begins.
struct RowAndColumn {
  Value *Row;
  uint64_t Column = 0;
  uint64_t Length = 1; ///< of the row

  RowAndColumn(Value *Index, uint64_t Count, const DataLayout &DL) : Row(Index) {
    Value *Base;
    const APInt *Number = nullptr;
    const bool IsSum = match(Index, m_Or(m_Value(Base), m_APInt(Number)));
    const unsigned Zeros = gpuKnownBits(IsSum ? Base : Index, DL).countMinTrailingZeros();
    const uint64_t Known = uint64_t(1) << std::min<unsigned>(Zeros, countTrailingZeros(Count));
    if (IsSum && Number->uge(Known))
      return;
    Row = IsSum ? Base : Index;
    Column = IsSum ? Number->getZExtValue() : 0;
    Length = Known;
  }
};

} // namespace

/// Only the row can be too large. All elements of a row then share what is computed of it, and the
/// address register: the instructions add the column.
static Value *limitRow(IRBuilderBase &Builder, Value *Index, uint64_t Count, bool IsInRange,
                       const DataLayout &DL) {
  const RowAndColumn Place(Index, Count, DL);
  Value *Row = IsInRange ? Place.Row : limitToLength(Builder, Place.Row, Count - Place.Length + 1);
  return Place.Column ? Builder.CreateNUWAdd(Row, ConstantInt::get(Row->getType(), Place.Column))
                      : Row;
}

/// It takes ScalarEvolution ten microseconds and more to look at all branches in front of I.
bool IndicesInRange::isBelow(const SCEV &Counted, uint64_t Count, const Instruction &I) {
  if (std::exchange(Asked, I.getParent()) != I.getParent())
    Answers.clear();
  for (const Answer &Known : Answers)
    if (Known.Counted == &Counted && Known.Count == Count)
      return Known.IsBelow;
  ScalarEvolution &SE = Evolution->get();
  const SCEV *Length = SE.getConstant(Counted.getType(), Count);
  const bool IsBelow = SE.isKnownPredicateAt(CmpInst::ICMP_ULT, &Counted, Length, &I);
  Answers.push_back({&Counted, Count, IsBelow});
  return IsBelow;
}

/// An index may be too large for Count elements; then it becomes the last one. I uses it.
bool IndicesInRange::limit(Use &Index, uint64_t Count, Instruction &I) {
  Type *Ty = Index->getType();
  Value *Unlimited = IsEarly ? Index.get() : getUnlimited(Index, Count - 1);
  IRBuilder<> Builder(&I);
  auto SetUnlimited = [&] {
    const Value *Before = Index;
    Index.set(IsEarly ? Unlimited : limitRow(Builder, Unlimited, Count, /*IsInRange=*/true, *DL));
    return Index != Before;
  };
  if (getIndexRange(Unlimited, *DL).getUnsignedMax().ult(Count))
    return SetUnlimited();
  if (isa<Constant>(Unlimited)) {
    Index.set(ConstantInt::get(Ty, Count - 1));
    return true;
  }
  // It takes a while, and behind the loop passes it is asked anyway.
  const bool IsAsked = !HasManyLoops && (!IsEarly || Loops->getLoopFor(I.getParent()));
  if (IsAsked) {
    ScalarEvolution &SE = Evolution->get();
    const SCEV *Counted = SE.getSCEV(Unlimited);
    const auto IsInRange = [&] {
      return isTooLong(*I.getParent())
                 ? isa<SCEVAddRecExpr>(Counted) && SE.getUnsignedRangeMax(Counted).ult(Count)
                 : isBelow(*Counted, Count, I);
    };
    // Early on, only what is counted is worth the question: unneeded limits go in the end.
    if (!(IsEarly && isa<SCEVUnknown>(Counted)) && IsInRange())
      return SetUnlimited();
  }
  if (!IsEarly) {
    // The limit that is there may stand in front of a loop.
    if (Unlimited != Index && RowAndColumn(Unlimited, Count, *DL).Length == 1)
      return false;
    Index.set(limitRow(Builder, Unlimited, Count, /*IsInRange=*/false, *DL));
    return true;
  }
  Value *Last = limitToLength(Builder, Index, Count);
  if (IsEarly && IsAsked && isa<InsertElementInst>(I) &&
      isKnownWhenUnrolled(Index, Evolution->get())) {
    Value *Exists = Builder.CreateICmpULT(Index, ConstantInt::get(Ty, Count));
    Value *Old = Builder.CreateExtractElement(I.getOperand(0), Last);
    I.setOperand(1, Builder.CreateSelect(Exists, I.getOperand(1), Old));
  }
  Index.set(Last);
  return true;
}

/// A variable in shared memory, or one that vertices and patches pass on. Nothing but its type says
/// how long it is. Others have descriptors.
static const GlobalVariable *findVariable(const Module &M, const Type *PointerType) {
  for (StringRef List :
       {ModuleName::SymbolsShared, ModuleName::SymbolsInput, ModuleName::SymbolsOutput})
    if (const GlobalVariable *Variable = findSymbol(M, PointerType, List))
      return Variable;
  return nullptr;
}

/// The last place in a variable that has room for a Ty.
static uint32_t getLastPlace(const GlobalVariable &Variable, Type *Ty, const DataLayout &DL) {
  const uint64_t Size = DL.getTypeAllocSize(Variable.getValueType()),
                 Needed = std::min<uint64_t>(Size, DL.getTypeAllocSize(Ty));
  return alignDown(Size - Needed, DL.getABITypeAlignment(Ty));
}

/// A pointer may step from one element to another, also out of the variable.
static bool limitStep(GetElementPtrInst &Address, const DataLayout &DL) {
  const GlobalVariable *Variable =
      findVariable(*Address.getModule(), Address.getPointerOperandType());
  if (!Variable || match(Address.getOperand(1), m_ZeroInt()))
    return false;
  const auto *Known = Address.hasOneUse() ? dyn_cast<PtrToIntInst>(*Address.user_begin()) : nullptr;
  if (Known && Known->hasOneUse() &&
      match(*Known->user_begin(), m_Intrinsic<llvm::Intrinsic::umin>()))
    return false; // it has been here before
  IRBuilder<> Builder(Address.getNextNode());
  Value *Place = Builder.CreatePtrToInt(&Address, Builder.getInt32Ty());
  Value *Last = Builder.getInt32(getLastPlace(*Variable, Address.getResultElementType(), DL));
  Value *Limited = Builder.CreateIntToPtr(
      Builder.CreateBinaryIntrinsic(llvm::Intrinsic::umin, Place, Last), Address.getType());
  Address.replaceUsesWithIf(Limited, [&](Use &U) { return U.getUser() != Place; });
  return true;
}

/// With constant indices an address is a constant, and has no instruction.
static bool limitConstants(Instruction &I, const DataLayout &DL) {
  bool Changed = false;
  for (Use &Operand : I.operands()) {
    auto *Address = dyn_cast<ConstantExpr>(Operand);
    if (!Address || !Address->getType()->isPointerTy() ||
        !isNamedAddressSpace(Address->getType()->getPointerAddressSpace()))
      continue;
    const GlobalVariable *Variable = findVariable(*I.getModule(), Address->getType());
    Type *Int32 = Type::getInt32Ty(I.getContext());
    auto *Place =
        dyn_cast<ConstantInt>(ConstantFoldConstant(ConstantExpr::getPtrToInt(Address, Int32), DL));
    if (!Variable || !Place)
      continue;
    const uint32_t Last =
        getLastPlace(*Variable, Address->getType()->getNonOpaquePointerElementType(), DL);
    if (Place->getZExtValue() <= Last)
      continue;
    Operand.set(ConstantExpr::getIntToPtr(ConstantInt::get(Int32, Last), Address->getType()));
    Changed = true;
  }
  return Changed;
}

/// What shaders hand to one another in global memory: tasks to their mesh shaders, and rays.
static bool isHandedOver(const Value &Base) {
  const auto *Call = dyn_cast<CallInst>(&Base);
  const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
  switch (getIntrinsicID(Call)) {
  case Intrinsic::zgpu_get_as_mesh_payload_buffer:
  case Intrinsic::zgpu_get_ms_mesh_payload_buffer:
    return true;
  default:
    return Callee && (Callee->getName().startswith(RayStackPointer) ||
                      Callee->getName().startswith(RayPipelinePointer));
  }
}

/// Memory where nothing but the type says how far an array goes. Handles have addresses there, too.
static bool isLimitedByType(const GetElementPtrInst &Address) {
  const unsigned Space = Address.getPointerAddressSpace();
  if (isNamedAddressSpace(Space))
    return findVariable(*Address.getModule(), Address.getPointerOperandType());
  if (Space == AddressSpace::Global)
    return isHandedOver(*getUnderlyingObject(Address.getPointerOperand()));
  return Space == AddressSpace::Private || Space == AddressSpace::Local ||
         Space == AddressSpace::Constant;
}

/// Calls Visit for each index that may be too large, with the number of elements.
static void visitIndices(GetElementPtrInst &Address,
                         function_ref<void(Use &Index, uint64_t Count)> Visit) {
  Type *Ty = Address.getSourceElementType();
  for (Use &Index : drop_begin(Address.operands(), 2)) {
    auto *Vector = dyn_cast<FixedVectorType>(Ty);
    uint64_t Count = Vector            ? Vector->getNumElements()
                     : Ty->isArrayTy() ? Ty->getArrayNumElements()
                                       : 0;
    Ty = GetElementPtrInst::getTypeAtIndex(Ty, Index);
    auto *IndexTy = dyn_cast<IntegerType>(Index->getType());
    if (!Count || !IndexTy || (isa<Constant>(Index) && !isa<ConstantInt>(Index)))
      continue;                      // of some only the driver knows the length
    if (IndexTy->getBitWidth() < 64) // a short index has a sign
      Count = std::min(Count, uint64_t(1) << (IndexTy->getBitWidth() - 1));
    Visit(Index, Count);
  }
}

bool IndicesInRange::runOnFunction(Function &F) {
  DL = &F.getParent()->getDataLayout();
  Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Evolution = &getAnalysis<ScalarEvolutionOnDemand>();
  Dominators = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  NumBlocks = F.size(); // LLVM counts them each time
  NumBranches = 0;
  Asked = nullptr;
  HasManyLoops = hasManyLoops(*Loops);
  Optional<DenseSet<unsigned>> WrittenSpaces; // few shaders ask for them
  auto IsWritten = [&](unsigned Space) {
    if (!WrittenSpaces)
      WrittenSpaces = getWrittenSpaces(F);
    return WrittenSpaces->contains(Space);
  };
  bool Changed = false;
  for (Instruction &I : instructions(F)) {
    if (IsForMemory)
      Changed |= limitConstants(I, *DL);
    if (auto *Address = dyn_cast<GetElementPtrInst>(&I)) {
      if (IsForMemory && isLimitedByType(*Address)) {
        visitIndices(*Address,
                     [&](Use &Index, uint64_t Count) { Changed |= limit(Index, Count, I); });
        Changed |= limitStep(*Address, *DL);
      }
      continue;
    }
    Use *Index = getIndex(I);
    auto *Vector = Index ? dyn_cast<FixedVectorType>(I.getOperand(0)->getType()) : nullptr;
    // Beyond a table lies what earlier shaders have left there. Most have nothing to hide.
    if (!Vector ||
        (IsEarly && !IsForMemory && isa<Constant>(I.getOperand(0)) && isInput(*Index, IsWritten)))
      continue;
    const uint64_t Count = Vector->getNumElements();
    if (isUIntN(Index->get()->getType()->getIntegerBitWidth(), Count))
      Changed |= limit(*Index, Count, I);
  }
  return Changed;
}

char IndicesInRange::ID = 0;

static PassEntry<IndicesInRange> Entry("IndicesInRange", "Indices of arrays in registers");

FunctionPass *createIndicesInRangePass(IndexLimits Which) { return new IndicesInRange(Which); }

} // namespace zgpu
