//===- RayLibrary.h - The functions behind ray queries and traces ---------===//
//
// runtime/raytracing.cl as bitcode, and how it gets into a shader.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_RAYS_RAYLIBRARY_H
#define ZCC_FRONTEND_RAYS_RAYLIBRARY_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/IR/Module.h"
#include <memory>

namespace zcc {

struct CompileData;

/// The driver's own library, when it has one.
llvm::ArrayRef<uint8_t> getRayLibrary(const CompileData &Data);

/// The types have no names: a context that reads the library twice would number them. Null, with a
/// text in Problem, for bytes that are no module.
std::unique_ptr<llvm::Module> readRayLibrary(llvm::LLVMContext &Context,
                                             llvm::ArrayRef<uint8_t> Bytes, std::string &Problem);

/// What the library asks of the compile becomes constants.
void resolveCompilerOptionCalls(llvm::Module &M, const CompileData &Data);

} // namespace zcc

#endif
