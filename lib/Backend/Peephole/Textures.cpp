//===- Textures.cpp - What texture instructions read ----------------------===//
//
//   readConstantsInTextures, where the chip has aliases and the driver asks for them
//     %1:fullrc = FMOVrr %0:fullcc           SAM %2, %0:fullcc
//     SAM %2, %1                        =>
//
//     %1:fullrc = FMOVri float 0.5           SAM %2, the register that stands for 0.5
//     SAM %2, %1                        =>
//
//   packTextureOperands, where the driver allows numbers in the second source
//     SAML %0, %1, level 0.0                 SAML %0, %1, at level zero
//     SAM %0, %1, offset 1, offset -2   =>   SAM %0, %1, 1, -2
//     SAM %0, 0.5                            SAM %0; 0.5
//
// The type field of the instruction says what its second source then holds: numbers, the last
// coordinates, or both.
//
// Behind register allocation aliases give the constants the names of registers in a row; see
// TextureRewrites.cpp.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/AliasLiterals.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachinePostDominators.h"

using namespace llvm;

namespace zgpu {

/// The constant or number that a component is a copy of; no register when it is computed.
static Register findConstantSource(Peephole &P, Register Reg, MachineInstr &Reader, bool IsHalf,
                                   bool TakesNumbers) {
  while (MachineInstr *Move = P.getDefinition(Reg)) {
    if (!Move->isCopy() && !ZGPUInstrInfo::isMovInstruction(*Move))
      return {};
    const MachineOperand &Source = Move->getOperand(1);
    const bool IsPlain =
        Move->isCopy() || (hasNoModifiers(*Move) && !ZGPUInstrInfo::isConvertInstruction(*Move) &&
                           !ZGPUInstrInfo::isRelativeAddressing(*Move));
    if (!IsPlain || Move->getNumExplicitDefs() != 1)
      return {};
    if (Source.isImm() || Source.isFPImm())
      return TakesNumbers ? makeAliasLiteral(P.TM.Facts, Source, IsHalf) : Register();
    if (!Source.isReg() || !Source.getReg())
      return {};
    Reg = Source.getReg();
    if (ZGPURegisterInfo::isConstRegisterClass(P.getClass(Reg)))
      return P.isConstantSame(Reg, *Move, Reader) ? Reg : Register();
  }
  return {};
}

/// Nobody reads the register any more, so the others of its group needn't leave a place for it.
static void leaveGroup(Peephole &P, Register Reg) {
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Reg);
  if (Type != ZGPURI::RegMustVec)
    return;
  const ZGPURI::VecRegHint Group{Word};
  const unsigned Before = Group.VecHeadDistance(), Behind = Group.VecTailDistance();
  const Register First = Reg - Before;
  ZGPURI::clearRegAllocationHintRange(P.MF, First, Group.getNumRegs());
  if (Before > 1)
    ZGPURI::setVectorRegHints(P.MF, First, ZGPURI::RegMustVec, Before);
  if (Behind > 1)
    ZGPURI::setVectorRegHints(P.MF, Reg + 1, ZGPURI::RegMustVec, Behind);
}

/// Where derivatives must find all pixels, a store in a branch keeps its registers.
static bool isInEveryFiber(Peephole &P, const MachineInstr &Store) {
  if (!getTargetFeatures().getWorkarounds().has(Workaround::ReserveQuadDerivativeReg) ||
      !usesQuadDerivativesOutsidePreamble(P.TM, *P.MF.getFunction().getParent()))
    return true;
  PostDomTreeBase<MachineBasicBlock> PostDominators;
  PostDominators.recalculate(P.MF);
  return PostDominators.dominates(Store.getParent(), getFirstBlockAfterPreamble(P.MF));
}

/// Some chips take no alias between a write of a0 and its reader. Only the scheduler keeps textures
/// out of there.
static bool mayHaveAliases(const Peephole &P) {
  return P.TM.getOptLevel() != CodeGenOpt::None ||
         !getTargetFeatures().getWorkarounds().PostSchedA0Workaround();
}

bool readConstantsInTextures(Peephole &P, MachineInstr &MI) {
  bool HasFull = false, HasHalf = false;
  if (!ZGPUInstrInfo::hasUniformRegPrecision(MI) || isInPreamble(*MI.getParent()) ||
      !mayHaveAliases(P))
    return false;
  ZGPUInstrInfo::getSrcPrecisionMix(MI, HasFull, HasHalf);
  const bool IsStore = ZGPUInstrInfo::isStoreInstruction(MI) ||
                       ZGPUInstrInfo::isAtomicInstruction(MI) || LDSTInstrInfo::isSTIB(MI);
  if ((HasFull && HasHalf) || TEXInstrInfo::isSAMGPOrGQ(MI) || (IsStore && !isInEveryFiber(P, MI)))
    return false;

  bool IsChanged = false;
  for (unsigned S = 0; S != ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); ++S) {
    const ZGPUTDOprnd Source = ZGPUInstrInfo::getSrcOprnd(MI, S);
    const bool IsAddress = S == 0 && (IsStore || LDSTInstrInfo::isLDGA(MI));
    const bool HasOwnGroup = S == 0 && getTargetFeatures().getWorkarounds().AliasOffsetSampler() &&
                             ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode());
    // For these a1 has the numbers of registers, and an alias changes only what the word names.
    const bool IsFoundByA1 = S >= 3 && MI.readsRegister(ZGPU::HW_A1);
    if (Source.isAbsent() || IsAddress || HasOwnGroup || IsFoundByA1)
      continue;
    for (unsigned I = Source.First; I != Source.End; ++I) {
      MachineOperand &Op = MI.getOperand(I);
      if (!Op.isReg() || ZGPURegisterInfo::isNullRegister(Op.getReg()))
        break;
      const Register Old = Op.getReg();
      if (!Old.isVirtual() || !ZGPURegisterInfo::isAnyGPRRegisterClass(P.getClass(Old)))
        continue;
      const Register Constant = findConstantSource(P, Old, MI, HasHalf, /*TakesNumbers=*/true);
      if (!Constant)
        continue;
      P.setSource(Op, Constant);
      IsChanged = true;
      if (P.MRI.use_nodbg_empty(Old)) {
        leaveGroup(P, Old);
        P.eraseUnread(Old);
      }
    }
  }
  return IsChanged;
}

//===----------------------------------------------------------------------===//
// The second source
//===----------------------------------------------------------------------===//

namespace {

/// Bits 6 and 7 of the type field, and bits 3 to 5.
enum SourceClass : unsigned { FetchClass = 0, LevelClass = 1, OffsetClass = 3 };
enum SourceMode : unsigned {
  LevelNumber = 1,
  LevelZeroWithOffset = 3,
  LastCoordinates = 4,
  LevelZeroWithCoordinates = 5,
  LevelAndLayerNumber = 6,
  OffsetNumbers = 7, ///< and level zero
};

} // namespace

/// The whole number that a source always holds. Levels and layers of samples are floats.
static Optional<int64_t> getWholeNumber(const Peephole &P, const MachineOperand &Source,
                                        bool IsFloat) {
  if (!Source.isReg() || ZGPURegisterInfo::isNullRegister(Source.getReg()))
    return None;
  const MachineOperand *Literal = getAliasLiteral(P.TM.Facts, Source.getReg());
  const MachineInstr *Move = P.getDefinition(Source);
  Optional<uint32_t> Bits;
  if (Literal && Literal->isFPImm())
    Bits = Literal->getFPImm()->getValueAPF().bitcastToAPInt().getZExtValue();
  else if (Literal)
    Bits = Literal->getImm();
  else if (Move)
    Bits = getNumber(*Move);
  if (!Bits)
    return None;
  const bool IsHalf = P.getClass(Source.getReg()) == &ZGPU::HalfRCRegClass ||
                      P.getClass(Source.getReg()) == &ZGPU::HalfCCRegClass;
  if (!IsFloat)
    return IsHalf ? SignExtend64<16>(*Bits) : SignExtend64<32>(*Bits);
  const APFloat Value = getFloat(*Bits, IsHalf);
  APSInt Whole(64, /*isUnsigned=*/false);
  bool IsExact;
  return Value.convertToInteger(Whole, APFloat::rmTowardZero, &IsExact) == APFloat::opOK
             ? Optional<int64_t>(Whole.getExtValue())
             : None;
}

/// How many registers a source has before the first null register.
static unsigned countUsed(const MachineInstr &MI, const ZGPUTDOprnd &Source) {
  unsigned I = Source.First;
  while (I != Source.End && MI.getOperand(I).isReg() &&
         !ZGPURegisterInfo::isNullRegister(MI.getOperand(I).getReg()))
    ++I;
  return I - Source.First;
}

/// The last coordinates go behind what the second source holds already.
static bool moveCoordsToSrc1(Peephole &P, MachineInstr &MI, unsigned Count) {
  const ZGPUTDOprnd First = ZGPUInstrInfo::getSrcOprnd(MI, 0);
  const ZGPUTDOprnd Second = ZGPUInstrInfo::getSrcOprnd(MI, 1);
  const unsigned NumCoordinates = countUsed(MI, First),
                 Begin = Second.First + countUsed(MI, Second);
  if (NumCoordinates <= Count || Second.End - Begin < Count)
    return false;
  const unsigned From = First.First + NumCoordinates - Count;
  for (unsigned I = 0; I != Count; ++I) {
    const Register Coordinate = MI.getOperand(From + I).getReg();
    if (!getAliasLiteral(P.TM.Facts, Coordinate) &&
        !(Coordinate.isVirtual() && P.isFree(Coordinate)))
      return false;
  }
  for (unsigned I = 0; I != Count; ++I) {
    MI.getOperand(Begin + I).setReg(MI.getOperand(From + I).getReg());
    MI.getOperand(From + I).setReg(ZGPU::HW_NULL0);
  }
  return true;
}

static void setNumbers(MachineInstr &MI, unsigned First, int64_t A, int64_t B) {
  const int64_t Numbers[] = {A, B, 0, 0};
  for (unsigned I = 0; I != std::size(Numbers); ++I)
    MI.getOperand(First + I).ChangeToImmediate(Numbers[I]);
}

bool packTextureOperands(Peephole &P, MachineInstr &MI) {
  constexpr uint64_t HasOffsets = 1 << 2, IsArray = 1 << 3, OtherLayout = 0x60,
                     OneCoordinate = 1 << 8 | 1 << 19, IsComparison = 1 << 11;
  const uint64_t Attributes = TEXInstrInfo::getSamplerAttrs(MI);
  if (!TEXInstrInfo::isBasicSample(MI) || Attributes & OtherLayout ||
      TEXInstrInfo::isCLP(Attributes) || TEXInstrInfo::getTypeFieldMid(MI) ||
      ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode()))
    return false;
  auto Pack = [&](SourceClass Class, SourceMode Mode) {
    TEXInstrInfo::setTypeFieldBits(MI, Class, Mode);
    return true;
  };
  const unsigned First = ZGPUInstrInfo::getSrcOprnd(MI, 1).First;
  const bool HasOffset = Attributes & HasOffsets;
  const bool IsFetch = TEXInstrInfo::isISAMInst(MI);
  const unsigned NumMoved = (Attributes & IsArray) && (Attributes & IsComparison) ? 2 : 1;
  auto GetOffset = [&](unsigned Index, unsigned Width) -> Optional<int64_t> {
    const Optional<int64_t> Number = getWholeNumber(P, MI.getOperand(First + Index), false);
    return Number && isIntN(Width, *Number) ? Number : None;
  };

  const bool HasLevel =
      TEXInstrInfo::isSAML(MI) || (IsFetch && ZGPUInstrInfo::getISAOpcode(MI) == 1);
  // With one coordinate, the word has a number in the second one's place.
  if (!HasLevel && IsFetch)
    return !HasOffset && !(Attributes & OneCoordinate) && moveCoordsToSrc1(P, MI, 1) &&
           Pack(FetchClass, LastCoordinates);
  if (!HasLevel) {
    if (!HasOffset)
      return moveCoordsToSrc1(P, MI, NumMoved) && Pack(OffsetClass, LastCoordinates);
    const unsigned Width = TEXInstrInfo::isTypeFieldLow2Set(MI) ? 4 : 6;
    const Optional<int64_t> X = GetOffset(0, Width), Y = GetOffset(1, Width);
    if (!X || !Y)
      return false;
    setNumbers(MI, First, *X, *Y);
    return Pack(OffsetClass, OffsetNumbers);
  }

  MachineOperand &LevelSource = MI.getOperand(First + (HasOffset ? 2 : 0));
  const Optional<int64_t> Level = getWholeNumber(P, LevelSource, !IsFetch);
  if (HasOffset) {
    if (Level != int64_t(0))
      return false;
    const Optional<int64_t> X = GetOffset(0, 4), Y = GetOffset(1, 4);
    if (X && Y) {
      setNumbers(MI, First, *X, *Y);
      return Pack(LevelClass, OffsetNumbers);
    }
    if (IsFetch && getTargetFeatures().getWorkarounds().has(Workaround::NoFetchLevelZeroWithOffset))
      return false;
    LevelSource.setReg(ZGPU::HW_NULL0);
    return Pack(LevelClass, LevelZeroWithOffset);
  }
  if (Level == int64_t(0)) {
    const Register Old = LevelSource.getReg();
    LevelSource.setReg(ZGPU::HW_NULL0);
    if (moveCoordsToSrc1(P, MI, NumMoved))
      return Pack(LevelClass, LevelZeroWithCoordinates);
    LevelSource.setReg(Old);
  }
  if (Level && isUInt<4>(*Level)) {
    const MachineOperand &Layer = MI.getOperand(ZGPUInstrInfo::getSrcOprnd(MI, 0).First + 3);
    const Optional<int64_t> LayerNumber =
        Attributes & IsArray ? getWholeNumber(P, Layer, !IsFetch) : None;
    const bool HasBoth = LayerNumber && isInt<4>(*LayerNumber);
    setNumbers(MI, First, *Level, HasBoth ? *LayerNumber : 0);
    return Pack(LevelClass, HasBoth ? LevelAndLayerNumber : LevelNumber);
  }
  return !Level && Attributes & (IsArray | IsComparison) && moveCoordsToSrc1(P, MI, NumMoved) &&
         Pack(LevelClass, LastCoordinates);
}

} // namespace zgpu
