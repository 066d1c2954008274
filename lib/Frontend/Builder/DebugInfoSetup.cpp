//===- DebugInfoSetup.cpp - Source lines of a shader ------------------------===//

#include "Frontend/Builder/DebugInfoSetup.h"
#include "llvm/BinaryFormat/Dwarf.h"
#include "llvm/IR/DebugInfoMetadata.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

DebugInfoSetup::DebugInfoSetup(Module &M) : Builder(M) {
  // Without the flag a reader of bitcode drops all lines.
  M.addModuleFlag(Module::Warning, "Debug Info Version", DEBUG_METADATA_VERSION);
  File = Builder.createFile("<unknown>", "");
  Builder.createCompileUnit(dwarf::DW_LANG_OpenCL, File, "", false, "", 0);
}

DISubprogram *DebugInfoSetup::createFunction(Function &F) {
  DISubroutineType *Ty = Builder.createSubroutineType(Builder.getOrCreateTypeArray({}));
  DISubprogram *Scope =
      Builder.createFunction(File, F.getName(), F.getName(), File, 0, Ty, 0, DINode::FlagZero,
                             DISubprogram::SPFlagDefinition | DISubprogram::SPFlagLocalToUnit);
  F.setSubprogram(Scope);
  return Scope;
}

} // namespace zcc
