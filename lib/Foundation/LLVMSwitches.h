//===- LLVMSwitches.h - LLVM's own switches, for the time of a compile ----===//
//
// They belong to the process, which may use LLVM for other things too. So what we change
// is put back as soon as no thread compiles any more.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_LLVMSWITCHES_H
#define ZGPU_FOUNDATION_LLVMSWITCHES_H

#include "Foundation/Entry.h"
#include <cstdint>

namespace zgpu {

/// While one lives, LLVM's passes have the settings that all our compiles need. They nest.
class WorkingSwitches final : Hold {
public:
  WorkingSwitches();
  ~WorkingSwitches() { giveBack(); }

private:
  void giveBack() override;
  bool IsMade = false;
};

/// Another number as soon as a request has changed LLVM's switches, or has put them back.
uint64_t getSwitchesState();
void noteSwitchesChange();

} // namespace zgpu

#endif
