//===- ZGPUMIRInterface.h - Questions about machine code in SSA form ------===//
//
// Which virtual registers are alive, how many registers that takes, and how blocks are
// connected. Passes that move instructions before register allocation ask here.
//
// The pressure at a point is the number of full registers alive, plus a half for each half
// register, rounded up. Registers of the constant file and physical ones don't count.
//
// Liveness is found in one pass from the end of the function, so it is cheap enough to ask
// anew after each change. The price: what lives around a back edge without being read near
// it isn't counted in the rest of the loop.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_ZGPUMIRINTERFACE_H
#define ZGPU_BACKEND_MACHINE_ZGPUMIRINTERFACE_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/SparseBitVector.h"
#include <unordered_map>
#include <vector>

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
class MachineInstr;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

/// Virtual registers by index (Register::virtReg2Index).
using LiveRegSet = llvm::SparseBitVector<>;

/// What is alive in a block. The peak is its point of highest pressure: the one nearest to the
/// top, if there are several.
struct LivenessSummary {
  LiveRegSet LiveOutFull;
  LiveRegSet PeakFull;
  LiveRegSet LiveOutHalf;
  LiveRegSet PeakHalf;
  unsigned PeakPressure = 0;   ///< from computeRegPressure only
  unsigned PeakPredicates = 0; ///< from computeLiveness with predicates only
};

/// By the block's number. References stay valid when blocks are added.
using LivenessMap = std::unordered_map<unsigned, LivenessSummary>;
using MarkerSet = llvm::SmallPtrSetImpl<const llvm::MachineInstr *>;
using MarkerLiveVars = llvm::DenseMap<const llvm::MachineInstr *, llvm::SmallVector<unsigned, 128>>;

namespace ZGPUMIRInterface {

inline unsigned getPressure(unsigned NumFull, unsigned NumHalf) {
  return NumFull + ((NumHalf + 1) >> 1);
}

/// The successor of Predecessor, which has two, that isn't MBB.
llvm::MachineBasicBlock *getOtherSuccessor(const llvm::MachineBasicBlock *MBB,
                                           const llvm::MachineBasicBlock *Predecessor);

/// Does Predecessor branch to MBB and another block, with both, itself and Join in the same
/// innermost loop? Without MLI nobody knows, and the answer is no.
bool isTwoWayBranchInSameLoop(const llvm::MachineBasicBlock *MBB,
                              const llvm::MachineBasicBlock *Predecessor,
                              const llvm::MachineBasicBlock *Join,
                              const llvm::MachineLoopInfo *MLI);

/// The next block in the layout if control can run into it from the end of MBB, or null.
llvm::MachineBasicBlock *getFallThroughSuccessor(const llvm::MachineBasicBlock *MBB);

/// Renumbers the blocks of MF and fills Blocks and MaxPressure. For each of Markers, MarkerLists
/// gets the virtual registers alive just below it: full ones first, each kind in ascending order.
/// With TracksPredicates, predicates are counted apart; otherwise they are half registers.
void computeLiveness(llvm::MachineFunction &MF, LivenessMap &Blocks, unsigned &MaxPressure,
                     const MarkerSet *Markers = nullptr, MarkerLiveVars *MarkerLists = nullptr,
                     bool TracksPredicates = false);

/// Renumbers the blocks of MF, fills Blocks, and Pressures with the pressure just above each
/// instruction. Returns the highest pressure of the function.
unsigned computeRegPressure(llvm::MachineFunction &MF,
                            llvm::DenseMap<const llvm::MachineInstr *, unsigned> &Pressures,
                            LivenessMap &Blocks);

/// Renumbers the blocks of MF. Returns the highest pressure of each by its number.
std::vector<unsigned> computeBlockPressures(llvm::MachineFunction &MF);

} // namespace ZGPUMIRInterface

/// A comparison that leaves its result in general registers and reads registers or immediates.
bool isCmpMI(const llvm::MachineInstr &MI);

} // namespace zgpu

#endif
