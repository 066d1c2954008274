//===- Locations.cpp - Places for the varyings between two stages ---------===//

#include "Symbols/Locations.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Locations with four components
//===----------------------------------------------------------------------===//

bool LocationOccupancy::isFree(uint32_t Location, uint32_t Component, uint32_t Count) const {
  for (uint32_t I = 0; I != Count; ++I)
    if (Components[Location * ZGLC_NUM_CHANNELS + Component + I])
      return false;
  return true;
}

void LocationOccupancy::take(LocationKeys Keys, uint32_t Location, uint32_t Component,
                             uint32_t Count) {
  for (uint32_t I = 0; I != Count; ++I)
    Components.set(Location * ZGLC_NUM_CHANNELS + Component + I);
  Owners[Location] = {Keys.Interpolation, Keys.DefaultInterpolation};
}

LinkStatus LocationOccupancy::findFreeLocation(LocationKeys Keys, uint32_t Location,
                                               uint32_t LocationCount, int32_t Component,
                                               uint32_t ComponentCount, bool CheckOnly) {
  if (Location >= getMaximum() || LocationCount > getMaximum() - Location)
    return LinkStatus::ExceedsMaximum;
  if (CheckOnly) {
    for (uint32_t L = Location; L != Location + LocationCount; ++L)
      take(Keys, L, 0, ZGLC_NUM_CHANNELS);
    return LinkStatus::Success;
  }
  bool IsDeclared = Component != -1;
  if (ComponentCount > ZGLC_NUM_CHANNELS ||
      (IsDeclared && uint32_t(Component) > ZGLC_NUM_CHANNELS - std::max(ComponentCount, 1u)))
    return LinkStatus::ExceedsMaximum;

  auto Fits = [&](uint32_t Start) {
    for (uint32_t L = Location; L != Location + LocationCount; ++L)
      if (!Owners[L].accepts(Keys) || !isFree(L, Start, ComponentCount))
        return false;
    return true;
  };
  uint32_t Start = IsDeclared ? Component : 0;
  uint32_t LastStart = IsDeclared ? Start : ZGLC_NUM_CHANNELS - ComponentCount;
  while (Start <= LastStart && !Fits(Start))
    ++Start;
  if (Start > LastStart)
    return LinkStatus::Conflict;
  // What may still move within its location takes no place yet.
  if (IsDeclared || ComponentCount == ZGLC_NUM_CHANNELS)
    for (uint32_t L = Location; L != Location + LocationCount; ++L)
      take(Keys, L, Start, ComponentCount);
  return LinkStatus::Success;
}

LinkStatus LocationOccupancy::assignLocationComponents(LocationKeys Keys, int32_t &Location,
                                                       uint32_t LocationCount, int32_t &Component,
                                                       uint32_t ComponentCount,
                                                       bool TryAllComponents) {
  uint32_t FirstLocation = Location == -1 ? 0 : Location;
  uint32_t End = Location == -1 ? getMaximum() : FirstLocation + 1;
  uint32_t FirstComponent = Component == -1 ? 0 : Component;
  if (FirstLocation >= getMaximum() || FirstComponent >= ZGLC_NUM_CHANNELS ||
      ComponentCount > ZGLC_NUM_CHANNELS - FirstComponent)
    return LinkStatus::NoPlace;
  uint32_t Offsets =
      TryAllComponents && Component == -1 ? ZGLC_NUM_CHANNELS - ComponentCount + 1 : 1;

  for (uint32_t L = FirstLocation; L < End && LocationCount <= getMaximum() - L; ++L)
    for (uint32_t Start = FirstComponent; Start != FirstComponent + Offsets; ++Start) {
      bool Fits = true;
      for (uint32_t I = 0; Fits && I != LocationCount; ++I)
        Fits = Owners[L + I].accepts(Keys) && isFree(L + I, Start, ComponentCount);
      if (!Fits)
        continue;
      for (uint32_t I = 0; I != LocationCount; ++I)
        take(Keys, L + I, Start, ComponentCount);
      Location = L;
      Component = Start;
      return LinkStatus::Success;
    }
  return LinkStatus::NoPlace;
}

//===----------------------------------------------------------------------===//
// Slots
//===----------------------------------------------------------------------===//

static bool isRangeFree(const BitVector &Slots, uint32_t First, uint32_t Count) {
  uint32_t End = std::min<uint64_t>(uint64_t(First) + Count, Slots.size());
  return First >= End || Slots.find_first_in(First, End) == -1;
}

void markSlotRange(BitVector &Slots, uint32_t First, uint32_t Count) {
  uint32_t End = std::min<uint64_t>(uint64_t(First) + Count, Slots.size());
  if (First < End)
    Slots.set(First, End);
}

LinkStatus reserveSlotRange(BitVector &Slots, uint32_t Maximum, uint32_t First, uint32_t Count) {
  if (First >= Maximum || Count > Maximum - First)
    return LinkStatus::ExceedsMaximum;
  if (!isRangeFree(Slots, First, Count))
    return LinkStatus::Conflict;
  markSlotRange(Slots, First, Count);
  return LinkStatus::Success;
}

LinkStatus assignSlotRange(BitVector &Slots, uint32_t Maximum, int32_t &First, uint32_t Count) {
  uint32_t Start = First == -1 ? 0 : First;
  uint32_t End = First == -1 ? Maximum : Start + 1;
  for (; Start < End && Start < Maximum && Count <= Maximum - Start; ++Start) {
    if (!isRangeFree(Slots, Start, Count))
      continue;
    markSlotRange(Slots, Start, Count);
    First = Start;
    return LinkStatus::Success;
  }
  return LinkStatus::NoPlace;
}

//===----------------------------------------------------------------------===//
// Built-in varyings, one after the other
//===----------------------------------------------------------------------===//

LocationSequencer::Place LocationSequencer::locationAfter(const Placed &Previous,
                                                          const GL_SYMBOL &Current) const {
  const GL_SYMBOL &Before = *Previous.Symbol;
  // The hardware writes them once, and fragments read them with and without perspective.
  if (Before.symbolID == BuiltInIndex::Barycentric && Current.symbolID == BuiltInIndex::Barycentric)
    return makePlace(Previous.Location, Previous.Component);
  // Clip and cull distances are one array for the hardware.
  if (Before.symbolID == BuiltInIndex::ClipDistance &&
      Current.symbolID == BuiltInIndex::CullDistance)
    return makePlace(Previous.Location + Before.arraySize / ZGLC_NUM_CHANNELS,
                     Before.arraySize % ZGLC_NUM_CHANNELS);
  uint32_t End = Previous.Component + ZGLC_NUM_CHANNELS * Previous.Location +
                 getSymbolRecordComponentCount(Before) * Before.getSlotCount();
  uint32_t Location = End / ZGLC_NUM_CHANNELS, Component = End % ZGLC_NUM_CHANNELS;
  if (Component && !Packing)
    return makePlace(Location + 1, 0);
  return makePlace(Location, Component);
}

// The last locations are for built-ins. Those that fragments read most are furthest from the
// shader's own varyings, and what only the hardware reads comes behind them if it must.
constexpr uint32_t FirstFixedLocation = 21, FirstHardwareLocation = 29;

std::optional<uint32_t> getFixedLocation(uint16_t Index) {
  switch (Index) {
  case BuiltInIndex::Barycentric:
    return FirstFixedLocation;
  case BuiltInIndex::ViewIndex:
    return FirstFixedLocation + 1;
  case BuiltInIndex::PointCoordinate:
    return FirstFixedLocation + 2;
  case BuiltInIndex::PrimitiveId:
    return FirstFixedLocation + 3;
  case BuiltInIndex::Viewport:
    return FirstFixedLocation + 4;
  case BuiltInIndex::Layer:
    return FirstFixedLocation + 5;
  case BuiltInIndex::ClipDistance:
  case BuiltInIndex::CullDistance:
    return FirstFixedLocation + 6; // two locations for both
  default:
    return std::nullopt;
  }
}

LocationSequencer::Place LocationSequencer::placeCullAtEnd(const GL_SYMBOL &Cull,
                                                           uint32_t FirstDistance) const {
  return makePlace(FirstDistance + (Cull.arraySize <= ZGLC_NUM_CHANNELS),
                   -Cull.arraySize % ZGLC_NUM_CHANNELS);
}

LocationSequencer::Place LocationSequencer::placeAtFixed(const GL_SYMBOL &Symbol) {
  const std::optional<uint32_t> Fixed = getFixedLocation(Symbol.symbolID);
  if (!Fixed) {
    const uint32_t MostForHardware = MAX_VARYING_COUNT - FirstHardwareLocation;
    const bool HasRoom = First + MostForHardware <= FirstFixedLocation;
    const uint32_t Start = HasRoom ? First : std::max(First, FirstHardwareLocation);
    return makePlace(Start + NumForHardware++, 0);
  }
  Place P = Symbol.symbolID == BuiltInIndex::CullDistance ? placeCullAtEnd(Symbol, *Fixed)
                                                          : makePlace(*Fixed, 0);
  P.Fits &= P.Location >= First;
  return P;
}

LocationSequencer::Place LocationSequencer::placeNext(const GL_SYMBOL &Symbol) {
  if (PlaceBy == Mode::Fixed)
    return placeAtFixed(Symbol);
  const Place P = Last.Symbol ? locationAfter(Last, Symbol) : makePlace(First, 0);
  if (!CullAtEnd || Symbol.symbolID != BuiltInIndex::CullDistance)
    return P;
  const bool HasClip = Last.Symbol && Last.Symbol->symbolID == BuiltInIndex::ClipDistance;
  return placeCullAtEnd(Symbol, HasClip ? Last.Location : P.Location);
}

LocationSequencer::Place LocationSequencer::assignSymbol(const GL_SYMBOL &Symbol) {
  Place P = placeNext(Symbol);
  if (PlaceBy != Mode::Fixed) {
    if (Restart && !LastOrdinary.Symbol && LastConsumerBypass.Symbol)
      P = LastBypass.Symbol ? locationAfter(LastBypass, Symbol) : makePlace(First, 0);
    LastOrdinary = {&Symbol, P.Location, P.Component};
  }
  Last = {&Symbol, P.Location, P.Component};
  return P;
}

LocationSequencer::Place LocationSequencer::assignFlag45Symbol(const GL_SYMBOL &Symbol) {
  Place P = placeNext(Symbol);
  Last = LastBypass = {&Symbol, P.Location, P.Component};
  return P;
}

LocationSequencer::Place LocationSequencer::assignFlag47Symbol(const GL_SYMBOL &Symbol) {
  Place P = placeNext(Symbol);
  Last = LastConsumerBypass = {&Symbol, P.Location, P.Component};
  return P;
}

//===----------------------------------------------------------------------===//
// Records
//===----------------------------------------------------------------------===//

LocationCount getPerElementLocationCount(const GL_SYMBOL &Symbol, uint32_t ShaderStage,
                                         uint32_t Kind, const Module &M) {
  uint32_t Count = Symbol.numLocations;
  if (Kind == SymbolKind::Uniform)
    return {Count, false};
  bool HasElements = Symbol.has(RecordFlag::Array) || Count >= 2;
  if (ShaderStage == Stage::Mesh && HasElements)
    return {Count, true};
  bool IsSplit = ShaderStage == Stage::Vertex || ShaderStage == Stage::Fragment;
  if (Kind == SymbolKind::Output || Kind == SymbolKind::BuiltInOutput)
    IsSplit |= ShaderStage == Stage::TessEval || ShaderStage == Stage::Geometry;
  if (IsSplit)
    return HasElements ? LocationCount{Count, true} : LocationCount{1, false};
  if (Kind == SymbolKind::PatchInput || Kind == SymbolKind::PatchOutput)
    return {Count, false};

  // An array over the vertices of a primitive: its locations are those of one vertex. A variable
  // that nobody reads is gone from the module, but keeps its place.
  const GlobalVariable *Global = M.getNamedGlobal(Symbol.getName());
  if ((Global && !Global->getValueType()->isArrayTy()) || !Symbol.has(RecordFlag::Array))
    return {1, false};
  assert(Symbol.declaredArraySize && "declared array size is expected to be greater than 0");
  return {Count / Symbol.declaredArraySize, false};
}

void resetUndeclaredLocations(MutableArrayRef<GL_SYMBOL> Symbols) {
  for (GL_SYMBOL &Symbol : Symbols)
    if (!Symbol.has(RecordFlag::HasLocation))
      Symbol.location = GL_SYMBOL::NoLocation;
}

void resolveDefaultBlockLocations(MutableArrayRef<GL_SYMBOL> Symbols) {
  for (GL_SYMBOL &Symbol : Symbols) {
    const GL_SYMBOL *Block = Symbol.getParent();
    if (!Block || Block->uboSlot != UniformBlockSlot::DefaultBlock)
      continue;
    const GL_SYMBOL *Uniform = Symbol.uboLocation->uniform;
    assert(Uniform && "Assert Index:[15] parentUniform expected");
    Symbol.location = Uniform->location + Symbol.uboLocation->locationOffset;
    if (DriverType::isSampler(Symbol.dataType) || DriverType::isTexture(Symbol.dataType) ||
        Symbol.dataType == DriverType::ZGL_SAMPLER) {
      Symbol.binding = 0;
      Symbol.bindingStride = 0;
    } else {
      Symbol.symbolID = Symbol.location;
    }
  }
}

//===----------------------------------------------------------------------===//
// Orders
//===----------------------------------------------------------------------===//

/// Ordinary symbols first, then those that bypass a stage, then what the hardware reads.
static unsigned getSequencerClass(const GL_SYMBOL &Symbol) {
  if (Symbol.has(RecordFlag::BypassVarying))
    return 1;
  if (Symbol.has(RecordFlag::ConsumerBypass))
    return 2;
  return Symbol.has(RecordFlag::FixedFunction) ? 3 : 0;
}

bool compareBySequencerClass(const GL_SYMBOL *A, const GL_SYMBOL *B) {
  return std::make_pair(getSequencerClass(*A), A->symbolID) <
         std::make_pair(getSequencerClass(*B), B->symbolID);
}

bool compareBuiltInFirst(const GL_SYMBOL *A, const GL_SYMBOL *B) {
  return std::make_pair(!A->has(RecordFlag::BypassVarying), A->symbolID) <
         std::make_pair(!B->has(RecordFlag::BypassVarying), B->symbolID);
}

bool compareForPlacement(const GL_SYMBOL *A, const GL_SYMBOL *B) {
  if (A->numLocations != B->numLocations)
    return A->numLocations > B->numLocations;
  if (A->numLocations && A->placementPriority != B->placementPriority)
    return A->placementPriority > B->placementPriority;
  uint32_t WidthA = getSymbolRecordComponentCount(*A), WidthB = getSymbolRecordComponentCount(*B);
  if (WidthA != WidthB)
    return WidthA > WidthB;
  return A->getName() < B->getName();
}

bool compareByLocation(const GL_SYMBOL *A, const GL_SYMBOL *B) {
  // Unsigned, so that symbols without a location come last.
  return uint32_t(int32_t(A->location)) < uint32_t(int32_t(B->location));
}

} // namespace zcc
