//===- DumpedObjects.h - The shader objects of a dump request -------------===//

#ifndef ZCC_METADATA_DUMP_DUMPEDOBJECTS_H
#define ZCC_METADATA_DUMP_DUMPEDOBJECTS_H

#include "Metadata/Dump/DumpRequests.h"
#include "Metadata/Dump/StructureText.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Records/StructureTrees.h"
#include <vector>

namespace zcc {

/// Which interface an object was made for: ShaderObjectHeader::mode.
namespace ApplicationType {
enum : uint32_t { None = 0, Plain = 4, Graphics = 6 };
}

/// One element for each slot.
std::vector<llvm::StringRef> getObjects(const ObjectList &Pipeline);

/// Messages go to the request's driver. What an object says of itself is not checked: the compile
/// has done so, as far as it could.
void reportTo(const DumpRequest &Request, MetadataContext &Metadata);

/// Nothing when one of the objects can't be read, or when they don't belong together.
struct PipelineKind {
  uint32_t applicationType = ApplicationType::None; ///< None: there are no objects
  uint32_t architecture = ~0u;                      ///< all ones: not the same for all
};
std::optional<PipelineKind> getPipelineApplicationType(const ObjectList &Pipeline);

/// The answer to a tree, with all that it leads to.
uint32_t fillRecord(MetadataContext &Metadata, const MetadataDescriptor *Tree,
                    MetadataBuffer &Record);

/// A check has ended a step.
constexpr uint32_t CheckFailed = 137;
uint32_t reportFailedCheck(const DumpRequest &Request, llvm::StringRef Check);

} // namespace zcc

#endif
