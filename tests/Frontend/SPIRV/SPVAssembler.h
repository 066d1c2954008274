// Writes SPIR-V modules for tests from text like that of a disassembler:
//
//   %float = OpTypeFloat 32
//   %half  = OpConstant %float 0.5
//   OpEntryPoint Fragment %main "main" %colour
//
// A word is an id (%name, %7), a number (7, -1, 0x10, 0.5, 0h3800 for a half), a text in quotes or
// the name of an enumerant. A 64-bit literal is two words. Nothing is checked.

#pragma once

#include "llvm/ADT/StringRef.h"
#include <cstdint>
#include <vector>

namespace zcc {

std::vector<uint32_t> assembleSPIRV(llvm::StringRef Text);

} // namespace zcc
