//===- CapturedVaryings.h - Outputs that transform feedback writes --------===//
//
// A program can write outputs of its last vertex stage to buffers. Drivers name
// them as GLSL does: pos, lights[2], Block.member. The linker looks for the record
// behind each name, and later steps ask whether an output of the module is wanted.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_CAPTUREDVARYINGS_H
#define ZCC_SYMBOLS_CAPTUREDVARYINGS_H

#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/SmallVector.h"
#include <map>
#include <string>

namespace zcc {

constexpr uint32_t WholeVariable = 0xFFFFFFFF;
constexpr unsigned MaxCaptureBuffers = 4;

struct TransformFeedbackEntry {
  GL_SYMBOL *symbol = nullptr;
  uint32_t buffer = 0;
  uint32_t offset = 0;              ///< of the first component, in bytes
  uint32_t element = WholeVariable; ///< the one element that is captured
  uint32_t count = 1;               ///< elements of the output
  uint32_t words = 0;               ///< of each value, when its record doesn't tell

  /// Chooses the element that the indices of a name mean: all of the second block for
  /// `Block[1].lights`. Returns false when the output has no such element.
  bool selectElement(llvm::ArrayRef<uint32_t> Indices);
  /// Are there values that both capture?
  bool overlaps(const TransformFeedbackEntry &Other) const;
};

/// The captured outputs of a program by the names that the driver or the shader gives them.
using CaptureMap = std::map<std::string, TransformFeedbackEntry>;

/// Finds what a name means: one record, or all members of a structure. Indices gets the numbers in
/// its brackets. PlainName also calls members of blocks by their own names. Returns false when
/// there is no such output.
bool collectTransformFeedbackRecords(llvm::StringRef Name, llvm::MutableArrayRef<GL_SYMBOL> Symbols,
                                     llvm::SmallVectorImpl<GL_SYMBOL *> &Found,
                                     llvm::SmallVectorImpl<uint32_t> &Indices, bool PlainName);

/// Is the output global of this name captured? It can be an element: `lights[2]`.
bool matchTransformFeedbackVarying(llvm::StringRef GlobalName, const CaptureMap &Captures);

} // namespace zcc

#endif
