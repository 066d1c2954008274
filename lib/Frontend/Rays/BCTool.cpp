/*
 * Copies functions from the module Library into Destination, along with the functions and globals
 * they reach. It first collects everything reachable, then creates empty copies, and last fills in
 * initialisers and bodies. The map Copies ties the steps together: it leads from a library value
 * to its copy, and must be complete before anything that refers to those values is cloned. Types
 * are shared, not translated, so both modules must live in one LLVMContext.
 */
#include "Frontend/Rays/BCTool.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace zcc {

void BCTool::linkFunctions(ArrayRef<Function *> Declarations, ArrayRef<std::string> Kept) {
  for (const Function *Declared : Declarations) {
    const Function *Source = Library.getFunction(Declared->getName());
    assert(Source && "Funtion isn't found in lib.");
    collectFunction(Source);
  }
  // A kept function stays an external declaration, but what its library body uses has been
  // collected and is still copied.
  auto IsKept = [&](const Function *F) { return is_contained(Kept, F->getName()); };
  // All copies exist before the first body, so bodies refer to them.
  for (const GlobalVariable *G : Globals)
    cloneGlobal(G);
  for (const Function *F : Functions)
    cloneFunctionDeclaration(F, IsKept(F));
  for (const GlobalVariable *G : Globals)
    setGlobalInitializer(G);
  for (const Function *F : Functions)
    if (!F->isDeclaration() && !IsKept(F))
      cloneFunctionBody(F);
}

void BCTool::collectFunction(const Function *F) {
  // Stopping at a known function ends the recursion when functions call each other in a circle.
  if (!Functions.insert(F))
    return;
  for (const BasicBlock &Block : *F)
    for (const Instruction &I : Block)
      for (const Value *Operand : I.operands())
        collectValue(Operand);
}

void BCTool::collectValue(const Value *V) {
  if (auto *F = dyn_cast<Function>(V))
    return collectFunction(F);
  if (auto *G = dyn_cast<GlobalVariable>(V); G && !Globals.insert(G))
    return;
  // A global's operand is its initialiser, so functions and globals named there are found too.
  // Arguments and instructions are not constants and end here.
  if (auto *C = dyn_cast<Constant>(V)) // aggregates, expressions, initialisers
    for (const Value *Operand : C->operands())
      collectValue(Operand);
}

void BCTool::cloneGlobal(const GlobalVariable *G) {
  auto *Copy = new GlobalVariable(Destination, G->getValueType(), G->isConstant(),
                                  GlobalValue::ExternalLinkage,
                                  /*Initializer=*/nullptr, G->getName(), /*InsertBefore=*/nullptr,
                                  GlobalValue::NotThreadLocal, G->getAddressSpace());
  Copy->setAlignment(G->getAlign());
  Copies[G] = Copy;
}

void BCTool::setGlobalInitializer(const GlobalVariable *G) {
  if (!G->hasInitializer())
    return;
  auto *Copy = cast<GlobalVariable>(Copies[G]);
  Copy->setInitializer(MapValue(G->getInitializer(), Copies));
  // Follows the initialiser because LLVM allows internal linkage only on definitions; a global
  // without one stays external.
  Copy->setLinkage(GlobalValue::InternalLinkage);
}

void BCTool::cloneFunctionDeclaration(const Function *F, bool IsKept) {
  const bool IsCopied = !F->isDeclaration() && !IsKept;
  Function *Copy = Function::Create(
      F->getFunctionType(), IsCopied ? GlobalValue::PrivateLinkage : GlobalValue::ExternalLinkage,
      F->getAddressSpace(), "", &Destination);
  Copy->copyAttributesFrom(F);
  // The line above also copies the visibility, and private linkage requires the default one.
  Copy->setVisibility(GlobalValue::DefaultVisibility);
  // A function of the shader that happens to have the name keeps it.
  Function *Declared = Destination.getFunction(F->getName());
  if (Declared && Declared->isDeclaration() && Declared->getType() == Copy->getType()) {
    // Uses must move before the erase. Pointers to Declared that a caller still holds are dead
    // afterwards.
    Declared->replaceAllUsesWith(Copy);
    Copy->takeName(Declared);
    Declared->eraseFromParent();
  } else {
    Copy->setName(F->getName());
  }
  Copies[F] = Copy;
}

void BCTool::cloneFunctionBody(const Function *F) {
  auto *Copy = cast<Function>(Copies[F]);
  for (auto [From, To] : zip(F->args(), Copy->args())) {
    To.setName(From.getName());
    Copies[&From] = &To;
  }
  SmallVector<ReturnInst *, 4> Returns;
  // Needs every argument in Copies already. It also copies the attributes of F, so the changes to
  // them come after it; NoInline has to go because LLVM rejects it beside AlwaysInline.
  CloneFunctionInto(Copy, F, Copies, CloneFunctionChangeType::DifferentModule, Returns);
  Copy->removeFnAttr(Attribute::NoInline);
  Copy->addFnAttr(Attribute::AlwaysInline);
  Copy->addFnAttr(Attribute::InlineHint);
  Copy->setLinkage(GlobalValue::PrivateLinkage);
}

} // namespace zcc
