//===- SPVDecoder.h - Walks through a SPIR-V module ------------------------===//
//
// Order of the walk: the instructions in front of the functions, then the functions
// that the entry function calls, by their ids, and the entry function last. Others
// cost only the visitor's first look at the module.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_SPVDECODER_H
#define ZCC_FRONTEND_SPIRV_SPVDECODER_H

#include "Frontend/SPIRV/SPVVisitor.h"

namespace zcc {

/// The first five words of a module.
class SPVModuleHeader {
public:
  SPVModuleHeader(const uint32_t *words, uint32_t sizeInBytes);

  /// Reports what is wrong with the header.
  bool validate(SPVVisitor &visitor);

  uint32_t magic = 0;
  uint32_t version = 0;
  uint32_t idBound = 0;

private:
  uint32_t schema = 0;
  uint32_t sizeInBytes;
};

class SPVDecoder {
public:
  /// The words and the name must outlive the decoder. Without a name the entry point is "main".
  /// trackLines gives each instruction the line that it has in a listing of the module.
  SPVDecoder(SPVVisitor &visitor, const uint32_t *words, uint32_t sizeInBytes,
             const char *entryPointName, bool trackLines);

  /// Decodes the whole module. Also true when the visitor stopped after its first look. A check
  /// that fails on the way is reported with its instruction, and the result is false.
  bool decode();

private:
  bool decodeModule();
  bool decodeFunction(uint32_t Id);
  bool checkOrderOfValues();
  /// Ends behind endIndex or an OpFunctionEnd.
  bool decodeRange(uint32_t startIndex, uint32_t endIndex);
  bool dispatch(const SPVOpcodeInfo &Info, SPVWords Operands);
  bool reportError(const char *Text);
  void reportCurrentInstruction(llvm::StringRef Reason);

  SPVVisitor &visitor;
  SPVModuleHeader header;
  llvm::BitVector selectedFunctions;
  SPVModuleLayout layout;
  /// The instruction at hand: its number in the module, from 1, and its opcode.
  uint32_t currentLine = 0;
  uint32_t CurrentOpcode = 0;
  bool trackLines;
};

} // namespace zcc

#endif
