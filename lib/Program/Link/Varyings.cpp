//===- Varyings.cpp - Outputs of a stage meet the inputs of the next one --===//
//
// For a pair of stages: each input that is read must be written, both sides must agree
// on what it is, and what nobody reads is dropped on both sides. What is left gets a
// location, and varyings may share one.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Program/Link/Linker.h"
#include "Request/CompilerContext.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/ElementPlaces.h"
#include "Symbols/VaryingPacking.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

constexpr uint64_t LiveFlags = RecordFlag::Used | RecordFlag::Active;

void deactivate(GL_SYMBOL &Symbol) { Symbol.flags &= ~LiveFlags; }

/// What is known of the varyings of one pair while it is linked. For each input or output a bit.
struct PairState {
  PairState(size_t Outputs, size_t Inputs)
      : Unmatched(Inputs, true), Dead(Inputs), Removed(Outputs), Locations(MAX_VARYING_COUNT) {}

  void markDead(size_t Input) {
    Dead.set(Input);
    Unmatched.reset(Input);
  }

  BitVector Unmatched; ///< inputs that no output has met
  BitVector Dead;      ///< declared, but never read
  BitVector Removed;   ///< outputs that go
  LocationOccupancy Locations;
  SmallVector<GL_SYMBOL *, 4> ReadBack; ///< outputs that their own stage reads
  SmallVector<size_t, 2> HardwareCopies;
};

} // namespace

/// One pair of stages. Patch varyings have rules of their own in a few places.
class Linker::VaryingMatcher {
public:
  VaryingMatcher(Linker &L, uint32_t Entry, bool IsPatch)
      : L(L), Producer(L.stages[Entry]), Consumer(L.stages[Entry + 1]), IsPatch(IsPatch),
        OutputKind(IsPatch ? SymbolKind::PatchOutput : SymbolKind::Output),
        InputKind(IsPatch ? SymbolKind::PatchInput : SymbolKind::Input),
        Outputs(Producer.symbols[OutputKind]), Inputs(Consumer.symbols[InputKind]),
        State(Outputs.size(), Inputs.size()) {
    MayPack = !IsPatch && Producer.kind == Stage::Vertex && Consumer.kind == Stage::Fragment &&
              !L.mCompileData.stages[Producer.stage].EnableRelaxedVectorMatching;
  }

  bool run(bool &AnyRemoved, uint32_t &NumLocations) {
    if (!matchInputs() || !matchOutputs() || !checkUnmatchedInputs())
      return false;
    removeOutputs();
    if (!placeTheRest())
      return false;
    NumLocations = pack();
    AnyRemoved |= State.Removed.any();
    for (GL_SYMBOL *Output : State.ReadBack)
      deactivate(*Output);
    return true;
  }

private:
  bool matchInputs();
  bool isInputDead(const GL_SYMBOL &Output, const GL_SYMBOL &Input);
  void narrowOutput(const GL_SYMBOL &Output, const GL_SYMBOL &Input);
  bool matchOutputs();
  bool isReadBack(const GL_SYMBOL &Output) const;
  bool matchOutput(size_t I);
  void handleUnmatchedOutput(size_t I);
  bool agreeOnPlace(GL_SYMBOL &Output, GL_SYMBOL &Input);
  bool reservePlace(GL_SYMBOL &Output, const GL_SYMBOL &Interpolated, int32_t &Component);
  bool checkUnmatchedInputs();
  void removeOutputs();
  bool placeTheRest();
  uint32_t pack();

  LinkStatus compare(const GL_SYMBOL &Output, const GL_SYMBOL &Input) const {
    // SPIR-V has been checked by whoever made it.
    if (L.isVulkan)
      return LinkStatus::Success;
    InterfaceRules Rules;
    Rules.Level = L.languageVersionClass;
    Rules.BlockPrecision = L.languageVersionClass == 2;
    Rules.Interpolation = true;
    return compareInterfaceSymbols(WrittenSymbol(Output), ReadSymbol(Input), OutputKind,
                                   Producer.kind, Consumer.kind, Rules);
  }
  bool fail(LinkStatus Status, StringRef Side, StringRef Name, bool IsFinal = true) {
    L.reportLinkError(Status, Side, Name);
    if (IsFinal)
      L.addError("Error: Linking failed.");
    return false;
  }
  LocationCount getLocationCount(const GL_SYMBOL &Output) const {
    return getPerElementLocationCount(Output, Producer.kind, OutputKind, *Producer.module);
  }

  Linker &L;
  LinkedStage &Producer, &Consumer;
  bool IsPatch;
  uint32_t OutputKind, InputKind;
  MutableArrayRef<GL_SYMBOL> Outputs, Inputs;
  PairState State;
  bool MayPack;
  GlobalNodeMap OutputNodes;
};

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

bool Linker::VaryingMatcher::matchInputs() {
  bool IsFragment = !IsPatch && Consumer.kind == Stage::Fragment;
  if (IsFragment && L.languageVersionClass == 0) {
    LinkStatus Status = checkBuiltInInvariance(*Producer.module, *Consumer.module);
    if (Status != LinkStatus::Success)
      return fail(Status, "", "");
  }
  buildGlobalToMetadataMap(OutputNodes,
                           Producer.module->getNamedMetadata(ModuleName::SymbolsOutput));
  for (size_t I = 0; I != Inputs.size(); ++I) {
    GL_SYMBOL &Input = Inputs[I];
    if (!Input.has(RecordFlag::Used)) {
      State.markDead(I);
      continue;
    }
    FoundSymbol Output = findMatchingSymbolRecord(Input, OutputKind, Outputs, {false, true});
    // Inputs of a patch count as used from their declaration on.
    if (!Output && IsPatch &&
        updateInterpolateAtUses(*Consumer.module, Input.getName(), Consumer.kind)) {
      State.markDead(I);
      deactivate(Input);
      continue;
    }
    if (!Output)
      return fail(LinkStatus::NoOutput, "input", Input.getName());
    LinkStatus Status = compare(*Output, Input);
    if (Status != LinkStatus::Success)
      return fail(Status, "output", Output->getName());
    if (isInputDead(*Output, Input))
      State.markDead(I);
    else if (IsFragment)
      narrowOutput(*Output, Input);
  }
  return true;
}

/// Elements of an array that aren't read go one by one, on both sides.
bool Linker::VaryingMatcher::isInputDead(const GL_SYMBOL &Output, const GL_SYMBOL &Input) {
  LocationCount Count = getLocationCount(Output);
  if (!Count.IsPerElement || Consumer.kind != Stage::Fragment)
    return updateInterpolateAtUses(*Consumer.module, Input.getName(), Consumer.kind);
  if (DriverType::isMatrix(Input.dataType))
    return false;
  bool IsDead = true;
  for (uint32_t I = 0; I != Count.Count; ++I) {
    std::string Name = makeArrayElementName(Input.getName(), I);
    if (!updateInterpolateAtUses(*Consumer.module, Name, Consumer.kind)) {
      IsDead = false;
      continue;
    }
    std::string OutputName = makeArrayElementName(Output.getName(), I);
    bool IsCaptured = Output.has(RecordFlag::Captured) &&
                      matchTransformFeedbackVarying(OutputName, L.transformFeedbackRecord);
    if (!IsCaptured && !IsPatch && Producer.kind != Stage::TessControl &&
        Producer.kind != Stage::Mesh)
      Producer.updater.eraseGlobalByName(OutputName);
  }
  return IsDead;
}

/// The record of an output says how many components the next stage reads.
void Linker::VaryingMatcher::narrowOutput(const GL_SYMBOL &Output, const GL_SYMBOL &Input) {
  GlobalVariable *Global = Producer.module->getNamedGlobal(Output.getName());
  MDNode *Node = Global ? OutputNodes.lookup(Global) : nullptr;
  if (!Node)
    return;
  ZGPUSymbolInfo Info;
  ZGPUSymbolInfo::readFromMDNode(Node, Info);
  // 64 bits are two components, which only the variables tell.
  const GlobalVariable *Read = Consumer.module->getNamedGlobal(Input.getName());
  auto *Vector = Read ? dyn_cast<FixedVectorType>(Read->getValueType()) : nullptr;
  Info.UsedComponents = Vector ? Vector->getNumElements() : getSymbolRecordComponentCount(Input);
  MDNode *New = ZGPUSymbolInfo::writeToMDNode(Producer.module->getContext(), Info);
  replaceInNamedLists(*Producer.module, Node, New);
  OutputNodes[Global] = New;
}

bool Linker::VaryingMatcher::checkUnmatchedInputs() {
  if (State.Unmatched.none())
    return true;
  for (unsigned I : State.Unmatched.set_bits())
    L.reportLinkError(LinkStatus::NoOutput, "input", Inputs[I].getName());
  L.addError("Error: Linking failed.");
  return false;
}

//===----------------------------------------------------------------------===//
// Outputs
//===----------------------------------------------------------------------===//

bool Linker::VaryingMatcher::matchOutputs() {
  for (size_t I = 0; I != Outputs.size(); ++I)
    if (!matchOutput(I))
      return false;
  return true;
}

/// Does the producer need the output for itself?
bool Linker::VaryingMatcher::isReadBack(const GL_SYMBOL &Output) const {
  return Producer.kind == Stage::TessControl &&
         Producer.updater.isTcsOutputReadBack(Output.getName());
}

bool Linker::VaryingMatcher::matchOutput(size_t I) {
  GL_SYMBOL &Output = Outputs[I];
  FoundSymbol Input = findMatchingSymbolRecord(Output, InputKind, Inputs, {false, true});
  if (!Input) {
    handleUnmatchedOutput(I);
    return true;
  }
  if (State.Dead[Input.Index]) {
    if (isReadBack(Output)) {
      deactivate(*Input);
      handleUnmatchedOutput(I);
    } else if (IsPatch || !Output.has(RecordFlag::Captured)) {
      State.Removed.set(I);
      deactivate(IsPatch ? Output : *Input);
    }
    return true;
  }
  LinkStatus Status = compare(Output, *Input);
  if (Status != LinkStatus::Success)
    return fail(Status, "output", Output.getName(), false);
  State.Unmatched.reset(Input.Index);
  if (MayPack && Input->has(RecordFlag::Flat))
    Output.flags |= RecordFlag::Flat;
  return agreeOnPlace(Output, *Input);
}

void Linker::VaryingMatcher::handleUnmatchedOutput(size_t I) {
  GL_SYMBOL &Output = Outputs[I];
  if (Output.hasAny(RecordFlag::PositionCopy | RecordFlag::PointSizeCopy)) {
    State.HardwareCopies.push_back(I);
    return;
  }
  if (IsPatch && Producer.kind == Stage::Mesh && Output.symbolID == BuiltInIndex::PrimitiveId)
    return;
  if (isReadBack(Output))
    State.ReadBack.push_back(&Output);
  else if (IsPatch || !Output.has(RecordFlag::Captured))
    State.Removed.set(I);
  // A place that the shader has given stays taken, whether the output goes or not. In Vulkan all
  // have one, and only the inputs tell how a location is interpolated.
  int32_t Component = Output.component;
  if (!L.isVulkan && Output.location != GL_SYMBOL::NoLocation)
    State.Locations.findFreeLocation(LocationKeys::of(Output, IsPatch), Output.location,
                                     getLocationCount(Output).Count, Component,
                                     getSymbolRecordComponentCount(Output));
}

bool Linker::VaryingMatcher::agreeOnPlace(GL_SYMBOL &Output, GL_SYMBOL &Input) {
  auto Agree = [](int32_t A, int32_t B) { return A == -1 || B == -1 || A == B; };
  // An output that declares its place needs an input that does so, too, for patches.
  bool LocationsFit = IsPatch ? Output.location == -1 || Output.location == Input.location
                              : Agree(Output.location, Input.location);
  if (!LocationsFit || !Agree(Output.component, Input.component))
    return fail(LinkStatus::LocationMismatch, "output", Output.getName(), false);
  if (Output.location == GL_SYMBOL::NoLocation)
    Output.location = Input.location;
  if (Output.location == GL_SYMBOL::NoLocation)
    return true;

  int32_t Component = Output.component == -1 ? Input.component : Output.component;
  if (Component == -1 && !MayPack)
    Component = 0;
  LocationKeys Keys = LocationKeys::of(Output, IsPatch);
  if (!IsPatch)
    Keys.Interpolation = getInterpolationMode(Input);
  LinkStatus Status =
      State.Locations.findFreeLocation(Keys, Output.location, getLocationCount(Output).Count,
                                       Component, getSymbolRecordComponentCount(Output));
  if (Status != LinkStatus::Success)
    return fail(Status, "output", Output.getName(), false);
  Input.location = Output.location;
  if (IsPatch && Producer.kind != Stage::Mesh && !L.isVulkan)
    Component = std::max(Component, 0);
  Output.component = Input.component = Component;
  return true;
}

/// Takes the removed outputs out of the producer's code.
void Linker::VaryingMatcher::removeOutputs() {
  bool IsTessControl = Producer.kind == Stage::TessControl, IsMesh = Producer.kind == Stage::Mesh;
  assert((!IsPatch || State.Removed.none() || IsTessControl || IsMesh) && "no such case yet.");
  StringSet<> Names;
  for (unsigned I : State.Removed.set_bits()) {
    const GL_SYMBOL &Output = Outputs[I];
    if (IsTessControl || IsMesh) {
      Names.insert(Output.getName());
      continue;
    }
    LocationCount Count = getLocationCount(Output);
    if (!Count.IsPerElement)
      Producer.updater.eraseGlobalByName(Output.getName());
    for (uint32_t E = 0; Count.IsPerElement && E != Count.Count; ++E)
      Producer.updater.eraseGlobalByName(makeArrayElementName(Output.getName(), E));
  }
  if (!Names.empty() && IsTessControl)
    Producer.updater.eraseNamedAddressSpaceUses(Names);
  if (!Names.empty() && IsMesh)
    Producer.updater.eraseMeshOutputGlobals(Names);

  // The copies of position and size are there for transform feedback alone.
  for (size_t I : State.HardwareCopies) {
    bool IsPosition = Outputs[I].has(RecordFlag::PositionCopy);
    if (!(IsPosition ? L.tfWritesPosition : L.tfWritesPointSize))
      State.Removed.set(I);
  }
  for (unsigned I : State.Removed.set_bits())
    deactivate(Outputs[I]);
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

bool Linker::VaryingMatcher::placeTheRest() {
  SmallVector<GL_SYMBOL *, 32> Kept;
  for (size_t I = 0; I != Outputs.size(); ++I)
    if (!State.Removed[I])
      Kept.push_back(&Outputs[I]);
  sortPointerVector(Kept, compareForPlacement);

  for (GL_SYMBOL *Output : Kept) {
    if (Output->location != GL_SYMBOL::NoLocation)
      continue;
    FoundSymbol Input = findMatchingSymbolRecord(*Output, InputKind, Inputs, {});
    LocationKeys Keys = LocationKeys::of(*Output, IsPatch);
    if (Input && !IsPatch)
      Keys.Interpolation = getInterpolationMode(*Input);
    int32_t Location = -1, Component = Output->component;
    uint32_t Width = getSymbolRecordComponentCount(*Output);
    if (MayPack && Component == -1 && Output->has(RecordFlag::PositionCopy)) {
      Component = 0;
      Width = ZGLC_NUM_CHANNELS;
    }
    LinkStatus Status = State.Locations.assignLocationComponents(
        Keys, Location, getLocationCount(*Output).Count, Component, Width, MayPack);
    if (Status != LinkStatus::Success)
      return fail(Status, "input", Output->getName());
    Output->location = Location;
    Output->component = Component;
    if (Input) {
      Input->location = Location;
      Input->component = Component;
    }
  }
  return true;
}

uint32_t Linker::VaryingMatcher::pack() {
  // A mesh shader's outputs are written one by one, and get their places later.
  const bool IsMesh = Producer.kind == Stage::Mesh;
  PackingRules Rules;
  Rules.PackVaryings = MayPack && !IsMesh;
  Rules.MapInputSlots = Consumer.kind == Stage::Fragment;
  const bool HasSharedLocations =
      any_of(Outputs, [](const GL_SYMBOL &Output) { return Output.component > 0; });
  Rules.PackAny = (L.isVulkan || HasSharedLocations) && !IsMesh;
  if (HasSharedLocations && !L.isVulkan && Consumer.kind != Stage::Fragment) {
    // These stages read their inputs from memory, each from its own place.
    Producer.module->getOrInsertNamedMetadata(ModuleName::DisableOutCompPacking);
    Consumer.module->getOrInsertNamedMetadata(ModuleName::DisableInCompPacking);
    L.componentPackingAdjusted = true;
  }
  Rules.IsPreliminary = IsMesh;
  VirtualLocations Places(MAX_VARYING_COUNT);

  SmallVector<GL_SYMBOL *, 32> Kept;
  for (size_t I = 0; I != Outputs.size(); ++I) {
    if (State.Removed[I]) {
      Outputs[I].location = GL_SYMBOL::NoLocation;
      Outputs[I].component = 0;
    }
    Kept.push_back(&Outputs[I]);
  }
  sortPointerVector(Kept, compareByLocation);
  bool HasOverlaps = doArraysOverlap(Kept, Producer.kind, OutputKind, *Producer.module, L.isVulkan);
  uint32_t Count = packVaryingComponents(*Producer.module, OutputKind, Producer.kind, Places, Kept,
                                         nullptr, Producer.updater, Rules);
  Kept.clear();
  for (size_t I = 0; I != Inputs.size(); ++I)
    if (!State.Dead[I])
      Kept.push_back(&Inputs[I]);
  sortPointerVector(Kept, compareByLocation);
  HasOverlaps |= doArraysOverlap(Kept, Consumer.kind, InputKind, *Consumer.module, L.isVulkan);
  if (HasOverlaps && Consumer.kind != Stage::Fragment) {
    moveElementsApart(*Producer.module, /*IsOutput=*/true);
    moveElementsApart(*Consumer.module, /*IsOutput=*/false);
  }
  packVaryingComponents(*Consumer.module, InputKind, Consumer.kind, Places, Kept, nullptr,
                        Consumer.updater, Rules);
  return Count;
}

uint32_t Linker::linkVaryings(uint32_t Entry, bool &AnyRemoved, uint32_t &NumLocations) {
  return VaryingMatcher(*this, Entry, false).run(AnyRemoved, NumLocations) ? 0
                                                                           : LinkResult::Failure;
}

uint32_t Linker::linkPatchVaryings(uint32_t Entry, bool &AnyRemoved, uint32_t &NumLocations) {
  if (stages[Entry].symbols[SymbolKind::PatchOutput].empty() &&
      stages[Entry + 1].symbols[SymbolKind::PatchInput].empty())
    return 0;
  return VaryingMatcher(*this, Entry, true).run(AnyRemoved, NumLocations) ? 0 : LinkResult::Failure;
}

void Linker::pruneUnmatchedPatchInputs(uint32_t Entry) {
  for (GL_SYMBOL &Input : stages[Entry + 1].symbols[SymbolKind::PatchInput])
    if (!findMatchingSymbolRecord(Input, SymbolKind::PatchInput,
                                  stages[Entry].symbols[SymbolKind::PatchOutput], {false, true}))
      deactivate(Input);
}

} // namespace zcc
