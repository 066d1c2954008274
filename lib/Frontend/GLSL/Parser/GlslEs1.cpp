//===- GlslEs1.cpp - The parser of GLSL ES 1.00 --------------------------===//
//
// Bison makes it of GlslEs1.y.
//
//===----------------------------------------------------------------------===//

#pragma clang diagnostic ignored "-Wunused-but-set-variable"
#pragma clang diagnostic ignored "-Wmissing-field-initializers"
#include "Frontend/GLSL/Parser/GlslEs1.inc"
