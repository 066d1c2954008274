//===- ConversionCodes.h - What CVTr converts -----------------------------===//
//
// The immediate of a CVTr names the type of its source and that of its result.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_CONVERSIONCODES_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_CONVERSIONCODES_H

#include "Backend/Target/Description/Opcodes.h"

namespace zgpu {

constexpr unsigned conversion(unsigned From, unsigned To) { return From << 8 | To; }

enum : unsigned {
  HalfToFloat = conversion(llvm::ZGPU::F16, llvm::ZGPU::F32),
  FloatToHalf = conversion(llvm::ZGPU::F32, llvm::ZGPU::F16),
  IntToShort = conversion(llvm::ZGPU::S32, llvm::ZGPU::S16), ///< the low half
  ShortToFloat = conversion(llvm::ZGPU::S16, llvm::ZGPU::F32),
  SignExtendShort = conversion(llvm::ZGPU::S16, llvm::ZGPU::S32),
  ZeroExtendShort = conversion(llvm::ZGPU::U16, llvm::ZGPU::U32),
  /// Between registers of both precisions, whatever is in them: the low 16 bits stay.
  HalfToFull = ZeroExtendShort,
  FullToHalf = conversion(llvm::ZGPU::U32, llvm::ZGPU::U16),
  /// The low byte of a half register, with its sign.
  SignExtendByte = conversion(llvm::ZGPU::S8_16, llvm::ZGPU::S16)
};

} // namespace zgpu

#endif
