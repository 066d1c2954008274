//===- AtomicChecks.cpp - Atomics on memory -------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/MemoryOperands.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks one atomic instruction and fills its AtomicAccess record as it goes. The modifiers are
// read first, since they settle the memory space, the layer and the datatype, and the operand
// checks depend on all three. Modifier order matters too: a layer is only accepted once a memory
// type has been seen. After the modifiers, missing ones are reported or defaulted, the operands
// are counted, and destination, address and data are resolved in that order. The first step that
// returns false ends the chain.
class AtomicCheck : AccessCheck<AtomicAccess> {
public:
  using AccessCheck::AccessCheck;

  // The count is tested before Operands is indexed: two operands when the instruction takes no
  // data, otherwise three. checkRequiredModifiers has to run before the operand checks, because it
  // stores Fields.datatype and the default layer that they read.
  bool check() {
    return checkFlags() && checkModifiers() && checkRequiredModifiers() &&
           checkOperandCount(Attributes.dataSourceCount == 0 ? 2 : 3) &&
           checkDestination(Operands[0]) && checkAddress(Operands[1]) && checkData();
  }

private:
  bool checkFlags();
  bool checkModifiers();
  bool checkSpace(const AsmInstructionModifier &Modifier, MemorySpace Space);
  bool checkLayer(const AsmInstructionModifier &Modifier);
  bool checkRequiredModifiers();
  bool checkDestination(const AsmOperand &Operand);
  bool checkAddress(const AsmOperand &Operand);
  bool checkData();

  // The bool becomes a count: 1 for the 64-bit datatypes, whose value takes a second register, and
  // 0 for the rest. It is valid only after checkRequiredModifiers has set Fields.datatype.
  uint32_t getFurtherRegisters() const {
    return Fields.datatype == LDSTDatatype::U64 || Fields.datatype == LDSTDatatype::S64;
  }

  // Stays empty until a datatype modifier is accepted, which is how checkRequiredModifiers notices
  // that none was written.
  std::optional<LDSTDatatype> Datatype;
  SourceLocation DatatypeLocation;
  // Serves both as the mark that a memory type was given and as the place to point at when the
  // layer is missing.
  std::optional<SourceLocation> SpaceLocation;
  // Needed beside Access.gpuLayer, where false can mean either a written soc or no layer at all.
  bool HasLayer = false;
};

} // namespace

bool AtomicCheck::checkFlags() { return applyInstructionFlags(A, Checked, Instruction); }

//===----------------------------------------------------------------------===//
// Which memory
//===----------------------------------------------------------------------===//

bool AtomicCheck::checkSpace(const AsmInstructionModifier &Modifier, MemorySpace Space) {
  if (!checkSpecifiedOnce(A, SpaceLocation.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "Memory type"))
    return false;
  Access.memory = Space;
  // Starts without the GPU layer. Local memory keeps this value; for the others checkLayer or the
  // default in checkRequiredModifiers decides.
  Access.gpuLayer = false;
  SpaceLocation = Modifier.location;
  return true;
}

bool AtomicCheck::checkLayer(const AsmInstructionModifier &Modifier) {
  if (!checkSpecifiedOnce(A, HasLayer, DiagnosticKind::OverridingModifier, Modifier.location,
                          "Memory layer"))
    return false;
  // Whether a layer is allowed depends on the memory space, so the space must already be known
  // here. With the layer in front of g, this fails even though g follows.
  if (!SpaceLocation)
    return A.error(DiagnosticKind::MissingMemTypeModifier, Modifier.location,
                   "Memory layer must be specified after memory type modifier (only supports "
                   "global memory (g)",
                   A.isSince(Loon) ? " and generic memory (gen)" : "", ")");
  if (Access.memory == MemorySpace::Local)
    return A.error(DiagnosticKind::IllegalMemoryLayer, Modifier.location,
                   "Memory layer cannot be used with local memory (l), only with global memory (g)",
                   A.isSince(Loon) ? " and generic memory access (gen)" : "");
  HasLayer = true;
  Access.gpuLayer = Modifier.kind == Suffix::GPU;
  // Global memory takes a layer on every architecture. Generic memory takes one only since Loon,
  // so there the architecture decides the result.
  return Access.memory != MemorySpace::Generic ||
         A.errorUnlessSupported(SinceLoon, DiagnosticKind::IllegalMemoryLayer, Modifier.location,
                                "Memory layer cannot be specified for generic memory access");
}

bool AtomicCheck::checkModifiers() {
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers) {
    bool IsFine;
    switch (Modifier.kind) {
    case Suffix::L:
      IsFine = checkSpace(Modifier, MemorySpace::Local);
      break;
    case Suffix::G:
      IsFine = checkSpace(Modifier, MemorySpace::Global);
      break;
    case Suffix::GEN:
      IsFine = checkSpace(Modifier, MemorySpace::Generic);
      break;
    case Suffix::GPU:
    case Suffix::SOC:
      IsFine = checkLayer(Modifier);
      break;
    default:
      // Whatever is neither a memory type nor a layer goes to the shared datatype check, which
      // gets Datatype to fill.
      IsFine = checkLdstDatatypeModifier(A, Datatype, Modifier, Descriptor);
      DatatypeLocation = Modifier.location;
    }
    if (!IsFine)
      return false;
  }
  return true;
}

bool AtomicCheck::checkRequiredModifiers() {
  SourceLocation Range = getInstructionRange(Instruction);
  if (!Datatype)
    return A.error(DiagnosticKind::MissingDataTypeModifier, Range, Mnemonic,
                   " requires a datatype modifier");
  // The copy lets getFurtherRegisters and the address check read the datatype from the record.
  Fields.datatype = *Datatype;
  if (!SpaceLocation)
    return A.error(DiagnosticKind::MissingMemTypeModifier, Range, Mnemonic,
                   " require a memory type modifier (one of l, g, or gen)");

  // Some instructions take u64 only with global memory up to a certain architecture. The range is
  // open at its lower end and stops at Limit. Limit is tested before the range is asked, because
  // an empty one would leave the range open at both ends, and because the message dereferences it.
  // If report returns true, the check goes on.
  auto Limit = Attributes.u64GlobalOnlyUntil;
  ArchitectureRange WithLimit = {std::nullopt, Limit};
  if (Datatype == LDSTDatatype::U64 && Limit && Access.memory != MemorySpace::Global &&
      A.isSupported(WithLimit) &&
      !A.report(DiagnosticKind::UnsupportedDataType, DatatypeLocation, "In ",
                getArchitectureName(*Limit), " and earlier, ", Mnemonic,
                " only supports u64 with global memory"))
    return false;
  // Local memory has no layer, and a written layer must not be replaced by the default below.
  if (Access.memory == MemorySpace::Local || HasLayer)
    return true;
  Access.gpuLayer = true;
  // Before Loon a layer can't be written for generic memory, so the GPU default is taken silently
  // there. For global memory, or since Loon, its absence is reported at the memory type.
  const bool CanBeSpecified = Access.memory == MemorySpace::Global || A.isSince(Loon);
  return !CanBeSpecified ||
         A.report(DiagnosticKind::MissingMemoryLayer, *SpaceLocation,
                  "Memory layer should be specified (will default to GPU)");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool AtomicCheck::checkDestination(const AsmOperand &Operand) {
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register || getKindInfo(Register->kind).precision == Precision::Half)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a full register");
  // Must come before the tests below, which read the register file that it resolves.
  if (!resolveRegisterOperand(A, Access.destination, *Register, Operand.location))
    return false;

  // The soc always sends a result back.
  bool CanDrop = Access.memory == MemorySpace::Local || Access.gpuLayer;
  // Only local memory and the GPU layer let the result be dropped, and only since Loon. With g and
  // soc the list is Nowhere, so the dummy register is refused on every architecture.
  ArchitectureList DummySince = CanDrop ? SinceLoon : Nowhere;
  // The dummy register returns here and is not counted in the footprint.
  if (Access.destination.file == RegisterFile::Dummy)
    return A.errorUnlessSupported(DummySince, DiagnosticKind::IllegalDestination, Operand.location,
                                  Mnemonic, " destination must be a GPR");
  if (Access.destination.file != RegisterFile::GPR)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, Mnemonic,
                   " destination must be a GPR",
                   A.isSupported(DummySince) ? " or the dummy register" : "");
  // A 64-bit result in r2.x also counts r2.y, as one further component.
  return trackRegisterFootprint(A, Access.destination, Precision::Full, Operand.location,
                                getFurtherRegisters(), "additional count");
}

bool AtomicCheck::checkAddress(const AsmOperand &Operand) {
  const auto *Address = Operand.getAs<AsmMemoryAddress>();
  // An address without a kind in front of the bracket fits any memory space. A written kind must
  // agree with the memory type modifier.
  if (!Address || (Address->kind && getKindInfo(*Address->kind).memorySpace != Access.memory)) {
    const char *Name = Access.memory == MemorySpace::Local ? "local memory (e.g. l[r0.x + 0])"
                       : Access.memory == MemorySpace::Global
                           ? "global memory (.e.g g[r0.x + 0])"
                           : "generic memory (.e.g gen[r0.x + 0])";
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 0 of ", Mnemonic,
                   " must be", Name);
  }
  if (!Address->base || Address->offsetRegister || Address->shift)
    return A.error(DiagnosticKind::IllegalMemory, Operand.location, "Memory operand of ", Mnemonic,
                   " must have base register and optional immediate offset (e.g. [r0.x + 0])");
  MemoryAddress Result;
  // The form admits a base and an immediate only, in line with the test above.
  if (!checkMemoryOperand(A, Result, MemoryAddressForm::BaseImmediate, *Address, Operand.location,
                          Fields.datatype))
    return false;
  Access.base = *Result.base;
  Access.offset = Result.offset;
  return true;
}

bool AtomicCheck::checkData() {
  // Access.data stays empty here. Operands[2] doesn't exist in this case, since check() asked for
  // two operands.
  if (Attributes.dataSourceCount == 0)
    return true;
  const AsmOperand &Operand = Operands[2];
  RegisterRole Role = {DiagnosticKind::IllegalSource, "Source 1 of " + Mnemonic};
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(Role.kind, Operand.location, Role.name, " must be a register");
  // Behind the new value stands the one that is compared.
  const unsigned NumValues = Checked.opcode == Opcode::ATOMIC_CMPXCHG ? 2 : 1;
  // The register is created inside the optional first, so that the calls below fill it in place.
  RegisterRef &Data = Access.data.emplace();
  // The extent is the number of components behind the first one. A 32-bit atomic with one value
  // gives 1 * 1 - 1 = 0. ATOMIC_CMPXCHG with u64 gives 2 * 2 - 1 = 3, so data at r1.x counts r1.x
  // to r1.w.
  return resolveShortRegister(A, Data, *Register, Operand.location, Role) &&
         checkRegisterPrecision(A, *Register, Precision::Full, Operand.location, Role) &&
         trackRegisterFootprint(A, Data, Precision::Full, Operand.location,
                                NumValues * (1 + getFurtherRegisters()) - 1, "additional count");
}

bool checkAtomicInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                            const AsmInstruction &Instruction) {
  // Fields is null after an error that has already been reported, and the && below then skips the
  // check.
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  return Fields && AtomicCheck(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
