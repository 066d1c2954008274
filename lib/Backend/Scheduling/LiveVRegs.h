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

  explicit LiveVRegs(const llvm::MachineFunction &MF)
      : MRI(MF.getRegInfo()), AtBlock(MF.getNumBlockIDs()) {
    for (Set *S : {&Full, &Half})
      S->setUniverse(MRI.getNumVirtRegs());
  }

  /// Does a live register of this kind count at all? Constants and uniform registers have their
  /// own places.
  bool isCounted(llvm::Register Reg) const {
    if (!Reg.isVirtual())
      return false;
    const llvm::TargetRegisterClass *RC = MRI.getRegClass(Reg);
    return !ZGPURegisterInfo::isConstRegisterClass(RC) &&
           !ZGPURegisterInfo::isUGPRRegisterClass(RC);
  }
  bool isFull(llvm::Register Reg) const {
    return ZGPURegisterInfo::isFullPrecisionRegisterClass(MRI.getRegClass(Reg));
  }
  bool contains(llvm::Register Reg) const { return Full.count(Reg) || Half.count(Reg); }
  unsigned getNumFull() const { return Full.size(); }
  unsigned getNumHalf() const { return Half.size(); }
  const Set &full() const { return Full; }
  const Set &half() const { return Half; }

  void insert(llvm::Register Reg) {
    if (isCounted(Reg))
      (isFull(Reg) ? Full : Half).insert(Reg);
  }
  void erase(llvm::Register Reg) {
    Full.erase(Reg);
    Half.erase(Reg);
  }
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
  struct BlockRecord {
    std::vector<llvm::Register> AtTop, ReadByPHIs;
  };
  const llvm::MachineRegisterInfo &MRI;
  Set Full, Half;
  std::vector<BlockRecord> AtBlock; ///< by block number
};

} // namespace zgpu

#endif
