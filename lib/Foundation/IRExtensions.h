//===- IRExtensions.h - What we add to LLVM's IR --------------------------===//
//
// Address spaces, memory scopes and attributes of the GPU. LLVM's own IR can carry
// all of them, so its reader, writer and passes keep them:
//
//   address space     a number of a pointer type; the named ones have bit 23 set
//   scope and types   the sync-scope name of an atomic or a fence, `zgpu.2.1`
//   attribute         a string attribute with the attribute's name, "kernel"
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_IREXTENSIONS_H
#define ZGPU_FOUNDATION_IREXTENSIONS_H

#include "llvm/IR/Attributes.h"
#include "llvm/IR/LLVMContext.h"
#include "llvm/Support/AtomicOrdering.h"
#include <cstdint>
#include <string>

namespace llvm {
class Argument;
class Function;
class Instruction;
} // namespace llvm

namespace zgpu {

//===----------------------------------------------------------------------===//
// Address spaces
//===----------------------------------------------------------------------===//

/// The numbers that pointer types and global variables bear.
namespace AddressSpace {
enum : unsigned {
  Private = 0,
  Global = 1,
  Constant = 2,
  Local = 3,
  Generic = 4,
  UGPR = 5, ///< uniform registers
  UAV = 6,  ///< buffers and images that can be written
  SRV = 7   ///< textures
};
} // namespace AddressSpace

/// A named address space belongs to one global variable: the operand of the node with the same
/// number in the list `zgpu.named_addrspace.bases`.
constexpr unsigned NamedAddressSpaceBit = 1u << 23;
constexpr bool isNamedAddressSpace(unsigned Space) { return Space & NamedAddressSpaceBit; }
constexpr unsigned getNamedAddressSpace(unsigned Number) { return Number | NamedAddressSpaceBit; }
constexpr unsigned getNamedAddressSpaceNumber(unsigned Space) {
  return Space & (NamedAddressSpaceBit - 1);
}

//===----------------------------------------------------------------------===//
// Atomics and fences
//===----------------------------------------------------------------------===//

enum class MemoryScope : unsigned {
  SingleThread = 0,
  CrossThread = 1, ///< what LLVM takes when nothing is said
  Device = 2,
  WorkGroup = 3,
  AllSVMDevices = 4,
  CrossSubgroup = 5,
  CrossInvocation = 6
};

/// Which kinds of memory an atomic or a fence orders: a set of bits.
namespace MemoryType {
enum : unsigned {
  Uniform = 1,
  Subgroup = 2,
  WorkGroup = 4,
  CrossWorkGroup = 8,
  AtomicCounter = 16,
  Image = 32,
  Output = 64
};
} // namespace MemoryType

/// LLVM's orderings with their numbers, and two that it doesn't have.
enum class MemoryOrdering : unsigned {
  NotAtomic = 0,
  Unordered = 1,
  Monotonic = 2,
  Acquire = 4,
  Release = 5,
  AcquireRelease = 6,
  SequentiallyConsistent = 7,
  AcquireReleaseMakeVisible = 12,
  None = 13
};

/// What an atomic or a fence says beyond LLVM's ordering.
struct Sync {
  MemoryScope Scope = MemoryScope::CrossThread;
  unsigned MemoryTypes = 0;
  bool HasRead = false, HasWrite = false; ///< only read-modify-write instructions carry them
  /// Orderings that LLVM doesn't have. The instruction itself then bears getIROrdering().
  bool MakeVisible = false, NoOrdering = false;

  bool operator==(const Sync &Other) const;
};

/// The ordering that an instruction must bear in the IR for Ordering. Sets the flag of S that says
/// what LLVM can't. LLVM allows no weaker fence than an acquire or a release.
llvm::AtomicOrdering getIROrdering(MemoryOrdering Ordering, Sync &S, bool IsFence);

/// The sync scope that stands for S in Context. Ends the compile when the context has no number
/// left: LLVM has 256 and would begin again with 0.
llvm::SyncScope::ID encodeSync(llvm::LLVMContext &Context, const Sync &S);
Sync decodeSync(llvm::LLVMContext &Context, llvm::SyncScope::ID Scope);

/// The same for an atomic instruction or a fence.
Sync getSync(const llvm::Instruction &I);
/// The ordering that was meant; NotAtomic for other instructions. Of a cmpxchg that on success.
MemoryOrdering getMemoryOrdering(const llvm::Instruction &I);

//===----------------------------------------------------------------------===//
// Flags of buffer accesses
//===----------------------------------------------------------------------===//

/// In the flags of `llvm.zgpu.ldc`, its first operand: the row counts from the start of the range
/// that the call names, also when it becomes a number later.
constexpr uint32_t RowsCountFromRange = 1 << 24;

/// In the flags of `llvm.zgpu.uav.resinfo`, its first operand, until the shader is linked: the
/// answer is to be in bytes. Only the link knows in which units the GPU counts.
constexpr uint32_t AsksForBytes = 1 << 24;

//===----------------------------------------------------------------------===//
// Attributes
//===----------------------------------------------------------------------===//

/// The attributes that we add, with their numbers in the 64-bit mask of all attributes. The names
/// are those in the IR.
enum class IRAttribute : unsigned {
#define GPU_ATTRIBUTE(Bit, Width, Name) Name = Bit,
#include "Foundation/Attributes.def"
};

/// The attribute's value; 0 when it isn't there. Most attributes have no value but 1.
unsigned getIRAttribute(llvm::AttributeSet Attributes, IRAttribute A);
unsigned getIRAttribute(const llvm::Function &F, IRAttribute A);
unsigned getIRAttribute(const llvm::Argument &A, IRAttribute Attribute);

/// Value 0 removes the attribute.
void setIRAttribute(llvm::Function &F, IRAttribute A, unsigned Value = 1);

/// All attributes as one word, LLVM's in bits 0 to 32 and ours above. Alignments are stored as
/// their logarithm plus 1.
uint64_t attributeMask(llvm::AttributeSet Attributes);
/// The names of the attributes in Mask, with a blank between them.
std::string attributeText(uint64_t Mask);

} // namespace zgpu

#endif
