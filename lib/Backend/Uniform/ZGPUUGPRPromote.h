//===- ZGPUUGPRPromote.h - What a wave shares, it computes once -----------===//
//
//   %1 = COPY $c0_x                          %4:ugprc = SINr $c0_x
//   %2 = SINr %1                       =>    %5:ugprc = FMULrr %4, $c0_y
//   %3 = FMULrr %2, $c0_y                    %6 = FADDrr %7, %5
//   %6 = FADDrr %7, %3
//
// A uniform register holds one value for all fibers of a wave. Instructions with uniform sources
// and results run on the scalar ALU, and may read as many constants as they like. The steps, each
// in a file of its own:
//
//   UniformityLevels      which values does a wave share?
//   PromotionCandidates   those that general registers hold, and who could read them from elsewhere
//   PromotionSelection    for which it pays
//   PromotionGain         and gets the wave on sooner?
//   PromotionRewrite      they get uniform registers, and readers that can't read these get copies
//   PromotedMoves         moves between the two that have become needless
//
// Fibers that took another way run in between, and share the uniform registers. So a value lives
// in one block, or it is computed where all fibers come through, and kept until they meet again.
//
// The allocator moves values back for which it finds no uniform register.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_UNIFORM_ZGPUUGPRPROMOTE_H
#define ZGPU_BACKEND_UNIFORM_ZGPUUGPRPROMOTE_H

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Backend/Uniform/UniformityLevels.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace zgpu {

template <typename T, typename... Ts> bool isOneOf(T Value, Ts... Values) {
  return ((Value == Values) || ...);
}

/// An operand that reads a candidate, and could read a uniform register instead.
struct FoldTarget {
  llvm::MachineInstr *UseMI;
  unsigned OperandIndex;
  bool CrossBlock;       ///< stands in another block than the definition
  bool MustCast = false; ///< needs a copy in a general register all the same
};

/// A general register whose value the wave shares.
struct CandidateInfo {
  using Register = llvm::Register;

  Register GPR, AllocatedUGPR;
  llvm::SmallVector<FoldTarget, 4> Targets;
  llvm::SmallVector<llvm::MachineInstr *, 2> Combines; ///< only say that registers form a vector
  unsigned NonFoldableUses = 0;                        ///< operands that need a general register
  unsigned GroupSize = 0;                              ///< 0: in no vector
  Register GroupStart;
  unsigned Type = llvm::ZGPU::NoDataType;
  bool IsHalf = false;
  bool MustCast = false; ///< one of the targets must
  bool FeedsPHI = false; ///< a PHI reads the general register
  bool IsDropped = false;
};

class ZGPUUGPRPromote {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Register = llvm::Register;
  using RegClass = llvm::TargetRegisterClass;

  /// Loops is null for a function of one block.
  ZGPUUGPRPromote(llvm::MachineFunction &MF, const llvm::MachineLoopInfo *Loops,
                  llvm::MachineDominatorTree &Dominators);

  void promoteFunction();

private:
  /// Returns false when an instruction asks for the function to be left alone.
  bool numberInstructions();
  void noteIndexedRegs(const MachineInstr &Move);
  unsigned getDeepestLoop() const;
  void findCommonBlocks();
  bool isCommon(const MachineBasicBlock &MBB) const { return is_contained(CommonBlocks, &MBB); }

  //===--- PromotionCandidates.cpp ----------------------------------------===//

  enum class SourceKind { General, Constant, Number, Uniform, Other };

  void collectCandidates();
  bool mayBecomeUniform(Register Reg) const;
  void addCandidate(Register Reg);
  bool canReadUGPR(const MachineInstr &MI) const;
  /// May the operand become a uniform register? Strict: now, not when MI becomes uniform later.
  bool isFoldable(const MachineInstr &MI, unsigned OpNum, bool Strict);
  bool isFoldableConversion(const MachineInstr &MI, bool Strict);
  bool isFoldableSource(const MachineInstr &MI, unsigned OpNum) const;
  bool hasUniformSources(const MachineInstr &MI);
  bool isConstantMove(const MachineInstr &MI) const;
  SourceKind classifySource(const MachineOperand &Op) const;
  /// NoDataType when it isn't known.
  unsigned getDefDataType(const MachineInstr &MI, bool AllowPHI) const;

  //===--- PromotionSelection.cpp -----------------------------------------===//

  void selectCandidates();
  bool filterCandidates();
  bool resolveSourceConflicts();
  bool filterByHint();
  bool filterVectorGroups();
  bool filterByUseDistance();
  bool filterByLoops();
  void breakMayVecHints();
  template <typename Fn> bool dropUnless(Fn IsWorthIt) {
    bool IsChanged = false;
    for (CandidateInfo &C : Candidates)
      if (!C.IsDropped && !IsWorthIt(C))
        C.IsDropped = IsChanged = true;
    return IsChanged;
  }
  bool isWorthPromoting(CandidateInfo &C);
  bool hasUniformInputs(const CandidateInfo &C, const MachineInstr &Def);
  bool hasMatchingTypes(const CandidateInfo &C) const;
  bool suitsPHIs(CandidateInfo &C, const MachineInstr &Def);
  bool suitsMemoryAccess(const CandidateInfo &C, const MachineInstr &Def) const;
  bool suitsSmallShader(const CandidateInfo &C, const MachineInstr &Def);
  bool isNearItsUses(const CandidateInfo &C);
  bool staysInItsLoop(const CandidateInfo &C);
  bool isSafeFromOthers(const CandidateInfo &C) const;
  bool isUniformChain(const MachineInstr &MI, unsigned Depth);
  bool isFedByConstants(const MachineInstr &MI, unsigned Depth) const;
  bool keepsFold(const CandidateInfo &A, const CandidateInfo &B);
  unsigned countCandidateResults(const CandidateInfo &C);
  unsigned countLiveUsers(const CandidateInfo &C) const;

  //===--- PromotionGain.cpp ----------------------------------------------===//

  bool leaveMovesToOthers();
  bool isScalarReader(const MachineInstr &User);
  bool filterByCopies();
  bool isReadInPlace(const CandidateInfo &C) const;
  void keepFasterChains();
  unsigned countCycles(const MachineBasicBlock &MBB, const llvm::BitVector &Scalar);

  //===--- PromotionRewrite.cpp -------------------------------------------===//

  void promoteCandidates();
  void promoteGroup(CandidateInfo &First);
  /// Makes the definition write New, and returns the instruction that does.
  MachineInstr *rewriteDefinition(CandidateInfo &C, Register New, MachineInstr *Previous,
                                  bool &KeepsGPR);
  void rewriteUses(CandidateInfo &C, MachineInstr &Producer, bool KeepsGPR);
  void foldUse(CandidateInfo &C, const FoldTarget &T);
  Register createCast(const CandidateInfo &C, const MachineInstr &Producer, MachineInstr &Before);
  bool compareTargets(const FoldTarget &A, const FoldTarget &B) const;
  MachineInstr *buildMove(const CandidateInfo &C, MachineBasicBlock &MBB,
                          MachineBasicBlock::iterator Where, Register To, Register From) const;

  //===--- PromotedMoves.cpp ----------------------------------------------===//

  void foldPromotedMoves();
  void readConstantsInPlace(MachineInstr &MI);
  bool foldMoveIntoDef(MachineInstr &Move);
  bool coalesceUGPRMove(MachineInstr &Move);
  bool expandMAD(MachineInstr &MAD);
  bool isBoundToOthers(Register Reg) const;
  void extendOverOtherWays();

  //===--- Registers ------------------------------------------------------===//

  const RegClass *getClass(Register Reg) const {
    return Reg.isVirtual() ? MRI.getRegClass(Reg) : ZGPURegisterInfo::getPhysRegClass(Reg);
  }
  bool isConstant(const MachineOperand &Op) const {
    return Op.isReg() && Op.getReg() &&
           ZGPURegisterInfo::isConstRegisterClass(getClass(Op.getReg()));
  }
  bool isUniform(const MachineOperand &Op) const {
    return Op.isReg() && Op.getReg() &&
           ZGPURegisterInfo::isUGPRRegisterClass(getClass(Op.getReg()));
  }
  CandidateInfo *getCandidate(Register Reg) {
    const int Index = Reg.isVirtual() && Register::virtReg2Index(Reg) < CandidateOf.size()
                          ? CandidateOf[Register::virtReg2Index(Reg)]
                          : -1;
    return Index < 0 || Candidates[Index].IsDropped ? nullptr : &Candidates[Index];
  }
  CandidateInfo *getCandidate(const MachineOperand &Op) {
    return Op.isReg() ? getCandidate(Op.getReg()) : nullptr;
  }
  /// Of the first operand.
  CandidateInfo *getResultCandidate(const MachineInstr &MI) {
    return MI.getNumOperands() ? getCandidate(MI.getOperand(0)) : nullptr;
  }

  llvm::MachineFunction &MF;
  llvm::MachineRegisterInfo &MRI;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &ZII;
  const llvm::MachineLoopInfo *Loops;
  llvm::MachineDominatorTree &Dominators;
  const bool IsAggressive;    ///< an option of the driver
  bool IsSmallShader = false; ///< takes results of loads, too
  const MachineBasicBlock *Preamble = nullptr;
  /// Blocks outside of loops that every fiber comes through, from the last one to the entry.
  llvm::SmallVector<MachineBasicBlock *, 8> CommonBlocks;
  llvm::DenseSet<Register> Indexed; ///< reached through a0, so that they stay where they are
  llvm::DenseMap<const MachineInstr *, unsigned> Numbers;
  std::unique_ptr<UniformityLevels> Levels;
  std::vector<CandidateInfo> Candidates; ///< by ascending register
  std::vector<int> CandidateOf;          ///< the place of a register there, -1 without one
  /// On the scalar ALU. Off when the shader writes constants while it runs.
  bool ReadsTwoConstants = false;
};

} // namespace zgpu

#endif
