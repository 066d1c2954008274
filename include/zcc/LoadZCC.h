//===- LoadZCC.h - The door through which a driver comes ------------------===//
//
//   ZccInterface Compiler = {sizeof Compiler, 0, InterfaceVersion};
//   LoadZCC(&Compiler);
//   Compiler.createContext(&Options, &Context);     // once
//   Compiler.compile(Context, &Request);            // for each shader and each program
//   Compiler.destroyContext(Context, nullptr);
//
// A request is a list of tags with values. Options.def has the tags of requests, ContextOptions.def
// those of contexts. Results come back through addresses in the list and through the callbacks,
// which run on the thread that made the request. Requests.h has the records.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_LOADZCC_H
#define ZCC_LOADZCC_H

#include "zcc/Requests.h"
#include <cstddef>
#include <cstdint>

namespace zcc {

namespace CompileOption {
/// Further tags of requests, which only the code generator reads.
enum DirectTag : uint32_t {
#define DIRECT_OPTION(Tag, Number, Type, Name, Help) Name = Tag,
#include "zcc/DirectOptions.def"
};
} // namespace CompileOption

//===----------------------------------------------------------------------===//
// The entries
//===----------------------------------------------------------------------===//

constexpr uint32_t InterfaceVersion = 5;

struct ZccInterface {
  uint32_t size;     ///< of this record; a shorter one is refused
  uint32_t reserved; ///< must be 0
  uint32_t interfaceVersion;
  uint32_t unused;
  uint32_t (*createContext)(const TagList *Options, void **Context);
  uint32_t (*destroyContext)(void *Context, const TagList *Options);
  uint32_t (*compile)(void *Context, const TagList *Request);
  uint32_t (*processDumpRequest)(const TagList *Request);
};
static_assert(offsetof(ZccInterface, createContext) == 16 && sizeof(ZccInterface) == 48);

} // namespace zcc

/// Fills in the entries. Returns 0, or Result::OtherInterfaceVersion when the driver expects
/// another version than this compiler has: then it goes without.
extern "C" uint32_t LoadZCC(zcc::ZccInterface *Interface);

#endif
