//===- Container.cpp - The form of all containers that a driver keeps -----===//

#include "Metadata/Containers/Container.h"
#include "Foundation/Crc32.h"
#include "Request/CompilerVersion.h"
#include "ShaderObject/ObjectFormat.h"
#include "llvm/ADT/StringExtras.h"
#include <cstring>

using namespace llvm;

namespace zcc {
namespace {

constexpr size_t ChecksumOffset = offsetof(ContainerHeader, checksum),
                 CrcOffset = offsetof(ContainerHeader, crc);

// Hashes three pieces in a chain, with four zero bytes in place of the checksum, so the result
// doesn't depend on what that field holds. The crc field is hashed as it stands.
uint32_t computeChecksum(StringRef Bytes) {
  uint32_t Hash = blobHash(Bytes.take_front(ChecksumOffset));
  // The length is given because a plain C string would end at its first zero.
  Hash = blobHash(StringRef("\0\0\0\0", sizeof(uint32_t)), Hash);
  return blobHash(Bytes.drop_front(ChecksumOffset + sizeof(uint32_t)), Hash);
}

/// Of the container with 0 in the places of both checksums. Never 0.
uint32_t computeCrc(StringRef Bytes) {
  // Just the header is copied, to blank the two fields; the rest is read in place. Bytes must hold
  // a whole header.
  uint8_t Header[sizeof(ContainerHeader)];
  std::memcpy(Header, Bytes.data(), sizeof(Header));
  for (const size_t Offset : {ChecksumOffset, CrcOffset})
    std::memset(Header + Offset, 0, sizeof(uint32_t));
  const uint32_t Crc = zgpu::crc32Update(arrayRefFromStringRef(Bytes.drop_front(sizeof(Header))),
                                         zgpu::crc32Update(Header));
  // read() takes a crc of 0 as absent and doesn't compare it.
  return Crc ? Crc : 1;
}

} // namespace

ContainerHeader makeContainerHeader(uint32_t Magic, uint32_t NumSections, uint32_t Size) {
  ContainerHeader Header = {};
  Header.magic = Magic;
  Header.version = ContainerVersion;
  Header.flags = ContainerArchitecture;
  Header.sectionCount = NumSections;
  Header.sectionTable = sizeof(ContainerHeader);
  Header.symbolSize = sizeof(GL_SYMBOL);
  Header.symbolKinds = NumSymbolKinds;
  Header.numShaders = 1;
  // The length of the whole container in bytes. read() turns down bytes of any other length.
  Header.size = Header.sizeToCheck = Size;
  Header.objectVersion = zgpu::ObjectFormatVersion;
  Header.compilerChecksum = blobHash(CompilerVersion);
  return Header;
}

void finishContainer(MutableArrayRef<char> Bytes, const ContainerHeader &Header,
                     ArrayRef<ContainerSection> Sections) {
  std::memcpy(Bytes.data(), &Header, sizeof(Header));
  std::memcpy(Bytes.data() + sizeof(Header), Sections.data(),
              Sections.size() * sizeof(ContainerSection));
  // The contents must be in place by now, as both sums cover them. The CRC is stored first because
  // the checksum covers its field too.
  const uint32_t Crc = computeCrc({Bytes.data(), Bytes.size()});
  std::memcpy(Bytes.data() + CrcOffset, &Crc, sizeof(Crc));
  const uint32_t Checksum = computeChecksum({Bytes.data(), Bytes.size()});
  std::memcpy(Bytes.data() + ChecksumOffset, &Checksum, sizeof(Checksum));
}

std::optional<Container> Container::read(StringRef Bytes) {
  Container Result;
  // A view, so the caller's bytes must outlive the container.
  Result.bytes = Bytes;
  ContainerHeader &Header = Result.header;
  if (Bytes.size() < sizeof(Header))
    return std::nullopt;
  std::memcpy(&Header, Bytes.data(), sizeof(Header));
  if (Header.version != ContainerVersion || Header.sizeToCheck != Bytes.size() ||
      Header.compilerChecksum != blobHash(CompilerVersion) ||
      Header.checksum != computeChecksum(Bytes) || (Header.crc && Header.crc != computeCrc(Bytes)))
    return std::nullopt;

  // Compares with the remainder, as Offset + Size could wrap.
  auto contains = [&](uint64_t Offset, uint64_t Size) {
    return Offset <= Bytes.size() && Size <= Bytes.size() - Offset;
  };
  uint64_t TableSize = uint64_t(Header.sectionCount) * sizeof(ContainerSection);
  // Comes before the resize, so a damaged count can't ask for more entries than the bytes hold.
  if (!contains(Header.sectionTable, TableSize))
    return std::nullopt;
  Result.sections.resize(Header.sectionCount);
  if (TableSize)
    std::memcpy(Result.sections.data(), Bytes.data() + Header.sectionTable, TableSize);
  for (const ContainerSection &Section : Result.sections) {
    const bool IsList = Section.type == SO_SECTION_SYMBOL; // can be empty
    // Other sections with a count of 0 are measured as one element: with a length of 24 they need
    // 24 bytes, an empty symbol list none.
    const uint64_t Count = IsList ? Section.count : std::max(Section.count, uint32_t(1));
    if (!contains(Section.offset, Section.length * Count))
      return std::nullopt;
  }
  return Result;
}

// The text ends before its zero and points into the container. In the bytes a, b, 0, c, offset 1
// gives "b", 2 an empty text, and 3 nothing, as no zero follows.
std::optional<StringRef> Container::getText(uint64_t Offset) const {
  if (Offset >= bytes.size())
    return std::nullopt;
  StringRef Rest = bytes.drop_front(Offset);
  size_t End = Rest.find('\0');
  return End == StringRef::npos ? std::nullopt : std::optional(Rest.take_front(End));
}

} // namespace zcc
