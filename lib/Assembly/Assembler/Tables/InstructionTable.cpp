//===- InstructionTable.cpp - One row for each instruction ----------------===//
//
// The rows lie in one file for each class; together they are in the order of the
// opcodes. Where an instruction exists and what replaced it is in Mnemonics.def.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Tables/InstructionTable.h"
#include "Assembly/Assembler/AsmStatement.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// One matching range is enough, since the ranges of a list are alternatives. An empty list such as
// Nowhere matches no architecture, so an attribute that a row leaves at its empty default counts
// as unsupported on all of them.
bool isArchitectureSupported(ArchitectureList Architectures, uint32_t Arch) {
  return any_of(Architectures,
                [&](const ArchitectureRange &Range) { return isArchInRange(Range, Arch); });
}

// Without operands, or with a first operand that isn't a register, First is null and the half
// replacement is chosen. A register counts as full unless its kind has half precision.
const char *chooseReplacementMnemonic(const Deprecation &Entry, const AsmInstruction &Instruction) {
  const AsmRegister *First =
      Instruction.operands.empty() ? nullptr : Instruction.operands[0].getAs<AsmRegister>();
  bool IsFull = First && RegisterKindTable[unsigned(First->kind)].precision != Precision::Half;
  return IsFull ? Entry.fullReplacement : Entry.halfReplacement;
}

namespace {

//===----------------------------------------------------------------------===//
// What the rows refer to
//===----------------------------------------------------------------------===//

constexpr auto MemoryTypes = DatatypeSupport<LDSTDatatype>::make;
// Calls through these pointers must give both lists: a function pointer doesn't carry the default
// argument of make, hence the empty second list below.
constexpr auto MoveTypes = DatatypeSupport<Datatype>::make;

// Each datatype sets the bit of its enumerator: F16 to S32 are 0 to 5, so the mask is 0x3F. For
// U8, bit 6, get() finds neither mask set and returns Nowhere.
constexpr auto SixDatatypes = MemoryTypes({LDSTDatatype::F16, LDSTDatatype::F32, LDSTDatatype::U16,
                                           LDSTDatatype::U32, LDSTDatatype::S16, LDSTDatatype::S32},
                                          {});
// U8 adds bit 6 and S8 bit 8, which makes 0x17F. Bits 7 and 9 stay clear, so U64 and S64 are
// refused.
constexpr auto EightDatatypes =
    MemoryTypes({LDSTDatatype::F16, LDSTDatatype::F32, LDSTDatatype::U16, LDSTDatatype::U32,
                 LDSTDatatype::S16, LDSTDatatype::S32, LDSTDatatype::U8, LDSTDatatype::S8},
                {});

constexpr std::array<Precision, 3> FullFullFull = {Precision::Full, Precision::Full,
                                                   Precision::Full};
constexpr std::array<Precision, 3> HalfHalfFull = {Precision::Half, Precision::Half,
                                                   Precision::Full};

constexpr std::array<SourceFlagClass, 3> NegateAll = {
    SourceFlagClass::Negate, SourceFlagClass::Negate, SourceFlagClass::Negate};

// An encoding holds only within its own list: W8 is 1 here but 2 in the list below.
constexpr ClusterWidthOption getlastWidths[] = {
    {Suffix::W8, 1, Everywhere}, {Suffix::W16, 2, SinceOriole}, {Suffix::W32, 3, SinceOriole}};
constexpr ClusterWidthOption getlastMultiWidths[] = {
    {Suffix::W2, 0, Everywhere}, {Suffix::W4, 1, Everywhere}, {Suffix::W8, 2, Everywhere}};

// The arrays need static storage because descriptors only refer to them through an ArrayRef. Both
// entries of a mnemonic name the same replacements; they differ in the architecture.
#define DEPRECATED(Name, HalfReplacement, FullReplacement)                                         \
  constexpr Deprecation Deprecations_##Name[] = {{Quail, HalfReplacement, FullReplacement},        \
                                                 {Oriole1, HalfReplacement, FullReplacement}};
#include "Assembly/Vocabulary/Mnemonics.def"

struct Frame {
  const char *Mnemonic;
  ArchitectureList Architectures;
};

// Indexed by opcode, so the MNEMONIC rows must keep the order of the Opcode enumerators.
constexpr Frame Frames[] = {
#define MNEMONIC(Name, Text, Class, Architectures) {Text, Architectures},
#include "Assembly/Vocabulary/Mnemonics.def"
};

constexpr ArrayRef<Deprecation> getDeprecations(Opcode Op) {
  switch (Op) {
#define DEPRECATED(Name, HalfReplacement, FullReplacement)                                         \
  case Opcode::Name:                                                                               \
    return Deprecations_##Name;
#include "Assembly/Vocabulary/Mnemonics.def"
  // A mnemonic without a DEPRECATED row gets an empty list.
  default:
    return {};
  }
}

// The type of the record passed in selects the variant's alternative, and getClass() later reads
// the class from its index. Mnemonic and architectures come from the frame of Op.
constexpr InstructionDescriptor describe(Opcode Op, const ClassAttributes &Attributes) {
  const Frame &Row = Frames[unsigned(Op)];
  return {Row.Mnemonic, Attributes, Row.Architectures, getDeprecations(Op)};
}

//===----------------------------------------------------------------------===//
// The table
//===----------------------------------------------------------------------===//

constexpr InstructionDescriptor InstructionTable[] = {
#define ALU2(Name, ...) describe(Opcode::Name, ALU2Attributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/ALU2.def"
#define ALU3(Name, ...) describe(Opcode::Name, ALU3Attributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/ALU3.def"
#define EFU(Name, ...) describe(Opcode::Name, EFUAttributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/EFU.def"
#define MALU(Name, ...) describe(Opcode::Name, MALUAttributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/MALU.def"
#define MOV(Name, ...) describe(Opcode::Name, MOVAttributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/MOV.def"
#define FLOW(Name, ...) describe(Opcode::Name, FLOWAttributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/FLOW.def"
#define TEX(Name, ...) describe(Opcode::Name, TEXAttributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/TEX.def"
#define LDST(Name, ...) describe(Opcode::Name, LDSTAttributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/LDST.def"
#define SYNC(Name, ...) describe(Opcode::Name, SYNCAttributes{__VA_ARGS__}),
#include "Assembly/Assembler/Tables/SYNC.def"
    describe(Opcode::RAW_INSTRUCTION, PseudoAttributes{}),
};
// This compares the count alone. The order matters as well, because the lookup below goes by
// position: a new row belongs at the place of its opcode, with RAW_INSTRUCTION last.
static_assert(std::size(InstructionTable) == NumInstructions);

} // namespace

const InstructionDescriptor &getInstructionDescriptor(Opcode Op) {
  // The opcode is used directly as an index, and builds without assertions don't check it, so
  // callers must pass an opcode below NumInstructions.
  assert(unsigned(Op) < NumInstructions && "Not an instruction of the assembler");
  return InstructionTable[unsigned(Op)];
}

} // namespace zgpu::assembly
