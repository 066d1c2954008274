//===- BuiltInQualifiers.h - Built-in variables by their qualifiers ---------===//
//
// Each built-in variable has a storage qualifier of its own. Qualifiers.def has the
// names that messages print.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_BUILTINQUALIFIERS_H
#define ZCC_FRONTEND_BUILDER_BUILTINQUALIFIERS_H

namespace zcc {

enum BuiltInQualifier : unsigned {
  EvqInterfaceBlockIn = 16,
  EvqInterfaceBlockOut = 17,
  EvqPrimitiveOutput = 29, ///< of a mesh shader
  EvqPrimitiveInput = 30,
  EvqVertexID = 31,
  EvqInstanceID = 32,
  EvqDrawID = 33,
  EvqBaseVertex = 34,
  EvqBaseInstance = 35,
  EvqVertexIndex = 36,
  EvqInstanceIndex = 37,
  EvqFace = 38,
  EvqFragCoord = 39,
  EvqPackedFragCoord = 40,
  EvqPointCoord = 41,
  EvqPatchVerticesIn = 42,
  EvqInvocationID = 43,
  EvqTessCoord = 44,
  EvqNumWorkGroups = 45,
  EvqLocalGroupSize = 46,
  EvqWorkGroupID = 47,
  EvqLocalInvocationID = 48,
  EvqGlobalInvocationID = 49,
  EvqLocalInvocationIndex = 50,
  EvqSubgroupInvocationID = 51,
  EvqSubgroupSize = 52,
  EvqSubgroupID = 53,
  EvqNumSubgroups = 54,
  EvqSubgroupEqMask = 55,
  EvqSubgroupGeMask = 56,
  EvqSubgroupGtMask = 57,
  EvqSubgroupLeMask = 58,
  EvqSubgroupLtMask = 59,
  EvqNumSamples = 60,
  EvqSampleID = 61,
  EvqSamplePosition = 62,
  EvqSampleMaskIn = 63,
  EvqHelperInvocation = 64,
  EvqLastFragColor = 65,
  EvqLastFragStencil = 66,
  EvqLastFragDepth = 67,
  EvqClipDistanceIn = 68,
  EvqCullDistanceIn = 69,
  EvqPrimitiveIDIn = 70,
  EvqShadingRate = 71,
  EvqLayerIn = 72,
  EvqViewportIndexIn = 73,
  EvqFramebufferClock = 74,
  EvqViewID = 75,
  EvqDeviceIndex = 76,
  EvqFragSize = 78,
  EvqFragInvocationCount = 79,
  EvqFullyCovered = 80,
  EvqBaryCoord = 81,
  EvqBaryCoordNoPersp = 82,
  EvqPosition = 83,
  EvqPointSize = 84,
  EvqClipVertex = 85,
  EvqPrimitiveShadingRate = 86,
  EvqFragColor = 87,
  EvqFragDepth = 88,
  EvqFragDepth2 = 89,
  EvqFragData = 90,
  EvqFragStencilRef = 91,
  EvqSecondaryFragColor = 92,
  EvqSecondaryFragData = 93,
  EvqFogBlend = 94,
  EvqLineCoord = 95,
  EvqFragDepthVec4 = 96,
  EvqTessLevelOuter = 97,
  EvqTessLevelInner = 98,
  EvqBoundingBox = 99,
  EvqLayer = 102,
  EvqViewportIndex = 103,
  EvqPrimitiveID = 104,
  EvqCullPrimitive = 105,
  EvqSampleMask = 106,
  EvqWorkGroupSize = 107,
  EvqFirstInternalConstant = 107,
  EvqMaxSamples = 108,
  EvqLastInternalConstant = 170,
  EvqFirstYuvStandard = 171, ///< itu_601 to itu_709
  EvqLastYuvStandard = 173,
  EvqMaxViewports = 174,
  EvqLaunchID = 175, ///< from here to 199 those of ray stages
  EvqLaunchSize = 176,
  EvqRayPrimitiveID = 177,
  EvqRayInstanceID = 178,
  EvqInstanceCustomIndex = 179,
  EvqRayGeometryIndex = 180,
  EvqWorldRayOrigin = 181,
  EvqWorldRayDirection = 182,
  EvqObjectRayOrigin = 183,
  EvqObjectRayDirection = 184,
  EvqRayTmin = 185,
  EvqRayTmax = 186,
  EvqIncomingRayFlags = 187,
  EvqHitKind = 189,
  EvqObjectToWorld = 190,
  EvqWorldToObject = 192,
  EvqHitTriangleVertexPositions = 194,
  EvqCullMask = 199,
  EvqTileOffset = 200,
  EvqTileDimension = 201,
  EvqTileApronSize = 202,
  EvqUnsupported = 203, ///< SPIR-V has it, we don't
  /// No variable: asks for the work-group size only.
  EvqWorkGroupSetup = 203
};

/// The work-group's size and the limits that a shader can ask for.
constexpr bool isInternalConstant(unsigned Qualifier) {
  return (Qualifier >= EvqFirstInternalConstant && Qualifier <= EvqLastInternalConstant) ||
         Qualifier == EvqMaxViewports;
}

} // namespace zcc

#endif
