//===- GlslEs3.cpp - The parser of GLSL ES 3.x and Vulkan GLSL -----------===//
//
// Bison makes it of GlslEs3.y.
//
//===----------------------------------------------------------------------===//

#pragma clang diagnostic ignored "-Wunused-but-set-variable"
#pragma clang diagnostic ignored "-Wmissing-field-initializers"
#include "Frontend/GLSL/Parser/GlslEs3.inc"
