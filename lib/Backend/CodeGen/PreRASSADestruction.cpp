//===- PreRASSADestruction.cpp - When does machine code leave SSA form? ---===//
//
// The global allocator can take code in SSA form. Leaving it first pays for shaders
// with many PHIs on critical edges, as long as the copies don't make it spill, and no
// arrays are among them: in SSA form all values of an array find the same registers.
// Here the IR tells, by counts and thresholds that were measured on shaders.
//
//===----------------------------------------------------------------------===//

#include "Backend/CodeGen/CompileOptionsSetup.h"
#include "Backend/Target/BackendSwitches.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/VectorLength.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/Debug.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zgpu {

namespace {

class ModuleStatistics {
public:
  explicit ModuleStatistics(const Module &M) {
    if (const NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput))
      for (const MDNode *Node : Outputs->operands())
        if (auto *Var = getListedVariable(Node))
          OutputSymbols.insert(Var);
    for (const Function &F : M)
      for (const BasicBlock &BB : F)
        scan(BB);
  }

  bool hasLimitation() const {
    return HasSwitch || HasFence || HasBarrier || HasKill || HasPHIOutput || HasArrayPHI;
  }
  double getPHICERate() const {
    return rate(CriticalEdgePHIAccessCount, NonCriticalEdgePHIAccessCount);
  }
  double getCERate() const { return rate(CriticalEdgeCount, NonCriticalEdgeCount); }

  bool isUnlikelyToSpill() const {
    unsigned MaxIncoming = MaxVectorSize > 49 ? (DynIdxAccessCount > 349 ? 144 : 166)
                                              : (DynIdxAccessCount > 239 ? 160 : 183);
    return MaxPHIAccessCountPerBB < 193 && DynIdxAccessCount < 384 && TotalVectorCreated < 50 &&
           MaxBigVecPHICountPerBB < 8 && PHIIncomingCount < MaxIncoming;
  }
  bool isLikelyToSpill() const {
    return (MaxPHIAccessCountPerBB >= 69 && (PHIIncomingCount > 99 || DynIdxAccessCount > 197)) ||
           MaxStoresPerBB > 1839;
  }

  bool favoursDestruction() const {
    return !hasLimitation() && MultiUseCompareCount <= 5 && CriticalEdgePHIAccessCount >= 4 &&
           CriticalEdgeCount >= 2 && getPHICERate() > 0.3 && getCERate() > 0.1 &&
           isUnlikelyToSpill() && !isLikelyToSpill();
  }

  void print(raw_ostream &OS) const {
    OS << " CriticalEdgePHIAccessCount: " << CriticalEdgePHIAccessCount
       << " NonCriticalEdgePHIAccessCount: " << NonCriticalEdgePHIAccessCount
       << " PHIIncomingCount: " << PHIIncomingCount << " CriticalEdgeCount: " << CriticalEdgeCount
       << " NonCriticalEdgeCount: " << NonCriticalEdgeCount
       << format(" PHI CE Rate: %2.2f%%", getPHICERate() * 100)
       << format(" CE Rate: %2.2f%%", getCERate() * 100)
       << " TotalVectorCreated: " << TotalVectorCreated
       << " MaxPHIAccessCountPerBB: " << MaxPHIAccessCountPerBB
       << " MaxVectorSize: " << MaxVectorSize
       << " MaxBigVecPHICountPerBB: " << MaxBigVecPHICountPerBB
       << " MultiUseCompareCount: " << MultiUseCompareCount
       << " DynIdxAccessCount: " << DynIdxAccessCount
       << " HeuristicNoSpill: " << isUnlikelyToSpill()
       << " HeuristicProbablySpill: " << isLikelyToSpill() << " HasLimitation: " << hasLimitation()
       << " HasPHIOutput: " << HasPHIOutput;
  }

private:
  static double rate(unsigned Part, unsigned Rest) {
    return Part + Rest ? double(Part) / (double(Part) + Rest) : 0;
  }

  void scan(const BasicBlock &BB) {
    unsigned PHIAccesses = 0, BigPHIs = 0, Stores = 0;
    for (const Instruction &I : BB) {
      if (auto *PHI = dyn_cast<PHINode>(&I)) {
        PHIAccesses += getVectorLength(PHI->getType());
        BigPHIs += PHI->getType()->isVectorTy() && getVectorLength(PHI->getType()) >= 16;
        scanPHI(*PHI);
      } else if (I.isTerminator()) {
        for (unsigned N = 0, E = I.getNumSuccessors(); N != E; ++N)
          ++(isCriticalEdge(&I, N) ? CriticalEdgeCount : NonCriticalEdgeCount);
        HasSwitch |= isa<SwitchInst>(I);
      } else if (isa<CmpInst>(I)) {
        MultiUseCompareCount += !I.hasOneUse();
      } else if (isa<FenceInst>(I)) {
        HasFence = true;
      } else if (isa<ExtractElementInst, InsertElementInst>(I)) {
        scanElementAccess(I);
      } else if (auto *Call = dyn_cast<CallInst>(&I)) {
        Stores += scanCall(*Call);
      }
    }
    MaxPHIAccessCountPerBB = std::max(MaxPHIAccessCountPerBB, PHIAccesses);
    MaxBigVecPHICountPerBB = std::max(MaxBigVecPHICountPerBB, BigPHIs);
    MaxStoresPerBB = std::max(MaxStoresPerBB, Stores);
  }

  void scanPHI(const PHINode &PHI) {
    PHIIncomingCount += PHI.getNumIncomingValues();
    for (const BasicBlock *From : PHI.blocks()) {
      bool IsCritical = isCriticalEdge(From->getTerminator(), PHI.getParent());
      (IsCritical ? CriticalEdgePHIAccessCount : NonCriticalEdgePHIAccessCount) +=
          getVectorLength(PHI.getType());
    }
  }

  /// Loops carry arrays as a whole or element by element.
  static bool hasPHI(const Value *Array) {
    while (auto *Element = dyn_cast<InsertElementInst>(Array)) {
      if (isa<PHINode>(Element->getOperand(1)))
        return true;
      Array = Element->getOperand(0);
    }
    return isa<PHINode>(Array);
  }

  void scanElementAccess(const Instruction &I) {
    bool IsExtract = isa<ExtractElementInst>(I);
    if (isa<ConstantInt>(I.getOperand(IsExtract ? 1 : 2)))
      return;
    unsigned Width = getVectorLength(IsExtract ? I.getOperand(0)->getType() : I.getType());
    DynIdxAccessCount += Width;
    HasArrayPHI |= hasPHI(I.getOperand(0));
    MaxVectorSize = std::max(MaxVectorSize, Width);
  }

  /// Returns whether the call stores a constant into a buffer.
  bool scanCall(const CallInst &Call) {
    unsigned ID = getIntrinsicID(&Call);
    if (Intrinsic::isCreateMapIntrinsic(ID))
      TotalVectorCreated += getVectorLength(Call.getType());
    HasBarrier |= ID == Intrinsic::tessaly_barrier;
    HasKill |= ID == Intrinsic::zgpu_kill;
    if ((ID == Intrinsic::zgpu_global_fset_reg || ID == Intrinsic::zgpu_global_iset_reg) &&
        isa<PHINode>(Call.getArgOperand(1)))
      HasPHIOutput |= isOutput(Call.getArgOperand(0));
    if (ID != Intrinsic::zgpu_store_uav)
      return false;
    auto *Stored = dyn_cast<Constant>(Call.getArgOperand(4));
    return Stored && !isa<ConstantAggregateZero>(Stored);
  }

  bool isOutput(const Value *Place) const {
    return isa<Constant>(Place) &&
           OutputSymbols.count(dyn_cast<GlobalVariable>(Place->stripPointerCasts()));
  }

  SmallPtrSet<const GlobalVariable *, 32> OutputSymbols;
  bool HasSwitch = false, HasFence = false, HasBarrier = false, HasKill = false;
  bool HasPHIOutput = false;
  bool HasArrayPHI = false;

  // Accesses count the elements of vectors.
  unsigned CriticalEdgePHIAccessCount = 0, NonCriticalEdgePHIAccessCount = 0;
  unsigned PHIIncomingCount = 0;
  unsigned CriticalEdgeCount = 0, NonCriticalEdgeCount = 0;
  unsigned TotalVectorCreated = 0;
  unsigned MaxPHIAccessCountPerBB = 0, MaxBigVecPHICountPerBB = 0, MaxStoresPerBB = 0;
  unsigned MultiUseCompareCount = 0;
  unsigned MaxVectorSize = 0, DynIdxAccessCount = 0; ///< of accesses by a variable index
};

} // namespace

static unsigned countOperands(const Module &M, StringRef Name) {
  const NamedMDNode *List = M.getNamedMetadata(Name);
  return List ? List->getNumOperands() : 0;
}

/// Appends the reason to Report.
static bool decide(const Module &M, raw_ostream &Report) {
  if (BackendSwitch::ForcePreRASSADestruction) {
    Report << " Enable Pre-RA SSA Destrcution (Forced)\n";
    return true;
  }
  if (getShaderLangFirstElement(&M) == ShaderType::Compute) {
    Report << " Disable Pre-RA SSA Destrcution (CS)\n";
    return false;
  }
  if (countOperands(M, ModuleName::SymbolsOutput) > 32) {
    Report << " Disable Pre-RA SSA Destrcution (Number of Outputs > 32)\n";
    return false;
  }
  if (countOperands(M, ModuleName::SymbolsInput) >= 28) {
    Report << " Disable Pre-RA SSA Destrcution (Number of Inputs >= 28)\n";
    return false;
  }

  ModuleStatistics Statistics(M);
  Statistics.print(Report);
  bool Enable = BackendSwitch::EnablePreRASSADestruction &&
                getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING) &&
                Statistics.favoursDestruction();
  Report << (Enable ? " Enable Pre-RA SSA Destrcution\n" : " Disable Pre-RA SSA Destrcution\n");
  return Enable;
}

bool decidePreRASSADestruction(const Module &M) {
  std::string Text;
  raw_string_ostream Report(Text);
  Report << "Module: '" << M.getModuleIdentifier() << "'";
  bool Enable = decide(M, Report);
  if (BackendSwitch::VerbosePreRASSADestruction)
    dbgs() << Report.str();
  return Enable;
}

} // namespace zgpu
