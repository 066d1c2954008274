//===- RayMemory.h - Where a ray keeps what --------------------------------===//
//
// Knows the constants that the driver gives a ray pipeline, and the memory that they lead to:
// shader tables, the record and the stack of each ray. It builds addresses and accesses, but
// changes no shader; the passes beside it do.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_RAYPIPELINE_MEMORY_RAYMEMORY_H
#define ZCC_RAYPIPELINE_MEMORY_RAYMEMORY_H

#include "llvm/IR/IRBuilder.h"
#include <array>

namespace zcc {

struct CompileData;

enum class RayConstant : unsigned {
#define RAY_CONSTANT(Id, Name, Buffer, FirstByte, Registers, IsNeeded) Id,
#include "RayPipeline/Memory/RayConstants.def"
  Count
};

class RayMemory {
public:
  RayMemory(llvm::Module &M, CompileData &Data) : M(M), Data(Data) {}

  llvm::Module &M;
  CompileData &Data;

  /// Declares the driver's constants. Returns a result code: 33 when one is missing, 5 when its
  /// buffer doesn't lie in registers.
  uint32_t createConstants();
  bool has(RayConstant Constant) const { return Constants[unsigned(Constant)]; }

  /// A register of a constant. Ends the compile when the driver hasn't given it.
  llvm::Value *getNumber(llvm::IRBuilderBase &Builder, RayConstant Constant, unsigned Register,
                         const llvm::Twine &Name = "");
  /// The address in two registers, as i8 addrspace(1)*.
  llvm::Value *getAddress(llvm::IRBuilderBase &Builder, RayConstant Constant, unsigned Register,
                          const llvm::Twine &Name = "");
  llvm::Value *getTableStride(llvm::IRBuilderBase &Builder, RayConstant Table);
  /// In bytes.
  llvm::Value *getTableSize(llvm::IRBuilderBase &Builder, RayConstant Table);

  /// Base + Offset bytes, as a pointer to Ty.
  llvm::Value *getPointer(llvm::IRBuilderBase &Builder, llvm::Value *Base, llvm::Value *Offset,
                          llvm::Type *Ty, const llvm::Twine &Name = "");

private:
  uint32_t createConstant(RayConstant Constant, llvm::StringRef Name, uint32_t Buffer,
                          uint32_t FirstByte, uint32_t Registers);

  std::array<llvm::GlobalVariable *, unsigned(RayConstant::Count)> Constants = {};
};

} // namespace zcc

#endif
