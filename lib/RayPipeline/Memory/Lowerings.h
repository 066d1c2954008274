//===- Lowerings.h - What ray shaders ask becomes accesses to memory -------===//

#ifndef ZCC_RAYPIPELINE_MEMORY_LOWERINGS_H
#define ZCC_RAYPIPELINE_MEMORY_LOWERINGS_H

#include "RayPipeline/Memory/RayMemory.h"
#include "llvm/ADT/STLExtras.h"

namespace zcc {

/// Where the tables of hit and miss shaders are, and how long their records.
void lowerShaderTableQueries(RayMemory &Memory);
/// Calls that give the length of a table's records, until lowerRecordLimits().
inline constexpr char HitRecordBytes[] = "getHitRecordBytes",
                      MissRecordBytes[] = "getMissRecordBytes";
/// Whether a table has the record that a trace or call asks for, and how long it is.
void lowerRecordLimits(RayMemory &Memory);

/// Offset bytes into what the application has written into a shader's record. Behind RecordBytes,
/// which may be null, there are zeros.
llvm::Value *loadFromShaderRecord(llvm::IRBuilderBase &Builder, llvm::Value *Record,
                                  llvm::Value *RecordBytes, llvm::Value *Offset, llvm::Type *Ty);
/// GetIndex gives the number of the record that the ray's shader runs for; ray generation needs
/// none.
void lowerShaderRecordLoads(RayMemory &Memory,
                            llvm::function_ref<llvm::Value *(llvm::IRBuilder<> &)> GetIndex);

/// For pipelines that nobody trusts: see HandedData.cpp.
void fillHandedData(llvm::ArrayRef<llvm::Module *> Shaders);

/// Addresses of acceleration structures.
void lowerStructureHandles(RayMemory &Memory);
/// Bases of descriptor heaps.
void lowerHeapBases(RayMemory &Memory);

} // namespace zcc

#endif
