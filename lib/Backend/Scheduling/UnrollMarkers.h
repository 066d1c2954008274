//===- UnrollMarkers.h - Where the copies of a loop's body begin ----------===//
//
//   UNROLL_BEGIN  body  UNROLL_FENCE  body  UNROLL_FENCE  body  UNROLL_END
//
// Whoever unrolls a loop may mark the copies of its body. The markers end regions of the scheduler,
// so each copy is ordered by itself. Where a few copies fit into the registers together, they are
// better ordered as one.
//
// The markers are for the selectors. ClockedOrder knows how many registers it may use, and needs
// none.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_UNROLLMARKERS_H
#define ZGPU_BACKEND_SCHEDULING_UNROLLMARKERS_H

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
class MachineInstr;
class Module;
} // namespace llvm

namespace zgpu {

bool isUnrollMarker(const llvm::MachineInstr &MI);
bool hasUnrollMarkers(const llvm::MachineBasicBlock &MBB);
/// Can functions of the module have markers from the front end?
bool mayHaveUnrollMarkers(const llvm::Module &M);

/// Keeps the markers between copies that are scheduled apart.
void thinUnrollMarkers(llvm::MachineBasicBlock &MBB);
void eraseUnrollMarkers(llvm::MachineFunction &MF);

} // namespace zgpu

#endif
