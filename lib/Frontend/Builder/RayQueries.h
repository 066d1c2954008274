//===- RayQueries.h - Ray queries and acceleration structures -------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_RAYQUERIES_H
#define ZCC_FRONTEND_BUILDER_RAYQUERIES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// Gives the functions that the shader calls their bodies.
void finishRays(CodeGenHelper &Builder);
llvm::Type *getRayQueryTy(CodeGenHelper &Builder);
/// Several queries can't share the traversal unit. To be called before the first one is used.
void disableTTURayQuery(CodeGenHelper &Builder);
/// Operands: query, structure, flags, mask, origin, shortest distance, direction, longest one.
void generateRayQueryInitialize(CodeGenHelper &Builder, llvm::ArrayRef<Operand *> Operands);
/// Asks for a value of the query or of one of its two hits. Extra may be null.
llvm::Value *callRayQueryFunction(CodeGenHelper &Builder, llvm::StringRef Name, Operand *Query,
                                  Operand *Extra);
llvm::Value *generateRayQueryProceed(CodeGenHelper &Builder, Operand *Query);
void generateRayQueryTerminate(CodeGenHelper &Builder, Operand *Query);
/// Four columns of three components.
Operand *getRayQueryTransformMatrix(CodeGenHelper &Builder, llvm::StringRef Name, Operand *Query,
                                    Operand *Hit);
// The driver may have shifted all positions of a structure. These undo it.
llvm::Value *subtractRootAABBDelta(CodeGenHelper &Builder, llvm::Value *Position, Operand *Query,
                                   Operand *Hit);
void adjustObjectToWorldByRootDelta(CodeGenHelper &Builder, Operand *Matrix, Operand *Query,
                                    Operand *Hit);
void adjustWorldToObjectByRootDelta(CodeGenHelper &Builder, Operand *Matrix, Operand *Query,
                                    Operand *Hit);
Operand *convertToAccelerationStructure(CodeGenHelper &Builder, Operand *Address);
/// Variables of structures get what tells the driver's ones. To be called behind finalizeShader.
void lowerAccelerationStructureArrays(CodeGenHelper &Builder, llvm::ArrayRef<Symbol *> Symbols);

//===--- What several of the builder's files need ----------------------------===//

/// Asks for what a built-in variable of a ray shader holds. Returns the store into its global.
llvm::Instruction *storeRayBuiltIn(CodeGenHelper &Builder, unsigned Qualifier,
                                   llvm::GlobalVariable &GV, llvm::Instruction *Before);

} // namespace zcc

#endif
