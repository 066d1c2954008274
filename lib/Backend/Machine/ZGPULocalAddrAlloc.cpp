//===- ZGPULocalAddrAlloc.cpp - Addresses in local memory -----------------===//
//
// Gives each `__local` variable of a module its address, once, at the first function.
// Functions that never run at the same time share addresses:
//
//   0          B             E
//   | reserved | of the module | variables of kernel a, then those of its callees
//                              | variables of kernel b ...
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Local memory that every chip has. Kernels that need more are marked.
static constexpr unsigned CommonBytes = 32768;

static constexpr StringLiteral LockPointers[] = {"_CL_sp_ex_lock_ptr", "_CL_sp_atomic_lock_ptr"};
static constexpr StringLiteral ExtraMemory = "_CL_extra_lm_var";

namespace {

class LocalMemoryLayout {
public:
  LocalMemoryLayout(const ZGPUTargetMachine &TM, Module &M)
      : TM(TM), M(M), ExtraBytes(getTargetFeatures().getValue(ChipValue::ExtraLocalMemBytes)) {}

  void run() {
    allocateReserved();
    unsigned Base = Offset ? ExtraBytes : 0;
    Offset = Base;
    findOwners();
    for (const GlobalVariable *G : OfModule)
      Offset = allocate(*G, Offset, nullptr);
    unsigned End = Offset;
    allocateOfFunctions(End);
    for (const Function &F : M)
      if (!F.isDeclaration() && (isKernel(F) || F.getName() == ModuleName::Main))
        chargeEntry(F, End);
  }

private:
  using Bucket = SmallVector<const GlobalVariable *, 8>;

  /// Returns the offset behind G.
  unsigned allocate(const GlobalVariable &G, unsigned Start, const Function *Owner,
                    std::optional<unsigned> Size = std::nullopt) {
    constexpr unsigned KeptFree = 12;
    unsigned Address = Owner && mustKeepStartFree(G) ? std::max(Start, KeptFree) : Start;
    Address = alignTo(Address, M.getDataLayout().getPreferredAlign(&G));
    const uint64_t End = Address + (Size ? *Size : getSize(G));
    if (End > CommonBytes + ExtraBytes)
      jumpToRecoveryPoint(("the shader '" + (Owner ? Owner->getName() : M.getName()) + "' needs " +
                           Twine(End) + " bytes of local memory, and the chip has " +
                           Twine(CommonBytes + ExtraBytes))
                              .str()
                              .c_str());
    TM.Globals.setGlobalLMAddress(G, Address);
    if (Owner)
      TM.Functions.addLocalMemSize(Owner->getName(), End - Start);
    return End;
  }

  uint64_t getSize(const GlobalVariable &G) const {
    constexpr unsigned SmallestSize = 2;
    Type *T = G.getValueType();
    assert(T->isSized() && "Unexpected size");
    if (T->isIntegerTy() && T->getIntegerBitWidth() < 8)
      return SmallestSize;
    return M.getDataLayout().getTypeAllocSize(T).getFixedSize();
  }

  bool mustKeepStartFree(const GlobalVariable &G) const {
    return isListed(M, ModuleName::OffsetLocalAddrAlloc, &G);
  }

  /// Variables that the compiler itself has made lie at the start.
  void allocateReserved() {
    for (StringRef Name : LockPointers)
      if (const GlobalVariable *G = M.getNamedGlobal(Name))
        Offset = allocate(*G, Offset, nullptr);
    if (const GlobalVariable *G = M.getNamedGlobal(ExtraMemory))
      Offset = allocate(*G, Offset, nullptr, ExtraBytes - std::min(ExtraBytes, Offset));
  }

  static void collectUsers(const Value &V, SmallSetVector<const Function *, 2> &Functions) {
    for (const User *U : V.users()) {
      if (auto *I = dyn_cast<Instruction>(U))
        Functions.insert(I->getFunction());
      else
        collectUsers(*U, Functions); // an address computed by a constant expression
    }
  }

  /// The kernels that F runs in.
  SmallVector<const Function *, 2> getEntries(const Function *F) const {
    SmallVector<const Function *, 2> Callers;
    TM.Functions.getCallers(*F, Callers);
    if (Callers.empty())
      Callers.push_back(F);
    return Callers;
  }

  /// Variables without users, and those of unrelated functions, belong to the module.
  void findOwners() {
    bool IsKernelModule = isKernelModule(&M);
    const Function *Main = M.getFunction(ModuleName::Main);
    for (const GlobalVariable &G : M.globals()) {
      if (G.getAddressSpace() != AddressSpace::Local || is_contained(LockPointers, G.getName()) ||
          G.getName() == ExtraMemory)
        continue;
      SmallSetVector<const Function *, 2> Users, Entries;
      collectUsers(G, Users);
      for (const Function *F : Users) {
        if (!IsKernelModule && Main)
          Entries.insert(Main);
        else
          for (const Function *Entry : getEntries(F))
            Entries.insert(Entry);
      }
      if (Entries.size() != 1) {
        OfModule.push_back(&G);
        continue;
      }
      const Function *Owner = Entries.front();
      Buckets[Owner].push_back(&G);
      for (const Function *F : Users)
        if (F != Owner)
          SharedBuckets.insert({F, Owner});
    }
  }

  void allocateOfFunctions(unsigned Start) {
    for (auto &[Owner, Variables] : Buckets) {
      sort(Variables, [](const GlobalVariable *A, const GlobalVariable *B) {
        return A->getName() < B->getName();
      });
      unsigned End = Start;
      for (const GlobalVariable *G : Variables)
        End = allocate(*G, End, Owner);
    }
    // A callee needs as much as the function whose variables lie beside its own.
    for (auto [Callee, Owner] : SharedBuckets)
      TM.Functions.addLocalMemSize(Callee->getName(),
                                   TM.Functions.getLocalMemSize(Owner->getName()));
  }

  void chargeEntry(const Function &F, unsigned End) {
    TM.Functions.addLocalMemSize(F.getName(), End);
    unsigned Bytes = TM.Functions.getLocalMemSize(F.getName());
    assert(Bytes <= CommonBytes + ExtraBytes && "LM allocated exceeds architecture limit");
    if (Bytes > CommonBytes)
      TM.Functions.setFunctionAttribute(&F, FuncNeedsMoreLocalMem, 1);
  }

  const ZGPUTargetMachine &TM;
  Module &M;
  const unsigned ExtraBytes;
  unsigned Offset = 0;
  Bucket OfModule;
  MapVector<const Function *, Bucket> Buckets;
  MapVector<const Function *, const Function *> SharedBuckets;
};

class ZGPULocalAddrAlloc : public MachineFunctionPass {
public:
  static char ID;
  ZGPULocalAddrAlloc() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Local Address Allocation for ZGPU "; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const ZGPUTargetMachine &TM = getTargetMachine(MF);
    Module &M = const_cast<Module &>(*MF.getFunction().getParent());
    bool IsKernelModule = isKernelModule(&M);
    if ((!IsKernelModule && !hasComputeRegisters(&M)) || TM.Globals.isLocalAddrAllocDone())
      return false;
    TM.Globals.setLocalAddrAllocDone();

    if (IsKernelModule)
      for (const Function &F : M)
        if (TM.Functions.getFunctionAttribute(&F, FuncNeedsMoreLocalMem))
          markCallers(TM, F);
    // The front end has laid out the shared memory itself and says how much it is.
    if (isOwnGraphicsModule(&M))
      TM.Functions.addLocalMemSize(ModuleName::Main, getScratchBytes(M));
    else if (!M.global_empty())
      LocalMemoryLayout(TM, M).run();
    return false;
  }

private:
  static void markCallers(const ZGPUTargetMachine &TM, const Function &F) {
    SmallVector<const Function *, 4> Callers;
    TM.Functions.getCallers(F, Callers);
    for (const Function *Caller : Callers)
      TM.Functions.setFunctionAttribute(Caller, FuncNeedsMoreLocalMem, 1);
  }

  static unsigned getScratchBytes(const Module &M) {
    const NamedMDNode *List = M.getNamedMetadata(ModuleName::LocalScratchMemUsed);
    if (!List || !List->getNumOperands() || !List->getOperand(0)->getNumOperands())
      return 0;
    auto *Bytes = mdconst::dyn_extract_or_null<ConstantInt>(List->getOperand(0)->getOperand(0));
    return Bytes ? Bytes->getZExtValue() : 0;
  }
};

} // namespace

char ZGPULocalAddrAlloc::ID = 0;

static PassEntry<ZGPULocalAddrAlloc> Entry("ZGPULocalAddrAlloc",
                                           "Local Address Allocation for ZGPU ");

FunctionPass *createZGPULocalAddrAlloc() { return new ZGPULocalAddrAlloc; }

} // namespace zgpu
