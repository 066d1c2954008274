//===- ShaderObject.h - A shader object taken apart -----------------------===//
//
// Header and sections of one shader object, to be read, changed and written back.
// The bytes of a section are those of the stored form; what they mean is known to
// those who fill them.
//
//   ShaderObject Object;
//   if (!readShaderObject(Bytes, Object)) ...                     // damaged
//   for (uint64_t Word : Object.records<uint64_t>(SECT_SHADER_CODE)) ...
//
// ShaderObjectReader gets at single sections without taking the whole apart.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_SHADEROBJECT_SHADEROBJECT_H
#define ZGPU_SHADEROBJECT_SHADEROBJECT_H

#include "ShaderObject/ObjectFormat.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <array>
#include <cassert>
#include <optional>
#include <type_traits>
#include <vector>

namespace zgpu {

/// How a ShaderObject keeps a section.
enum class SectionStorage : uint8_t {
  Records, ///< as records of one size
  Raw,     ///< as bytes, with the counts of the section table
  None     ///< as Raw, but only the compiler fills it: it is empty in an object that was read
};
SectionStorage getSectionStorage(uint32_t Type);

/// Size of a record in bytes; 0 unless the section is kept as records.
uint32_t getRecordSize(uint32_t Type);

/// One section. Type, entry size and count are those of the section table that it was read from;
/// only raw sections carry them back.
struct RawSection {
  uint32_t type = NoSection;
  uint32_t entrySize = 0;
  uint32_t count = 0;
  std::vector<uint8_t> bytes;
};

struct ShaderObject {
  ShaderObjectHeader header = {};
  std::array<RawSection, NumSections> sections;

  /// The records of a section as they lie in the object. T must be as large as a record.
  template <typename T> llvm::MutableArrayRef<T> records(SectionType Type) {
    checkRecord<T>(Type);
    std::vector<uint8_t> &Bytes = sections[Type].bytes;
    return {reinterpret_cast<T *>(Bytes.data()), Bytes.size() / sizeof(T)};
  }
  template <typename T> llvm::ArrayRef<T> records(SectionType Type) const {
    return const_cast<ShaderObject *>(this)->records<T>(Type);
  }

  template <typename T> void appendRecord(SectionType Type, const T &Record) {
    checkRecord<T>(Type);
    auto *Begin = reinterpret_cast<const uint8_t *>(&Record);
    std::vector<uint8_t> &Bytes = sections[Type].bytes;
    Bytes.insert(Bytes.end(), Begin, Begin + sizeof(T));
  }

  /// The first record of a section that describes the whole shader. Made when there is none.
  template <typename T> T &firstRecord(SectionType Type) {
    if (sections[Type].bytes.empty())
      appendRecord(Type, T());
    return records<T>(Type).front();
  }

  void setCode(llvm::ArrayRef<uint64_t> Words);

private:
  template <typename T> static void checkRecord(SectionType Type) {
    static_assert(std::is_trivially_copyable_v<T>, "A record is the bytes of the stored form");
    assert(sizeof(T) == getRecordSize(Type) && "Record of another section");
  }
};

/// The section table that writeShaderObject writes. Empty when the object is too large for its
/// 32-bit offsets.
std::vector<SectionEntry> buildSectionTable(const ShaderObject &Object);

/// Gives each kernel the checksum of its code. Does nothing when the records are damaged.
void updateKernelChecksums(ShaderObject &Object);

/// Writes the stored form with its checksum. Returns false, and writes nothing, when the object is
/// larger than 4 GiB.
/// The header must already say where the section table is (SectionTableOffset, NumSections).
bool writeShaderObject(llvm::raw_ostream &OS, const ShaderObject &Object);

/// Takes Bytes apart. Returns false when they aren't a whole shader object; Object then has what
/// could be read before the damage.
bool readShaderObject(llvm::StringRef Bytes, ShaderObject &Object);

/// Reads single pieces of a stored object. Whatever the bytes say is checked against their number.
class ShaderObjectReader {
public:
  explicit ShaderObjectReader(llvm::StringRef Bytes) : Bytes(Bytes) {}

  llvm::StringRef getBytes() const { return Bytes; }

  /// Nothing when the bytes end before the header does.
  std::optional<ShaderObjectHeader> getHeader() const;

  /// Nothing when the table doesn't lie within the bytes.
  std::optional<std::vector<SectionEntry>> getSectionTable() const;

  /// The first section of this type. Nothing when there is none, or when it is damaged.
  std::optional<RawSection> getSection(uint32_t Type) const;

private:
  std::optional<RawSection> readRawSection(const SectionEntry &Entry) const;
  std::optional<RawSection> readRecordSection(const SectionEntry &Entry) const;
  bool contains(uint64_t Offset, uint64_t Size) const {
    return Offset <= Bytes.size() && Size <= Bytes.size() - Offset;
  }

  friend bool readShaderObject(llvm::StringRef, ShaderObject &);

  llvm::StringRef Bytes;
};

} // namespace zgpu

#endif
