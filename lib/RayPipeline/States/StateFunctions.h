//===- StateFunctions.h - Shaders that wait for other shaders --------------===//
//
//   main             main.ss_0            main.ss_1
//     a                a
//     TraceRay         save, schedule
//     b                                     restore
//                                           b
//
// The pieces are called states. Each runs for all rays that wait for it; runtime/rays/states.h says
// how rays are handed on.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_RAYPIPELINE_STATES_STATEFUNCTIONS_H
#define ZCC_RAYPIPELINE_STATES_STATEFUNCTIONS_H

#include "RayPipeline/Memory/RayMemory.h"
#include "RayPipeline/RayPipeline.h"
#include "RayPipeline/States/RayFrame.h"

namespace zcc {

/// Cuts the shader at Index of the pipeline. Returns a result code.
uint32_t buildStateFunctions(RayPipeline &Pipeline, unsigned Index);
/// Adds the search that all shaders of the pipeline use.
uint32_t buildTraversal(RayPipeline &Pipeline, TraversalKind Kind);

//===----------------------------------------------------------------------===//
// The steps
//===----------------------------------------------------------------------===//

/// Replaces what the front end has left: accesses to payloads, attributes and records; where the
/// shader ends, it schedules another.
void lowerShaderEdges(RayMemory &Memory, llvm::Function &Main, uint32_t Kind, RayFrame &Frame);
/// Makes a function of each state. Main is gone afterwards.
llvm::SmallVector<llvm::Function *, 4> cutIntoStates(llvm::Function &Main, uint32_t Kind,
                                                     RayFrame &Frame);
/// Puts in front what finds the invocation's ray, and replaces all that depends on the ray.
void finishStates(RayMemory &Memory, llvm::ArrayRef<llvm::Function *> States, uint32_t Kind,
                  const RayFrame &Frame);

/// Replaces the loads of waiting rays, and the numbers of the lanes that they are in. Lanes
/// exchange values there, so no pass may come before the code generator's own.
void lowerWaitingRays(llvm::Module &M, const CompileData &Data);

/// Base, as a number, plus Offset bytes.
llvm::Value *getPointer(llvm::IRBuilderBase &Builder, llvm::Value *Base, llvm::Value *Offset,
                        llvm::Type *Ty);
/// Offset bytes from the beginning of the ray's stack.
llvm::Value *getStackPointer(llvm::IRBuilderBase &Builder, llvm::Value *Offset, llvm::Type *Ty);
/// The same from the beginning of the shader's frame.
llvm::Value *getFramePointer(llvm::IRBuilderBase &Builder, uint32_t Offset, llvm::Type *Ty);
/// The frame's place in the stack.
llvm::Value *getFrameBase(llvm::IRBuilderBase &Builder);

} // namespace zcc

#endif
