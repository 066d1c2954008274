//===- ZGPUSymbolRegInfo.h - Where a shader symbol lives in registers -----===//
//
// Instruction selection gives each symbol of the shader (input, output, constant)
// virtual registers and enters them in the target machine's table. Later passes
// find out there what a register holds, and record which hardware register it got.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_ZGPUSYMBOLREGINFO_H
#define ZGPU_BACKEND_TARGET_ZGPUSYMBOLREGINFO_H

#include "ShaderObject/BitField.h"

namespace llvm {
class Value;
}

namespace zgpu {

struct ZGPUSymbolRegInfo {
  static constexpr uint32_t NoRegister = 0xFFFFFFFF;

  /// Bits of flags.
  enum : uint32_t {
    Assigned = 1,   ///< the register rewriter has redirected the output; cleared for literals
    OwnVec4 = 2,    ///< gets a constant register for itself
    TakesNoSlot = 4 ///< of a category-17 symbol
  };

  /// Parts of location. The others are the kind of location.
  static constexpr BitField Slot{0, 20};
  /// Parts of componentMask.
  static constexpr BitField SymbolID{8, 8}, ComponentMask{18, 4};

  uint64_t location = 0;
  uint64_t componentMask = 0;
  llvm::Value *value = nullptr; ///< the symbol's global; without one the record is no symbol
  uint64_t aux = 0;
  uint32_t category = 0;       ///< an LGT_ category of ZGPUSymbolInfo
  uint32_t hwReg = NoRegister; ///< stable number of the first component's register
  uint32_t hwReg2 = NoRegister;
  uint32_t numComponents = 0;
  uint32_t vreg = 0;  ///< the first of its virtual registers
  uint32_t extra = 0; ///< the exit registers of an output
  uint32_t flags = 0;
  bool SkipAliasPromotion = false; ///< the output stays an ordinary register
  uint32_t aliasMask = 0;          ///< components of an output that an alias instruction delivers
};

} // namespace zgpu

#endif
