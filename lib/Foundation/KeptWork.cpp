#include "Foundation/KeptWork.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Of all that a context keeps. A level needs twenty pipelines, and nearly all of them stay.
/// Objects grow a little with the shaders that they have seen.
static constexpr size_t MostKilobytes = 1700;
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

size_t KeptWork::getKilobytes() const {
  size_t Sum = 0;
  for (const auto &Entry : Objects)
    Sum += Entry.second->getKilobytes();
  return Sum;
}

void KeptWork::keep(std::string Key, std::unique_ptr<Keepable> Object, const Module &M) {
  if (isLarge(M))
    return;
  while (!Objects.empty() && getKilobytes() + Object->getKilobytes() > MostKilobytes)
    Objects.erase(Objects.begin());
  Objects.emplace_back(std::move(Key), std::move(Object));
}

} // namespace zgpu
