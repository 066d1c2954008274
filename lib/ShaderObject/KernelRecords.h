//===- KernelRecords.h - Where an object describes its kernels ------------===//

#ifndef ZGPU_SHADEROBJECT_KERNELRECORDS_H
#define ZGPU_SHADEROBJECT_KERNELRECORDS_H

#include "llvm/ADT/SmallVector.h"

namespace zgpu {

struct ShaderObject;

/// The place of each ZGPUObjKernelSymbol in the section of kernels. None when the section is
/// damaged: the records have lengths of their own.
llvm::SmallVector<size_t, 4> findKernelRecords(const ShaderObject &Object);

} // namespace zgpu

#endif
