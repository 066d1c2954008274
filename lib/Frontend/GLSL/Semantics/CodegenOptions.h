//===- CodegenOptions.h - The options of one GLSL compile -----------------===//
//
// What the driver's options mean for a GLSL shader. The compile driver fills the
// records once; parser and code generator keep copies.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_CODEGENOPTIONS_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_CODEGENOPTIONS_H

#include <cstdint>

namespace zcc {

struct CodegenOptions {
  bool integerTyping = true;

  // What is computed with 32 bits whatever the shader says.
  bool forceVariables = true, forceUniform = true, defaultHighp = true;
  bool forceInput = true, forceOutput = true, forceBuiltins = true, forceTexCoord = true;
  /// All of a fragment shader is mediump.
  bool fragmentOverride = false;

  // Precision codes.
  uint32_t variablePrecision = 3, inputPrecision = 3, outputPrecision = 3, uniformPrecision = 3;
  uint32_t builtInPrecision = 3;

  int32_t version = 100; ///< of the language: 100, 300, 310, 320 or 400
  bool disableYUV = false;

  bool rotationShaderPatching = false, forceRotationAll = false;
  /// `#extension` may follow other text.
  bool relaxExtensionPPCheck = false;
  bool disableArrayRounding = false;
  bool vulkan = false;
  bool enableColorSpaceConversion = false, enableInitialTexture = false;
  bool allowUniformInGlobalInit = false;
  bool enableScalePointSize = false;
};

/// Built-in functions that are computed with 32 bits: a bit for each function of a group.
struct HighpFunctionMasks {
  uint32_t trigMask = 0, commonMask = 0, common2Mask = 0;
  uint32_t geometricMask = 0, expMask = 0, matrixMask = 0;
};

} // namespace zcc

#endif
