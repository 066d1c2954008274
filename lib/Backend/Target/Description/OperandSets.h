//===- OperandSets.h - Hardware operands in the list of machine operands --===//
//
// LLVM keeps one list of operands. The hardware thinks in results and sources, each of which may
// take several machine operands:
//
//   FSTOREp  base, offset,  a, b, c, d,  count, modifiers
//            `- result 0 -' `source 0 '  `source 1
//
// ZGPUTDOprnd says where such an operand lies, ZGPUOpdSet which values it has, and ZGPUOprndInfo
// describes it as the encoder needs it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_OPERANDSETS_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_OPERANDSETS_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/MachineOperand.h"
#include "llvm/MC/MCInstrDesc.h"

namespace zgpu {

struct ZGPUTDOprnd {
  uint16_t First = 0xFFFF, End = 0xFFFF; ///< machine operands
  uint32_t Type = 0;                     ///< an MCOI::OperandType or OPERAND_REG_OR_IMM

  bool isAbsent() const { return First == 0xFFFF; }
  unsigned size() const { return End - First; }
};

class ZGPUOpdSet {
public:
  enum Kind : unsigned {
    Nothing = 0,
    Registers = 1,
    IntImmediates = 2,
    FPImmediate = 3,
    Memory = 4,
    GlobalAddress = 5,
    Block = 6,
    LocalMemory = 7, ///< a source in local memory, at getOffset, plus a0 when isRegRelAddr
  };

  /// Reads the operand, as often as MI repeats. Increments: its registers advance then.
  void init(const llvm::MachineInstr &MI, ZGPUTDOprnd Operand, unsigned RepeatCount = 0,
            bool Increments = false);
  /// Makes it the result of an instruction that repeats, which always advances.
  void repeatResult(unsigned RepeatCount);

  Kind getKind() const { return SetKind; }
  bool isEmpty() const { return SetKind == Nothing; }
  bool isRegisters() const { return SetKind == Registers; }
  unsigned getNumElems() const { return NumElems; }
  /// Reached through a0: its number is HW_A0 plus getOffset.
  bool isRegRelAddr() const { return RegRelAddr; }
  int getOffset() const { return Offset; }

  /// An immediate, or an element of another list that doesn't advance.
  uint32_t getElement(unsigned Index) const;
  llvm::Register getRegister(unsigned Index) const;
  bool containsRegister(llvm::Register Reg) const;

  const llvm::ConstantFP *getFPImm() const { return Source->getFPImm(); }
  const llvm::GlobalValue *getGlobal() const { return Source->getGlobal(); }
  llvm::MachineBasicBlock *getMBB() const { return Source->getMBB(); }

  // Memory: base and perhaps index register, offset and frame index.
  llvm::Register getBase() const { return Elements[0]; }
  bool hasIndex() const { return HasIndex; }
  llvm::Register getIndex() const { return Elements[1]; }
  int getMemOffset() const { return Elements[2]; }
  int getFrameIndex() const { return Elements[3]; } ///< -1 without one

  /// The machine operand that the first element comes from, and its place.
  const llvm::MachineOperand *getFirstOperand() const { return Source; }

private:
  void readRegisters(const llvm::MachineInstr &MI, ZGPUTDOprnd Operand);
  void readImmediates(const llvm::MachineInstr &MI, ZGPUTDOprnd Operand);
  void readMemory(const llvm::MachineInstr &MI, ZGPUTDOprnd Operand);

  Kind SetKind = Nothing;
  unsigned NumElems = 0;
  bool Replicated = false; ///< element 0 stands for all
  bool RptRegInc = false;  ///< element k is element 0 plus k
  bool RegRelAddr = false;
  bool HasIndex = false;
  int Offset = 0;
  const llvm::MachineOperand *Source = nullptr;
  llvm::SmallVector<uint32_t, 10> Elements;
};

struct ZGPUOprndInfo {
  enum Kind : unsigned {
    None = 0,
    IntImmediate = 1,
    HalfImmediate = 2,   ///< Float holds the value as a single
    SingleImmediate = 3, ///< Float
    Register = 4,
    Memory = 5,
    GlobalAddress = 6,
    Block = 7,
    LocalMemory = 9, ///< Reg is HW_A0 or 0; Offset
  };
  static constexpr unsigned NoRegister = ~0u;

  Kind kind = None;
  int64_t Imm = 0;
  float Float = 0;
  llvm::Register Reg; ///< of memory: the base
  const llvm::GlobalValue *Global = nullptr;
  llvm::MachineBasicBlock *MBB = nullptr;
  uint16_t NumRegs = 0;         ///< consecutive registers; memory: 2 with an index register
  uint32_t HWEncoding = 0;      ///< only when asked for, and of physical registers
  int32_t Offset = 0;           ///< of memory, or behind a0
  unsigned RelativeBase = 0;    ///< HW_A0 when reached through it, else NoRegister; memory: 0
  const llvm::TargetRegisterClass *trc = nullptr; ///< only when asked for
  bool IsKill = false;
};

} // namespace zgpu

#endif
