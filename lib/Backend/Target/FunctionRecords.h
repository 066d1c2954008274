//===- FunctionRecords.h - The functions of a module and their calls ------===//
//
// Several facts concern the entry point that a subroutine is called from, not the subroutine
// itself: a barrier in it makes the kernel one with a barrier. So most attributes that a pass sets
// on a subroutine are kept on the entries that call it. An entry is a kernel or a function called
// "main".
//
// What concerns a function alone, and is known once it has machine code, stands in
// ZGPUMachineFunctionInfo.h.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_FUNCTIONRECORDS_H
#define ZGPU_BACKEND_TARGET_FUNCTIONRECORDS_H

#include "Backend/Target/FunctionAttrRecord.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"
#include <map>
#include <vector>

namespace llvm {
class Function;
class Module;
} // namespace llvm

namespace zgpu {

class FunctionRecords {
public:
  void registerFunction(const llvm::Function &F, const llvm::Function *Caller);
  unsigned getFunctionAttribute(const llvm::Function *F, unsigned Kind) const;
  /// For a function that isn't an entry, the attribute goes to the entries that call it.
  void setFunctionAttribute(const llvm::Function *F, unsigned Kind, unsigned Value);

  void getCallers(const llvm::Function &F,
                  llvm::SmallVectorImpl<const llvm::Function *> &Callers) const;
  bool hasRecordedCaller(llvm::StringRef Name, llvm::StringRef Caller) const;
  bool isLeafFunction(const llvm::Function &F) const;
  void setLeafFunction(const llvm::Function &F, bool IsLeaf);
  unsigned getCallDepth(const llvm::Function &F) const;
  void setCallDepth(const llvm::Function &F, unsigned Depth);
  std::pair<uint32_t, uint32_t> getCalleeRegisterTotals(llvm::StringRef Name) const;
  void setCalleeRegisterTotals(llvm::StringRef Name, std::pair<uint32_t, uint32_t> Totals);
  /// The defined functions, callees first; the call-graph pass fills the list.
  std::vector<llvm::Function *> &getCallGraphOrder() { return CallGraphOrder; }

  unsigned getLocalMemSize(llvm::StringRef Name) const;
  void addLocalMemSize(llvm::StringRef Name, unsigned Bytes);
  /// Whether the function's local memory is too large for the chip and lies in global memory. For a
  /// kernel the flag goes to the functions that it calls, too.
  void setLargeLocalMemory(const llvm::Function &F, bool Flag);
  bool isLocalMemoryInGlobal(const llvm::Function &F) const;

  bool CallGraphMultiFunc = false;
  /// The module's stack-pointer register: R0_d when a kernel calls functions, else 0.
  unsigned CallReturnReg = 0;
  /// Per function, a bit for each physical register that it and its callees leave alone.
  std::map<const llvm::Function *, std::vector<uint32_t>> RegUsageMasks;
  std::map<const llvm::Function *, std::vector<const llvm::Function *>> CalleeSets;

private:
  FunctionAttrRecord *getRecord(llvm::StringRef Name);
  const FunctionAttrRecord *getRecord(llvm::StringRef Name) const;
  FunctionAttrRecord &getExistingRecord(llvm::StringRef Name);

  std::map<std::string, FunctionAttrRecord, std::less<>> Records;
  std::vector<llvm::Function *> CallGraphOrder;
  std::map<std::string, unsigned, std::less<>> LocalMemSizes;
  std::map<const llvm::Function *, bool> LargeLocalMemory;
};

unsigned countDefinedFunctions(const llvm::Module &M);

} // namespace zgpu

#endif
