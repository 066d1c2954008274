//===- ZGLCompiler.cpp - A stage of a Vulkan pipeline, from SPIR-V --------===//

#include "Program/Vulkan/ZGLCompiler.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassTimers.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Frontend/SPIRV/SPVDecoder.h"
#include "Metadata/MetadataContext.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/StepTimer.h"
#include "Program/Stages/StreamOut.h"
#include "Request/CompilerContext.h"
#include "Request/InfoSink.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Builds the module of one stage from SPIR-V words, and writes into it which outputs transform
// feedback captures. parse creates the code generation helper, then the SPVCodegen that works on
// it, and lets the decoder drive both. collectStageObjects reads the symbols from that SPVCodegen
// and gives empty lists before there is one. setupTransformFeedback changes the finished module,
// so it has to come after a parse that did not stop early.
ZGLCompiler::ZGLCompiler(uint32_t ShaderType, uint32_t Stage, CompileData &Data)
    : Compiler(ShaderType, Stage, Data) {}
ZGLCompiler::~ZGLCompiler() = default;

/// Does the module compute with addresses of buffers? They have 64 bits, whatever the driver says.
static bool hasPhysicalAddresses(ArrayRef<uint32_t> Words) {
  constexpr uint32_t HeaderWords = 5, MemoryModel = 14, PhysicalStorageBuffer64 = 5348;
  // The high half of an instruction's first word is its length in words, the low half its opcode.
  // 0x0003000E is thus a memory model of three words, whose next word is the addressing model.
  for (size_t I = HeaderWords; I + 1 < Words.size(); I += Words[I] >> 16) {
    if ((Words[I] & 0xFFFF) == MemoryModel)
      return Words[I + 1] == PhysicalStorageBuffer64;
    // A length of zero would keep the loop at the same word forever.
    if (!(Words[I] >> 16))
      break;
  }
  return false;
}

uint32_t ZGLCompiler::parse(bool IsPipelineCompile) {
  enum { Parsed = 0, Failed = 2 };
  TimeRegion Timing(getPassTimer("ZGLC parse overhead"));
  CompileStatistics *Statistics = mCompileData.slots[getResultSlot()].compileStatistics;
  StepTimer Step(Statistics);
  ContextSlotScope Scope(getGlobalContext(), ContextSlot::StepStatistics, Statistics);

  const CSizedBuf *Source = mCompileData.GLSLShader;
  if (!Source || !Source->data)
    return Failed;
  // Must come first, as the lines below use the helper. The size is in bytes and is cut down to
  // whole words.
  createCodeGenHelper(hasPhysicalAddresses(
      {static_cast<const uint32_t *>(Source->data), size_t(Source->size) / sizeof(uint32_t)}));
  initSubgroupSizeMetadata(*codeGenHelper);
  codeGenHelper->mPreviousStage = mCompileData.slots[PreviousStageSlot].symbols;
  InfoSink Log(mCompileData.infoLog);
  spvCodegen = std::make_unique<SPVCodegen>(Log, *codeGenHelper, &specializations,
                                            mCompileData.lists.inputAttachments);
  spvCodegen->mDeferralCheck = !IsPipelineCompile;

  bool TrackLines = mCompileData.stages[mStage].ShaderProfileFlags != 0;
  SPVDecoder Decoder(*spvCodegen, static_cast<const uint32_t *>(Source->data), Source->size,
                     mCompileData.EntryPointName, TrackLines);
  bool Succeeded = Decoder.decode();
  // Tested before the result of the decoder, because a deliberate stop counts as parsed even when
  // decode returns false. The module is then left unfinished, and exportFromSource records that.
  if (spvCodegen->mStopSpecArray || spvCodegen->mStopSubpassLoad ||
      spvCodegen->mStopMissingStageInfo) {
    exportFromSource = true;
    return Parsed;
  }
  if (!Succeeded)
    return Failed;
  finishParsedModule();
  return Parsed;
}

StageObjects ZGLCompiler::collectStageObjects() const {
  return spvCodegen ? listStageObjects(spvCodegen->getSymbolManager()) : StageObjects{};
}

//===----------------------------------------------------------------------===//
// Transform feedback
//===----------------------------------------------------------------------===//

/// Clip and cull distances lie close together, and seldom begin a location.
static void addDistances(const TransformFeedbackEntry &Entry, uint32_t Stream, bool HasCullFromEnd,
                         SmallVectorImpl<StreamOutEntry> &Entries) {
  const GL_SYMBOL &Distances = *Entry.symbol;
  // Counted in components, not slots. With four channels, slot 2 and component 3 give 11, so the
  // next distance is at 12: slot 3, component 0. A negative component counts as 0.
  const uint32_t First =
      ZGLC_NUM_CHANNELS * getFirstVpcSlot(Distances) + std::max<int>(Distances.component, 0);
  const bool FromEnd = HasCullFromEnd && Distances.symbolID == BuiltInIndex::CullDistance;
  for (uint32_t I = 0; I != Distances.arraySize; ++I) {
    // Cull distances may lie in reverse. With three of them the first place holds element 2 and
    // goes to byte offset + 8, so the buffer still has them in the order of the array.
    const uint32_t Element = FromEnd ? Distances.arraySize - 1 - I : I;
    Entries.push_back({Stream, (First + I) / ZGLC_NUM_CHANNELS, (First + I) % ZGLC_NUM_CHANNELS, 1,
                       Entry.offset + 4 * Element, Entry.buffer});
  }
}

/// Tells the code generator which outputs belong to another vertex stream than the first.
static void markStreams(Module &M, ArrayRef<StreamOutEntry> Entries) {
  constexpr uint32_t StreamShift = 16;
  const NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (!Outputs)
    return;
  // A copy, because replaceInNamedLists changes the named lists while the loop runs.
  const SmallVector<const MDNode *, 16> Nodes(Outputs->op_begin(), Outputs->op_end());
  for (const MDNode *Node : Nodes) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    // The location in the metadata counts channels, so it is divided to get a slot. The first
    // entry of the slot decides the stream.
    const auto *Captured = find_if(Entries, [&](const StreamOutEntry &E) {
      return E.vpcSlot == Info.getLocation() / ZGLC_NUM_CHANNELS;
    });
    if (Captured == Entries.end() || !Captured->stream ||
        (Info.Category != LGT_VARYING && Info.Category != LGT_BUILTIN_OUTPUT))
      continue;
    // The stream goes above the low 16 bits: stream 2 adds 0x20000.
    Info.IdWord |= Captured->stream << StreamShift;
    replaceInNamedLists(M, Node, ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
  }
}

uint32_t ZGLCompiler::setupTransformFeedback(const CaptureMap *Captures) {
  // No map leaves the module as it is, while an empty map still writes the lists.
  if (!Captures)
    return 0;
  SmallVector<StreamOutEntry, 16> Entries;
  for (const auto &[Name, Entry] : *Captures) {
    const GL_SYMBOL &Output = *Entry.symbol;
    if (StringRef(Name).contains("gl_ClipDistance") ||
        StringRef(Name).contains("gl_CullDistance")) {
      addDistances(Entry, tfBuffers.Streams[Entry.buffer], hasCullFromEnd, Entries);
      continue;
    }
    if (Entry.count > Output.numLocations)
      continue;
    // The locations of one element: 6 locations and a count of 3 give 2, so element 1 starts two
    // slots after the first.
    uint32_t Count = Entry.count ? Output.numLocations / Entry.count : 0;
    uint32_t First =
        getFirstVpcSlot(Output) + (Entry.element == WholeVariable ? 0 : Entry.element * Count);
    // Three and four numbers of 64 bits take two locations.
    uint32_t Words = Entry.words ? Entry.words : getSymbolRecordComponentCount(Output);
    uint32_t PerValue = divideCeil(Words, ZGLC_NUM_CHANNELS);
    // With four channels, a value of 6 words takes two slots: 4 words at offset + 0, then 2 at
    // offset + 16. The next value begins at offset + 24, without padding. A Count of 0 still gives
    // one entry.
    for (uint32_t I = 0; I != std::max(Count, 1u); ++I) {
      uint32_t FirstWord = I % PerValue * ZGLC_NUM_CHANNELS;
      Entries.push_back({tfBuffers.Streams[Entry.buffer], First + I,
                         uint32_t(std::max<int>(Output.component, 0)),
                         std::min<uint32_t>(Words - FirstWord, ZGLC_NUM_CHANNELS),
                         Entry.offset + 4 * (I / PerValue * Words + FirstWord), Entry.buffer});
    }
  }
  // writeStreamOut does not sort by itself. Entries at the same slot and component keep the order
  // of the map.
  llvm::stable_sort(Entries, compareStreamOutEntries);

  if (mCompileData.ShaderDumpFlags & DumpFlag::Captures)
    for (const StreamOutEntry &E : Entries)
      mCompileData.context->print("Adding tf entry: vpc" + Twine(E.vpcSlot) + "." +
                                  Twine(E.component) + "[" + Twine(E.componentCount) + "] -> buf" +
                                  Twine(E.buffer) + "[" + Twine(E.byteOffset) + "] (stream " +
                                  Twine(E.stream) + ")");
  SmallVector<std::array<uint32_t, 2>, MaxCaptureBuffers> Buffers;
  // A buffer keeps its own number when others are skipped: strides 16, 0, 8 give {16, 0} and {8,
  // 2}.
  for (uint32_t I = 0; tfBuffers.BufferCount && I != MaxCaptureBuffers; ++I)
    if (tfBuffers.Strides[I])
      Buffers.push_back({tfBuffers.Strides[I], I});
  writeStreamOut(*module, Entries, Buffers);
  markStreams(*module, Entries);
  return 0;
}

} // namespace zcc
