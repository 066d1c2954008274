//===- Findings.h - What the assembler says, for a terminal ---------------===//

#ifndef ZCC_TOOL_FINDINGS_H
#define ZCC_TOOL_FINDINGS_H

#include "Assembly/Assembler/Diagnostic.h"

namespace zgpu {

/// Prints `file:line: error: text`, the line in question and a mark below the place.
void printFinding(llvm::StringRef File, llvm::StringRef Source,
                  const assembly::Diagnostic &Finding);

/// Prints what the compiler says about a line of a shader, with the line, and a mark below the word
/// that the text quotes; Skipped of them stand in front of it. Line 0 stands for the whole file.
void printShaderFinding(llvm::StringRef File, llvm::StringRef Source, unsigned Line,
                        llvm::StringRef Severity, llvm::StringRef Text, unsigned Skipped = 0);

/// The word that a message about a shader begins with; empty when it quotes none.
llvm::StringRef getQuotedWord(llvm::StringRef Text);
/// Where Word stands in a line of a shader, and not only as a part of a longer one.
std::vector<size_t> findWords(llvm::StringRef Line, llvm::StringRef Word);
/// Where a line begins, by its number in messages: `#line` can change it. The source's end when
/// that isn't certain.
size_t findLine(llvm::StringRef Source, unsigned Line);

/// The end of a sentence that says that Written isn't one of Names; it may have more parts behind
/// dots. Empty when none comes near.
std::string suggestWord(llvm::StringRef Written, llvm::ArrayRef<llvm::StringLiteral> Names);

} // namespace zgpu

#endif
