//===- StructureReader.h - Structures of a request as our records ---------===//
//
// A structure comes in the driver's own layout, or as an element of a logged request. Either way it
// becomes the record that InputStructures.def names for its kind.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_CAPTURE_STRUCTUREREADER_H
#define ZCC_REQUEST_CAPTURE_STRUCTUREREADER_H

#include "Request/InputStructures.h"
#include "Request/Options/OptionValues.h"

namespace zcc {

/// Both return TextResult bits. With an odd result the record is of no use. Fields that neither the
/// structure nor the row has a value for keep their own.
uint32_t readStructure(const InputStructureBindings &Bindings, uint32_t Kind, const void *Address,
                       void *Record, llvm::BumpPtrAllocator &Arena);
uint32_t readXmlStructure(const XmlElement &Element, uint32_t Kind, void *Record,
                          const ValueReader &Reader, std::string &Errors);

/// The same for an array of them. Records gets the first one, zeroed before it is read.
uint32_t readStructures(const InputStructureBindings &Bindings, uint32_t Kind, const void *First,
                        uint64_t Count, void *&Records, llvm::BumpPtrAllocator &Arena);
uint32_t readXmlStructures(llvm::ArrayRef<XmlElement> Elements, uint32_t Kind, void *&Records,
                           const ValueReader &Reader, std::string &Errors);

} // namespace zcc

#endif
