//===- MoveTables.cpp - Tables of constants that a kernel can't have ------===//
//
// LLVM puts tables that it makes itself, such as those for a switch, where variables
// of a function are. A kernel has nothing there that was filled before it starts:
//
//   @t = private constant [4 x i32] ...   =>   @t = private addrspace(2) constant [4 x i32] ...
//
// The accesses follow by LLVM's own inference of address spaces. A use that can't
// follow keeps a cast, which selection refuses.
//
// Only the driver knows where tables lie, and it writes addresses into variables of the
// program. So a table of addresses becomes such a variable, and all that it leads to:
//
//   @t = addrspace(2) constant [1 x i8*] [&@a]   =>   @t = addrspace(1) global [1 x i8*] [&@a]
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/GlobalStatus.h"

using namespace llvm;

namespace zgpu {

/// Front ends don't mark each variable that nobody writes.
static bool isNeverWritten(const GlobalVariable &G) {
  GlobalStatus Status;
  return G.isConstant() ||
         (!GlobalStatus::analyzeGlobal(&G, Status) && Status.StoredType == GlobalStatus::NotStored);
}

static bool isPrivateTable(const GlobalVariable &G) {
  return G.getAddressSpace() == AddressSpace::Private && G.hasInitializer() &&
         G.hasLocalLinkage() && !G.use_empty() && isNeverWritten(G);
}

bool hasPrivateTables(const Module &M) {
  return isKernelModule(&M) && any_of(M.globals(), isPrivateTable);
}

/// What C has the addresses of.
static SetVector<GlobalVariable *> findAddressed(const Constant &C) {
  SetVector<GlobalVariable *> Found;
  SmallSetVector<const Constant *, 16> Parts;
  Parts.insert(&C);
  for (unsigned I = 0; I != Parts.size(); ++I) {
    auto *G = dyn_cast<GlobalVariable>(Parts[I]);
    if (G && G->hasInitializer() && G->getAddressSpace() != AddressSpace::Local)
      Found.insert(const_cast<GlobalVariable *>(G));
    else if (!isa<GlobalValue>(Parts[I]))
      for (const Use &U : Parts[I]->operands())
        Parts.insert(cast<Constant>(U));
  }
  return Found;
}

/// Tables of addresses and what these lead to.
static SetVector<GlobalVariable *> findAddressTables(const Module &M) {
  SetVector<GlobalVariable *> Found;
  if (isKernelModule(&M))
    for (const GlobalVariable &G : M.globals())
      if (G.hasInitializer() && !G.use_empty() && !G.getName().startswith("llvm.")) {
        const SetVector<GlobalVariable *> Targets = findAddressed(*G.getInitializer());
        Found.insert(Targets.begin(), Targets.end());
        if (!Targets.empty())
          Found.insert(const_cast<GlobalVariable *>(&G));
      }
  return Found;
}

static bool moveTable(GlobalVariable &G, unsigned Space) {
  const bool IsConstant = Space == AddressSpace::Constant;
  if (G.getAddressSpace() == Space && G.isConstant() == IsConstant)
    return false;
  auto *Moved = new GlobalVariable(*G.getParent(), G.getValueType(), IsConstant, G.getLinkage(),
                                   G.getInitializer(), "", &G, GlobalValue::NotThreadLocal, Space);
  Moved->copyAttributesFrom(&G);
  Moved->takeName(&G);
  G.replaceAllUsesWith(ConstantExpr::getPointerBitCastOrAddrSpaceCast(Moved, G.getType()));
  G.eraseFromParent();
  return true;
}

namespace {

class MoveTables : public ModulePass {
public:
  static char ID;
  MoveTables() : ModulePass(ID) {}

  bool runOnModule(Module &M) override {
    bool Changed = false;
    if (hasPrivateTables(M))
      for (GlobalVariable &G : make_early_inc_range(M.globals()))
        if (isPrivateTable(G))
          Changed |= moveTable(G, AddressSpace::Constant);
    for (GlobalVariable *G : findAddressTables(M))
      Changed |= moveTable(*G, AddressSpace::Global);
    return Changed;
  }
};

} // namespace

char MoveTables::ID = 0;

static PassEntry<MoveTables> Entry("MoveTables", "Move tables of constants out of private memory");

ModulePass *createMoveTables() { return new MoveTables; }

} // namespace zgpu
