//===- GlobalAllocatorOptions.cpp - Switches of the global allocator ------===//
//
// They are set like all switches of the back end, through the option strings of a
// compile. The allocator reads them afresh for every function.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/GlobalAllocatorOptions.h"

using namespace llvm;

namespace zgpu {

cl::opt<bool> PrintActive("print-active", cl::init(false), cl::desc("Print active"));
cl::opt<bool> StressTest("gra-stress-test", cl::init(false),
                         cl::desc("Enable stress test for GRA"));
cl::opt<bool> CoalescePHI("coalesce-phi", cl::init(true),
                          cl::desc("Coalesce phi operands and try to reduce move instructions"));
cl::opt<bool> CheckRegHint("check-reg-hint", cl::init(true), cl::desc("Check register hint"));
cl::opt<bool> RematCI("gra-remat-ci", cl::init(true),
                      cl::desc("Enable CREG/IMM-based rematerialization"));
cl::opt<bool> EnableHintChecker("enable-hint-checker", cl::init(false),
                                cl::desc("Check register hints"));
cl::opt<bool> EnableRegHintWarning("enable-reg-hint-warning", cl::init(false),
                                   cl::desc("Check register hint warning"));
cl::opt<bool> BBOrderTSort("gra-bborder-tsort", cl::init(false),
                           cl::desc("Use TSort Algorithm for Sorting BasicBlock Order"));
cl::opt<bool> PartialIfConv("partial-if-conv", cl::init(true),
                            cl::desc("Do partial if-conversion for small BB for PHI handling"));
cl::opt<bool> ForceDisableReserveHalf("force-disable-reserve-half", cl::init(false),
                                      cl::desc("Force option DisableReserveHalf"));
cl::opt<unsigned>
    MaxRematDepth("zgpu-globalra-max-remat-depth", cl::init(11), cl::Hidden,
                  cl::desc("Specify max depth of rematerialization (0 = disable remat)"));
cl::opt<bool> SpillHalfToFull("zgpu-globalra-enable-spill-half-to-full", cl::init(true), cl::Hidden,
                              cl::desc("Enable spilling Half register to full register"));

// Callers still pass these two; nothing reads them.
static cl::opt<bool> ReuseStackSlot("reuse-stack-slot", cl::init(true),
                                    cl::desc("Enable reusing stack slots"));
static cl::opt<bool> SplitLong("eanble-split-long", cl::init(false),
                               cl::desc("Do not emit code that uses the red zone."));

} // namespace zgpu
