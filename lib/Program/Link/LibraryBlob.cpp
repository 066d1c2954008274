//===- LibraryBlob.cpp - Parts of a pipeline that wait for the others -----===//

#include "Program/Link/LibraryBlob.h"
#include "Foundation/Crc32.h"
#include "Metadata/DeviceMemory.h"
#include "Metadata/MetadataContext.h"
#include "Request/CompilerContext.h"
#include "llvm/Support/Endian.h"

using namespace llvm;

namespace zcc {

namespace {
constexpr uint32_t ModulesMagic = 0xDABCDAB0;
constexpr unsigned HeaderWords = 13;
/// The parts have checksums of their own, but not the lengths in front of them. 0 in libraries of
/// earlier versions.
constexpr unsigned ChecksumPlace = 8 * sizeof(uint32_t);
/// The stages in the order of the header. A word behind each says how long its part is.
constexpr uint32_t StoredStages[] = {Stage::Vertex,   Stage::TessControl, Stage::TessEval,
                                     Stage::Geometry, Stage::Fragment,    Stage::Task,
                                     Stage::Mesh};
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
  support::endian::write32le(&Blob[ChecksumPlace], zgpu::getFileChecksum(Blob, ChecksumPlace));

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
  if (Checksum && Checksum != zgpu::getFileChecksum(Library, ChecksumPlace))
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
