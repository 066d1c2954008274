//===- Replay.h - Requests of a log, sent to the compiler once more -------===//

#ifndef ZCC_TOOL_REPLAY_H
#define ZCC_TOOL_REPLAY_H

#include "RequestLog.h"
#include "zcc/LoadZCC.h"
#include "llvm/ADT/ArrayRef.h"

namespace zgpu {

/// Who takes the compiler's messages and gives it memory.
struct DriverCallbacks {
  uint64_t Handle;
  zcc::PrintCallback *Print;
  zcc::AllocateCallback *Allocate;
  zcc::FreeCallback *Free;
};

/// A context like the one in the log. It answers questions as the driver there did.
class ReplayContext {
public:
  ReplayContext(const LoggedContext &Logged, const DriverCallbacks &Driver);
  ~ReplayContext();
  ReplayContext(const ReplayContext &) = delete;
  ReplayContext &operator=(const ReplayContext &) = delete;

  /// Others come behind the logged options, and replace them where both say something. What a
  /// driver wants back isn't in a log: it must be among them.
  uint32_t run(const LoggedRequest &Request, llvm::ArrayRef<zcc::OptionTag> Others);

private:
  static void print(uint64_t Handle, const char *Text);
  static void *allocate(uint64_t Handle, uint64_t Size, uint32_t Kind, const void *Source,
                        uint64_t *Allocation);
  static void free(uint64_t Handle, uint32_t Kind, uint64_t Allocation);
  static void answerLimit(uint64_t Handle, uint32_t Id, zcc::ShaderLimitQuery *Query);

  zcc::ZccInterface Compiler;
  void *Context = nullptr;
  const LoggedContext Logged;
  const DriverCallbacks Driver;
};

/// Does this option say where a result goes?
bool isForResults(uint32_t Tag);

/// Some options of a request, in lists of their stages.
class SelectedOptions {
public:
  SelectedOptions(llvm::ArrayRef<zcc::OptionTag> Request, bool isSelected(uint32_t Tag));
  llvm::ArrayRef<zcc::OptionTag> get() const { return Options; }

private:
  struct StageList {
    std::vector<zcc::OptionTag> Options;
    zcc::TagList List;
  };
  std::vector<std::unique_ptr<StageList>> Stages;
  std::vector<zcc::OptionTag> Options;
};

} // namespace zgpu

#endif
