//===- BuiltInVariables.cpp - The variables that no shader declares -------===//

#include "Symbols/BuiltInVariables.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolInfo.h"
#include "Symbols/DriverSymbols.h"

namespace zcc {

namespace {

// The columns use the names of these, and None.
namespace semantics {
using namespace zgpu::Semantic;
// Lets a row write None in its Semantic column; hasSemantics takes the 0 for a missing one.
constexpr uint8_t None = 0;
} // namespace semantics
namespace indices {
using namespace BuiltInIndex;
constexpr uint8_t None = 0;
} // namespace indices

// Being constexpr, the table can be checked by the assertions below while compiling.
constexpr BuiltInVariable Rows[] = {
#define BUILT_IN(Number, Name, Place, Width, Semantic, Index, Languages)                           \
  {Number, BuiltInPlace::Place, BuiltInWidth::Width, semantics::Semantic, indices::Index},
#include "Symbols/BuiltInVariables.def"
};

/// The first row that stands behind one with a higher number, or with its own.
constexpr unsigned findMisplaced() {
  // Comparing neighbours is enough to prove the whole order. Numbers 5, 9, 7 give 7.
  for (unsigned I = 1; I < std::size(Rows); ++I)
    if (Rows[I].Qualifier <= Rows[I - 1].Qualifier)
      return Rows[I].Qualifier;
  return 0;
}
// The binary search in findBuiltInVariable relies on this order.
static_assert(!findMisplaced(),
              "rows stand in the order of their numbers, which are all different");

constexpr bool hasSemantics() {
  for (const BuiltInVariable &Row : Rows)
    if ((Row.Place == BuiltInPlace::Input || Row.Place == BuiltInPlace::Output) && !Row.Semantic)
      return false;
  return true;
}
static_assert(hasSemantics(), "an Input or Output needs the Semantic by which the GPU knows it");

constexpr bool haveIndices() {
  for (const BuiltInVariable &Row : Rows)
    if ((Row.Place == BuiltInPlace::VaryingIn || Row.Place == BuiltInPlace::VaryingOut) &&
        !Row.Index)
      return false;
  return true;
}
static_assert(haveIndices(), "a VaryingIn or VaryingOut needs the Index by which stages match it");

} // namespace

const BuiltInVariable *findBuiltInVariable(unsigned Qualifier) {
  // Finds the first row whose number isn't below Qualifier. Numbers may have gaps, so the row must
  // still be compared: among 5, 7 and 9, a search for 8 stops at 9 and gives null. A search for 10
  // gives the end, which is tested before Row is read.
  const BuiltInVariable *Row = llvm::partition_point(
      Rows, [&](const BuiltInVariable &Row) { return Row.Qualifier < Qualifier; });
  return Row != std::end(Rows) && Row->Qualifier == Qualifier ? Row : nullptr;
}

// Callers must rule out Constant first, since it has no category and ends in llvm_unreachable.
uint32_t BuiltInVariable::getCategory() const {
  switch (Place) {
  case BuiltInPlace::Input:
  case BuiltInPlace::CodeInput:
  case BuiltInPlace::RayInput:
  case BuiltInPlace::FromDriver:
    return zgpu::LGT_BUILTIN_INPUT;
  // Unlike the other inputs without a varying, these have a category of their own.
  case BuiltInPlace::Computed:
    return zgpu::LGT_INPUT_8;
  case BuiltInPlace::VaryingIn:
    return zgpu::LGT_INTERPOLATED_VARYING;
  case BuiltInPlace::VaryingOut:
    return zgpu::LGT_VARYING;
  case BuiltInPlace::Output:
  case BuiltInPlace::CodeOutput:
  // The colours share the category of built-in outputs, although isOutput() is false for them.
  case BuiltInPlace::Color:
  case BuiltInPlace::SecondColor:
    return zgpu::LGT_BUILTIN_OUTPUT;
  case BuiltInPlace::Constant:
    break;
  }
  llvm_unreachable("a built-in constant has no symbol");
}

} // namespace zcc
