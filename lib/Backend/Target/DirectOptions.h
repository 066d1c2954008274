//===- DirectOptions.h - What callers ask of single passes ----------------===//
//
// Nothing stands between the caller and the pass that reads an option of these. A new one compiles
// only those who include this file.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DIRECTOPTIONS_H
#define ZGPU_BACKEND_TARGET_DIRECTOPTIONS_H

namespace zgpu {

struct DirectOptions {
#define DIRECT_OPTION(Tag, Number, Type, Name, Help) Type Name = 0;
#include "zcc/DirectOptions.def"
};

} // namespace zgpu

#endif
