//===- ShaderObject.cpp - A shader object taken apart ---------------------===//
//
// Writer and reader of the stored form: a header, a table with one row for each
// section, and the sections one after another. The writer lays out the sections
// anew; the reader believes nothing that the bytes say about themselves.
//
//===----------------------------------------------------------------------===//

#include "ShaderObject/ShaderObject.h"
#include "Foundation/Crc32.h"
#include "ShaderObject/KernelRecords.h"
#include "ShaderObject/Records.h"
#include <cstddef>
#include <cstring>

using namespace llvm;

namespace zgpu {

namespace {

struct SectionInfo {
  SectionStorage Storage;
  uint32_t RecordSize;
};

// The section type is the index, and the macros drop Number, so Sections.def must list its rows in
// the order of their numbers and without gaps. A row out of place would give a section the storage
// and record size of another.
constexpr SectionInfo Sections[NumSections] = {
#define SECTION(Number, Name, EntrySize, RecordSize) {SectionStorage::Records, RecordSize},
#define RAW_SECTION(Number, Name, EntrySize) {SectionStorage::Raw, 0},
#define UNKEPT_SECTION(Number, Name, EntrySize) {SectionStorage::None, 0},
#include "ShaderObject/Sections.def"
};

} // namespace

// A type beyond the table counts as None, so readShaderObject passes over rows of a type it
// doesn't know instead of failing.
SectionStorage getSectionStorage(uint32_t Type) {
  return Type < NumSections ? Sections[Type].Storage : SectionStorage::None;
}

uint32_t getRecordSize(uint32_t Type) { return Type < NumSections ? Sections[Type].RecordSize : 0; }

void ShaderObject::setCode(ArrayRef<uint64_t> Words) {
  auto *Begin = reinterpret_cast<const uint8_t *>(Words.data());
  // Replaces the old code whole. The checksums in the kernel records still belong to the old code
  // until updateKernelChecksums runs.
  sections[SECT_SHADER_CODE].bytes.assign(Begin, Begin + Words.size() * sizeof(uint64_t));
}

// Kernel records differ in length, so they can only be found by walking from one to the next. The
// results are byte offsets into the section, and one bad record makes the whole result empty.
SmallVector<size_t, 4> findKernelRecords(const ShaderObject &Object) {
  const std::vector<uint8_t> &Bytes = Object.sections[SECT_KERNELS].bytes;
  KernelSectionHeader Header;
  if (Bytes.size() < sizeof(Header))
    return {};
  std::memcpy(&Header, Bytes.data(), sizeof(Header));
  SmallVector<size_t, 4> Places;
  size_t Place = sizeof(Header);
  for (uint32_t I = 0; I < Header.numKernels; ++I) {
    ZGPUObjKernelSymbol Kernel;
    // The subtraction can't wrap: Place starts within the section, and the check of length below
    // keeps it there.
    if (Bytes.size() - Place < sizeof(Kernel))
      return {};
    std::memcpy(&Kernel, &Bytes[Place], sizeof(Kernel));
    // A length of 0 would keep the walk on one record for all numKernels rounds, and one that is
    // too large would carry Place past the end.
    if (Kernel.length < sizeof(Kernel) || Kernel.length > Bytes.size() - Place)
      return {};
    Places.push_back(Place);
    Place += Kernel.length;
  }
  return Places;
}

// In a split object a kernel's code runs from its entry to the entry of the next record, so the
// records must stand in the order of their code. Otherwise each kernel gets the checksum of the
// whole code. Entries count 64-bit words: with entries 0 and 10 in 25 words, the kernels cover
// bytes 0 to 79 and 80 to 199.
void updateKernelChecksums(ShaderObject &Object) {
  const SmallVector<size_t, 4> Places = findKernelRecords(Object);
  if (Places.empty())
    return;
  using Kernel = ZGPUObjKernelSymbol;
  std::vector<uint8_t> &Bytes = Object.sections[SECT_KERNELS].bytes;
  const ArrayRef<uint8_t> Code = Object.sections[SECT_SHADER_CODE].bytes;
  KernelSectionHeader Header;
  std::memcpy(&Header, Bytes.data(), sizeof(Header));
  SmallVector<size_t, 4> Entries;
  for (size_t Place : Places) {
    Kernel K;
    std::memcpy(&K, &Bytes[Place], sizeof(K));
    Entries.push_back(K.entry);
  }
  const size_t NumWords = Code.size() / sizeof(uint64_t);
  // The end of the code stands in as the entry after the last kernel, so that Entries[I + 1]
  // exists for it.
  Entries.push_back(NumWords);
  for (size_t I = 0; I < Places.size(); ++I) {
    const size_t Begin = Header.isSplit ? Entries[I] : 0;
    const size_t End = Header.isSplit ? Entries[I + 1] : NumWords;
    // A kernel with an empty, reversed or overlong range keeps the checksum it had. The test also
    // keeps the slice below within the code.
    if (Begin >= End || End > NumWords)
      continue;
    const uint32_t Checksum = getShaderCodeChecksum(
        Code.slice(Begin * sizeof(uint64_t), (End - Begin) * sizeof(uint64_t)));
    std::memcpy(&Bytes[Places[I] + offsetof(Kernel, codeChecksum)], &Checksum, sizeof(Checksum));
  }
}

//===----------------------------------------------------------------------===//
// Writer
//===----------------------------------------------------------------------===//

std::vector<SectionEntry> buildSectionTable(const ShaderObject &Object) {
  std::vector<SectionEntry> Table;
  // Counted in 64 bits, so that a sum beyond 32 bits is noticed below and doesn't wrap.
  uint64_t Offset = FirstSectionOffset;
  for (uint32_t Type = 0; Type < NumSections; ++Type) {
    const RawSection &Section = Object.sections[Type];
    SectionEntry Entry = {Type, uint32_t(Offset), 0, 0, 0};
    // Raw sections bring their own count and entry size. For records both follow from the bytes:
    // 80 bytes of 40-byte records give a count of 2.
    if (Sections[Type].Storage != SectionStorage::Records) {
      Entry.SectSize = Section.bytes.size();
      Entry.count = Section.count;
      Entry.entrySize = Section.entrySize;
    } else if (uint32_t RecordSize = Sections[Type].RecordSize) {
      Entry.SectSize = Section.bytes.size();
      Entry.count = Section.bytes.size() / RecordSize;
      Entry.entrySize = RecordSize;
    }
    Offset += Section.bytes.size();
    // Tests the end of the section, so the next row's offset is known to fit when it is narrowed.
    // A good table has a row for every type, even for empty sections, so an empty one can only
    // mean failure.
    if (Offset > UINT32_MAX)
      return {};
    Table.push_back(Entry);
  }
  return Table;
}

bool writeShaderObject(raw_ostream &OS, const ShaderObject &Object) {
  std::vector<SectionEntry> Table = buildSectionTable(Object);
  if (Table.empty())
    return false;
  std::string Bytes;
  Bytes.reserve(Table.back().offset + size_t(Table.back().SectSize));
  auto Append = [&](const void *Data, size_t Size) {
    Bytes.append(static_cast<const char *>(Data), Size);
  };
  Append(&Object.header, sizeof(Object.header));
  Append(Table.data(), Table.size() * sizeof(SectionEntry));
  // Nothing is padded, so the offsets in the table hold only if FirstSectionOffset is the size of
  // header and table together and the sections follow in row order.
  for (const SectionEntry &Entry : Table)
    Append(Object.sections[Entry.type].bytes.data(), Entry.SectSize);
  // Taken once all bytes are in place, and stored in the written copy only; Object.header keeps
  // its old value.
  const uint32_t Checksum = computeObjectChecksum(Bytes);
  std::memcpy(&Bytes[offsetof(ShaderObjectHeader, checksum)], &Checksum, sizeof(Checksum));
  OS << Bytes;
  OS.flush();
  return true;
}

//===----------------------------------------------------------------------===//
// Reader
//===----------------------------------------------------------------------===//

std::optional<ShaderObjectHeader> ShaderObjectReader::getHeader() const {
  ShaderObjectHeader Header;
  if (!contains(0, sizeof(Header)))
    return std::nullopt;
  std::memcpy(&Header, Bytes.data(), sizeof(Header));
  return Header;
}

std::optional<std::vector<SectionEntry>> ShaderObjectReader::getSectionTable() const {
  std::optional<ShaderObjectHeader> Header = getHeader();
  if (!Header)
    return std::nullopt;
  // Multiplied in 64 bits, so that a huge sectionCount can't wrap to a small size. The check below
  // also comes before the allocation, which the stored bytes thereby limit.
  uint64_t Size = uint64_t(Header->sectionCount) * sizeof(SectionEntry);
  if (!contains(Header->sectionTableOffset, Size))
    return std::nullopt;
  std::vector<SectionEntry> Table(Header->sectionCount);
  if (Size)
    std::memcpy(Table.data(), Bytes.data() + Header->sectionTableOffset, Size);
  return Table;
}

std::optional<RawSection> ShaderObjectReader::getSection(uint32_t Type) const {
  std::optional<std::vector<SectionEntry>> Table = getSectionTable();
  if (!Table)
    return std::nullopt;
  // The first row of the type decides, even when it turns out damaged; no later one is tried.
  for (const SectionEntry &Entry : *Table)
    if (Entry.type == Type)
      return getSectionStorage(Type) == SectionStorage::Records ? readRecordSection(Entry)
                                                                : readRawSection(Entry);
  return std::nullopt;
}

std::optional<RawSection> ShaderObjectReader::readRawSection(const SectionEntry &Entry) const {
  // Must come before substr, which would shorten a range that is too long instead of failing.
  if (!contains(Entry.offset, Entry.SectSize))
    return std::nullopt;
  StringRef Data = Bytes.substr(Entry.offset, Entry.SectSize);
  return RawSection{
      Entry.type, Entry.entrySize, Entry.count, {Data.bytes_begin(), Data.bytes_end()}};
}

/// Makes as many records as the table says. Those past the section's bytes are zero.
std::optional<RawSection> ShaderObjectReader::readRecordSection(const SectionEntry &Entry) const {
  RawSection Section = {Entry.type, Entry.entrySize, Entry.count, {}};
  // A row with any of these at zero is an empty section, not a damaged one, and its offset isn't
  // looked at.
  if (!Entry.SectSize || !Entry.count || !Entry.entrySize)
    return Section;
  // Uses our own record size, not the row's entrySize. Three records of 40 bytes make 120: with
  // 100 stored bytes the last 20 stay zero, while 130 are refused. Size may not exceed the whole
  // object either, which limits what a false count can allocate.
  uint64_t Size = uint64_t(Entry.count) * getRecordSize(Entry.type);
  if (!contains(Entry.offset, Entry.SectSize) || Size > Bytes.size() || Entry.SectSize > Size)
    return std::nullopt;
  Section.bytes.resize(Size);
  std::memcpy(Section.bytes.data(), Bytes.data() + Entry.offset, Entry.SectSize);
  return Section;
}

bool readShaderObject(StringRef Bytes, ShaderObject &Object) {
  Object = ShaderObject();
  ShaderObjectReader Reader(Bytes);
  std::optional<ShaderObjectHeader> Header = Reader.getHeader();
  if (!Header)
    return false;
  Object.header = *Header;
  std::optional<std::vector<SectionEntry>> Table = Reader.getSectionTable();
  if (!Table)
    return false;

  // Two rows of one type: the first one holds.
  std::array<bool, NumSections> Seen = {};
  for (const SectionEntry &Entry : *Table) {
    SectionStorage Storage = getSectionStorage(Entry.type);
    // The storage test must come first: types beyond the table are None, and Seen has no element
    // for them.
    if (Storage == SectionStorage::None || Seen[Entry.type])
      continue;
    Seen[Entry.type] = true;
    std::optional<RawSection> Section = Storage == SectionStorage::Records
                                            ? Reader.readRecordSection(Entry)
                                            : Reader.readRawSection(Entry);
    if (!Section)
      return false;
    Object.sections[Entry.type] = std::move(*Section);
  }
  // Tested last, so an object with another magic is still taken apart in full, though the result
  // is false.
  return Header->magic == ObjectMagic;
}

} // namespace zgpu
