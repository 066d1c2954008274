//===- InterfaceLocations.cpp - Places for a stage without a partner ------===//
//
// The inputs of a program's first stage and the outputs of its last one meet no other
// stage. They go where the shader or the driver wants them, the rest where it is free.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Request/CompilerContext.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/ElementPlaces.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "Symbols/VaryingPacking.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {
// Returned by assignStageIOLocations and assignBuiltInLocations when something didn't fit; both
// return 0 on success. The reason is in the log by then.
constexpr uint32_t LinkFailure = 4;

// Counts whole locations, not components. A stage that isn't listed gets 0, so nothing can be
// placed for it. The result is only the raw limit: getCapacity still clamps it and adds room for
// the sample mask.
uint32_t getMaximumLocations(const CompilerContext &Context, const Module &M, uint32_t ShaderStage,
                             bool IsInput, bool IsVulkan) {
  using Limit = ShaderLimit;
  // Vertex inputs and fragment outputs are no varyings, so they go by the context's limits under
  // Vulkan too.
  const bool IsVarying = ShaderStage != (IsInput ? Stage::Vertex : Stage::Fragment);
  if (IsVulkan && IsVarying)
    return MAX_VARYING_COUNT; // the limits are those of OpenGL ES
  auto Get = [&](Limit Inputs, Limit Outputs) {
    return Context.getLimit(IsInput ? Inputs : Outputs);
  };
  switch (ShaderStage) {
  case Stage::Vertex:
    return Get(Limit::MAX_VERTEX_ATTRIBS, Limit::MAX_VERTEX_OUTPUT_VECTORS);
  case Stage::TessControl:
    // This limit counts components, and a location holds four of them: 64 components make 16
    // locations.
    return Get(Limit::MAX_TESS_CONTROL_INPUT_COMPOENTS, Limit::MAX_TESS_CONTROL_OUTPUT_COMPOENTS) /
           4;
  case Stage::TessEval:
    return Get(Limit::MAX_TESS_EVALUATION_INPUT_COMPOENTS,
               Limit::MAX_TESS_EVALUATION_OUTPUT_COMPOENTS) /
           4;
  case Stage::Geometry:
    return Get(Limit::MAX_GEOMETRY_INPUT_COMPOENTS, Limit::MAX_GEOMETRY_OUTPUT_COMPOENTS) / 4;
  case Stage::Fragment:
    // With dual source blending the two locations stand for the blending indices 0 and 1, not for
    // draw buffers. placeDeclared looks them up by dualSrcBlendingIndex.
    if (!IsInput && M.getNamedMetadata(ModuleName::HasDualSrcBlending))
      return 2;
    return Get(Limit::MAX_VERTEX_OUTPUT_VECTORS, Limit::MAX_DRAW_BUFFERS);
  case Stage::Mesh:
    assert(!IsInput && "mesh shader should not have input");
    return MAX_VARYING_COUNT;
  default:
    return 0;
  }
}

// The first entry with this name wins, and entries without a name are passed over. The result
// points into Reserved, so it lives no longer than that array; it is null when the driver gave no
// place.
const ReservedLocation *findReserved(ArrayRef<ReservedLocation> Reserved, StringRef Name) {
  const ReservedLocation *Found =
      find_if(Reserved, [&](const ReservedLocation &R) { return R.name && Name == R.name; });
  return Found == Reserved.end() ? nullptr : Found;
}
} // namespace

//===----------------------------------------------------------------------===//
// Attributes that share a location
//===----------------------------------------------------------------------===//

/// A driver may bind several attributes to one location. They become one variable, and each reads
/// its own components of it.
void ModuleUpdaterHelper::mergeAliasedVertexInputs(MutableArrayRef<GL_SYMBOL> Symbols,
                                                   ArrayRef<ReservedLocation> Reserved) {
  // Keeps the order of insertion, so the merged variables are created in the same order on every
  // run.
  MapVector<uint32_t, SmallVector<GL_SYMBOL *, 2>> Sharing;
  for (GL_SYMBOL &Symbol : Symbols) {
    // A location given in the shader goes before the driver's, and such an attribute takes no part
    // in the merging.
    if (Symbol.location != GL_SYMBOL::NoLocation)
      continue;
    const ReservedLocation *Place = findReserved(Reserved, Symbol.getName());
    if (!Place)
      continue;
    // Stored even if nobody shares the location: placeDeclared then treats the attribute as if the
    // shader had placed it. A component of -1 means that none was chosen.
    Symbol.location = Place->location;
    Symbol.component = Place->component == NotGiven ? -1 : int8_t(Place->component);
    LocationCount Count =
        getPerElementLocationCount(Symbol, StageNumber, SymbolKind::Input, *mLLVMModule);
    // An attribute enters the list of each location that it covers: one with a count of 3 at
    // location 2 is found under 2, 3 and 4. A count of 0 still takes one.
    for (uint32_t I = 0; I != std::max(Count.Count, 1u); ++I)
      Sharing[Place->location + I].push_back(&Symbol);
  }
  for (auto &[Location, Records] : Sharing)
    if (Records.size() >= 2)
      mergeAliases(Location, Records);
}

// Replaces the variables of all Records at this one location by a single vector, and turns their
// reads into reads of it. An attribute over several locations comes here once for each location
// that it shares, with another column each time.
void ModuleUpdaterHelper::mergeAliases(uint32_t Location, ArrayRef<GL_SYMBOL *> Records) {
  // A matrix that was split into its columns may be there still.
  auto GetGlobal = [&](const GL_SYMBOL &Symbol) {
    // The distance from the attribute's own start is the index of the column: for a matrix at
    // location 2, location 4 holds element 2. Without such a column the whole variable is taken,
    // and the result is null if that is gone too.
    GlobalVariable *Column = mLLVMModule->getNamedGlobal(
        makeArrayElementName(Symbol.getName(), Location - Symbol.location));
    return Column ? Column : mLLVMModule->getNamedGlobal(Symbol.getName());
  };
  auto GetFirst = [](const GL_SYMBOL &Symbol) { return std::max<int32_t>(Symbol.component, 0); };
  uint32_t Width = 0;
  GlobalVariable *First = nullptr;
  for (const GL_SYMBOL *Symbol : Records) {
    // Wide enough for the component that reaches furthest, not for the sum. Two attributes of two
    // components give 4 if they start at 0 and 2, but 2 if both start at 0.
    Width = std::max(Width, GetFirst(*Symbol) + getSymbolRecordComponentCount(*Symbol));
    // The first variable that still exists decides the element type and the symbol information of
    // the shared one.
    if (!First)
      First = GetGlobal(*Symbol);
  }
  if (!First)
    return; // none of them is read

  GlobalNodeMap Nodes;
  buildGlobalToMetadataMap(Nodes, mLLVMModule->getNamedMetadata(ModuleName::SymbolsInput));
  ZGPUSymbolInfo Info;
  // Stays as it is when the variable has no metadata node.
  Info.Category = LGT_ATTRIBUTE;
  if (const MDNode *Node = Nodes.lookup(First))
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
  // Arrays are peeled off first, since getScalarType looks only through vectors.
  Type *Element = First->getValueType();
  while (Element->isArrayTy())
    Element = Element->getArrayElementType();
  Element = Element->getScalarType();
  auto *Shared = new GlobalVariable(*mLLVMModule, FixedVectorType::get(Element, Width), false,
                                    GlobalValue::ExternalLinkage, nullptr,
                                    "$aliasingGV" + Twine(Location * ZGLC_NUM_CHANNELS));
  Shared->setAlignment(Align(16));
  // The location word and the variable's name count in channels, hence the multiplication. The
  // other fields of the word come from the first variable.
  addSymbolInfo(mLLVMModule, Shared,
                LocationField::withLocation(Info.LocationWord, Location * ZGLC_NUM_CHANNELS),
                zgpu::makeSymbolIdWord(zgpu::Semantic::User, Width, Element->isIntegerTy()), Width,
                Info.Category);

  for (GL_SYMBOL *Symbol : Records) {
    // Set before the test for a variable, so that attributes nobody reads get it too.
    // placeDeclared hands the flag to findFreeLocation when several records claim one location.
    Symbol->flags |= RecordFlag::KeepUnread;
    GlobalVariable *Old = GetGlobal(*Symbol);
    if (!Old)
      continue;
    // The loop erases the call it stands on, so the iterator must have moved on before. Every user
    // has to be a direct call; a constant expression in between would fail the cast.
    for (User *U : make_early_inc_range(Old->users())) {
      auto *Read = cast<CallInst>(U);
      // The index within the old variable is moved by the attribute's first component: component 1
      // of an attribute that starts at 2 becomes component 3 of the shared vector. A scalar has
      // only component 0.
      uint64_t Component = Old->getValueType()->isVectorTy()
                               ? cast<ConstantInt>(Read->getArgOperand(1))->getZExtValue()
                               : 0;
      // Attributes of different types may share the vector. The pointer is cast to the type of
      // this read, so the new call returns the same type and can take the old one's place.
      Constant *Pointer = ConstantExpr::getPointerCast(Shared, Read->getType()->getPointerTo());
      CallInst *New =
          emitIntrinsicCall(getIntrinsicID(Read), {Read->getType(), Pointer->getType()},
                            {Pointer, getBuilder(Read).getInt32(GetFirst(*Symbol) + Component),
                             getBuilder(Read).getInt32(1)},
                            "", Read);
      Read->replaceAllUsesWith(New);
      Read->eraseFromParent();
    }
    Old->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// The shader's own inputs and outputs
//===----------------------------------------------------------------------===//

namespace {

/// The inputs or outputs of a stage on their way to their places. The steps are called in the order
/// in which they stand here. Each says in the log what didn't fit.
class LocationPlan {
public:
  LocationPlan(ModuleUpdaterHelper &Updater, std::string &InfoLog, CompilerContext &Context,
               MutableArrayRef<GL_SYMBOL> Symbols, const StageSide &Side);

  void dropUnreadElements();
  bool placeDeclared();
  bool placeOthers();
  void separateOverlappingArrays();
  /// How many locations there are in the end.
  uint32_t pack();

private:
  uint32_t getCapacity() const;
  uint32_t getLocationCount(const GL_SYMBOL &Symbol) const;
  // Returns false so that a step can log and give up in one statement.
  bool fail(LinkStatus Status, const GL_SYMBOL &Symbol) {
    reportLinkError(InfoLog, Status, getSymbolCategoryName(Kind), Symbol.getName(), Context);
    return false;
  }

  ModuleUpdaterHelper &Updater;
  Module &M;
  std::string &InfoLog;
  CompilerContext &Context;
  // The records of the caller's table, not copies: places written here are what the caller sees
  // afterwards.
  MutableArrayRef<GL_SYMBOL> Symbols;
  const uint32_t StageNumber, Kind;
  const bool IsInput, IsPatch;
  const bool IsAttribute, IsColour; ///< these keep the order in which the shader declares them
  const bool HasDualSource;
  // Whether several varyings may share a location; settled in the constructor's body.
  bool MayPack;
  // Must stay below the members above: it is initialized with getCapacity, which reads Updater, M,
  // Context, Symbols, StageNumber, IsInput and IsColour, and members are initialized in the order
  // of their declaration.
  LocationOccupancy Locations;
  SmallVector<GL_SYMBOL *, 16> Placed; ///< all that need a place
};

LocationPlan::LocationPlan(ModuleUpdaterHelper &Updater, std::string &InfoLog,
                           CompilerContext &Context, MutableArrayRef<GL_SYMBOL> Symbols,
                           const StageSide &Side)
    : Updater(Updater), M(*Updater.getModule()), InfoLog(InfoLog), Context(Context),
      Symbols(Symbols), StageNumber(Updater.getStage()), Kind(Side.Kind),
      IsInput(Kind == SymbolKind::Input || Kind == SymbolKind::PatchInput),
      IsPatch(Kind == SymbolKind::PatchInput || Kind == SymbolKind::PatchOutput),
      IsAttribute(StageNumber == Stage::Vertex && Kind == SymbolKind::Input),
      IsColour(StageNumber == Stage::Fragment && Kind == SymbolKind::Output),
      HasDualSource(IsColour && M.getNamedMetadata(ModuleName::HasDualSrcBlending)),
      Locations(getCapacity()) {
  // Packing is only considered between a vertex and a fragment shader. A single struct among the
  // symbols turns it off for all of them.
  const bool MeetsFragments = (StageNumber == Stage::Vertex && Kind == SymbolKind::Output) ||
                              (StageNumber == Stage::Fragment && Kind == SymbolKind::Input);
  MayPack = Side.MayPack && MeetsFragments && none_of(Symbols, [](const GL_SYMBOL &Symbol) {
              return Symbol.dataType == DriverType::GL_STRUCT;
            });
  // Only Placed is filtered. placeDeclared goes through Symbols, so a declared location stays
  // reserved even if its variable is unused.
  for (GL_SYMBOL &Symbol : Symbols)
    if (!Side.OnlyUsed || Symbol.has(RecordFlag::Used))
      Placed.push_back(&Symbol);
}

uint32_t LocationPlan::getCapacity() const {
  // The mask takes none of the colours' locations.
  const bool HasMaskBesideColours = IsColour && any_of(Symbols, [](const GL_SYMBOL &Symbol) {
                                      return Symbol.getName() == "gl_SampleMask";
                                    });
  const uint32_t Maximum =
      getMaximumLocations(Context, M, StageNumber, IsInput, Updater.isVulkan());
  // The mask's place is added after the clamping, so it never costs a colour its location: a limit
  // of 8 becomes 9.
  return std::min(Maximum, MostLocations) + HasMaskBesideColours;
}

// The steps that reserve places must ask here and not the helper directly, or gl_FragData with 8
// elements would need 8 of the 2 locations that dual source blending has.
uint32_t LocationPlan::getLocationCount(const GL_SYMBOL &Symbol) const {
  // Two colours go to one target, whatever length their arrays have.
  if (HasDualSource &&
      (Symbol.getName() == "gl_FragData" || Symbol.getName() == "gl_SecondaryFragDataEXT"))
    return 1;
  return getPerElementLocationCount(Symbol, StageNumber, Kind, M).Count;
}

/// Elements that a fragment shader doesn't read need no values.
void LocationPlan::dropUnreadElements() {
  if (!IsInput || StageNumber != Stage::Fragment)
    return;
  for (const GL_SYMBOL &Symbol : Symbols) {
    // Matrices are left alone, even where their columns are variables of their own.
    if (DriverType::isMatrix(Symbol.dataType))
      continue;
    const LocationCount Count = getPerElementLocationCount(Symbol, StageNumber, Kind, M);
    for (uint32_t I = 0; Count.IsPerElement && I != Count.Count; ++I)
      updateInterpolateAtUses(M, makeArrayElementName(Symbol.getName(), I), StageNumber);
  }
}

/// Reserves the locations that the shader or the driver gives.
bool LocationPlan::placeDeclared() {
  for (GL_SYMBOL &Symbol : Symbols) {
    if (Symbol.location == GL_SYMBOL::NoLocation)
      continue;
    // Both colours belong to location 0 and differ in their index. In the occupancy the index
    // serves as the location, so the second colour takes 1 there while its record keeps location
    // 0.
    if (HasDualSource && Symbol.location)
      return fail(LinkStatus::ExceedsMaximum, Symbol);
    const uint32_t Location = HasDualSource ? Symbol.dualSrcBlendingIndex : Symbol.location;
    const int32_t Component = std::max<int32_t>(Symbol.component, 0);
    const LinkStatus Status = Locations.findFreeLocation(
        LocationKeys::of(Symbol, IsPatch), Location, getLocationCount(Symbol), Component,
        getSymbolRecordComponentCount(Symbol), Symbol.has(RecordFlag::KeepUnread));
    if (Status != LinkStatus::Success)
      return fail(Status, Symbol);
    // Turns a missing component (-1) into 0. pack compares components with 0 to find shared
    // locations.
    Symbol.component = Component;
  }
  return true;
}

/// The others go where it is free, the largest ones first.
bool LocationPlan::placeOthers() {
  // Small variables can then fill what the large ones leave. Attributes and colours are placed in
  // the order of their declaration instead.
  if (!IsAttribute && !IsColour)
    sortPointerVector(Placed, compareForPlacement);
  for (GL_SYMBOL *Symbol : Placed) {
    if (Symbol->location != GL_SYMBOL::NoLocation)
      continue;
    // Location goes in as -1 for "anywhere" and holds the place found afterwards. With packing,
    // the component may be open as well.
    int32_t Location = -1, Component = Symbol->component;
    uint32_t Width = getSymbolRecordComponentCount(*Symbol);
    // Without packing, a variable with no component of its own takes the whole location, so
    // nothing else lands beside it. Copies of the position and the point size do so even when the
    // others are packed.
    if (Component == -1 &&
        (!MayPack || Symbol->hasAny(RecordFlag::PositionCopy | RecordFlag::PointSizeCopy))) {
      Component = 0;
      Width = ZGLC_NUM_CHANNELS;
    }
    const LinkStatus Status =
        Locations.assignLocationComponents(LocationKeys::of(*Symbol, IsPatch), Location,
                                           getLocationCount(*Symbol), Component, Width, MayPack);
    if (Status != LinkStatus::Success) {
      fail(Status, *Symbol);
      InfoLog += "Error: Linking failed.";
      return false;
    }
    Symbol->location = Location;
    Symbol->component = Component;
  }
  return true;
}

/// A stage of another program finds the same variables, and decides the same.
void LocationPlan::separateOverlappingArrays() {
  // Needs the final locations, so it comes after both placing steps, and before pack works with
  // the variables.
  if (!IsAttribute && !IsColour &&
      doArraysOverlap(Placed, StageNumber, Kind, M, Updater.isVulkan()))
    moveElementsApart(M, !IsInput);
}

uint32_t LocationPlan::pack() {
  if (!IsAttribute && !IsColour)
    sortPointerVector(Placed, compareByLocation);
  // As large as the occupancy, including the extra place for a mask.
  VirtualLocations Virtual(Locations.getMaximum());
  PackingRules Rules;
  Rules.PackVaryings = MayPack;
  // The shader itself can put several variables into a location.
  const bool HasSharedLocations = Updater.isVulkan() || any_of(Placed, [](const GL_SYMBOL *Symbol) {
                                    return Symbol->component > 0;
                                  });
  // Inputs of the stages between vertex and fragment are left out unless they are patch inputs.
  // Outside Vulkan, one variable that starts at component 2 is enough to set this.
  Rules.PackAny =
      HasSharedLocations && (IsPatch || !IsInput || IsAttribute || StageNumber == Stage::Fragment);
  return packVaryingComponents(M, Kind, StageNumber, Virtual, Placed, nullptr, Updater, Rules);
}

} // namespace

// Returns 0 or LinkFailure. NumLocations is written only when all steps succeed; it keeps its old
// value for an empty table and after a failure.
uint32_t ModuleUpdaterHelper::assignStageIOLocations(std::string &InfoLog, CompilerContext &Context,
                                                     const StageSide &Side, StageSymbolTable &Table,
                                                     uint32_t &NumLocations) {
  MutableArrayRef<GL_SYMBOL> Symbols = Table[Side.Kind];
  if (Symbols.empty())
    return 0;
  // Has to come before placeDeclared, which reads the locations that this writes into the records.
  // The driver's reserved places are consulted for vertex inputs only.
  if (StageNumber == Stage::Vertex && Side.Kind == SymbolKind::Input)
    mergeAliasedVertexInputs(Symbols, Side.Reserved);
  LocationPlan Plan(*this, InfoLog, Context, Symbols, Side);
  Plan.dropUnreadElements();
  // The second step runs only if the first one succeeded: free places are known once all declared
  // ones are taken.
  if (!Plan.placeDeclared() || !Plan.placeOthers())
    return LinkFailure;
  Plan.separateOverlappingArrays();
  NumLocations = Plan.pack();
  return 0;
}

//===----------------------------------------------------------------------===//
// Built-ins
//===----------------------------------------------------------------------===//

uint32_t ModuleUpdaterHelper::assignBuiltInLocations(std::string &InfoLog, CompilerContext &Context,
                                                     uint32_t ShaderStage, uint32_t Kind,
                                                     StageSymbolTable &Table,
                                                     LocationSequencer Sequence) {
  constexpr uint64_t Placed =
      RecordFlag::BypassVarying | RecordFlag::FixedFunction | RecordFlag::ConsumerBypass;
  SmallVector<GL_SYMBOL *, 8> Records;
  // Clip and cull distances need a place only if they are used. Other built-ins with one of these
  // flags get theirs regardless.
  for (GL_SYMBOL &Symbol : Table[Kind])
    if (Symbol.hasAny(Placed) && (Symbol.has(RecordFlag::Used) || !isClipOrCullDistance(Symbol)))
      Records.push_back(&Symbol);
  // Each place depends on those handed out before, so this order decides the result.
  sortPointerVector(Records, compareBuiltInFirst);

  bool IsInput = Kind == SymbolKind::BuiltInInput;
  GlobalNodeMap Nodes;
  buildGlobalToMetadataMap(Nodes,
                           mLLVMModule->getNamedMetadata(IsInput ? ModuleName::SymbolsInput
                                                                 : ModuleName::SymbolsOutput));
  const GL_SYMBOL *Clip = nullptr, *Cull = nullptr;
  for (GL_SYMBOL *Symbol : Records) {
    // BypassVarying is tested first and wins if a record has ConsumerBypass too. What remains has
    // FixedFunction alone.
    LocationSequencer::Place Place =
        Symbol->has(RecordFlag::BypassVarying)    ? Sequence.assignFlag45Symbol(*Symbol)
        : Symbol->has(RecordFlag::ConsumerBypass) ? Sequence.assignFlag47Symbol(*Symbol)
                                                  : Sequence.assignSymbol(*Symbol);
    // Records before this one have been placed and expanded already; nothing is rolled back.
    if (!Place.Fits) {
      reportLinkError(InfoLog, LinkStatus::ExceedsMaximum, IsInput ? "input" : "output",
                      Symbol->getName(), Context);
      InfoLog += "Error: Linking failed.";
      return LinkFailure;
    }
    Symbol->location = Place.Location;
    Symbol->component = Place.Component;
    expandSymbolLocations(*Symbol, ShaderStage, Kind, *mLLVMModule, Nodes, this, false,
                          Sequence.isFromEnd(*Symbol));
    if (Symbol->symbolID == BuiltInIndex::ClipDistance)
      Clip = Symbol;
    if (Symbol->symbolID == BuiltInIndex::CullDistance)
      Cull = Symbol;
  }
  // Waits for the end of the loop because both distances must have their places. One of the two
  // may be null.
  if (!IsInput && (Clip || Cull))
    combineClipCullDistances(Clip, Cull, Sequence.CullAtEnd);
  return 0;
}

} // namespace zcc
