//===- MoveTables.cpp - Tables of constants leave private memory ----------===//
//
// LLVM puts tables that it makes itself, such as those for a switch, where variables
// of a function are. A kernel has nothing there that was filled before it starts:
//
//   @t = private constant [4 x i32] ...   =>   @t = private addrspace(2) constant [4 x i32] ...
//
// The accesses follow by LLVM's own inference of address spaces. A use that can't
// follow keeps a cast, which selection refuses.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

static bool isPrivateTable(const GlobalVariable &G) {
  return G.isConstant() && G.hasInitializer() && G.hasLocalLinkage() &&
         G.getAddressSpace() == AddressSpace::Private && !G.use_empty();
}

bool hasPrivateTables(const Module &M) {
  return isShaderLangPair7(&M) && any_of(M.globals(), isPrivateTable);
}

static void moveTable(GlobalVariable &G) {
  auto *Moved = new GlobalVariable(*G.getParent(), G.getValueType(), /*isConstant=*/true,
                                   G.getLinkage(), G.getInitializer(), "", &G,
                                   GlobalValue::NotThreadLocal, AddressSpace::Constant);
  Moved->copyAttributesFrom(&G);
  Moved->takeName(&G);
  G.replaceAllUsesWith(ConstantExpr::getAddrSpaceCast(Moved, G.getType()));
  G.eraseFromParent();
}

namespace {

class MoveTables : public ModulePass {
public:
  static char ID;
  MoveTables() : ModulePass(ID) {}

  bool runOnModule(Module &M) override {
    if (!hasPrivateTables(M))
      return false;
    for (GlobalVariable &G : make_early_inc_range(M.globals()))
      if (isPrivateTable(G))
        moveTable(G);
    return true;
  }
};

} // namespace

char MoveTables::ID = 0;

static PassEntry<MoveTables> Entry("MoveTables", "Move tables of constants out of private memory");

ModulePass *createMoveTables() { return new MoveTables; }

} // namespace zgpu
