//===- Picture.h - What a shader has drawn, as a file ----------------------===//

#ifndef ZGPU_TOOLS_ZGPUEXEC_PICTURE_H
#define ZGPU_TOOLS_ZGPUEXEC_PICTURE_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"

namespace zgpu {

/// Pixels have four numbers from 0 to 1, and stand row by row. Returns false when the file can't be
/// written.
bool writePicture(llvm::StringRef File, llvm::ArrayRef<float> Pixels, uint32_t Width);

} // namespace zgpu

#endif
