#include "Optimizer/Support/StoredConstants.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static bool isLoadFrom(const Value *V, const Value *Pointer) {
  auto *Load = dyn_cast<LoadInst>(V);
  if (!Load || Load->getPointerOperand() == Pointer)
    return Load;
  auto *A = dyn_cast<GetElementPtrInst>(Load->getPointerOperand());
  auto *B = dyn_cast<GetElementPtrInst>(Pointer);
  return A && B && A->isIdenticalTo(B);
}

std::optional<SmallVector<Constant *, 4>> getStoredConstants(StoreInst &Store, Type *Element,
                                                             unsigned First) {
  constexpr unsigned MostSteps = 16; // in which a vector is put together
  auto *Vector = dyn_cast<FixedVectorType>(Element);
  const unsigned Components = Vector ? Vector->getNumElements() : 1;
  Value *Stored = Store.getValueOperand();
  if (auto *Number = dyn_cast<Constant>(Stored); Number && Vector &&
                                                 Number->getType()->isIntegerTy(64) &&
                                                 Element->getPrimitiveSizeInBits() == 64)
    Stored = ConstantFoldCastOperand(Instruction::BitCast, Number, Element,
                                     Store.getModule()->getDataLayout());
  SmallVector<Constant *, 4> Result(Components, nullptr);
  const bool IsWhole = Stored->getType()->isVectorTy();
  for (unsigned I = 0, E = IsWhole ? Result.size() : 1; I != E; ++I) {
    Value *V = Stored;
    int Component = I;
    for (unsigned Step = 0; Step != MostSteps && Component >= 0 && !isa<Constant>(V); ++Step) {
      const APInt *Place;
      if (auto *Shuffle = dyn_cast<ShuffleVectorInst>(V)) {
        const int Width =
            cast<FixedVectorType>(Shuffle->getOperand(0)->getType())->getNumElements();
        Component = Shuffle->getMaskValue(Component);
        V = Shuffle->getOperand(Component >= Width);
        Component -= Component >= Width ? Width : 0;
      } else if (auto *Insert = dyn_cast<InsertElementInst>(V);
                 Insert && match(Insert->getOperand(2), m_APInt(Place))) {
        if (*Place == uint64_t(Component)) {
          V = Insert->getOperand(1);
          break;
        }
        V = Insert->getOperand(0);
      } else {
        break;
      }
    }
    if (Component < 0)
      continue;
    if (auto *C = dyn_cast<Constant>(V)) {
      Constant *Part = C->getType()->isVectorTy() ? C->getAggregateElement(Component) : C;
      if (!Part || !isa<ConstantData>(Part))
        return std::nullopt;
      Result[First + I] = Part;
    } else if (!isLoadFrom(V, Store.getPointerOperand()) || V->getType() != Element ||
               unsigned(Component) != I) {
      return std::nullopt;
    }
  }
  return Result;
}

} // namespace zgpu
