//===- LiveVRegs.h - Which virtual registers are live? --------------------===//
//
// Blocks are walked from the last instruction to the first, successors before predecessors where
// that is possible. Every operation costs time by the number of live registers, not by the size of
// the function. Registers of the constant file and physical ones are no concern of this class.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_LIVEVREGS_H
#define ZGPU_BACKEND_SCHEDULING_LIVEVREGS_H

#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "llvm/ADT/SparseSet.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace zgpu {

class LiveVRegs {
public:
  using Set = llvm::SparseSet<llvm::Register, llvm::VirtReg2IndexFunctor>;

  /// From now on, the function gets no new registers, and none changes its class.
  explicit LiveVRegs(const llvm::MachineFunction &MF) : AtBlock(MF.getNumBlockIDs()) {
    const llvm::MachineRegisterInfo &MRI = MF.getRegInfo();
    const unsigned NumRegs = MRI.getNumVirtRegs();
    for (Set *S : {&Full, &Half})
      S->setUniverse(NumRegs);
    Kinds.reserve(NumRegs);
    for (unsigned Index = 0; Index != NumRegs; ++Index)
      Kinds.push_back(classify(MRI.getRegClassOrNull(llvm::Register::index2VirtReg(Index))));
  }

  /// Does a live register of this kind count at all? Constants and uniform registers have their
  /// own places.
  bool isCounted(llvm::Register Reg) const {
    return Reg.isVirtual() && getKind(Reg) != Kind::NotCounted;
  }
  bool isFull(llvm::Register Reg) const { return getKind(Reg) == Kind::Full; }
  bool contains(llvm::Register Reg) const { return getSet(Reg).count(Reg); }
  unsigned getNumFull() const { return Full.size(); }
  unsigned getNumHalf() const { return Half.size(); }
  const Set &full() const { return Full; }
  const Set &half() const { return Half; }

  void insert(llvm::Register Reg) {
    if (isCounted(Reg))
      getSet(Reg).insert(Reg);
  }
  void erase(llvm::Register Reg) { getSet(Reg).erase(Reg); }
  void clear() {
    Full.clear();
    Half.clear();
  }

  /// Makes live what the successors of a block read, so far as they have been walked.
  void enterBlock(const llvm::MachineBasicBlock &MBB) {
    clear();
    for (llvm::Register Reg : AtBlock[MBB.getNumber()].ReadByPHIs)
      insert(Reg);
    for (const llvm::MachineBasicBlock *Successor : MBB.successors())
      for (llvm::Register Reg : AtBlock[Successor->getNumber()].AtTop)
        insert(Reg);
  }
  /// Notes what is live at a block's top.
  void leaveBlock(const llvm::MachineBasicBlock &MBB) {
    auto &AtTop = AtBlock[MBB.getNumber()].AtTop;
    AtTop.assign(Full.begin(), Full.end());
    AtTop.insert(AtTop.end(), Half.begin(), Half.end());
  }
  /// A PHI reads Reg at the end of the block that it comes from.
  void addPHIUse(const llvm::MachineBasicBlock &From, llvm::Register Reg) {
    if (isCounted(Reg))
      AtBlock[From.getNumber()].ReadByPHIs.push_back(Reg);
  }

private:
  enum class Kind : uint8_t { NotCounted, Full, Half };
  static Kind classify(const llvm::TargetRegisterClass *RC) {
    if (!RC || ZGPURegisterInfo::isConstRegisterClass(RC) ||
        ZGPURegisterInfo::isUGPRRegisterClass(RC))
      return Kind::NotCounted;
    return ZGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? Kind::Full : Kind::Half;
  }
  Kind getKind(llvm::Register Reg) const { return Kinds[llvm::Register::virtReg2Index(Reg)]; }
  const Set &getSet(llvm::Register Reg) const { return isFull(Reg) ? Full : Half; }
  Set &getSet(llvm::Register Reg) { return isFull(Reg) ? Full : Half; }

  struct BlockRecord {
    std::vector<llvm::Register> AtTop, ReadByPHIs;
  };
  std::vector<Kind> Kinds; ///< by the register's index
  Set Full, Half;
  std::vector<BlockRecord> AtBlock; ///< by block number
};

} // namespace zgpu

#endif
