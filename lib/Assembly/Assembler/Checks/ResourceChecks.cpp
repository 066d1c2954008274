//===- ResourceChecks.cpp - Loads and stores through descriptors ----------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/ResourceOperands.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks instructions that reach memory through a resource descriptor: buffer loads and stores,
// atomics, constant loads, block accesses and queries. Each entry function at the end goes through
// runCheck, which obtains the instruction's fields and runs one of the public chains. A chain
// stops at its first failing step, and its steps share state: modifiers come first, then operands
// are resolved into Access, where later steps read them. Operands are indexed only after their
// count has been checked. Register operands that pass are also added to the program's footprint.
class ResourceCheck : AccessCheck<ResourceAccess> {
public:
  using AccessCheck::AccessCheck;

  // Unlike atomics and blocks, this chain does not demand a written datatype; it only limits which
  // datatypes go without .typed.
  bool checkBuffer() {
    return checkStart() && checkUntypedDatatype() && checkOperandCount(3) &&
           checkBufferData(Operands[0]) && checkCoordinates(Operands[1]) &&
           checkResourceDescriptor(A, Access, Operands[2], Descriptor.mnemonic);
  }
  bool checkAtomic() {
    return checkStart() && checkHasDatatype() && checkOperandCount(3) &&
           checkAtomicData(Operands[0]) && checkCoordinates(Operands[1]) &&
           checkResourceDescriptor(A, Access, Operands[2], Descriptor.mnemonic);
  }
  // The offset may be an immediate here, hence the final true. Flags on operand 1 are refused
  // before it is resolved, while those on operand 0 are handled by checkConstantDestination.
  bool checkConstants() {
    return checkStart() && checkOperandCount(3) && checkConstantDestination(Operands[0]) &&
           checkOperandHasNoFlags(A, Operands[1], Mnemonic, "Source 1") &&
           checkConstantOffset(A, Access, Operands[1], Descriptor.mnemonic, true) &&
           checkResourceDescriptor(A, Access, Operands[2], Descriptor.mnemonic);
  }

  // checkUniformDescriptor comes last because it reads Access.descriptor, which it expects
  // checkResourceDescriptor to have settled.
  bool checkBlock() {
    return checkStart() && checkHasDatatype() && checkBlockMode() && checkOperandCount(3) &&
           checkBlockData(Operands[0]) && checkUniformCoordinates(Operands[1]) &&
           checkResourceDescriptor(A, Access, Operands[2], Descriptor.mnemonic) &&
           checkUniformDescriptor(Operands[2]);
  }
  // A query has no coordinates, so the descriptor is operand 1 and only two operands are expected.
  bool checkQuery() {
    return checkStart() && checkQueryDatatype() && checkOperandCount(2) &&
           checkQueryDestination(Operands[0]) &&
           checkResourceDescriptor(A, Access, Operands[1], Descriptor.mnemonic);
  }

private:
  bool checkStart();
  bool checkUntypedDatatype();
  bool checkBufferData(const AsmOperand &Operand);
  bool checkHasDatatype();
  bool checkAtomicData(const AsmOperand &Operand);
  bool checkCoordinates(const AsmOperand &Operand);
  bool checkConstantDestination(const AsmOperand &Operand);
  bool checkConstantFile(const AsmOperand &Operand, RegisterFile File);
  bool checkBlockMode();
  bool checkBlockData(const AsmOperand &Operand);
  bool checkUniformCoordinates(const AsmOperand &Operand);
  bool checkUniformDescriptor(const AsmOperand &Operand);
  bool checkQueryDatatype();
  bool checkQueryDestination(const AsmOperand &Operand);
};

} // namespace

// Has to open every chain: it hands Fields and Access to checkResourceModifiers before later steps
// read the datatype, mode, length and dimension from them.
bool ResourceCheck::checkStart() {
  return applyInstructionFlags(A, Checked, Instruction) &&
         checkResourceModifiers(A, Fields, Access, Instruction, Descriptor);
}

/// Coordinates and offsets of half precision came with Oriole.
static bool checkCoordinatePrecision(SemanticAnalyzer &A, const ResourceAccess &Access,
                                     const AsmOperand &Operand, StringRef Mnemonic) {
  // Reads Access.coordinatePrecision, so callers must set it from their operand first. Full
  // precision passes on every generation.
  return Access.coordinatePrecision == Precision::Full ||
         A.errorUnlessSupported(SinceOriole, DiagnosticKind::IllegalSource, Operand.location,
                                "Source 1 of ", Mnemonic, " must be full-precision");
}

//===----------------------------------------------------------------------===//
// Buffers and images
//===----------------------------------------------------------------------===//

static bool isDatatype(Suffix Kind) {
  // The four suffixes named here count as datatypes whatever kind SuffixTable gives them.
  return SuffixTable[unsigned(Kind)].kind == SuffixKind::Datatype || Kind == Suffix::U8 ||
         Kind == Suffix::S8 || Kind == Suffix::U64 || Kind == Suffix::S64;
}

/// On Kite an untyped load has the type of its register.
bool ResourceCheck::checkUntypedDatatype() {
  LDSTDatatype Type = Fields.datatype;
  const bool IsFloat = Type == LDSTDatatype::F16 || Type == LDSTDatatype::F32;
  // Typed accesses take any datatype at this step. Without .typed, u16 and u32 always pass, and
  // f16 and f32 pass only before Loon, so the same f32 that is accepted on Kite is reported on
  // Loon.
  if (Access.typed || Type == LDSTDatatype::U16 || Type == LDSTDatatype::U32 ||
      (IsFloat && !A.isSince(Loon)))
    return true;
  // The report points at the datatype modifier, or at the whole instruction if none was written.
  // The loop does not stop early, so with several datatypes the last one is marked.
  SourceLocation Location = getInstructionRange(Instruction);
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers)
    if (isDatatype(Modifier.kind))
      Location = Modifier.location;
  // Of the remaining datatypes, u8 is accepted from Oriole on and the others are reported on every
  // generation.
  return A.reportUnlessSupported(
      Type == LDSTDatatype::U8 ? SinceOriole : Nowhere, DiagnosticKind::UnsupportedDataType,
      Location, Mnemonic, " without .typed only supports ",
      A.isSince(Oriole) ? "u8, u16, and u32" : "u16 and u32", " datatypes");
}

// The datatype decides the precision that the register must have, so Fields.datatype has to be
// settled before this runs.
bool ResourceCheck::checkBufferData(const AsmOperand &Operand) {
  Precision Needed = getDatatypePrecision(Fields.datatype);
  bool MayBeUniform = A.isSupported(Attributes.uniformDataArchitectures);
  std::string Text = "Destination of " + Mnemonic + " must be a " + getPrecisionName(Needed) +
                     " precision " + (MayBeUniform ? "GPR or uGPR" : "GPR");
  auto Refuse = [&] { return A.error(DiagnosticKind::IllegalDestination, Operand.location, Text); };
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return Refuse();
  // The destination is created first because the resolver writes through a reference to it. After
  // a failure it stays behind in Access, so the contents count only if the check returned true.
  RegisterRef &Result = Access.destination.emplace();
  if (!resolveRegisterOperand(A, Result, *Register, Operand.location))
    return false;
  if (Result.file == RegisterFile::UniformGPR && !MayBeUniform)
    return A.errorUnlessSupported(Attributes.uniformDataArchitectures,
                                  DiagnosticKind::IllegalDestination, Operand.location, Text);
  // r63.x resolves to the Dummy file and is therefore refused here. A kind without a precision is
  // refused too, since an empty optional never equals Needed.
  if ((Result.file != RegisterFile::GPR && Result.file != RegisterFile::UniformGPR) ||
      getKindInfo(Register->kind).precision != Needed)
    return Refuse();
  // The first component is counted by the footprint itself, so only length - 1 more are passed. A
  // length of 4 at r2.x starts at component 8 and needs 8 + 3 + 1 = 12.
  return trackRegisterFootprint(A, Result, Needed, Operand.location, Access.length - 1, "length");
}

bool ResourceCheck::checkCoordinates(const AsmOperand &Operand) {
  RegisterRole Role = {DiagnosticKind::IllegalSource, "Source 1 of " + Mnemonic};
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(Role.kind, Operand.location, Role.name, " must be a register");
  RegisterRef &Result = Access.coordinate.emplace<RegisterRef>();
  if (!resolveShortRegister(A, Result, *Register, Operand.location, Role))
    return false;
  // A kind that has no precision of its own is treated as full, so it needs no support for half
  // coordinates.
  Access.coordinatePrecision = getKindInfo(Register->kind).precision.value_or(Precision::Full);
  // The extra coordinate is added only when there is a nonzero dimension. With dimension 2 and
  // extraCoordinate, Further is 3, so coordinates that start at component 4 need 4 + 3 + 1 = 8;
  // without a dimension only the first component is counted.
  uint32_t Further = Access.dimension.value_or(0);
  if (Further && Attributes.extraCoordinate)
    ++Further;
  return checkCoordinatePrecision(A, Access, Operand, Mnemonic) &&
         trackRegisterFootprint(A, Result, Access.coordinatePrecision, Operand.location, Further,
                                "additional dimensions");
}

/// Atomics have their data and their result in the same registers.
bool ResourceCheck::checkAtomicData(const AsmOperand &Operand) {
  auto Refuse = [&] {
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a full GPR");
  };
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return Refuse();
  RegisterRef &Result = Access.destination.emplace();
  if (!resolveRegisterOperand(A, Result, *Register, Operand.location))
    return false;
  // The register must be full whatever the datatype is, unlike in checkBufferData, where the
  // datatype decides.
  if (Result.file != RegisterFile::GPR || getKindInfo(Register->kind).precision != Precision::Full)
    return Refuse();
  // A 64-bit datatype doubles the space from three components to six, of which the footprint adds
  // the first itself. At r1.x, component 4, u32 needs 4 + 2 + 1 = 7 and u64 needs 4 + 5 + 1 = 10.
  bool IsWide = Fields.datatype == LDSTDatatype::U64 || Fields.datatype == LDSTDatatype::S64;
  return trackRegisterFootprint(A, Result, Precision::Full, Operand.location, IsWide ? 5 : 2,
                                "additional count");
}

bool ResourceCheck::checkHasDatatype() {
  // Looks at the written modifiers and not at Fields.datatype, because the field alone does not
  // tell whether a datatype was given.
  return any_of(Instruction.modifiers,
                [](const AsmInstructionModifier &Modifier) { return isDatatype(Modifier.kind); }) ||
         A.error(DiagnosticKind::MissingDataTypeModifier, getInstructionRange(Instruction),
                 Mnemonic, " requires a datatype modifier");
}

//===----------------------------------------------------------------------===//
// Constant buffers
//===----------------------------------------------------------------------===//

bool ResourceCheck::checkConstantFile(const AsmOperand &Operand, RegisterFile File) {
  // The dummy register is settled before the other rules, because both of them would refuse it.
  // Where the generation supports it, it passes even for instructions with uniform data.
  if (File == RegisterFile::Dummy)
    return A.errorUnlessSupported(Attributes.destinationRuleSince,
                                  DiagnosticKind::IllegalDestination, Operand.location,
                                  "Destination of ", Mnemonic, " cannot be the dummy register");
  // With uniform data only a uGPR will do; otherwise a GPR and a uGPR are equally good.
  if (Attributes.uniformData)
    return File == RegisterFile::UniformGPR ||
           A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a full uGPR");
  return File == RegisterFile::GPR || File == RegisterFile::UniformGPR ||
         A.error(DiagnosticKind::IllegalDestination, Operand.location, Mnemonic,
                 " destination must be a GPR",
                 A.isSupported(Attributes.destinationRuleSince) ? " or the dummy register" : "");
}

bool ResourceCheck::checkConstantDestination(const AsmOperand &Operand) {
  // The location is that of the first flag, so further flags are not reported separately.
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalDestinationFlag, Operand.modifiers.front().location,
                   "Destination of ", Mnemonic, " does not support any flags");
  const auto *Register = Operand.getAs<AsmRegister>();
  auto Refuse = [&](const char *Text) {
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, Text);
  };
  if (!Register)
    return Refuse(" must be a full register");
  RegisterRef &Result = Access.destination.emplace();
  // The file is judged before the precision, so a half register of a wrong file gets the message
  // about the file.
  if (!resolveRegisterOperand(A, Result, *Register, Operand.location) ||
      !checkConstantFile(Operand, Result.file))
    return false;
  // Comparing with Half, instead of asking for Full, lets a kind without a precision through.
  if (getKindInfo(Register->kind).precision == Precision::Half)
    return Refuse(Attributes.uniformData ? " must be a full uGPR" : " must be a full register");
  // Only a GPR destination raises the footprint here; uGPRs and the dummy register pass through
  // without being counted.
  return trackRegisterFootprint(A, Result, Precision::Full, Operand.location, Access.length - 1,
                                "length count");
}

// Resolves the offset into Access.coordinate, which holds either a small immediate or a register.
// TakesImmediate decides both whether an immediate is accepted and what the error text offers.
bool checkConstantOffset(SemanticAnalyzer &A, ResourceAccess &Access, const AsmOperand &Operand,
                         const char *Mnemonic, bool TakesImmediate) {
  auto Refuse = [&] {
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 1 of ", Mnemonic,
                   TakesImmediate ? " must be a GPR, uGPR, or an 8-bit unsigned integer immediate"
                                  : " must be a GPR or uGPR");
  };
  const auto *Register = Operand.getAs<AsmRegister>();
  // If immediates are not taken, the pointer stays null and an immediate operand ends in the last
  // branch, with the text that names registers only.
  const auto *Immediate = TakesImmediate ? Operand.getAs<AsmImmediate>() : nullptr;
  if (Immediate) {
    const auto *Value = std::get_if<int64_t>(&Immediate->value);
    // Values that are not integers are refused along with those outside 0 to 255. The range has to
    // be tested before the cast below, which would turn 256 into 0.
    if (!Value || *Value < 0 || *Value > UINT8_MAX)
      return Refuse();
    Access.coordinate = uint8_t(*Value);
    Access.coordinatePrecision = Immediate->precision;
  } else if (Register) {
    RegisterRef &Result = Access.coordinate.emplace<RegisterRef>();
    if (!resolveRegisterOperand(A, Result, *Register, Operand.location))
      return false;
    if (Result.file != RegisterFile::GPR && Result.file != RegisterFile::UniformGPR)
      return Refuse();
    Access.coordinatePrecision = getKindInfo(Register->kind).precision.value_or(Precision::Full);
  } else {
    return Refuse();
  }
  // This is null after an immediate, which occupies no register and so skips the footprint. The
  // precision rule covers both forms: a half immediate needs Oriole just as a half register does.
  const auto *Result = std::get_if<RegisterRef>(&Access.coordinate);
  return checkCoordinatePrecision(A, Access, Operand, Mnemonic) &&
         (!Result ||
          trackRegisterFootprint(A, *Result, Access.coordinatePrecision, Operand.location));
}

//===----------------------------------------------------------------------===//
// Blocks, which all fibers load or store together
//===----------------------------------------------------------------------===//

bool ResourceCheck::checkBlockMode() {
  // The remainder by 4 picks out the allowed modes: 0, 1, 4 and 5 give 0 or 1, while 6 gives 2 and
  // is reported.
  if (Access.mode % 4 < 2)
    return true;
  // The result is dereferenced for its location, so a mode with remainder 2 or 3 must come from a
  // Mode modifier in the instruction.
  const auto Mode = find_if(Instruction.modifiers, [](const AsmInstructionModifier &Modifier) {
    return SuffixTable[unsigned(Modifier.kind)].kind == SuffixKind::Mode;
  });
  return A.report(DiagnosticKind::UnsupportedSrc2Mode, Mode->location, Mnemonic,
                  " only supports src2 modes 0, 1, 4, and 5 (immediate and uniform modes)");
}

bool ResourceCheck::checkBlockData(const AsmOperand &Operand) {
  const Precision Data = getDatatypePrecision(Fields.datatype);
  const RegisterFile Needed = Attributes.uniformData ? RegisterFile::UniformGPR : RegisterFile::GPR;
  const std::string Kind =
      formatMessage(getPrecisionName(Data), Attributes.uniformData ? " uGPR" : " GPR");
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a ", Kind);
  RegisterRef &Result = Access.destination.emplace();
  if (!resolveShortRegister(A, Result, *Register, Operand.location,
                            {DiagnosticKind::IllegalDestination, "Destination of " + Mnemonic}))
    return false;
  // A wrong file is reported and not refused outright: if the report returns true, the check goes
  // on with the register as written.
  if (Result.file != Needed && !A.report(DiagnosticKind::UnsupportedDestination, Operand.location,
                                         "Destination of ", Mnemonic, " must be a ", Kind))
    return false;
  // Precision is compared only for GPR data; with uniform data a difference is not reported. The
  // footprint below goes by the datatype's precision, not by the register's.
  if (!Attributes.uniformData && getKindInfo(Register->kind).precision != Data &&
      !A.report(DiagnosticKind::UnexpectedOperandPrecision, Operand.location, "Destination of ",
                Mnemonic, " must be a  ", Kind))
    return false;
  return trackRegisterFootprint(A, Result, Data, Operand.location, Access.length, "vector length");
}

bool ResourceCheck::checkUniformCoordinates(const AsmOperand &Operand) {
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 1 of ", Mnemonic,
                   " must be a  full uGPR");
  RegisterRef &Result = Access.coordinate.emplace<RegisterRef>();
  if (!resolveRegisterOperand(A, Result, *Register, Operand.location))
    return false;
  // The precision has to be stored before checkCoordinatePrecision reads it. That test runs ahead
  // of the file test, so before Oriole a half register gets the precision error first.
  Access.coordinatePrecision = getKindInfo(Register->kind).precision.value_or(Precision::Full);
  if (!checkCoordinatePrecision(A, Access, Operand, Mnemonic))
    return false;
  // Only a uGPR passes, and uGPRs are not part of the footprint, so nothing is tracked here.
  return Result.file == RegisterFile::UniformGPR ||
         A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 1 of ", Mnemonic,
                 " must be a ", A.isSince(Oriole) ? "" : "full ", "uGPR");
}

bool ResourceCheck::checkUniformDescriptor(const AsmOperand &Operand) {
  // The pointer is null when the descriptor is not held as a register. That is fine in modes 0 and
  // 4, but modes 1 and 5 leave remainder 1 and then require a uGPR.
  const auto *Register = std::get_if<RegisterRef>(&Access.descriptor);
  return Access.mode % 4 != 1 || (Register && Register->file == RegisterFile::UniformGPR) ||
         A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 2 of ", Mnemonic,
                 " must be a uGPR when using src2 modes 1 and 5 (uniform modes)");
}

//===----------------------------------------------------------------------===//
// What a descriptor says
//===----------------------------------------------------------------------===//

bool ResourceCheck::checkQueryDatatype() {
  if (any_of(Instruction.modifiers,
             [](const AsmInstructionModifier &Modifier) { return isDatatype(Modifier.kind); }))
    return true;
  // The default is stored before the report, so that it is in place if the report lets the check
  // continue.
  Fields.datatype = LDSTDatatype::U32;
  return A.report(DiagnosticKind::UseOfDefaultDatatype, getInstructionRange(Instruction),
                  "Datatype modifier for ", Mnemonic, " is missing (will default to u32)");
}

bool ResourceCheck::checkQueryDestination(const AsmOperand &Operand) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalDestinationFlag, Operand.modifiers.front().location,
                   "Destination of ", Mnemonic, " does not support any flags");
  const auto *Register = Operand.getAs<AsmRegister>();
  // The precision comes from the kind alone, so it can be tested before the register is resolved.
  if (!Register || getKindInfo(Register->kind).precision == Precision::Half)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a full-precision register");
  RegisterRef &Result = Access.destination.emplace();
  if (!resolveRegisterOperand(A, Result, *Register, Operand.location))
    return false;
  // The dummy register returns here on every generation: accepted where the rule allows it,
  // otherwise with an error. It never reaches the footprint.
  if (Result.file == RegisterFile::Dummy)
    return A.errorUnlessSupported(Attributes.destinationRuleSince,
                                  DiagnosticKind::IllegalDestination, Operand.location, Mnemonic,
                                  " destination must be a GPR");
  // A uGPR is refused here, although a constant load without uniform data would accept it.
  if (Result.file != RegisterFile::GPR)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, Mnemonic,
                   " destination must be a GPR",
                   A.isSupported(Attributes.destinationRuleSince) ? " or the dummy register" : "");

  // The answer has up to three components, of which the text names the first.
  const uint32_t FurtherRegisters = Checked.opcode == Opcode::RESINFO     ? 2
                                    : Checked.opcode == Opcode::RESLAYOUT ? 0
                                                                          : 1;
  // RESINFO at r1.x, component 4, needs 4 + 2 + 1 = 7, RESLAYOUT needs 5 and the other queries
  // need 6.
  return trackRegisterFootprint(A, Result, Precision::Full, Operand.location, FurtherRegisters,
                                "additional count");
}

//===----------------------------------------------------------------------===//
// The instructions
//===----------------------------------------------------------------------===//

/// Old texts have the k of ldib.k and ldc.k somewhere behind the mnemonic. Returns its place.
static const SourceLocation *findOldConstantForm(const AsmInstruction &Instruction, Opcode Op) {
  // The opcode must match first, so that a .k on another instruction is not taken for the old
  // form.
  if (MnemonicTable[Instruction.mnemonic].opcode != Op)
    return nullptr;
  // The returned pointer refers into the instruction's own modifiers and is valid only as long as
  // they are. Null means that the instruction is not in the old form.
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers)
    if (Modifier.kind == Suffix::K)
      return &Modifier.location;
  return nullptr;
}

// Check selects the chain to run, which lets all the instructions share the same start.
static bool runCheck(SemanticAnalyzer &A, CheckedInstruction &Checked,
                     const AsmInstruction &Instruction, bool (ResourceCheck::*Check)()) {
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  // A null Fields ends the check before anything is dereferenced. The ResourceCheck is a temporary
  // that lasts just for this call, so results have to be left in Checked, Fields or what they
  // refer to.
  return Fields && (ResourceCheck(A, Checked, *Fields, Instruction).*Check)();
}

bool checkBufferInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                            const AsmInstruction &Instruction) {
  // The old form is looked for first because it belongs to another opcode: ldib.1.k is checked as
  // LDIB_K and never runs the buffer chain. If the report returns false, the load is not checked
  // any further.
  if (const SourceLocation *Location = findOldConstantForm(Instruction, Opcode::LDIB))
    return A.report(DiagnosticKind::DeprecatedSyntax, *Location,
                    "Use of .k as a modifier (e.g. ldib.1.k) is deprecated; use ldib.k instead "
                    "(e.g. ldib.k.1)") &&
           checkConstantFileLoad(A, Checked, Instruction, Opcode::LDIB_K);
  return runCheck(A, Checked, Instruction, &ResourceCheck::checkBuffer);
}

bool checkBufferAtomicInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                  const AsmInstruction &Instruction) {
  return runCheck(A, Checked, Instruction, &ResourceCheck::checkAtomic);
}

bool checkConstantLoadInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                  const AsmInstruction &Instruction) {
  // As for ldib, an old ldc.1.k is reported and then checked as LDC_K, so the constant buffer
  // rules are not applied to it.
  if (const SourceLocation *Location = findOldConstantForm(Instruction, Opcode::LDC))
    return A.report(DiagnosticKind::DeprecatedSyntax, *Location,
                    "Use of .k as a modifier (e.g. ldc.1.k) is deprecated; use ldc.k instead (e.g. "
                    "ldc.k.1)") &&
           checkConstantFileLoad(A, Checked, Instruction, Opcode::LDC_K);
  return runCheck(A, Checked, Instruction, &ResourceCheck::checkConstants);
}

bool checkBlockInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                           const AsmInstruction &Instruction) {
  return runCheck(A, Checked, Instruction, &ResourceCheck::checkBlock);
}

bool checkResourceQueryInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                   const AsmInstruction &Instruction) {
  return runCheck(A, Checked, Instruction, &ResourceCheck::checkQuery);
}

} // namespace zgpu::assembly
