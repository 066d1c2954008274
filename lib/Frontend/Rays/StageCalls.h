//===- StageCalls.h - What a ray shader asks of its pipeline ---------------===//
//
// While a ray shader is compiled nobody knows where its rays, payloads and attributes will be, or
// how another shader is reached. So all of that is a call of a function without a body:
//
//   call void @StoreRayInfo(...)          the ray
//   call void @StorePLCDOffset(i32 %p, i32 30)
//   call void @TraceRay()
//
// The ray-pipeline compiler puts code in the place of the calls.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_RAYS_STAGECALLS_H
#define ZCC_FRONTEND_RAYS_STAGECALLS_H

#include "llvm/IR/IRBuilder.h"
#include <string>

namespace zcc {

struct CompileData;

/// The pointee, element or component type in the names of functions that exist for several types.
std::string getTypeSuffix(llvm::Type *Ty);

/// The function of this name and type. When another type has taken the name, it is `Name.1`,
/// `Name.2` and so on: readers look for such functions by the beginning of their names.
llvm::Function *declareRayFunction(llvm::Module &M, llvm::StringRef Name, llvm::Type *Result,
                                   llvm::ArrayRef<llvm::Type *> Parameters);
llvm::CallInst *callRayFunction(llvm::IRBuilderBase &Builder, llvm::StringRef Name,
                                llvm::Type *Result, llvm::ArrayRef<llvm::Value *> Arguments,
                                const llvm::Twine &ValueName = "");

//===----------------------------------------------------------------------===//
// Other shaders
//===----------------------------------------------------------------------===//

/// Stands for the shader's own payload or callable data in a trace or call that passes it on.
constexpr int32_t OwnRayData = -1;

struct TraceRayOperands {
  llvm::Value *Structure; ///< <2 x i32>
  llvm::Value *RayFlags, *CullMask, *SBTOffset, *SBTStride, *MissIndex;
  llvm::Value *Origin, *TMin, *Direction, *TMax;
  llvm::Value *Payload; ///< offset in the ray's stack
};
void createTraceRay(llvm::IRBuilderBase &Builder, TraceRayOperands Operands, CompileData &Data);
void createCallIndirect(llvm::IRBuilderBase &Builder, llvm::Value *ShaderIndex, llvm::Value *Data);

/// Whether the hit was accepted, as an i1.
llvm::Value *createReportHit(llvm::IRBuilderBase &Builder, llvm::Value *Distance,
                             llvm::Value *HitKind);
void createIgnoreHit(llvm::IRBuilderBase &Builder);
void createAcceptHitAndEndSearch(llvm::IRBuilderBase &Builder);

/// Ray flags 0x100 and 0x200 when the pipeline leaves out all triangles or all boxes.
uint32_t getSkippedGeometry(const CompileData &Data);

/// Where the module's shader goes on when others have worked on its ray.
llvm::SmallVector<llvm::Instruction *, 8> findResumptions(const llvm::Module &M);
/// The lane that the ray is in. When the shader goes on it may be another one.
llvm::Value *createRayLane(llvm::IRBuilderBase &Builder);

//===----------------------------------------------------------------------===//
// Memory of the ray
//===----------------------------------------------------------------------===//

/// Memory for a payload or for callable data. Offset is its place in the ray's stack.
llvm::Value *createRayStackAlloc(llvm::IRBuilderBase &Builder, llvm::Type *Ty, uint32_t Category,
                                 llvm::Value *&Offset);
llvm::Value *createRayStackPointer(llvm::IRBuilderBase &Builder, llvm::Type *Ty,
                                   llvm::Value *Offset);
/// The shader's own payload, callable data or attributes.
llvm::Value *createRayPipelinePointer(llvm::IRBuilderBase &Builder, llvm::Type *Ty,
                                      uint32_t Category, uint32_t Stage);
llvm::Value *createShaderRecordLoad(llvm::IRBuilderBase &Builder, llvm::Value *ByteOffset,
                                    llvm::Type *Ty, uint32_t Stage);

/// The numbers of hit attributes lie one behind the other, as the limit of their size counts them.
constexpr uint64_t MostHitAttributeBytes = 32;
uint64_t getHitAttributeBytes(const llvm::DataLayout &DL, llvm::Type *Ty);
/// Where something is that has this offset in LLVM's layout of the type.
llvm::Value *packHitAttributeOffset(llvm::IRBuilderBase &Builder, const llvm::DataLayout &DL,
                                    llvm::Type *Ty, llvm::Value *Offset);
llvm::Value *createHitAttrLoad(llvm::IRBuilderBase &Builder, llvm::Value *ByteOffset,
                               llvm::Type *Ty);
void createHitAttrStore(llvm::IRBuilderBase &Builder, llvm::Value *V, llvm::Value *ByteOffset);

//===----------------------------------------------------------------------===//
// Built-in variables
//===----------------------------------------------------------------------===//

/// Null when the variable is none of a ray's. Ty is that of the variable.
llvm::Value *createRayBuiltIn(llvm::IRBuilderBase &Builder, unsigned Qualifier, uint32_t Stage,
                              llvm::Type *Ty);

} // namespace zcc

#endif
