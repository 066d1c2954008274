//===- ProfileRecords.cpp - Where a profiled shader keeps its counters ----===//
//
// The driver's profile buffer has a segment for each kind of data. Every instruction that can take
// long has a counter in each segment.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "ShaderObject/ShaderObject.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Which instruction, which line of the source; its counters follow.
using ProfiledInstruction = std::array<uint32_t, 2>;

// Returns the code as well as reporting, so that a caller can merge it with the results it already
// holds in a single return.
static uint32_t failInconsistent(MetadataContext &Context) {
  Context.report("Inconsistent object data found.\n");
  return MetadataResult::DamagedObject;
}

// The segments come first because their number sets the layout of the second section: each
// instruction entry has two words and then one counter word per segment.
uint32_t fillShaderProfileInfo(Filling &F, metadata::PAVONA_SHADER_PROFILE_INFO &Record) {
  ObjectSection Segments, Instructions;
  uint32_t Result = F.Context.getSection(SECT_PROFILE_SEGMENTS, Segments);
  if (!F.Context.getObject())
    return Result;
  // A section that claims entries but has no data can't be read, so this is tested before the
  // first access to an element.
  if (!Segments.empty() && !Segments.data)
    return Result | failInconsistent(F.Context);
  const uint32_t NumSegments = Segments.size();
  Record.numProfileDataSegments = NumSegments;
  Result |= F.fillArray(
      NumSegments, Record.profileDataSegmentMetadata,
      [&](metadata::PAVONA_PROFILE_DATA_SEGMENT_METADATA &Segment, uint64_t I, Filling &) {
        auto Words = Segments.get<std::array<uint32_t, 3>>(I);
        Segment = {Words[0], Words[1], Words[2]};
        return uint32_t(MetadataResult::Success);
      });

  Result |= F.Context.getSection(SECT_PROFILED_INSTRUCTIONS, Instructions);
  if (Instructions.empty())
    return Result;
  // With 3 segments an entry needs at least 8 + 4 * 3 = 20 bytes. The product is taken in 64 bits
  // so that a huge segment count can't wrap and pass. Longer entries are accepted, since the copy
  // below steps by entrySize.
  if (!Instructions.data ||
      Instructions.entry.entrySize < sizeof(ProfiledInstruction) + 4 * uint64_t(NumSegments))
    return Result | failInconsistent(F.Context);
  Record.numVariableLatencyHWInstrProfileInfos = Instructions.size();
  return Result |
         F.fillArray(Instructions.size(), Record.variableLatencyHWInstrProfileInfos,
                     [&](metadata::PAVONA_VARIABLE_LATENCY_HW_INSTR_PROFILE_INFO &Info, uint64_t I,
                         Filling &Inner) {
                       auto Words = Instructions.get<ProfiledInstruction>(I);
                       Info.instructionIndex = Words[0];
                       Info.sourceLineNumber = Words[1];
                       Info.numProfileCounterInfos = NumSegments;
                       std::vector<metadata::PAVONA_PROFILE_COUNTER_INFO> Counters(NumSegments);
                       if (NumSegments)
                         std::memcpy(Counters.data(),
                                     Instructions.data + I * Instructions.entry.entrySize +
                                         sizeof(Words),
                                     4 * NumSegments);
                       return Inner.copyRecords(makeArrayRef(Counters), Info.profileCounterInfos);
                     });
}

} // namespace zcc
