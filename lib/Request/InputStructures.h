//===- InputStructures.h - Structures in the driver's own layout ----------===//
//
// Some options carry whole structures. A driver lays them out as it likes, and tells a context once
// where each field is. Structures are then read by kind and field, never by an offset of ours:
//
//   DriverStructure List(Bindings, StructureKind::HARDWARE_BUFFER_LIST, Address);
//   List.read(0, NumBuffers);
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_INPUTSTRUCTURES_H
#define ZCC_REQUEST_INPUTSTRUCTURES_H

#include "zcc/Requests.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <memory>

namespace zcc {

namespace StructureKind {
enum : uint32_t {
#define STRUCTURE(Kind, Name, Size) Name = Kind,
#include "zcc/InputStructures.def"
};
} // namespace StructureKind
constexpr unsigned NumStructureKinds = 52;

enum class StructureShape : uint8_t { Structure, CountedArray, Value, InlineArray };

/// How a value is written.
enum class ValueForm : uint8_t {
  Number,
  Signed,
  WideNumber, ///< of 64 bits
  Handle,     ///< the same in hexadecimal
  Float,
  Flag,
  StrictFlag, ///< set only if the byte is 1
  Text,
  WideText,
  BufferType, ///< these have names
  BufferLocation,
  ElementType,
  SlotType,
  Bytes, ///< arrays
  Words,
  Structures
};

struct StructureField {
  static constexpr int16_t NoMember = -1;

  uint32_t kind;
  uint32_t id;
  llvm::StringLiteral name;
  uint32_t offset; ///< in our own record
  uint32_t width;
  int32_t countId;
  llvm::StringLiteral typeName;
  StructureShape shape;
  uint32_t child;
  bool isRequired;
  ValueForm form;
  uint32_t defaultValue;
  llvm::StringLiteral element; ///< for what is behind a pointer or in an array
  int16_t member;              ///< the offset in the record that we read it into
};

struct BuiltinStructure {
  llvm::StringRef name;
  uint32_t size = 0;
  uint32_t recordSize = 0; ///< of the record that we read it into; 0: none
  llvm::ArrayRef<StructureField> fields;
};
/// Empty for kinds that don't exist.
BuiltinStructure getBuiltinStructureDescription(uint32_t Kind);

/// The kind of the structure, or of the structures in the list, that an option carries. Null for
/// one that the compiler doesn't read.
uint32_t getOptionStructure(uint32_t Tag);

/// Where a context's driver has the fields of its structures.
class InputStructureBindings {
public:
  InputStructureBindings();

  /// Notes the layouts. They stay in the driver's memory. 0x80 in the result says that something is
  /// unknown, 65 that a field has another form than it should.
  uint32_t bind(const InputStructureLayoutList *List);

  /// Null for a field that the driver doesn't have.
  const InputStructureElement *find(uint32_t Kind, uint32_t Id) const;
  const InputStructureElement *findCount(uint32_t Kind, uint32_t Id) const;
  /// The distance between structures in an array; 0 when the driver hasn't described them.
  uint32_t getSize(uint32_t Kind) const;

private:
  struct Binding {
    const InputStructureElement *element = nullptr;
    const InputStructureElement *count = nullptr;
  };
  uint32_t bindStructure(const InputStructureLayout &Layout);

  const InputStructureLayout *layouts[NumStructureKinds] = {};
  std::unique_ptr<Binding[]> bindings; ///< for each field of the table
};

/// One structure in the driver's memory.
class DriverStructure {
public:
  DriverStructure(const InputStructureBindings &Bindings, uint32_t Kind, const void *Address)
      : Bindings(Bindings), Kind(Kind), Address(static_cast<const char *>(Address)) {}

  /// Reads a field. An absent one leaves Value alone. 65 for one of another width, or when a
  /// required one is absent.
  template <typename T> uint32_t read(uint32_t Id, T &Value, bool IsRequired = false) const {
    return readBytes(Id, &Value, sizeof(T), IsRequired);
  }
  uint32_t readBytes(uint32_t Id, void *Value, size_t Width, bool IsRequired) const {
    return readElement(Bindings.find(Kind, Id), Value, Width, IsRequired);
  }
  /// Reads the length of an array.
  uint32_t readCount(uint32_t Id, uint64_t &Value) const;

private:
  uint32_t readElement(const InputStructureElement *Element, void *Value, size_t Width,
                       bool IsRequired) const;

  const InputStructureBindings &Bindings;
  const uint32_t Kind;
  const char *Address;
};

} // namespace zcc

#endif
