//===- Interpolation.h - Inputs of fragments at other places, and derivatives ===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_INTERPOLATION_H
#define ZCC_FRONTEND_BUILDER_INTERPOLATION_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// The InterpolationMode of a fragment shader's input with these qualifiers. A centroid comes
/// before the sample.
uint32_t getInterpolationMode(bool IsFlat, bool IsNoPerspective, bool IsCentroid, bool IsSample);

Operand *generateDerivative(CodeGenHelper &Builder, Operand *O, Operand *YFactor, unsigned Operator,
                            bool Fine);
Operand *generateFwidth(CodeGenHelper &Builder, Operand *O, Operand *YFactor, bool Fine);

Operand *generateInterpolateAtCentroid(CodeGenHelper &Builder, Operand *Interpolant);
Operand *generateInterpolateAtSampleOffset(CodeGenHelper &Builder, Operand *Interpolant,
                                           Operand *SampleOrOffset, unsigned Operator);

/// What a vertex of the fragment's primitive has written to the input behind Address.
llvm::Value *readAttributeAtVertex(CodeGenHelper &Builder, llvm::Value *Address,
                                   llvm::Value *Vertex);

//===--- What several of the builder's files need ----------------------------===//

llvm::Value *getBaryCoordinate(CodeGenHelper &Builder, unsigned Mode, llvm::Instruction *Before);
llvm::Value *getInputLocation(CodeGenHelper &Builder, llvm::Value *Address, llvm::StringRef List);

/// Must the shader consider that the picture is turned? Some chips do it themselves.
bool turnsDerivatives(const CodeGenHelper &Builder);

} // namespace zcc

#endif
