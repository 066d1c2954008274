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

// Callers still pass this one; nothing reads it.
static cl::opt<bool> EnableMISched("zgpu-enable-misched", cl::init(false),
                                   cl::desc("Enable the machine instruction scheduling pass."));

} // namespace zgpu
