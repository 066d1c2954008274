//===- SpirvInstructions.h - A look into a SPIR-V module ------------------===//
//
// A driver knows a few things about a module before it is compiled. For all else there is the
// compiler, which also says what is wrong with a module.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_TOOL_SPIRVINSTRUCTIONS_H
#define ZCC_TOOL_SPIRVINSTRUCTIONS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/Endian.h"
#include <vector>

namespace zgpu {

/// The instructions of a module, up to the first one whose length can't be right.
class SpirvInstructions {
public:
  explicit SpirvInstructions(llvm::StringRef Module) : Words(Module.size() / sizeof(uint32_t)) {
    for (size_t I = 0; I != Words.size(); ++I)
      Words[I] = llvm::support::endian::read32le(Module.data() + sizeof(uint32_t) * I);
    constexpr size_t HeaderWords = 5;
    for (size_t I = HeaderWords, Length; I < Words.size(); I += Length) {
      Length = Words[I] >> 16;
      if (!Length || Length > Words.size() - I)
        break;
      Instructions.push_back(llvm::makeArrayRef(&Words[I], Length));
    }
  }
  SpirvInstructions(const SpirvInstructions &) = delete;

  /// Each is the list of its words. The first one has the opcode in its lower half.
  auto begin() const { return Instructions.begin(); }
  auto end() const { return Instructions.end(); }

private:
  std::vector<uint32_t> Words;
  std::vector<llvm::ArrayRef<uint32_t>> Instructions;
};

inline uint32_t getSpirvOpcode(llvm::ArrayRef<uint32_t> Instruction) {
  return Instruction[0] & 0xFFFF;
}

} // namespace zgpu

#endif
