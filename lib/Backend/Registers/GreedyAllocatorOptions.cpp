//===- GreedyAllocatorOptions.cpp - Switches of the greedy allocator ------===//

#include "Backend/Registers/GreedyAllocatorOptions.h"

using namespace llvm;

namespace zgpu {

cl::opt<bool> VectorizeMayVec("vectorize-mayvec", cl::init(true), cl::desc("vectorize mayvec."));
cl::opt<bool> AvoidShortSyncs(
    "zgpu-regalloc-avoid-short-syncs", cl::init(true),
    cl::desc("Avoid short-syncs due to war hazards for efu/tex/ldst instructions."));
cl::opt<unsigned> MinNumHalfRegs("regalloc-min-num-half-regs", cl::init(8),
                                 cl::desc("fix min half regs"));
cl::opt<unsigned>
    DropVectorUntilCascade("zgpu-drop-vector-until-cascade", cl::init(8),
                           cl::desc("Try evict droppable vector until hit specific cascade value"));
cl::opt<bool> SpillHalfRegsToFull("zgpu-enable-spill-half-to-full", cl::init(true),
                                  cl::desc("Enable spilling Half register to full register"));

cl::opt<SplitMode>
    SplitSpillMode("zgpu-split-spill-mode", cl::Hidden, cl::init(SplitMode::Partition),
                   cl::desc("Spill mode for splitting live ranges"),
                   cl::values(clEnumValN(SplitMode::Partition, "default", "Default"),
                              clEnumValN(SplitMode::Size, "size", "Optimize for size"),
                              clEnumValN(SplitMode::Speed, "speed", "Optimize for speed")));

bool verifiesRegAlloc() {
  cl::Option *Option = cl::getRegisteredOptions().lookup("verify-regalloc");
  return Option && static_cast<cl::opt<bool, /*ExternalStorage=*/true> *>(Option)->getValue();
}

// Callers still pass this one; nothing reads it.
static cl::opt<bool> EnableMISched("zgpu-enable-misched", cl::init(false),
                                   cl::desc("Enable the machine instruction scheduling pass."));

} // namespace zgpu
