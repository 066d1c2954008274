//===- MadeOnce.h - Tables that are made when somebody needs them ---------===//
//
//   const StringMap<unsigned> &Numbers = madeOnce([] { return makeNumbers(); });
//
// A static variable of a function would do the same, but whoever makes it holds a lock that only
// his own frame can open. A request that runs out of memory there never comes back to it, and all
// later ones would wait for ever. Here nobody waits: when two threads make the table at the same
// time, the first one that is ready counts.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_MADEONCE_H
#define ZGPU_FOUNDATION_MADEONCE_H

#include <atomic>
#include <memory>
#include <type_traits>

namespace zgpu {

/// What Make returns, which is a lambda: each has a type of its own, and so each has its own table.
/// It lives as long as the process.
template <typename MakerT> const auto &madeOnce(MakerT Make) {
  static_assert(std::is_class_v<MakerT>, "functions of one type would share a table");
  using Table = decltype(Make());
  static std::atomic<const Table *> Made{nullptr};
  if (const Table *Known = Made.load(std::memory_order_acquire))
    return *Known;
  std::unique_ptr<const Table> New(new Table(Make()));
  const Table *Other = nullptr;
  return Made.compare_exchange_strong(Other, New.get()) ? *New.release() : *Other;
}

} // namespace zgpu

#endif
