/*
 * Fills and combines decoration records with code that Decorations.def generates, as cases in
 * apply and as assignments in merge. A copy without members is a merge into an empty record, so
 * whatever merge leaves out is missing from the copy too.
 */
#include "Frontend/SPIRV/DecorationInfo.h"

namespace zcc {

DecorationInfo DecorationInfo::copyWithoutMembers() const {
  DecorationInfo Copy;
  Copy.merge(*this);
  return Copy;
}

bool DecorationInfo::apply(uint32_t Decoration, uint32_t Value) {
  switch (Decoration) {
#define SPV_DECORATION_FLAG(Number, Name, Bit)                                                     \
  case Number:                                                                                     \
    flags |= Deco##Name;                                                                           \
    return true;
#define SPV_DECORATION_VALUE(Number, Name)                                                         \
  case Number:                                                                                     \
    this->Name = Value;                                                                            \
    return true;
#include "Frontend/SPIRV/Decorations.def"
  default:
    return false;
  }
}

// Flags only accumulate. A value from Group replaces ours unless it is None, so when two groups
// give the same decoration, the one merged last wins.
void DecorationInfo::merge(const DecorationInfo &Group) {
  flags |= Group.flags;
#define SPV_DECORATION_VALUE(Number, Name)                                                         \
  if (Group.Name != None)                                                                          \
    Name = Group.Name;
#include "Frontend/SPIRV/Decorations.def"
}

} // namespace zcc
