//===- BuiltinMangling.h - Names of library functions by operand types ----===//
//
// A pass that replaces an instruction by a call into a runtime library finds the
// function by a name with the operand types in it: `__idiv` of two signed i32 is
// _Z6__idivii. The code follows the Itanium ABI, except for pointers into address
// spaces.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_BUILTINMANGLING_H
#define ZGPU_FOUNDATION_BUILTINMANGLING_H

#include "llvm/IR/Instruction.h"
#include "llvm/Support/raw_ostream.h"
#include <string>

namespace zgpu {

/// "_Z", the length of the name, the name, and a code for each operand of I.
void mangleBuiltinParams(llvm::StringRef BaseName, bool IsSigned, const llvm::Instruction &I,
                         llvm::raw_ostream &OS);

/// The same, then the code of the result's type.
void mangleBuiltinName(llvm::StringRef BaseName, bool IsSigned, const llvm::Instruction &I,
                       llvm::raw_ostream &OS);

/// The code of an integer result, always the signed one; empty for any other type.
std::string mangleReturnType(const llvm::Instruction &I);

/// Writes nothing for a type that no library function takes.
void mangleType(bool IsSigned, const llvm::Type *T, llvm::raw_ostream &OS);
void mangleScalarFloatType(const llvm::Type *T, llvm::raw_ostream &OS);

} // namespace zgpu

#endif
