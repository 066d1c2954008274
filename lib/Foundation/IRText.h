//===- IRText.h - Modules as text -----------------------------------------===//
//
// LLVM stores what we add to its IR in forms that its own reader takes. In printed
// IR it has the names that people know:
//
//   float addrspace(1)* %p                     float __global* %p
//   fence syncscope("zgpu.3.5") acquire        fence memory_scope_workgroup acquire
//                                                memory_type_uniform memory_type_workgroup
//   attributes #0 = { nounwind "kernel" }      attributes #0 = { nounwind kernel }
//
// Behind an instruction stands a comment with the meaning of its descriptor words
// and the values of floats that LLVM writes in hexadecimal.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_IRTEXT_H
#define ZGPU_FOUNDATION_IRTEXT_H

#include "llvm/IR/AssemblyAnnotationWriter.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"

namespace zgpu {

/// Address spaces have names only when the context's target is the GPU.
void printModule(const llvm::Module &M, llvm::raw_ostream &OS);

/// A function, a block, an instruction or any other value in the same form.
void printValue(const llvm::Value &V, llvm::raw_ostream &OS);

/// Prints V to the standard error stream. For the debugger.
void dump(const llvm::Value *V);

/// Reads what printModule writes, and LLVM's own form as well. Returns null after an error, which
/// is in Problem then.
std::unique_ptr<llvm::Module> parseModule(llvm::StringRef Text, llvm::LLVMContext &Context,
                                          llvm::SMDiagnostic &Problem);

/// Writes the comments behind instructions. Give one to LLVM's own print functions.
class GpuOpCommentWriter : public llvm::AssemblyAnnotationWriter {
public:
  void printInfoComment(const llvm::Value &V, llvm::formatted_raw_ostream &OS) override;
};

} // namespace zgpu

#endif
