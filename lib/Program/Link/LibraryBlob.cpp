//===- LibraryBlob.cpp - Parts of a pipeline that wait for the others -----===//

#include "Program/Link/LibraryBlob.h"
#include "Foundation/Crc32.h"
#include "Metadata/DeviceMemory.h"
#include "Metadata/MetadataContext.h"
#include "Request/CompilerContext.h"
#include "llvm/Support/Endian.h"

using namespace llvm;
using zgpu::crc32Update;

namespace zcc {

namespace {
constexpr uint32_t ModulesMagic = 0xDABCDAB0;
constexpr unsigned HeaderWords = 13;
constexpr unsigned ChecksumPlace = 8 * sizeof(uint32_t); ///< 0 in libraries of earlier versions
/// The stages in the order of the header. A word behind each says how long its part is.
constexpr uint32_t StoredStages[] = {Stage::Vertex,   Stage::TessControl, Stage::TessEval,
                                     Stage::Geometry, Stage::Fragment,    Stage::Task,
                                     Stage::Mesh};

/// Of all but its own place. The parts have checksums, too, but not the lengths in front of them.
uint32_t getChecksum(StringRef Library) {
  const uint32_t Front = crc32Update(arrayRefFromStringRef(Library.take_front(ChecksumPlace)));
  return crc32Update(arrayRefFromStringRef(Library.drop_front(ChecksumPlace + sizeof(uint32_t))),
                     Front);
}
} // namespace

void writeLibraryBlob(const PipelineParts &Parts, CompileData &Data, MetadataContext &Metadata) {
  std::string Blob(HeaderWords * sizeof(uint32_t), 0);
  support::endian::write32le(&Blob[0], ModulesMagic);
  unsigned Word = 0;
  for (uint32_t Stage : StoredStages) {
    StringRef Part = Parts[Stage];
    if (Stage == Stage::Fragment && Part.empty())
      Part = Parts[Stage::MeshFragment];
    support::endian::write32le(&Blob[++Word * sizeof(uint32_t)], Part.size());
    Blob += Part;
  }
  support::endian::write32le(&Blob[ChecksumPlace], getChecksum(Blob));

  DeviceAllocation Allocation;
  void *pbBuffer = nullptr;
  allocateAndRecord(Metadata, Blob, AllocateLibrary, Allocation, &pbBuffer);
  assert(pbBuffer && "driver didn't allocate memory??");
  // The driver knows the library by its handle alone.
  void *Handle = reinterpret_cast<void *>(Allocation.allocationHandle);
  Data.library = {{Handle, Blob.size(), Allocation.allocationHandle},
                  {static_cast<char *>(pbBuffer), Blob.size()}};
}

bool readLibraryBlob(StringRef Library, PipelineParts &Parts) {
  if (Library.size() < HeaderWords * sizeof(uint32_t) ||
      support::endian::read32le(Library.data()) != ModulesMagic)
    return false;
  const uint32_t Checksum = support::endian::read32le(Library.data() + ChecksumPlace);
  if (Checksum && Checksum != getChecksum(Library))
    return false;
  uint64_t Offset = HeaderWords * sizeof(uint32_t);
  unsigned Word = 0;
  for (uint32_t Stage : StoredStages) {
    uint32_t Size = support::endian::read32le(Library.data() + ++Word * sizeof(uint32_t));
    if (Size > Library.size() - Offset)
      return false;
    if (Size)
      Parts[Stage] = Library.substr(Offset, Size);
    Offset += Size;
  }
  return true;
}

} // namespace zcc
