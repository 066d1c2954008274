//===- MatrixProducts.h - A vector goes through one matrix after the other -===//
//
// `projection * view * model * position` multiplies whole matrices for one vector. That takes three
// times as much as to multiply the vector by each of them:
//
//   %m = OpMatrixTimesMatrix %view %model
//   %v = OpMatrixTimesVector %m %position       =>   %view * (%model * %position)
//
// Shaders with the same text for their position must give the same bits, whatever else they do. So
// it doesn't matter who else reads the product, only how many vectors meet it: for many of them the
// product takes less. Loops find their products ready. `mat4 modelView = view * model;` is a
// product, too, for what follows in its block.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_MATRIXPRODUCTS_H
#define ZCC_FRONTEND_SPIRV_MATRIXPRODUCTS_H

#include "Frontend/SPIRV/SPVVisitor.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallVector.h"

namespace zcc {

class SPVMatrixProducts {
public:
  struct Product {
    uint32_t Left, Right;  ///< without a right one it is read from a variable
    unsigned Vectors = 0;  ///< that it is multiplied with
    bool IsNeeded = false; ///< as a matrix
  };

  /// All instructions of the shader, in their order. Operands below the bound are ids.
  void note(uint32_t Opcode, SPVWords Operands, uint32_t IdBound);
  /// To be called behind the last one.
  void finish();
  void clear() { Products.clear(); }

  /// Null when vectors go through the product itself, or when it is none.
  const Product *findFactors(uint32_t Id) const;

private:
  void noteVariables(uint32_t Opcode, SPVWords Operands, uint32_t IdBound);
  Product *find(uint32_t Id);

  llvm::MapVector<uint32_t, Product> Products;
  llvm::SmallVector<uint32_t, 4> LoopEnds; ///< of the loops around the instruction
  llvm::DenseSet<uint32_t> MatrixTypes, PointerTypes;
  /// Local matrices that are only read and written whole, with the product that this block has
  /// written last.
  llvm::DenseMap<uint32_t, uint32_t> Variables;
};

} // namespace zcc

#endif
