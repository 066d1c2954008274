//===- TextureOperands.h - What texture instructions have in common -------===//
//
// A texture instruction names its texture and its sampler by numbers, as immediates or
// in a pair of registers. In programs with descriptor heaps the numbers count from a
// base each; bases that the instruction has no room for travel in the register a1.
//
// Operands of the intrinsics: 0 the descriptor word, 1 texture base, 2 sampler base,
// 3 {texture, sampler}. Queries without a sampler have the texture as operand 2.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_INTRINSICS_TEXTUREOPERANDS_H
#define ZGPU_BACKEND_SELECTION_INTRINSICS_TEXTUREOPERANDS_H

#include "llvm/CodeGen/Register.h"
#include <cstdint>

namespace llvm {
class CallInst;
class MachineInstr;
class Value;
} // namespace llvm

namespace zgpu {

class InstrBuilder;
class ZGPUFastISel;

/// Bits of the descriptor word, which says what kind of access it is.
namespace DescriptorBits {
enum : uint32_t {
  Bindless = 1 << 0,
  OffsetModeShift = 2, ///< two bits: how foldTexCoordOffset finds an offset
  DimensionsShift = 4, ///< three bits
  Signed = 1 << 7,     ///< of integer results
  HasOffset = 1 << 9,
  FullCoordinate = 1 << 10,
  FirstComponentOnly = 1 << 12,
  HasReference = 1 << 13,
  ChangedDimensions = 1 << 22 ///< the texture has one dimension more than the shader says
};
} // namespace DescriptorBits

struct TexSrc2Info {
  unsigned Src2Mode = 8; ///< how the hardware reads the group: 0 to 7
  unsigned TexID = 0;    ///< a number, or the first register of the pair
  unsigned SamID = 0;
  int64_t TexBaseID = 0;
  int64_t SamBaseID = 0;
  bool IDsInRegs = false;
  bool SharedBase = false;              ///< the instruction has room for the bases
  llvm::MachineInstr *A1Move = nullptr; ///< the move into a1

  llvm::Register getRegister() const { return TexID; }
  /// Adds both numbers; with TextureOnly, an immediate one stands alone.
  void addIDs(InstrBuilder &MIB, bool TextureOnly = false) const;
  void addBasesAndMode(InstrBuilder &MIB) const;
  /// a1 must keep its value up to here.
  void keepA1Alive(ZGPUFastISel &S) const;
};

TexSrc2Info getTexSrc2Info(ZGPUFastISel &S, const llvm::CallInst &Call, bool IsBindless);
/// Finds the numbers of a call. False: they are registers.
bool getTexSamIDs(ZGPUFastISel &S, const llvm::CallInst &Call, unsigned ID, unsigned &TexID,
                  unsigned &SamID);
/// The attributes of a sample or a query, from its descriptor word.
uint64_t getSampleAttributes(uint32_t Descriptor);

/// Adds the four results, those outside Mask as null registers. Returns the next null register.
unsigned addSampleResults(ZGPUFastISel &S, InstrBuilder &MIB, const llvm::CallInst &Call,
                          unsigned Mask);

/// A new pair of full registers with copies of both.
llvm::Register copyToRegPair(ZGPUFastISel &S, llvm::Register First, llvm::Register Second);
/// The constant register that Reg is a copy of, else the end of the chain of copies.
llvm::Register findFullConstRegSource(ZGPUFastISel &S, llvm::Register Reg);
/// An element of a vector, when it is known as a value of its own.
const llvm::Value *findVectorElement(const llvm::Value *Vector, unsigned Index);

/// The form of the opcode with an offset that the hardware adds to the coordinate. SevenBits: the
/// offset has 7 bits, not 8.
unsigned getTexOffsetOpcode(unsigned Opcode, bool &SevenBits);
/// Takes a constant out of a coordinate and into the instruction. Narrow: there is room for 5 bits.
bool foldTexCoordOffset(ZGPUFastISel &S, unsigned OffsetMode, unsigned &Opcode,
                        const llvm::Value *&Coordinate, unsigned &Offset, bool Narrow);

} // namespace zgpu

#endif
