/*
 * Finds matrix products that are better replaced by their factors, by counting the vectors that
 * meet each of them. Instructions go through note in order, which records products and their
 * readers, while noteVariables follows products through local variables within one block. Then
 * finish passes the counts from each product on to its factors. Only after that does findFactors
 * give a final answer.
 */
#include "Frontend/SPIRV/MatrixProducts.h"

using namespace llvm;

namespace zcc {

/// From here on one product takes less than all the vectors.
static constexpr unsigned ManyVectors = 4;

// The pointer leads into the map's own storage, so it must not be kept across an insertion.
SPVMatrixProducts::Product *SPVMatrixProducts::find(uint32_t Id) {
  auto Found = Products.find(Id);
  return Found == Products.end() ? nullptr : &Found->second;
}

const SPVMatrixProducts::Product *SPVMatrixProducts::findFactors(uint32_t Id) const {
  auto Found = Products.find(Id);
  return Found == Products.end() || !Found->second.Vectors ? nullptr : &Found->second;
}

/// Notes which product a variable holds.
void SPVMatrixProducts::noteVariables(uint32_t Opcode, SPVWords Operands, uint32_t IdBound) {
  // Zero is no valid id in SPIR-V, so it can't be mistaken for a product.
  constexpr uint32_t Unknown = 0;
  switch (Opcode) {
  case OpTypeMatrix:
    MatrixTypes.insert(Operands[0]);
    return;
  case OpTypePointer:
    if (Operands[1] == StorageClassFunction && MatrixTypes.count(Operands[2]))
      PointerTypes.insert(Operands[0]);
    return;
  case OpVariable:
    if (PointerTypes.count(Operands[0]))
      Variables[Operands[1]] = Unknown;
    return;
  // Control may come from several blocks, so what was stored before no longer counts.
  case OpLabel:
    for (auto &[Id, Written] : Variables)
      Written = Unknown;
    return;
  case OpLoad:
    return;
  case OpStore:
    if (auto Variable = Variables.find(Operands[0]); Variable != Variables.end())
      Variable->second = find(Operands[1]) ? Operands[1] : Unknown;
    return;
  default:
    // Any other use, such as an access chain or a call, may change a part of the matrix, so the
    // variable is dropped for good. A number that equals its id does the same, which costs only
    // the shortcut.
    if (!Variables.empty())
      for (uint32_t Id : Operands)
        if (Id < IdBound)
          Variables.erase(Id);
  }
}

void SPVMatrixProducts::note(uint32_t Opcode, SPVWords Operands, uint32_t IdBound) {
  const auto IsId = [&](uint32_t Id) { return Id < IdBound; };
  if (!all_of(Operands.take_front(3), IsId))
    return; // nothing that reads or writes matrices
  if (Opcode == OpLoopMerge)
    LoopEnds.push_back(Operands[0]);
  else if (Opcode == OpLabel)
    LoopEnds.erase(llvm::find(LoopEnds, Operands[0]), LoopEnds.end());
  noteVariables(Opcode, Operands, IdBound);

  // What becomes of factors is known when the readers of their product are.
  const bool IsInLoop = !LoopEnds.empty();
  if (Opcode == OpMatrixTimesMatrix && !IsInLoop) {
    Products.insert({Operands[1], {Operands[2], Operands[3]}});
    return;
  }
  if (Products.empty())
    return;
  if (Opcode == OpLoad && !IsInLoop) {
    // A loaded product has its source on the left and zero on the right; finish hands its counts
    // on to the source.
    if (const uint32_t Written = Variables.lookup(Operands[2]))
      Products.insert({Operands[1], {Written, 0}});
    return;
  }
  // Operand index of the matrix, behind result type and result id. Zero means that every reader
  // needs the product as a matrix, which also holds inside loops.
  const unsigned Matrix = IsInLoop                        ? 0
                          : Opcode == OpMatrixTimesVector ? 2
                          : Opcode == OpVectorTimesMatrix ? 3
                                                          : 0;
  for (unsigned I = 0; I != Operands.size(); ++I)
    if (Product *Read = IsId(Operands[I]) ? find(Operands[I]) : nullptr) {
      Read->Vectors += I && I == Matrix;
      Read->IsNeeded |= !I || I != Matrix;
    }
}

void SPVMatrixProducts::finish() {
  for (auto &[Id, P] : reverse(Products)) { // readers first
    // A product with three vectors adds 3 to each factor that is a product. If such a factor has
    // met one itself, it reaches 4, falls to zero and is needed as a matrix.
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
