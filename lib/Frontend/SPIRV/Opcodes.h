//===- Opcodes.h - SPIR-V instructions by number ---------------------------===//
//
// Each instruction that we know has a name and a category. The decoder hands an
// instruction to the visitor's handler of its category and passes over unknown
// ones.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_OPCODES_H
#define ZCC_FRONTEND_SPIRV_OPCODES_H

#include <cstdint>

namespace zcc {

enum SPVOpcode : uint32_t {
#define SPV_OPCODE(Number, Name, Category) Name = Number,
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

struct SPVOpcodeInfo {
  uint32_t opcode;
  const char *name;
  SPVOpcodeCategory category;
};

/// Null for an instruction that isn't in the table.
const SPVOpcodeInfo *findOpcodeInfo(uint32_t Opcode);

/// "Not Set" for an instruction that isn't in the table.
const char *getOpcodeName(uint32_t Opcode);

} // namespace zcc

#endif
