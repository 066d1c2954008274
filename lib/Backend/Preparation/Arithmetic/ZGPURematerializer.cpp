//===- ZGPURematerializer.cpp - Values are computed again behind barriers -===//
//
// Barriers cut a kernel of large work groups into regions. What is computed in front of the region
// that needs most registers, and read behind it, lives through all of it. Cheap values are computed
// again instead:
//
//   %a = mul %id, 4                    %a = mul %id, 4
//   barrier                            barrier
//   ... most registers ...       =>    ... most registers ...
//   barrier                            barrier
//   use %a                             %a.remat = mul %id, 4
//                                      use %a.remat
//
// This is for kernels with groups of 512 fibers or more, where all waves of a group share the
// registers.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Arithmetic/ZGPURematerializer.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned SmallestGroup = 512; // fibers
static constexpr unsigned MostLiveRegisters = 32, MostBlocksInRegion = 6, MostRounds = 10;
static constexpr unsigned DeepestChain = 5;

//===----------------------------------------------------------------------===//
// Regions
//===----------------------------------------------------------------------===//

bool ZGPURematerializer::getRequiredWorkGroupSize(const Function &F, uint32_t &Size) {
  for (const Instruction &I : instructions(F))
    if (getIntrinsicID(&I) == Intrinsic::opencl_reqd_work_group_size) {
      Size = 1;
      for (const Value *Dimension : cast<CallInst>(I).args())
        Size *= uint32_t(cast<ConstantInt>(Dimension)->getZExtValue());
      return true;
    }
  return false;
}

/// Each barrier that all fibers pass starts a region. False unless they form a chain.
bool ZGPURematerializer::findRegionStarts(Function &F, const DominatorTree &DT) {
  SmallVector<Instruction *, 8> Barriers, Returns;
  for (BasicBlock &BB : F) {
    if (isa<ReturnInst>(BB.getTerminator()))
      Returns.push_back(BB.getTerminator());
    if (!isa<PHINode>(BB.front()))
      for (Instruction &I : BB)
        if (getIntrinsicID(&I) == Intrinsic::tessaly_barrier)
          Barriers.push_back(&I);
  }
  RegionStarts = {&F.getEntryBlock().front()};
  for (Instruction *Barrier : Barriers) {
    if (!all_of(Returns, [&](Instruction *Return) { return DT.dominates(Barrier, Return); }))
      continue;
    const BasicBlock *Block = Barrier->getParent();
    auto Place = find_if(reverse(RegionStarts), [&](Instruction *Start) {
      return Start->getParent() == Block || !DT.dominates(Block, Start->getParent());
    });
    if (Place == RegionStarts.rend() || !DT.dominates((*Place)->getParent(), Block))
      return false;
    if ((*Place)->getParent() != Block)
      RegionStarts.insert(Place.base(), Barrier);
  }
  return RegionStarts.size() >= 3;
}

bool ZGPURematerializer::buildBarrierRegions(Function &F) {
  const DominatorTree DT(F);
  if (!findRegionStarts(F, DT))
    return false;
  const PostDominatorTree PDT(F);
  const unsigned Count = RegionStarts.size();
  RegionBlocks.resize(Count);
  for (BasicBlock &BB : F) {
    unsigned Region = 0;
    for (; Region != Count; ++Region) {
      const BasicBlock *Start = RegionStarts[Region]->getParent();
      const BasicBlock *Next = Region + 1 < Count ? RegionStarts[Region + 1]->getParent() : nullptr;
      if (Start == &BB ||
          (DT.dominates(Start, &BB) && (!Next || (Next != &BB && PDT.dominates(Next, &BB)))))
        break;
    }
    if (Region == Count) // it leads to no barrier, but into an endless loop
      return false;
    RegionOf[&BB] = Region;
    RegionBlocks[Region].push_back(&BB);
  }
  return all_of(RegionBlocks, [](auto &Blocks) { return Blocks.size() <= MostBlocksInRegion; });
}

/// The registers of a value.
static unsigned countComponents(const Value &V) {
  auto *Vector = dyn_cast<FixedVectorType>(V.getType());
  return V.use_empty() || V.getType()->isVoidTy() ? 0 : Vector ? Vector->getNumElements() : 1;
}

/// How many registers live somewhere in each region.
void ZGPURematerializer::computeRegionPressure(Function &F) {
  LiveCount.assign(RegionStarts.size(), 0);
  for (const Instruction &I : instructions(F)) {
    unsigned First = getRegion(I), Last = First;
    for (const User *U : I.users()) {
      const unsigned Region = getRegion(*cast<Instruction>(U));
      First = std::min(First, Region);
      Last = std::max(Last, Region);
    }
    for (unsigned Region = First; Region <= Last; ++Region)
      LiveCount[Region] += countComponents(I);
  }
}

//===----------------------------------------------------------------------===//
// What may be computed again
//===----------------------------------------------------------------------===//

/// Does V always give the same, as long as its operands do?
static bool isRepeatable(const Instruction &I) {
  if (I.getType()->isFloatingPointTy())
    return false;
  if (auto *Load = dyn_cast<LoadInst>(&I)) {
    if (Load->getMetadata(ModuleName::ReadOnlyGlobalUniformLoad))
      return true;
    const Value *Base = Load->getPointerOperand();
    if (auto *Address = dyn_cast<GEPOperator>(Base))
      Base = Address->getPointerOperand();
    // Other fibers write to shared variables between the barriers.
    auto *Global = dyn_cast<GlobalVariable>(Base);
    return Load->isSimple() && Global &&
           (Global->isConstant() || Global->getAddressSpace() == AddressSpace::Constant);
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::not_intrinsic:
    break;
  case Intrinsic::opencl_get_global_id:
  case Intrinsic::opencl_get_local_id:
  case Intrinsic::opencl_get_local_linear_id:
  case Intrinsic::zgpu_calc_addr:
  case Intrinsic::zgpu_fget_sc_reg:
  case Intrinsic::zgpu_iget_sc_reg:
  case Intrinsic::zgpu_load_readonly_memory:
  case Intrinsic::zgpu_local_addr_calc:
  case Intrinsic::zgpu_rp_launchid:
  case Intrinsic::zgpu_rp_launchsize:
    return true;
  case Intrinsic::zgpu_load_uav: {
    // What the texture unit may fetch as well doesn't change while the kernel runs.
    constexpr uint32_t ReadOnlyBuffer = 2;
    const MDNode *Mark = I.getMetadata(ModuleName::BalanceCandidate);
    return Mark && getBalanceCandidateInfo(Mark).Kind == ReadOnlyBuffer;
  }
  default: {
    auto &Call = cast<CallBase>(I);
    return isCreateMapCall(&I) ||
           (Call.getCalledFunction() && canConstantFoldCallTo(&Call, Call.getCalledFunction()));
  }
  }
  return isa<BinaryOperator>(I) || isa<CastInst>(I) || isa<GetElementPtrInst>(I) ||
         isa<CmpInst>(I) || isa<SelectInst>(I) || isa<ExtractElementInst>(I) ||
         isa<InsertElementInst>(I) || isa<ShuffleVectorInst>(I) || isa<ExtractValueInst>(I);
}

/// Can V be computed at the start of Region? Count grows by the registers of what it takes.
bool ZGPURematerializer::canRematerialize(Instruction &V, unsigned Depth, unsigned Region,
                                          unsigned &Count, const CopyMap &Copies) {
  if (Depth > DeepestChain)
    return false;
  if (Copies.count(&V))
    return true;
  Count += countComponents(V);
  if (auto Known = RematVerdict.find(&V); Known != RematVerdict.end())
    return Known->second;
  const bool Verdict =
      isRepeatable(V) && all_of(V.operands(), [&](const Use &U) {
        auto *Operand = dyn_cast<Instruction>(U);
        if (!Operand)
          return isa<Constant>(U);
        const unsigned From = getRegion(*Operand);
        return From == Region ||
               (From < Region && canRematerialize(*Operand, Depth + 1, Region, Count, Copies));
      });
  return RematVerdict[&V] = Verdict;
}

Instruction *ZGPURematerializer::rematerialize(Instruction &V, Instruction &InsertPoint,
                                               CopyMap &Copies, unsigned Region) {
  if (Instruction *Copy = Copies.lookup(&V))
    return Copy;
  assert(!isa<AllocaInst>(V) && "Alloca should not appear in rematerialization chain");
  Instruction *Copy = V.clone();
  if (V.hasName())
    Copy->setName(V.getName() + (V.getName().endswith(".") ? "remat" : ".remat"));
  for (Use &U : Copy->operands())
    if (auto *Operand = dyn_cast<Instruction>(U); Operand && getRegion(*Operand) != Region)
      U = rematerialize(*Operand, InsertPoint, Copies, Region);
  Copy->insertBefore(&InsertPoint);
  Copies[&V] = Copy;
  return Copy;
}

//===----------------------------------------------------------------------===//
// The transformation
//===----------------------------------------------------------------------===//

/// From this region on the copies are read.
void ZGPURematerializer::updateAfterRegion(const CopyMap &Copies) {
  for (auto [Value, Copy] : Copies)
    Value->replaceUsesWithIf(Copy, [&, Copy = Copy](const Use &U) {
      auto *Reader = cast<Instruction>(U.getUser());
      return Reader != Copy && getRegion(*Reader) >= getRegion(*Copy);
    });
}

/// Values from regions in front of Peak that Region reads.
bool ZGPURematerializer::processRegion(unsigned Region, unsigned Peak) {
  BasicBlock *Start = RegionStarts[Region]->getParent();
  Instruction &InsertPoint = Start->front();
  CopyMap Copies;
  unsigned Estimate = LiveCount[Region];
  bool Changed = false;
  for (BasicBlock *BB : RegionBlocks[Region])
    for (Instruction &I : *BB)
      for (Use &U : I.operands()) {
        auto *V = dyn_cast<Instruction>(U);
        unsigned Count = 0;
        if (!V || getRegion(*V) >= Peak || !canRematerialize(*V, 0, Region, Count, Copies))
          continue;
        const unsigned New = Estimate + Count - countComponents(*V);
        if (New >= MostLiveRegisters)
          continue;
        U = rematerialize(*V, InsertPoint, Copies, Region);
        Estimate = New;
        Changed = true;
      }
  if (Changed) // else the copies would be merged with their originals
    Start->getTerminator()->setMetadata(ModuleName::DisableCse,
                                        MDNode::get(Start->getContext(), {}));
  updateAfterRegion(Copies);
  return Changed;
}

bool ZGPURematerializer::run(Function &F) {
  constexpr unsigned KernelType = 7;
  uint32_t Size;
  const Module *M = F.getParent();
  if (!isForeignModule(M) || getShaderLangFirstElement(M) != KernelType ||
      !getRequiredWorkGroupSize(F, Size) || Size < SmallestGroup || !buildBarrierRegions(F))
    return false;
  computeRegionPressure(F);
  bool Changed = false;
  for (unsigned Round = 0; Round != MostRounds; ++Round) {
    const unsigned Peak =
        std::max_element(LiveCount.begin() + 1, LiveCount.end()) - LiveCount.begin();
    if (LiveCount[Peak] <= MostLiveRegisters)
      break;
    bool ChangedHere = false;
    for (unsigned Region = Peak + 1; Region < RegionStarts.size(); ++Region)
      if (processRegion(Region, Peak)) {
        computeRegionPressure(F);
        ChangedHere = true;
      }
    if (!ChangedHere)
      break;
    Changed = true;
  }
  return Changed;
}

} // namespace zgpu
