//===- StructureCatalogue.cpp - Which structures there are ----------------===//

#include "Metadata/Records/StructureCatalogue.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringRef.h"
#include <array>
#include <map>
#include <string>
#include <utility>

using namespace llvm;

namespace zcc {
namespace {

using metadata::VERSIONED_STRUCTURE_INFO;

/// Writes down what each version of a structure has added:
///
///   Version 1.0:
///     Added numRegs
class Description {
public:
  void addField(StringRef Name, StringRef Since) {
    auto [Major, Minor] = Since.split('.');
    unsigned Version[2] = {};
    bool IsNumber = !Major.getAsInteger(10, Version[0]) && !Minor.getAsInteger(10, Version[1]);
    assert(IsNumber && "A version is two numbers");
    (void)IsNumber;
    Versions[{Version[0], Version[1]}] += ("\t\tAdded " + Name + "\n").str();
  }

  std::string getText() const {
    std::string Text;
    for (const auto &[Version, Fields] : Versions)
      Text += "\tVersion " + utostr(Version.first) + "." + utostr(Version.second) + ":\n" + Fields;
    return Text;
  }

private:
  std::map<std::pair<unsigned, unsigned>, std::string> Versions;
};

struct Catalogue {
  std::array<VERSIONED_STRUCTURE_INFO, metadata::NumStructureIds> Infos = {};
  std::array<std::string, metadata::NumStructureIds> Descriptions;

  Catalogue() {
#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  {                                                                                                \
    constexpr uint32_t ThisId = Id;                                                                \
    Infos[Id] = {Id, Major, Minor, #Name, nullptr};                                                \
    Description Fields;
#define VALUE(Type, Name, Offset, Since, Form) Fields.addField(#Name, #Since);
#define BITS(Type, Name, Offset, FirstBit, Width, Since, Form) Fields.addField(#Name, #Since);
#define NESTED(Element, Name, Offset, Since) Fields.addField(#Name, #Since);
#define POINTER(Element, Name, Offset, Count, Since) Fields.addField(#Name, #Since);
#define END(Structure)                                                                             \
  Descriptions[ThisId] = Fields.getText();                                                         \
  Infos[ThisId].metadataDesc = Descriptions[ThisId].c_str();                                       \
  }
#include "zcc/Metadata/Structures.def"
  }
};

} // namespace

VERSIONED_STRUCTURE_INFO lookupStructureInfo(uint32_t Id) {
  // Drivers keep pointers to the texts, also while the process ends.
  static const Catalogue &All = *new Catalogue;
  return Id < All.Infos.size() ? All.Infos[Id] : VERSIONED_STRUCTURE_INFO();
}

} // namespace zcc
