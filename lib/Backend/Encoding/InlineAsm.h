//===- InlineAsm.h - The text of inline assembly with its registers -------===//

#ifndef ZGPU_BACKEND_ENCODING_INLINEASM_H
#define ZGPU_BACKEND_ENCODING_INLINEASM_H

#include "llvm/CodeGen/MachineInstr.h"
#include <string>

namespace zgpu {

/// Puts the allocated registers into the text of an INLINEASM, one statement a line. In the text
///
///   $0  ${0}    is the first component of operand 0
///   $0.xz       are some components of a vector; $0.s2 is component 2
///   $0.lo       is half of a full register, .hi the other, .full the whole that a half belongs to
///   &$0         is the register's number
///   $$          is a dollar sign
///
/// What can't be understood ends the compile.
std::string substituteInlineAsmOperands(const llvm::MachineInstr &MI);

} // namespace zgpu

#endif
