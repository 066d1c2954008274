#include "Frontend/SPIRV/Opcodes.h"
#include <array>

using namespace llvm;

namespace zcc {

static constexpr SPVNumbers NumberAt(uint8_t Operand) { return {SPVNumbers::One, Operand}; }
static constexpr SPVNumbers NumbersFrom(uint8_t Operand) { return {SPVNumbers::Rest, Operand}; }
static constexpr SPVNumbers AccessAt(uint8_t Operand) { return {SPVNumbers::Access, Operand}; }

static constexpr SPVOpcodeInfo OpcodeTable[] = {
#define SPV_OPCODE(Number, Name, Category, ...)                                                    \
  {Number, #Name, SPVOpcodeCategory::Category, {__VA_ARGS__}},
#include "Frontend/SPIRV/Opcodes.def"
};

/// Nearly all instructions of a module have small numbers. For each of these the place of its row;
/// numbers without one lead to the first.
static constexpr std::array<uint16_t, 512> UsualRows = [] {
  std::array<uint16_t, 512> Rows = {};
  for (size_t I = 0; I != std::size(OpcodeTable); ++I)
    if (OpcodeTable[I].opcode < Rows.size())
      Rows[OpcodeTable[I].opcode] = I;
  return Rows;
}();

const SPVOpcodeInfo *findOpcodeInfo(uint32_t Opcode) {
  if (Opcode < UsualRows.size()) {
    const SPVOpcodeInfo &Usual = OpcodeTable[UsualRows[Opcode]];
    return Usual.opcode == Opcode ? &Usual : nullptr;
  }
  const SPVOpcodeInfo *Row =
      partition_point(OpcodeTable, [&](const SPVOpcodeInfo &Info) { return Info.opcode < Opcode; });
  return Row != std::end(OpcodeTable) && Row->opcode == Opcode ? Row : nullptr;
}

/// Masks that say how memory is accessed. Some bits bring an operand each: the alignment, which is
/// a number, and scopes.
static void visitScopes(ArrayRef<uint32_t> Operands, function_ref<void(uint32_t)> Visit) {
  enum : uint32_t { Aligned = 2, MakeAvailable = 8, MakeVisible = 16 };
  while (!Operands.empty()) {
    const uint32_t Mask = Operands[0];
    size_t Next = 1 + ((Mask & Aligned) != 0);
    for (uint32_t Bit : {MakeAvailable, MakeVisible})
      if (Mask & Bit && Next < Operands.size())
        Visit(Operands[Next++]);
    Operands = Operands.drop_front(std::min(Next, Operands.size()));
  }
}

void visitIds(const SPVOpcodeInfo &Info, ArrayRef<uint32_t> Operands,
              function_ref<void(uint32_t)> Visit) {
  const auto [Kind, First] = Info.numbers;
  const bool HasNumbers = Kind != SPVNumbers::None && Operands.size() > First;
  for_each(HasNumbers ? Operands.take_front(First) : Operands, Visit);
  if (!HasNumbers || Kind == SPVNumbers::Rest)
    return;
  if (Kind == SPVNumbers::Access)
    return visitScopes(Operands.drop_front(First), Visit);
  const ArrayRef<uint32_t> Others = Operands.drop_front(First + 1);
  if (Info.opcode != OpSpecConstantOp) {
    for_each(Others, Visit);
    return;
  }
  // An instruction within the instruction, behind their common type and result.
  SmallVector<uint32_t, 8> Inner(Operands.begin(), Operands.begin() + First);
  Inner.append(Others.begin(), Others.end());
  const SPVOpcodeInfo *InnerInfo = findOpcodeInfo(Operands[First]);
  if (InnerInfo && InnerInfo->opcode != OpSpecConstantOp)
    visitIds(*InnerInfo, Inner, Visit);
}

const char *getOpcodeName(uint32_t Opcode) {
  const SPVOpcodeInfo *Info = findOpcodeInfo(Opcode);
  return Info ? Info->name : "Not Set";
}

} // namespace zcc
