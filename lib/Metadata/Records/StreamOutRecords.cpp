//===- StreamOutRecords.cpp - Outputs that are captured into buffers ------===//

#include "Metadata/Records/Filling.h"
#include "ShaderObject/StageRecords.h"
#include "llvm/ADT/STLExtras.h"
#include <bitset>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

// 128 varyings are 32 vectors of four components.
constexpr uint32_t NumStreams = 4, NumVaryings = 128;

/// A run of varyings.
struct CapturedRun {
  // First and Count are in components, ByteOffset is in bytes, and a component takes 4 bytes in
  // the buffer.
  uint32_t Stream, First, Count, ByteOffset, Buffer;

  /// A run stays within a vector.
  bool continues(const CapturedRun &Before) const {
    // Take a run with First 4, Count 2 and ByteOffset 16. An output with First 6, Count 1 and
    // ByteOffset 24 continues it: 2 + 1 fits into a vector, 4 + 2 is 6, and 16 + 4 * 2 is 24. One
    // with First 8 starts a vector and never joins.
    return First % 4 != 0 && Stream == Before.Stream && Buffer == Before.Buffer &&
           Before.Count + Count <= 4 && Before.First + Before.Count == First &&
           Before.ByteOffset + 4 * Before.Count == ByteOffset;
  }
};

} // namespace

// The outputs are checked and merged into runs first, then written as elements; the buffers
// follow, each pair of stride and index once.
uint32_t fillSoData(Filling &F, metadata::PAVONA_SO_DATA &Record) {
  constexpr uint32_t InvalidRun = 257, VaryingUsedTwice = 0x20000005;
  auto fail = [&F](const char *Message, uint32_t Result) {
    F.Context.report(Message);
    return Result;
  };
  ObjectSection Outputs, Buffers, Data;
  for (auto [Section, Type] : {std::make_pair(&Outputs, SECT_STREAM_OUTPUT_ELEMENTS),
                               std::make_pair(&Buffers, SECT_STREAM_OUTPUT_BUFFERS),
                               std::make_pair(&Data, SECT_STREAM_OUTPUT_DATA)})
    if (uint32_t Failure = F.Context.getSection(Type, *Section))
      return Failure;
  // This asks whether there is data at all, not whether it has entries. A section that is present
  // but empty passes, and rasterizedStream is then left alone.
  if (!Data.data)
    return fail("No SteamOut Meta\n", MetadataResult::Reported);
  if (!Data.empty())
    Record.rasterizedStream = Data.get<uint32_t>();

  std::vector<CapturedRun> Runs;
  // One set per stream, so the same varying may be captured in two different streams.
  std::bitset<NumVaryings> Taken[NumStreams];
  for (uint32_t I = 0; I != Outputs.size(); ++I) {
    auto Output = Outputs.get<CapturedOutputRecord>(I);
    CapturedRun Run = {Output.stream, Output.getFirstComponent(), Output.numComponents,
                       Output.byteOffset, Output.buffer};
    if (Run.Stream >= NumStreams)
      return fail("Invalid stream index found in stream out metadata.\n", InvalidRun);
    if (F.Context.strictMetadata) {
      // Subtracting avoids the overflow that First + Count could have, and the first test keeps
      // the subtraction from wrapping. With First 126, a Count of 3 is more than the 2 that remain
      // and is refused.
      if (Run.First >= NumVaryings || Run.Count > NumVaryings - Run.First)
        return fail("Invalid VPC index found in stream out metadata.\n", InvalidRun);
      for (uint32_t Varying = Run.First; Varying != Run.First + Run.Count; ++Varying) {
        if (Taken[Run.Stream][Varying])
          return fail("VPC index used in multiple stream out entries.\n", VaryingUsedTwice);
        Taken[Run.Stream].set(Varying);
      }
    }
    // Searches all runs, so outputs for different buffers may be interleaved. Runs grow only at
    // their end: if component 1 is listed before component 0, they stay two elements.
    auto Before = find_if(Runs, [&Run](const CapturedRun &Other) { return Run.continues(Other); });
    if (Before == Runs.end())
      Runs.push_back(Run);
    else
      Before->Count += Run.Count;
  }
  Record.numElements = Runs.size();
  uint32_t Result = F.fillArray(Runs.size(), Record.elements,
                                [&](metadata::PAVONA_SO_ELEMENT &Element, uint64_t I, Filling &) {
                                  const CapturedRun &Run = Runs[I];
                                  // The varying is split into vector and component: First 6
                                  // becomes vector 1, component 2.
                                  Element = {Run.Stream, Run.First / 4,  Run.First % 4,
                                             Run.Count,  Run.ByteOffset, Run.Buffer};
                                  return uint32_t(MetadataResult::Success);
                                });
  if (MetadataResult::failed(Result))
    return Result;

  std::vector<metadata::PAVONA_SO_BUFFER> Strides;
  for (uint32_t I = 0; I != Buffers.size(); ++I) {
    auto Buffer = Buffers.get<metadata::PAVONA_SO_BUFFER>(I);
    // Both members must match for a duplicate, so one buffer with two different strides stays
    // listed twice. The first of equal entries is kept, in its original order.
    if (none_of(Strides, [&Buffer](const metadata::PAVONA_SO_BUFFER &Other) {
          return Other.vertexStride == Buffer.vertexStride &&
                 Other.bufferIndex == Buffer.bufferIndex;
        }))
      Strides.push_back(Buffer);
  }
  Record.numBuffers = Strides.size();
  return F.copyRecords(makeArrayRef(Strides), Record.buffers);
}

} // namespace zcc
