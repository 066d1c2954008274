//===- LDSTInstrInfo.cpp - Kinds of loads and stores, and their resources -===//

#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/ADT/StringSwitch.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Which memory?
//===----------------------------------------------------------------------===//

/// Does an access reach this memory? Private, Global and Generic are flags of the opcode; one
/// without any of them, or with the flag for constants, is local.
static bool reaches(const MachineInstr &MI, AddressKind Kind) {
  const bool IsPrivate = hasFlag(MI, ZGPU::LDST_Private), IsGlobal = hasFlag(MI, ZGPU::LDST_Global);
  // Generic counts only when neither Private nor Global is set. Such an access may land anywhere,
  // so the answer is yes before Kind is even looked at. With Generic and Global both set, only
  // GlobalAddress gets a yes.
  if (!IsPrivate && !IsGlobal && hasFlag(MI, ZGPU::LDST_Generic))
    return true;
  switch (Kind) {
  case PrivateAddress:
    // An opcode with both the Private and the Global flag counts as global, not as private.
    return IsPrivate && !IsGlobal;
  case GlobalAddress:
    return IsGlobal;
  case LocalAddress:
    return !IsPrivate && !IsGlobal && !hasAnyFlag(MI, ZGPU::LDST_Generic, ZGPU::LDST_Constant);
  default:
    return false;
  }
}

static bool isRead(const MachineInstr &MI) { return ZGPUInstrInfo::isMemoryReadInstruction(MI); }
static bool isWrite(const MachineInstr &MI) { return ZGPUInstrInfo::isStoreInstruction(MI); }

bool ZGPUInstrInfo::isStoreInstruction(const MachineInstr &MI) {
  // The class has to be asked as well, because the bit of LDST_Writes means something else in
  // texture instructions. USHFL doesn't count as a store here, whatever its flags say.
  return isLoadStoreInstruction(MI) && hasFlag(MI, ZGPU::LDST_Writes) && !isUSHFL(MI);
}
bool ZGPUInstrInfo::isGlobalMemoryRead(const MachineInstr &MI) {
  return isRead(MI) && reaches(MI, GlobalAddress);
}
bool LDSTInstrInfo::isPrivateOrGenericRead(const MachineInstr &MI) {
  return isRead(MI) && reaches(MI, PrivateAddress);
}
bool LDSTInstrInfo::isLocalOrGenericRead(const MachineInstr &MI) {
  return isRead(MI) && reaches(MI, LocalAddress);
}
bool LDSTInstrInfo::isPrivateOrGenericStore(const MachineInstr &MI) {
  return isWrite(MI) && reaches(MI, PrivateAddress);
}
bool LDSTInstrInfo::isGlobalOrGenericAccess(const MachineInstr &MI) {
  return (isRead(MI) || isWrite(MI)) && reaches(MI, GlobalAddress);
}
bool LDSTInstrInfo::isLocalOrGenericAccess(const MachineInstr &MI) {
  return (isRead(MI) || isWrite(MI)) && reaches(MI, LocalAddress);
}
// Stricter than reaches: a purely generic access may touch private memory, but it lacks the
// Private flag and so gets a no.
bool LDSTInstrInfo::isPrivateAccess(const MachineInstr &MI) {
  return (isRead(MI) || isWrite(MI)) && hasFlag(MI, ZGPU::LDST_Private) &&
         !hasFlag(MI, ZGPU::LDST_Global);
}

// The flags tested are those that make reaches say yes to every kind, so these stores also pass
// isPrivateOrGenericStore.
bool LDSTInstrInfo::isGenericStore(const MachineInstr &MI) {
  return isWrite(MI) && hasFlag(MI, ZGPU::LDST_Generic) &&
         !hasAnyFlag(MI, ZGPU::LDST_Private, ZGPU::LDST_Global);
}

bool LDSTInstrInfo::isPlainMemoryAccess(const MachineInstr &MI) {
  return (isRead(MI) || isWrite(MI)) && !isPipeAccess(MI) &&
         !hasAnyFlag(MI, ZGPU::LDST_Atomic, ZGPU::LDST_ImageWrite, ZGPU::LDST_Buffer) &&
         !isLDL_BLK(MI) && !isFamily(MI, PREFETCH, RAY_INTERSECTION, TREE_TRAVERSAL);
}

// The Constant flag must stand without an address-space flag; Private, Global or Generic beside it
// takes the opcode out of this group.
bool LDSTInstrInfo::isConstantMemoryForm(const MachineInstr &MI) {
  return isLoadStore(MI) && hasFlag(MI, ZGPU::LDST_Constant) &&
         !hasAnyFlag(MI, ZGPU::LDST_Private, ZGPU::LDST_Global, ZGPU::LDST_Generic);
}
bool LDSTInstrInfo::isConstantMemoryAccess(const MachineInstr &MI) {
  // LDC families count only in their constant form, while the LDGK and LDIB_BLK_C families count
  // whatever their flags. The two stores test the form themselves.
  return (isLDC(MI) && isConstantMemoryForm(MI)) || isLDGK(MI) || isLDIB_BLK_C(MI) ||
         isSTOREc(MI) || isSTOREsc(MI);
}

//===----------------------------------------------------------------------===//
// Kinds of accesses
//===----------------------------------------------------------------------===//

static bool hasForm(const MachineInstr &MI, StringRef Form) {
  // Compares the whole form, so "g" doesn't match "g64"; callers have to name each form they
  // accept.
  return ZGPU::getForm(MI.getOpcode()) == Form;
}

bool LDSTInstrInfo::isLOADlw(const MachineInstr &MI) {
  return isFamily(MI, FLOAD, HFLOAD, HILOAD, ILOAD) && hasForm(MI, "lw");
}
bool LDSTInstrInfo::isHalfPrivateAccess(const MachineInstr &MI) {
  return isFamily(MI, HFLOAD, HFSTORE, HILOAD, HISTORE8, HISTORE) && hasForm(MI, "p");
}

/// The forms of byte loads that the hardware can also extend with zeros.
static bool hasByteLoadForm(unsigned Opcode) {
  // Both the test for a zero-extending load and the search for one use this list, so a form added
  // here must exist in BLOADZ8 as well.
  return StringSwitch<bool>(ZGPU::getForm(Opcode))
      .Cases("g", "g64", "l", "lw", "p", true)
      .Default(false);
}
bool LDSTInstrInfo::isZeroExtendByteLoad(const MachineInstr &MI) {
  return isFamily(MI, BLOADZ8) && hasByteLoadForm(MI.getOpcode());
}
unsigned LDSTInstrInfo::getZeroExtendByteLoad(unsigned Opcode) {
  // The form is kept and only the family changes: BLOADS8 with form "g" becomes BLOADZ8 with form
  // "g". An opcode that is already BLOADZ8 gives 0.
  if (!isFamily(Opcode, BLOADS8) || !hasByteLoadForm(Opcode))
    return 0;
  return ZGPU::getOpcode(BLOADZ8, ZGPU::getForm(Opcode));
}

static bool hasGlobalForm(const MachineInstr &MI) {
  return hasForm(MI, "g") || hasForm(MI, "g64") || hasForm(MI, "gen");
}
bool LDSTInstrInfo::isGlobalLoad(const MachineInstr &MI) {
  // Byte loads of the BLOADS8 and BLOADZ8 families are not among these, even in a global form.
  return isLDGA(MI) || (isFamily(MI, FLOAD, HFLOAD, HILOAD, ILOAD) && hasGlobalForm(MI));
}
bool LDSTInstrInfo::isGlobalStore(const MachineInstr &MI) {
  return isSTGA(MI) || (isFamily(MI, FSTORE, HFSTORE, HISTORE, ISTORE) && hasGlobalForm(MI));
}

bool LDSTInstrInfo::isSTOREXg(const MachineInstr &MI) {
  return isLoadStore(MI) && hasFlag(MI, ZGPU::LDST_Writes) && hasFlag(MI, ZGPU::LDST_XForm);
}
bool LDSTInstrInfo::isSTOREc(const MachineInstr &MI) {
  // Hardware opcode 28 is shared with STGB, and the constant form tells them apart.
  // LDSTInstrInfo::isSTGB excludes what this accepts, so a change here moves instructions from one
  // group to the other.
  return isConstantMemoryForm(MI) && isStore(MI) && hasISAOpcode(MI, 28);
}
bool LDSTInstrInfo::isSTOREsc(const MachineInstr &MI) {
  // The same split for hardware opcode 29, which is shared with STIB; isSTIB excludes what this
  // accepts.
  return isConstantMemoryForm(MI) && isStore(MI) && hasISAOpcode(MI, 29);
}
bool LDSTInstrInfo::isTHRStore(const MachineInstr &MI) {
  return isWrite(MI) && hasFlag(MI, ZGPU::LDST_THRForm);
}

bool LDSTInstrInfo::isVectorLoadOpcode(unsigned Opcode) {
  return ZGPUInstrInfo::getInstrClass(Opcode) == ZGPU::ZIC_LDST &&
         ZGPU::hasFlag(getTSFlags(Opcode), ZGPU::LDST_Vector);
}

/// Data types 6 and 7 are bytes, or 64 bits in atomics.
static bool hasByteOr64BitData(const MachineInstr &MI) {
  // Reads the raw field of 3 bits, at most 7, without asking for the class. getDataType wouldn't
  // do without a class check, as its NoDataType is 9 and would pass this comparison. Callers
  // narrow the answer down by family.
  return LDSTInstrInfo::getDataTypeByOpcode(MI.getOpcode()) >= ZGPU::S8_16;
}
bool LDSTInstrInfo::is64BitAtomic(const MachineInstr &MI) {
  if (!hasByteOr64BitData(MI) || hasFlag(MI, ZGPU::LDST_Multisample))
    return false;
  // The range atomics count only without the Buffer flag. getNumComponents handles those two
  // families itself, so there the buffer forms with 64 bits also come to 2.
  return isFamily(MI, ACMPXCHG, ADEC, AINC, AMAX, AMIN, AXCHG) ||
         (isFamily(MI, ADECRANGE, AINCRANGE) && !hasFlag(MI, ZGPU::LDST_Buffer));
}

unsigned LDSTInstrInfo::getDataType(const MachineInstr &MI) {
  return isLoadStore(MI) ? getDataTypeByOpcode(MI.getOpcode()) : ZGPU::NoDataType;
}

// The count comes from one of four places: a number fixed by the family, the implicit operands,
// the size of a register group, or, for the rest, the count immediate.
unsigned LDSTInstrInfo::getNumComponents(const MachineInstr &MI) {
  switch (ZGPU::getFamily(MI.getOpcode())) {
  case FLDIB_BLK_GPR:
  case HFLDIB_BLK_GPR: // they write registers that only implicit operands name
    // Each implicit operand counts as one component: 11 operands of which 7 are explicit give 4.
    // An implicit operand added for another purpose would raise the result.
    return MI.getNumOperands() - MI.getNumExplicitOperands();
  case GETSPID:
  case GETWID:
  case RESLAYOUT:
    return 1;
  case RESBASE:
  case RESFMT:
    return 2;
  case RESINFO:
    return 3;
  case PIPC:
  case PIPR:
    return 4;
  case RAY_INTERSECTION:
    return 5;
  case TREE_TRAVERSAL:
    return 13;
  case FLDL_BLK:
  case HFLDL_BLK:
  case FSTIB_BLK:
  case HFSTIB_BLK: {
    ZGPUOpdSet Set;
    ZGPUInstrInfo::getDstOpdSet(Set, MI, 0);
    // For block transfers the registers themselves tell the length, so the count follows the size
    // of the group.
    return Set.getNumElems();
  }
  case ADECRANGE:
  case AINCRANGE:
    if (hasByteOr64BitData(MI) && !hasFlag(MI, ZGPU::LDST_Multisample))
      return 2;
    // Narrower data and the forms with samples go on to the count immediate below.
    break;
  default:
    if (is64BitAtomic(MI))
      return 2;
  }
  return MI.getOperand(ZGPUInstrInfo::getResTypeOperandIdx(MI)).getImm();
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

bool LDSTInstrInfo::isBufferAtomic(const MachineInstr &MI) {
  return ZGPUInstrInfo::isAtomicInstruction(MI) && ZGPUInstrInfo::isBufferMemoryInstruction(MI);
}

const MachineOperand &LDSTInstrInfo::fromEnd(const MachineInstr &MI, unsigned Places) {
  // A predicate sits just before the modifier word and moves the earlier operands one place away
  // from the end. Place 2 is index 7 of 9 explicit operands, and still index 7 of 10 when one is a
  // predicate. Implicit operands are left out of the count.
  return MI.getOperand(MI.getNumExplicitOperands() - Places - isPredicated(MI));
}

const MachineOperand &LDSTInstrInfo::getResTypeOperand(const MachineInstr &MI) {
  return fromEnd(MI, 2);
}
const MachineOperand &LDSTInstrInfo::getResIDOperand(const MachineInstr &MI) {
  // By the order in the header, the third place from the end is the base ID, not the ID that opens
  // the list.
  return fromEnd(MI, 3);
}

unsigned ZGPUInstrInfo::getResTypeOperandIdx(const MachineInstr &MI) {
  const bool HasPredicate = LDSTInstrInfo::isPredicated(MI) || TEXInstrInfo::isPredicated(MI);
  // This is the index of the component count, in spite of the name: getNumComponents reads it and
  // setLengthOperand writes it. With 10 explicit operands, no predicate and a resource kind of 2
  // it is 10 - 2 - 0 - 2 = 6, the fourth place from the end. Texture predicates are asked about
  // too, since both classes can have one.
  return MI.getNumExplicitOperands() - 2 - HasPredicate - getResourceKind(MI);
}

void ZGPUInstrInfo::setLengthOperand(MachineInstr &MI, unsigned Length) {
  // getNumComponents doesn't take the count of these from an immediate, so writing a length would
  // change some other operand.
  assert(!LDSTInstrInfo::isLDL_BLK(MI) &&
         !isFamily(MI, GETSPID, GETWID, PIPC, PIPR, RESFMT, RESINFO) &&
         "Cannot set length for the instruction");
  MI.getOperand(getResTypeOperandIdx(MI)).setImm(Length);
}

unsigned LDSTInstrInfo::getResourceTypeImm(const MachineInstr &MI) {
  // Block accesses to images answer 0 without reading an operand; for others it is the immediate
  // just before the component count.
  if (isLDIB_BLK(MI) || isSTIB_BLK(MI))
    return 0;
  return MI.getOperand(ZGPUInstrInfo::getResTypeOperandIdx(MI) - 1).getImm();
}

/// Do the coordinates in source 1 belong to a resource?
static bool hasCoordinates(const MachineInstr &MI) {
  // Whatever is not a read passes at once; among reads only the listed kinds do.
  return !isRead(MI) || LDSTInstrInfo::isLDGB(MI) || LDSTInstrInfo::isLDIB(MI) ||
         LDSTInstrInfo::isLDL_BLK(MI) || LDSTInstrInfo::isLDIB_BLK(MI) ||
         LDSTInstrInfo::isBufferAtomic(MI);
}

unsigned LDSTInstrInfo::getResourceDim(const MachineInstr &MI) {
  ZGPUOpdSet Coordinates;
  ZGPUInstrInfo::getSrcOpdSet(Coordinates, MI, isSTIB_BLK(MI) ? 0 : 1);
  if (!Coordinates.isRegisters()) {
    // Without coordinate registers only a query can tell its dimension, by its type immediate: 0
    // to 2 are taken as they are, 3 and above become 0.
    const unsigned Dim = isResourceQuery(MI) ? getResourceTypeImm(MI) : 0;
    return Dim < 3 ? Dim : 0;
  }
  if (!hasCoordinates(MI))
    return 0;
  unsigned Dim = 0;
  switch (getResourceTypeImm(MI)) {
  case 0:
    // One less than the number of coordinates, so 3 registers give 2 and a single one gives 0. The
    // group of a STIB_BLK gives up one register more: 4 give 2. Types other than 0 and 2 leave Dim
    // at 0.
    Dim = Coordinates.getNumElems() - (isSTIB_BLK(MI) ? 2 : 1);
    break;
  case 2:
    Dim = 1;
    break;
  }
  // The test for 0 keeps the unsigned value from wrapping. It comes before the assertion because 4
  // registers give 3 at first, and only leaving out the sample brings that to 2.
  if (Dim && isIBOAtomicM(MI)) // the last coordinate is the sample
    --Dim;
  assert((Dim < 3) && "invalid dim");
  return Dim;
}

bool LDSTInstrInfo::isResourceStoreOrQuery(const MachineInstr &MI) {
  return isSTIB_BLK(MI) || isLDIB_BLK(MI) || isResourceQuery(MI) || isBufferAtomic(MI) ||
         isSTIB(MI) || isSTGB(MI) || isLDGB(MI) || isLDIB(MI);
}
bool LDSTInstrInfo::isResourceAccess(const MachineInstr &MI) {
  // Unlike isResourceStoreOrQuery, this takes in LDC and leaves out the queries, STGB and LDGB.
  return isLDIB(MI) || isLDC(MI) || isLDIB_BLK(MI) || isSTIB_BLK(MI) || isSTIB(MI) ||
         isBufferAtomic(MI);
}
bool LDSTInstrInfo::isTypedResourceStoreOrQuery(const MachineInstr &MI) {
  // Has to come first, since getResourceTypeImm reads an operand by its position. LDIB_BLK and
  // STIB_BLK pass with their fixed type 0.
  if (!isResourceStoreOrQuery(MI))
    return false;
  const unsigned Type = getResourceTypeImm(MI);
  return Type == 0 || Type == 3;
}

bool LDSTInstrInfo::hasResTypeFour(const MachineInstr &MI, bool AllowZero) {
  if (MI.getOpcode() != ZGPU::FLDIBAi && MI.getOpcode() != ZGPU::HFLDIBAi &&
      MI.getOpcode() != ZGPU::RESINFOi)
    return false;
  // This is the operand second from the end, not the immediate that getResourceTypeImm reads.
  const int64_t Type = getResTypeOperand(MI).getImm();
  return Type == 4 || (Type == 0 && AllowZero);
}

int LDSTInstrInfo::getLdibStibImmOffsetOpIdx(unsigned Opcode) {
  assert(ZGPUInstrInfo::isLdibStibWithImmOffset(Opcode) &&
         "should be called only for LDIBO/STIBO MI");
  ZGPUTDOprnd Offset = ZGPUInstrInfo::getSrcOprndByOpcode(Opcode, 3);
  // Source 3 may be missing, and then the answer is -1; check for it before using the result as an
  // index.
  return Offset.isAbsent() ? -1 : Offset.First;
}

bool ZGPUInstrInfo::isLdibStibWithImmOffset(unsigned Opcode) {
  // getLdibStibImmOffsetOpIdx asserts on this list, so a new family with an immediate offset has
  // to be added here first.
  return isFamily(Opcode, FLDIBO, HFLDIBO, HILDIBO, HULDIBO, ILDIBO, ULDIBO) ||
         isFamily(Opcode, FSTIBO, HFSTIBO, HISTIBO, HUSTIBO, ISTIBO, USTIBO) ||
         isFamily(Opcode, FSTIBOP, HFSTIBOP, HISTIBOP, HUSTIBOP, ISTIBOP, USTIBOP);
}

bool ZGPUInstrInfo::isLDCKWithDef(const MachineInstr &MI) {
  // Plain LDCK is left out, which is the difference from LDSTInstrInfo::isLDCK.
  return isFamily(MI, LDCK4, LDCK128, LDCK256);
}

} // namespace zgpu
