//===- LatencyInstr.h - An instruction as the latency model sees it -------===//
//
// Which unit runs an instruction, how it touches its registers, and how its repeats are spread over
// the cycles that it takes:
//
//   (rpt2)FADDrr r0, (r)r4, r8      takes 3 cycles, reads r4 r8, r5 r8, r6 r8, writes r0 r1 r2
//
// An ALU instruction takes a cycle for each repeat. The other units run beside the ALUs: for them
// an instruction takes no time, and who needs its result has to wait.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_LATENCY_LATENCYINSTR_H
#define ZGPU_BACKEND_LATENCY_LATENCYINSTR_H

#include "Backend/Latency/LatencyModel.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include <optional>
#include <variant>

namespace zgpu {

struct LatencyInstrALU {
  LatencyInstrALU(const llvm::MachineInstr &MI, bool InEarlyPreamble);
  unsigned hiddenCycles() const { return vectorCycle * (1 + (rpt >> halfPacked)); }
  /// The cycle, counted from the first one, in which a repeat runs.
  unsigned getCycle(unsigned Repeat) const { return (Repeat >> halfPacked) * vectorCycle; }

  bool discarded = false; ///< an interpolation without result
  unsigned rpt = 0;
  std::optional<unsigned> dstCount; ///< of instructions that name each of their results
  unsigned vectorCycle = 1; ///< cycles of a repeat; the scalar ALU runs beside the vector one
  unsigned halfPacked = 0;  ///< 1 when two repeats share a cycle
  unsigned relLen = 0;      ///< registers that an access through a0 may reach
  bool relativeDst = false;
  LatencyDepType dstType = LatencyDepType::ALU_DST, srcType = LatencyDepType::ALU_SRC;
  LatencyDepType src2Type = LatencyDepType::ALU_SRC; ///< of source 2 alone

private:
  void chooseTypes(const llvm::MachineInstr &MI, bool InEarlyPreamble);
  void countResults(const llvm::MachineInstr &MI);
};

struct LatencyInstrEFU {
  explicit LatencyInstrEFU(const llvm::MachineInstr &MI);
  unsigned hiddenCycles() const { return 0; }

  unsigned rpt;
};

struct LatencyInstrFlow {
  explicit LatencyInstrFlow(const llvm::MachineInstr &MI);
  unsigned hiddenCycles() const { return Cycles; }

  unsigned Cycles;
  ZGPUTDOprnd Sources[2];
};

struct LatencyInstrSync {
  unsigned hiddenCycles() const { return 0; }
};

struct LatencyInstrLDST {
  explicit LatencyInstrLDST(const llvm::MachineInstr &MI);
  unsigned hiddenCycles() const { return 0; }

  bool readsLM = false, writesLM = false, blockLoadLM = false; ///< local memory
  /// Registers that the load fills, counted from the one that it names; 0 when it names them all.
  unsigned numImplicitDstElements = 0;
  LatencyDepType srcType, dstType;
};

/// Ray intersection.
struct LatencyInstrRTU {
  unsigned hiddenCycles() const { return 0; }
};

/// Tree traversal.
struct LatencyInstrTTU {
  unsigned hiddenCycles() const { return 0; }
};

struct LatencyInstrTEX {
  explicit LatencyInstrTEX(const llvm::MachineInstr &MI);
  unsigned hiddenCycles() const { return 0; }

  bool readsA1;
  unsigned writeMask;
  LatencyDepType srcType, dstType;
};

struct LatencyInstrPseudo {
  explicit LatencyInstrPseudo(const llvm::MachineInstr &MI);
  unsigned hiddenCycles() const { return 0; }

  LatencyDepType ReadType = LatencyDepType::NONE, WriteType = LatencyDepType::NONE;
};

class LatencyInstr {
public:
  using Form = std::variant<LatencyInstrALU, LatencyInstrEFU, LatencyInstrFlow, LatencyInstrSync,
                            LatencyInstrLDST, LatencyInstrRTU, LatencyInstrTTU, LatencyInstrTEX,
                            LatencyInstrPseudo>;

  /// An instruction that must not reach the end of code generation is a failed check.
  LatencyInstr(const llvm::MachineInstr &MI, bool InEarlyPreamble);

  const llvm::MachineInstr &MI() const { return Instr; }
  const Form &getForm() const { return What; }
  /// Null for an instruction of another form.
  template <typename T> const T *getAs() const { return std::get_if<T>(&What); }

  /// The cycles that it takes.
  unsigned hiddenCycles() const {
    return std::visit([](const auto &Instr) { return Instr.hiddenCycles(); }, What);
  }

private:
  const llvm::MachineInstr &Instr;
  Form What;
};

/// Makes sure that no register operand is forgotten: the operands of one direction are handled in
/// their order, and one that is passed over is a failed check.
class LatencyOperandAudit {
public:
  enum Direction : bool { Uses, Definitions };
  LatencyOperandAudit(const llvm::MachineInstr &MI, Direction Which) : MI(MI), Which(Which) {}

  /// Operand Index is being handled.
  void skipTo(unsigned Index) { skip(Index, Index + 1); }
  void skipRange(ZGPUTDOprnd Operand) {
    if (!Operand.isAbsent())
      skip(Operand.First, Operand.End);
  }
  /// The rest needs no handling.
  void skipRest() { Next = MI.getNumOperands(); }
  /// Implicit operands repeat what the explicit ones say, so they may remain.
  void finish() const { checkNoneMissed(MI.getNumExplicitOperands()); }

private:
  void skip(unsigned Start, unsigned End);
  void checkNoneMissed(unsigned End) const;

  const llvm::MachineInstr &MI;
  Direction Which;
  unsigned Next = 0;
};

} // namespace zgpu

#endif
