//===- Variables.h - Storage for symbols ----------------------------------===//
//
// Globals with their records in the module, and variables of functions.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_VARIABLES_H
#define ZCC_FRONTEND_BUILDER_VARIABLES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

constexpr uint32_t DescriptorBytes = 64;

/// The storage of a symbol: a global, or a variable of the function for category 25. ElementTy is
/// the type of a scalar. ExplicitTy is the whole type, when the symbol doesn't say it.
LLVMOperand declareVariable(CodeGenHelper &Builder, llvm::StringRef Name, llvm::Type *ElementTy,
                            Symbol *Sym, llvm::Type *ExplicitTy = nullptr, bool Widen = false,
                            llvm::Constant *Initializer = nullptr);
LLVMOperand declarePlainGlobal(CodeGenHelper &Builder, llvm::StringRef Name, Symbol *Sym,
                               llvm::Type *Ty);
void addSymbolConstantBufferLocation(CodeGenHelper &Builder, Symbol *Sym);

//===--- What several of the builder's files need ----------------------------===//

llvm::Value *declareFloatGlobal(CodeGenHelper &Builder, llvm::StringRef Name);
llvm::GlobalVariable *getOrInsertSymbolGlobal(CodeGenHelper &Builder, llvm::StringRef Name,
                                              bool SmallAlignment, llvm::Type *Ty,
                                              unsigned Category, llvm::Constant *Initializer,
                                              bool NoNamedSpace);

} // namespace zcc

#endif
