#include "Optimizer/Generic/GpuTTI.h"
#include "Analysis/GpuPredicates.h"
#include "Analysis/KnownBits.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassTuning.h"
#include "Foundation/VectorLength.h"
#include "Optimizer/Generic/CallSimplification.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "Optimizer/Support/CountedIndices.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/InstCombine/InstCombiner.h"
#include <climits>

using namespace llvm;

namespace zgpu {

InstructionCost GpuTTI::getVectorInstrCost(unsigned Opcode, Type *Ty, unsigned Index) const {
  // An unknown lane has an index with all bits set.
  if (Opcode == Instruction::ExtractElement || (Opcode == Instruction::InsertElement && Index & 1))
    return 0;
  return Base::getVectorInstrCost(Opcode, Ty, Index);
}

InstructionCost GpuTTI::getShuffleCost(TTI::ShuffleKind Kind, VectorType *Ty, ArrayRef<int> Mask,
                                       int Index, VectorType *SubType) const {
  const int Lanes = getVectorLength(Ty);
  if (Kind == TTI::SK_ExtractSubvector ||
      (Kind == TTI::SK_InsertSubvector && (Index == 0 || Index == Lanes)))
    return 0;
  return Base::getShuffleCost(Kind, Ty, Mask, Index, SubType) * Lanes;
}

InstructionCost GpuTTI::getMemoryOpCost(unsigned Opcode, Type *Ty, MaybeAlign Alignment,
                                        unsigned Space, TTI::TargetCostKind Kind,
                                        const Instruction *I) const {
  constexpr unsigned BitsAtOnce = 128;
  const unsigned Parts = divideCeil(Ty->getPrimitiveSizeInBits(), BitsAtOnce);
  if (Space == AddressSpace::Constant)
    return 0;
  return Parts * (Space == AddressSpace::Local ? 2 : 10);
}

InstructionCost GpuTTI::getCastInstrCost(unsigned Opcode, Type *To, Type *From,
                                         TTI::CastContextHint Hint, TTI::TargetCostKind Kind,
                                         const Instruction *I) const {
  return Base::getCastInstrCost(Opcode, To, From, Hint, Kind, I) * getVectorLength(From) + 1;
}

InstructionCost GpuTTI::getArithmeticInstrCost(unsigned Opcode, Type *Ty, TTI::TargetCostKind Kind,
                                               TTI::OperandValueKind Kind1,
                                               TTI::OperandValueKind Kind2,
                                               TTI::OperandValueProperties Properties1,
                                               TTI::OperandValueProperties Properties2,
                                               ArrayRef<const Value *> Operands,
                                               const Instruction *I) const {
  return Base::getArithmeticInstrCost(Opcode, Ty, Kind, Kind1, Kind2, Properties1, Properties2,
                                      Operands, I) *
             getVectorLength(Ty) +
         1;
}

InstructionCost GpuTTI::getCmpSelInstrCost(unsigned Opcode, Type *Ty, Type *ConditionTy,
                                           CmpInst::Predicate Predicate, TTI::TargetCostKind Kind,
                                           const Instruction *I) const {
  return Base::getCmpSelInstrCost(Opcode, Ty, ConditionTy, Predicate, Kind, I) *
         getVectorLength(Ty);
}

TypeSize GpuTTI::getRegisterBitWidth(TTI::RegisterKind) const {
  return TypeSize::getFixed(16 * getTargetFeatures().getValue(ChipValue::ZV_REGISTER_WIDTH));
}

bool GpuTTI::isLegalAddressingMode(Type *, GlobalValue *BaseGV, int64_t BaseOffset, bool,
                                   int64_t Scale, unsigned, Instruction *) const {
  return !BaseGV && Scale <= 1 && isInt<13>(int32_t(BaseOffset));
}

/// Elements of a vector that was put together by one call.
static void takeElements(InstCombiner &IC, IntrinsicInst &Map) {
  for (User *U : make_early_inc_range(Map.users())) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (!Index || Index->getValue().uge(Map.arg_size()))
      continue;
    IC.replaceInstUsesWith(*Extract, Map.getArgOperand(Index->getZExtValue()));
    IC.eraseInstFromFunction(*Extract);
  }
}

Optional<Instruction *> GpuTTI::instCombineIntrinsic(InstCombiner &IC, IntrinsicInst &II) const {
  if (isCreateMapCall(&II)) {
    takeElements(IC, II);
    return None;
  }
  if (Constant *Value = foldGpuCall(II))
    return IC.replaceInstUsesWith(II, Value);
  Value *Simpler = getTargetTriple(II.getContext()).isGPU() ? simplifyGpuCall(II) : nullptr;
  if (!Simpler)
    return None;
  auto *New = dyn_cast<Instruction>(Simpler);
  return New && !New->getParent() ? New : IC.replaceInstUsesWith(II, Simpler);
}

Optional<Value *> GpuTTI::simplifyDemandedUseBitsIntrinsic(InstCombiner &IC, IntrinsicInst &II,
                                                           APInt, KnownBits &Known,
                                                           bool &KnownBitsComputed) const {
  Known = gpuKnownBits(&II, IC.getDataLayout());
  KnownBitsComputed = true;
  return None;
}

/// In memory a vector of three takes as much as one of four.
static uint64_t countRegisterBytes(Type *T, const DataLayout &DL) {
  if (auto *Array = dyn_cast<ArrayType>(T))
    return Array->getNumElements() * countRegisterBytes(Array->getElementType(), DL);
  if (auto *Vector = dyn_cast<FixedVectorType>(T))
    return Vector->getNumElements() * countRegisterBytes(Vector->getElementType(), DL);
  return DL.getTypeAllocSize(T);
}

static bool fitsRegisters(const AllocaInst &Array) {
  constexpr uint64_t MostBytes = 512;
  return countRegisterBytes(Array.getAllocatedType(), Array.getModule()->getDataLayout()) <=
         MostBytes;
}

static bool isKnownIndex(const Value *Index) { return isa<Constant>(Index) || isCounted(Index); }

/// The private array of which Pointer is an element whose number is known without the loops around.
static const AllocaInst *getArrayOfCountedElement(const Value *Pointer) {
  auto *Address = dyn_cast<GetElementPtrInst>(Pointer);
  return Address && all_of(Address->indices(), isKnownIndex)
             ? dyn_cast<AllocaInst>(getUnderlyingObject(Address))
             : nullptr;
}

/// Is Vector an array that lives in registers, or one of its elements?
static bool isFromArray(const Value *Vector) {
  constexpr unsigned MostComponents = 4; // of what shaders call a vector
  if (getVectorLength(Vector->getType()) > MostComponents)
    return true;
  for (unsigned I = 0; I != MostComponents && isa<InsertElementInst>(Vector); ++I)
    Vector = cast<Instruction>(Vector)->getOperand(0);
  auto *Load = dyn_cast<LoadInst>(Vector);
  return Load && getArrayOfCountedElement(Load->getPointerOperand());
}

/// Does U only name a register of an array, or say what comes next? Then nothing is left of it
/// without the loops around.
static bool vanishesWithLoops(const User *U) {
  if (auto *Branch = dyn_cast<BranchInst>(U))
    return Branch->isUnconditional();
  if (isa<ExtractElementInst, InsertElementInst>(U))
    return isKnownIndex(U->getOperand(U->getNumOperands() - 1)) && isFromArray(U->getOperand(0));
  const AllocaInst *Array = getArrayOfCountedElement(U);
  return Array && fitsRegisters(*Array);
}

/// imin(i, INT32_MAX) keeps the bits of an element's number until buffers have addresses.
static bool isLimitOfAnyIndex(const User &U) {
  auto *Call = dyn_cast<CallInst>(&U);
  return Call && getIntrinsicID(Call) == Intrinsic::zgpu_imin &&
         match(Call->getArgOperand(1), PatternMatch::m_MaxSignedValue());
}

InstructionCost GpuTTI::getUserCost(const User *U, ArrayRef<const Value *> Operands,
                                    TTI::TargetCostKind Kind) {
  // Elements are registers when the loops that count them are gone.
  if (isa<LoadInst, StoreInst>(U) && getArrayOfCountedElement(getLoadStorePointerOperand(U)))
    return TTI::TCC_Free;
  if (Kind == TTI::TCK_CodeSize && (vanishesWithLoops(U) || isLimitOfAnyIndex(*U)))
    return TTI::TCC_Free;
  // A loop of medium precision is unrolled where that of high precision is.
  if (Kind != TTI::TCK_RecipThroughput && isa<FPExtInst, FPTruncInst>(U))
    return TTI::TCC_Free;
  return Kind == TTI::TCK_RecipThroughput ? Base::getUserCost(U, Operands, Kind)
                                          : Plain.getUserCost(U, Operands, Kind);
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

/// How large a factor may make a loop. Without an end, each loop around others would double them
/// all again.
constexpr unsigned LargestUnrolled = 1 << 14;

/// Copies of a call that exchanges values between fibers would exchange them between fewer.
static bool mustStayRolled(const Loop &L) {
  for (const BasicBlock *Block : L.blocks())
    for (const Instruction &I : *Block)
      if (isSubgroupIntrinsicCall(&I))
        return true;
  return false;
}

/// A march through a texture ends where it meets something, and knows all its places before. As
/// long as it's a loop, the back end reads the next samples together, some of them in vain. Not
/// those that need their neighbours.
static bool isMarch(const Loop &L) {
  SmallVector<const Instruction *, 4> Samples;
  for (const BasicBlock *Block : L.blocks())
    for (const Instruction &I : *Block)
      if (getIntrinsicID(&I) == Intrinsic::zgpu_fsample)
        Samples.push_back(&I);
  SmallSetVector<const Instruction *, 32> Behind; // what is computed from them
  Behind.insert(Samples.begin(), Samples.end());
  for (unsigned N = 0; N != Behind.size(); ++N)
    for (const User *U : Behind[N]->users())
      if (auto *I = cast<Instruction>(U); L.contains(I))
        Behind.insert(I);
  auto IsBehind = [&](const Value *V) {
    auto *I = dyn_cast<Instruction>(V);
    return I && Behind.count(I);
  };
  return any_of(L.blocks(),
                [&](const BasicBlock *Block) {
                  return L.isLoopExiting(Block) && Behind.count(Block->getTerminator());
                }) &&
         none_of(Samples, [&](const Instruction *I) {
           return isDerivativeIntrinsicCall(I) || L.hasLoopInvariantOperands(I) ||
                  any_of(I->operands(), IsBehind);
         });
}

/// From here on a function has no room for copies of more rounds. With hundreds of short loops it
/// would get a hundred times as large.
constexpr size_t LargeFunction = 20'000;

/// A search for a free place ends in one of the first rounds, as a rule. The copies of the rest
/// would only fill the instruction cache.
constexpr unsigned MostTries = 8;

static bool isSearchWithAtomics(const Loop &L) {
  return !L.getExitingBlock() && any_of(L.blocks(), [](const BasicBlock *Block) {
    return any_of(*Block, [](const Instruction &I) {
      return isa<AtomicCmpXchgInst, AtomicRMWInst>(I) || isAtomicIntrinsicCall(&I);
    });
  });
}

static size_t countInstructions(const Loop &L) {
  size_t Number = 0;
  for (const BasicBlock *Block : L.blocks())
    Number += Block->size();
  return Number;
}

/// Is there no count of Inner's rounds, and is it memory or an input that ends it? Or are they too
/// long to be written out? Then it stays, whatever is unrolled around it.
static bool isOpen(const Loop &Inner, ScalarEvolution &SE) {
  if (SE.getSmallConstantMaxTripCount(&Inner) * countInstructions(Inner) > LargestUnrolled)
    return true;
  SmallVector<BasicBlock *, 4> Exits;
  Inner.getExitingBlocks(Exits);
  auto HasNoCount = [&](const BasicBlock *Exit) {
    return isa<SCEVCouldNotCompute>(SE.getExitCount(&Inner, Exit));
  };
  return all_of(Exits, HasNoCount) && any_of(Exits, [](const BasicBlock *Exit) {
           return !isCounted(Exit->getTerminator()->getOperand(0));
         });
}

static SmallVector<const Loop *, 4> findOpenLoops(const Loop &L, ScalarEvolution &SE) {
  SmallVector<const Loop *, 4> Found = L.getLoopsInPreorder();
  erase_if(Found, [&](const Loop *Inner) { return Inner == &L || !isOpen(*Inner, SE); });
  return Found;
}

/// Does a counter choose elements of an array that fits into registers? Only without the loop do
/// they get there, and are found without a0. What loops inside choose that are Open isn't counted.
static bool countsElements(const Loop &L, ArrayRef<const Loop *> Open = {}) {
  auto IsInOpen = [&](const BasicBlock &Block) {
    return any_of(Open, [&](const Loop *Inner) { return Inner->contains(&Block); });
  };
  auto IsCounted = [&](const Value *Index) {
    return !L.isLoopInvariant(Index) && isCounted(Index, IsInOpen);
  };
  return any_of(L.blocks(), [&](const BasicBlock *Block) {
    return !IsInOpen(*Block) && any_of(*Block, [&](const Instruction &I) {
      if (isa<ExtractElementInst>(I))
        return IsCounted(I.getOperand(1));
      if (isa<InsertElementInst>(I))
        return IsCounted(I.getOperand(2));
      auto *Address = dyn_cast<GetElementPtrInst>(&I);
      auto *Array = Address ? dyn_cast<AllocaInst>(getUnderlyingObject(Address)) : nullptr;
      return Array && any_of(Address->indices(), IsCounted) && fitsRegisters(*Array);
    });
  });
}

/// Does a loop change an array whose elements it knows, as one does whose inner loops are gone? Its
/// copies share what they read, and the array isn't carried around.
static bool writesElements(const Loop &L) {
  return any_of(L.blocks(), [](const BasicBlock *Block) {
    return any_of(*Block, [](const Instruction &I) {
      auto *Store = dyn_cast<StoreInst>(&I);
      if (!Store || !isa<GetElementPtrInst>(Store->getPointerOperand()))
        return false;
      auto *Array = dyn_cast<AllocaInst>(getUnderlyingObject(Store->getPointerOperand()));
      return Array && fitsRegisters(*Array);
    });
  });
}

/// Does a counter decide what a round does, as in `if (x == 0 && y == 0) continue;`? Without the
/// loop nothing is left to decide. With it, each round waits for a branch and then for the textures
/// behind that.
static bool choosesByCounter(const Loop &L) {
  return any_of(L.blocks(), [&](const BasicBlock *Block) {
    auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
    return Branch && Branch->isConditional() && !L.isLoopExiting(Block) &&
           !L.isLoopInvariant(Branch->getCondition()) && isCounted(Branch->getCondition());
  });
}

static unsigned countComparisons(const Loop &L) {
  unsigned Count = 0;
  for (const BasicBlock *Block : L.blocks())
    Count += count_if(*Block, [](const Instruction &I) { return isa<ICmpInst>(I); });
  return Count;
}

/// For loops over elements up to here the copies take less time than a0 or private memory.
constexpr unsigned MostOfElements = 4096;

/// The instructions of a round when the loops inside that count elements are written out.
static uint64_t getRoundLength(const Loop &L, ScalarEvolution &SE) {
  uint64_t Length = countInstructions(L);
  for (const Loop *Inner : L) {
    const uint64_t All = SE.getSmallConstantTripCount(Inner) * getRoundLength(*Inner, SE);
    if (All <= MostOfElements && countsElements(*Inner))
      Length += All;
  }
  return Length;
}

/// Has the function room for all rounds of L? One loop that must stay inside would keep the whole
/// array in private memory.
static bool hasRoomForRounds(const Loop &L, ScalarEvolution &SE) {
  return L.isInnermost() ||
         SE.getSmallConstantTripCount(&L) * getRoundLength(L, SE) < LargeFunction;
}

void GpuTTI::getUnrollingPreferences(Loop *L, ScalarEvolution &SE,
                                     TTI::UnrollingPreferences &Preferences,
                                     OptimizationRemarkEmitter *) const {
  const Module &M = *L->getHeader()->getModule();
  const unsigned Language = getShaderKind(&M);
  // A loop over lights reads its uniforms by an index: without the loop they are constants.
  if (Language == ShaderLanguage::Graphics) {
    Preferences.Threshold = 600;
    // So do short loops that a `break` may leave: its condition has become one with the counter's.
    Preferences.UpperBound = true;
    // What `i % 5` or a table gives is a constant in each round.
    Preferences.MaxIterationsCountToAnalyze = 128;
    if (isSearchWithAtomics(*L))
      Preferences.FullUnrollMaxCount = MostTries;
  }
  if (Language == 7 || Language == 14) {
    Preferences.Threshold = 300;
    Preferences.Count = 0;
    Preferences.Partial = false;
  }

  // A hint asks for as many copies as fit. Thousands of short rounds take LLVM many seconds, and so
  // do empty rounds in one another, since it looks for the dominators of all copied blocks. What a
  // copy compares is set against all that the copies in front of it have compared, most of all to
  // count the rounds of loops that stay inside.
  // Accesses to variables count as nothing to LLVM, though there may be a thousand of them.
  constexpr unsigned MostCopiesOfRounds = 512, MostCopiedBlocks = 8192, MostComparisons = 1024,
                     MostCopiesOfLoops = 128, MostCopiedInstructions = 100'000;
  const size_t Length = countInstructions(*L);
  const unsigned MostOfInstructions = MostCopiedInstructions / Length;
  const unsigned MostOfBlocks = MostCopiedBlocks / L->getNumBlocks();
  const unsigned MostOfComparisons = MostComparisons / std::max(countComparisons(*L), 1u);
  const unsigned MostOfLoops = L->isInnermost()
                                   ? MostCopiedBlocks
                                   : MostCopiesOfLoops / (L->getLoopsInPreorder().size() - 1);
  Preferences.MaxCount = std::min({Preferences.MaxCount, MostCopiesOfRounds, MostOfBlocks,
                                   MostOfComparisons, MostOfLoops, MostOfInstructions});
  Preferences.FullUnrollMaxCount =
      std::min({Preferences.FullUnrollMaxCount, MostOfBlocks, MostOfLoops, MostOfInstructions});

  // A loop that stays does the same in all copies, more or less.
  constexpr size_t MostCopiesOfOpen = 10, MostOfOpen = 1500;
  const SmallVector<const Loop *, 4> Open = findOpenLoops(*L, SE);
  if (!Open.empty() && !countsElements(*L, Open))
    Preferences.FullUnrollMaxCount = std::min<size_t>(
        {Preferences.FullUnrollMaxCount, MostCopiesOfOpen / Open.size(), MostOfOpen / Length});

  if (countsElements(*L))
    Preferences.Threshold = hasRoomForRounds(*L, SE) ? MostOfElements : 0;
  else if (Language == ShaderLanguage::Graphics && (writesElements(*L) || choosesByCounter(*L)))
    Preferences.Threshold = 2400;

  constexpr unsigned ReadAhead = 4; // samples
  if (SE.getSmallConstantMaxTripCount(L) > ReadAhead && isMarch(*L))
    Preferences.Threshold = 0;

  if (Optional<unsigned> Threshold = getTuningFlag(M, PassTuning::UnrollThreshold))
    Preferences.Threshold = *Threshold;
  const unsigned Factor = getLoopUnrollFactor(M);
  if (Factor == UnrollFactor::FullUnrolling) {
    Preferences.Threshold = LargestUnrolled;
  } else if (Factor > UnrollFactor::NoUnrolling) {
    Preferences.Count = Preferences.MaxCount = Preferences.FullUnrollMaxCount = Factor;
    Preferences.Partial = Preferences.Runtime = Preferences.Force = true;
    Preferences.PartialThreshold = LargestUnrolled;
  }

  if (Factor == UnrollFactor::NoUnrolling || mustStayRolled(*L) ||
      !hasFewerInstructions(*L->getHeader()->getParent(), LargeFunction)) {
    Preferences.Threshold = Preferences.PartialThreshold = 0;
    Preferences.FullUnrollMaxCount = Preferences.MaxCount = 0;
    Preferences.Partial = Preferences.Runtime = Preferences.UpperBound = Preferences.Force = false;
  }
}

void GpuTTI::getPeelingPreferences(Loop *L, ScalarEvolution &SE,
                                   TTI::PeelingPreferences &Preferences) const {
  Base::getPeelingPreferences(L, SE, Preferences);
  if (mustStayRolled(*L))
    Preferences.AllowPeeling = false;
}

ImmutablePass *createZGPUTargetTransformInfoPass() {
  return createTargetTransformInfoWrapperPass(TargetIRAnalysis([](const Function &F) {
    return TargetTransformInfo(GpuTTI(F.getParent()->getDataLayout()));
  }));
}

} // namespace zgpu
