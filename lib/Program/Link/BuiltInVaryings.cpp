//===- BuiltInVaryings.cpp - Built-ins that travel like varyings ----------===//
//
// Layer, viewport and primitive number, clip and cull distances can be read by the
// fragment shader. Then they need a place behind the shader's own varyings. Some of them
// the hardware reads, too, and those stay when nobody else does.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Program/Link/Linker.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {
constexpr uint64_t HardwareReads = RecordFlag::FixedFunction | RecordFlag::FixedFunctionLate;

/// Distances come as arrays, which can be there without any use.
bool isThere(const GL_SYMBOL &Symbol) {
  return Symbol.has(RecordFlag::Used) || !isClipOrCullDistance(Symbol);
}
} // namespace

static bool mayBeUnwritten(const GL_SYMBOL &Input) {
  return isClipOrCullDistance(Input) || Input.symbolID == BuiltInIndex::Layer ||
         Input.symbolID == BuiltInIndex::Viewport;
}

/// A fragment shader may read a layer, a viewport or distances that nobody writes: all are 0.
static void removeUnwrittenInputs(LinkedStage &Consumer, MutableArrayRef<GL_SYMBOL> Outputs) {
  for (GL_SYMBOL &Input : Consumer.symbols[SymbolKind::BuiltInInput]) {
    if (!Input.has(RecordFlag::Used) || !mayBeUnwritten(Input))
      continue;
    FoundSymbol Output =
        findMatchingSymbolRecord(Input, SymbolKind::BuiltInOutput, Outputs, {false, false, true});
    if (Output && isThere(*Output))
      continue;
    for (uint32_t I = 0; isClipOrCullDistance(Input) && I != Input.arraySize; ++I)
      removeUnwrittenBuiltinInput(Consumer.updater, makeArrayElementName(Input.getName(), I));
    removeUnwrittenBuiltinInput(Consumer.updater, Input.getName());
    Input.flags &= ~(RecordFlag::Used | RecordFlag::Active | RecordFlag::ConsumerBypass |
                     RecordFlag::BypassVarying);
  }
}

/// Stages that meet later agree on places without knowing each other. Pipeline libraries are fitted
/// when they are linked, but only by whole locations.
LocationSequencer Linker::getBuiltInSequence(uint32_t FirstLocation) {
  using Mode = LocationSequencer::Mode;
  LocationSequencer Sequence(FirstLocation, MAX_VARYING_COUNT,
                             separateStages ? Mode::Fixed : Mode::AfterPrevious);
  Sequence.CullAtEnd |= pipelineLibraryPart;
  return Sequence;
}

namespace {

/// Which of a stage's built-in outputs the next one reads.
struct BuiltInReads {
  /// Afterwards BypassVarying marks those outputs that the next stage reads.
  BuiltInReads(MutableArrayRef<GL_SYMBOL> Outputs, MutableArrayRef<GL_SYMBOL> Inputs);

  GL_SYMBOL *Clip = nullptr, *Cull = nullptr; ///< the distances, read or not
  SmallPtrSet<const GL_SYMBOL *, 8> Unread;   ///< neither by the next stage nor by the hardware
};

} // namespace

BuiltInReads::BuiltInReads(MutableArrayRef<GL_SYMBOL> Outputs, MutableArrayRef<GL_SYMBOL> Inputs) {
  for (GL_SYMBOL &Output : Outputs) {
    if (!isThere(Output))
      continue;
    if (Output.symbolID == BuiltInIndex::ClipDistance)
      Clip = &Output;
    if (Output.symbolID == BuiltInIndex::CullDistance)
      Cull = &Output;
    if (!Output.has(RecordFlag::BypassVarying))
      continue;
    FoundSymbol Input =
        findMatchingSymbolRecord(Output, SymbolKind::BuiltInInput, Inputs, {false, true, true});
    if (Input && Input->symbolID == BuiltInIndex::PrimitiveId)
      Input->flags |= RecordFlag::BypassVarying;
    if (Input)
      continue;
    if (Output.hasAny(HardwareReads))
      Output.flags &= ~uint64_t(RecordFlag::BypassVarying);
    else
      Unread.insert(&Output);
  }
  // The two are one array, so one takes the other along.
  if (Clip && Cull && (Clip->flags ^ Cull->flags) & RecordFlag::BypassVarying) {
    Clip->flags |= RecordFlag::BypassVarying;
    Cull->flags |= RecordFlag::BypassVarying;
  }
}

static void eraseOutput(LinkedStage &Producer, const GL_SYMBOL &Output) {
  LocationCount Count = getPerElementLocationCount(Output, Producer.kind, SymbolKind::BuiltInOutput,
                                                   *Producer.module);
  if (!Count.IsPerElement)
    Producer.updater.eraseGlobalByName(Output.getName());
  for (uint32_t E = 0; Count.IsPerElement && E != Count.Count; ++E)
    Producer.updater.eraseGlobalByName(makeArrayElementName(Output.getName(), E));
}

/// What needs a place, in the order in which the places are given.
static SmallVector<GL_SYMBOL *, 16> collectPlaced(MutableArrayRef<GL_SYMBOL> Outputs,
                                                  MutableArrayRef<GL_SYMBOL> Inputs,
                                                  const BuiltInReads &Reads) {
  SmallVector<GL_SYMBOL *, 16> Records;
  for (GL_SYMBOL &Output : Outputs)
    if (!Reads.Unread.contains(&Output) && isThere(Output) &&
        (Output.has(RecordFlag::BypassVarying) ||
         Output.has(RecordFlag::Used | RecordFlag::FixedFunction)))
      Records.push_back(&Output);
  for (GL_SYMBOL &Input : Inputs)
    if (Input.has(RecordFlag::ConsumerBypass) && !Input.has(RecordFlag::BypassVarying))
      Records.push_back(&Input);
  sortPointerVector(Records, compareBySequencerClass);
  return Records;
}

uint32_t Linker::linkBuiltInVaryings(uint32_t I, uint32_t FirstLocation, bool &AnyRemoved) {
  LinkedStage &Producer = stages[I], &Consumer = stages[I + 1];
  MutableArrayRef<GL_SYMBOL> Outputs = Producer.symbols[SymbolKind::BuiltInOutput];
  MutableArrayRef<GL_SYMBOL> Inputs = Consumer.symbols[SymbolKind::BuiltInInput];
  auto Fail = [&](LinkStatus Status, StringRef Side, StringRef Name) {
    reportLinkError(Status, Side, Name);
    addError("Error: Linking failed.");
    return uint32_t(LinkResult::Failure);
  };

  if (Consumer.kind == Stage::Fragment)
    removeUnwrittenInputs(Consumer, Outputs);
  const BuiltInReads Reads(Outputs, Inputs);
  for (const GL_SYMBOL *Output : Reads.Unread)
    eraseOutput(Producer, *Output);

  GlobalNodeMap OutputNodes, InputNodes;
  buildGlobalToMetadataMap(OutputNodes,
                           Producer.module->getNamedMetadata(ModuleName::SymbolsOutput));
  buildGlobalToMetadataMap(InputNodes, Consumer.module->getNamedMetadata(ModuleName::SymbolsInput));
  LocationSequencer Sequence = getBuiltInSequence(FirstLocation);
  auto ExpandInput = [&](GL_SYMBOL &Input) {
    expandSymbolLocations(Input, Consumer.kind, SymbolKind::BuiltInInput, *Consumer.module,
                          InputNodes, &Consumer.updater, false, Sequence.isFromEnd(Input));
  };

  for (GL_SYMBOL *Record : collectPlaced(Outputs, Inputs, Reads)) {
    LocationSequencer::Place Place =
        Record->has(RecordFlag::BypassVarying)    ? Sequence.assignFlag45Symbol(*Record)
        : Record->has(RecordFlag::ConsumerBypass) ? Sequence.assignFlag47Symbol(*Record)
                                                  : Sequence.assignSymbol(*Record);
    if (!Place.Fits)
      return Fail(LinkStatus::ExceedsMaximum, "input", Record->getName());
    Record->location = Place.Location;
    Record->component = Place.Component;
    if (Record >= Inputs.begin() && Record < Inputs.end()) {
      ExpandInput(*Record);
      continue;
    }
    expandSymbolLocations(*Record, Producer.kind, SymbolKind::BuiltInOutput, *Producer.module,
                          OutputNodes, nullptr, false);
    if (fetchesByLayer && Record->symbolID == BuiltInIndex::Layer &&
        !findMatchingSymbolRecord(*Record, SymbolKind::BuiltInInput, Inputs, {false, false, true}))
      updateLayerLocation(*Consumer.module, InputNodes, Record->location, Record->component);
    if (!Record->has(RecordFlag::BypassVarying))
      continue;
    FoundSymbol Input =
        findMatchingSymbolRecord(*Record, SymbolKind::BuiltInInput, Inputs, {false, false, true});
    assert((Input || isClipOrCullDistance(*Record)) && "a built-in varying that nobody reads");
    if (!Input)
      continue;
    // A shader that reads only the first distances has a shorter array.
    if (Record->has(RecordFlag::Array) && Record->arraySize < Input->arraySize)
      return Fail(LinkStatus::TypeMismatch, "input/output", Record->getName());
    const uint32_t Unread = Sequence.isFromEnd(*Input) ? Record->arraySize - Input->arraySize : 0;
    const uint32_t Component = Record->component + Unread;
    Input->location = Record->location + Component / ZGLC_NUM_CHANNELS;
    Input->component = Component % ZGLC_NUM_CHANNELS;
    ExpandInput(*Input);
  }
  if (Reads.Clip || Reads.Cull)
    Producer.updater.combineClipCullDistances(Reads.Clip, Reads.Cull, Sequence.CullAtEnd);
  AnyRemoved |= !Reads.Unread.empty() || Producer.kind == Stage::Vertex;
  return 0;
}

} // namespace zcc
