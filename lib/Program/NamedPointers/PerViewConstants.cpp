//===- PerViewConstants.cpp - Constants that differ between the views -----===//

#include "Program/NamedPointers/PerViewConstants.h"
#include "Foundation/Chips.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "Request/StructuredOptions.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/ShaderMetaInfo.h"

using namespace llvm;

namespace zcc {

/// The type of hardware buffer that has the array; nothing for all other variables.
static std::optional<uint32_t> getHardwareBufferType(StringRef Variable) {
  // The constants from FirstNumber to LastNumber and the buffer types from FirstBuffer on must run
  // in the same order without gaps: the constant two behind FirstNumber gives type 59.
  constexpr uint32_t FirstNumber = NamedConstant::FragmentSize,
                     LastNumber = NamedConstant::SubpassFragCoordFovOffset, FirstBuffer = 57;
  // Spares all other variables the comparison with each name.
  if (Variable.startswith("$"))
    for (uint32_t Number = FirstNumber; Number <= LastNumber; ++Number)
      if (Variable == getNamedConstantName(Number))
        return Number - FirstNumber + FirstBuffer;
  return std::nullopt;
}

bool lowerPerViewConstant(LoweringState &State, LoadInst *Load, const GlobalVariable *Variable) {
  constexpr uint32_t MaxViews = 2; // more don't fit into registers
  CompileData *Data = State.Updater.getCompileData();
  std::optional<uint32_t> Type =
      State.Options.IsVulkan && Data ? getHardwareBufferType(Variable->getName()) : std::nullopt;
  // This and the later returns of false come before any instruction is built, so the load is
  // untouched and can still be lowered in another way.
  if (!Type)
    return false;
  const GlobalVariable *metaGV = findDXMetaInfo(State.M);
  assert(metaGV && "metaGV is Null");
  if (readDXMetaInfoGlobal(metaGV).numViews > MaxViews)
    return false;
  std::optional<HardwareBufferRecord> Buffer = findHardwareBuffer(*Data, *Type);
  if (!Buffer || Buffer->bufferLocation != BufferLocation::InRegisters)
    return false;
  // Both count words of 32 bits, which is why the limit in bytes is divided by 4 below.
  uint32_t scOffset = Buffer->bufferOffset, scSize = Buffer->bufferSize;
  [[maybe_unused]] uint32_t maxSize =
      zgpu::getChipValue(zgpu::ChipValue::ZV_MAX_HW_SHARED_CONSTANTS_SIZE_IN_BYTES) / 4;
  assert((scOffset + scSize <= maxSize) && "Exceeds SC limit");

  IRBuilder<> Builder(Load);
  llvm::Type *T = Load->getType(), *Element = T->getScalarType();
  // All registers are read as one vector, because the view may be known only at run time and an
  // element of a vector can be chosen by a variable index.
  llvm::Type *All = FixedVectorType::get(Element, scSize);
  unsigned ID = Element->isFloatTy() ? Intrinsic::zgpu_fget_sc_reg : Intrinsic::zgpu_iget_sc_reg;
  Function *Read = Intrinsic::getDeclaration(&State.M, ID, {All, Variable->getType()});
  Value *Registers = Builder.CreateCall(Read,
                                        {const_cast<GlobalVariable *>(Variable),
                                         Builder.getInt32(scOffset), Builder.getInt32(scSize)},
                                        "sc_v" + Twine(scSize));
  // The address within the array, in words: for a <2 x float> the byte offset 8 * %view becomes 2
  // * %view, the index of the first register.
  Value *First = zgpu::emitAddressInUnits(
      Builder, zgpu::decomposeAddressTerms(Load->getPointerOperand(), State.DL), 2);
  auto GetRegister = [&](unsigned I) {
    return Builder.CreateExtractElement(Registers,
                                        I ? Builder.CreateAdd(First, Builder.getInt32(I)) : First);
  };
  // A scalar load needs no more than this; a vector takes it as element 0 and fetches the others
  // behind it.
  Value *Result = GetRegister(0);
  if (T->isVectorTy()) {
    Value *Vector = UndefValue::get(T);
    for (unsigned I = 0; I != getVectorLength(T); ++I)
      Vector = Builder.CreateInsertElement(Vector, I ? GetRegister(I) : Result, I);
    Result = Vector;
  }
  // The load loses its uses here but stays in its block until eraseReplaced, so a caller that
  // walks over the instructions can go on from it.
  State.replace(Load, Result);
  return true;
}

} // namespace zcc
