//===- WholeWords.h - Words whose bytes the shader takes apart --------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_WHOLEWORDS_H
#define ZCC_PROGRAM_NAMEDPOINTERS_WHOLEWORDS_H

namespace llvm {
class Module;
}

namespace zcc {

/// Accesses that move the bytes of whole words move words instead, unless the variable has a view
/// of its bytes: drivers can make one for those that are declared with bytes.
void accessWholeWords(llvm::Module &M, bool HasByteViews);

} // namespace zcc

#endif
