//===- StageLayouts.h - What a shader says about its whole stage ----------===//
//
// Layout qualifiers that belong to no variable: primitives, counts of vertices,
// work-group sizes, modes of fragment tests. A front end collects them while it
// reads a shader, and the builder writes them into the module.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_STAGELAYOUTS_H
#define ZCC_FRONTEND_BUILDER_STAGELAYOUTS_H

#include <cstdint>

namespace zcc {

/// Geometry primitives as layout qualifiers name them. The first five can be inputs.
enum class Primitive : uint32_t {
  None,
  Points,
  Lines,
  LinesAdjacency,
  Triangles,
  TrianglesAdjacency,
  LineStrip,
  TriangleStrip
};

struct TessInfo {
  enum : uint32_t { Triangles, Quads, Isolines, NoMode };
  enum : uint32_t { EqualSpacing, FractionalEvenSpacing, FractionalOddSpacing, NoSpacing };
  enum : uint32_t { Clockwise, CounterClockwise, NoOrdering };

  uint32_t primitiveMode = NoMode;
  uint32_t spacing = NoSpacing;
  uint32_t ordering = NoOrdering;
  bool pointMode = false;
  /// Of the control shader's output patch; 0 until the shader says it.
  uint32_t outputVertices = 0;
};

/// A count is -1 until the shader gives one.
struct GSInfo {
  // What the layout list in front of the next `in` or `out` says.
  uint32_t pendingPrimitive = 0;
  int32_t pendingInvocations = -1, pendingMaxVertices = -1, pendingStream = -1;
  // What holds for the shader; primitives are those of Primitive.
  uint32_t inputPrimitive = 0, outputPrimitive = 0;
  int32_t invocations = -1, maxVertices = -1, stream = -1;
};

struct FSInfo {
  bool earlyFragmentTests = false;
  bool postDepthCoverage = false;
  /// Fragment outputs are named at least twice.
  bool outputsReferencedTwice = false;
  bool framebufferFetchRate = false;
  bool forceSampleFrequency = false;
  bool reserved = false;
};

struct ComputeInfo {
  uint32_t localSize[3] = {1, 1, 1};
  /// What the shader has written; -1 for a dimension that it leaves out.
  int32_t declaredLocalSize[3] = {-1, -1, -1};
  bool variableLocalSize = false;
  bool localSizeDeclared = false;
  /// Bytes of `shared` variables.
  uint32_t sharedMemorySize = 0;
  /// Specialization constants that give the size, or -1.
  int32_t localSizeId[3] = {-1, -1, -1};
};

/// How a shader uses gl_ClipDistance and gl_CullDistance.
struct ClipCullInfo {
  /// A bit for each constant index into an array without a size.
  uint32_t clipDistanceIndexMask = 0, cullDistanceIndexMask = 0;
  int32_t clipDistanceMaxIndex = -1, cullDistanceMaxIndex = -1;
  /// The same of gl_in, since a shader can read other distances than it writes.
  int32_t clipDistanceMaxRead = -1, cullDistanceMaxRead = -1;
  /// 0 unless the shader redeclares the array.
  uint32_t clipDistanceRedeclaredSize = 0, cullDistanceRedeclaredSize = 0;
  bool clipDistanceUsed = false, cullDistanceUsed = false;
  /// Whether the built-in block was declared with these members, and without a redeclaration.
  bool clipDeclared = false, cullDeclared = false, declaredWithoutSizes = false;
};

} // namespace zcc

#endif
