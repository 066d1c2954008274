//===- SystemValues.cpp - Where a shader has its variables ----------------===//

#include "Metadata/Records/SystemValues.h"
#include "Foundation/LocationField.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Finds shader variables in the symbol tables of an object and turns their packed places into flat
// component numbers, four to a register. SystemValues collects results with bitwise or: once one
// of them is a failure, findAll returns nothing and getRegister gives NoRegister, so a caller can
// make several queries and check the result once at the end. The free functions only calculate and
// touch no shared state.
static uint32_t getComponent(const ZGPUObjSymbol &Symbol) {
  return Symbol.location >> LocationField::Component & 3;
}

uint32_t getVirtualRegister(const ZGPUObjSymbol &Symbol) {
  return Symbol.location & LocationField::Location;
}

uint32_t getVirtualRegisterAndComponent(const ZGPUObjSymbol &Symbol) {
  return getVirtualRegister(Symbol) * 4 + getComponent(Symbol);
}

uint32_t getVPCIndex(const ZGPUObjSymbol &Symbol) {
  // A place from the linker is used as it stands. Without one, the virtual register and component
  // decide: register 2, component 1 gives 2 * 4 + 1 = 9.
  return Symbol.location & LocationField::HasVPCPlace
             ? Symbol.location >> LocationField::VPCPlace & 0xFF
             : getVirtualRegisterAndComponent(Symbol);
}

// An empty mask must not count as 32 unused components, which is what countTrailingZeros makes of
// 0. Mask 0xC gives 2.
uint32_t countUnusedLowComponents(uint32_t Mask) { return Mask ? countTrailingZeros(Mask) : 0; }

uint32_t getVPCIndexOfX(const ZGPUObjSymbol &Symbol) {
  return getVPCIndex(Symbol) - countUnusedLowComponents(Symbol.componentMask);
}

uint32_t getPhysicalRegister(const ZGPUObjSymbol &Symbol, bool OfX) {
  if (Symbol.registerClass == SymbolIsInterpolated)
    return NoRegister;
  uint32_t Register = Symbol.firstRegister * 4 + Symbol.swizzle[0];
  if (!OfX)
    return Register;
  // Steps back to the first component. With firstRegister 1, swizzle[0] 2, mask 0xC and no place
  // from the linker, 6 - 2 = 4.
  return Register - (Symbol.location & LocationField::HasVPCPlace
                         ? getComponent(Symbol)
                         : countUnusedLowComponents(Symbol.componentMask));
}

void SystemValues::fail(const char *Message, uint32_t With) {
  Context.report(Message);
  Result |= With;
}

SystemValues::Symbols SystemValues::findAll(std::initializer_list<uint32_t> Semantics,
                                            SectionType Section) {
  Symbols Found;
  if (failed())
    return Found;
  ObjectSection Table;
  Result |= Context.getSection(Section, Table);
  for (uint32_t I = 0; !failed() && I != Table.size(); ++I) {
    auto Symbol = Table.get<ZGPUObjSymbol>(I);
    // With a stream set, arraySize is read as the stream's number.
    if (is_contained(Semantics, Symbol.type) && (!Stream || *Stream == Symbol.arraySize))
      Found.push_back(Symbol);
  }
  return Found;
}

std::optional<ZGPUObjSymbol> SystemValues::find(uint32_t Semantic, Sections In) {
  for (SectionType Section : In) {
    Symbols Found = findAll({Semantic}, Section);
    // Outside strict mode duplicates are accepted and the first one in the table wins.
    if (Found.size() > 1 && Context.strictMetadata) {
      fail("Too many symbols found in table, expected a single symbol entry.\n");
      return std::nullopt;
    }
    if (!Found.empty())
      return Found.front();
  }
  return std::nullopt;
}

uint32_t SystemValues::getRegister(const ZGPUObjSymbol &Symbol, bool OfX, bool WantsHalf) {
  if (failed())
    return NoRegister;
  bool IsHalf = Symbol.registerClass == SymbolInHalfGPR;
  if (IsHalf == WantsHalf || !Context.strictMetadata)
    return getPhysicalRegister(Symbol, OfX);
  fail(WantsHalf ? "Expected half precision type for symbol, error in compiler-generated "
                   "metadata.\n"
                 : "Expected full precision type for symbol, error in compiler-generated "
                   "metadata.\n");
  return NoRegister;
}

uint32_t SystemValues::getFullRegister(const ZGPUObjSymbol &Symbol, bool OfX) {
  return getRegister(Symbol, OfX, /*WantsHalf=*/false);
}

uint32_t SystemValues::getHalfRegister(const ZGPUObjSymbol &Symbol, bool OfX) {
  return getRegister(Symbol, OfX, /*WantsHalf=*/true);
}

} // namespace zcc
