//===- Container.h - The form of all containers that a driver keeps -------===//
//
// A header, a table of sections, and their data. Offsets count from the start of the container.
// There are three kinds: a module with its symbols, a source, and a program (ShaderContainer.h,
// ProgramContainer.h).
//
// Everything comes back from outside. A Container is whole: its checksums are right, and all
// sections lie within it.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_CONTAINERS_CONTAINER_H
#define ZCC_METADATA_CONTAINERS_CONTAINER_H

#include "ShaderObject/ObjectFormat.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <cstdint>
#include <optional>
#include <vector>

namespace zcc {

struct ContainerHeader {
  uint32_t magic;
  uint16_t version;
  uint16_t flags;
  uint32_t sectionCount;
  uint32_t sectionTable;
  uint16_t symbolSize;
  uint16_t symbolKinds;
  uint8_t shaderVersion;
  uint8_t numShaders;
  uint8_t castUniformsToFloat;
  uint8_t reserved23;
  uint32_t size;
  uint32_t sizeToCheck;
  uint32_t objectVersion;
  uint32_t checksum; ///< of the whole container, with 0 in this place
  uint32_t advancedBlendMask;
  uint32_t compilerChecksum;
  uint32_t shaderType;
  uint32_t numViews;
  uint32_t options; ///< ContainerOptions
  uint32_t signature;
  uint32_t hasTransformFeedback;
  /// A second checksum, that of zip files. The other one misses equal changes of bytes that are a
  /// multiple of 32 apart. 0 in containers of earlier versions, which have none.
  uint32_t crc;
  uint32_t reserved72[2];
};
static_assert(sizeof(ContainerHeader) == 80);

namespace ContainerMagic {
enum : uint32_t { Module = 0xBCBCBCBC, Source = 0xABCDABCD, Program = 0xB10BCACE };
}

constexpr uint16_t ContainerVersion = 12;
constexpr uint16_t ContainerArchitecture = 0x8000; ///< ContainerHeader::flags

enum ContainerOptions : uint32_t {
  ContainerHasSingleCommandStream = 1,
  ContainerIsVulkan = 2,
  ContainerWantsLinkValidation = 4,
  ContainerHasBindlessTextures = 8,
  ContainerSharesLocations = 16,
  ContainerReadsImageRows = 32
};

enum ContainerSectionType : uint32_t {
  SO_SECTION_IR = 0,
  SO_SECTION_SOURCE = 1,
  SO_SECTION_ISA = 2,
  SO_SECTION_DRIVER_DATA = 3,
  SO_SECTION_SYMBOL = 4,
  SO_SECTION_STRING = 5,
  SO_SECTION_INFO_LOG = 9,
  SO_SECTION_EXTRA = 10
};

struct ContainerSection {
  uint32_t type;
  uint32_t offset;
  uint32_t length; ///< of a symbol section: of one record
  uint32_t count;
  uint32_t link; ///< of an object: where the table has the section with its symbols
  uint32_t slot; ///< of an object
  uint64_t reserved24;
};
static_assert(sizeof(ContainerSection) == 32);

using zgpu::blobHash;

/// A header with all that doesn't depend on the shader.
ContainerHeader makeContainerHeader(uint32_t Magic, uint32_t NumSections, uint32_t Size);

/// Writes header and section table to the beginning of Bytes, and the checksums.
void finishContainer(llvm::MutableArrayRef<char> Bytes, const ContainerHeader &Header,
                     llvm::ArrayRef<ContainerSection> Sections);

/// A container that was checked.
class Container {
public:
  /// Nothing when the bytes aren't a whole container of this compiler.
  static std::optional<Container> read(llvm::StringRef Bytes);

  ContainerHeader header;
  std::vector<ContainerSection> sections;

  llvm::StringRef getData(const ContainerSection &Section) const {
    return bytes.substr(Section.offset, Section.length);
  }
  /// The text at an offset; nothing when it has no end within the container.
  std::optional<llvm::StringRef> getText(uint64_t Offset) const;

  llvm::StringRef bytes;
};

//===----------------------------------------------------------------------===//
// Symbols in containers
//===----------------------------------------------------------------------===//

/// What a section of symbols begins with.
enum class SymbolCounts {
  WithCapacities, ///< in containers of modules
  Plain           ///< in those of programs
};

uint32_t countSymbols(const StageSymbolTable &Table);
/// Bytes of the section, and of the texts and dimensions that its records refer to.
uint64_t getSymbolSectionSize(const StageSymbolTable &Table, SymbolCounts Counts);
uint64_t getSymbolStringSize(const StageSymbolTable &Table);
/// What a text takes in a section of strings.
constexpr uint64_t getStoredTextSize(uint64_t Length) { return (Length & ~uint64_t(7)) + 8; }

/// Writes the section at Offset, and what its records refer to at StringOffset, which then is the
/// end of that.
void writeSymbols(llvm::MutableArrayRef<char> Container, uint64_t Offset, SymbolCounts Counts,
                  const StageSymbolTable &Table, uint64_t &StringOffset);

/// Makes a table of a section. It has room for what a link adds. Returns false, with an empty
/// table, when a record refers to something outside of the container.
bool readSymbols(const Container &From, const ContainerSection &Section, SymbolCounts Counts,
                 StageSymbolTable &Table);

} // namespace zcc

#endif
