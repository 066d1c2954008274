//===- VectorLength.h - How many components has a type? ---------*- C++ -*-===//

#ifndef ZGPU_FOUNDATION_VECTORLENGTH_H
#define ZGPU_FOUNDATION_VECTORLENGTH_H

#include "llvm/IR/DerivedTypes.h"

namespace zgpu {

/// Components of a vector; 1 for any other type.
inline unsigned getVectorLength(const llvm::Type *T) {
  auto *Vector = llvm::dyn_cast<llvm::FixedVectorType>(T);
  return Vector ? Vector->getNumElements() : 1;
}

} // namespace zgpu

#endif
