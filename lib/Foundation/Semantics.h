//===- Semantics.h - Variables that the hardware gives or takes -----------===//
//
// Symbols in a module and in a shader object (ZGPUObjSymbol::type) name them by these codes.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_SEMANTICS_H
#define ZGPU_FOUNDATION_SEMANTICS_H

#include <cstdint>

namespace zgpu {

namespace Semantic {
enum : uint32_t {
  User = 0,
  FirstBarycentrics = 9, ///< six kinds: center, centroid, sample, each with and without perspective
  LastBarycentrics = 14,
  BarycentricCoordinate = 15,
  PointSize = 130,
  PointCoordinate = 131,
  Depth = 132,
  CoverageMaskOutput = 133,
  VertexId = 139,
  PrimitiveId = 140,
  InstanceId = 141,
  CoverageMaskInput = 142,
  FrontFacing = 143,
  SampleId = 144,
  DomainLocation = 145,
  GlobalInvocationId = 146,
  WorkGroupId = 147,
  LocalInvocationId = 148,
  LocalInvocationIndex = 149,
  ClipDistance = 150,
  CullDistance = 151,
  Position = 152, ///< also the fragment's
  Layer = 153,
  Viewport = 154,
  DepthGreaterEqual = 155,
  DepthLessEqual = 156,
  RelativePatchId = 162,
  MergedShaderInfo = 166,
  GeometryFlags = 167,
  VertexCount = 177,
  CenterW = 181,
  NumWorkGroups = 200,
  InnerCoverage = 204,
  Stencil = 205,
  ViewId = 206,
  ViewPosition = 207,
  ClipCullVector0 = 208,
  ClipCullVector1 = 209,
  FragmentXY = 210,
  FragmentZW = 211,
  DrawParameters = 212,
  FramebufferTime = 213,
  FoveationQuality = 214,
  PackedFragmentXY = 216,
  ShadingRate = 217,
  CullPrimitive = 218,
  NumTaskGroups = 223, ///< three: x, y and z
  MeshChunkId = 226,
  PrimitiveBuffer = 230,
  MeshPrimitiveId = 235,
  NumMeshGroups = 236, ///< three, too
  TileOffset = 239,
  TileSize = 240,
  TileApronSize = 241,
  DrawId = 242,
  BaseVertex = 243,
  BaseInstance = 244,
  ViewViewport = 245, ///< these have a value for each view
  ViewLayer = 246,
  ViewShadingRate = 247,
  ViewPointSize = 248,
  ViewClipCullVector0 = 249,
  ViewClipCullVector1 = 250,
  SubDrawId = 251
};
} // namespace Semantic

} // namespace zgpu

#endif
