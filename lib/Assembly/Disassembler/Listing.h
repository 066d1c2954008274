//===- Listing.h - The text of a sequence of instruction words ------------===//
//
// printISAListing has two shapes. DumpColumns shows index and word of each line:
//
//        7[42000000_00000408] L0: add.f r2.x, r2.x, r1.x;
//
// AssemblySource is what the assembler reads, with labels on lines of their own.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_DISASSEMBLER_LISTING_H
#define ZGPU_ASSEMBLY_DISASSEMBLER_LISTING_H

#include "Assembly/Disassembler/TextWriter.h"
#include "llvm/ADT/ArrayRef.h"
#include <set>
#include <vector>

namespace zgpu {

struct ISAListingOptions {
  bool bare = false;        ///< no columns; a label has a line of its own
  bool positions = false;   ///< the index column is filled
  bool labels = false;      ///< branches and their targets show labels
  bool expand = false;      ///< a word that does several steps becomes one line a step
  bool forceExpand = false; ///< even where the steps depend on each other
};

constexpr ISAListingOptions DumpColumns = {false, true, true};
constexpr ISAListingOptions AssemblySource = {true, true, true};

/// Where the branches of some code go. Targets can lie outside of it.
struct ISABranchTargets {
  uint64_t count = 0; ///< words of the code
  std::set<uint64_t> targets;
};
ISABranchTargets collectISABranchTargets(uint32_t Arch, llvm::ArrayRef<uint64_t> Words);

/// A listing in the making.
struct ISAListingContext : ISAWriterContext {
  ISAListingOptions options;
  size_t longestLabel = 0;
  std::vector<ISAInstruction> records; ///< the steps of the current word, when they are shown
};
ISAListingContext buildISAListingContext(const ISAListingOptions &Options,
                                         const ISABranchTargets &Targets);

/// Prints the lines of one word, without the last line break, and goes on to the next position.
void printISAListingLine(ISAListingContext &Context, llvm::raw_ostream &OS,
                         const ISAInstruction &Instruction);

/// The whole listing. Arch must be one of the eight.
void printISAListing(llvm::raw_ostream &OS, uint32_t Arch, llvm::ArrayRef<uint64_t> Words,
                     const ISAListingOptions &Options);

/// Fills the context's records: with the steps of the instruction, or with the instruction itself
/// when a step reads what an earlier one wrote.
void expandISAInstruction(ISAListingContext &Context, const ISAInstruction &Instruction);

} // namespace zgpu

#endif
