//===- Opcodes.h - SPIR-V instructions by number ---------------------------===//
//
// Each instruction that we know has a name and a category. The decoder hands an
// instruction to the visitor's handler of its category and passes over unknown
// ones.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_OPCODES_H
#define ZCC_FRONTEND_SPIRV_OPCODES_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/STLExtras.h"
#include <cstdint>

namespace zcc {

enum SPVOpcode : uint32_t {
#define SPV_OPCODE(Number, Name, ...) Name = Number,
#include "Frontend/SPIRV/Opcodes.def"
};

/// The first 24 are the classes of the SPIR-V grammar, in its order.
enum class SPVOpcodeCategory : uint32_t {
  Miscellaneous,
  Debug,
  Annotation,
  Extension,
  ModeSetting,
  TypeDeclaration,
  ConstantCreation,
  Memory,
  Function,
  Image,
  Conversion,
  Composite,
  Arithmetic,
  Bit,
  RelationalAndLogical,
  Derivative,
  ControlFlow,
  Atomic,
  Primitive,
  Barrier,
  Group,
  DeviceSideEnqueue,
  Pipe,
  NonUniform,
  RayTracing = 25,
  CooperativeMatrix,
  Reserved, // image processing and clocks
};

/// Which operands are numbers, masks or texts: none, one, all from there on, or how memory is
/// accessed.
struct SPVNumbers {
  enum Kind : uint8_t { None, One, Rest, Access } kind = None;
  uint8_t first = 0;
};

struct SPVOpcodeInfo {
  uint32_t opcode;
  const char *name;
  SPVOpcodeCategory category;
  SPVNumbers numbers;
};

/// Null for an instruction that isn't in the table.
const SPVOpcodeInfo *findOpcodeInfo(uint32_t Opcode);

/// Hands on each operand that is an id.
void visitIds(const SPVOpcodeInfo &Info, llvm::ArrayRef<uint32_t> Operands,
              llvm::function_ref<void(uint32_t Id)> Visit);

/// "Not Set" for an instruction that isn't in the table.
const char *getOpcodeName(uint32_t Opcode);

} // namespace zcc

#endif
