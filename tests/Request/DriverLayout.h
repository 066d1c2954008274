// A driver that has all structures of InputStructures.def, laid out in its own way: the fields
// stand in reverse, with a gap behind each.

#ifndef ZCC_TESTS_REQUEST_DRIVERLAYOUT_H
#define ZCC_TESTS_REQUEST_DRIVERLAYOUT_H

#include "Request/InputStructures.h"
#include <cstring>
#include <deque>
#include <vector>

class DriverLayout {
public:
  static constexpr uint32_t InlineCount = 3;

  struct Place {
    uint32_t Kind, Id;
  };
  /// Without: a field that the driver's structure doesn't have.
  explicit DriverLayout(Place Without = {}) : Without(Without) {
    for (uint32_t Kind = 1; Kind != zcc::NumStructureKinds; ++Kind)
      addKind(Kind);
    List = {uint32_t(Layouts.size()), 0, Layouts.data()};
  }
  DriverLayout(const DriverLayout &) = delete;

  const zcc::InputStructureLayoutList *getList() const { return &List; }
  uint32_t getSize(uint32_t Kind) const { return Sizes[Kind]; }
  uint32_t getOffset(uint32_t Kind, uint32_t Id) const {
    for (const zcc::InputStructureElement &Element : Elements[Kind])
      if (Element.id == Id)
        return Element.offset;
    return 0;
  }

private:
  void addKind(uint32_t Kind) {
    const auto Fields = zcc::getBuiltinStructureDescription(Kind).fields;
    if (Fields.empty())
      return;
    uint32_t Offset = 0;
    for (const zcc::StructureField &Field : llvm::reverse(Fields)) {
      if (Kind == Without.Kind && Field.id == Without.Id)
        continue;
      uint32_t Width = Field.width;
      const zcc::InputStructureElementType *Type = nullptr;
      if (Field.shape != zcc::StructureShape::Value) {
        const bool IsInline = Field.shape == zcc::StructureShape::InlineArray;
        const uint32_t Parameter = IsInline ? InlineCount : Field.countId == -1 ? 0 : Field.countId;
        if (IsInline)
          Width = InlineCount * (Field.child ? Sizes[Field.child] : 4);
        Types.push_back({Field.child, uint32_t(Field.shape) << 6 | Parameter});
        Type = &Types.back();
      }
      Elements[Kind].push_back({Field.id, Width, Offset, 0, Field.name.data(), Type});
      Offset += (Width + 15) / 8 * 8;
    }
    llvm::sort(Elements[Kind], [](auto &A, auto &B) { return A.id < B.id; });
    Sizes[Kind] = Offset;
    Layouts.push_back({Kind, Offset, uint32_t(Elements[Kind].size()), 0, Elements[Kind].data()});
  }

  const Place Without;
  uint32_t Sizes[zcc::NumStructureKinds] = {};
  std::vector<zcc::InputStructureElement> Elements[zcc::NumStructureKinds];
  std::deque<zcc::InputStructureElementType> Types;
  std::vector<zcc::InputStructureLayout> Layouts;
  zcc::InputStructureLayoutList List;
};

/// Structures of one kind in the driver's memory.
class DriverArray {
public:
  DriverArray(const DriverLayout &Layout, uint32_t Kind, size_t Count = 1)
      : Layout(Layout), Kind(Kind), Bytes((Layout.getSize(Kind) * Count + 7) / 8) {}

  template <typename T> DriverArray &set(uint32_t Id, T Value, size_t Index = 0) {
    std::memcpy(data() + Index * Layout.getSize(Kind) + Layout.getOffset(Kind, Id), &Value,
                sizeof Value);
    return *this;
  }
  char *data() { return reinterpret_cast<char *>(Bytes.data()); }

private:
  const DriverLayout &Layout;
  uint32_t Kind;
  std::vector<uint64_t> Bytes;
};

#endif
