//===- BaseObjectDeclaration.cpp - dcl_base_object ------------------------===//
//
// A listing ends with the object that it shows. What the text doesn't declare is taken
// from there.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "Assembly/Base64.h"

using namespace llvm;

namespace zgpu::assembly {

/// The place of a character between the quotes.
static SourceLocation getCharacterLocation(const AsmString &String, size_t Index) {
  // Starts just behind the opening quote. The offset can be added up directly, but line and column
  // depend on the characters in between.
  const SourceLocation &Quote = String.openingDelimiter;
  SourceLocation Location = {Quote.offset + Quote.length + Index, 1, Quote.line,
                             Quote.column + Quote.length};
  // A line break puts the next character in column 1. For index 3 in a text of A, B, a line break
  // and C, the result is one line below the quote, column 1.
  for (char C : StringRef(String.text).take_front(Index)) {
    Location.line += C == '\n';
    Location.column = C == '\n' ? 1 : Location.column + 1;
  }
  return Location;
}

bool checkBaseObjectDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  if (!checkDeclarationShape(A, Instruction, Name))
    return false;
  // front() relies on checkDeclarationShape having made sure that there is an operand.
  const AsmOperand &Operand = Instruction.operands.front();
  const auto *String = Operand.getAs<AsmString>();
  if (!String)
    return A.error(DiagnosticKind::IllegalOperand, Operand.location, "Operand of ", Name,
                   " must be a string");

  std::string Bytes;
  // On a bad character, consumed is the index of that character, so it serves both for the
  // location and for the message.
  Base64DecodeResult Result = decodeBase64Stream(Bytes, String->text);
  if (Result.status == Base64Status::BadCharacter)
    return A.error(DiagnosticKind::BadBaseObjectString,
                   getCharacterLocation(*String, Result.consumed), "Non-base-64 character '",
                   String->text[Result.consumed], "' found in base object declaration");
  // Here consumed lies behind the last character read, so one less points at that character.
  if (Result.status == Base64Status::Incomplete)
    return A.error(DiagnosticKind::BadBaseObjectString,
                   getCharacterLocation(*String, Result.consumed - 1),
                   "More characters needed for a valid base-64 encoding");
  // Only proves that the bytes can be read as an object and is then dropped. The program keeps the
  // bytes themselves.
  ShaderObject Object;
  if (!Bytes.empty() && !readShaderObject(Bytes, Object))
    return A.error(DiagnosticKind::BadBaseObjectString, String->openingDelimiter,
                   "The base object is damaged or incomplete");
  if (!Bytes.empty()) // an empty one is as good as none
    A.program.baseObject = std::move(Bytes);
  return true;
}

} // namespace zgpu::assembly
