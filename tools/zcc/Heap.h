//===- Heap.h - How the command uses memory --------------------------------===//

#ifndef ZGPU_TOOLS_ZCC_HEAP_H
#define ZGPU_TOOLS_ZCC_HEAP_H

namespace zgpu {

/// A compile touches much new memory once. That takes a third less time when the kernel hands it
/// out in large pages.
void useLargePages();

} // namespace zgpu

#endif
