#include "Optimizer/Generic/CodeMetrics.h"
#include "Analysis/GpuPredicates.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

//===----------------------------------------------------------------------===//
// What costs nothing
//===----------------------------------------------------------------------===//

/// Does I read or write a local array that only ever holds constants?
static bool accessesConstantArray(const Instruction &I) {
  const Value *Pointer = getLoadStorePointerOperand(&I);
  if (!Pointer || I.isVolatile() ||
      Pointer->getType()->getPointerAddressSpace() != AddressSpace::Private)
    return false;
  auto *Array = dyn_cast<Instruction>(getUnderlyingObject(Pointer));
  return Array && Array->getMetadata("SROA_IsConstant");
}

static bool isComputable(const Value *V, KnownValues &Known, unsigned Depth,
                         SmallPtrSetImpl<const Value *> &InProgress) {
  auto *I = dyn_cast<Instruction>(V);
  if (isa<Constant>(V) || isa<BasicBlock>(V) || Known.count(V) || InProgress.count(V))
    return true;
  if (!I)
    return false;
  if (auto *Call = dyn_cast<CallBase>(I)) {
    if (!Call->getCalledFunction() || !canConstantFoldCallTo(*Call->getCalledFunction()))
      return false;
  } else if (I->mayReadOrWriteMemory() && !accessesConstantArray(*I)) {
    return false;
  }
  InProgress.insert(I);
  const bool AreKnown = all_of(I->operands(), [&](const Value *Operand) {
    return isa<Constant>(Operand) || Known.count(Operand) || InProgress.count(Operand) ||
           (Depth && isComputable(Operand, Known, Depth - 1, InProgress));
  });
  InProgress.erase(I);
  return AreKnown;
}

bool isComputableFromConstants(const Value *V, KnownValues &Known, unsigned Depth) {
  SmallPtrSet<const Value *, 8> InProgress;
  if (!isComputable(V, Known, Depth, InProgress))
    return false;
  if (isa<Instruction>(V))
    Known.insert(V);
  return true;
}

static bool isFree(const Instruction &I) {
  if (isa<PHINode, FreezeInst, BitCastInst, IntToPtrInst, PtrToIntInst>(I) ||
      I.isDebugOrPseudoInst() || I.isLifetimeStartOrEnd())
    return true;
  if (auto *Address = dyn_cast<GetElementPtrInst>(&I))
    return Address->hasAllConstantIndices();
  return isa<CastInst>(I) && isa<CmpInst>(I.getOperand(0));
}

/// Shaders read components and negate operands without an instruction.
static bool isFreeInShaders(const Instruction &I) {
  constexpr unsigned Shaders = 0xBF7E; // languages
  const unsigned Language = getShaderKind(I.getModule());
  if (Language > 15 || !(Shaders >> Language & 1))
    return false;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_unroll_begin:
  case Intrinsic::zgpu_unroll_end:
  case Intrinsic::zgpu_unroll_fence:
    return true;
  }
  auto *Extract = dyn_cast<ExtractElementInst>(&I);
  return (Extract && isa<Constant>(Extract->getIndexOperand())) || match(&I, m_Neg(m_Value())) ||
         match(&I, m_FNeg(m_Value())) || match(&I, m_Not(m_Value()));
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

unsigned countUsedResultLanes(const CallInst &Call) {
  auto *Vector = dyn_cast<FixedVectorType>(Call.getType());
  if (!Vector)
    return 1;
  SmallPtrSet<const Value *, 4> Lanes;
  for (const User *U : Call.users()) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    if (!Extract)
      return Vector->getNumElements();
    if (isa<ConstantInt>(Extract->getIndexOperand()))
      Lanes.insert(Extract->getIndexOperand());
  }
  return Lanes.size();
}

void CodeMetrics::countArithmetic(const Instruction &I, uint32_t Cost) {
  (I.getType()->isHalfTy() ? HalfALUCost : FullALUCost) += Cost;
}

void CodeMetrics::countSample(const CallInst &Call) {
  enum : unsigned { Texture = 1, Sampler, Resource, Mode };
  enum : uint64_t { FirstGiven = 3, LastGiven = 4 }; // modes whose resource is no symbol
  ++NumSamples;
  if (isa<ConstantInt>(Call.getArgOperand(Texture)) &&
      isa<ConstantInt>(Call.getArgOperand(Sampler)) &&
      Call.getArgOperand(Texture) != Call.getArgOperand(Sampler))
    NumSampleComponentsDistinctOperands += countUsedResultLanes(Call);
  auto *Number = dyn_cast<ConstantInt>(Call.getArgOperand(Mode));
  auto *Place = dyn_cast<IntrinsicInst>(Call.getArgOperand(Resource));
  if (!Number || Number->equalsInt(FirstGiven) || Number->equalsInt(LastGiven) || !Place ||
      !Place->arg_size())
    return;
  if (const Value *Symbol = Place->getArgOperand(0);
      getIntrinsicID(Symbol) == Intrinsic::zgpu_get_sym_loc_by_enum)
    SampledResources.insert(cast<CallInst>(Symbol)->getArgOperand(0));
}

/// HasFetched: has an image or a buffer been read before in the block?
void CodeMetrics::countCall(const CallInst &Call, bool IsLoopBody, bool &HasFetched) {
  const bool CountsLoads = getTargetFeatureFlag(ChipFlag::ZF_COUNTS_GLOBAL_LOADS);
  const unsigned ID = getIntrinsicID(&Call);
  auto Fetch = [&](unsigned Components) {
    NumFetchedComponents += Components;
    ++NumMemoryFetches;
    HasFetched = true;
  };
  switch (ID) {
#define MEASURED_CALL(Unit, ID) Unit##_CALL(ID)
#define LongLatency_CALL(ID)                                                                       \
  case Intrinsic::ID:                                                                              \
    ++NumLongLatencyOps;                                                                           \
    break;
#define Alu_CALL(ID)                                                                               \
  case Intrinsic::ID:                                                                              \
    countArithmetic(Call);                                                                         \
    break;
#include "Optimizer/Generic/MeasuredCalls.def"
#undef LongLatency_CALL
#undef Alu_CALL
  case Intrinsic::zgpu_flush_denorm:
    countArithmetic(Call, Call.getType()->isHalfTy() &&
                                  getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_HALF_DENORMALS)
                              ? 4
                              : 1);
    break;
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_isample:
    countSample(Call);
    if (IsLoopBody)
      NumFetchedComponents += ID == Intrinsic::zgpu_fsample ? 4 : countUsedResultLanes(Call);
    break;
  case Intrinsic::tessaly_barrier:
  case Intrinsic::zgpu_getone:
  case Intrinsic::zgpu_lastuse:
  case Intrinsic::zgpu_work_group_barrier:
  case Intrinsic::zgpu_sub_group_barrier:
    HasBarrier = true;
    break;
  case Intrinsic::zgpu_subgroup_ballot:
    HasBallot = true;
    break;
  }
  if (!IsLoopBody)
    return;
  switch (ID) {
  case Intrinsic::zgpu_coopmat_muladd:
    HasCoopMatMulAdd = true;
    break;
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_load_uav:
    Fetch(countUsedResultLanes(Call));
    break;
  case Intrinsic::zgpu_rtu:
  case Intrinsic::zgpu_ttu:
    NumFetchedComponents += 16;
    ++NumMemoryFetches;
    break;
  case Intrinsic::zgpu_image_store:
  case Intrinsic::zgpu_store_uav:
    HasImageOrBufferStore = true;
    HasMemoryWriteHazard |= HasFetched;
    break;
  case Intrinsic::zgpu_opencl_image_load:
    ++NumOpenCLImageLoads;
    HasFetched |= CountsLoads;
    break;
  }
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

static bool isArithmetic(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::Or: // joins what others have computed
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::FDiv:
  case Instruction::URem:
  case Instruction::SRem:
  case Instruction::FRem:
    return false;
  default:
    return isa<BinaryOperator, UnaryOperator, CmpInst, SelectInst>(I);
  }
}

static bool isDivision(const Instruction &I) {
  return I.getOpcode() == Instruction::UDiv || I.getOpcode() == Instruction::SDiv ||
         I.getOpcode() == Instruction::FDiv;
}

static bool accessesPointerVector(const Instruction &I) {
  return isa<ExtractElementInst, InsertElementInst>(I) &&
         I.getOperand(0)->getType()->isPtrOrPtrVectorTy();
}

static bool isPrivate(const Value *Pointer) {
  return Pointer->getType()->getPointerAddressSpace() == AddressSpace::Private;
}

void CodeMetrics::analyzeBasicBlock(const BasicBlock &Block) {
  ++NumBlocks;
  bool HasFetched = false;
  for (const Instruction &I : Block) {
    if (isFree(I) || isFreeInShaders(I))
      continue;
    HasPointerVectorElementAccess |= accessesPointerVector(I);
    if (auto *Call = dyn_cast<CallInst>(&I)) {
      countCall(*Call, /*IsLoopBody=*/false, HasFetched);
      if (!isa<IntrinsicInst>(Call)) {
        NumInsts += Call->arg_size();
        NumCalls += !Call->isInlineAsm();
      }
    }
    if (auto *Store = dyn_cast<StoreInst>(&I); Store && isPrivate(Store->getPointerOperand()))
      HasIndexedPrivateWrite = HasMemoryWriteHazard = true;
    NumLongLatencyOps += isDivision(I);
    if (isArithmetic(I))
      countArithmetic(I);
    NumVectorInsts += isa<ExtractElementInst>(I) || I.getType()->isVectorTy();
    ++NumInsts;
  }
  NumRets += isa<ReturnInst>(Block.getTerminator());
}

/// Does a branch in L decide whether Block runs?
static bool isConditional(const BasicBlock &Block, const Loop &L) {
  const BasicBlock *Before = Block.getUniquePredecessor();
  return &Block != L.getHeader() && &Block != L.getLoopLatch() && !L.isLoopExiting(&Block) &&
         Before && Before->getTerminator()->getNumSuccessors() > 1;
}

/// Arrays of up to this size become registers when their indices are known.
static constexpr uint64_t MostElements = 64;

void CodeMetrics::analyzeLoopBodyBlock(const BasicBlock &Block, const Loop &L, KnownValues &Known) {
  constexpr unsigned FreeDepth = 2;
  const Module &M = *Block.getModule();
  const bool IsConditional = isConditional(Block, L);
  auto IsKnown = [&](const Value *V) { return isa<Constant>(V) || Known.count(V); };
  bool HasFetched = false;
  ++NumBlocks;
  for (const Instruction &I : Block) {
    if (!IsConditional &&
        ((!I.isTerminator() && isComputableFromConstants(&I, Known, FreeDepth)) || isFree(I)))
      continue;
    HasPointerVectorElementAccess |= accessesPointerVector(I);
    if (auto *Insert = dyn_cast<InsertElementInst>(&I)) {
      if (!IsKnown(Insert->getOperand(2))) {
        ++NumInsts;
        HasIndexedPrivateWrite = HasMemoryWriteHazard = true;
      }
      continue;
    }
    if (auto *Extract = dyn_cast<ExtractElementInst>(&I)) {
      NumInsts += !IsKnown(Extract->getIndexOperand());
      continue;
    }
    if (auto *Select = dyn_cast<SelectInst>(&I); Select && Known.count(Select->getCondition()))
      continue;
    if (isFreeInShaders(I) || isa<AllocaInst, BitCastInst>(I))
      continue;

    if (auto *Load = dyn_cast<LoadInst>(&I)) {
      if (isPrivate(Load->getPointerOperand())) {
        HasPrivateAccess = true;
        PrivateAddressesKnown &= IsKnown(Load->getPointerOperand());
      } else if (isGraphicsModule(&M)) {
        const bool IsFetch = accessesNamedBuffer(Load);
        NumMemoryFetches += IsFetch;
        NumFetchedComponents += IsFetch;
      } else {
        NumGlobalLoads += Load->getPointerAddressSpace() == AddressSpace::Global &&
                          getTargetFeatureFlag(ChipFlag::ZF_COUNTS_GLOBAL_LOADS);
      }
      continue;
    }
    if (auto *Store = dyn_cast<StoreInst>(&I)) {
      const Value *Pointer = Store->getPointerOperand();
      if (isPrivate(Pointer)) {
        HasPrivateAccess = true;
        PrivateAddressesKnown &= IsKnown(Pointer);
        auto *Element = dyn_cast<GEPOperator>(Pointer);
        auto *Array = Element ? dyn_cast<ArrayType>(Element->getSourceElementType()) : nullptr;
        if (Array && Array->getNumElements() <= MostElements)
          HasIndexedPrivateWrite = HasMemoryWriteHazard = true;
      }
      auto *Vector = dyn_cast<FixedVectorType>(Store->getValueOperand()->getType());
      NumInsts += Vector ? Vector->getNumElements() : 1;
      continue;
    }
    if (auto *Call = dyn_cast<CallInst>(&I)) {
      countCall(*Call, /*IsLoopBody=*/true, HasFetched);
      if (!isa<IntrinsicInst>(Call)) {
        NumInsts += Call->arg_size();
        NumCalls += !Call->isInlineAsm();
      }
    }
    if (isArithmetic(I))
      countArithmetic(I);
    // An integer division takes several steps.
    NumInsts += isa<BranchInst>(I)                   ? 4
                : !isDivision(I)                     ? 1
                : I.getOpcode() == Instruction::FDiv ? 2
                                                     : 4;
  }
}

//===----------------------------------------------------------------------===//
// The analysis
//===----------------------------------------------------------------------===//

static void print(raw_ostream &OS, const CodeMetrics &M) {
  const std::pair<const char *, uint32_t> Counters[] = {
      {"instructions", M.NumInsts},
      {"blocks", M.NumBlocks},
      {"calls", M.NumCalls},
      {"samples", M.NumSamples},
      {"sampled resources", M.SampledResources.size()},
      {"components of samples with two numbers", M.NumSampleComponentsDistinctOperands},
      {"fetches", M.NumMemoryFetches},
      {"fetched components", M.NumFetchedComponents},
      {"global loads", M.NumGlobalLoads},
      {"image loads", M.NumOpenCLImageLoads},
      {"long operations", M.NumLongLatencyOps},
      {"half arithmetic", M.HalfALUCost},
      {"full arithmetic", M.FullALUCost}};
  const std::pair<const char *, bool> Facts[] = {
      {"barrier", M.HasBarrier},
      {"ballot", M.HasBallot},
      {"matrix product", M.HasCoopMatMulAdd},
      {"vector of pointers", M.HasPointerVectorElementAccess},
      {"indexed private write", M.HasIndexedPrivateWrite},
      {"write before reads", M.HasMemoryWriteHazard},
      {"image or buffer store", M.HasImageOrBufferStore},
      {"private memory", M.HasPrivateAccess},
      {"unknown private addresses", !M.PrivateAddressesKnown}};
  for (auto [Name, Count] : Counters)
    if (Count)
      OS << "  " << Count << ' ' << Name << '\n';
  for (auto [Name, IsSet] : Facts)
    if (IsSet)
      OS << "  " << Name << '\n';
}

namespace {

class CodeMetricsAnalysis : public FunctionPass {
public:
  static char ID;
  CodeMetricsAnalysis() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.setPreservesAll();
  }
  bool runOnFunction(Function &F) override;
  void releaseMemory() override { Text.clear(); }
  void print(raw_ostream &OS, const Module *) const override { OS << Text; }

private:
  std::string Text;
};

} // namespace

/// The counters that start from a constant, and what follows from them.
static void findKnownValues(const Loop &L, KnownValues &Known) {
  constexpr unsigned CounterDepth = 4;
  if (const Loop *Outer = L.getParentLoop())
    findKnownValues(*Outer, Known);
  const BasicBlock *Before = L.getLoopPreheader();
  if (!Before)
    return;
  for (const PHINode &Phi : L.getHeader()->phis()) {
    const Value *Start = Phi.getIncomingValueForBlock(Before);
    if (isa<Constant>(Start) && !isa<UndefValue>(Start))
      isComputableFromConstants(&Phi, Known, CounterDepth);
  }
}

bool CodeMetricsAnalysis::runOnFunction(Function &F) {
  releaseMemory();
  raw_string_ostream OS(Text);
  CodeMetrics Whole;
  for (const BasicBlock &Block : F)
    Whole.analyzeBasicBlock(Block);
  zgpu::print(OS, Whole);
  for (const Loop *L : getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder()) {
    KnownValues Known;
    findKnownValues(*L, Known);
    CodeMetrics Body;
    for (const BasicBlock *Block : L->blocks())
      Body.analyzeLoopBodyBlock(*Block, *L, Known);
    OS << "loop at " << L->getHeader()->getName() << ", unrolled:\n";
    zgpu::print(OS, Body);
  }
  return false;
}

char CodeMetricsAnalysis::ID = 0;
static PassEntry<CodeMetricsAnalysis> Entry("code-metrics", "Count the work of functions and loops",
                                            /*CFGOnly=*/false, /*IsAnalysis=*/true);

} // namespace zgpu
