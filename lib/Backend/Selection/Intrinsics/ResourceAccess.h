//===- ResourceAccess.h - How instructions find buffers and images --------===//
//
// A buffer or an image has a number: its slot, or in programs with descriptor heaps its
// place in a heap. An instruction has the number as an immediate or in a register; it
// must then know whether all fibers of a wave mean the same resource.
//
// Operands of the intrinsics: 0 the descriptor word, 1 the heap, 2 the number,
// 3 the coordinate, 4 what is stored.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_INTRINSICS_RESOURCEACCESS_H
#define ZGPU_BACKEND_SELECTION_INTRINSICS_RESOURCEACCESS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/CodeGen/Register.h"
#include <cstdint>

namespace llvm {
class CallInst;
class Value;
} // namespace llvm

namespace zgpu {

class InstrBuilder;
class ZGPUFastISel;

struct ResourceAccess {
  llvm::Register Reg; ///< has the number; 0 when it is Number
  int64_t Number = 0;
  bool IsUniform = true; ///< all fibers of a wave access the same resource
  bool IsBindless = false;
  uint32_t Heap = 0;

  bool isInRegister() const { return Reg.isValid(); }
  void addNumber(InstrBuilder &MIB) const;
  /// The two operands behind which only the modifiers follow.
  void addHeapAndMode(InstrBuilder &MIB) const;
};

/// Finds the resource of a call. What the instruction has no room for is moved into a register.
ResourceAccess getResourceAccess(ZGPUFastISel &S, const llvm::CallInst &Call, bool IsBindless,
                                 unsigned HeapOperand = 1, unsigned NumberOperand = 2);

/// The descriptor word of an access to a buffer or an image.
class BufferDescriptor {
public:
  enum : uint32_t {
    Bindless = 1 << 0,
    SignedData = 1 << 6,
    SingleChannel = 1 << 7, ///< the format of the image has one component
    Array = 1 << 8,
    TypedLoad = 1 << 9,
    PackedWrite = 1 << 10, ///< the store converts the data itself, where the chip can
    RangeCheck = 1 << 11,
    Multisampled = 1 << 12,
    // What a component of the image is. One of these.
    Float32 = 1 << 13,
    Signed32 = 1 << 14,
    Unsigned32 = 1 << 15,
    Float16 = 1 << 16,
    Signed16 = 1 << 17,
    Unsigned16 = 1 << 18,
    SameForShader = 1 << 19, ///< the loaded data
    TypedStore = 1 << 26
  };
  /// The coordinate of a structured buffer is an element and the offset in it.
  enum ResourceKind : unsigned { Image, RawBuffer, StructuredBuffer, FormattedBuffer };

  explicit BufferDescriptor(const llvm::CallInst &Call);
  bool has(uint32_t Bits) const { return Word & Bits; }
  ResourceKind getKind() const { return ResourceKind(Word >> 1 & 3); }
  /// Of an image. A cube has 4.
  unsigned getDimensions() const { return Word >> 3 & 7; }
  /// The coordinates of an image without the number of the sample.
  unsigned getNumCoordinates() const;

private:
  uint32_t Word;
};

enum class DataKind { Float, Signed, Unsigned };

/// The opcodes of one access, by where the number of the resource is and whether the image has
/// samples.
struct AccessOpcodes {
  unsigned Immediate, Reg, MultisampledImmediate = 0, MultisampledReg = 0;
  unsigned get(const ResourceAccess &Resource, bool IsMultisampled) const;
};

const AccessOpcodes &getResourceLoad(DataKind Kind, bool IsHalf);
const AccessOpcodes &getResourceStore(DataKind Kind, bool IsHalf);

/// How many coordinates an image of this type has. The numbers are those of the front ends, 1
/// to 16.
unsigned getNumImageCoordinates(unsigned ImageType);

/// The coordinates of a texel, in full registers.
struct TexelCoordinates {
  llvm::Register First;
  unsigned Count; ///< at most as many as were asked for
};
TexelCoordinates getTexelCoordinates(ZGPUFastISel &S, const llvm::Value *V, unsigned Count);

/// Adds Count registers from First on, and null registers in the remaining places.
void addSources(InstrBuilder &MIB, llvm::Register First, unsigned Count, unsigned Places);
/// The same for results. Each one that nobody wants has a null register of its own.
void addResults(InstrBuilder &MIB, llvm::Register First, unsigned Count, unsigned Places = 4);

// ---- Accesses that know the format of an image (FormattedImages.cpp) ----

bool ZGPUHandleTypedUAVLoad(ZGPUFastISel &S, const llvm::CallInst &Call);
bool UAVImageRead(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUHandleTypedUAVStore(ZGPUFastISel &S, const llvm::CallInst &Call);

} // namespace zgpu

#endif
