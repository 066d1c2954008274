//===- ObjectFormat.h - The stored form of a shader object ----------------===//
//
// One compiled shader, as the driver keeps it: a header of 48 bytes, a table
// with one row for each of the 76 sections, and the sections one after another
// without gaps. Everything is little-endian.
//
// These records are the bytes themselves. What lies in a section is described
// where it is written.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_SHADEROBJECT_OBJECTFORMAT_H
#define ZGPU_SHADEROBJECT_OBJECTFORMAT_H

#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zgpu {

constexpr uint32_t ObjectFormatVersion = 41;
constexpr uint32_t ObjectMagic = 0xE74F475A; ///< the bytes 'Z', 'G', 'O', 0xE7
constexpr uint32_t NumSections = 76;
constexpr uint32_t NoSection = NumSections; ///< stands for "no section" where a type is expected

/// ShaderObjectHeader::shaderType
enum class ObjectShaderType : uint32_t {
  Vertex = 0,
  Fragment = 1,
  Compute = 2, ///< kernels too
  Geometry = 3,
  Hull = 4,
  Domain = 5,
  Stage12 = 12, ///< compiled like compute
  Other = 100,
};

/// ShaderObjectHeader::mode of a module of kernels
constexpr uint32_t KernelMode = 2;

/// Bits of ShaderObjectHeader::flags
enum ObjectFlags : uint32_t {
  ObjectIs64Bit = 1 << 0,
  ObjectUavSizesInElements = 1 << 1, ///< kernels too
  ObjectHasDummyGeometryStage = 1 << 2,
  ObjectHasFirstTriple = 1 << 3,
  ObjectHasSecondTriple = 1 << 4,
  ObjectHasConstantBufferStates = 1 << 5,
};

struct ShaderObjectHeader {
  uint32_t version;
  uint32_t magic;
  uint32_t shaderType; ///< ObjectShaderType
  uint32_t mode;
  uint32_t architecture; ///< Architecture
  uint32_t sectionTableOffset;
  uint32_t sectionCount;
  uint32_t flags; ///< ObjectFlags
  uint32_t variant;
  uint32_t chipId;
  uint32_t reserved;
  uint32_t checksum; ///< of the whole object, with 0 in this place
};
static_assert(sizeof(ShaderObjectHeader) == 48);

/// Changes whenever a single byte changes. Hash: that of the bytes in front of these.
uint32_t blobHash(llvm::StringRef Bytes, uint32_t Hash = 0);

/// What the header's checksum should be. It may already stand there.
uint32_t computeObjectChecksum(llvm::StringRef Bytes);

/// A row of the section table. Rows are sorted by type, and readers rely on it.
struct SectionEntry {
  uint32_t type;      ///< SectionType
  uint32_t offset;    ///< from the start of the object
  uint32_t SectSize;  ///< in bytes
  uint32_t count;     ///< of records
  uint32_t entrySize; ///< of one record in bytes; 0 where records have no fixed size
};
static_assert(sizeof(SectionEntry) == 20);

constexpr uint32_t SectionTableOffset = sizeof(ShaderObjectHeader);
constexpr uint32_t FirstSectionOffset = SectionTableOffset + NumSections * sizeof(SectionEntry);
static_assert(FirstSectionOffset == 1568);

enum SectionType : uint32_t {
#define SECTION(Number, Name, EntrySize, RecordSize) Name = Number,
#include "ShaderObject/Sections.def"
};

} // namespace zgpu

#endif
