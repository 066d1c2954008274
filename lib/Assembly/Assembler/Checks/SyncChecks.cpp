//===- SyncChecks.cpp - Barriers, fences, caches and queues ---------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks one synchronization instruction and fills its SyncFields. Flags, modifiers, defaults and
// operands are handled in that order, and the first step that returns false ends the check. What
// an instruction may or must carry comes from the SYNCAttributes of its opcode, so one class
// serves barriers, fences, cache and queue instructions. Most modifiers write into optional
// fields, where a filled field also shows that the modifier was given, and complete() then demands
// or supplies what is still empty.
class SyncCheck {
public:
  // Mnemonic and Attributes are looked up from Checked.opcode, so the opcode has to be settled
  // before this is built.
  SyncCheck(SemanticAnalyzer &A, CheckedInstruction &Checked, SyncFields &Fields,
            const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<SYNCAttributes>()) {}

  // complete() must follow checkModifiers(): a default filled in earlier would look like a
  // modifier already given and draw a complaint about a repeat.
  bool check() { return checkFlags() && checkModifiers() && complete() && checkOperands(); }

private:
  bool checkFlags();
  bool checkModifiers();
  bool checkModifier(const AsmInstructionModifier &Modifier);
  bool checkVgsType(const AsmInstructionModifier &Modifier, uint32_t Type);
  bool checkImmediateVgsType(const AsmInstructionModifier &Modifier, uint32_t Type);
  bool checkNumber(const AsmInstructionModifier &Modifier);
  bool complete();
  bool checkOperands();
  bool checkImmediate(const AsmOperand &Operand);

  bool refuse(const AsmInstructionModifier &Modifier, const char *Text) {
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support ", Text);
  }
  // The result of checkSpecifiedOnce decides about a repeat. Where it lets one pass, the later
  // modifier wins, as the field is simply overwritten.
  bool once(bool GivenBefore, const AsmInstructionModifier &Modifier, const char *Name) {
    return checkSpecifiedOnce(A, GivenBefore, DiagnosticKind::OverridingModifier, Modifier.location,
                              Name, " modifier");
  }
  /// A modifier with one value, for instructions that take its kind.
  bool set(std::optional<uint32_t> &Field, uint32_t Value, bool IsAllowed,
           const AsmInstructionModifier &Modifier, const char *Name, const char *Refusal) {
    // A repeat is looked at before the permission, and the field is written only when both tests
    // pass.
    if (!once(Field.has_value(), Modifier, Name))
      return false;
    if (!IsAllowed)
      return refuse(Modifier, Refusal);
    Field = Value;
    return true;
  }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  SyncFields &Fields;
  const AsmInstruction &Instruction;
  ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
  const SYNCAttributes &Attributes;
  // Kept apart from read and write so that complete() knows whether it has to turn both on.
  bool HasAccess = false; ///< r, w or rw was given
};

} // namespace

bool SyncCheck::checkFlags() {
  // (ss) has a field of its own in SyncFields, while the other flags are applied to the checked
  // instruction. The first refused flag ends the walk.
  return all_of(Instruction.prefixes, [&](const AsmPrefix &Flag) {
    return Flag.kind == Prefix::SS ? setInstructionFlag(A, Fields.ss, Flag, "(ss)")
                                   : applyInstructionFlag(A, Checked, Flag);
  });
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool SyncCheck::checkModifiers() {
  return all_of(Instruction.modifiers,
                [&](const AsmInstructionModifier &Modifier) { return checkModifier(Modifier); });
}

bool SyncCheck::checkModifier(const AsmInstructionModifier &Modifier) {
  // These three wrappers fix the field, the permission and the wording, so a case below only has
  // to name its value.
  auto MemoryLayer = [&](uint32_t Value) {
    return set(Fields.memoryLayer, Value, Attributes.allowsMemoryLayer, Modifier, "Memory layer",
               "memory layer modifiers");
  };
  auto SleepPeriod = [&](uint32_t Value) {
    return set(Fields.sleepPeriod, Value, Attributes.requiresSleepPeriod, Modifier, "Sleep period",
               "sleep period modifiers");
  };
  auto CacheLevel = [&](uint32_t Value) {
    return set(Fields.cacheLevel, Value, Attributes.requiresCacheLevel, Modifier, "Cache level",
               "cache level modifiers");
  };

  switch (Modifier.kind) {
  case Suffix::G:
    return MemoryLayer(1);
  case Suffix::L: // long for sleep, local for the others
    // The attributes tell the two meanings apart: sleep period 1 or memory layer 0. With neither
    // attribute the general refusal is used, not the one about memory layers.
    if (Attributes.requiresSleepPeriod)
      return SleepPeriod(1);
    return Attributes.allowsMemoryLayer ? MemoryLayer(0) : refuse(Modifier, "given modifier");
  case Suffix::S:
    return SleepPeriod(0);
  case Suffix::R:
  case Suffix::W:
  case Suffix::RW:
    if (!once(HasAccess, Modifier, "Read/Write"))
      return false;
    if (!Attributes.allowsReadWrite)
      return refuse(Modifier, "read/write modifiers");
    HasAccess = true;
    // r gives read without write, w the reverse, and rw passes both tests.
    Fields.read = Modifier.kind != Suffix::W;
    Fields.write = Modifier.kind != Suffix::R;
    return true;
  case Suffix::SHR:
    return CacheLevel(0);
  case Suffix::ALL:
    return CacheLevel(1);
  case Suffix::ACK:
    // ack doubles as the mark that the modifier was given, so a second one is noticed without
    // extra state.
    if (!once(Fields.ack, Modifier, "ACK"))
      return false;
    Fields.ack = true;
    return Attributes.allowsAck || refuse(Modifier, "ACK modifier");
  case Suffix::VGPR:
    // Type 0 needs two permissions, this one and allowsVgsType inside checkVgsType.
    return Attributes.allowsVgprVgsType ? checkVgsType(Modifier, 0)
                                        : refuse(Modifier, "VGPR modifier");
  case Suffix::TEX:
    return checkVgsType(Modifier, 1);
  case Suffix::LOAD:
    return checkVgsType(Modifier, 2);
  case Suffix::IMMTEX:
    return checkImmediateVgsType(Modifier, 3);
  case Suffix::IMMLOAD:
    return checkImmediateVgsType(Modifier, 4);
  case Suffix::NUMBER:
    return checkNumber(Modifier);
  default:
    return refuse(Modifier, "given modifier");
  }
}

bool SyncCheck::checkVgsType(const AsmInstructionModifier &Modifier, uint32_t Type) {
  return set(Fields.vgsType, Type, Attributes.allowsVgsType, Modifier, "VGS type",
             "VGS type modifiers");
}

bool SyncCheck::checkImmediateVgsType(const AsmInstructionModifier &Modifier, uint32_t Type) {
  // The immediate types depend on the architecture and not on allowsVgsType, so set() does not
  // fit. They still share the field with the other types, so .tex followed by .immtex counts as a
  // repeat.
  if (!once(Fields.vgsType.has_value(), Modifier, "VGS type") ||
      !A.reportUnlessSupported(Attributes.immediateVgsTypeArchitectures,
                               DiagnosticKind::UnsupportedModifier, Modifier.location, Mnemonic,
                               " does not support immediate VGS type modifier"))
    return false;
  Fields.vgsType = Type;
  return true;
}

/// The first number of avgs.s is its credit. All others name a block.
bool SyncCheck::checkNumber(const AsmInstructionModifier &Modifier) {
  constexpr unsigned Limit = 4;
  // Once the credit is filled, the next number goes on to the block id, and a third is a repeat.
  // The numbers 2 and 1 thus give credit 2 and block 1. Without a credit, 2 is the block id and 1
  // is already the repeat.
  if (Attributes.allowsVgsCredit && !Fields.vgsCredit) {
    Fields.vgsCredit = uint32_t(Modifier.value);
    // 3 passes and 4 is an error. The test reads Modifier.value itself and not the 32-bit copy
    // just stored.
    return Modifier.value < Limit || A.error(DiagnosticKind::OutOfRangeVGSNum, Modifier.location,
                                             "VGS credit number must be in the range [0-3]");
  }
  if (!once(Fields.blockId.has_value(), Modifier, "Block id") ||
      !A.reportUnlessSupported(Attributes.blockIdArchitectures, DiagnosticKind::UnsupportedBlockId,
                               Modifier.location, Mnemonic, " does not support block id modifier"))
    return false;
  Fields.blockId = uint32_t(Modifier.value);
  return Modifier.value < Limit || A.error(DiagnosticKind::OutOfRangeBlockId, Modifier.location,
                                           "Block id must be in the range [0-3]");
}

/// What has to be there, and what holds when nothing is said.
bool SyncCheck::complete() {
  // Sleep period and cache level have no default, so leaving out a required one is an error.
  if (Attributes.requiresSleepPeriod && !Fields.sleepPeriod)
    return A.error(DiagnosticKind::MissingSleepPeriod, getInstructionRange(Instruction), Mnemonic,
                   " requires a sleep period modifier (.s or .l)");
  if (Attributes.requiresCacheLevel && !Fields.cacheLevel)
    return A.error(DiagnosticKind::MissingCacheLevel, getInstructionRange(Instruction), Mnemonic,
                   " requires a cache level modifier (.shr or .all)");
  // Runs after the test above and replaces whatever level a modifier has set.
  if (Attributes.fixedCacheLevel)
    Fields.cacheLevel = Attributes.fixedCacheLevel;
  // The same value that .g sets.
  if (Attributes.allowsMemoryLayer && !Fields.memoryLayer)
    Fields.memoryLayer = 1;
  if (Attributes.allowsReadWrite && !HasAccess)
    Fields.read = Fields.write = true;
  // On architectures without block ids the field stays empty instead of becoming 0.
  if (!Fields.blockId && A.isSupported(Attributes.blockIdArchitectures))
    Fields.blockId = 0;
  return true;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool SyncCheck::checkOperands() {
  // Operands[0] is read only when the list is not empty, because || stops at a true left side.
  if (!Attributes.hasImmediateOperand)
    return Operands.empty() || A.error(DiagnosticKind::IncorrectOperandCount, Operands[0].location,
                                       Mnemonic, " does not have any operands");
  if (Operands.size() != 1)
    return A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction),
                   Mnemonic, " expects 1 operand but ", Operands.size(), " were provided");
  return checkImmediate(Operands[0]);
}

/// A number of four bits, which the hardware reads with a sign.
bool SyncCheck::checkImmediate(const AsmOperand &Operand) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalSourceFlag, Operand.modifiers[0].location, "Source of ",
                   Mnemonic, " does not support any flags");
  const std::optional<uint32_t> Value = getUInt32Literal(Operand);
  if (!Value)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source of ", Mnemonic,
                   " must be an integer immediate");
  // Bit 3 becomes the sign: 7 stays 7, 8 becomes -8 and 15 becomes -1. Of a larger value only the
  // low four bits count, so 23 gives 7.
  const int32_t Cut = SignExtend32<4>(*Value);
  Fields.immediate = uint32_t(Cut);
  // 8 to 15 pass without a report although they are stored as negative numbers. From 16 on bits
  // are lost, so 24 is reported as truncated to -8.
  return *Value < 16 ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Immediate source of ",
                  Mnemonic, " must fit in 4 unsigned bits (will be truncated to ", Cut, ")");
}

bool checkSyncInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  // A null result ends the check with false before the pointer is dereferenced.
  auto *Fields = beginCheck<SyncFields>(A, Checked, Instruction);
  return Fields && SyncCheck(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
