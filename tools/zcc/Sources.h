//===- Sources.h - From a file to a shader object -------------------------===//

#ifndef ZCC_TOOL_SOURCES_H
#define ZCC_TOOL_SOURCES_H

#include "CommandLine.h"
#include "llvm/Support/MemoryBuffer.h"
#include <optional>

namespace zgpu {

/// Prints `file:line: error: text`. Line 0 stands for the whole file.
void printError(llvm::StringRef File, unsigned Line, const llvm::Twine &Text);

/// The compiler tells many mistakes in a shader, and what is too much for the chip, in the way of
/// its own failed checks.
bool isMistakeInShader(llvm::StringRef Message);

/// Runs Work. A failed check is printed as an error of File, and gives false.
bool runForFile(llvm::StringRef File, llvm::function_ref<void()> Work);

/// Reads a file that isn't empty. Null when that isn't possible; the reason has been printed.
std::unique_ptr<llvm::MemoryBuffer> readFile(const std::string &File);

/// The bytes of the shader object that File becomes. When it can't become one, prints why and
/// returns nothing.
std::optional<std::string> makeObject(const std::string &File, const CommandLine &Command);

} // namespace zgpu

#endif
