//===- ListDeclarations.cpp - Declarations that add a record --------------===//
//
// Constants, resources and textures that are fetched before the shader starts. Each
// declaration adds one record to the list of its kind.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "Foundation/MathEmulation.h"
#include "ShaderObject/Records.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// Checks declarations of constants, resources and initial textures, and turns them into records of
// the program. Each checker first calls checkListShape, which has to pass before operands are
// indexed, then tests the operands and fills a zeroed record that it appends to addedRecords.
// Constant declarations take a longer path: checkConstDeclaration only queues them in
// declaredConstants, and placeConstants later writes their values and records, because the packing
// depends on the shader mode. Checkers that name a constant register share checkConstantRegister,
// and getPrecision may only follow it.
bool checkListShape(SemanticAnalyzer &A, const AsmInstruction &Instruction, bool CountFits,
                    StringRef Expected) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  // The caller works out CountFits, but a wrong count is reported only after the statement itself
  // has passed as plain.
  return checkPlainStatement(A, Instruction, Name) &&
         (CountFits ||
          A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Name,
                  " expects ", Expected, " but ", Instruction.operands.size(), " were provided"));
}

// Datatype is a row number in SymbolDatatypes.def and the result is the code that goes into a
// record. The index is not tested, so it has to come from a symbol datatype keyword; a number past
// the last row would read beyond the table.
uint32_t getDatatypeCode(uint32_t Datatype) {
  static constexpr uint32_t Codes[] = {
#define SYMBOL_DATATYPE(Word, Code) Code,
#include "Assembly/Assembler/Checks/SymbolDatatypes.def"
  };
  return Codes[Datatype];
}

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

/// Sets Result when the operand is a constant register; otherwise it reports Texts.
template <typename... Pieces>
static bool checkConstantRegister(SemanticAnalyzer &A, RegisterRef &Result,
                                  const AsmOperand &Operand, DiagnosticKind Kind,
                                  const Pieces &...Texts) {
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(Kind, Operand.location, Texts...);
  // A register that does not resolve fails here without Texts being added.
  if (!resolveRegisterOperand(A, Result, *Register, Operand.location))
    return false;
  // The file is known only after resolving, so a register of another file gets the same message as
  // an operand that is no register at all.
  return Result.file == RegisterFile::Constant || A.error(Kind, Operand.location, Texts...);
}

// The operand must already be known to be a register, as the pointer is not tested. A kind without
// a precision of its own counts as full.
static Precision getPrecision(const AsmOperand &Register) {
  return getKindInfo(Register.getAs<AsmRegister>()->kind).precision.value_or(Precision::Full);
}

/// As a kernel reads it from a register of half precision.
static uint32_t toHalfWord(const AsmImmediate &Immediate, uint32_t Word) {
  // A float is converted and rounded toward zero, so 1.0 (0x3F800000) becomes 0x3C00. Other
  // numbers just lose their upper half: 0x12345 becomes 0x2345.
  return std::holds_alternative<FloatBits>(Immediate.value)
             ? makeHalfKeepDenormals(RoundTowardZero, BitsToFloat(Word)).Bits
             : Word & 0xFFFF;
}

bool checkConstDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                           const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  ArrayRef<AsmOperand> Operands = Instruction.operands;
  // A datatype, a register and one to four values. The upper limit also keeps the index I - 2
  // below within 0 to 3.
  if (!checkListShape(A, Instruction, Operands.size() >= 3 && Operands.size() <= 6,
                      "3 to 6 operands") ||
      !checkIndexedOperandHasNoFlags(A, Operands[0], Name, 0))
    return false;
  std::optional<uint32_t> Datatype = getKeywordValue(Operands[0], ValueKind::SymbolDatatype);
  // The keyword may name a datatype that constants cannot have; those with a code above 5 are
  // refused together with words that are no datatype.
  if (!Datatype || getDatatypeCode(*Datatype) > 5)
    return A.error(DiagnosticKind::IllegalSymbolDatatype, Operands[0].location,
                   "Datatype operand of ", Name,
                   " must one of int16, int32, uint16, uint32, float16, or float32");
  RegisterRef Register;
  if (!checkIndexedOperandHasNoFlags(A, Operands[1], Name, 1) ||
      !checkConstantRegister(A, Register, Operands[1], DiagnosticKind::IllegalSymbolRegister,
                             "Register ID operand of ", Name,
                             " must be a half or full constant register"))
    return false;
  Precision P = getPrecision(Operands[1]);
  // Three operands carry one value and need no register beyond the first; six carry four values
  // and need three more. The subtraction cannot wrap, because the operand count was tested above.
  if (!trackRegisterFootprint(A, Register, P, Operands[1].location, Operands.size() - 3,
                              "additional value count"))
    return false;

  // Built locally and queued only after the last value has passed, so a declaration that fails
  // halfway leaves nothing behind. Places without a value stay zero.
  DeclaredConstants Constants = {};
  ConstTableEntry &Entry = Constants.entry;
  Entry.RegIdx = Register.number;
  Entry.DataFormatType = getDatatypeCode(*Datatype);
  Entry.RegPrecision = P == Precision::Full;
  for (size_t I = 2; I < Operands.size(); ++I) {
    if (!checkIndexedOperandHasNoFlags(A, Operands[I], Name, I))
      return false;
    const auto *Immediate = Operands[I].getAs<AsmImmediate>();
    std::optional<uint32_t> Word;
    // Word stays empty for an operand that is no immediate, or an immediate of another precision,
    // and both then end in the same error.
    if (Immediate && Immediate->precision == Precision::Full)
      Word = getLiteralWord(*Immediate);
    if (!Word)
      return A.error(DiagnosticKind::IllegalConstantValue, Operands[I].location, "Operand ", I,
                     " of ", Name, " must be a numeric literal");
    Entry.Value[I - 2] = *Word;
    // Both forms of the value are kept, because only placeConstants knows whether the shader mode
    // calls for the packed half or the full word.
    Constants.halves[I - 2] = toHalfWord(*Immediate, *Word);
  }
  Constants.count = Operands.size() - 2;
  A.program.declaredConstants.push_back(Constants);
  return true;
}

// Has to run after the constant declarations were checked and the shader mode was set. It goes
// through them in the order they were queued, so where two cover the same register the later value
// stays.
void placeConstants(AsmProgram &Program) {
  for (DeclaredConstants &Constants : Program.declaredConstants) {
    ConstTableEntry &Entry = Constants.entry;
    // Kernels have two halves in a component, other shaders a float that they read as a half.
    const bool IsPacked = !Entry.RegPrecision && Program.shaderMode == ShaderMode::CL;
    for (uint32_t I = 0; I != Constants.count; ++I) {
      // Values go to consecutive registers from the declared one on. For packed halves this number
      // counts halves, otherwise whole components.
      const uint32_t Place = Entry.RegIdx + I;
      if (IsPacked) {
        // The entry is changed too, so that the record appended after the loop holds the same half
        // as the constant values.
        Entry.Value[I] = Constants.halves[I];
        uint32_t &Component = Program.constantValues[Place / 2];
        // Only one half is replaced, so a neighbour placed earlier survives. Half register 5 falls
        // into component 2 and, being odd, fills its upper 16 bits; half register 4 fills the
        // lower 16 bits of the same component.
        Component = Place % 2 ? Entry.Value[I] << 16 | (Component & 0xFFFF)
                              : Entry.Value[I] | (Component & ~0xFFFFu);
      } else {
        Program.constantValues[Place] = Entry.Value[I];
      }
    }
    // Appended after the loop, because a packed entry gets its final values there.
    Program.addedRecords.appendRecord(SECT_CONST_TAB, Entry);
  }
}

bool checkDxUavDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                           const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  ArrayRef<AsmOperand> Operands = Instruction.operands;
  if (!checkListShape(A, Instruction, Operands.size() == 2, "2 integer operand"))
    return false;
  std::optional<uint32_t> Value = getDecimalUInt32(Operands[0]);
  if (!Value)
    return A.error(DiagnosticKind::IllegalOperand, Operands[0].location, "Operand 0 of ", Name,
                   " must be an unsigned 32-bit integer immediate");
  RegisterRef Register;
  if (!checkConstantRegister(A, Register, Operands[1], DiagnosticKind::IllegalOperand,
                             "Operand 1 of ", Name, " must be a constant register"))
    return false;
  // One declaration gives two records: this pair of value and register number, and a constant
  // table entry for the same register.
  A.program.addedRecords.appendRecord(SECT_50, std::array<uint32_t, 2>{*Value, Register.number});
  // The entry's values stay zero. It goes straight to the added records, so placeConstants does
  // not see it and constantValues is left as it was.
  ConstTableEntry Entry = {};
  Entry.RegIdx = Register.number;
  Entry.DataFormatType = FormatUInt32;
  Entry.RegPrecision = 1;
  A.program.addedRecords.appendRecord(SECT_CONST_TAB, Entry);
  return true;
}

/// More components than there are constant registers would keep the readers busy for long.
static constexpr int64_t MaxComponents = 4096;

// The count is written as a bare index, like an address with nothing but an offset. Count is set
// only on success, and 0 is accepted, so the caller has to cope with it.
static bool checkComponentCount(SemanticAnalyzer &A, uint32_t &Count, const AsmOperand &Operand,
                                const char *Name) {
  auto Refuse = [&](const char *Text) {
    return A.error(DiagnosticKind::IllegalBufferNumComp, Operand.location, "Operand 2 of ", Name,
                   Text);
  };
  const auto *Index = Operand.getAs<AsmMemoryAddress>();
  if (!Index)
    return Refuse(" must be an immediate index (number of components)");
  // Each part of an address that does not belong here has its own message, so these tests come
  // before the one for a missing or unfit offset.
  if (Index->kind)
    return Refuse(" cannot have a memory type");
  if (Index->base)
    return Refuse(" cannot have a base register (must only be an index)");
  if (Index->offsetRegister)
    return Refuse(" cannot have an offset register (must only be an index)");
  // Tested on the signed value before it is narrowed to 32 bits. The limit itself is allowed: 4096
  // passes, 4097 and -1 do not.
  if (!Index->offset || Index->offset->value < 0 || Index->offset->value > MaxComponents)
    return Refuse(" must be an immediate index (number of components)");
  Count = Index->offset->value;
  return true;
}

bool checkCbStoreMappingDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                    const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  ArrayRef<AsmOperand> Operands = Instruction.operands;
  if (!checkListShape(A, Instruction, Operands.size() == 4, "4 operands") ||
      !checkIndexedOperandHasNoFlags(A, Operands[0], Name, 0))
    return false;
  // Shared by two tests: an operand that is no datatype keyword fails at once, while a datatype of
  // the wrong kind is refused only after the other operands have passed.
  auto RefuseDatatype = [&] {
    return A.error(DiagnosticKind::IllegalBufferDatatype, Operands[0].location, "Operand 0 of ",
                   Name, " must be one of INT32, FLOAT32, or FLOAT16");
  };
  std::optional<uint32_t> Datatype = getKeywordValue(Operands[0], ValueKind::SymbolDatatype);
  if (!Datatype)
    return RefuseDatatype();
  RegisterRef Register;
  uint32_t Count = 0;
  if (!checkIndexedOperandHasNoFlags(A, Operands[1], Name, 1) ||
      !checkConstantRegister(A, Register, Operands[1], DiagnosticKind::IllegalBufferRegister,
                             "Operand 1 of ", Name, " must be a constant register") ||
      !checkIndexedOperandHasNoFlags(A, Operands[2], Name, 2) ||
      !checkComponentCount(A, Count, Operands[2], Name) ||
      !checkIndexedOperandHasNoFlags(A, Operands[3], Name, 3))
    return false;
  const auto *Slot = Operands[3].getAs<AsmConstantBufferAccess>();
  if (!Slot)
    return A.error(DiagnosticKind::IllegalBufferSlot, Operands[3].location, "Operand 3 of ", Name,
                   " must be a constant buffer slot access (e.g. cb[0]+0)");
  uint32_t Code = getDatatypeCode(*Datatype);
  if (Code != 0 && Code != FormatFloat && Code != FormatInt32)
    return RefuseDatatype();

  Precision P = getPrecision(Operands[1]);
  // Seven of the twelve words are given and the remaining five are zero. The sixth word is 1 for
  // any accepted datatype whose code is not 0.
  A.program.addedRecords.appendRecord(
      SECT_CONST_BUF_DESCRIPTORS,
      std::array<uint32_t, 12>{Register.number, P == Precision::Full, Code,
                               uint32_t(Slot->index.value), uint32_t(Slot->offset.value), Code != 0,
                               Count});
  // Four components reach three registers past the first. A count of 0 still claims the named
  // register and must not wrap below zero.
  return trackRegisterFootprint(A, Register, P, Operands[1].location, Count ? Count - 1 : 0,
                                "component count");
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

bool checkResourceDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                              const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  ArrayRef<AsmOperand> Operands = Instruction.operands;
  if (!checkListShape(A, Instruction, Operands.size() == 4, "4 operands") ||
      !checkIndexedOperandHasNoFlags(A, Operands[0], Name, 0))
    return false;
  const auto *Resource = Operands[0].getAs<AsmDescriptor>();
  if (!Resource)
    return A.error(DiagnosticKind::IllegalOperand, Operands[0].location, "Source 0 of ", Name,
                   " must be a resource descriptor (t# for texture, u# for uav)");
  bool IsTexture = Resource->kind == AsmDescriptorKind::Texture;
  // After this test a resource that is no texture must be a UAV, which is what the choice of
  // section at the end relies on.
  if (!IsTexture && Resource->kind != AsmDescriptorKind::Uav)
    return A.error(DiagnosticKind::IllegalResource, Operands[0].location, Name,
                   " can only declare texture (t#) and uav (u#) resources");

  // Word 0 is the index of the resource. The loop fills words 1 to 3 from the operands of the same
  // number, and words 4 and 5 stay zero.
  std::array<uint32_t, 6> Record = {uint32_t(Resource->index.value)};
  static constexpr const char *Texts[] = {" must be a resource return type",
                                          " must be a resource dimension type",
                                          " (StructByteStride) must be a 32-bit unsigned integer"};
  for (unsigned I = 1; I < 4; ++I) {
    if (!checkIndexedOperandHasNoFlags(A, Operands[I], Name, I))
      return false;
    // The meaning of an operand depends on its position: the first two are keywords of different
    // kinds and the third a plain number. Texts is in the same order, one place lower.
    std::optional<uint32_t> Value =
        I == 1   ? getKeywordValue(Operands[I], ValueKind::ResourceReturnType)
        : I == 2 ? getKeywordValue(Operands[I], ValueKind::ResourceDimension)
                 : getDecimalUInt32(Operands[I]);
    if (!Value)
      return A.error(DiagnosticKind::IllegalOperand, Operands[I].location, "Source ", I, " of ",
                     Name, Texts[I - 1]);
    Record[I] = *Value;
  }
  A.program.addedRecords.appendRecord(IsTexture ? SECT_TEXTURE_RESOURCES : SECT_UAV_RESOURCES,
                                      Record);
  return true;
}

bool checkDescriptorGroupDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                     const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  ArrayRef<AsmOperand> Operands = Instruction.operands;
  if (!checkListShape(A, Instruction, Operands.size() == 5, "5 operands") ||
      !checkIndexedOperandHasNoFlags(A, Operands[0], Name, 0))
    return false;
  const auto *Resource = Operands[0].getAs<AsmDescriptor>();
  if (!Resource)
    return A.error(DiagnosticKind::IllegalOperand, Operands[0].location, "Source 0 of ", Name,
                   " must be a UAV descriptor (u#)");
  if (Resource->kind != AsmDescriptorKind::Uav)
    return A.error(DiagnosticKind::IllegalResource, Operands[0].location, Name,
                   " can only declare uav (u#) resources");
  constexpr uint32_t UavGroup = 3;
  // The group and the index take the first two words, so operands 1 to 4 go one word further on,
  // into words 2 to 5. Word 6 stays zero.
  std::array<uint32_t, 7> Record = {UavGroup, uint32_t(Resource->index.value)};
  for (unsigned I = 1; I < 5; ++I) {
    if (!checkIndexedOperandHasNoFlags(A, Operands[I], Name, I))
      return false;
    std::optional<uint32_t> Value = getDecimalUInt32(Operands[I]);
    if (!Value)
      return A.error(DiagnosticKind::IllegalOperand, Operands[I].location, "Source ", I, " of ",
                     Name, " (PRETTY_NAME) must be a 32-bit unsigned integer");
    Record[I + 1] = *Value;
  }
  A.program.addedRecords.appendRecord(SECT_RESOURCE_USAGE, Record);
  return true;
}

//===----------------------------------------------------------------------===//
// Textures that are fetched before the shader starts
//===----------------------------------------------------------------------===//

bool checkInitialTextureDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                    const AsmInstruction &Instruction) {
  // Ties an operand, by its position in the table, to its name, its error and its word in the
  // record. Operands 0 to 6 have the word of the same number, but 7 to 9 go to words 9 to 11, and
  // words 7 and 8 stay zero.
  struct Field {
    const char *Name;
    DiagnosticKind Error;
    unsigned Word;
  };
  static constexpr Field Fields[] = {
      {"UID", DiagnosticKind::OutOfRangeUID, 0},
      {"SampleID", DiagnosticKind::OutOfRangeSampleID, 1},
      {"TextureID", DiagnosticKind::OutOfRangeTextureID, 2},
      {"DstID", DiagnosticKind::OutOfRangeDstID, 3},
      {"DstMask", DiagnosticKind::IllegalDstMask, 4},
      {"DstDataType", DiagnosticKind::IllegalInitalTexDataType, 5},
      {"OpCode", DiagnosticKind::IllegalInitalTexOpCode, 6},
      {"BindlessEn", DiagnosticKind::BadBindlessInitialTex, 9},
      {"BindlessIndexS", DiagnosticKind::OutOfRangeBindlessIndexS, 10},
      {"BindlessIndexT", DiagnosticKind::OutOfRangeBindlessIndexT, 11}};
  // These are operand numbers and not words: BindlessEn is operand 7 but is stored in word 9.
  constexpr unsigned Datatype = 5, BindlessEn = 7;

  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  ArrayRef<AsmOperand> Operands = Instruction.operands;
  // The three bindless operands come together or not at all, so a count of 8 or 9 is refused.
  if (!checkListShape(A, Instruction, Operands.size() == 7 || Operands.size() == 10,
                      "7 or 10 integer operands"))
    return false;
  using Record = std::array<uint32_t, 12>;
  // Counts the records already added, before this one, so a declaration is refused once the list
  // is full.
  if (A.program.addedRecords.records<Record>(SECT_INITIAL_TEXTURES).size() >= MaxInitialTextures)
    return A.error(DiagnosticKind::TooManyInitialTextures, getInstructionRange(Instruction),
                   "Defining new initial texture would exceed the maximum number of entries (4)");

  Record Texture = {};
  for (unsigned I = 0; I < Operands.size(); ++I) {
    if (!checkIndexedOperandHasNoFlags(A, Operands[I], Name, I))
      return false;
    const Field &F = Fields[I];
    std::optional<uint32_t> Value = getDecimalUInt32(Operands[I]);
    // Only the datatype has an upper limit here; the other operands may be any unsigned 32-bit
    // number.
    if (!Value || (I == Datatype && *Value > 5))
      return A.error(F.Error, Operands[I].location, F.Name, " (operand ", I, ") of ", Name,
                     I == Datatype ? " must be one of: 0 (F16), 1 (F32), 2 (U16), 3 (U32), 4 "
                                     "(I16), or 5 (I32)"
                                   : " must be a 32-bit unsigned integer");
    // BindlessEn is reduced to 0 or 1, so a written 7 is stored as 1.
    Texture[F.Word] = I == BindlessEn ? *Value != 0 : *Value;
    // A written zero is reported but still stored, and the declaration goes on if the report
    // returns true.
    if (I == BindlessEn && !*Value &&
        !A.report(DiagnosticKind::MeaninglessBindlessEn, Operands[I].location,
                  "BindlessEn (operand 7) of ", Name, " should be greater than 0"))
      return false;
  }
  A.program.addedRecords.appendRecord(SECT_INITIAL_TEXTURES, Texture);
  // Each declaration overwrites this, so it ends up with the range of the last one accepted.
  A.lastInitialTexture = getInstructionRange(Instruction);

  // The coordinates come in r0.
  constexpr uint32_t R0W = 3;
  // The number of bits set in DstMask is the number of components written: a mask of 15 gives
  // four, so three registers after DstID are claimed. An empty mask claims DstID alone.
  uint32_t NumComponents = countPopulation(Texture[4]);
  // Component 3 is r0.w, so all of r0 is claimed whatever the destination is. For the destination,
  // the odd datatypes 1, 3 and 5 are the 32-bit ones (F32, U32, I32) and need full registers; the
  // even ones need halves.
  return trackRegisterFootprint(A, {R0W, RegisterFile::GPR}, Precision::Full,
                                getInstructionRange(Instruction)) &&
         trackRegisterFootprint(A, {Texture[3], RegisterFile::GPR},
                                Texture[5] % 2 ? Precision::Full : Precision::Half,
                                Operands[3].location, NumComponents ? NumComponents - 1 : 0,
                                "additional component count");
}

} // namespace zgpu::assembly
