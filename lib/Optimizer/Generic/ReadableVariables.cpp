#include "Optimizer/Generic/ReadableVariables.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/NamedPointer.h"
#include "Foundation/SymbolLookups.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

ReadableVariables::ReadableVariables(const Module &M)
    : Bases(M.getNamedMetadata(ModuleName::NamedAddrspaceBases)) {
  constexpr unsigned LooseUniforms = 15; // the slot of the buffer that holds them
  const DataLayout &DL = M.getDataLayout();
  if (const NamedMDNode *Inputs = M.getNamedMetadata(ModuleName::SymbolsInput))
    for (const MDNode *Symbol : Inputs->operands())
      if (auto *Variable = getListedVariable(Symbol))
        Sizes[Variable] = DL.getTypeAllocSize(Variable->getValueType());
  const bool AllBound = !M.getModuleFlag(ModuleName::NotAllResourcesBound);
  if (const NamedMDNode *Locations = M.getNamedMetadata(ModuleName::CbLocations))
    for (const MDNode *Node : Locations->operands())
      if (CBLocation Location;
          decodeCBLocation(Node, Location) && (AllBound || Location.getSlot() == LooseUniforms)) {
        // In a buffer, members can stand further apart than in the variable's type.
        const uint64_t InBuffer =
            Location.Offset < Location.BufferSize ? Location.BufferSize - Location.Offset : 0;
        const uint64_t InType = DL.getTypeAllocSize(Location.Global->getValueType());
        Sizes[Location.Global] = std::max(InBuffer, InType);
        Uniforms.insert(Location.Global);
      }
}

/// Is Load a read of a place that certainly lies within its variable of Size bytes?
static bool isInBounds(const LoadInst &Load, uint64_t Size) {
  const DataLayout &DL = Load.getModule()->getDataLayout();
  APInt Offset(DL.getIndexTypeSizeInBits(Load.getPointerOperandType()), 0);
  const Value *Base = Load.getPointerOperand()->stripAndAccumulateConstantOffsets(
      DL, Offset, /*AllowNonInbounds=*/true);
  uint64_t Address = Offset.getZExtValue();
  if (auto *Cast = dyn_cast<ConstantExpr>(Base);
      Cast && Cast->getOpcode() == Instruction::IntToPtr && isa<ConstantInt>(Cast->getOperand(0)))
    Address += cast<ConstantInt>(Cast->getOperand(0))->getZExtValue();
  else if (!isa<ConstantPointerNull>(Base))
    return false;
  const uint64_t Bytes = DL.getTypeStoreSize(Load.getType());
  return Bytes <= Size && Address <= Size - Bytes;
}

const GlobalVariable *ReadableVariables::getVariable(const Type *Pointer) const {
  return ZGPUNamedPointer::getAddrSpaceBase(Pointer, Bases);
}

const GlobalVariable *ReadableVariables::getReadBy(const Instruction &I) const {
  auto *Load = dyn_cast<LoadInst>(&I);
  if (!Load || !Load->isSimple() || !ZGPUNamedPointer::IsNamedPointer(Load->getPointerOperand()))
    return nullptr;
  const GlobalVariable *Variable = getVariable(Load->getPointerOperandType());
  return isInBounds(*Load, Sizes.lookup(Variable)) ? Variable : nullptr;
}

} // namespace zgpu
