//===- ModuleQueries.h - Which kind of shader a module holds --------------===//
//
// Every shader module has a constant `__tessaly_gShaderLang` of four words. The
// first is the shader type, the second the code of the language that it was written
// in, which is also called the shader kind. The other two are 0.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_MODULEQUERIES_H
#define ZGPU_FOUNDATION_MODULEQUERIES_H

#include "Foundation/ModuleNames.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class Function;
class Module;
} // namespace llvm

namespace zgpu {

constexpr llvm::StringLiteral ShaderLangName = ModuleName::ShaderLang;

/// Element 0 of the record.
namespace ShaderType {
enum : unsigned {
  Vertex = 0,
  Fragment = 1,
  Geometry = 2,
  Compute = 7,
  TessellationControl = 8,
  TessellationEvaluation = 9,
  Task = 10,
  Mesh = 11,
  RayTracing = 12,
  None = 13 ///< the module has no record
};
} // namespace ShaderType

/// Element 1 of the record. Codes below 15 come with modules that others have made.
namespace ShaderLanguage {
enum : unsigned {
  Graphics = 15, ///< all our front ends
  None = 16      ///< the module has no record
};
} // namespace ShaderLanguage

/// The shader type; ShaderType::None without a record.
unsigned getShaderLangFirstElement(const llvm::Module *M);
/// The language code; ShaderLanguage::None without a record.
unsigned getShaderKind(const llvm::Module *M);

// Tests of codes that a caller has already read.
constexpr bool isOwnGraphicsModule(unsigned Code) { return Code == ShaderLanguage::Graphics; }
/// One of 4, 5, 6 and 8 to 13.
constexpr bool isForeignModule(unsigned Code) { return Code < 14 && 0x3F70 >> Code & 1; }
constexpr bool isKernelModule(unsigned Type, unsigned Code) { return Type == 7 && Code == 7; }

// Tests of a module. All are false without a record.
/// One of 0, 2 and 3.
inline bool isLegacyGraphicsModule(const llvm::Module *M) {
  unsigned Code = getShaderKind(M);
  return Code == 0 || Code == 2 || Code == 3;
}
/// 1 or 15.
inline bool isGraphicsModule(const llvm::Module *M) {
  unsigned Code = getShaderKind(M);
  return Code == 1 || isOwnGraphicsModule(Code);
}
/// 0 to 3.
inline bool isGraphicsLanguageModule(const llvm::Module *M) { return getShaderKind(M) < 4; }
inline bool isOwnGraphicsModule(const llvm::Module *M) {
  return isOwnGraphicsModule(getShaderKind(M));
}
inline bool isForeignModule(const llvm::Module *M) { return isForeignModule(getShaderKind(M)); }
inline bool isKernelModule(const llvm::Module *M) {
  return isKernelModule(getShaderLangFirstElement(M), getShaderKind(M));
}

/// Is the module of a kind whose registers are allocated by the shader language's own rules: task,
/// mesh and ray-tracing shaders, and compute shaders of languages 11 and 15?
constexpr bool hasComputeRegisters(unsigned Type, unsigned Code) {
  return (Type >= ShaderType::Task && Type <= ShaderType::RayTracing) ||
         (Type == ShaderType::Compute && (Code == 11 || isOwnGraphicsModule(Code)));
}
inline bool hasComputeRegisters(const llvm::Module *M) {
  return hasComputeRegisters(getShaderLangFirstElement(M), getShaderKind(M));
}

/// Without what only debuggers read. LLVM's own count takes five times as long.
size_t countInstructions(const llvm::Function &F);
/// Looks at no more than Limit of them.
bool hasFewerInstructions(const llvm::Function &F, size_t Limit);

/// Visits the functions that have a body, each behind those that it calls, which come with it: one
/// for each call, and null for a pointer. Does any function call itself?
bool visitCalleesFirst(
    llvm::Module &M,
    llvm::function_ref<void(const llvm::Function &, llvm::ArrayRef<const llvm::Function *>)> Visit);

/// Is F an entry of a kernel? Says so an attribute, or the list `opencl.kernels`.
bool isKernel(const llvm::Function &F);

} // namespace zgpu

#endif
