//===- BCTool.h - Copies functions of a library into a shader -------------===//
//
// A shader declares what it calls. Each declaration gets the library's body, together with all
// functions and variables that the body reaches. The copies are private and are inlined.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_RAYS_BCTOOL_H
#define ZCC_FRONTEND_RAYS_BCTOOL_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/ValueMapper.h"
#include <string>

namespace zcc {

class BCTool {
public:
  BCTool(llvm::Module &Destination, const llvm::Module &Library)
      : Destination(Destination), Library(Library) {}

  /// Functions whose names are in Kept stay declarations.
  void linkFunctions(llvm::ArrayRef<llvm::Function *> Declarations,
                     llvm::ArrayRef<std::string> Kept);

private:
  void collectFunction(const llvm::Function *F);
  void collectValue(const llvm::Value *V);
  void cloneGlobal(const llvm::GlobalVariable *G);
  void cloneFunctionDeclaration(const llvm::Function *F, bool IsKept);
  void setGlobalInitializer(const llvm::GlobalVariable *G);
  void cloneFunctionBody(const llvm::Function *F);

  llvm::Module &Destination;
  const llvm::Module &Library;
  llvm::ValueToValueMapTy Copies;
  // In the order in which they are found, so that the same shader gives the same module.
  llvm::SetVector<const llvm::Function *> Functions;
  llvm::SetVector<const llvm::GlobalVariable *> Globals;
};

} // namespace zcc

#endif
