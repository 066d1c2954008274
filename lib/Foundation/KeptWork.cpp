#include "Foundation/KeptWork.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// A pass manager holds up to 200 KB, and a context at rest at most 2 MB. With seven, 11 of 12
/// pipelines find theirs when a level loads. The second number counts what these keep, too.
static constexpr size_t MostObjects = 7, MostOfAll = 13;
/// Of a shader whose objects are kept.
static constexpr unsigned MostInstructions = 1500;

static thread_local KeptWork *Current;

KeptWork *getKeptWork() { return Current; }
void setKeptWork(KeptWork *Work) { Current = Work; }

static bool isLarge(const Module &M) {
  unsigned Count = 0;
  for (const Function &F : M)
    for (const BasicBlock &Block : F)
      for (auto I = Block.begin(), End = Block.end(); I != End; ++I)
        if (++Count > MostInstructions)
          return true;
  return false;
}

std::unique_ptr<Keepable> KeptWork::take(StringRef Key) {
  auto Found = find_if(reverse(Objects), [&](const auto &Entry) { return Entry.first == Key; });
  if (Found == Objects.rend())
    return nullptr;
  std::unique_ptr<Keepable> Object = std::move(Found->second);
  Objects.erase(std::next(Found).base());
  return Object;
}

size_t KeptWork::countObjects() const {
  size_t Count = 0;
  for (const auto &Entry : Objects)
    Count += Entry.second->countObjects();
  return Count;
}

void KeptWork::keep(std::string Key, std::unique_ptr<Keepable> Object, const Module &M) {
  if (isLarge(M))
    return;
  while (!Objects.empty() &&
         (Objects.size() == MostObjects || countObjects() + Object->countObjects() > MostOfAll))
    Objects.erase(Objects.begin());
  Objects.emplace_back(std::move(Key), std::move(Object));
}

} // namespace zgpu
