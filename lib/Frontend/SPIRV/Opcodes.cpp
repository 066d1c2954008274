#include "Frontend/SPIRV/Opcodes.h"
#include "llvm/ADT/STLExtras.h"

namespace zcc {

static constexpr SPVOpcodeInfo OpcodeTable[] = {
#define SPV_OPCODE(Number, Name, Category) {Number, #Name, SPVOpcodeCategory::Category},
#include "Frontend/SPIRV/Opcodes.def"
};

const SPVOpcodeInfo *findOpcodeInfo(uint32_t Opcode) {
  const SPVOpcodeInfo *Row = llvm::partition_point(
      OpcodeTable, [&](const SPVOpcodeInfo &Info) { return Info.opcode < Opcode; });
  return Row != std::end(OpcodeTable) && Row->opcode == Opcode ? Row : nullptr;
}

const char *getOpcodeName(uint32_t Opcode) {
  const SPVOpcodeInfo *Info = findOpcodeInfo(Opcode);
  return Info ? Info->name : "Not Set";
}

} // namespace zcc
