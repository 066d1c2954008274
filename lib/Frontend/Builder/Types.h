//===- Types.h - The IR types of GLSL's types and of symbols --------------===//
//
// Flags are the type flags of operands. Widen makes data of medium precision 32 bits wide.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_TYPES_H
#define ZCC_FRONTEND_BUILDER_TYPES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// Flags gets the operand type flags. Returns the type's qualifier.
unsigned getTypeFlagsForNode(const CodeGenHelper &Builder, const GlslType &Ty, uint32_t &Flags);
void getTypeFlagsForSymbolType(const CodeGenHelper &Builder, const SymbolType &Ty, uint32_t &Flags);
llvm::Type *getScalarType(const CodeGenHelper &Builder, uint32_t Flags);
/// The type with the dimensions that it has itself.
llvm::Type *getLLVMTypeForGlslType(const CodeGenHelper &Builder, const GlslType &Ty,
                                   bool Widen = false);
/// The innermost scalar behind member Index of an aggregate.
llvm::Type *getInnermostElementType(llvm::Type *Ty, unsigned Index = 0);
/// V holds the bits of a float, or an integer. Precision 3 is the high one.
llvm::Constant *getScalarConstant(const CodeGenHelper &Builder, bool IsInteger, uint32_t V,
                                  unsigned Precision);

//===--- What several of the builder's files need ----------------------------===//

llvm::Type *getBasicScalarType(const CodeGenHelper &Builder, bool Is16Bit, bool IsInteger,
                               bool Is64Bit = false);
llvm::Type *getLLVMTypeForSymbolType(const CodeGenHelper &Builder, const PoolUIntVector *Dimensions,
                                     const SymbolType &Ty, bool Widen);
llvm::StructType *getStructTypeForFields(const CodeGenHelper &Builder, const TypeList &Fields,
                                         bool Widen);
llvm::Type *getTypeWithPrecision(const CodeGenHelper &Builder, llvm::Type *Ty, unsigned Precision);
llvm::Type *getMatrixVectorType(llvm::Type *MatrixTy, bool Row);
llvm::Type *getMatrixColumnType(llvm::Type *MatrixTy);

} // namespace zcc

#endif
