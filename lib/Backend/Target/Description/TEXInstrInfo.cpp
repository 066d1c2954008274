//===- TEXInstrInfo.cpp - Operands of texture instructions ----------------===//
//
// All positions count back from the end of the explicit operands, since the results and coordinates
// in front differ. An a1 word and a predicate, where the form has them, move everything before
// them.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

/// The operand this many places before the end, 1 being the modifier word.
static const MachineOperand &fromEnd(const MachineInstr &MI, unsigned Places) {
  // Implicit operands lie behind the explicit ones and don't change the count. Places must be from
  // 1 to the number of explicit operands; getTexIDOperand checks that before it calls.
  return MI.getOperand(MI.getNumExplicitOperands() - Places);
}

/// Operands that the form puts between the type field and the modifier word.
static unsigned countFormOperands(const MachineInstr &MI) {
  // Gives 0, 1 or 2. The type field is thus at place 2 in a plain form and at place 4 when both
  // operands are there.
  return TEXInstrInfo::isA1Form(MI) + TEXInstrInfo::isPredicated(MI);
}

//===----------------------------------------------------------------------===//
// Texture and sampler
//===----------------------------------------------------------------------===//

/// How many places before the end the texture ID is, 0 when there is none. The sampler ID is next.
static unsigned findTexID(const MachineInstr &MI) {
  // A resource puts as many operands behind the texture and sampler IDs as its kind says, so the
  // kind is added as a number. Families with a plain number below have a fixed list.
  const unsigned Bases = ZGPUInstrInfo::getResourceKind(MI);
  switch (ZGPU::getFamily(MI.getOpcode())) {
  case ITEX:
    return 8;
  case ITEXMUL:
    return 16;
  case GETBUF:
  case GETPOS:
  case GETINFO:
    return Bases + 2;
  case GETSIZE:
    return Bases + 3;
  case RBI:
    return 3;
  case IMGconv:
  case IMGmm:
  case IMGhof:
    return 5;
  case IMGpcmn:
    return 7;
  case IMGmacroSAD:
  case IMGmacroSSD:
  case IMGpack4SAD:
  case IMGpack4SSD:
  case IMGsad:
  case IMGssd:
    return 8;
  case IMG_BINDLESS:
    return 11;
  case FSAMGPA1:
  case FSAMGQA1:
  case ISAMGPA1:
  case ISAMGQA1:
  case USAMGPA1:
  case USAMGQA1:
    return Bases + 12;
  case FSAMGP:
  case FSAMGQ:
  case ISAMGP:
  case ISAMGQ:
  case USAMGP:
  case USAMGQ:
  case CONV:
    // One place more than in the default case, because these have an extra operand behind the
    // sampler, see getSAMGPExtraOperand.
    return Bases + 5 + countFormOperands(MI);
  default:
    // Derivatives, broadcasts and queries of the rasteriser read no texture.
    if (!TEXInstrInfo::isTexture(MI) || hasISAOpcode(MI, 14, 15, 24, 25, 26, 27, 31))
      return 0;
    // Without a resource the plain form ends in texture, sampler, type field, modifiers, so the
    // texture is at place 4. A resource of kind 3 moves it to 7, and an a1 word and a predicate to
    // 9. The forms with an immediate offset have one operand more.
    return Bases + 4 + countFormOperands(MI) + ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode());
  }
}

const MachineOperand *ZGPUInstrInfo::getTexIDOperand(const MachineInstr &MI) {
  const unsigned Places = findTexID(MI);
  // Null when the instruction reads no texture, and also when it has fewer operands than the place
  // asks for.
  return Places && Places <= MI.getNumExplicitOperands() ? &fromEnd(MI, Places) : nullptr;
}

const MachineOperand *ZGPUInstrInfo::getSamplerIDOperand(const MachineInstr &MI) {
  // These families have a texture ID, but what follows it isn't a sampler.
  if (isFamily(MI, GETBUF, GETPOS, GETINFO, GETSIZE, RBI) || !getTexIDOperand(MI))
    return nullptr;
  // Operands lie in one array, so the next pointer is the next operand.
  return getTexIDOperand(MI) + 1;
}

const MachineOperand *ZGPUInstrInfo::getImgAuxOperand(const MachineInstr &MI) {
  if (!isFamily(MI, IMGconv, IMGmm, IMGhof, IMGmacroSAD, IMGmacroSSD, IMGpack4SAD, IMGpack4SSD,
                IMGsad, IMGssd))
    return nullptr;
  // Texture, sampler and this operand follow each other. The families above have a fixed place in
  // findTexID.
  return getTexIDOperand(MI) + 2;
}

const MachineOperand *ZGPUInstrInfo::getSAMGPExtraOperand(const MachineInstr &MI) {
  if (!isTextureInstruction(MI) || !hasISAOpcode(MI, 8, 20, 21, 22, 23))
    return nullptr;
  return &fromEnd(MI, getResourceKind(MI) + 3 + countFormOperands(MI));
}

// Means a base for instructions with a resource. In a plain form without one, the same place holds
// the texture ID itself.
const MachineOperand &TEXInstrInfo::getTexBaseIDOperand(const MachineInstr &MI) {
  return fromEnd(MI, 4 + countFormOperands(MI));
}
const MachineOperand &TEXInstrInfo::getSamBaseIDOperand(const MachineInstr &MI) {
  return fromEnd(MI, 3 + countFormOperands(MI));
}
const MachineOperand *TEXInstrInfo::getPredicateOperand(const MachineInstr &MI) {
  // The predicate is the last operand before the modifier word, so an a1 word doesn't move it.
  return isPredicated(MI) ? &fromEnd(MI, 2) : nullptr;
}

bool ZGPUInstrInfo::isISamWithImmOffset(unsigned Opcode) {
  return isFamily(Opcode, FISAMO, IISAMO, UISAMO);
}

int TEXInstrInfo::getISamImmOffsetOpIdx(unsigned Opcode) {
  assert(ZGPUInstrInfo::isISamWithImmOffset(Opcode) && "should be called only for ISAMO MI");
  // The offset is source 3. Its place comes from the layout of the opcode, so no instruction is
  // needed, and it counts from the front, unlike the places above.
  ZGPUTDOprnd Offset = ZGPUInstrInfo::getSrcOprndByOpcode(Opcode, 3);
  return Offset.isAbsent() ? -1 : Offset.First;
}

//===----------------------------------------------------------------------===//
// Type field and attributes
//===----------------------------------------------------------------------===//

/// The immediate with the type field. Loads and stores have the type of their resource there.
static const MachineOperand &getTypeOperand(const MachineInstr &MI) {
  if (LDSTInstrInfo::isLoadStore(MI))
    return LDSTInstrInfo::getResTypeOperand(MI);
  return fromEnd(MI, 2 + countFormOperands(MI));
}

// Three fields share the immediate: bits 0 to 2 here, then bits 3 to 5 and 6 to 7 below. 0x9D
// holds 5, 3 and 2.
unsigned TEXInstrInfo::getTexTypeField(const MachineInstr &MI) {
  return getTypeOperand(MI).getImm() & 7;
}
unsigned TEXInstrInfo::getTypeFieldMid(const MachineInstr &MI) {
  return getTypeOperand(MI).getImm() >> 3 & 7;
}
unsigned TEXInstrInfo::getTypeFieldHigh(const MachineInstr &MI) {
  return getTypeOperand(MI).getImm() >> 6 & 3;
}

static void setTypeBits(MachineInstr &MI, uint64_t Mask, uint64_t Value) {
  // The cast is allowed because the operand belongs to MI, which isn't const here.
  auto &Type = const_cast<MachineOperand &>(getTypeOperand(MI));
  // Bits outside Mask keep their value, and masking Value stops one that is too large from
  // spilling into its neighbours.
  Type.setImm((Type.getImm() & ~Mask) | (Value & Mask));
}
void TEXInstrInfo::setTypeFieldBits(MachineInstr &MI, unsigned High, unsigned Mid) {
  // High 2 and Mid 3 give 0x98; with 5 in the low bits, which stay as they are, the immediate
  // becomes 0x9D.
  setTypeBits(MI, 0xF8, (High & 3) << 6 | (Mid & 7) << 3);
}
void TEXInstrInfo::setTexTypeField(MachineInstr &MI, unsigned Value) { setTypeBits(MI, 7, Value); }

uint64_t TEXInstrInfo::getSamplerAttrs(const MachineInstr &MI) {
  if (!isTexture(MI) || !hasFlag(MI, ZGPU::TEX_Attributes))
    return 0;
  // With a resource of kind 3 and no form operands this is place 5, directly in front of the
  // texture base.
  const unsigned Places = MI.getOpcode() == ZGPU::IMG_BINDLESS
                              ? 6
                              : 2 + ZGPUInstrInfo::getResourceKind(MI) + countFormOperands(MI);
  const MachineOperand &Attributes = fromEnd(MI, Places);
  // Attributes that aren't an immediate can't be read here and give 0, the same answer as no
  // attributes.
  return Attributes.isImm() ? Attributes.getImm() : 0;
}

unsigned TEXInstrInfo::getSamplerDstType(const MachineInstr &MI) {
  // The byte modifiers go first, as they override the type in the description.
  const uint64_t Word = ZGPUInstrInfo::getInstrModifiers(MI);
  if (Word & Mod::BytesInFull)
    return ZGPU::S8_32;
  if (Word & Mod::BytesInHalf)
    return ZGPU::S8_16;
  const unsigned Type = ZGPU::getFlagsField(getTSFlags(MI), 20, 3);
  const unsigned Written = Mod::Components.get(Word);
  const unsigned NumResults = ZGPUInstrInfo::getOprndLayoutSpans(MI.getOpcode())[0];
  // The first written component decides. If Written is binary 0110, that is machine operand 1.
  // When none is written, the type of the description stands.
  for (unsigned I = 0; I != std::min(NumResults, 4u); ++I)
    if (Written >> I & 1) {
      // The codes come in pairs of 16 and 32 bits.
      Register Reg = MI.getOperand(I).getReg();
      bool IsHalf =
          ZGPURegisterInfo::isHalfPrecisionRegisterClass(ZGPUInstrInfo::getRegClassOfReg(MI, Reg));
      // The even code of a pair is the 16-bit one, so clearing bit 0 narrows the type for a half
      // register. Codes above S32 are left alone.
      return IsHalf && Type <= ZGPU::S32 ? Type & ~1u : Type;
    }
  return Type;
}

//===----------------------------------------------------------------------===//
// Which texture instruction is it?
//===----------------------------------------------------------------------===//

bool ZGPUInstrInfo::isCoordSample(const MachineInstr &MI) {
  return isTextureInstruction(MI) && hasISAOpcode(MI, 0, 1, 2, 3, 4, 5, 6, 8);
}
bool TEXInstrInfo::isSampleWithByteDst(const MachineInstr &MI) {
  return isSampleInst(MI) && ZGPUInstrInfo::getInstrModifiers(MI) & Mod::BytesInHalf;
}

/// Forms with an immediate or register ID and nothing else.
static bool isPlainForm(unsigned Opcode) {
  return ZGPU::getForm(Opcode) == "i" || ZGPU::getForm(Opcode) == "r";
}
bool TEXInstrInfo::isSAMGP(const MachineInstr &MI) {
  // The A1 families pass here, but a form with any suffix beyond "i" or "r" doesn't.
  return isFamily(MI, FSAMGP, ISAMGP, USAMGP, FSAMGPA1, ISAMGPA1, USAMGPA1) &&
         isPlainForm(MI.getOpcode());
}
bool TEXInstrInfo::isSAMGPOrGQ(const MachineInstr &MI) {
  return isSAMGP(MI) || (isFamily(MI, FSAMGQ, ISAMGQ, USAMGQ, FSAMGQA1, ISAMGQA1, USAMGQA1) &&
                         isPlainForm(MI.getOpcode()));
}

static bool isA1FormWithoutPredicate(unsigned Opcode) {
  // The whole form must match, so one that names anything after A1 is not accepted.
  return ZGPU::getForm(Opcode) == "iA1" || ZGPU::getForm(Opcode) == "rA1";
}
bool TEXInstrInfo::isISAMA1(unsigned Opcode) {
  return isFamily(Opcode, FISAM, FISAML, FSAM, FSAML, IISAM, IISAML, ISAM, ISAML, UISAM, UISAML,
                  USAM, USAML) &&
         isA1FormWithoutPredicate(Opcode);
}
bool TEXInstrInfo::isISAMOorISAMA1(unsigned Opcode) {
  // Covers fewer families than isISAMA1 does: the three named here, without their L variants.
  return ZGPUInstrInfo::isISamWithImmOffset(Opcode) ||
         (isFamily(Opcode, FISAM, IISAM, UISAM) && isA1FormWithoutPredicate(Opcode));
}

bool ZGPUInstrInfo::IsDSPPGradient(const MachineInstr *MI) {
  assert(MI && "Passing null MI to IsDSPPGradient function");
  return isFamily(*MI, DSXPP1D, DSXPP2D, DSXPP3D, DSYPP1D, DSYPP2D, DSYPP3D);
}

// IsFine is written when the answer is fine and otherwise left alone, so the caller has to set it
// to false first.
bool TEXInstrInfo::isDerivativeInst(const MachineInstr &MI, bool *IsFine) {
  if (ZGPUInstrInfo::IsDSPPGradient(&MI)) {
    if (IsFine)
      *IsFine = true;
    return true;
  }
  // Wider than the name says: quad broadcasts and shuffles and some samples count as well. FSAM,
  // ISAM and USAM count in their a1 forms without a predicate.
  return isFamily(MI, FDSX1D, FDSX2D, FDSX3D, FDSY1D, FDSY2D, FDSY3D, HFDSX1D, HFDSX2D, HFDSX3D,
                  HFDSY1D, HFDSY2D, HFDSY3D, QUADBRCST, QUADSHFL, ITEX, ITEXMUL) ||
         (isFamily(MI, FSAMB, ISAMB, USAMB, FSAMDP2, GETLOD) && isPlainForm(MI.getOpcode())) ||
         (isFamily(MI, FSAM, ISAM, USAM) && isA1FormWithoutPredicate(MI.getOpcode()));
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

bool ZGPUInstrInfo::usesResourceDescriptor(const MachineInstr &MI) { return getResourceKind(MI); }

// The result is more than a label: findTexID and getSamplerAttrs add it to a place as a number of
// operands, and usesResourceDescriptor takes nonzero as yes. Other values would make them read the
// wrong operands.
unsigned ZGPUInstrInfo::getResourceKind(const MachineInstr &MI) {
  if (isTextureInstruction(MI))
    return hasFlag(MI, ZGPU::TEX_Resource) ? 3 : 0;
  return isLoadStoreInstruction(MI) && hasFlag(MI, ZGPU::LDST_Resource) ? 2 : 0;
}

bool ZGPUInstrInfo::hasUniformRegPrecision(const MachineInstr &MI) {
  // Apart from texture instructions, only loads and stores can pass, and those only with
  // EnableLDSTAlias and outside the kinds excluded here.
  if (!isTextureInstruction(MI)) {
    const auto &TM = getTargetMachine(*MI.getMF());
    if (!isLoadStoreInstruction(MI) || !TM.getCompileOptions().EnableLDSTAlias ||
        LDSTInstrInfo::isRTUInstruction(MI) || LDSTInstrInfo::isTTUInstruction(MI) ||
        LDSTInstrInfo::isLDIB_BLK(MI) || LDSTInstrInfo::isBufferAtomic(MI))
      return false;
  }
  if (TEXInstrInfo::isSAMGP(MI))
    return false;
  if (isFamily(MI, FSAMGQ, ISAMGQ, USAMGQ) &&
      getTargetFeatures().getWorkarounds().has(Workaround::GatherQuadIsMixed)) {
    // With this workaround, a gather whose operands 4 to 19 are all immediates or virtual
    // registers is answered with no. A physical register among them sends it on to the scan below.
    bool HasAllOperands = MI.getNumOperands() >= 20;
    for (unsigned I = 4; HasAllOperands && I != 20; ++I)
      HasAllOperands = MI.getOperand(I).isImm() ||
                       (MI.getOperand(I).isReg() && MI.getOperand(I).getReg().isVirtual());
    if (HasAllOperands)
      return false;
  }

  bool HasHalf = false, HasFull = false;
  // The last explicit operand is the modifier word, so the loop stops before it.
  for (unsigned I = 0; I + 1 < MI.getNumExplicitOperands(); ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    if (!Op.isReg() || !Op.isUse() || !Op.getReg())
      continue;
    const RegClass *RC = getRegClassOfReg(MI, Op.getReg());
    // Registers outside the general purpose classes have no say in the precision.
    if (!ZGPURegisterInfo::isAnyGPRRegisterClass(RC))
      continue;
    (ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC) ? HasHalf : HasFull) = true;
  }
  // True as well when no general purpose register is read at all.
  return !(HasHalf && HasFull);
}

/// An operand that reads HW_A1, an address register that some resources have half of their ID in.
static bool readsA1Explicitly(const MachineInstr &MI) {
  return any_of(MI.explicit_uses(),
                [](const MachineOperand &Op) { return Op.isReg() && Op.getReg() == ZGPU::HW_A1; });
}

bool ZGPUInstrInfo::usesA1Register(const MachineInstr &MI) {
  // Asked before the texture test, since any instruction may name a1 as an explicit operand.
  if (LDSTInstrInfo::isLDCK(MI) || readsA1Explicitly(MI))
    return true;
  if (!isTextureInstruction(MI) || !usesResourceDescriptor(MI))
    return false;
  const unsigned Type = TEXInstrInfo::getTexTypeField(MI);
  // Types 3 and 7 read a1 on each chip; type 1 does so for samples, and for other texture
  // instructions when the chip flag is set.
  return Type == 3 || Type == 7 ||
         (Type == 1 && (TEXInstrInfo::isSampleInst(MI) ||
                        getTargetFeatureFlag(ChipFlag::ZF_TEXTURE_TYPE_1_READS_A1)));
}

} // namespace zgpu
