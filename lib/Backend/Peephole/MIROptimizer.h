//===- MIROptimizer.h - Subgroup arithmetic of one machine function -------===//

#ifndef ZGPU_BACKEND_PEEPHOLE_MIROPTIMIZER_H
#define ZGPU_BACKEND_PEEPHOLE_MIROPTIMIZER_H

#include "llvm/CodeGen/MachineInstrBuilder.h"

namespace zgpu {

class ZGPUInstrInfo;
class ZGPUTargetMachine;
struct SubgroupArithmetic;

/// A value of each lane, and that of all lanes below it as far as they have been combined.
struct RunningValue {
  llvm::Register Inclusive, Exclusive;
};

/// Changes one function, which is in SSA form.
class MIROptimizer {
public:
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Register = llvm::Register;

  explicit MIROptimizer(llvm::MachineFunction &MF);

  /// Replaces reductions and scans by loops; see SubgroupArithmetic.cpp. Returns whether there were
  /// any. The preamble, which a single lane runs, keeps its own.
  bool lowerSubgroupArithmetic();

private:
  void lowerSubgroupArithmetic(llvm::MachineInstr &MI);
  void lowerSubgroupArithmeticPerLane(const SubgroupArithmetic &S);
  llvm::MachineBasicBlock *leaveIfDropped(const SubgroupArithmetic &S, llvm::MachineBasicBlock &MBB,
                                          llvm::MachineBasicBlock &Tail);
  /// Entry is a block in front of the instruction's own that sets the total to the identity, and
  /// Exit the one behind it; without them the instruction's block is cut.
  void lowerSubgroupArithmeticWithBroadcast(const SubgroupArithmetic &S,
                                            MachineBasicBlock *Entry = nullptr,
                                            MachineBasicBlock *Exit = nullptr);
  void lowerClusteredSubgroupReduce(const SubgroupArithmetic &S);
  void lowerClusteredSubgroupReduceByLoop(SubgroupArithmetic S);

  /// In clusters of Step lanes, the upper half gets the value of the last lane of the lower half.
  RunningValue emitBroadcastActiveStep(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                       RunningValue Running, unsigned Step, bool IsExclusive);
  /// Dst = A op B
  void emitSubgroupArithOp(MachineBasicBlock &MBB, const SubgroupArithmetic &S, Register Dst,
                           Register A, Register B);
  void emitSubgroupArithOp64(MachineBasicBlock &MBB, const SubgroupArithmetic &S, Register Dst,
                             Register A, Register B);

  /// The number of each lane, which counts down to the lanes of the cluster whose turn it is.
  struct ClusterCounter {
    Register Left, Next;
    Register IsServed; ///< a predicate
  };
  ClusterCounter emitClusterCounter(const SubgroupArithmetic &S, MachineBasicBlock &Before,
                                    MachineBasicBlock &Head, MachineBasicBlock &Latch);

  /// Appends an instruction. Moves between lanes and uniform registers have their own below.
  llvm::MachineInstrBuilder append(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                   unsigned Opcode);
  llvm::MachineInstrBuilder append(MachineBasicBlock &MBB, const SubgroupArithmetic &S,
                                   unsigned Opcode, Register Dst);
  /// As many registers as a value has words, one behind the other.
  Register createValue(const SubgroupArithmetic &S);
  Register createTotal(const SubgroupArithmetic &S);
  void startTotal(MachineBasicBlock &MBB, const SubgroupArithmetic &S, Register Total);
  void readTotal(MachineBasicBlock &MBB, MachineBasicBlock::iterator Position,
                 const SubgroupArithmetic &S, Register Dst, Register Total);
  /// What writeTotal takes: a half value is widened when uniform registers have no halves.
  Register prepareWrite(MachineBasicBlock &MBB, const SubgroupArithmetic &S, Register Value);
  void writeTotal(MachineBasicBlock &MBB, const SubgroupArithmetic &S, Register Total,
                  Register Prepared);
  void copyResult(MachineBasicBlock &MBB, MachineBasicBlock::iterator Position,
                  const SubgroupArithmetic &S, Register Value);

  llvm::MachineFunction &MF;
  llvm::MachineRegisterInfo &MRI;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &ZII;
};

} // namespace zgpu

#endif
