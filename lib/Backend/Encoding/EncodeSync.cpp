//===- EncodeSync.cpp - Barriers, fences, aliases, pseudo instructions ----===//

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"
#include "Foundation/MathEmulation.h"
#include "ShaderObject/InstructionWord.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Aliases
//===----------------------------------------------------------------------===//

/// Is the next instruction that is no alias a store or an atomic?
static bool isInFrontOfStore(const MachineInstr &Alias) {
  // Further aliases are skipped, so all aliases of one run get the same answer. The first other
  // instruction decides.
  for (const MachineInstr &MI :
       make_range(std::next(Alias.getIterator()), Alias.getParent()->instr_end()))
    if (!ZGPUInstrInfo::isAliasInstruction(MI))
      return LDSTInstrInfo::isLoadStore(MI) &&
             (LDSTInstrInfo::isGenericStore(MI) || hasISAOpcode(MI, 7, 8) ||
              LDSTInstrInfo::isSTIB(MI) || ZGPUInstrInfo::isAtomicInstruction(MI));
  // The block ended behind the aliases, so no store follows in it.
  return false;
}

/// What an alias stands for: constants that the next instruction uses as if they were registers.
static uint64_t encodeImmediateSource(const MachineInstr &MI) {
  const MachineOperand &Source = MI.getOperand(ZGPUInstrInfo::getSrcOprnd(MI, 0).First);
  if (Source.isImm())
    return isa::sync::Immediate.put(Source.getImm());
  const APFloat &Value = Source.getFPImm()->getValueAPF();
  // The half opcodes hold their value in a float operand of another width, so it is converted with
  // rounding toward zero and goes into the narrower field.
  if (MI.getOpcode() == ZGPU::HFALIASi || MI.getOpcode() == ZGPU::HIALIASi)
    return isa::sync::HalfImmediate.put(makeHalf(RoundTowardZero, Value.convertToFloat()).Bits);
  // The bits go in as they are, without a table of constants, so any value is possible.
  return isa::sync::Immediate.put(Value.bitcastToAPInt().getZExtValue());
}

// Dsts are the registers that the next instruction names, and Srcs or the immediate are what it
// gets in their place. The word holds the first Dst and a count, not the others.
uint64_t ZGPUMachineEncoder::encodeAlias(const MachineInstr &MI) {
  using namespace isa::sync;
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);

  SmallVector<unsigned, 4> Dsts;
  ZGPUInstrInfo::collectDstRegs(Dsts, MI);
  assert(!Dsts.empty() && "Alias without source??");
  // The first one may be the register that nobody reads.
  Dsts.erase(find_if(drop_begin(Dsts), ZGPURegisterInfo::isNullRegister), Dsts.end());
  // The first entry stays even if it is the null register, and the list is cut at the first null
  // behind it: a register, a second one and two nulls leave a Count of 2.
  const unsigned Count = Dsts.size();
  const bool IsHalf =
      ZGPURegisterInfo::isHalfPrecisionRegisterClass(ZGPUInstrInfo::getRegClassOfReg(MI, Dsts[0]));
  const CompileOptions &Options = TM.getCompileOptions();
  // These registers are never filled, so the counting functions must skip them. The alias
  // therefore has to be encoded before the instruction that names them; encodeTexInstr empties the
  // set under EnableAliasTP.
  if (Options.EnableAliasTP || Options.EnableLDSTAlias)
    for (unsigned Reg : Dsts)
      ExcludedRegisters.insert(getExclusionKey(getHWNumber(Reg), IsHalf));

  const bool IsImmediate = MI.getOpcode() != ZGPU::ALIAS, IsRT = ZGPUInstrInfo::isAliasRt(MI);
  SmallVector<unsigned, 4> Srcs;
  // Srcs stays empty for an immediate, which is why each look at Srcs[0] is guarded by
  // IsImmediate.
  if (!IsImmediate)
    ZGPUInstrInfo::collectSrcRegs(Srcs, MI);
  const bool IsConst = !IsImmediate && ZGPURegisterInfo::isConstantRegister(Srcs[0]);
  assert((Count == 1 || !IsRT) && "AliasRT can only have one source.");
  assert((Count == 1 || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MULTI_ALIAS)) &&
         "Alias with more than one source not supported.");
  assert((Count <= 2 || !IsConst) && "Alias with too many const sources.");
  assert(Count <= 4 && "Alias with too many sources.");

  const bool IsInteger = MI.getOpcode() == ZGPU::IALIASi || MI.getOpcode() == ZGPU::HIALIASi;
  const isa::SourceKind Kind = IsImmediate ? isa::SourceKind::Immediate
                               : IsConst   ? isa::SourceKind::Constant
                                           : isa::SourceKind::Register;
  // The count is stored less one, so 1 to 4 sources become 0 to 3. In AliasKind bit 0 means memory
  // and bit 1 means RT, so an RT alias without the memory modifier gets 2.
  uint64_t Word =
      isa::CategoryCode.put(uint64_t(isa::Category::Sync)) |
      Opcode.put(ZGPUInstrInfo::getISAOpcode(MI)) | Dst.put(getHWNumber(Dsts[0])) |
      AliasCount.put(Mod::AliasesBehind.get(Mods)) |
      AliasKind.put(unsigned(bool(Mods & Mod::ForMemory)) | unsigned(IsRT) << 1) |
      SrcCount.put(Count - 1) | SrcKind.put(uint64_t(Kind)) | Full.put(!IsHalf) |
      Integer.put(IsInteger) |
      NoHelper.put(getTargetFeatureFlag(ChipFlag::ZF_ALIAS_MARKS_STORES) && isInFrontOfStore(MI));
  // Immediates and source registers occupy the same bits, so this must return before the registers
  // are added.
  if (IsImmediate)
    return Word | encodeImmediateSource(MI);
  const unsigned Width = IsConst ? Constant0.Width : Src0.Width;
  for (unsigned I = 0; I != Count; ++I)
    Word |= Immediate.put(uint64_t(getHWNumber(Srcs[I])) << I * Width);
  return Word;
}

//===----------------------------------------------------------------------===//
// Barriers, fences and scheduling
//===----------------------------------------------------------------------===//

/// The fences that wait until everybody sees the memory.
static bool isAcknowledged(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::FENCE:
  case ZGPU::FENCEg:
  case ZGPU::FENCEgr:
  case ZGPU::FENCEgw:
    return true;
  default:
    // Other opcodes are acknowledged just when they carry the modifier.
    return ZGPUInstrInfo::hasModFlag50(MI);
  }
}

/// On some chips a wave that splits must meet again in every run of the program.
void ZGPUMachineEncoder::checkRejoin(const MachineInstr &MI) {
  // The analysis wants a mutable function, hence the cast; nothing here changes the instructions.
  auto &MF = const_cast<MachineFunction &>(*MI.getMF());
  // The tree is built for the first rejoin and reused for later ones. It describes this function
  // with its present blocks, so it must not outlive either.
  if (!PostDomTree) {
    PostDomTree = std::make_unique<PostDominators>();
    PostDomTree->recalculate(MF);
  }
  // Each path from the first block behind the preamble to the end must pass through the block of
  // this instruction. The preamble itself is exempt.
  assert(PostDomTree->dominates(MI.getParent(), getFirstBlockAfterPreamble(MF)) &&
         "Rejoin can't be used in the branch");
}

// Aliases branch off first, since they use the bits of this category in their own way.
uint64_t ZGPUMachineEncoder::encodeSyncInstr(const MachineInstr &MI) {
  using namespace isa::sync;
  if (ZGPUInstrInfo::isAliasInstruction(MI))
    return encodeAlias(MI);

  uint64_t Word = isa::CategoryCode.put(uint64_t(isa::Category::Sync)) |
                  Opcode.put(ZGPUInstrInfo::getISAOpcode(MI)) |
                  Variant.put(ZGPU::getFlagsField(getTSFlags(MI), 14, 2)) |
                  Ack.put(isAcknowledged(MI)) |
                  Global.put(ZGPUInstrInfo::getAddressSpace(MI) != LocalAddress);

  // For these two the variant comes from an operand and not from the opcode's flags, so it
  // replaces what was put there above.
  if (MI.getOpcode() == ZGPU::AVGS || MI.getOpcode() == ZGPU::UVGS) {
    const uint64_t Edge = MI.getOperand(0).getImm();
    Variant.set(Word, Edge);
    Word |= VgsType.put(MI.getOperand(1).getImm() & 3);
    // The low two bits of Edge must be zero for a credit: 4 has one, 1 has none. Operand 3 is not
    // read otherwise.
    if (MI.getOpcode() == ZGPU::AVGS && !(Edge & 3))
      Word |= Credit.put(MI.getOperand(3).getImm());
  }

  if (MI.getOpcode() == ZGPU::REJOIN &&
      getTargetFeatures().getWorkarounds().has(Workaround::RejoinMustPostDominate))
    checkRejoin(MI);
  return Word;
}

//===----------------------------------------------------------------------===//
// Instructions that the hardware doesn't have
//===----------------------------------------------------------------------===//

bool ZGPUMachineEncoder::encodePseudoInstr(const MachineInstr &MI, uint64_t &Word) {
  // The result says whether there is a word to write. Initial instructions are collected in Facts,
  // in the order in which they are met, and have no word that names their operation.
  switch (MI.getOpcode()) {
  case TargetOpcode::INLINEASM:
    return expandInlineAsm(MI, Word);
  case ZGPU::IBARY:
    assert(
        (TM.getCompileOptions().EnableInitialBary || TM.getCompileOptions().EnableInitialTexture) &&
        "Should not be encoding an IBARY on this triple!");
    Facts.InitialInstructions.push_back(&MI);
    break;
  case ZGPU::ITEX:
  case ZGPU::ITEXMUL:
    // Unlike IBARY and ICONST, these also make the shader one that uses derivatives.
    Facts.UsesDerivatives = true;
    Facts.InitialInstructions.push_back(&MI);
    break;
  case ZGPU::ICONST:
    Facts.InitialInstructions.push_back(&MI);
    break;
  }
  // It may have to carry a wait or a jump mark, as a nop.
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  Word = isa::Ss.put(bool(Mods & Mod::ShortSync)) | isa::Sy.put(bool(Mods & Mod::LongSync)) |
         isa::Jp.put(bool(Mods & Mod::Jump));
  // Without a mark the word is zero and the result false, so the instruction takes no room in the
  // code. Any one mark makes it a nop that has to be written.
  return Word;
}

} // namespace zgpu
