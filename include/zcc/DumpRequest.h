//===- DumpRequest.h - Shader objects as text, for a driver's tools -------===//
//
// ZccInterface::processDumpRequest takes a list of these tags and no context. It prints shader
// objects and the compiler's answers about them, and says what differs between two:
//
//   {DumpTag::textCallback, 0, print}, {DumpTag::objectFile, 0, &Object},
//   {DumpTag::disassembly, 0, 1}
//
// A result with bit 0 is a failure. Result::Differs says that a comparison found something.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_DUMPREQUEST_H
#define ZCC_DUMPREQUEST_H

#include "zcc/LoadZCC.h"

namespace zcc {

namespace DumpTag {
enum Tag : uint32_t {
  nestedList = 0,
#define DUMP_TAG(Tag, Name, Type) Name = Tag,
#include "zcc/DumpTags.def"
};
} // namespace DumpTag

/// Gets characters of 32 bits, the last one a 0.
using WidePrintCallback = void(uint64_t Handle, const uint32_t *Text);

/// The objects of a program, at the slots in which a request gets their results (2 vertex, 4 and 6
/// tessellation, 8 geometry, 10 fragment, 12 compute, 14 task, 16 mesh, 18 fragment behind mesh). A
/// null pointer or an empty buffer for stages that the program doesn't have.
struct ObjectList {
  const CSizedBuf *const *objects;
  uint32_t count;
};

/// The structures of a tree, written to memory of the driver's.
struct MetadataReturnRequest {
  const MetadataDescriptor *descriptor;
  void *destination;
  uint64_t size;
};

/// D = A * B + C. Component types and scope have the numbers of Vulkan.
struct CooperativeMatrixShape {
  uint32_t m, n, k;
  uint32_t a, b, c, result;
  uint32_t scope;
  uint32_t isSaturating;
};

/// The driver sets only the id.
struct CooperativeMatrixQuery {
  static constexpr uint32_t Id = 6022;
  uint32_t id;
  CooperativeMatrixShape shapes[64];
  uint32_t stages; ///< as Vulkan's flags
  uint32_t isSupported : 1;
  uint32_t numShapes : 16;
  uint32_t reserved : 15;
};
static_assert(sizeof(CooperativeMatrixQuery) == 2316);

} // namespace zcc

#endif
