//===- Shapes.h - The way in which accesses go over an image or array -----===//
//
//   t(x, y), t(x + 1, y), t(x + 2, y)       Row
//   t(x, y), t(x, y + 1)                    Column/Stride
//   a[0], a[1], a[16], a[17]                Row-Major Rectangle
//
// Neighbours in a row share a line of the cache, those in a column don't.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ACCESSPATTERNS_SHAPES_H
#define ZGPU_ANALYSIS_ACCESSPATTERNS_SHAPES_H

#include "Analysis/AccessPatterns/Distances.h"
#include <string>

namespace zgpu {

enum class AccessShape : uint32_t {
  Point,
  Row,
  ColumnStride,
  PointInLoop,
  RowInLoop,
  ColumnStrideInLoop,
  Diagonal,
  Triangle,
  RowMajorRectangle,
  ColumnMajorRectangle,
  MultipleAccessesInLoop,
  Complex
};
llvm::StringRef getAccessShapeName(AccessShape Shape);

struct AccessShapeResult {
  AccessShape Shape = AccessShape::Complex;
  std::string Explanation; ///< lines that say why it isn't known better
};

/// Group has the accesses to one image or array in one block, in their order.
AccessShapeResult classifyAccessGroup(llvm::ArrayRef<MemAccess> Group,
                                      const AccessDistances &Distances, bool IsInLoop);

} // namespace zgpu

#endif
