//===- ModuleReach.h - What an entry point reaches -------------------------===//
//
// Some tools put all shaders of a file into one module, with functions, variables and
// constants that only some of them use. A shader is what its entry point reaches:
//
// - the functions that it calls, and those that they call,
// - all that these name, and what that is made of: types, constants, variables,
// - the inputs and outputs that the entry point lists, and the constants of its modes.
//
// Nothing else is declared or noted. Only the slots of resources count on: a driver without a
// pipeline layout finds them by counting the declarations of each kind.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_MODULEREACH_H
#define ZCC_FRONTEND_SPIRV_MODULEREACH_H

#include "Frontend/SPIRV/Opcodes.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"

namespace zcc {

class SPVVisitor;

/// What takes slots of one kind.
struct SPVSlots {
  enum Kind { None, Texture, SeparateTexture, StorageBlock, UniformBlock } kind = None;
  uint32_t count = 1;
};

class SPVModuleReach {
public:
  /// Reads visitor's words. The entry point is the one with the wanted name and stage, else the
  /// last one. `stage` is the IR builder's number.
  void run(const SPVVisitor &visitor, uint32_t stage);

  uint32_t getExecutionModel() const { return ExecutionModel; }
  /// Nobody else has functions in the module.
  bool isWholeModule() const { return IsWholeModule; }
  bool contains(uint32_t Id) const { return Id < Ids.size() && Ids.test(Id); }
  /// For an instruction outside of functions: does it define or describe something of the shader?
  bool contains(const SPVOpcodeInfo &Info, llvm::ArrayRef<uint32_t> Operands) const;

  /// Those of a variable that isn't part of the shader.
  SPVSlots getSlots(llvm::ArrayRef<uint32_t> Variable) const;

private:
  class Reader;
  llvm::ArrayRef<uint32_t> getDefinition(uint32_t Id) const;

  uint32_t ExecutionModel = 0;
  bool IsWholeModule = false;
  llvm::BitVector Ids;
  llvm::ArrayRef<uint32_t> Words;
  /// Where ids are defined that any function can name.
  llvm::DenseMap<uint32_t, uint32_t> Definitions;
  llvm::DenseSet<uint32_t> BufferBlocks; ///< types of storage buffers in older modules
};

} // namespace zcc

#endif
