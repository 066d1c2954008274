//===- FunctionAttrRecord.h - What the back end knows about a function ----===//
//
// Passes that work on one function leave facts here that the entry point which
// calls it, or the writer of the shader object, needs later.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_FUNCTIONATTRRECORD_H
#define ZGPU_BACKEND_TARGET_FUNCTIONATTRRECORD_H

#include <cstdint>
#include <set>
#include <string>

namespace zgpu {

/// The kinds of getFunctionAttribute and setFunctionAttribute. The comment says how a new value
/// joins the old one; without a comment a flag is set, whatever the value.
enum FunctionAttribute : unsigned {
  FuncHasBarrier = 0,
  FuncUsesLockPointers = 1,
  MaxRCLevel = 2,         ///< maximum. The highest reconvergence level; -1 at first
  FuncBudgetMode = 3,     ///< assigned. 1 limits the register budget
  RegPerItem = 4,         ///< maximum. Registers that the work-group size leaves for a work item
  FuncWorkGroupItems = 5, ///< maximum
  FuncHasYield = 6,       ///< only kernels
  FuncFlag7 = 7,
  FuncReadsLocalId = 8,
  FuncUsesPipes = 9,
  FuncUsesDeviceQueue = 10,
  FuncIsEnqueuedBlock = 11,
  FuncALUWork = 12,       ///< assigned. Instructions, each counted ten times per loop around it
  FuncFlowWork = 13,      ///< assigned
  FuncLoadStoreWork = 14, ///< assigned
  FuncUsesWaveOperations = 15,
  FuncStackRegister = 16,     ///< maximum. 0 when there is none
  FuncReadOnlyValue = 17,     ///< can't be set
  FuncPrivateLayout = 18,     ///< assigned, on the function itself. A PrivateLayout
  FuncNeedsMoreLocalMem = 19, ///< set or cleared
  FuncHasWorkGroupLimit = 20,
  FuncUsesSubgroupConstLoad = 21,
  FuncLoadsConstantBlocks = 22,
  FuncUsesScopedAtomics = 23,
  FuncMaxSubgroups = 24,       ///< assigned
  FuncUsesWaveMatrix = 25,     ///< set or cleared
  FuncPerWaveConstSize = 26,   ///< assigned
  FuncRasterization = 27,      ///< assigned
  FuncUsesGlobalAtomics = 28,  ///< set or cleared
  FuncBroadcastsLocalMem = 29, ///< set or cleared
  FuncAccessesPrivateMem = 30, ///< set or cleared
  FuncMatrixAccumulators = 31, ///< assigned
  NumFunctionAttributes
};

/// Values of FuncPrivateLayout.
enum PrivateLayout : unsigned { PrivateUndecided = 0, PrivatePerFiber = 1, PerWaveMustEnable = 2 };

struct FunctionAttrRecord {
  FunctionAttrRecord() {
    Attributes[MaxRCLevel] = -1;
    Attributes[FuncWorkGroupItems] = 1;
  }

  uint32_t callDepth = 0; ///< the longest chain of calls below the function
  bool isLeaf = true;
  std::set<std::string> callers; ///< by name, so that their order never changes
  std::pair<uint32_t, uint32_t> calleeRegisterTotals = {0, 0};
  int32_t Attributes[NumFunctionAttributes] = {};
};

} // namespace zgpu

#endif
