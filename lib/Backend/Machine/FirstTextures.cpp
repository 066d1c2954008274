//===- FirstTextures.cpp - Textures that are fetched before a shader starts ===//
//
//   %4, %5, %6, %7 = FSAMi %2, %3, ...      %4, %5, %6, %7 = ITEX %0, %1, ...
//
// In a shader that only multiplies the texel and outputs it, the hardware does that, too:
//
//   %4, %5, %6, %7 = ITEX %0, %1, ...       %8, %9, %10, %11 = ITEXMUL %0, %1, ..., x, y, z, w
//   %8 = HFMULrr %4, $c3_x             =>
//   %9 = HFMULrr %5, $c3_y
//   ...
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/FirstInstructions.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// When cleared, startFetches also looks at samples behind a KILLFIBER.
static cl::opt<bool> ITexCheckKill("itex-check-kill", cl::desc("ITex check kill"), cl::Hidden,
                                   cl::init(true));

// Gathered by findTexture and findInputs before startFetch changes anything, so a sample refused
// halfway leaves the shader as it was.
struct ZGPUPixelInterpolatorOptimizer::Fetch {
  /// Codes for the driver. All but Plain read a constant, too.
  enum Kind : unsigned { Plain = 1, ThirdCoordinate = 7, Bias = 8, Level = 9 };

  MachineInstr *Coordinates = nullptr;
  SmallVector<MachineInstr *, 2> Interpolations;
  const MachineOperand *Texture = nullptr, *Sampler = nullptr;
  // Both stay 0 unless the sample is bindless; the ITEX has operands for them either way.
  int64_t TextureBase = 0, SamplerBase = 0;
  bool IsBindless = false;
  Kind Mode = Plain;
  // The null register fills the operand of a Plain fetch, which reads no constant.
  Register Constant = ZGPU::HW_NULL0;
};

//===----------------------------------------------------------------------===//
// How many
//===----------------------------------------------------------------------===//

/// Each fetch delays the start, which only pays when the shader has other work to do meanwhile.
unsigned ZGPUPixelInterpolatorOptimizer::getFetchLimit() const {
  // A threshold of zero turns the estimate off, and it must not reach the division below.
  if (!Options->InitialTextureThreshold)
    return HardLimit;
  // Counts ALU2 and ALU3 instructions from Main to the last block in layout order; blocks before
  // Main don't count.
  unsigned Full = 0, Half = 0;
  for (const MachineBasicBlock &MBB : make_range(Main->getIterator(), MF->end()))
    for (const MachineInstr &MI : MBB) {
      const unsigned Class = ZGPUInstrInfo::getInstrClass(MI);
      if (Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3)
        ++(ZGPUInstrInfo::isHalfPrecisionOpcode(MI.getOpcode()) ? Half : Full);
    }
  // Two half-precision instructions weigh as much as one full one. With 20 full, 10 half and a
  // threshold of 10 this gives (20 + 5) / 10 + 1 = 3. The 1 lets even a tiny shader have a fetch,
  // if HardLimit does.
  return std::min((Full + Half / 2) / Options->InitialTextureThreshold + 1, HardLimit);
}

/// How far from the start a bindless sample may stand. One whose bases come through a1 saves the
/// move there, too.
static unsigned getLastBindless(const MachineInstr &Sample) {
  const MachineOperand &Bases = Sample.getOperand(Sample.getNumExplicitOperands() - 2);
  return TEXInstrInfo::isA1Form(Sample) && Bases.isImm() && Bases.getImm() != -1 ? 100 : 70;
}

// Walks Main in order, so earlier samples get the places first. The first KILLFIBER or a reached
// limit ends the walk, while a sample that startFetch refuses is just passed over.
void ZGPUPixelInterpolatorOptimizer::startFetches() {
  // Estimated once, before samples are replaced. HardLimit is read again on each round because
  // startFetch can lower it to 1.
  const unsigned Limit = getFetchLimit();
  const bool IsOwn = isGraphicsModule(MF->getFunction().getParent());
  unsigned Number = 0; // of the instruction, among those of the hardware
  for (MachineInstr &MI : make_early_inc_range(*Main)) {
    if ((MI.getOpcode() == ZGPU::KILLFIBER && ITexCheckKill) ||
        TM->Initial.ITexCount >= std::min(Limit, HardLimit))
      return;
    // Counts the sample itself but no pseudo instructions, so with a distance of 70 the 69th
    // instruction is the last that may start early.
    Number += !ZGPUInstrInfo::isPseudoInstruction(MI);
    if (TEXInstrInfo::isSampleInst(MI) &&
        (IsOwn || !TEXInstrInfo::isTypeFieldLow2Set(MI) || Number < getLastBindless(MI)))
      startFetch(MI);
  }
}

/// A fetch has the numbers of its bases itself. Where no other sample needs them, they needn't come
/// into a1.
void ZGPUPixelInterpolatorOptimizer::dropUnreadBases() {
  // Holds at most one IMOVA1i, followed by the instructions that merely extend the life of its a1.
  // They have to go together with it, or they would read a value that is no longer written.
  SmallVector<MachineInstr *, 8> Unread; // the last move, and what keeps its result
  auto Drop = [&] {
    for (MachineInstr *MI : Unread)
      MI->eraseFromParent();
    Unread.clear();
  };
  for (MachineInstr &MI : make_early_inc_range(*Main)) {
    // Such a reader alone doesn't make the value needed. Without a pending move it belongs to a
    // value that stays, so it stays too.
    if (ZGPUInstrInfo::isExtendRegUseInstruction(MI) && MI.readsRegister(ZGPU::HW_A1)) {
      if (!Unread.empty())
        Unread.push_back(&MI);
    } else if (ZGPUInstrInfo::usesA1Register(MI) || MI.readsRegister(ZGPU::HW_A1)) {
      // A real reader: the move is needed, and forgetting it keeps it.
      Unread.clear();
    } else if (MI.modifiesRegister(ZGPU::HW_A1)) {
      // The value is overwritten with no real reader in between, so the pending move can go. Of
      // IMOVA1i 1, IMOVA1i 2 and a sample that uses a1, the first move is erased and the second
      // stays. Other writers of a1 end a value but are not candidates themselves.
      Drop();
      if (MI.getOpcode() == ZGPU::IMOVA1i)
        Unread.push_back(&MI);
    }
  }
  // A successor block could still read a1, so the last move is only dropped when there is none.
  if (Main->succ_empty())
    Drop();
}

//===----------------------------------------------------------------------===//
// One fetch
//===----------------------------------------------------------------------===//

bool ZGPUPixelInterpolatorOptimizer::findTexture(const MachineInstr &Sample, Fetch &New) const {
  constexpr unsigned NumSamplers = 16, NumTextures = 32, LargestOffset = 0x10000;
  constexpr unsigned Slots = 0, Heap = 4, OneBase = 6, TwoBases = 7;
  New.Texture = ZGPUInstrInfo::getTexIDOperand(Sample);
  New.Sampler = ZGPUInstrInfo::getSamplerIDOperand(Sample);
  if (!New.Texture || !New.Sampler)
    return false;
  // Whether texture and sampler numbers may come from constant registers; without it they must be
  // immediates.
  const bool TakesConstants =
      Options->EnableConstTSForInitTex && Options->EnableEarlyPreamble &&
      !getTargetFeatures().getWorkarounds().has(Workaround::NoConstTexIDsForInitialFetch);
  if (ZGPUInstrInfo::usesResourceDescriptor(Sample)) {
    const unsigned Type = TEXInstrInfo::getTexTypeField(Sample);
    // When constants are taken, the other types pass as well and count as bindless below.
    if (TEXInstrInfo::getTypeFieldMid(Sample) || TEXInstrInfo::getTypeFieldHigh(Sample) ||
        (!TakesConstants && Type != Slots && Type != Heap && Type != OneBase && Type != TwoBases))
      return false;
    New.IsBindless = Type != Slots && Type != Heap;
    if (New.IsBindless) {
      New.TextureBase = TEXInstrInfo::getTexBaseIDOperand(Sample).getImm();
      New.SamplerBase = TEXInstrInfo::getSamBaseIDOperand(Sample).getImm();
    }
  }
  auto IsKnown = [&](const MachineOperand &ID, unsigned Count) {
    if (ID.isReg())
      return TakesConstants && isFilledAtStart(ID.getReg());
    // The cast makes a negative number huge, so it fails the comparison. Textures 0 to 31 and
    // samplers 0 to 15 pass, or numbers up to and including 0x10000 when bindless.
    return ID.isImm() && uint64_t(ID.getImm()) < (New.IsBindless ? LargestOffset + 1 : Count);
  };
  return IsKnown(*New.Texture, NumTextures) && IsKnown(*New.Sampler, NumSamplers);
}

/// The constant that the register is a copy of. The hardware reads the first one of four.
Register ZGPUPixelInterpolatorOptimizer::findConstant(Register Reg) const {
  // Follows a chain of copies back until a register has no single virtual definition, as is the
  // case for a physical constant register. Any step that is not a plain copy from a register, or a
  // move with modifiers other than ComponentX, gives an empty register, which findInputs takes as
  // a refusal.
  for (MachineInstr *Move; (Move = getDefinition(Reg)); Reg = Move->getOperand(1).getReg())
    if (!isPlainCopy(*Move) || !Move->getOperand(1).isReg() ||
        (!Move->isCopy() && ZGPUInstrInfo::getInstrModifiers(*Move) != Mod::ComponentX))
      return Register();
  // An encoding of 12 passes, 13 does not, since 13 % 4 is 1.
  return isFilledAtStart(Reg) && ZGPURegisterInfo::getHWEncoding(Reg) % 4 == 0 ? Reg : Register();
}

/// Two interpolations in a row, and at most one constant.
bool ZGPUPixelInterpolatorOptimizer::findInputs(const MachineInstr &Sample, Fetch &New) const {
  auto GetRegisters = [&](unsigned Source) {
    SmallVector<Register, 4> Registers;
    const ZGPUTDOprnd Group = ZGPUInstrInfo::getSrcOprnd(Sample, Source);
    for (unsigned I = Group.First; !Group.isAbsent() && I != Group.End; ++I) {
      const MachineOperand &Op = Sample.getOperand(I);
      // A null register ends the group. An operand that is no register is kept as an empty one, so
      // that it still counts in the size checks.
      if (Op.isReg() && ZGPURegisterInfo::isNullRegister(Op.getReg()))
        break;
      Registers.push_back(Op.isReg() ? Op.getReg() : Register());
    }
    return Registers;
  };
  SmallVector<Register, 4> Registers = GetRegisters(0), Others = GetRegisters(1);
  if (Registers.size() < 2 || Registers.size() + Others.size() > 3)
    return false;
  for (unsigned I = 0; I != 2; ++I) {
    MachineInstr *Interpolation = getDefinition(Registers[I]);
    if (!Interpolation || Interpolation->getOpcode() != ZGPU::BARYi)
      return false;
    MachineInstr *Own = findCoordinates(*Interpolation);
    // The second one must read the same coordinates and the very next slot: 4 and 5 pass, 4 and 6
    // do not. The ITEX only carries the first slot.
    if (!Own || (I && (Own != New.Coordinates ||
                       getSlot(*Interpolation) != getSlot(*New.Interpolations[0]) + 1)))
      return false;
    // On these chips, a slot that an earlier successful fetch used can't be fetched at again, be
    // it the first or second of the pair.
    if (getTargetFeatureFlag(ChipFlag::ZF_MARKED_INPUTS_BLOCK_INITIAL_TEXTURE) &&
        !isGraphicsModule(MF->getFunction().getParent()) &&
        FetchedSlots.count(getSlot(*Interpolation)))
      return false;
    New.Coordinates = Own;
    New.Interpolations.push_back(Interpolation);
  }

  const bool IsPlainSample = TEXInstrInfo::isSAM(Sample);
  if (Registers.size() == 2 && Others.empty())
    return IsPlainSample;
  // A fetch with a constant must be the first one; startFetch then lowers HardLimit so that it
  // also stays the only one. A plain sample has the constant as third coordinate in its first
  // group, the others have it in their second.
  if (!Options->Enable3rdCoordForInitialTexture || TM->Initial.ITexCount ||
      IsPlainSample != Others.empty() ||
      (getTargetFeatures().getWorkarounds().has(Workaround::LimitITexThirdCoordInPreamble) &&
       Options->EnableEarlyPreamble && getPreamble(*MF) && getPreamble(*MF)->size() > 256))
    return false;
  // startFetch lets only three kinds of sample come here, so what is neither SAM nor SAMB is SAML.
  New.Mode = IsPlainSample                  ? Fetch::ThirdCoordinate
             : TEXInstrInfo::isSAMB(Sample) ? Fetch::Bias
                                            : Fetch::Level;
  New.Constant = findConstant(IsPlainSample ? Registers.back() : Others.back());
  return New.Constant;
}

// Makes all checks first, then builds the ITEX and removes what it replaces. False means that
// nothing has changed.
bool ZGPUPixelInterpolatorOptimizer::startFetch(MachineInstr &Sample) {
  // Offset and OtherLayouts rule a sample out on every chip, Array only where the workaround is
  // set.
  constexpr uint64_t Offset = 1 << 2, Array = 1 << 3, OtherLayouts = 1 << 5 | 1 << 6 | 1 << 11;
  const uint64_t Attributes = TEXInstrInfo::getSamplerAttrs(Sample);
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Sample);
  if (!(TEXInstrInfo::isSAM(Sample) || TEXInstrInfo::isSAMB(Sample) ||
        TEXInstrInfo::isSAML(Sample)) ||
      Attributes & (Offset | OtherLayouts) || Mods & (Mod::BytesInHalf | Mod::BytesInFull) ||
      TEXInstrInfo::isPredicated(Sample) ||
      (Attributes & Array &&
       getTargetFeatures().getWorkarounds().has(Workaround::NoArrayInitialFetch)))
    return false;
  // The ITEX takes over these registers, so each must be null or a virtual one that isn't already
  // bound by a RegOpMustVec hint.
  for (unsigned I = 0; I != 4; ++I) {
    const Register Result = Sample.getOperand(I).getReg();
    if (!ZGPURegisterInfo::isNullRegister(Result) &&
        (!Result.isVirtual() ||
         ZGPURI::getRegAllocationHint(*MF, Result).first == ZGPURI::RegOpMustVec))
      return false;
  }
  Fetch New;
  if (!findTexture(Sample, New) || !findInputs(Sample, New))
    return false;

  Coordinates = New.Coordinates;
  auto Texture = buildFirst(ZGPU::ITEX, Sample.getDebugLoc());
  for (unsigned I = 0; I != 4; ++I)
    Texture.addDef(Sample.getOperand(I).getReg());
  // multiplyFetch finds operands by position: 0 to 3 are the results, 4 and 5 the coordinates, 10
  // is the mode and 14 the type. A change of order here must be made there, too.
  Texture.addReg(Coordinates->getOperand(0).getReg())
      .addReg(Coordinates->getOperand(1).getReg())
      .addReg(New.Constant)
      .addImm(getSlot(*New.Interpolations[0]))
      .add(*New.Texture)
      .add(*New.Sampler)
      .addImm(New.Mode)
      .addImm(New.IsBindless)
      .addImm(New.TextureBase)
      .addImm(New.SamplerBase)
      .addImm(TEXInstrInfo::getSamplerDstType(Sample))
      .addImm(Mods);
  ++TM->Initial.ITexCount;
  if (New.Mode != Fetch::Plain) {
    TM->Initial.ConstSlotID4Coord = ZGPU::toStableReg(New.Constant);
    // ITexCount is now 1, so startFetches stops at its next check.
    HardLimit = 1;
  }
  // Until here both instructions define the same registers. The sample must also go before the
  // interpolations, or it would still count as their reader.
  Sample.eraseFromParent();
  for (MachineInstr *Interpolation : New.Interpolations) {
    // The slot has to be read first, as eraseUnread may delete the instruction.
    FetchedSlots.insert(getSlot(*Interpolation));
    eraseUnread(*Interpolation);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Products
//===----------------------------------------------------------------------===//

/// Does the shader do nothing else?
bool ZGPUPixelInterpolatorOptimizer::canMultiply() const {
  constexpr unsigned Output = 5, LaterOutput = 20;
  if (count_if(make_range(TM->Symbols.symbolRegs_begin(), TM->Symbols.symbolRegs_end()),
               [](const ZGPUSymbolRegInfo &Symbol) {
                 return Symbol.category == Output || Symbol.category == LaterOutput;
               }) > 1)
    return false;
  unsigned Products = 0;
  // Looks at all blocks of the function, including those before Main. Pseudo instructions,
  // multi-copies and END are allowed beside the products.
  for (const MachineBasicBlock &MBB : *MF)
    for (const MachineInstr &MI : MBB) {
      const bool IsProduct = MI.getOpcode() == ZGPU::HFMULrr || MI.getOpcode() == ZGPU::HFMULri;
      Products += IsProduct;
      if (!IsProduct && !ZGPUInstrInfo::isPseudoInstruction(MI) &&
          !ZGPUInstrInfo::isMultiCopy(MI) && MI.getOpcode() != ZGPU::END)
        return false;
    }
  return Products <= 4;
}

// Folds each component's product where it can and leaves the other components unmultiplied; their
// own instructions then stay behind the ITEXMUL. Returns false, with nothing changed, if no
// product can be folded.
bool ZGPUPixelInterpolatorOptimizer::multiplyFetch(MachineInstr &Texture) {
  enum : unsigned { Zero = 4, One = 5 }; // selectors that read no constant
  enum : unsigned { Mode = 10, Type = 14 };
  if (Texture.getOperand(Mode).getImm() != Fetch::Plain || Texture.getOperand(Type).getImm())
    return false;

  // Selectors 0 to 3 pick a component of the constant row. The default One passes the texel on
  // unchanged.
  struct Product {
    MachineInstr *MI = nullptr;
    unsigned Selector = One;
  } Products[4];
  Optional<unsigned> Row; // of the constant file
  for (unsigned I = 0; I != 4; ++I) {
    const Register Texel = Texture.getOperand(I).getReg();
    // A second reader would need the unmultiplied texel, which no longer exists after folding.
    if (!Texel.isVirtual() || !MRI->hasOneNonDBGUse(Texel))
      continue;
    MachineInstr &User = *MRI->use_instr_nodbg_begin(Texel);
    // The two comparisons with Texel are equal when both or neither operand is the texel; exactly
    // one must be.
    if ((User.getOpcode() != ZGPU::HFMULrr && User.getOpcode() != ZGPU::HFMULri) ||
        ZGPUInstrInfo::getInstrModifiers(User) != Mod::ComponentX ||
        !isMovable(User.getOperand(0).getReg()) ||
        User.getOperand(1).getReg() == Texel ==
            (User.getOperand(2).isReg() && User.getOperand(2).getReg() == Texel))
      continue;
    const MachineOperand &Factor =
        User.getOperand(1).getReg() == Texel ? User.getOperand(2) : User.getOperand(1);
    // Negative zero is refused because its product has another sign than that of Zero. Other
    // immediates, such as 0.5, have no selector, so their multiplication stays.
    if (Factor.isFPImm()) {
      if (Factor.getFPImm()->isExactlyValue(1.0))
        Products[I] = {&User, One};
      else if (Factor.getFPImm()->isZero() && !Factor.getFPImm()->isNegative())
        Products[I] = {&User, Zero};
      continue;
    }
    if (!Factor.isReg() || !isFilledAtStart(Factor.getReg()))
      continue;
    const unsigned Component = ZGPURegisterInfo::getHWEncoding(Factor.getReg());
    // There is just one row for all four components, and the first constant accepted sets it.
    // Encodings 12 and 14 share row 3 as components 0 and 2; 17 lies in row 4, so its product
    // stays an instruction.
    if (Row && *Row != Component / 4)
      continue;
    Row = Component / 4;
    Products[I] = {&User, Component % 4};
  }
  if (none_of(Products, [](const Product &P) { return P.MI; }))
    return false;

  auto New = BuildMI(*Texture.getParent(), Texture, Texture.getDebugLoc(), TII->get(ZGPU::ITEXMUL));
  SmallVector<std::pair<Register, Register>, 4> Replaced;
  Register First;
  unsigned FirstComponent = 0, Count = 0;
  for (unsigned I = 0; I != 4; ++I) {
    const Register Texel = Texture.getOperand(I).getReg();
    if (!Texel.isVirtual()) {
      New.addDef(Texel);
      continue;
    }
    // Fresh registers, since the old ones are still defined by the ITEX and the products.
    const Register Result = MRI->createVirtualRegister(MRI->getRegClass(Texel));
    if (!First) {
      First = Result;
      FirstComponent = I;
    }
    ++Count;
    New.addDef(Result);
    // Readers of a folded product will read the new result directly; without one, readers of the
    // texel do.
    Replaced.push_back({Products[I].MI ? Products[I].MI->getOperand(0).getReg() : Texel, Result});
  }
  // Copies everything from the coordinates to the type. The modifiers come last in an ITEXMUL,
  // behind the components and selectors.
  for (unsigned I = 4; I <= Type; ++I)
    New.add(Texture.getOperand(I));
  for (int64_t Component = 0; Component != 4; ++Component)
    New.addImm(Component);
  for (const Product &P : Products)
    New.addImm(P.Selector);
  New.addImm(ZGPUInstrInfo::getInstrModifiers(Texture));
  // The driver gets the first constant of the row, 12 for row 3, and the selectors choose among
  // the four from there.
  if (Row)
    TM->Initial.setConstSlotID(ZGPU::toStableReg(ZGPU::constFull(4 * *Row)));
  // The old definitions must be gone before the renaming below, which would otherwise give each
  // new register a second definition.
  for (const Product &P : Products)
    if (P.MI)
      P.MI->eraseFromParent();
  Texture.eraseFromParent();
  for (auto [Old, Result] : Replaced)
    MRI->replaceRegWith(Old, Result);
  // At least one product was folded and its texel is virtual, so First is set. With results null,
  // virtual, virtual, null, FirstComponent is 1 and Count is 2.
  ZGPURI::setVectorRegHints(*MF, First, ZGPURI::RegIpMustVec, Count, FirstComponent);
  return true;
}

} // namespace zgpu
