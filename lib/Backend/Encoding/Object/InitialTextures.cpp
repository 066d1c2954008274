//===- InitialTextures.cpp - Fetches that start before the shader ---------===//
//
// The hardware interpolates coordinates and fetches textures while a fragment's
// wave is still being set up. Instructions ITEX, ITEXMUL, IBARY and ICONST say
// what and where to; instead of words they become records.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

using Entry = ZGPU_PS_INITIAL_TEXTURE_ENTRY;
using Data = ZGPU_PS_INITIAL_TEXTURE_DATA;

/// Eight selectors that change nothing.
static constexpr uint32_t IdentitySwizzles =
    0 | 1 << 3 | 2 << 6 | 3 << 9 | 0 << 12 | 1 << 15 | 2 << 18 | 3 << 21;

/// The constant register of four components that a stable register number is in.
static uint32_t getConstVec4(uint32_t StableReg) {
  // The hardware encoding counts single components, so dividing by 4 drops the component: an
  // encoding of 22 is component 2 of register 5, and the result is 5.
  return ZGPURegisterInfo::getHWEncoding(ZGPU::fromStableReg(StableReg)) / 4;
}

// Assumes that no helper pixels are needed; encodeInitialInstructions takes the flag back once the
// facts about the code say otherwise. The assignment replaces the whole flags word, so this has to
// run before other flags are set.
void ZGPUMachineObjWriter::startInitialTextures() {
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS)) {
    // Only the assert reads the count, which is why it may be unused in builds without asserts.
    [[maybe_unused]] unsigned Count = TM.Initial.ITexCount;
    assert(Count == 0 && "Illegal PI usage on unsupported HW");
    return;
  }
  if (TM.Initial.ITexCount || TM.Initial.ConstColorBypass)
    getRecord<Data>(SECT_INITIAL_TEXTURE_DATA).flags = InitialNeedsNoHelperPixels;
}

// Turns the collected instructions into records, then settles what depends on all of them
// together. The swap leaves the list in Facts empty, so no instruction is encoded twice.
void ZGPUMachineObjWriter::encodeInitialInstructions() {
  std::vector<const MachineInstr *> Initial;
  std::swap(Initial, Encoder.Facts.InitialInstructions);
  for (const MachineInstr *MI : Initial)
    if (MI->getOpcode() == ZGPU::ICONST) {
      auto &Common = getRecord<Data>(SECT_INITIAL_TEXTURE_DATA);
      Common.flags |= InitialConstColor;
      Common.constSlot = getConstVec4(MI->getOperand(4).getImm());
    } else {
      encodeInitialTexture(*MI);
    }

  if (auto *Common = findRecord<Data>(SECT_INITIAL_TEXTURE_DATA);
      Common && Encoder.Facts.NeedsHelperPixels)
    Common->flags &= ~uint32_t(InitialNeedsNoHelperPixels);
  MutableArrayRef<Entry> Entries = Object.records<Entry>(SECT_INITIAL_TEXTURES);
  // A constant color alone fills only the common record and leaves nothing to pair or sort.
  if (Entries.empty())
    return;
  // The order matters: pairInitialTextures gives up unless InitialIJNotWritten is set, and that
  // flag is decided here.
  decideIJWriteDisable();
  pairInitialTextures();
  if (getTargetFeatureFlag(ChipFlag::ZF_SORTS_INITIAL_TEXTURES))
    llvm::stable_sort(Entries,
                      [](const Entry &A, const Entry &B) { return A.uvRegister < B.uvRegister; });
}

void ZGPUMachineObjWriter::encodeInitialTexture(const MachineInstr &MI) {
  const bool IsInterpolation = MI.getOpcode() == ZGPU::IBARY;
  auto &Common = getRecord<Data>(SECT_INITIAL_TEXTURE_DATA);
  // An operand that is a register reads as 0 here. ReadConstant below handles texture and sampler
  // operands that are registers.
  auto Immediate = [&MI](unsigned I) -> uint32_t {
    return MI.getOperand(I).isReg() ? 0 : MI.getOperand(I).getImm();
  };
  Entry New = {};
  New.swizzles = IdentitySwizzles;
  if (IsInterpolation) {
    New.uvRegister = Immediate(4);
    New.precision = Immediate(5);
  } else {
    // Operand numbers, consecutive from 7. The eight swizzle selectors are therefore operands 15
    // to 22.
    enum : unsigned {
      Slot = 7,
      Texture,
      Sampler,
      Mode,
      IsBindless,
      TextureBase,
      SamplerBase,
      Type,
      FirstSwizzle
    };
    New.uvRegister = Immediate(Slot);
    New.precision = Immediate(Type);
    New.opcode = Immediate(Mode);
    // In a bindless fetch the ID fields hold the bases, and the operands that otherwise are the
    // IDs move to the extra fields.
    if (Immediate(IsBindless)) {
      New.Flags = ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_Bindless;
      New.textureID = Immediate(TextureBase);
      New.samplerID = Immediate(SamplerBase);
      New.textureExtra = Immediate(Texture);
      New.samplerExtra = Immediate(Sampler);
      Encoder.Facts.BindlessTexture = Encoder.Facts.BindlessSample = true;
    } else {
      New.textureID = Immediate(Texture);
      New.samplerID = Immediate(Sampler);
    }
    // Acts only on register operands, and only if the option allows it. The full hardware encoding
    // is stored, component included, unlike the slots from getConstVec4.
    auto ReadConstant = [&](unsigned Operand, uint32_t &Extra, uint32_t Flag) {
      if (!TM.getCompileOptions().EnableConstTSForInitTex || !MI.getOperand(Operand).isReg())
        return;
      assert(!getTargetFeatures().getWorkarounds().has(Workaround::NoConstTexIDsForInitialFetch) &&
             "Illegal use of constTS when disabled.");
      New.Flags |= Flag;
      Extra = ZGPURegisterInfo::getHWEncoding(MI.getOperand(Operand).getReg());
    };
    // Has to follow the bindless branch: that one assigns Flags as a whole and puts 0 into the
    // extra field of a register operand, which is then replaced here.
    ReadConstant(Sampler, New.samplerExtra, ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_ConstantS);
    ReadConstant(Texture, New.textureExtra, ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_ConstantT);

    if (MI.getOpcode() == ZGPU::ITEXMUL) {
      New.constMulTexEnable = 1;
      New.swizzles = 0;
      bool ImmMulOnly = true; // no selector of the constant reads a register
      for (unsigned I = 0; I < 8; ++I) {
        // Each selector takes three bits, so selector 5 at index 4 lands in bits 12 to 14. Indices
        // 4 to 7 belong to the constant, and there a set bit 2 means that no register is read.
        uint32_t Selector = Immediate(FirstSwizzle + I) & 7;
        New.swizzles |= Selector << 3 * I;
        ImmMulOnly &= I < 4 || Selector & 4;
      }
      assert((ImmMulOnly || TM.Initial.getConstSlotID() != ~0U) &&
             "Trying to use constSlotID before initializing it");
      // The slot is in the common record and not in the entry, so all ITEXMUL entries share one
      // constant register.
      if (TM.Initial.getConstSlotID() != Unset)
        Common.constSlot = getConstVec4(TM.Initial.getConstSlotID());
    }
    // The range test relies on the order of the InitialFetch enumerators.
    if (New.opcode >= InitialFetch::SampleA &&
        New.opcode <= InitialFetch::SampleL) { // those with a third coordinate
      Common.flags |= InitialHasThirdCoord;
      if (TM.Initial.ConstSlotID4Coord != Unset)
        Common.thirdCoordSlot = getConstVec4(TM.Initial.ConstSlotID4Coord);
    }
  }

  // The destinations are the first operands, one for each component, and a component that nobody
  // uses has a null register there.
  const unsigned NumDstRegs = IsInterpolation ? 2 : 4;
  unsigned OffsetToFirstComp = 0;
  while (OffsetToFirstComp < NumDstRegs &&
         ZGPURegisterInfo::isNullRegister(MI.getOperand(OffsetToFirstComp).getReg()))
    ++OffsetToFirstComp;
  assert(OffsetToFirstComp < NumDstRegs && "Dead initial texture found");
  const Register First = MI.getOperand(OffsetToFirstComp).getReg();
  // The record wants the register that component 0 would have. With two null registers and then
  // encodings 6 and 7, the offset is 2 and the result 4.
  New.destRegID = ZGPURegisterInfo::getHWEncoding(First) - OffsetToFirstComp;
  New.destMask = Mod::Components.get(ZGPUInstrInfo::getInstrModifiers(MI));
  // Reports the highest register written: a first register of 4 with mask 12 gives 4 + 3 = 7.
  // Log2_32 has no useful result for 0, hence the test of the mask.
  Encoder.countRegister(New.destRegID + (New.destMask ? Log2_32(New.destMask) : 0),
                        ZGPURegisterInfo::getPhysRegClass(First));
  Encoder.Facts.UsesLocalMemory = true;
  addRecord(SECT_INITIAL_TEXTURES, New);
}

/// The hardware puts the coordinates I and J into the first two registers. When results go there,
/// it must not.
void ZGPUMachineObjWriter::decideIJWriteDisable() {
  auto &Common = getRecord<Data>(SECT_INITIAL_TEXTURE_DATA);
  uint32_t OverI = 0, OverJ = 0;
  for (const Entry &E : Object.records<Entry>(SECT_INITIAL_TEXTURES)) {
    if (!(E.precision & 1) && E.precision <= 6)
      continue; // in half registers
    if (E.destRegID == 0) {
      OverI |= E.destMask;
      OverJ |= E.destMask >> 1;
    } else if (E.destRegID == 1) {
      OverJ |= E.destMask;
    }
  }
  // Both coordinates must be overwritten, though different entries may do it: mask 1 at register 0
  // and mask 1 at register 1 suffice together.
  if (TM.Initial.InitialIJWriteDis || (OverI & OverJ & 1))
    Common.flags |= InitialIJNotWritten;
}

/// Two interpolations of two components each that fill one output become one of four.
void ZGPUMachineObjWriter::pairInitialTextures() {
  MutableArrayRef<Entry> Entries = Object.records<Entry>(SECT_INITIAL_TEXTURES);
  ArrayRef<ZGPUObjSymbol> Outputs = Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS);
  const uint32_t Flags = getRecord<Data>(SECT_INITIAL_TEXTURE_DATA).flags;
  // Anything but exactly two entries for a single output keeps its separate form, as does a shader
  // with a constant color.
  if (!TM.getCompileOptions().EnableFastColorBypass || Outputs.size() != 1 ||
      !TM.Initial.InitialInstrsOutOfStream || Entries.size() != 2 ||
      !(Flags & InitialIJNotWritten) || Flags & InitialConstColor)
    return;
  // These refer to the records in the section itself, so the changes below need no writing back.
  Entry &A = Entries[0], &B = Entries[1];
  auto IsHalfOfVec4 = [](const Entry &E) {
    return E.opcode == InitialFetch::PI2GPR && E.destMask == 3;
  };
  const ZGPUObjSymbol &Output = Outputs.front();
  bool FitsOutput = (A.precision == 1 && Output.registerClass == SymbolInGPR) ||
                    (A.precision == 0 && Output.registerClass == SymbolInHalfGPR);
  // Counted in components, like destRegID: an output in register 2 that starts at swizzle 0 gives
  // 8, and the halves must then go to 8 and 10.
  const uint32_t Target = Output.firstRegister * 4 + Output.swizzle[0];
  if (!IsHalfOfVec4(A) || !IsHalfOfVec4(B) || A.precision != B.precision || !FitsOutput)
    return;
  // The entries may come in either order; after the swap A is the lower half.
  if (A.destRegID == B.destRegID + 2 && B.destRegID == Target)
    std::swap(A, B);
  else if (B.destRegID != A.destRegID + 2 || A.destRegID != Target)
    return;
  A.opcode = B.opcode = InitialFetch::PI2Color;
  // Mask 12 names components 2 and 3. With the mask 3 of A, the two cover the whole output.
  B.destMask = 12;
}

} // namespace zgpu
