//===- ZGPUCallGraphSCC.cpp - What a kernel's functions need --------------===//
//
// The object describes kernels, but functions that a kernel calls use registers,
// locks and memory as well. So before machine code is generated, callees come first
// and hand on to their callers what they use. The kernel's record gets the sum.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/Analysis/CallGraph.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

/// What a function or one that it calls uses.
enum Use : unsigned {
  // Each use is a bit of its own, so that sets of them can be merged with OR: a function that
  // takes the exclusive lock (2) and calls one that reads the fiber ID (32) has 34.
  DeviceQueue = 1,
  ExclusiveLock = 2,
  AtomicLock = 4,
  ExtraLocalMemory = 8,
  LocalLinearId = 16,
  FiberId = 32,
  ConstantBlocks = 64
};

// Both fields are final once all callees are merged in. Calls of mere declarations don't count, so
// a function that makes no others keeps depth 0.
struct Summary {
  unsigned Depth = 0; ///< the longest chain of calls below the function
  unsigned Uses = 0;
};

class ZGPUCallGraphSCC : public ModulePass {
public:
  static char ID;
  explicit ZGPUCallGraphSCC(const ZGPUTargetMachine *TM = nullptr) : ModulePass(ID), TM(TM) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<CallGraphWrapperPass>();
    AU.setPreservesAll();
  }

  bool runOnModule(Module &M) override {
    assert(TM && "the call graph is recorded in a target machine");
    CallGraph &Graph = getAnalysis<CallGraphWrapperPass>().getCallGraph();
    // Keys are function pointers, which mean nothing in another module. The order in the target
    // machine is cleared as well, since the loop below only appends.
    Summaries.clear();
    TM->Functions.getCallGraphOrder().clear();
    unsigned Functions = 0, CallingKernels = 0;
    // The iterator yields callees before their callers, which summarize relies on. It starts at
    // the graph's external node, so a local function that nobody calls or refers to isn't visited.
    for (auto SCC = scc_begin(&Graph); !SCC.isAtEnd(); ++SCC) {
      Function *F = SCC->front()->getFunction();
      if (!F || F->isDeclaration())
        continue;
      // In a cycle no function comes after all of its callees, so summarize would look for a
      // summary that isn't there yet. The message names just one function of the cycle.
      if (SCC.hasCycle())
        jumpToRecoveryPoint(("the function '" + F->getName() +
                             "' calls itself, directly or through others; the GPU can't do that")
                                .str()
                                .c_str());
      ++Functions;
      summarize(*F, *SCC->front());
      // This must follow summarize, which sets the depth of an entry through recordEntry.
      CallingKernels += isEntry(*F) && TM->Functions.getCallDepth(*F) > 0;
      TM->Functions.getCallGraphOrder().push_back(F);
    }

    if (CallingKernels)
      TM->getCompileOptions().EnableFunctionCallMode = true;
    TM->Functions.CallReturnReg = CallingKernels ? unsigned(ZGPU::R0_d) : 0;
    // More than one function can also mean several kernels without calls: two of them give
    // Functions = 2 and CallingKernels = 0, and then the shader kind decides.
    TM->Functions.CallGraphMultiFunc = Functions > 1 && (CallingKernels || getShaderKind(&M) != 7);
    return false;
  }

private:
  static bool isEntry(const Function &F) { return F.getName() == ModuleName::Main || isKernel(F); }

  // Gets the ID of every instruction, whether it calls an intrinsic or not. What isn't listed
  // gives 0 and leaves the caller's mask as it is.
  static unsigned getUse(unsigned IntrinsicID) {
    switch (IntrinsicID) {
    case Intrinsic::zgpu_get_kek_device_queue_reg:
      return DeviceQueue;
    case Intrinsic::zgpu_sp_ex_lock_ptr:
      return ExclusiveLock;
    case Intrinsic::zgpu_sp_atomic_lock_ptr:
      return AtomicLock;
    case Intrinsic::zgpu_internal_alloc_lm:
      return ExtraLocalMemory;
    case Intrinsic::opencl_get_local_linear_id:
      return LocalLinearId;
    case Intrinsic::zgpu_get_fiber_id:
      return FiberId;
    case Intrinsic::zgpu_fldgk:
    case Intrinsic::zgpu_ldck:
    case Intrinsic::zgpu_ldgk:
    case Intrinsic::zgpu_ldibk:
    case Intrinsic::zgpu_noptr_ldck:
      return ConstantBlocks;
    default:
      return 0;
    }
  }

  // Merges F's own instructions with the finished summaries of its direct callees. Those already
  // contain everything further down, so one level is enough.
  void summarize(Function &F, CallGraphNode &Node) {
    bool IsEntry = isEntry(F);
    if (IsEntry)
      registerEntry(F);

    Summary S;
    for (Instruction &I : instructions(F)) {
      unsigned ID = getIntrinsicID(&I);
      S.Uses |= getUse(ID);
      if (IsEntry && ID == Intrinsic::opencl_reqd_work_group_size)
        recordWorkGroup(F, cast<CallBase>(I));
    }
    // The node has an edge for each call, so a callee can turn up twice. That does no harm:
    // maximum and OR give the same again, and recordCaller skips what it has entered. Indirect
    // calls lead to a node without a function.
    for (auto &[Call, CalleeNode] : Node) {
      Function *Callee = CalleeNode->getFunction();
      if (!Callee || Callee->isDeclaration())
        continue;
      assert(!isKernel(*Callee) && "Kernel function cannot be called by other functions");
      auto Known = Summaries.find(Callee);
      assert(Known != Summaries.end() && "Bad traversal order");
      // With one callee of depth 0 and another of depth 2, the depth becomes max(0 + 1, 2 + 1) =
      // 3.
      S.Depth = std::max(S.Depth, Known->second.Depth + 1);
      S.Uses |= Known->second.Uses;
      if (IsEntry)
        recordCaller(F, *CalleeNode);
    }
    Summaries[&F] = S;
    if (IsEntry)
      recordEntry(F, S);
  }

  void registerEntry(const Function &F) {
    TM->Functions.registerFunction(F, nullptr);
    if (getIRAttribute(F, IRAttribute::_enqueued_block_invoker_))
      TM->Functions.setFunctionAttribute(&F, FuncIsEnqueuedBlock, 1);
    if (getIRAttribute(F, IRAttribute::_1k_wg_size_limit_))
      TM->Functions.setFunctionAttribute(&F, FuncHasWorkGroupLimit, 1);
  }

  // Multiplies the dimensions, so 8, 4 and 2 give 64 items, from which the register budget
  // follows. If one of them isn't a constant, neither attribute is set.
  void recordWorkGroup(const Function &F, const CallBase &Call) {
    unsigned Items = 1;
    for (const Value *Dimension : Call.args()) {
      auto *Size = dyn_cast<ConstantInt>(Dimension);
      if (!Size)
        return;
      Items *= Size->getZExtValue();
    }
    TM->Functions.setFunctionAttribute(&F, FuncWorkGroupItems, Items);
    bool LowBudget = !isKernelModule(F.getParent());
    TM->Functions.setFunctionAttribute(&F, RegPerItem,
                                       ZGPURegisterInfo::getRegisterBudget(*TM, Items, LowBudget));
  }

  /// Enters F as a caller of a function and of all that this one reaches.
  void recordCaller(const Function &F, CallGraphNode &Callee) {
    // The recorded callers double as the set of visited nodes. If two callees share a third
    // function, it is entered once, and the second path ends there.
    SmallVector<CallGraphNode *, 8> Worklist = {&Callee};
    while (!Worklist.empty()) {
      CallGraphNode *Node = Worklist.pop_back_val();
      const Function *Reached = Node->getFunction();
      if (!Reached || Reached->isDeclaration() ||
          TM->Functions.hasRecordedCaller(Reached->getName(), F.getName()))
        continue;
      TM->Functions.registerFunction(*Reached, &F);
      // Edges are pushed unchecked; nodes without a function or a body are dropped when they are
      // popped.
      for (auto &[Call, Next] : *Node)
        Worklist.push_back(Next);
    }
  }

  // Only entries get here, with a summary that covers all they reach. Other functions have theirs
  // only in Summaries, for their callers.
  void recordEntry(const Function &F, const Summary &S) {
    TM->Functions.setLeafFunction(F, S.Depth == 0);
    TM->Functions.setCallDepth(F, S.Depth);
    if (S.Uses & DeviceQueue)
      TM->Functions.setFunctionAttribute(&F, FuncUsesDeviceQueue, 1);
    if (S.Uses & ConstantBlocks)
      TM->Functions.setFunctionAttribute(&F, FuncLoadsConstantBlocks, 1);
    // The fiber ID requires the local linear ID only on chips without ZF_SELECTS_FIBER_ID. The
    // fact belongs to the target machine rather than to F, so one such entry sets it for all.
    if (S.Uses & LocalLinearId ||
        (S.Uses & FiberId && !getTargetFeatureFlag(ChipFlag::ZF_SELECTS_FIBER_ID)))
      TM->Facts.NeedsLocalLinearId = true;

    Module &M = const_cast<Module &>(*F.getParent());
    Type *Int = Type::getInt32Ty(M.getContext());
    Type *Memory = ArrayType::get(Type::getInt8Ty(M.getContext()), 4096);
    const struct {
      Use Needs;
      const char *Name;
      Type *ValueType;
      bool IsConstant;
      unsigned Space;
    } Globals[] = {
        {ExclusiveLock, "_CL_sp_ex_lock_ptr", Int, true, AddressSpace::Local},
        {AtomicLock, "_CL_sp_atomic_lock_ptr", Int, true, AddressSpace::Local},
        {ExtraLocalMemory, "_CL_extra_lm_var", PointerType::get(Memory, AddressSpace::Local), false,
         AddressSpace::Private},
    };
    // With Uses = 6, the first two rows apply and both lock pointers are declared, while the extra
    // memory is left out.
    for (const auto &G : Globals) {
      if (!(S.Uses & G.Needs))
        continue;
      TM->Functions.setFunctionAttribute(&F, FuncNeedsMoreLocalMem, 1);
      // Another kernel may have added the global already. A second one of that name would be
      // renamed by LLVM, and lookups by name would miss it. The attribute above is set regardless,
      // since it belongs to each kernel.
      if (!M.getNamedGlobal(G.Name))
        (new GlobalVariable(M, G.ValueType, G.IsConstant, GlobalValue::ExternalLinkage, nullptr,
                            G.Name, nullptr, GlobalValue::NotThreadLocal, G.Space))
            ->addAttribute("zgpu.system.value");
    }
  }

  // Receives the results, which outlast the pass; the pass doesn't own it.
  const ZGPUTargetMachine *TM;
  // Holds the functions with a body that were visited so far, so a missing callee means that the
  // order was broken.
  DenseMap<const Function *, Summary> Summaries;
};

} // namespace

char ZGPUCallGraphSCC::ID = 0;

static PassEntry<ZGPUCallGraphSCC> Entry("ZGPUCallGraphSCC",
                                         "ZGPU Collect CallGraph information for Kernel Function");

ModulePass *createZGPUCallGraphSCCPass(const ZGPUTargetMachine *TM) {
  return new ZGPUCallGraphSCC(TM);
}

} // namespace zgpu
