//===- LLVMOperand.h - The values behind an operand ------------------------===//
//
// Up to sixteen components, or the address of the variable that holds them. A plain
// record: it owns nothing, and functions take and return it by value.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_UPDATER_LLVMOPERAND_H
#define ZCC_SYMBOLS_UPDATER_LLVMOPERAND_H

#include <algorithm>
#include <cstdint>

namespace llvm {
class Value;
}

namespace zcc {

/// Components of the largest value that an operand holds, a mat4.
constexpr unsigned MaxComponents = 16;

struct LLVMOperand {
  llvm::Value *mValues[MaxComponents] = {}; ///< a matrix column by column
  /// The components as one vector, when that is known.
  llvm::Value *mMap = nullptr;
  llvm::Value *mCombined = nullptr; ///< the same, made by a combine intrinsic
  /// Where the value lies: a global, an alloca, an argument, a null pointer of a named address
  /// space.
  llvm::Value *mAddrPointer = nullptr;
  /// The global of a sampler or image, whose address is only a placeholder; the offset of a
  /// variable on the ray stack.
  llvm::Value *mSymbolPointer = nullptr;
  int32_t mSize = 0;                   ///< one more than the highest component that is set
  uint32_t mRowSize = 0, mColSize = 0; ///< of a matrix: components of a column, columns
  int32_t mConstIndex = -1;
  llvm::Value *mIndexInst = nullptr; ///< the index of an element that is chosen at run time

  LLVMOperand() = default;
  /// A single component.
  explicit LLVMOperand(llvm::Value *V) { set(0, V); }

  static LLVMOperand atAddress(llvm::Value *Address) {
    LLVMOperand Result;
    Result.mAddrPointer = Address;
    Result.mSize = 1;
    return Result;
  }

  void set(unsigned Index, llvm::Value *V) {
    mValues[Index] = V;
    mSize = std::max<int32_t>(mSize, Index + 1);
  }
};

} // namespace zcc

#endif
