#include "Foundation/ModuleQueries.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/Analysis/CallGraph.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include <cassert>

using namespace llvm;

namespace zgpu {

/// The module's record, or null. Nearly every pass asks, most of them several times, and always for
/// one module. So the context remembers the last one.
static const GlobalVariable *findShaderLang(const Module &M) {
  WeakVH &Last = ext(M.getContext()).ShaderLang;
  if (auto *Known = cast_or_null<GlobalVariable>(Last);
      Known && Known->getParent() == &M && Known->getName() == ShaderLangName)
    return Known;
  const GlobalVariable *Found = M.getGlobalVariable(ShaderLangName, /*AllowInternal=*/true);
  Last = const_cast<GlobalVariable *>(Found);
  return Found;
}

/// Element Index of the module's record, or Default when the record or the element is missing.
static unsigned readShaderLang(const Module *M, unsigned Index, unsigned Default) {
  const GlobalVariable *Record = findShaderLang(*M);
  return Record && Record->hasInitializer()
             ? getConstantElement(Record->getInitializer(), Index).value_or(Default)
             : Default;
}

unsigned getShaderLangFirstElement(const Module *M) {
  return readShaderLang(M, 0, ShaderType::None);
}

unsigned getShaderKind(const Module *M) { return readShaderLang(M, 1, ShaderLanguage::None); }

size_t countInstructions(const Function &F) {
  size_t Count = 0;
  for (const BasicBlock &BB : F)
    Count += count_if(BB, [](const Instruction &I) { return !isa<DbgInfoIntrinsic>(I); });
  return Count;
}

bool hasFewerInstructions(const Function &F, size_t Limit) {
  for (const BasicBlock &BB : F)
    for (const Instruction &I : BB)
      if (!isa<DbgInfoIntrinsic>(I) && !Limit--)
        return false;
  return Limit != 0;
}

bool visitCalleesFirst(Module &M,
                       function_ref<void(const Function &, ArrayRef<const Function *>)> Visit) {
  CallGraph Calls(M);
  bool HasCycle = false;
  for (auto Group = scc_begin(&Calls); !Group.isAtEnd(); ++Group) {
    HasCycle |= Group.hasCycle();
    for (const CallGraphNode *Node : *Group) {
      const Function *F = Node->getFunction();
      if (!F || F->isDeclaration())
        continue;
      SmallVector<const Function *, 16> Callees;
      for (const CallGraphNode::CallRecord &Call : *Node)
        Callees.push_back(Call.second->getFunction());
      Visit(*F, Callees);
    }
  }
  return HasCycle;
}

bool isKernel(const Function &F) {
  if (getIRAttribute(F, IRAttribute::kernel) || getIRAttribute(F, IRAttribute::_state_function_))
    return true;
  const NamedMDNode *Kernels = F.getParent()->getNamedMetadata(ModuleName::OpenclKernels);
  return Kernels && any_of(Kernels->operands(), [&](const MDNode *Node) {
           return Node->getNumOperands() &&
                  mdconst::dyn_extract_or_null<Function>(Node->getOperand(0)) == &F;
         });
}

} // namespace zgpu
