//===- CapturedVaryings.cpp - Outputs that transform feedback writes ------===//

#include "Symbols/CapturedVaryings.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

namespace {

/// The key by which a driver finds a record.
StringRef getKey(const GL_SYMBOL &Symbol, bool PlainName) {
  return !PlainName && Symbol.has(RecordFlag::IOBlock) ? Symbol.getBlockName() : Symbol.getName();
}

/// "lights[1].m[5]" is lights.m and 1, 5.
struct IndexedName {
  std::string Base;
  SmallVector<uint32_t, 2> Indices;
};

/// Nothing when brackets don't close or hold no number.
std::optional<IndexedName> readIndices(StringRef Name) {
  IndexedName Result;
  while (!Name.empty()) {
    size_t Open = Name.find('[');
    Result.Base += Name.take_front(Open);
    if (Open == StringRef::npos)
      break;
    size_t Close = Name.find(']', Open);
    uint32_t Index;
    if (Close == StringRef::npos || Name.slice(Open + 1, Close).getAsInteger(10, Index))
      return std::nullopt;
    Result.Indices.push_back(Index);
    Name = Name.drop_front(Close + 1);
  }
  return Result;
}

SmallVector<uint32_t, 2> getDimensions(const GL_SYMBOL &Output) {
  if (Output.arrayDimensions)
    return {Output.arrayDimensions, Output.arrayDimensions + Output.numDimensions};
  if (Output.has(RecordFlag::Array))
    return {Output.arraySize};
  return {};
}

} // namespace

bool TransformFeedbackEntry::selectElement(ArrayRef<uint32_t> Indices) {
  if (Indices.empty())
    return true;
  SmallVector<uint32_t, 2> Dimensions = getDimensions(*symbol);
  if (Indices.size() > Dimensions.size())
    return false;
  element = 0;
  for (auto [Index, Dimension] : zip(Indices, Dimensions)) {
    if (Index >= Dimension)
      return false;
    element = element * Dimension + Index;
    count *= Dimension;
  }
  return true;
}

bool TransformFeedbackEntry::overlaps(const TransformFeedbackEntry &Other) const {
  if (symbol != Other.symbol)
    return false;
  if (element == WholeVariable || Other.element == WholeVariable)
    return true;
  // One may be a part of the other: `a[1][2]` and `a[1]`.
  return uint64_t(element) * Other.count < (uint64_t(Other.element) + 1) * count &&
         uint64_t(Other.element) * count < (uint64_t(element) + 1) * Other.count;
}

bool collectTransformFeedbackRecords(StringRef Name, MutableArrayRef<GL_SYMBOL> Symbols,
                                     SmallVectorImpl<GL_SYMBOL *> &Found,
                                     SmallVectorImpl<uint32_t> &Indices, bool PlainName) {
  std::optional<IndexedName> Wanted = readIndices(Name);
  if (!Wanted)
    return false;
  Indices = Wanted->Indices;

  size_t Before = Found.size();
  for (GL_SYMBOL &Symbol : Symbols) {
    StringRef Key = getKey(Symbol, PlainName);
    // Members of a block without an instance name are called by their own.
    if (Key == Wanted->Base ||
        (Symbol.getName() == Wanted->Base && !Symbol.getName().contains('.'))) {
      Found.push_back(&Symbol);
      break;
    }
    if (Symbol.has(RecordFlag::InsideStruct) && Key.contains('.') &&
        Key.rsplit('.').first == Wanted->Base)
      Found.push_back(&Symbol);
  }
  return Found.size() != Before;
}

bool matchTransformFeedbackVarying(StringRef GlobalName, const CaptureMap &Captures) {
  std::optional<IndexedName> Global = readIndices(GlobalName);
  assert(Global && "Assert Index:[48] invalid GV name");
  return any_of(Captures, [&](const CaptureMap::value_type &Capture) {
    const GL_SYMBOL &Symbol = *Capture.second.symbol;
    std::optional<IndexedName> Entry = readIndices(Capture.first);
    assert(Entry && "Assert Index:[49] invalid TF name");
    // A member of a block is captured under the block's name, its global has a name of its own.
    bool SameBase = Entry->Base == Global->Base ||
                    (Symbol.has(RecordFlag::IOBlock) && Entry->Base == Symbol.getBlockName() &&
                     Global->Base == Symbol.getName());
    if (!SameBase || Entry->Indices.empty())
      return SameBase;
    if (Global->Indices.empty())
      return false;
    // Globals are counted through all dimensions, and through the columns of matrices.
    uint32_t Columns = getMatrixColumnsOfTypeCode(Symbol.dataType), Size = std::max(Columns, 1u);
    assert((!Columns || Symbol.has(RecordFlag::Array)) &&
           "Assert Index:[50] binding a mattrix column to TF is not supported");
    SmallVector<uint32_t, 2> Dimensions = getDimensions(Symbol);
    uint32_t Element = 0;
    for (size_t D = 0, E = std::max(Dimensions.size(), Entry->Indices.size()); D != E; ++D) {
      const uint32_t Dimension = D < Dimensions.size() ? Dimensions[D] : 1;
      if (D < Entry->Indices.size())
        Element = Element * Dimension + Entry->Indices[D];
      else
        Size *= Dimension;
    }
    return Global->Indices.front() / std::max(Size, 1u) == Element;
  });
}

} // namespace zcc
