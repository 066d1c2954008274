#include "Frontend/SPIRV/MatrixProducts.h"

using namespace llvm;

namespace zcc {

/// From here on one product takes less than all the vectors.
static constexpr unsigned ManyVectors = 4;

SPVMatrixProducts::Product *SPVMatrixProducts::find(uint32_t Id) {
  auto Found = Products.find(Id);
  return Found == Products.end() ? nullptr : &Found->second;
}

const SPVMatrixProducts::Product *SPVMatrixProducts::findFactors(uint32_t Id) const {
  auto Found = Products.find(Id);
  return Found == Products.end() || !Found->second.Vectors ? nullptr : &Found->second;
}

void SPVMatrixProducts::note(uint32_t Opcode, SPVWords Operands, uint32_t IdBound) {
  if (Opcode == OpLoopMerge)
    LoopEnds.push_back(Operands[0]);
  else if (Opcode == OpLabel)
    LoopEnds.erase(llvm::find(LoopEnds, Operands[0]), LoopEnds.end());

  const bool IsInLoop = !LoopEnds.empty();
  if (Opcode == OpMatrixTimesMatrix && !IsInLoop) {
    if (Operands[1] < IdBound)
      Products.insert({Operands[1], {Operands[2], Operands[3]}});
    return; // what becomes of its factors is known when its own readers are
  }
  if (Products.empty())
    return;
  const unsigned Matrix = IsInLoop                        ? 0
                          : Opcode == OpMatrixTimesVector ? 2
                          : Opcode == OpVectorTimesMatrix ? 3
                                                          : 0;
  for (unsigned I = 0; I != Operands.size(); ++I)
    if (Product *Read = Operands[I] < IdBound ? find(Operands[I]) : nullptr) {
      Read->Vectors += I && I == Matrix;
      Read->IsNeeded |= !I || I != Matrix;
    }
}

void SPVMatrixProducts::finish() {
  for (auto &[Id, P] : reverse(Products)) { // readers first
    if (P.Vectors >= ManyVectors)
      P.Vectors = 0;
    P.IsNeeded |= !P.Vectors;
    for (uint32_t Factor : {P.Left, P.Right})
      if (Product *Inner = find(Factor)) {
        Inner->Vectors += P.Vectors;
        Inner->IsNeeded |= P.IsNeeded;
      }
  }
}

} // namespace zcc
