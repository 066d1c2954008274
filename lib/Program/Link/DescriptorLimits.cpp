//===- DescriptorLimits.cpp - Indices stay with the descriptors of an array ---===//
//
// Behind the last descriptor of an array lie those of others. Front ends limit an index to the
// length that the shader declares, but some declare none:
//
//   uniform texture2D maps[];    and a layout with 12 of them
//     => maps[min(i, 11)]
//
// Only the driver's layout knows how many there are. So the limits wait for the link.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "Program/Link/Descriptors.h"
#include "Request/Trust.h"
#include "Symbols/Updater/LinkSteps.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

static void limitIndex(Use &Index, uint32_t Count) {
  auto *Choice = cast<Instruction>(Index.getUser());
  if (getIndexRange(Index, Choice->getModule()->getDataLayout()).getUnsignedMax().ult(Count))
    return;
  IRBuilder<> Builder(Choice);
  Index = isa<ConstantInt>(Index) ? ConstantInt::get(Index->getType(), Count - 1)
                                  : limitToLength(Builder, Index, Count);
}

/// Images are elements of their variable.
static void limitElements(GlobalVariable &Variable, uint32_t Count) {
  for (User *U : Variable.users())
    if (auto *Element = dyn_cast<GetElementPtrInst>(U);
        Element && Element->getNumIndices() == 2 && Element->getSourceElementType()->isArrayTy())
      limitIndex(Element->getOperandUse(2), Count);
}

/// Calls that choose a descriptor: of textures and samplers, of which the first operand is the
/// variable, and of buffers, whose variables have address spaces of their own.
void limitDescriptorIndices(BindlessLinkContext &Context) {
  if (!isUntrusted(Context.data, Context.data.stages[Context.updater.getStageKind()]))
    return;
  Module &M = *Context.updater.getModule();
  const DescriptorBindings Bindings(Context.data.lists.bindGroupElements, Context.kind);
  DenseMap<const Value *, uint32_t> CountOf;
  DenseMap<uint64_t, uint32_t> CountInSpace;
  for (uint32_t Kind : {SymbolKind::Image, SymbolKind::Sampler, SymbolKind::BufferBlock,
                        SymbolKind::UniformBlock, SymbolKind::Unknown})
    for (const GL_SYMBOL &Symbol : Context.symbols[Kind]) {
      GlobalVariable *Variable = M.getNamedGlobal(Symbol.getName());
      auto Entries = Bindings.find(Symbol.bindingSet, Symbol.binding);
      if (!Variable || Entries.empty())
        continue;
      const uint32_t Count =
          std::max({Entries[0]->elementCount, Entries[0]->emulatedElementCount, 1u});
      CountOf[Variable] = CountInSpace[Variable->getAddressSpace()] = Count;
      if (Kind == SymbolKind::Image)
        limitElements(*Variable, Count);
    }

  for (Function &F : M) {
    const unsigned ID = getIntrinsicID(F);
    const bool IsBuffer = ID == Intrinsic::zgpu_ubo_index || ID == Intrinsic::zgpu_ssbo_index;
    if (!IsBuffer && ID != Intrinsic::zgpu_get_sym_loc_by_enum)
      continue;
    for (User *U : F.users()) {
      const uint32_t Count =
          IsBuffer ? CountInSpace.lookup(cast<ConstantInt>(U->getOperand(2))->getZExtValue())
                   : CountOf.lookup(U->getOperand(0)->stripPointerCasts());
      if (Count)
        limitIndex(U->getOperandUse(1), Count);
    }
  }
}

} // namespace zcc
