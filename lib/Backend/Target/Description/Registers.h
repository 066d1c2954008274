//===- Registers.h - Register numbers -------------------------------------===//
//
// Three kinds of numbers name a register:
//
// - Ours, which llvm::Register and every operand hold: 1 to 1254 are the registers of
//   Registers.def, then come the components of the constant file.
// - Stable numbers, which hints, literal maps and shader objects hold. They differ for the constant
//   file only: 0x20000000 + n and 0x30000000 + n.
// - Hardware encodings (ZGPURegisterInfo::getHWEncoding), which instruction words hold.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_REGISTERS_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_REGISTERS_H

#include <cassert>
#include <cstdint>

#define GET_REGINFO_ENUM
#include "Backend/Target/Description/ZGPUGenRegisterInfo.inc"

namespace llvm::ZGPU {

// The constant file: component c of register n is number 4n + c of its half or full components.
inline bool isConstFull(unsigned R) { return R - CONST_FULL0 < NUM_CONST_FULL; }
inline bool isConstHalf(unsigned R) { return R - CONST_HALF0 < NUM_CONST_HALF; }
inline bool isConstReg(unsigned R) { return isConstFull(R) || isConstHalf(R); }

inline unsigned constFull(unsigned N) {
  assert(N < NUM_CONST_FULL && "constant register out of range");
  return CONST_FULL0 + N;
}
inline unsigned constHalf(unsigned N) {
  assert(N < NUM_CONST_HALF && "constant register out of range");
  return CONST_HALF0 + N;
}

/// Stack slots and virtual registers have the same number in both counts.
inline unsigned fromStableReg(uint32_t N) {
  if (N < 0x20000000u || N >= 0x40000000u)
    return N;
  return N >= 0x30000000u ? constHalf(N - 0x30000000u) : constFull(N - 0x20000000u);
}
inline uint32_t toStableReg(unsigned R) {
  if (isConstFull(R))
    return 0x20000000u + (R - CONST_FULL0);
  if (isConstHalf(R))
    return 0x30000000u + (R - CONST_HALF0);
  return R;
}

} // namespace llvm::ZGPU

#endif
