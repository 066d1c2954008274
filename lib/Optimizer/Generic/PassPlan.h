//===- PassPlan.h - Pipelines whose pass managers are kept ----------------===//
//
// To LLVM it's as much work to plan a pipeline as to run it on a small shader: which
// analyses are there, and how long each must live. So a thread keeps the managers of
// the last plans and runs them on its next modules.
//
//   PassPlan Plan;
//   Plan.add(createDeadCodePass);
//   Plan.add([MostRounds] { return createInstructionCombiningPass(MostRounds); });
//   runPasses(Plan, M);
//
// Two plans are the same when they make the same passes from the same values. So whatever
// shapes a pass must be a value that its maker holds, and no pass of a plan may remember
// anything of a module behind its run.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_PASSPLAN_H
#define ZGPU_OPTIMIZER_GENERIC_PASSPLAN_H

#include "llvm/ADT/SmallString.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/LegacyPassManager.h"
#include <functional>
#include <type_traits>

namespace zgpu {

class PassPlan {
public:
  /// Make is a function without parameters, or a lambda that holds only plain values.
  template <typename Maker> void add(Maker Make) {
    static const char Kind = 0;
    note(&Kind);
    if constexpr (!std::is_empty_v<Maker>) {
      static_assert(std::has_unique_object_representations_v<Maker>);
      note(Make);
    }
    Makers.push_back([Make]() -> llvm::Pass * { return Make(); });
  }

  /// Makes the passes and gives them to PM.
  void addTo(llvm::legacy::PassManagerBase &PM) const;
  size_t size() const { return Makers.size(); }

private:
  friend bool runPasses(const PassPlan &Plan, llvm::Module &M);

  template <typename T> void note(const T &Value) {
    Key.append(llvm::StringRef(reinterpret_cast<const char *>(&Value), sizeof(T)));
  }

  llvm::SmallString<1024> Key;
  llvm::SmallVector<std::function<llvm::Pass *()>, 64> Makers;
};

/// Runs the passes of the plan on M, as a GpuPassManager does.
bool runPasses(const PassPlan &Plan, llvm::Module &M);

} // namespace zgpu

#endif
