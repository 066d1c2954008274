//===- KeptWork.h - What the next compile needn't make again --------------===//
//
// Some work doesn't depend on the shader: pass managers, the target machine. What comes of it stays
// with the driver's context, for one request at a time.
//
// Who needs such an object takes it out, and gives it back when all went well. So a failed check
// never leaves one behind that has done half of its work.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_KEPTWORK_H
#define ZGPU_FOUNDATION_KEPTWORK_H

#include "llvm/ADT/StringRef.h"
#include <memory>
#include <string>
#include <vector>

namespace llvm {
class Module;
}

namespace zgpu {

/// An object that can be kept.
class Keepable {
public:
  virtual ~Keepable() = default;
  /// About what it holds between two shaders, with all that it keeps itself.
  virtual size_t getKilobytes() const = 0;
};

class KeptWork {
public:
  /// The object that was kept under this key, or null. Nobody else has it from now on.
  std::unique_ptr<Keepable> take(llvm::StringRef Key);
  /// Keeps an object that has worked on M, and gives up those that haven't been used for longest
  /// when they hold much. What a large shader has filled isn't kept: passes hold on to their
  /// memory.
  void keep(std::string Key, std::unique_ptr<Keepable> Object, const llvm::Module &M);

  size_t getKilobytes() const;

private:
  /// The last one that was used stands last.
  std::vector<std::pair<std::string, std::unique_ptr<Keepable>>> Objects;
};

/// Empties a member of a pass. Passes are kept, and clear() holds on to the memory.
template <typename T> void release(T &Member) { Member = T(); }

/// What the thread's context keeps; null where nobody will come back for it.
KeptWork *getKeptWork();
void setKeptWork(KeptWork *Work);

/// Lets a step keep its objects elsewhere.
class KeptWorkScope {
public:
  explicit KeptWorkScope(KeptWork *Work) { setKeptWork(Work); }
  ~KeptWorkScope() { setKeptWork(Former); }
  KeptWorkScope(const KeptWorkScope &) = delete;
  KeptWorkScope &operator=(const KeptWorkScope &) = delete;

private:
  KeptWork *const Former = getKeptWork();
};

} // namespace zgpu

#endif
