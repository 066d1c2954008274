//===- CompileOptions.h - The switches of one compile's code generation ---===//
//
// Every target machine holds one CompileOptions. The compile driver fills it
// before the first pass runs; passes read it, and a few write single fields
// that later passes read.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_COMPILEOPTIONS_H
#define ZGPU_BACKEND_TARGET_COMPILEOPTIONS_H

#include <string>

namespace zgpu {

/// Which register allocator runs.
enum AllocatorKind : unsigned {
  GreedyAllocator = 0,
  GlobalAllocator = 1,
  GlobalAllocatorOfSimplePipeline = 2, ///< the global one, for a shader without a preamble
};

/// How private memory is laid out: each fiber's bytes together, or a wave's bytes interleaved.
enum MemLayout : unsigned {
  ForcedPerFiber = 0,
  CompilersChoice = 1,
  ForcedPerWave = 2,
};

struct LlcOptionPair {
  unsigned First = 0, Second = 0;
};

struct CompileOptions {
#define FIELD(Type, Name, Default) Type Name = Default;
#include "Backend/Target/CompileOptions.def"

  /// Ends the compile unless the driver has filled the record for this chip.
  void checkChipID(unsigned ID) const;
};

} // namespace zgpu

#endif
