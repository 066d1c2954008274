//===- WholeWords.h - Words whose bytes the shader takes apart --------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_WHOLEWORDS_H
#define ZCC_PROGRAM_NAMEDPOINTERS_WHOLEWORDS_H

namespace llvm {
class Module;
}

namespace zcc {

/// Accesses to variables without bytes that move the bytes of whole words move words instead.
void accessWholeWords(llvm::Module &M);

} // namespace zcc

#endif
