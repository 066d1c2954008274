//===- Symbol.cpp - A variable as front ends describe it -------------------===//

#include "Symbols/Symbol.h"
#include "llvm/ADT/STLExtras.h"
#include <cassert>

using namespace llvm;

namespace zcc {

/// The blocks that nobody has declared: $NamedConstantUBO and $DefaultUBO.
static bool isImplicitUniformBlock(const SymbolType &Type, unsigned Identifier) {
  return Type.qualifier == EvqUniformBuffer && (Identifier == 14 || Identifier == 15);
}

Symbol::Symbol(const SymbolType &Type, unsigned Identifier)
    : type(Type), symbolID(Identifier), qualifier(Type.qualifier), formatCode(Type.format) {
  assert(type.precision != EvpqUndefined && "a symbol without a precision");
  if (type.isArray() && !isImplicitUniformBlock(type, Identifier))
    flags |= SymbolFlag::isArray;
  // Blocks of these layouts count as active from the start, which isInAssignedBlock relies on.
  if (type.blockLayout == BlockLayout::Shared || type.blockLayout == BlockLayout::Std140)
    flags |= SymbolFlag::isActive;
  if (type.isPrecise)
    flags |= SymbolFlag::isPrecise;
  if (type.isInvariant)
    flags |= SymbolFlag::isInvariant;
}

// A Location of -1 means none was given; the qualifier flag is then left as it is.
void Symbol::setLocation(int Location, int Component) {
  if (Location == -1) {
    location = NoLocation;
    component = Component == -1 ? -1 : Component & 15;
    return;
  }
  // As unsigned, other negative values become huge and are cut to NoLocation - 1, so a given
  // location never reads as a missing one.
  location = std::min<uint32_t>(Location, NoLocation - 1); // still beyond every limit
  // With a location, a missing component means 0; without one it stays -1.
  component = Component == -1 ? 0 : Component & 15;
  flags |= SymbolFlag::hasLocationQualifier;
}

// The symbol must lie in a root uniform or a uniform block. The uniform is asked first and counts
// by its location, the block by its binding, where ~0u means none.
bool Symbol::isInAssignedBlock() const {
  if (m_container) {
    assert(m_container->has(SymbolFlag::isRootUniform) && "the symbol lies in no uniform");
    return m_container->has(SymbolFlag::isActive) || m_container->location != NoLocation;
  }
  assert(m_containingUBO != nullptr && "the symbol lies in no uniform block");
  return m_containingUBO->has(SymbolFlag::isActive) || m_containingUBO->binding != ~0u;
}

} // namespace zcc
