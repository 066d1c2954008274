//===- ConstantBuffers.h - Reads of uniforms --------------------------------===//
//
// The GPU reads a constant buffer in rows of four words:
//
//   %gain = load float, float addrspace(8388608)* inttoptr (i32 68 ...)
//
// becomes component 1 of row 4:
//
//   %row = call <4 x float> @llvm.zgpu.ldc(i32 160, i32 -1, i32 0, i32 4, i32 0, i32 80)
//   %gain = extractelement <4 x float> %row, i32 1
//
// Where it isn't known how a chosen element lies in its row, `llvm.zgpu.scalar.ldc` reads
// single words.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_CONSTANTBUFFERS_H
#define ZCC_PROGRAM_NAMEDPOINTERS_CONSTANTBUFFERS_H

#include "Optimizer/Support/AddressOffsets.h"
#include "Program/NamedPointers/BlockIndices.h"
#include "Program/NamedPointers/Descriptors.h"

namespace zcc {

class ConstantBuffers {
public:
  ConstantBuffers(LoweringState &State, const BlockIndices &Blocks, const Descriptors &Resources)
      : State(State), Blocks(Blocks), Resources(Resources) {}

  /// Replaces Load.
  void lowerLoad(llvm::LoadInst *Load, const zgpu::CBLocation &Location);
  /// What stands at Offset behind the start of a variable, before I.
  llvm::Value *read(llvm::Type *Type, const zgpu::CBLocation &Location, uint32_t Offset,
                    llvm::Instruction *I);
  /// A value that the driver gives, read once at the start of the shader.
  llvm::Value *loadNamedConstant(uint32_t Number, uint32_t Element = 0);
  /// Where the descriptors of a set lie in memory, as an i64.
  llvm::Value *getBindlessBaseAddress(uint32_t Set);

private:
  class Reader;

  /// The part of a buffer that the current draw has bound, in bytes.
  struct PerDrawRange {
    uint32_t Slot = 0;                            ///< counts the different offsets of the shader
    llvm::Value *Start = nullptr, *End = nullptr; ///< the end only for robust access
  };
  PerDrawRange getPerDrawRange(const zgpu::CBLocation &Location, llvm::Value *Block,
                               llvm::Instruction *Load);

  LoweringState &State;
  const BlockIndices &Blocks;
  const Descriptors &Resources;
  llvm::DenseMap<std::pair<uint32_t, uint32_t>, llvm::WeakTrackingVH> NamedConstants;
  llvm::DenseMap<llvm::Value *, uint32_t> PerDrawSlots; ///< by the number of the offset
};

} // namespace zcc

#endif
