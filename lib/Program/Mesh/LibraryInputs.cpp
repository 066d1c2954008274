//===- LibraryInputs.cpp - Fragments whose mesh shader comes later --------===//
//
// A pipeline library with a fragment shader has its code before anybody knows the mesh shader. Its
// varyings have the slots of their locations, and the link of the libraries sends each of a vertex
// there. What a primitive has comes in one piece, in the order of the locations, with the mesh
// shader's own number for the primitive in front:
//
//   gl_PrimitiveID | location 0 | location 1 | ...
//
// So these inputs need neighbouring slots that no other one takes, and may have to move together.
//
//===----------------------------------------------------------------------===//

#include "Program/Mesh/FragmentInputs.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zcc {
namespace {

/// The slots of the fragment shader. Masks have a bit for each.
class SlotAllocator {
public:
  void take(uint64_t Mask) { Taken |= Mask; }
  std::optional<uint32_t> findRoom(uint32_t Count, uint32_t Preferred = 0) const;
  uint32_t allocate(uint32_t Count);
  /// The place of a single component; these share slots.
  uint32_t allocateComponent();

private:
  uint64_t Taken = 0;
  uint32_t NextComponent = 0;
};

} // namespace

static void checkRoom([[maybe_unused]] bool HasRoom) {
  assert(HasRoom && "the inputs of the fragment shader need more than 32 slots");
}

std::optional<uint32_t> SlotAllocator::findRoom(uint32_t Count, uint32_t Preferred) const {
  for (uint32_t I = 0; I != NumSlots; ++I) {
    const uint32_t First = (Preferred + I) % NumSlots;
    if (First + Count <= NumSlots && !(Taken >> First & maskTrailingOnes<uint64_t>(Count)))
      return First;
  }
  return std::nullopt;
}

uint32_t SlotAllocator::allocate(uint32_t Count) {
  const std::optional<uint32_t> First = findRoom(Count);
  checkRoom(First.has_value());
  take(maskTrailingOnes<uint64_t>(Count) << *First);
  return *First;
}

uint32_t SlotAllocator::allocateComponent() {
  if (NextComponent % SlotComponents == 0)
    NextComponent = allocate(1) * SlotComponents;
  return NextComponent++;
}

static uint64_t getLocationMask(const GL_SYMBOL &Input) {
  const uint32_t First = uint16_t(Input.location);
  checkRoom(First < NumSlots && Input.numLocations <= NumSlots - First);
  return maskTrailingOnes<uint64_t>(Input.numLocations) << First;
}

static uint64_t getLocationMask(ArrayRef<GL_SYMBOL> Inputs) {
  uint64_t Mask = 0;
  for (const GL_SYMBOL &Input : Inputs)
    if (Input.has(RecordFlag::Used))
      Mask |= getLocationMask(Input);
  return Mask;
}

/// How far the inputs of primitives are from the slots of their locations. The number of the
/// primitive takes the slot in front of location 0 if there is room.
static int32_t choosePrimitiveSlots(SlotAllocator &Slots, uint64_t Locations, bool &HasNumber) {
  const uint32_t First = countTrailingZeros(Locations), End = 64 - countLeadingZeros(Locations);
  if (HasNumber)
    if (const std::optional<uint32_t> Room = Slots.findRoom(End + 1)) {
      Slots.take(maskTrailingOnes<uint64_t>(End + 1) << *Room);
      return *Room + 1;
    }
  HasNumber = false;
  const std::optional<uint32_t> Room = Slots.findRoom(End - First, First);
  checkRoom(Room.has_value());
  Slots.take(maskTrailingOnes<uint64_t>(End - First) << *Room);
  return int32_t(*Room) - int32_t(First);
}

void placePrimitiveInputsByLocation(MeshInterface Fragment) {
  StageSymbolTable &Symbols = *Fragment.symbols;
  const uint64_t OfPrimitives = getLocationMask(Symbols[SymbolKind::PatchInput]);
  if (!OfPrimitives)
    return;
  const Module &M = *Fragment.updater->getModule();
  FragmentInputs Inputs(Fragment);
  SlotAllocator Slots;
  Slots.take(getLocationMask(Symbols[SymbolKind::Input]));

  bool HasNumber = Inputs.findBuiltIn(BuiltInIndex::PrimitiveId);
  const int32_t Distance = choosePrimitiveSlots(Slots, OfPrimitives, HasNumber);
  for (GL_SYMBOL &Input : Symbols[SymbolKind::PatchInput]) {
    if (!Input.has(RecordFlag::Used))
      continue;
    const uint32_t First = Input.location + Distance;
    Input.VIDMask = maskTrailingOnes<uint32_t>(Input.numLocations) << First;
    for (uint32_t L = 0; L != Input.numLocations; ++L) {
      std::string Name = makeArrayElementName(Input.getName(), L);
      if (!M.getNamedGlobal(Name))
        Name = Input.getName().str();
      Inputs.move(SymbolKind::PatchInput, Name,
                  (First + L) * SlotComponents + std::max<int32_t>(Input.component, 0));
    }
  }

  // The built-ins stood behind the inputs of vertices.
  std::optional<uint32_t> Barycentrics;
  for (const GL_SYMBOL &Input : Symbols[SymbolKind::BuiltInInput]) {
    if (!Input.has(RecordFlag::Used))
      continue;
    auto Move = [&](uint32_t Component) {
      Inputs.move(SymbolKind::BuiltInInput, Input.getName(), Component);
    };
    switch (Input.symbolID) {
    case BuiltInIndex::PrimitiveId:
      Move(HasNumber ? (Distance - 1) * SlotComponents : Slots.allocateComponent());
      break;
    case BuiltInIndex::Layer:
    case BuiltInIndex::Viewport:
      Move(Slots.allocateComponent());
      break;
    case BuiltInIndex::ViewIndex:
      bindViewIndexInputSlot(*Fragment.updater, Slots.allocateComponent());
      break;
    case BuiltInIndex::PointCoordinate:
      Move(Slots.allocate(1) * SlotComponents);
      break;
    case BuiltInIndex::Barycentric: // with and without perspective
      if (!Barycentrics)
        Barycentrics = Slots.allocate(1) * SlotComponents;
      Move(*Barycentrics);
      break;
    case BuiltInIndex::ClipDistance:
    case BuiltInIndex::CullDistance: {
      const uint32_t Count = std::max<uint32_t>(Input.arraySize, 1);
      const uint32_t First = Slots.allocate(divideCeil(Count, SlotComponents)) * SlotComponents;
      for (uint32_t I = 0; I != Count; ++I)
        Inputs.move(SymbolKind::BuiltInInput, makeArrayElementName(Input.getName(), I), First + I);
    }
    }
  }
}

} // namespace zcc
