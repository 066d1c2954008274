//===- TargetTriple.h - Names of chips and of the targets they are --------===//
//
// The driver knows a chip by a 32-bit id, the code generator by a short name that
// is made from it. With an ending that name is the target triple of every module
// for the chip:
//
//   4F030000 (an Oriole)  =>  o300v1  =>  o300v1-mobile-win32
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_TARGETTRIPLE_H
#define ZGPU_FOUNDATION_TARGETTRIPLE_H

#include "llvm/ADT/StringRef.h"
#include "llvm/ADT/Triple.h"
#include <cstdint>
#include <string>

namespace zgpu {

/// The first byte of a chip id: the number of a generation or the letter of a line.
enum class ChipFamily : uint8_t {
  Kite = 1,
  Loon = 2,
  Merlin = 3,
  Nightjar = 'N',
  Oriole = 'O',
  Quail = 'Q'
};

/// At most 15 characters. Pointers64 asks for the form whose pointers have 64 bits.
std::string formatChipName(uint32_t ChipId, bool Pointers64);
/// The chip's name with the ending that all our triples have.
std::string makeTargetTriple(uint32_t ChipId, bool Pointers64);

/// A triple, read as we read it: LLVM doesn't know the GPU's architectures, and takes long to find
/// that out.
class TargetTriple {
public:
  TargetTriple() = default;
  explicit TargetTriple(llvm::StringRef Text);

  const std::string &str() const { return Text; }
  bool isGPU() const { return GPUBits != 0; }
  bool isARM() const { return !isGPU() && llvm::Triple(Text).getArch() == llvm::Triple::arm; }
  bool is64Bit() const { return isGPU() ? GPUBits == 64 : llvm::Triple(Text).isArch64Bit(); }

private:
  std::string Text;
  unsigned GPUBits = 0; ///< width of the GPU's pointers, 0 for other targets
};

} // namespace zgpu

#endif
