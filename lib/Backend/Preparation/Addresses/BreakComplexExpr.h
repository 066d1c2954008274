//===- BreakComplexExpr.h - Addresses of 64 bits ---------------------------===//
//
// The GPU computes with words of 32 bits. What an address is moved by is shorter than the
// address itself, and here the two are separated:
//
//   getelementptr float, %p, %i      =>   calc.addr(%p, %i * 4)        PointerArithmetic.cpp
//   load float, (%p + %i * 4 + 8)    =>   fldga(%p, %i * 4, 8, 0)      GlobalAccesses.cpp
//
// Buffers are smaller than 2 GB, unless a kernel says otherwise. So a distance has 32 bits and a
// sign.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_ADDRESSES_BREAKCOMPLEXEXPR_H
#define ZGPU_BACKEND_PREPARATION_ADDRESSES_BREAKCOMPLEXEXPR_H

#include "Analysis/AddressTerms.h"
#include "llvm/IR/Instructions.h"
#include <optional>

namespace zgpu {

/// Does the module access buffers of 2 GB and more?
bool hasLargeBuffers(const llvm::Module &M);

/// What I adds to its pointer. None when an index has 64 bits of its own.
std::optional<AddressTerms> getDistance(const llvm::GetElementPtrInst &I,
                                        const llvm::DataLayout &DL);

/// Makes I an `add64` when it is a sum of 64 bits with a number of 32. Returns whether it is gone.
bool formAdd64(llvm::Instruction &I);

/// Adds the base and the distance in one instruction that accesses global memory. Such an access
/// is possible when
///
/// 1. it isn't atomic or volatile,
/// 2. its elements have up to 32 bits, and there are up to four,
/// 3. its address has a part that the shader computes.
///
/// Returns whether I is gone.
bool formAddressIntrinsicFromInteger(llvm::Instruction &I);
/// The same for Kite, whose instructions scale the distance.
bool formAddressIntrinsicFromGEP(llvm::Instruction &I);

/// Replaces I, when it computes an address of 64 bits, by something cheaper. Returns whether it is
/// gone.
bool lowerPointerArithmetic(llvm::Instruction &I);

} // namespace zgpu

#endif
