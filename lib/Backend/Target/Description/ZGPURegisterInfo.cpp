//===- ZGPURegisterInfo.cpp - Register classes and their questions --------===//
//
// The classes, the numbers of registers and the forms of the register file. Budgets, reserved
// registers and frames are in ZGPURegisterInfoFrame.cpp.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"

#define GET_REGINFO_MC_DESC
#include "Backend/Target/Description/ZGPUGenRegisterInfo.inc"
#define GET_REGINFO_TARGET_DESC
#include "Backend/Target/Description/ZGPUGenRegisterInfo.inc"

using namespace llvm;

namespace zgpu {

// Read by isNullRegister alone. getHWEncoding gives HW_R63 the same number whether this is on or
// off.
static cl::opt<bool> DummyAsNull("dummy-as-null", cl::Hidden, cl::init(true),
                                 cl::desc("dummy as null"));

//===----------------------------------------------------------------------===//
// Sets of classes
//===----------------------------------------------------------------------===//

/// A set of register classes, one bit for each ID.
template <typename... Ts> static constexpr uint32_t classes(Ts... IDs) {
  // Each ID must be below 32 to have a bit in the word. IDs 3 and 5, for example, give 0x28.
  return ((1u << IDs) | ...);
}

// The shift binds tighter than the &, so this moves the bit of the class to the bottom and tests
// it. RC is dereferenced and must not be null.
static bool isIn(uint32_t Set, const TargetRegisterClass *RC) { return Set >> RC->getID() & 1; }

// ByteRC and PredRC are neither in this set nor in FullPrecision, so both precision predicates are
// false for them.
static constexpr uint32_t HalfPrecision =
    classes(ZGPU::HalfFRCRegClassID, ZGPU::HalfRCRegClassID, ZGPU::HalfCCRegClassID,
            ZGPU::HalfPWCCRegClassID, ZGPU::HUGPRCRegClassID, ZGPU::HELRCRegClassID,
            ZGPU::HVGPRRCRegClassID, ZGPU::HPGPRRCRegClassID, ZGPU::DPHalfRCRegClassID);
static constexpr uint32_t FullPrecision =
    classes(ZGPU::FullFRCRegClassID, ZGPU::FullRCRegClassID, ZGPU::FullCCRegClassID,
            ZGPU::UGPRCRegClassID, ZGPU::ELRCRegClassID, ZGPU::HWRCRegClassID,
            ZGPU::FVGPRRCRegClassID, ZGPU::FPGPRRCRegClassID, ZGPU::DPFullRCRegClassID);
/// The classes of whole forms of the file with the subclasses that LLVM infers from halves.
static constexpr uint32_t GeneralPurpose = 0x6BF78;
static constexpr uint32_t AnyGPR =
    classes(ZGPU::HalfFRCRegClassID, ZGPU::FullFRCRegClassID, ZGPU::HalfRCRegClassID,
            ZGPU::FullRCRegClassID, ZGPU::DPFullRCRegClassID, ZGPU::DPHalfRCRegClassID,
            ZGPU::FVGPRRCRegClassID, ZGPU::FPGPRRCRegClassID, ZGPU::HVGPRRCRegClassID,
            ZGPU::HPGPRRCRegClassID, ZGPU::ByteRCRegClassID);

bool ZGPURegisterInfo::isHalfPrecisionRegisterClass(const RegClass *RC) {
  return isIn(HalfPrecision, RC);
}
bool ZGPURegisterInfo::isFullPrecisionRegisterClass(const RegClass *RC) {
  return isIn(FullPrecision, RC);
}
bool ZGPURegisterInfo::isGeneralPurposeRegisterClass(const RegClass *RC) {
  return isIn(GeneralPurpose, RC);
}
bool ZGPURegisterInfo::isAnyGPRRegisterClass(const RegClass *RC) { return isIn(AnyGPR, RC); }
// The two PWCC classes don't count here; isPWConstRegisterClass asks about those.
bool ZGPURegisterInfo::isConstRegisterClass(const RegClass *RC) {
  return isIn(classes(ZGPU::HalfCCRegClassID, ZGPU::FullCCRegClassID), RC);
}
bool ZGPURegisterInfo::isPWConstRegisterClass(const RegClass *RC) {
  return isIn(classes(ZGPU::FullPWCCRegClassID, ZGPU::HalfPWCCRegClassID), RC);
}
bool ZGPURegisterInfo::isUGPRRegisterClass(const RegClass *RC) {
  return isIn(classes(ZGPU::UGPRCRegClassID, ZGPU::HUGPRCRegClassID), RC);
}
bool ZGPURegisterInfo::isVGPRRegisterClass(const RegClass *RC) {
  return isIn(classes(ZGPU::FVGPRRCRegClassID, ZGPU::HVGPRRCRegClassID), RC);
}
bool ZGPURegisterInfo::isPredRegisterClass(const RegClass *RC) {
  return RC == &ZGPU::PredRCRegClass;
}

bool ZGPURegisterInfo::haveSamePrecision(const RegClass *A, const RegClass *B) {
  // Bytes are in neither precision set, so without this case ByteRC wouldn't even match itself.
  // PredRC has no such case and gets false when it is compared with itself.
  if (A == &ZGPU::ByteRCRegClass && B == &ZGPU::ByteRCRegClass)
    return true;
  return (isFullPrecisionRegisterClass(A) && isFullPrecisionRegisterClass(B)) ||
         (isHalfPrecisionRegisterClass(A) && isHalfPrecisionRegisterClass(B));
}

bool ZGPURegisterInfo::classSupportsScalarType(const RegClass *RC, MVT Type) {
  // Only these six scalar types are looked up. A vector type is refused here, even when the class
  // lists it.
  switch (Type.SimpleTy) {
  case MVT::i1:
  case MVT::i8:
  case MVT::i16:
  case MVT::i32:
  case MVT::f16:
  case MVT::f32:
    break;
  default:
    return false;
  }
  // The list of types ends with MVT::Other. A class that lists only v4f32 holds f32 through the
  // element type, but i1 must be listed as itself: a vector of i1 isn't enough.
  for (auto I = RegClassInfos[RC->getID()].VTList; *I != MVT::Other; ++I)
    if (MVT Held(*I);
        Held == Type || (Type != MVT::i1 && Held.isVector() && Held.getVectorElementType() == Type))
      return true;
  return false;
}

const TargetRegisterClass *ZGPURegisterInfo::getRegClassForSymbolKind(unsigned Kind, MVT Type) {
  enum Place : uint8_t { None, Constant, General, FullGeneral, Uniform, FullConstant };
  // Indexed by the symbol kind, so the order of the entries is fixed and a new kind needs its
  // entry at its own number. Kind 2 with f16 gives HalfRC, kind 28 with f32 gives UGPRC, and kind
  // 28 with f16 gives null.
  static constexpr Place Places[38] = {
      /*  0 */ Constant, Constant,     General,     General,
      General,           General,      General,     Constant,
      /*  8 */ General,  General,      None,        Constant,
      General,           General,      Constant,    Constant,
      /* 16 */ Constant, Constant,     Constant,    General,
      General,           None,         FullGeneral, None,
      /* 24 */ None,     None,         None,        Constant,
      Uniform,           FullConstant, None,        None,
      /* 32 */ None,     None,         None,        None,
      FullConstant,      Constant};
  if (Kind >= array_lengthof(Places))
    return nullptr;
  // Just these four scalars choose a half class. Everything else takes the full one, a vector such
  // as v4f16 included, so callers that want halves must pass the element type.
  bool IsHalf = Type == MVT::i1 || Type == MVT::i8 || Type == MVT::i16 || Type == MVT::f16;
  switch (Places[Kind]) {
  case None:
    return nullptr;
  case Constant:
    return IsHalf ? &ZGPU::HalfCCRegClass : &ZGPU::FullCCRegClass;
  case General:
    return IsHalf ? &ZGPU::HalfRCRegClass : &ZGPU::FullRCRegClass;
  // This place and the two after it have only a full class. A half type gets null, as a kind
  // without registers does, and callers have to test for it.
  case FullGeneral:
    return IsHalf ? nullptr : &ZGPU::FullRCRegClass;
  case Uniform:
    return IsHalf ? nullptr : &ZGPU::UGPRCRegClass;
  case FullConstant:
    return IsHalf ? nullptr : &ZGPU::FullCCRegClass;
  }
  llvm_unreachable("no such place");
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

ZGPURegisterInfo::ZGPURegisterInfo(const ZGPUInstrInfo &TII)
    : ZGPUGenRegisterInfo(ZGPU::HW_WIID), TII(TII) {}

const TargetRegisterClass *ZGPURegisterInfo::getPhysRegClass(Register Reg) {
  // Built from Registers.def, one entry for each register in the order of their numbers. The
  // leading 0 keeps the place of number 0, so that Reg can be the index without an adjustment.
  static constexpr uint8_t Classes[] = {
      0, // no register
#define REGISTER(Name, PrintedName, Class, Encoding, DebugNumber) ZGPU::Class##RegClassID,
#include "Backend/Target/Description/Registers.def"
  };
  assert(!Register::isStackSlot(Reg) && "Not a register! Check isStackSlot() first.");
  assert(Register::isPhysicalRegister(Reg) && "reg must be a physical register");
  // Constants have no entries in the table, so they must be answered before it is indexed. Number
  // 0 doesn't get this far: it isn't a physical register, and the assertion above stops it.
  if (ZGPU::isConstReg(Reg))
    return ZGPU::isConstHalf(Reg) ? &ZGPU::HalfCCRegClass : &ZGPU::FullCCRegClass;
  assert(Reg < ZGPU::NUM_TABLE_REGS &&
         "Physical register numeric value higher than number of physical registers.\n");
  return RegisterClasses[Classes[Reg]];
}

// Asks the classes for membership instead of looking up the one class of the register. Vector GPRs
// and uniform registers aren't in these six classes.
bool ZGPURegisterInfo::isGeneralPurposeRegister(const MachineFunction &, Register Reg) {
  static const TargetRegisterClass *const Classes[] = {
      &ZGPU::FullRCRegClass,   &ZGPU::HalfRCRegClass,  &ZGPU::DPFullRCRegClass,
      &ZGPU::DPHalfRCRegClass, &ZGPU::FPGPRRCRegClass, &ZGPU::HPGPRRCRegClass};
  return any_of(Classes, [&](const RegClass *RC) { return RC->contains(Reg); });
}

bool ZGPURegisterInfo::isNullRegister(Register Reg) {
  // The range test needs the four HW_NULL registers to have consecutive numbers.
  return (Reg >= ZGPU::HW_NULL0 && Reg <= ZGPU::HW_NULL3) || (Reg == ZGPU::HW_R63 && DummyAsNull);
}

uint32_t ZGPURegisterInfo::getTableEncoding(Register Reg) {
  static constexpr uint8_t Encodings[] = {
      0, // no register
#define REGISTER(Name, PrintedName, Class, Encoding, DebugNumber) Encoding,
#include "Backend/Target/Description/Registers.def"
  };
  // A constant's number is its distance from the first component of its own file, half or full.
  // C5.y is 4 * 5 + 1 = 21.
  if (ZGPU::isConstReg(Reg))
    return Reg - (ZGPU::isConstHalf(Reg) ? ZGPU::CONST_HALF0 : ZGPU::CONST_FULL0);
  assert(Reg < ZGPU::NUM_TABLE_REGS && "not a physical register");
  return Encodings[Reg];
}

uint32_t ZGPURegisterInfo::getHWEncoding(Register Reg) {
  // These three have fixed numbers that don't come from the table. The result for HW_SP is a
  // marker and must not go into an instruction word.
  switch (Reg) {
  case ZGPU::HW_PC:
    return 240;
  case ZGPU::HW_R63:
    return 252;
  case ZGPU::HW_SP:
    return 0xFFFFFFFF;
  }
  uint32_t Encoding = getTableEncoding(Reg);
  // The uniform registers stand behind the general ones.
  if (ZGPU::UGPRCRegClass.contains(Reg))
    return ZGPU::FullRCRegClass.getNumRegs() + Encoding;
  // Halves are counted in halves: the offset is the size of HalfRC, where the full uniform
  // registers above use that of FullRC. The uniform register with table encoding 2 thus comes two
  // places after the first number behind the general ones.
  if (ZGPU::HUGPRCRegClass.contains(Reg))
    return ZGPU::HalfRCRegClass.getNumRegs() + Encoding;
  return Encoding;
}

std::string ZGPURegisterInfo::printReg(Register Reg) {
  static constexpr const char *Names[] = {
      "", // no register
#define REGISTER(Name, PrintedName, Class, Encoding, DebugNumber) PrintedName,
#include "Backend/Target/Description/Registers.def"
  };
  // Registers from the table print the name listed there, and number 0 prints as an empty string.
  // Only constants have their names put together below.
  if (!ZGPU::isConstReg(Reg)) {
    assert(Reg < ZGPU::NUM_TABLE_REGS && "not a physical register");
    return Names[Reg];
  }
  bool IsHalf = ZGPU::isConstHalf(Reg);
  unsigned N = Reg - (IsHalf ? ZGPU::CONST_HALF0 : ZGPU::CONST_FULL0);
  // Component 21 of the full file gives 21 / 4 = 5 and 21 % 4 = 1, so "C5.y". The str() must stay
  // in this expression, because a Twine only refers to its parts, and the temporaries are gone
  // after the statement.
  return (Twine(IsHalf ? "HC" : "C") + Twine(N / 4) + "." + Twine("xyzw"[N % 4])).str();
}

// Appends to Out without clearing it, first the halves of Reg and then the registers that contain
// it. A constant adds nothing.
void ZGPURegisterInfo::collectSubRegs(std::vector<SubRegEntry> &Out, Register Reg) const {
  assert(Reg && "this is not a register!");
  if (ZGPU::isConstReg(Reg))
    return;
  unsigned Position = 0;
  // The mask has one bit for the position of the half: 1 for the first, 2 for the second.
  for (MCPhysReg Half : subregs(Reg))
    Out.push_back({Half, 1u << Position++, ~0u});
  for (MCPhysReg Whole : superregs(Reg)) {
    Position = 0;
    // Counts the halves that come before Reg to find its position in the whole. The second half
    // stops at Position 1, so its whole is entered with SuperMask 2.
    for (MCPhysReg Half : subregs(Whole)) {
      if (Half == Reg)
        break;
      ++Position;
    }
    Out.push_back({Whole, ~0u, 1u << Position});
  }
}

//===----------------------------------------------------------------------===//
// Forms of the register file
//===----------------------------------------------------------------------===//

ZGPURegisterInfo::ClassPair ZGPURegisterInfo::getRFModeSpecificGPRC(const ZGPUTargetMachine &TM) {
  // PGPR shaders are asked about first, so for them the mode of the register file makes no
  // difference.
  if (TM.usesPGPRs())
    return {&ZGPU::FPGPRRCRegClass, &ZGPU::HPGPRRCRegClass};
  if (TM.Waves.getRegFileMode() == RegFile_Separate)
    return {&ZGPU::DPFullRCRegClass, &ZGPU::DPHalfRCRegClass};
  // Reached for the merged file and also while the mode is undecided, since R and HR serve for
  // both.
  return {&ZGPU::FullRCRegClass, &ZGPU::HalfRCRegClass};
}

Register ZGPURegisterInfo::getRFModeGPRByIndex(unsigned Index, bool Half,
                                               const ZGPUTargetMachine &TM, bool AllowVGPR) {
  // The classes above would quietly be R and HR for an undecided mode, and a register chosen then
  // could be wrong once the mode is set.
  assert(TM.Waves.getRegFileMode() != RegFile_NotDecided);
  auto [FullClass, HalfClass] = getRFModeSpecificGPRC(TM);
  if (unsigned NumPGPRs = ZGPU::FPGPRRCRegClass.getNumRegs();
      TM.usesPGPRs() && AllowVGPR && Index >= NumPGPRs) {
    FullClass = &ZGPU::FVGPRRCRegClass;
    HalfClass = &ZGPU::HVGPRRCRegClass;
    // Vector GPRs are counted from 0 in their own class: with 128 PGPRs, index 130 becomes vector
    // GPR 2. Without AllowVGPR the index stays as it is and fails the assertion below.
    Index -= NumPGPRs;
  }
  const RegClass *RC = Half ? HalfClass : FullClass;
  assert(Index < RC->getNumRegs() && "the register file has no such register");
  return RC->getRegister(Index);
}

Register ZGPURegisterInfo::getRegForRegFileMode(Register Reg, const ZGPUTargetMachine &TM,
                                                bool AllowVGPR) {
  // No register stays no register. The test has to come first, because getPhysRegClass asserts on
  // 0.
  if (!Reg)
    return Reg;
  const RegClass *RC = getPhysRegClass(Reg);
  if (!isGeneralPurposeRegisterClass(RC))
    return Reg;
  // The table encoding serves as the index into the new class, so the members of each form's
  // classes must be in the order of their encodings.
  return getRFModeGPRByIndex(getTableEncoding(Reg), isHalfPrecisionRegisterClass(RC), TM,
                             AllowVGPR);
}

Register ZGPURegisterInfo::getEquivalentGPR(Register Reg) {
  if (!Reg)
    return Reg;
  const RegClass *RC = getPhysRegClass(Reg);
  // Unlike getRegForRegFileMode, this also translates vector GPRs, and it doesn't depend on the
  // module. Registers of several forms can therefore give the same R: those with encoding 6 in
  // DPFullRC and in FPGPRRC both become member 6 of FullRC.
  if (!isVGPRRegisterClass(RC) && !isGeneralPurposeRegisterClass(RC))
    return Reg;
  bool IsHalf = isHalfPrecisionRegisterClass(RC);
  return (IsHalf ? ZGPU::HalfRCRegClass : ZGPU::FullRCRegClass).getRegister(getTableEncoding(Reg));
}

bool ZGPURegisterInfo::shouldCoalesce(MachineInstr *MI, const RegClass *, unsigned,
                                      const RegClass *, unsigned, const RegClass *,
                                      LiveIntervals &) const {
  const MachineFunction &MF = *MI->getMF();
  // Looks at the source and the destination of the copy alike, and one binding hint on either is
  // enough to refuse. Other kinds of hints don't prevent the merge. Physical registers are passed
  // over before the lookup, since hints belong to virtual ones.
  return none_of(MI->operands(), [&](const MachineOperand &Op) {
    return Op.isReg() && Op.getReg().isVirtual() &&
           ZGPURI::isBindingHint(ZGPURI::getRegAllocationHint(MF, Op.getReg()).first);
  });
}

} // namespace zgpu
