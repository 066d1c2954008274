//===- KernelArguments.h - Where kernel arguments go ----------------------===//
//
// Kernels get their arguments in constant registers:
//
//   0 ...... 80 ............... +globals ........ +arguments ....... budget
//   reserved    constant globals        of a kernel        constant buffers, while there is room
//
// All kernels of a module use the same place, so the largest one counts. Which register an argument
// came to, once its kernel is selected, stands in ZGPUMachineFunctionInfo.h.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_KERNELARGUMENTS_H
#define ZGPU_BACKEND_TARGET_KERNELARGUMENTS_H

#include "Backend/Target/ZGPUKernelArgInfo.h"
#include "llvm/ADT/SmallPtrSet.h"
#include <map>
#include <vector>

namespace llvm {
class Argument;
class Function;
class Module;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

struct KernelArguments {
  void setKernelArgConstInfo(unsigned N, const KernelArgConstInfo &Info) { ArgConstants[N] = Info; }
  bool getKernelArgConstInfo(unsigned N, KernelArgConstInfo &Out) const;
  void setSubgroupConstLoadArg(const llvm::Argument &Arg, uint32_t Length);
  uint32_t getSubgroupConstLoadArg(const llvm::Argument &Arg) const;

  unsigned KernelSymbolConstStart = 0; ///< in components, as are all places of constants
  unsigned KernelArgConstEnd = 0;
  llvm::SmallPtrSet<const llvm::Function *, 4> ExtendedConstKernels; ///< use the larger file

private:
  std::map<unsigned, KernelArgConstInfo> ArgConstants;
  std::map<const llvm::Argument *, uint32_t> SubgroupConstLoadArgs;
};

/// Bytes that the module allows for a constant buffer in argument N, -1 when it doesn't say.
int getMaxConstantSize(const llvm::Function &F, unsigned N);
unsigned countConstantGlobals(const llvm::Module &M);
unsigned getArgConstComponents(const llvm::Argument &A);
/// In constant components.
unsigned computeConstRegBudget(const ZGPUTargetMachine &TM, const llvm::Module &M);
/// How many components the address of a global takes. Budget: those of the module.
unsigned getConstsPerGlobal(const ZGPUTargetMachine &TM, const llvm::Module &M, int Budget);
/// Lays out the arguments of all kernels behind the constant globals. Returns how many components
/// are left over. FirstOut: start of the addresses; BaseOut: start of the arguments; UsedOut:
/// their end. EstimateOnly only adds up the constant buffers that could move into registers.
int planKernelArgConstants(const ZGPUTargetMachine &TM, const llvm::Module &M, unsigned &FirstOut,
                           unsigned &BaseOut, unsigned &UsedOut,
                           std::vector<KernelArgConstInfo> *Placements, bool EstimateOnly);

} // namespace zgpu

#endif
