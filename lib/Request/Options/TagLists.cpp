//===- TagLists.cpp - Options as a driver passes them ---------------------===//
//
// Most tags store their value in the field of their name. Those that do more stand in a switch.
//
//===----------------------------------------------------------------------===//

#include "Request/Options/LLVMOptions.h"
#include "Request/Options/OptionDocument.h"
#include "Request/Options/OptionTable.h"
#include "Request/TagList.h"

using namespace llvm;
using namespace zcc;

template <typename T> static const T *getPointer(uint64_t Value) {
  return reinterpret_cast<const T *>(Value);
}

//===----------------------------------------------------------------------===//
// Instrumentation
//===----------------------------------------------------------------------===//

void zcc::setInstrumentationWords(InstrumentationMasks &Masks, InstrumentationSetting Setting) {
  for (unsigned I = 0; I != 32; ++I)
    if (Setting.mask >> I & 1)
      Masks.actions[I] = Setting.value;
  if (Setting.value)
    Masks.categories |= Setting.mask;
  else if (Setting.mask == ~0u)
    Masks.categories = 0;
}

void zcc::addInstrumentationWords(InstrumentationMasks &Masks, InstrumentationSetting Setting) {
  for (unsigned I = 0; I != 32; ++I)
    if (Setting.mask >> I & 1)
      Masks.actions[I] |= Setting.value;
  if (Setting.value)
    Masks.categories |= Setting.mask;
}

//===----------------------------------------------------------------------===//
// What the driver wants back
//===----------------------------------------------------------------------===//

uint32_t zcc::addOutputMetadataRequest(CompileData &Data, const MetadataRequest *Request,
                                       uint32_t Slot) {
  if (!Request)
    return Result::Success;

  uint32_t Code = Result::Success;
  if (!Data.context->AllocateShaderMemoryCallback) {
    Data.context->print("Output metadata specified, but no shader memory callback provided\n");
    Code = Result::Missing;
  }
  if (Slot > NumSlots) {
    Data.context->print("Unrecognized output name ignored\n");
    return Code | Result::Ignored;
  }
  if (Slot == NumSlots) {
    Data.context->print("Unrecognized output name, metadata request failed\n");
    return Code | Result::OutOfMemory;
  }
  Data.slots[Slot].metadataRequests.push_back(*Request);
  return Code;
}

static uint32_t addMetadataRequests(CompileData &Data, const MetadataRequestList *List,
                                    uint32_t Slot) {
  uint32_t Code = Result::Success;
  if (List && List->requests)
    for (const MetadataRequest &Request : makeArrayRef(List->requests, List->count))
      Code |= addOutputMetadataRequest(Data, &Request, Slot);
  return Code;
}

static uint32_t checkObjectMemory(const CompileData &Data) {
  if (Data.context->AllocateShaderMemoryCallback)
    return Result::Success;
  Data.context->print("Output object file specified, but no shader memory callback provided\n");
  return Result::Missing;
}

/// The slot that an output belongs to which doesn't name one.
static CompileSlot &getCurrentSlot(CompileData &Data, bool IsBinning = false) {
  const bool HasStage = uint32_t(Data.currentStage) < NumStages;
  return Data.slots[HasStage ? stageSlot(Data.currentStage, IsBinning) : IsBinning];
}

//===----------------------------------------------------------------------===//
// One entry
//===----------------------------------------------------------------------===//

static uint32_t readUnknownOption(const CompileData &Data, uint32_t Tag) {
  const StringRef Name = getCompileOptionName(Tag);
  Data.context->print("Unrecognized compiler option '" + Twine(int32_t(Tag)) +
                      (Name.empty() ? "" : " (" + Name.str() + ")") + "' ignored.\n");
  return Result::Ignored;
}

static void storeOption(CompileData &Data, const OptionRow &Option, uint64_t Value) {
  const uint32_t Stage = Data.currentStage;
  if (Option.scope != OptionScope::Stage || Stage < NumStages)
    return storeOptionValue(getOptionField(Data, Option, Stage), Option.size, Value);

  // Names belong to one stage or to all, never to a stage that doesn't exist.
  const bool IsName =
      Option.tag == CompileOption::ShaderName || Option.tag == CompileOption::VMShaderName;
  if (IsName && Data.currentStage != NoStage)
    return;
  for (unsigned S = 0; S != NumStages; ++S)
    storeOptionValue(getOptionField(Data, Option, S), Option.size, Value);
}

static uint32_t readStageList(CompileData &Data, const TagList *List) {
  if (!List)
    return Result::Success;
  Data.currentStage = List->stage;
  const uint32_t Code = processOptionTagList(Data, List);
  Data.currentStage = NoStage;
  return Code;
}

static uint32_t readInstrumentation(CompileData &Data, uint32_t Tag, uint64_t Value) {
  const auto *Setting = getPointer<InstrumentationSetting>(Value);
  if (!Setting) {
    Data.context->print("Instrumentation setting without a value ignored.\n");
    return Result::Ignored;
  }
  if (Tag == CompileOption::SetInstrumentation)
    setInstrumentationWords(Data.instrumentation, *Setting);
  else
    addInstrumentationWords(Data.instrumentation, *Setting);
  return Result::Success;
}

static uint32_t readClient(CompileData &Data, uint32_t Client) {
  Data.ClientID = Client;
  switch (Client) {
  case RequestKind::ZGLCCompile:
  case RequestKind::ZGLCLink:
  case RequestKind::CommandLineOpts:
  case RequestKind::ShaderCollection:
  case RequestKind::ZGLCCreateLib:
  case RequestKind::ZGLCLinkLib:
  case RequestKind::DumpRayPipeline:
    return Result::Success;
  }
  Data.context->print("Unsupported client ID specified\n");
  return Result::InvalidRequest;
}

static uint32_t readSpecialOption(CompileData &Data, uint32_t Tag, uint64_t Value) {
  void *const Reference = reinterpret_cast<void *>(Value);
  switch (Tag) {
  case CompileOption::OptionList:
    return processOptionTagList(Data, getPointer<TagList>(Value));
  case CompileOption::CompilerStageOptionList:
    return readStageList(Data, getPointer<TagList>(Value));

  case CompileOption::LLVMOptionStrings: {
    const auto *Arguments = getPointer<OptionTexts>(Value);
    if (!Arguments || !Arguments->count || !Arguments->texts)
      return Result::Success;
    // The first one stands for the name of a program.
    applyLLVMOptions(makeArrayRef(Arguments->texts, Arguments->count).drop_front(), Data);
    Data.LLVMOptionStrings = Arguments;
    return Result::Success;
  }
  case CompileOption::ZCCOptionString:
    if (!Value)
      return Result::Success;
    Data.optionText = getPointer<char>(Value);
    return readOptionDocument(Data, getPointer<char>(Value));
  case CompileOption::ZCCOptionStringList: {
    const auto *Texts = getPointer<OptionTexts>(Value);
    return Texts && Texts->texts ? readCompileOptionStringList(Data, {Texts->texts, Texts->count})
                                 : Result::Success;
  }

  case CompileOption::SetInstrumentation:
  case CompileOption::AddInstrumentation:
    return readInstrumentation(Data, Tag, Value);
  case CompileOption::ClientID:
    return readClient(Data, Value);
  case CompileOption::ASICID:
    Data.ASICID = Value;
    return Result::Success;

  case CompileOption::OutputObjectFile:
  case CompileOption::OutputBinningObjectFile:
    getCurrentSlot(Data, Tag == CompileOption::OutputBinningObjectFile).objectResult =
        static_cast<OutputRecord *>(Reference);
    return checkObjectMemory(Data);
  case CompileOption::NamedOutObjectFile: {
    const auto *Output = getPointer<NamedOutput>(Value);
    if (!Output)
      return Result::Success;
    if (Output->slot < NumSlots) {
      Data.slots[Output->slot].objectResult = static_cast<OutputRecord *>(Output->reference);
      return checkObjectMemory(Data);
    }
    Data.context->print("Unrecognized output name ignored\n");
    return Result::Ignored | checkObjectMemory(Data);
  }
  case CompileOption::OutputVizuVIBuffer:
    Data.OutputVizuVIBuffer = Reference;
    Data.context->print("Deprecated VizuVI API used, please pass in a shader memory allocator\n");
    return Result::Success;

  case CompileOption::OutputMetadata:
    return addOutputMetadataRequest(Data, getPointer<MetadataRequest>(Value), 0);
  case CompileOption::OutputMetadataList:
    return addMetadataRequests(Data, getPointer<MetadataRequestList>(Value), 0);
  case CompileOption::NamedOutMetadata: {
    const auto *Named = getPointer<NamedMetadataRequest>(Value);
    return Named ? addOutputMetadataRequest(Data, &Named->request, Named->slot) : Result::Success;
  }
  case CompileOption::NamedOutMetadataList: {
    const auto *Named = getPointer<NamedMetadataRequestList>(Value);
    return Named ? addMetadataRequests(Data, Named->list, Named->slot) : Result::Success;
  }

  case CompileOption::OutputCompileStats:
    getCurrentSlot(Data).compileStatistics = static_cast<CompileStatistics *>(Reference);
    return Result::Success;
  case CompileOption::NamedCompileStats:
    if (const auto *Output = getPointer<NamedOutput>(Value); Output && Output->slot < NumSlots)
      Data.slots[Output->slot].compileStatistics =
          static_cast<CompileStatistics *>(Output->reference);
    return Result::Success;
  case CompileOption::OutputInstStats:
  case CompileOption::OutputBinningInstStats:
    getCurrentSlot(Data, Tag == CompileOption::OutputBinningInstStats).instructionStatistics =
        Reference;
    return Result::Success;

  case CompileOption::AllCompilerOptions0:
  case CompileOption::AllCompilerOptions1:
  case CompileOption::AllCompilerOptions2:
  case CompileOption::AllCompilerOptions3:
  case CompileOption::AllCompilerOptions4:
    return Result::Success;
  }
  llvm_unreachable("A special option has no reader");
}

static uint32_t readOption(CompileData &Data, const OptionTag &Entry) {
  const OptionRow *Option = findOption(Entry.tag);
  if (!Option || Option->handling == OptionHandling::Unknown)
    return readUnknownOption(Data, Entry.tag);
  if (Option->handling == OptionHandling::Special)
    return readSpecialOption(Data, Entry.tag, Entry.value);
  storeOption(Data, *Option, Entry.value);
  return Result::Success;
}

uint32_t zcc::processOptionTagList(CompileData &Data, const TagList *List) {
  const NestedOptions Nested(Data.openOptions, List);
  if (!Nested.isAllowed()) {
    Data.context->print("Option list nested too deeply, or in itself\n");
    return Result::InvalidRequest;
  }
  uint32_t Code = Result::Success;
  for (const OptionTag &Entry : getEntries(List))
    Code |= readOption(Data, Entry);
  return Code;
}
