#include "Optimizer/Generic/PassPlan.h"
#include "Foundation/Chips.h"
#include "Foundation/KeptWork.h"
#include "Foundation/LLVMSwitches.h"
#include "Optimizer/Generic/PassRunner.h"
#include "llvm/Analysis/AssumptionCache.h"

using namespace llvm;

namespace zgpu {

namespace {

struct KeptManager : Keepable {
  GpuPassManager PM;
  AssumptionCacheTracker *Assumptions = new AssumptionCacheTracker;
  const size_t PassCount;
  explicit KeptManager(const PassPlan &Plan) : PassCount(Plan.size()) {
    PM.add(Assumptions);
    Plan.addTo(PM);
  }
  size_t getKilobytes() const override { return 20 + PassCount; }
};

} // namespace

void PassPlan::addTo(legacy::PassManagerBase &PM) const {
  for (const auto &Make : Makers)
    PM.add(Make());
}

bool runPasses(const PassPlan &Plan, Module &M) {
  KeptWork *Kept = getKeptWork();
  if (!Kept || !GpuPassManager::isLasting()) {
    GpuPassManager PM;
    Plan.addTo(PM);
    return runPasses(PM, M);
  }
  // LLVM's switches and the chip shape passes, too.
  const uint64_t State[] = {getSwitchesState(), getTargetFeatures().getChipId()};
  std::string Key(reinterpret_cast<const char *>(State), sizeof(State));
  Key += Plan.Key;
  std::unique_ptr<Keepable> Object = Kept->take(Key);
  if (!Object)
    Object = std::make_unique<KeptManager>(Plan);
  auto &Manager = static_cast<KeptManager &>(*Object);
  const bool Changed = runPasses(Manager.PM, M);
  Manager.Assumptions->releaseMemory(); // else it follows the module until that one's end
  Kept->keep(std::move(Key), std::move(Object), M);
  return Changed;
}

} // namespace zgpu
