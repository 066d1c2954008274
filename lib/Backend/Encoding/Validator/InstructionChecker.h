//===- InstructionChecker.h - The rules for instructions ------------------===//
//
// One checker looks at one function, instruction by instruction:
//
//   InstructionChecker.cpp   the walk, the report, program ends, pseudo instructions
//   CheckOperands.cpp        what all classes share: registers, modifiers, addresses
//   CheckArithmetic.cpp      two sources, three sources, elementary functions
//   CheckMoves.cpp
//   CheckTextures.cpp
//   CheckMemory.cpp          loads, stores and atomics
//
// The rules of single instructions are tables, *Rules.def.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_ENCODING_VALIDATOR_INSTRUCTIONCHECKER_H
#define ZGPU_BACKEND_ENCODING_VALIDATOR_INSTRUCTIONCHECKER_H

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/Twine.h"

namespace zgpu {

/// What a register is, as a bit of the sets that the rules consist of.
enum RegisterKind : unsigned {
  FullTemporary = 0x001,
  HalfTemporary = 0x002,
  FullConstant = 0x004,
  HalfConstant = 0x008,
  ScalarRegister = 0x010,
  PredicateRegister = 0x020,
  StackPointer = 0x040,
  AddressRegister = 0x080,
  DummyRegister = 0x100,
  ProgramCounter = 0x200,
  FullUniform = 0x400,
  HalfUniform = 0x800,
};
constexpr unsigned AnyConstant = FullConstant | HalfConstant;
constexpr unsigned AnyUniform = FullUniform | HalfUniform;
constexpr unsigned AnyHalf = HalfTemporary | HalfConstant | HalfUniform;

class InstructionChecker {
public:
  explicit InstructionChecker(const llvm::MachineFunction &MF);

  /// Comes back only when all is well.
  void run();

private:
  using MachineInstr = llvm::MachineInstr;
  using Twine = llvm::Twine;

  void check(const MachineInstr &MI);
  /// Makes MI the instruction that a finding is about.
  void take(const MachineInstr &MI);
  [[noreturn]] void report(llvm::StringRef Finding, const Twine &Detail);

  void checkFlow(const MachineInstr &MI);
  void checkPseudo(const MachineInstr &MI);
  void checkInitialResults(const MachineInstr &MI);

  //===--- Operands -------------------------------------------------------===//

  /// Operands are asked for with the classes of their registers.
  static ZGPUOprndInfo getResult(const MachineInstr &MI);
  static ZGPUOprndInfo getSource(const MachineInstr &MI, unsigned Index);
  /// Reached through a0?
  static bool isRelative(const ZGPUOprndInfo &Info);

  unsigned getRegisterKind(const ZGPUOprndInfo &Info);
  /// These two return the register's kind.
  unsigned checkSourceRegister(const ZGPUOprndInfo &Info, unsigned Allowed, bool MayBeRelative);
  /// Count 0: as many registers as there are.
  unsigned checkResultRegister(const ZGPUOprndInfo &Info, unsigned Allowed, bool MayBeRelative,
                               unsigned Count);
  void requireRegister(const ZGPUOprndInfo &Info, llvm::StringRef Expected = "Register");
  void requireKind(const ZGPUOprndInfo &Info, unsigned Kind, unsigned Allowed);
  void checkLocalMemoryOffset(const ZGPUOprndInfo &Info);
  /// 0 to 2^Bits - 1.
  void checkUnsignedImmediate(const ZGPUOprndInfo &Info, unsigned Bits);
  void checkRepeat(const MachineInstr &MI, unsigned Most);
  void checkOperandCount(const MachineInstr &MI, unsigned Expected);
  void checkResultModifiers(const MachineInstr &MI, unsigned Allowed, bool ChangesPrecision);
  void checkSourceModifier(const MachineInstr &MI, unsigned Source, unsigned Allowed);

  enum AddressModes : unsigned { NoOffset = 1, WithOffset = 2, WithoutBase = 4 };
  /// MI is given where a base pointer may be a constant.
  void checkAddress(const ZGPUOprndInfo &Info, unsigned Modes, unsigned AllowedBase,
                    const MachineInstr *MI, bool HasByteOffset = false);

  [[noreturn]] void reportType(const ZGPUOprndInfo &Info, llvm::StringRef Expected);

  //===--- Classes --------------------------------------------------------===//

  void checkALU2(const MachineInstr &MI);
  /// Returns whether the instruction computes in full precision.
  bool checkALU2Sources(const MachineInstr &MI, const ZGPUOprndInfo &Result, unsigned NumSources,
                        unsigned Allowed);
  void checkInterpolation(const MachineInstr &MI, unsigned Allowed);
  void checkALU2Immediate(const ZGPUOprndInfo &Info, unsigned ISAOpcode);
  void checkALU3(const MachineInstr &MI);
  bool mayReadManyConstants(const MachineInstr &MI, const ZGPUOprndInfo &Result);
  void checkEFU(const MachineInstr &MI);

  void checkMove(const MachineInstr &MI);
  void checkMoveImmediate(const ZGPUOprndInfo &Info, unsigned Allowed);
  void checkConvertedOperand(const ZGPUOprndInfo &Info, unsigned Type);
  void checkTexture(const MachineInstr &MI);

  struct LoadStoreRule;
  void checkMemory(const MachineInstr &MI);
  void checkLoad(const MachineInstr &MI, const LoadStoreRule &Rule);
  void checkStore(const MachineInstr &MI, const LoadStoreRule &Rule);
  void checkIndexedStore(const MachineInstr &MI, const LoadStoreRule &Rule);
  void checkAtomic(const MachineInstr &MI, const LoadStoreRule &Rule);
  void checkCount(const MachineInstr &MI, const ZGPUOprndInfo &Count);
  void checkA1Count(const MachineInstr &MI);

  const llvm::MachineFunction &MF;
  const ZGPUTargetMachine &TM;
  const CompileOptions &Options;
  const MachineInstr *Current = nullptr;
  uint64_t Taken[16] = {}; ///< instructions of each class so far
  bool NeedsProgramEnd;
  bool HasProgramEnd = false;
};

} // namespace zgpu

#endif
