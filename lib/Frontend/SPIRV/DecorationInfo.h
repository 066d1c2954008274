//===- DecorationInfo.h - What a module says about an id or a member -------===//

#ifndef ZCC_FRONTEND_SPIRV_DECORATIONINFO_H
#define ZCC_FRONTEND_SPIRV_DECORATIONINFO_H

#include "llvm/ADT/DenseMap.h"
#include <cstdint>
#include <memory>

namespace zcc {

enum Decoration : uint32_t {
#define SPV_DECORATION_FLAG(Number, Name, Bit) Decoration##Name = Number,
#define SPV_DECORATION_VALUE(Number, Name) Decoration##Name = Number,
#include "Frontend/SPIRV/Decorations.def"
};

/// Decorations without a value, as bits of DecorationInfo::flags.
enum DecorationFlag : uint32_t {
#define SPV_DECORATION_FLAG(Number, Name, Bit) Deco##Name = 1u << Bit,
#include "Frontend/SPIRV/Decorations.def"
  /// Others may write there while an invocation waits for them, so each read is one.
  DecoWatched = DecoVolatile | DecoCoherent
};

struct DecorationInfo {
  /// What a value is that the module doesn't give.
  static constexpr uint32_t None = ~0u;

  uint32_t flags = 0;
#define SPV_DECORATION_VALUE(Number, Name) uint32_t Name = None;
#include "Frontend/SPIRV/Decorations.def"

  /// The members of a struct, by their index.
  llvm::DenseMap<uint32_t, std::unique_ptr<DecorationInfo>> members;

  bool has(uint32_t Flags) const { return flags & Flags; }
  uint32_t getIndex() const { return Index == None ? 0 : Index; }
  uint32_t getDescriptorSet() const { return DescriptorSet == None ? 0 : DescriptorSet; }

  const DecorationInfo *findMember(uint32_t Member) const {
    auto Found = members.find(Member);
    return Found == members.end() ? nullptr : Found->second.get();
  }
  DecorationInfo &getMember(uint32_t Member) {
    std::unique_ptr<DecorationInfo> &Info = members[Member];
    if (!Info)
      Info = std::make_unique<DecorationInfo>();
    return *Info;
  }

  /// What belongs to this record alone, without the members.
  DecorationInfo copyWithoutMembers() const;

  /// Sets one decoration. False for those that we don't keep.
  bool apply(uint32_t Decoration, uint32_t Value);
  /// Adds all that Group says.
  void merge(const DecorationInfo &Group);
};

} // namespace zcc

#endif
