//===- CheckMemory.cpp - Rules for loads, stores and atomics --------------===//

#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Backend/Target/CompileOptions.h"

using namespace llvm;

namespace zgpu {

// Tests loads, stores and atomics against one table of rules and reports the first thing in an
// instruction that breaks its rule. checkMemory is the way in: it checks the operand count, lets
// the instructions that isUnchecked names go, looks up a LoadStoreRule by opcode and hands both to
// the checker for the rule's form. The rule's Data, Base and Source1 are sets of register kinds,
// which the form checkers pass on to the shared register and address checks. Component counts come
// from an immediate operand, or from LDSTInstrInfo for the A1 forms.
struct InstructionChecker::LoadStoreRule {
  enum FormKind { Unknown, Load, Store, StoreIndexed, Atomic } Form = Unknown;
  unsigned Data = 0; ///< 0: the instruction has no result
  unsigned Base = 0;
  unsigned Source1 = 0;
};

/// What reaches memory by a descriptor, and what isn't memory.
static bool isUnchecked(const MachineInstr &MI) {
  // This one is told by its ISA opcode, which the switch on MI opcodes below can't see.
  constexpr unsigned ImageStore = 29;
  switch (MI.getOpcode()) {
  case ZGPU::GETFIBERID:
  case ZGPU::GETFIBERID16:
  case ZGPU::GETSPID:
  case ZGPU::GETWID:
    return true;
  }
  return ZGPUInstrInfo::isBufferMemoryInstruction(MI) || LDSTInstrInfo::isSTOREXg(MI) ||
         LDSTInstrInfo::isPipeAccess(MI) || LDSTInstrInfo::isRTUInstruction(MI) ||
         LDSTInstrInfo::isTTUInstruction(MI) || LDSTInstrInfo::isResourceQuery(MI) ||
         ZGPUInstrInfo::isUSHFL(MI) || LDSTInstrInfo::isLDIB_BLK(MI) ||
         LDSTInstrInfo::isLDL_BLK(MI) || LDSTInstrInfo::isSTIB_BLK(MI) ||
         LDSTInstrInfo::isLDGK(MI) || hasISAOpcode(MI, ImageStore);
}

void InstructionChecker::checkMemory(const MachineInstr &MI) {
  take(MI);
  // The count is checked before isUnchecked is asked, so even the instructions that skip all the
  // other rules must have as many explicit operands as their description declares.
  checkOperandCount(MI, MI.getDesc().getNumOperands());
  if (isUnchecked(MI))
    return;
  auto GetRule = [&]() -> LoadStoreRule {
    switch (MI.getOpcode()) {
// Each entry of the table becomes a case that returns its rule. An opcode listed twice is a
// duplicate case label and doesn't compile; one that isn't listed gets the default rule, whose
// form is Unknown.
#define LOAD_STORE_RULE(Name, Form, Data, Base, Source1)                                           \
  case ZGPU::Name:                                                                                 \
    return {LoadStoreRule::Form, Data, Base, Source1};
#include "Backend/Encoding/Validator/LoadStoreRules.def"
    }
    return {};
  };
  const LoadStoreRule Rule = GetRule();
  if (Rule.Form == LoadStoreRule::Unknown)
    report("MIOpcodeUndefinedError: ",
           "MI opcode " + Twine(MI.getOpcode()) + " in LDST class is undefined.");
  // Memory instructions can't repeat: any repeat count above 0 is reported.
  checkRepeat(MI, 0);
  switch (Rule.Form) {
  case LoadStoreRule::Unknown:
  case LoadStoreRule::Load:
    return checkLoad(MI, Rule);
  case LoadStoreRule::Store:
    return checkStore(MI, Rule);
  case LoadStoreRule::StoreIndexed:
    return checkIndexedStore(MI, Rule);
  case LoadStoreRule::Atomic:
    return checkAtomic(MI, Rule);
  }
}

//===----------------------------------------------------------------------===//
// How many components?
//===----------------------------------------------------------------------===//

void InstructionChecker::checkCount(const MachineInstr &MI, const ZGPUOprndInfo &Count) {
  if (Count.kind != ZGPUOprndInfo::IntImmediate)
    reportType(Count, "Integer Immediate");
  const bool IsPrefetch = MI.getOpcode() == ZGPU::PREFETCH;
  // A count of 0 is always wrong. PREFETCH takes 1 to 128, the others 1 to 4, both ends included.
  if (Count.Imm >= 1 && Count.Imm <= (IsPrefetch ? 128 : 4))
    return;
  report("LDSTClassVectorSizeError: ",
         Twine(Count.Imm) + (IsPrefetch ? ": prefetch datasize must be between 0, 128"
                                        : ": wrong vector size in LDST class. It must be < 4."));
}

// A1 forms don't go through checkCount, which wants an immediate operand; here the count is asked
// of LDSTInstrInfo. The range is the same, 1 to 4.
void InstructionChecker::checkA1Count(const MachineInstr &MI) {
  if (const unsigned Count = LDSTInstrInfo::getNumComponents(MI); Count < 1 || Count > 4)
    report("LDSTClassVectorSizeError: ",
           Twine(Count) + ": wrong vector size in LDST class. It must be < 4.");
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

void InstructionChecker::checkLoad(const MachineInstr &MI, const LoadStoreRule &Rule) {
  constexpr unsigned AnyAddress = WithOffset | WithoutBase;
  const ZGPUOprndInfo Result = getResult(MI), Address = getSource(MI, 0), Count = getSource(MI, 1);
  // Here the result is an address as well, so both operands go through checkAddress with the same
  // base kinds. Passing no instruction turns off its exception for bases in constants. The result
  // register and the count are not looked at.
  if (LDSTInstrInfo::isNonGPRDestTransfer(MI)) {
    checkAddress(Result, AnyAddress, Rule.Base, nullptr);
    checkAddress(Address, AnyAddress, Rule.Base, nullptr);
    return;
  }

  const bool IsVarying = LDSTInstrInfo::isLDLV(MI), IsA1Form = LDSTInstrInfo::isA1Form(MI);
  // A rule without data kinds means that the result operand must be absent, not just unused.
  if (!Rule.Data) {
    if (Result.kind != ZGPUOprndInfo::None)
      reportType(Result, "No Operand");
  } else {
    const bool MayBeUniform = Options.EnableLDGU && ZGPUInstrInfo::isGlobalMemoryRead(MI);
    const unsigned Components = ZGPUInstrInfo::getMemNumComponents(MI);
    // Components that nobody reads have no register.
    const bool HasAll = IsVarying || IsA1Form;
    // The last argument is the number of registers wanted, and 0 skips that test. Varying and A1
    // loads must have one for each component. For the rest the comparison yields 1 or 0: one
    // component needs exactly one register, while three components give 0 and any number passes.
    checkResultRegister(Result, Rule.Data | (MayBeUniform ? AnyUniform : 0), false,
                        HasAll ? Components : Components == 1);
  }

  constexpr unsigned SlotBits = 14;
  // The order of these tests matters. Varying loads with a slot number (14 bits, 0 to 16383) or a
  // register are settled first, so the LDLVi report sees just what those two left over.
  // ILOAD_NOREL takes the slot number alone, and the last branch keeps varying loads away from
  // checkAddress.
  if (IsVarying && Address.kind == ZGPUOprndInfo::IntImmediate)
    checkUnsignedImmediate(Address, SlotBits);
  else if (IsVarying && Address.kind == ZGPUOprndInfo::Register)
    checkSourceRegister(Address, Rule.Base, false);
  else if (MI.getOpcode() == ZGPU::LDLVi)
    reportType(Address, "Integer Immediate or GPR");
  else if (MI.getOpcode() == ZGPU::ILOAD_NOREL && Address.kind != ZGPUOprndInfo::IntImmediate)
    reportType(Address, "Integer Immediate");
  else if (MI.getOpcode() == ZGPU::ILOAD_NOREL)
    checkUnsignedImmediate(Address, SlotBits);
  else if (!IsVarying)
    checkAddress(Address, AnyAddress, Rule.Base, &MI);

  if (IsA1Form)
    checkA1Count(MI);
  else if (!IsVarying)
    checkCount(MI, Count);
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

void InstructionChecker::checkStore(const MachineInstr &MI, const LoadStoreRule &Rule) {
  if (LDSTInstrInfo::isA1Form(MI))
    checkA1Count(MI);
  else
    checkCount(MI, getSource(MI, 1));
  // In a store the data is source 0, and the address sits where other instructions have their
  // result.
  checkSourceRegister(getSource(MI, 0), Rule.Data, false);
  // The count of 0 leaves the number of address registers unchecked.
  if (LDSTInstrInfo::isSTOREc(MI)) // its registers are the address
    checkResultRegister(getResult(MI), Rule.Base, false, 0);
  else
    checkAddress(getResult(MI), WithOffset | WithoutBase, Rule.Base, &MI);
}

void InstructionChecker::checkIndexedStore(const MachineInstr &MI, const LoadStoreRule &Rule) {
  // The result must span exactly four registers, whatever the index is.
  checkResultRegister(getResult(MI), Rule.Data, false, 4);
  // WithoutBase is missing from the modes and the offset is a byte, so the address needs a base
  // register and an offset from 0 to 255.
  checkAddress(getSource(MI, 0), WithOffset, Rule.Base, &MI, /*HasByteOffset=*/true);
  constexpr unsigned IndexBits = 9;
  const ZGPUOprndInfo Index = getSource(MI, 1);
  // The index is a number from 0 to 511 or a register of the Source1 kinds, which can't be
  // relative.
  if (Index.kind == ZGPUOprndInfo::IntImmediate)
    checkUnsignedImmediate(Index, IndexBits);
  else if (Index.kind == ZGPUOprndInfo::Register)
    checkSourceRegister(Index, Rule.Source1, false);
  else
    reportType(Index, "Register or Integer Immediate");
}

//===----------------------------------------------------------------------===//
// Atomics
//===----------------------------------------------------------------------===//

void InstructionChecker::checkAtomic(const MachineInstr &MI, const LoadStoreRule &Rule) {
  const ZGPUOprndInfo Result = getResult(MI);
  requireRegister(Result);
  checkResultRegister(Result, Rule.Data, false, LDSTInstrInfo::is64BitAtomic(MI) ? 2 : 1);
  // With both modes in the set an offset may be there or not; NoOffset alone would make
  // checkAddress refuse any but 0.
  checkAddress(getSource(MI, 0), NoOffset | WithOffset, Rule.Base, nullptr);
  if (Rule.Source1) // increments have none
    checkSourceRegister(getSource(MI, 1), Rule.Source1, false);
}

} // namespace zgpu
