//===- ShaderContainer.h - What a driver keeps of a single shader ---------===//
//
// A shader that waits for its link is a container in the driver's hands: the optimised module with
// the table of its variables, or, when it can't be compiled alone, its source. The writers put it
// into driver memory and into the compile data, from where GL_IRSHADER tells the driver.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_CONTAINERS_SHADERCONTAINER_H
#define ZCC_METADATA_CONTAINERS_SHADERCONTAINER_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/IR/Module.h"
#include <cstdint>
#include <memory>

namespace zcc {

struct CompileData;
class MetadataContext;
struct StageSymbolTable;

namespace ContainerResult {
enum : uint32_t {
  Success = 0,
  Failure = 1,          ///< no memory; a container that is damaged or not one of ours
  TooLarge = 2,         ///< for its 32-bit offsets
  OtherArchitecture = 4 ///< written by a compiler for another machine
};
}

/// Stores the module and the compile's symbol tables. The module cache takes the module.
uint32_t writeIrShaderBinary(uint32_t ShaderType, std::unique_ptr<llvm::Module> &M,
                             CompileData &Data, MetadataContext &Metadata);

uint32_t writeSourceBinary(llvm::StringRef Source, llvm::StringRef EntryPoint, CompileData &Data,
                           MetadataContext &Metadata);

/// Hands a container that came with the request back as the compile's result.
uint32_t validateShaderBinary(CompileData &Data);

/// Reads the module, unless it is still in this slot of the cache. Symbols may be null: then they
/// aren't read. Otherwise they must be empty, and the caller frees them.
uint32_t loadIrShaderBinary(llvm::StringRef Container, CompileData &Data,
                            std::unique_ptr<llvm::Module> &M, StageSymbolTable *Symbols,
                            uint32_t CacheSlot);

/// A program is made of modules or of sources, never of both.
bool binaryKindsAgree(llvm::ArrayRef<llvm::StringRef> Containers);

} // namespace zcc

#endif
