//===- Usage.cpp - Hints that front ends have left in lists ---------------===//
//
// How the shader uses constant buffers, resources, stream output and memory. Most
// lists go into their section as they are, one record a node.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

// Turns named metadata of the module into sections of the object. Lists whose nodes hold a ready
// record are copied first, in list order; the writers called after that loop handle data that has
// to be merged, gathered from instructions or summed. writeScreenCoordTexUsage() must run after
// the loop, because it reads back the records that the loop has put into
// SECT_SCREEN_COORD_TEXTURES. A list of the table that the module lacks is skipped.
void ZGPUMachineObjWriter::writeUsageSections() {
  // Fails stops a build with asserts at a node that has operands but can't be read. Without
  // asserts, both kinds go on and append the record as it stands.
  enum Damaged { Fails, LeavesZeros };
  static constexpr struct {
    SectionType Section;
    StringRef List;
    Damaged IfDamaged;
  } Plain[] = {
      {SECT_DYNAMIC_CONST_BUF_CACHE, ModuleName::Cbdyncachedata, Fails},
      {SECT_IMAGE_ATTACHMENTS, ModuleName::ImageAttachment, Fails},
      {SECT_GLOBAL_BASE_CONST_BUFS, ModuleName::CbUsedForGlobalBase, LeavesZeros},
      {SECT_BINDLESS_RESOURCES, ModuleName::ResourceBindlessInfo, LeavesZeros},
      {SECT_INPUT_TARGETS, ModuleName::InputTargetInfo, LeavesZeros},
      {SECT_ROOT_POINTERS, ModuleName::RootPointerUsage, Fails},
      {SECT_SCREEN_COORD_TEXTURES, ModuleName::ScreenCoordTexUsage, Fails},
  };
  for (auto [Section, List, IfDamaged] : Plain) {
    const NamedMDNode *Nodes = M.getNamedMetadata(List);
    if (!Nodes)
      continue;
    for (const MDNode *Node : Nodes->operands()) {
      // The words start as zeros. The record size has to be a multiple of four bytes, since the
      // division rounds down while the copy below takes the full size.
      std::vector<uint32_t> Record(getRecordSize(Section) / sizeof(uint32_t));
      bool IsRead = readMetaWords(getConstantOperand(Node, 0), Record);
      assert((IsRead || !Node->getNumOperands() || IfDamaged == LeavesZeros) &&
             "couldn't parse MD");
      auto *Begin = reinterpret_cast<const uint8_t *>(Record.data());
      std::vector<uint8_t> &Bytes = Object.sections[Section].bytes;
      Bytes.insert(Bytes.end(), Begin, Begin + getRecordSize(Section));
    }
  }
  writeScreenCoordTexUsage();
  writeConstBufferUsage();
  writeResourceUsage();
  writeStreamOut();
  writeMemoryPatternHints();

  if (const NamedMDNode *Colors = M.getNamedMetadata(ModuleName::ConstColorOutputData))
    for (const MDNode *Node : Colors->operands()) {
      std::optional<uint32_t> Register = getIntOperand(Node, 0);
      assert(Register && "couldn't parse MD");
      // Word 0 is the register, words 1 to 4 are the values of the colour, filled in from the
      // operands with the same numbers.
      std::array<uint32_t, 5> Record = {*Register};
      for (unsigned I = 1; I < Record.size(); ++I) {
        auto *Value = dyn_cast_or_null<ConstantFP>(getConstantOperand(Node, I));
        assert(Value && "couldn't parse MD");
        bool LosesInfo;
        // The constant may have another floating-point type, so it is converted before its bits
        // are taken: 1.0 becomes 0x3F800000 whether it was a half or a double. Lost precision is
        // accepted, as LosesInfo isn't read.
        APFloat Single = Value->getValueAPF();
        Single.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
        Record[I] = Single.bitcastToAPInt().getZExtValue();
      }
      addRecord(SECT_CONST_COLOR_OUTPUTS, Record);
    }
  if (const NamedMDNode *Pipeline = M.getNamedMetadata(ModuleName::RaypipelineData)) {
    // Once the list exists a record is written, even if the list has no node; it then consists of
    // zeros.
    std::array<uint32_t, 8> Record = {};
    if (Pipeline->getNumOperands())
      readMetaWords(getConstantOperand(Pipeline->getOperand(0), 0), Record);
    addRecord(SECT_RAY_PIPELINE, Record);
  }
}

/// Ranges of the same descriptors become one.
void ZGPUMachineObjWriter::writeScreenCoordTexUsage() {
  // The members lie in the order of the section's words, because records are read and written as
  // this type. Sorting uses the order of key() instead.
  struct Range {
    uint32_t bindlessIndex, descriptorSetOffset, descriptorCount, elementType;
    auto key() const {
      // Type and index come before the offset, so that after sorting the ranges that can merge are
      // neighbours with rising offsets.
      return std::tie(elementType, bindlessIndex, descriptorSetOffset, descriptorCount);
    }
    bool operator<(const Range &Other) const { return key() < Other.key(); }
    bool operator==(const Range &Other) const { return key() == Other.key(); }
  };
  // A copy is needed, since the bytes that it comes from are cleared before the merged ranges are
  // added.
  std::vector<Range> Ranges = Object.records<Range>(SECT_SCREEN_COORD_TEXTURES).vec();
  llvm::sort(Ranges);
  assert(std::adjacent_find(Ranges.begin(), Ranges.end()) == Ranges.end() && "should be no dup.");
  Object.sections[SECT_SCREEN_COORD_TEXTURES].bytes.clear();
  std::vector<Range> Merged;
  for (const Range &R : Ranges) {
    // Ranges merge when they overlap or touch. Offset 0 with count 4 and offset 4 with count 2
    // give End = 6 and one range of 6. A range inside the previous one changes nothing: after
    // offset 0 with count 8, offset 2 with count 3 ends at 5, and the maximum stays 8.
    const uint32_t End = R.descriptorSetOffset + R.descriptorCount;
    Range *Last = Merged.empty() ? nullptr : &Merged.back();
    if (Last && Last->bindlessIndex == R.bindlessIndex && Last->elementType == R.elementType &&
        Last->descriptorSetOffset + Last->descriptorCount >= R.descriptorSetOffset)
      Last->descriptorCount = std::max(End, Last->descriptorSetOffset + Last->descriptorCount) -
                              Last->descriptorSetOffset;
    else
      Merged.push_back(R);
  }
  for (const Range &R : Merged)
    addRecord(SECT_SCREEN_COORD_TEXTURES, R);
}

// Writes at most one record of two words. The states in CbScs win if the module also has the
// Binning metadata; otherwise the first node of Cbusagedata supplies the words.
void ZGPUMachineObjWriter::writeConstBufferUsage() {
  std::array<uint32_t, 2> Words = {};
  const NamedMDNode *States = M.getNamedMetadata(ModuleName::CbScs);
  if (States && States->getNumOperands() && hasMetadata(ModuleName::Binning)) {
    // Of several states the last one in the list counts.
    const MDNode *Last = States->getOperand(States->getNumOperands() - 1);
    std::optional<uint32_t> First = getIntOperand(Last, 0), Second = getIntOperand(Last, 1);
    assert(First && Second && "couldn't parse MD");
    Words = {*First, *Second};
  } else {
    const NamedMDNode *Usage = M.getNamedMetadata(ModuleName::Cbusagedata);
    if (!Usage || !Usage->getNumOperands())
      return;
    const MDNode *Node = Usage->getOperand(0);
    // A node without operands still gives a record of two zeros, whereas one whose operand can't
    // be read gives no record.
    if (Node->getNumOperands() && !readMetaWords(getConstantOperand(Node, 0), Words))
      return;
  }
  addRecord(SECT_CONST_BUF_USAGE, Words);
}

/// Instructions name the resources that they touch. One that several name has one record.
void ZGPUMachineObjWriter::writeResourceUsage() {
  // The set drops repeated nodes but keeps the order of first use, so the records follow the order
  // of functions and instructions and not that of pointers, which could change from run to run.
  SetVector<const MDNode *> Used;
  const unsigned Kind = M.getMDKindID(ModuleName::ResourceUsage);
  for (const Function &F : M)
    for (const Instruction &I : instructions(F)) {
      // Metadata on the instruction itself takes precedence; findListedUsage() is asked only for
      // calls that carry none.
      if (const MDNode *List = I.getMetadata(Kind))
        for (const MDOperand &Operand : List->operands()) {
          auto *Resource = dyn_cast_or_null<MDNode>(Operand);
          assert(Resource && "resource usage MD should be nested");
          Used.insert(Resource);
        }
      else if (auto *Call = dyn_cast<CallInst>(&I))
        for (const MDNode *Resource : findListedUsage(*Call))
          Used.insert(Resource);
    }
  for (const MDNode *Resource : Used) {
    std::array<uint32_t, 7> Record = {};
    // Place in the node of each word of the record. A node (10, 11, 12, 13, 14, 15, 16, 17)
    // becomes 15, 10, 11, 13, 14, 16, 17; operand 2 is left out. An operand that isn't an integer
    // becomes 0.
    constexpr unsigned Places[] = {5, 0, 1, 3, 4, 6, 7};
    for (unsigned I = 0; I < Record.size(); ++I)
      Record[I] = getIntOperand(Resource, Places[I]).value_or(0);
    addRecord(SECT_RESOURCE_USAGE, Record);
  }
}

void ZGPUMachineObjWriter::writeStreamOut() {
  static constexpr struct {
    SectionType Section;
    StringRef List;
    const char *Message;
    // The section takes one record at most, from the first node; further nodes of that list are
    // ignored.
    bool OnlyFirst;
  } Lists[] = {
      {SECT_STREAM_OUTPUT_DATA, ModuleName::StreamoutData, "SO rasterizedStream is not a constant",
       true},
      {SECT_STREAM_OUTPUT_BUFFERS, ModuleName::StreamoutBuf,
       "SO buffer vertexStride/bufferIndex is not a constant", false},
      {SECT_STREAM_OUTPUT_ELEMENTS, ModuleName::StreamoutEle,
       "SO steamout entry field is not a constant", false},
  };
  for (auto [Section, List, Message, OnlyFirst] : Lists) {
    const NamedMDNode *Nodes = M.getNamedMetadata(List);
    if (!Nodes)
      continue;
    for (const MDNode *Node : Nodes->operands()) {
      std::vector<uint32_t> Record(getRecordSize(Section) / sizeof(uint32_t));
      // Unlike the lists in writeUsageSections(), this check doesn't depend on asserts, and each
      // list has its own message.
      if (!readMetaWords(getConstantOperand(Node, 0), Record))
        ENCODE_FATAL_ERROR(Message);
      auto *Begin = reinterpret_cast<const uint8_t *>(Record.data());
      std::vector<uint8_t> &Bytes = Object.sections[Section].bytes;
      Bytes.insert(Bytes.end(), Begin, Begin + getRecordSize(Section));
      if (OnlyFirst)
        break;
    }
  }
}

void ZGPUMachineObjWriter::writeMemoryPatternHints() {
  // Samples in loops, for the statistics.
  auto &Counts = getRecord<std::array<uint32_t, NumInstructionCounts>>(SECT_STATISTICS);
  // Element 6 has to be set first, because element 5 includes it. With sums of 2 in loops, 5 to
  // unroll if possible and 1 if not unrolled, element 6 is 2 and element 5 is 5 - 1 + 2 = 6.
  Counts[6] = sumNamedInts(M, ModuleName::TexSamInLoop);
  Counts[5] = sumNamedInts(M, ModuleName::TexSamInLoopUnrollIfPossible) -
              sumNamedInts(M, ModuleName::TexSamInLoopIfNotUnroll) + Counts[6];

  static constexpr StringRef Patterns[] = {ModuleName::MemPatternPoint,
                                           ModuleName::MemPatternPointInLoop,
                                           ModuleName::MemPatternRow,
                                           ModuleName::MemPatternRowInLoop,
                                           ModuleName::MemPatternRowRect,
                                           ModuleName::MemPatternColumn,
                                           ModuleName::MemPatternColumnInLoop,
                                           ModuleName::MemPatternColumnRect,
                                           ModuleName::MemPatternMulPointInLoop,
                                           ModuleName::MemPatternOther,
                                           ModuleName::GoodLocality,
                                           ModuleName::BadLocality};
  const NamedMDNode *LongSync = M.getNamedMetadata(ModuleName::LongSyncGroupLocality);
  // The other patterns alone don't cause a record. The statistics above are set before this
  // return, so they don't depend on it.
  if (!hasMetadata(ModuleName::GoodLocality) && !hasMetadata(ModuleName::BadLocality) && !LongSync)
    return;
  std::array<uint32_t, std::size(Patterns)> Record;
  for (unsigned I = 0; I < Record.size(); ++I)
    Record[I] = sumNamedInts(M, Patterns[I]);
  addRecord(SECT_MEMORY_PATTERN_HINTS, Record);
  if (LongSync)
    for (const MDNode *Node : LongSync->operands()) {
      std::optional<uint32_t> Locality = getIntOperand(Node, 0);
      // The first word tells a locality of 0 from one that couldn't be read: a node with 7 gives
      // {1, 7}, one with 0 gives {1, 0}, and an unreadable one {0, 0}.
      addRecord(SECT_LONG_SYNC_LOCALITY,
                std::array<uint32_t, 2>{Locality.has_value(), Locality.value_or(0)});
    }
}

/// An instrumented shader writes its counters into segments of a buffer: 0 counts blocks, 1 cycles.
void ZGPUMachineObjWriter::writeProfileSections() {
  // Bit 0 asks for block counts and bit 1 for cycles; other flags don't matter here.
  const unsigned Kinds = TM.getCompileOptions().ShaderProfileFlags & 3;
  const auto &Instructions = Encoder.Facts.ProfiledInstructions;
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHADER_PROFILING) || !Kinds ||
      Instructions.empty())
    return;
  std::vector<uint8_t> Segments, Records;
  auto Append = [](std::vector<uint8_t> &Bytes, uint32_t Word) {
    auto *Begin = reinterpret_cast<const uint8_t *>(&Word);
    Bytes.insert(Bytes.end(), Begin, Begin + sizeof(Word));
  };
  uint32_t NumSegments = 0;
  for (unsigned Kind : {0, 1})
    if (Kinds >> Kind & 1) {
      // Segments are numbered by what is enabled, not by kind. If only cycles are wanted, they are
      // segment 0 with kind 1.
      Append(Segments, NumSegments++);
      Append(Segments, Kind);
      Append(Segments, Kind ? TM.Facts.ProfiledCycleRegions : TM.Facts.ProfiledBlocks);
    }
  for (const ProfiledInstruction &I : Instructions) {
    Append(Records, I.Word);
    // Only the low 24 bits of the line are kept.
    Append(Records, I.Line & 0xFFFFFF);
    for (unsigned Kind : {0, 1})
      if (Kinds >> Kind & 1) {
        // Each enabled kind takes a word, even if the instruction has no region of that kind, so
        // that all records have the same length.
        auto Region = I.Regions.find(Kind);
        Append(Records, Region == I.Regions.end() ? 0 : Region->second);
      }
  }
  setRaw(SECT_PROFILE_SEGMENTS, NumSegments, 12, std::move(Segments));
  // The length must agree with the words appended above: two for each instruction and one for each
  // segment, so 12 bytes with one kind and 16 with both.
  setRaw(SECT_PROFILED_INSTRUCTIONS, Instructions.size(), 8 + 4 * NumSegments, std::move(Records));
}

} // namespace zgpu
