//===- StructureCatalogue.cpp - Which structures there are ----------------===//

#include "Metadata/Records/StructureCatalogue.h"
#include "Foundation/MadeOnce.h"
#include "Metadata/Records/Fields.h"
#include "llvm/ADT/StringExtras.h"
#include <array>
#include <map>
#include <string>

using namespace llvm;

namespace zcc {
namespace {

using metadata::VERSIONED_STRUCTURE_INFO;

/// What each version has added:
///
///   Version 1.0:
///     Added numRegs
std::string describe(const StructureRow &Structure) {
  // The map orders the versions, so the text runs from the oldest to the newest however the fields
  // are arranged. Fields of the same version keep the order of the structure.
  std::map<StructureVersion, std::string> Versions;
  for (const FieldRow &Field : Structure.fields)
    Versions[Field.since] += std::string("\t\tAdded ") + Field.name + "\n";
  std::string Text;
  for (const auto &[Version, Fields] : Versions)
    Text += "\tVersion " + utostr(Version.first) + "." + utostr(Version.second) + ":\n" + Fields;
  return Text;
}

// Infos holds pointers into Descriptions, so both have to live together and the strings must not
// change or move after the constructor has run.
struct Catalogue {
  std::array<VERSIONED_STRUCTURE_INFO, metadata::NumStructureIds> Infos = {};
  std::array<std::string, metadata::NumStructureIds> Descriptions;

  Catalogue() {
    for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id) {
      const StructureRow *Structure = getStructure(Id);
      // Ids without a structure are gaps in the array and keep their zeros.
      if (!Structure)
        continue;
      Descriptions[Id] = describe(*Structure);
      Infos[Id] = {Id, Structure->version.first, Structure->version.second, Structure->name,
                   Descriptions[Id].c_str()};
    }
  }
};

} // namespace

VERSIONED_STRUCTURE_INFO lookupStructureInfo(uint32_t Id) {
  // Drivers keep pointers to the texts, also while the process ends.
  const Catalogue &All = zgpu::madeOnce([] { return Catalogue(); });
  // An id beyond the array gets the same zeros as a gap. The entry is returned by value, but its
  // description still points into the catalogue.
  return Id < All.Infos.size() ? All.Infos[Id] : VERSIONED_STRUCTURE_INFO();
}

} // namespace zcc
