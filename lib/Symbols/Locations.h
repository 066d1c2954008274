//===- Locations.h - Places for the varyings between two stages -----------===//
//
// A location has four components, and the interface of a stage has at most 32 of
// them. Varyings with a place of their own are checked against each other, the
// others get the first one that is free. One location holds only components that
// are interpolated alike.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_LOCATIONS_H
#define ZCC_SYMBOLS_LOCATIONS_H

#include "Symbols/InterfaceMatching.h"
#include "llvm/ADT/BitVector.h"
#include <optional>
#include <vector>

namespace llvm {
class Module;
} // namespace llvm

namespace zcc {

constexpr uint32_t MAX_VARYING_COUNT = 32;
/// As many as a symbol's record can tell apart. A driver without a limit says INT_MAX or -1.
constexpr uint32_t MostLocations = 1 << 15;
constexpr uint32_t ZGLC_NUM_CHANNELS = 4;

/// What may share a location with what. Equal keys fit together; 0 fits with everything.
struct LocationKeys {
  uint32_t Interpolation = 0;
  uint32_t DefaultInterpolation = 0;

  /// For a symbol that is interpolated, or one of a patch.
  static LocationKeys of(const GL_SYMBOL &Symbol, bool IsPatch) {
    if (IsPatch)
      return {};
    return {getInterpolationMode(Symbol), getDefaultInterpolationMode(Symbol)};
  }
};

/// Which components of an interface are taken, and by what.
class LocationOccupancy {
public:
  explicit LocationOccupancy(uint32_t Maximum = MAX_VARYING_COUNT)
      : Components(Maximum * ZGLC_NUM_CHANNELS), Owners(Maximum) {}

  uint32_t getMaximum() const { return Owners.size(); }

  /// Checks a declared location. Component -1 is one that isn't declared; such a symbol reserves
  /// its place only when it fills the location. CheckOnly looks at the limit alone.
  LinkStatus findFreeLocation(LocationKeys Keys, uint32_t Location, uint32_t LocationCount,
                              int32_t Component, uint32_t ComponentCount, bool CheckOnly = false);

  /// Chooses what is -1 in Location and Component, and reserves the place. Without TryAllComponents
  /// an undeclared component is 0.
  LinkStatus assignLocationComponents(LocationKeys Keys, int32_t &Location, uint32_t LocationCount,
                                      int32_t &Component, uint32_t ComponentCount,
                                      bool TryAllComponents);

private:
  struct Owner {
    uint32_t Interpolation = 0, DefaultInterpolation = 0;
    bool accepts(LocationKeys Keys) const {
      return (!Interpolation || Interpolation == Keys.Interpolation) &&
             (!DefaultInterpolation || DefaultInterpolation == Keys.DefaultInterpolation);
    }
  };
  bool isFree(uint32_t Location, uint32_t Component, uint32_t Count) const;
  void take(LocationKeys Keys, uint32_t Location, uint32_t Component, uint32_t Count);

  llvm::BitVector Components;
  std::vector<Owner> Owners;
};

//===----------------------------------------------------------------------===//
// Slots of resources: one bit each
//===----------------------------------------------------------------------===//

LinkStatus reserveSlotRange(llvm::BitVector &Slots, uint32_t Maximum, uint32_t First,
                            uint32_t Count);
/// First is the only place that is tried, or -1 for the first one that is free.
LinkStatus assignSlotRange(llvm::BitVector &Slots, uint32_t Maximum, int32_t &First,
                           uint32_t Count);
/// Slots beyond the end are passed over.
void markSlotRange(llvm::BitVector &Slots, uint32_t First, uint32_t Count);

//===----------------------------------------------------------------------===//
// Built-in varyings, one after the other
//===----------------------------------------------------------------------===//

/// Where a built-in that fragments can read lies between stages that are linked alone.
std::optional<uint32_t> getFixedLocation(uint16_t BuiltInIndex);

class LocationSequencer {
public:
  enum class Mode { AfterPrevious, Fixed };

  /// First is behind the shader's own varyings.
  LocationSequencer(uint32_t First, uint32_t Maximum, Mode M)
      : CullAtEnd(M == Mode::Fixed), First(First), Maximum(Maximum), PlaceBy(M) {}

  struct Place {
    uint32_t Location;
    uint32_t Component;
    bool Fits; ///< below the maximum
  };
  /// A symbol that no other rule applies to.
  Place assignSymbol(const GL_SYMBOL &Symbol);
  /// One with RecordFlag::BypassVarying.
  Place assignFlag45Symbol(const GL_SYMBOL &Symbol);
  /// One with RecordFlag::ConsumerBypass.
  Place assignFlag47Symbol(const GL_SYMBOL &Symbol);

  /// Ordinary symbols that follow ConsumerBypass ones continue behind the last BypassVarying one.
  bool Restart = false;
  /// The next symbol may begin within the last location.
  bool Packing = false;
  /// Cull distances go from the end to the front, in a location of their own or behind the clip
  /// distances. So a stage finds them without knowing how many distances the other one declares.
  bool CullAtEnd;
  bool isFromEnd(const GL_SYMBOL &Symbol) const {
    return CullAtEnd && Symbol.symbolID == BuiltInIndex::CullDistance;
  }

private:
  /// A record with the place that it got: the record itself may still hold an old one.
  struct Placed {
    const GL_SYMBOL *Symbol = nullptr;
    uint32_t Location = 0, Component = 0;
  };
  Place makePlace(uint32_t Location, uint32_t Component) const {
    return {Location, Component, Location < Maximum};
  }
  Place locationAfter(const Placed &Previous, const GL_SYMBOL &Current) const;
  Place placeCullAtEnd(const GL_SYMBOL &Cull, uint32_t FirstDistance) const;
  Place placeAtFixed(const GL_SYMBOL &Symbol);
  Place placeNext(const GL_SYMBOL &Symbol);

  uint32_t First, Maximum;
  Mode PlaceBy;
  uint32_t NumForHardware = 0;
  Placed Last, LastBypass, LastConsumerBypass, LastOrdinary;
};

//===----------------------------------------------------------------------===//
// Records
//===----------------------------------------------------------------------===//

struct LocationCount {
  uint32_t Count;
  bool IsPerElement; ///< each element is a global of its own
};
/// How many locations a symbol of this kind takes in a stage. M is asked for its global.
LocationCount getPerElementLocationCount(const GL_SYMBOL &Symbol, uint32_t ShaderStage,
                                         uint32_t Kind, const llvm::Module &M);

/// Takes the location from each record that the shader gave none.
void resetUndeclaredLocations(llvm::MutableArrayRef<GL_SYMBOL> Symbols);

/// Uniforms outside of blocks get the location of their parent plus their own offset.
void resolveDefaultBlockLocations(llvm::MutableArrayRef<GL_SYMBOL> Symbols);

// Orders in which records are placed; each says whether A comes before B.
using SymbolOrder = bool (*)(const GL_SYMBOL *A, const GL_SYMBOL *B);
bool compareBySequencerClass(const GL_SYMBOL *A, const GL_SYMBOL *B);
bool compareBuiltInFirst(const GL_SYMBOL *A, const GL_SYMBOL *B);
bool compareForPlacement(const GL_SYMBOL *A, const GL_SYMBOL *B);
bool compareByLocation(const GL_SYMBOL *A, const GL_SYMBOL *B);

/// Equal records keep their order, so that the same program gives the same code.
template <typename Vector> void sortPointerVector(Vector &Symbols, SymbolOrder Order) {
  llvm::stable_sort(Symbols, Order);
}

} // namespace zcc

#endif
