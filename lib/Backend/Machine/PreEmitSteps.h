//===- PreEmitSteps.h - The larger steps of the pre-emit pass -------------===//
//
// Each works on one function and returns whether it has changed it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_PREEMITSTEPS_H
#define ZGPU_BACKEND_MACHINE_PREEMITSTEPS_H

namespace llvm {
class MachineFunction;
}

namespace zgpu {

// FakeRegisters.cpp

/// Does without the stack pointer when it only ever holds one constant.
bool foldStackPointer(llvm::MachineFunction &MF);
/// Gives the registers that only code generation knows a place in hardware.
bool mapFakeRegisters(llvm::MachineFunction &MF);

// GroupedMoves.cpp

/// Four moves of registers become one that gathers or scatters.
bool groupMoves(llvm::MachineFunction &MF);
/// Two moves or conversions become one.
bool swizzleMoves(llvm::MachineFunction &MF);

/// Loads and stores of neighbours become one; see JoinedAccesses.cpp.
bool joinAccesses(llvm::MachineFunction &MF);

/// Works around faults of the chip; see ChipFixups.cpp. Returns whether there are new blocks.
bool repairForChip(llvm::MachineFunction &MF);

/// Names constant outputs in the preamble; see AliasOutputs.cpp.
bool aliasConstantOutputs(llvm::MachineFunction &MF);

/// Reads textures and constants once before the waves start; see CacheWarming.cpp.
bool warmCaches(llvm::MachineFunction &MF);

/// Two branches in a row become one; see JoinedBranches.cpp.
bool joinBranches(llvm::MachineFunction &MF);

/// Lets fibers jump over samples that aren't for them; see PredicatedSamples.cpp.
bool branchAroundSamples(llvm::MachineFunction &MF);

} // namespace zgpu

#endif
