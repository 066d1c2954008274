//===- Comparisons.h - What comparisons ask ------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_COMPARISONS_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_COMPARISONS_H

namespace zgpu {

/// The immediate behind the sources of a comparison.
namespace Comparison {
enum : unsigned { Less, LessEqual, Greater, GreaterEqual, Equal, NotEqual };
}

} // namespace zgpu

#endif
