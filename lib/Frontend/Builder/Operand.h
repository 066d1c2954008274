//===- Operand.h - What front ends hold in their hands ----------------------===//
//
// Every value that a front end passes through the IR builder is an Operand: the result
// of an expression, a variable, a part of one. It is either a set of components that
// have been computed, or an address that is read when somebody asks for the value:
//
//   Operand *Sum = Builder.generateBinaryOperator(A, B, EOpAdd);
//   Builder.generateAssignment(Variable, Sum);
//
// The builder owns all operands. Those of a GLSL statement last until it is built.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_OPERAND_H
#define ZCC_FRONTEND_BUILDER_OPERAND_H

#include "Symbols/TypeFlags.h"
#include "Symbols/Updater/LLVMOperand.h"
#include <memory>
#include <vector>

namespace zcc {

struct Symbol;

/// A selector that selects nothing. The first one ends a swizzle.
constexpr uint32_t NoComponent = 4;

/// What is known of a variable's value in the current block. Copies of an operand that stand for
/// the same variable share it.
struct OperandValueCache {
  uint32_t Mask = 0; ///< a bit for each component that is known
  llvm::Value *mValues[MaxComponents] = {};
  /// The whole vector as it lies in memory, while AllValid.
  llvm::Value *mMap = nullptr;
  int32_t mSize = 0;
  uint32_t mRowSize = 0, mColSize = 0;
  bool AllValid = false;
  uint32_t CodeStretch = 0; ///< for which the cache was filled

  void clear() {
    Mask = 0;
    AllValid = false;
  }
};

namespace OperandFlag {
enum : uint32_t {
  WidthMask = 3, ///< a WidthCode in two bits
  Int = 8,
  Uint = 16,
  Constant = 32,         ///< takes the width of the other operand
  ConvertAfterLoad = 64, ///< what is loaded has another width than the operand
  Matrix = 128,          ///< the record's size, rows and columns are the operand's
  Bool = 256,
  DynamicComponent = 512, ///< a component that is chosen at run time; the cache doesn't know which
  AdaptableWidth = 1024,  ///< a literal that may take the width of the other operand
  VectorForm = 2048       ///< the record's whole vector is the value; a cooperative matrix
};
}

struct Operand {
  Symbol *mSymbol = nullptr;
  LLVMOperand mLLVMOperand;
  const Operand *mSampler = nullptr; ///< of a sampled image
  OperandValueCache *mValueCache = nullptr;
  uint32_t mSwizzle[4] = {0, 1, 2, 3};
  uint32_t mFlags = 0; ///< OperandFlag

  Operand() = default;
  Operand(const LLVMOperand &Record, int Width, bool IsInt, bool IsUint, Symbol *Sym);
  /// TypeFlags is a set of TypeFlag.
  Operand(const LLVMOperand &Record, uint32_t TypeFlags, Symbol *Sym);
  /// The copy has a record of its own and no cache.
  Operand(const Operand &Other);
  Operand &operator=(const Operand &) = delete;

  Symbol *getSymbol() const { return mSymbol; }
  const LLVMOperand *getLLVMOperand() const { return &mLLVMOperand; }
  LLVMOperand *getLLVMOperand() { return &mLLVMOperand; }
  /// Where the value lies; null for a value that was computed.
  llvm::Value *getAddress() const { return mLLVMOperand.mAddrPointer; }

  bool has(uint32_t Flags) const { return mFlags & Flags; }
  void set(uint32_t Flags, bool On = true) { mFlags = On ? mFlags | Flags : mFlags & ~Flags; }
  bool isInt() const { return has(OperandFlag::Int); }
  bool isUint() const { return has(OperandFlag::Uint); }
  bool isInteger() const { return has(OperandFlag::Int | OperandFlag::Uint); }
  bool isBool() const { return has(OperandFlag::Bool); }
  bool isMatrix() const { return has(OperandFlag::Matrix); }
  WidthCode getWidth() const {
    unsigned Bits = mFlags & OperandFlag::WidthMask;
    return WidthCode(Bits < 2 ? int(Bits) : int(Bits) - 4);
  }
  bool is16Bit() const { return getWidth() == E_WIDTH_HALF; }
  void setWidth(int Width) { mFlags = (mFlags & ~3u) | (Width & 3); }
  /// Width and kind as a set of TypeFlag.
  uint32_t getTypeFlags() const;

  /// Selects the components that Selectors names, in this order.
  void setSwizzle(const uint32_t (&Selectors)[4]);

  /// Components of the value, at most 4.
  int getSize() const;
  /// The same without the limit: 9 for a mat3.
  int getComponentCount() const;
};

/// The operands of a builder, in the order in which they were made. The newest ones can be given
/// back together, so that a large shader needs no more memory for them than its largest statement.
class OperandStack {
public:
  template <typename... Args> Operand *create(Args &&...A) {
    if (Size == Chunks.size() * ChunkSize)
      Chunks.emplace_back(new Chunk);
    void *Place = Chunks[Size / ChunkSize]->Operands[Size % ChunkSize];
    ++Size;
    return new (Place) Operand(std::forward<Args>(A)...);
  }

  size_t size() const { return Size; }
  /// What has been made until now stays.
  void keep() { Kept = Size; }
  /// Gives back those that were made since there were OldSize, but for those that stay.
  void shrink(size_t OldSize) { Size = std::max(OldSize, Kept); }
  void clear() {
    Chunks.clear();
    Size = Kept = 0;
  }

private:
  static constexpr size_t ChunkSize = 64;
  struct Chunk {
    alignas(Operand) char Operands[ChunkSize][sizeof(Operand)];
  };
  std::vector<std::unique_ptr<Chunk>> Chunks;
  size_t Size = 0, Kept = 0;
};

/// Are the selected components the first ones, in their order?
bool isIdentitySwizzle(const uint32_t (&Swizzle)[4]);

} // namespace zcc

#endif
