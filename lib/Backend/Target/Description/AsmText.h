//===- AsmText.h - How instructions look as text --------------------------===//
//
//   (sy)(rpt1)  add.f      r0.x, (neg)r1.x, c0.y;
//               sam.f      r0.xyzw, r1.xy, 0, 3-4, attrs=64;
//               stp.f32    p[sp-8], r2.x, 1;
//
// One table, made by gen_texts.py, serves the printer and the parser: a mnemonic and a list of
// items for each opcode. Several registers that follow one another are written together, null
// registers at the end of a group and labelled immediates of 0 are left out.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ASMTEXT_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ASMTEXT_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class MCInst;
}

namespace zgpu {

/// A piece of an instruction's text. The numbers are those of machine operands.
struct AsmItem {
  enum ItemKind {
    Operands,  ///< First to Last, written as one
    Relative,  ///< register First, reached through Base plus Offset
    Local,     ///< local memory at Base plus Offset; Base is Offset when the address is immediate
    Memory,    ///< memory at registers First to Last plus Offset
    Labelled,  ///< Label=First
    Condition, ///< suffixes of the mnemonic
    Types,
    Dimension,
    Rest, ///< all operands from First on, but for the modifier word
  };
  ItemKind Kind = Operands;
  unsigned First = 0, Last = 0, Base = 0, Offset = 0;
  char Space = 0; ///< of Memory: g, l or p
  llvm::StringRef Label;

  bool isSuffix() const { return Kind == Condition || Kind == Types || Kind == Dimension; }
};

struct AsmText {
  llvm::StringRef Mnemonic;
  llvm::SmallVector<AsmItem, 8> Items;
  bool HasModifierWord; ///< as the last operand
};

/// The text of one of our opcodes.
AsmText getAsmText(unsigned Opcode);

/// The data type by which an instruction's immediates are written; NoDataType writes plain numbers.
unsigned getImmediateType(const llvm::MCInst &MI);

/// What an operand's modifiers belong to: 0 is the result, 1 to 3 are the sources.
unsigned getModifierRole(unsigned Opcode, unsigned OpNum, bool &IsFirst);

/// Comparisons by their codes.
constexpr llvm::StringLiteral ConditionNames[] = {"lt", "le", "gt", "ge", "eq", "ne", "rev"};

} // namespace zgpu

#endif
