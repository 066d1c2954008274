//===- ObjectListing.cpp - A shader object to be read by people -----------===//
//
//      3        mov.f32f32 r0.x, (0.000000);
//      4 L0: .> mul.f r1.x, r0.x, c2.x;              // c2.x = 0.5
//      5     |  add.f r0.x, r0.x, r1.x;
//      6     `- br p0.x, L0;
//
// The lines in front of the text show the loops. Values of constants, and why a
// word can't be read, stand behind it.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/ObjectListing.h"
#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/Listing.h"
#include "Foundation/Architecture.h"
#include "ShaderObject/Records.h"
#include "llvm/Support/DataExtractor.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/Path.h"

using namespace llvm;

namespace zgpu {

// Text is a printf format, so each value must have the type that its conversion expects. The error
// carries only the finished sentence, no usable error code.
template <typename... Values> static Error damaged(const char *Text, const Values &...V) {
  return createStringError(inconvertibleErrorCode(), Text, V...);
}

//===----------------------------------------------------------------------===//
// Is this a shader object?
//===----------------------------------------------------------------------===//

static Error checkHeader(const ShaderObjectHeader &Header, size_t Size) {
  // The tests go from general to special: the version means something only behind the right magic,
  // and the other fields only in the right version.
  if (Header.magic != ObjectMagic)
    return damaged("This is no shader object: its bytes 4 to 7 aren't ZGO and E7.");
  if (Header.version != ObjectFormatVersion)
    return damaged("The object has format version %u; only version %u can be read.", Header.version,
                   ObjectFormatVersion);
  if (!isArchInRange({}, Header.architecture))
    return damaged("The object says that it is for architecture %u, which has no instructions of "
                   "this kind.",
                   Header.architecture);
  // The size of an entry is widened first, so the product with the count is computed in 64 bits
  // and can't wrap. A table that ends exactly at the last byte is accepted.
  uint64_t End = Header.sectionTableOffset + Header.sectionCount * uint64_t(sizeof(SectionEntry));
  if (End > Size)
    return damaged("The object's section table should end at byte %llu, but there are only %zu "
                   "bytes.",
                   (unsigned long long)End, Size);
  return Error::success();
}

static Error checkSections(ArrayRef<SectionEntry> Table, size_t Size) {
  // The sum is made in 64 bits: offset 0xFFFFFFF0 with size 0x20 gives 0x100000010, which is past
  // the end, where 32 bits would wrap to a harmless looking 0x10.
  for (const SectionEntry &Entry : Table)
    if (uint64_t(Entry.offset) + Entry.SectSize > Size)
      return damaged("Section %u should have %u bytes from byte %u on, but the object ends at byte "
                     "%zu.",
                     Entry.type, Entry.SectSize, Entry.offset, Size);
  return Error::success();
}

// For sections that the listing can't do without. The optional ones are asked for with getSection
// directly, and their absence is no error.
static Expected<RawSection> readSection(const ShaderObjectReader &Reader, uint32_t Type,
                                        const char *Content) {
  if (std::optional<RawSection> Section = Reader.getSection(Type))
    return std::move(*Section);
  return damaged("Section %u with %s is missing or has a size that isn't possible.", Type, Content);
}

//===----------------------------------------------------------------------===//
// Notes behind a line
//===----------------------------------------------------------------------===//

/// Prints 32 bits as what they most likely are. As integers, usual floats would be huge.
static void printLikelyValue(raw_ostream &OS, uint32_t Bits) {
  // Bits 23 to 30 are the exponent of a float. Small integers such as 5 have 0 there and small
  // negative ones such as -1 have 0xFF, so both are printed as integers. 0x3F000000 has 0x7E and
  // is printed as 0.5.
  uint32_t Exponent = Bits >> 23 & 0xFF;
  if (Exponent == 0 || Exponent == 0xFF)
    OS << int32_t(Bits);
  else
    OS << format("%g", BitsToFloat(Bits));
}

namespace {

/// The constants whose values the object knows.
class KnownConstants {
public:
  explicit KnownConstants(ArrayRef<uint8_t> Section) {
    // Steps through records of 40 bytes; a shorter rest at the end is ignored. The values are
    // words 0 to 3 of a record, and word 4 is the number of the constant that the first value
    // belongs to.
    for (; Section.size() >= RecordSize; Section = Section.drop_front(RecordSize)) {
      auto Word = [&](unsigned I) { return support::endian::read32le(Section.data() + 4 * I); };
      uint32_t First = Word(4);
      // The first value is always there, so it is stored even when it is 0, and replaces what was
      // known. The others are inserted only where nothing is known yet. A record for constant 8
      // with the words 7, 0, 5, 0 makes 8 and 10 known, but not 9 and 11.
      Values[First] = Word(0);
      // How many of the others are there isn't said; those that aren't are 0.
      for (unsigned I = 1; I < 4; ++I)
        if (Word(I))
          Values.insert({First + I, Word(I)});
    }
  }

  const uint32_t *find(const ISARegisterRef &Reg) const {
    // A relative register depends on a0 at run time, so no fixed value can be given for it.
    if (Reg.file != ISARegisterFile::Constant || Reg.relative)
      return nullptr;
    // Register numbers count components, as the constants of the records do: c2.x is number 8.
    auto Value = Values.find(uint32_t(Reg.number));
    return Value == Values.end() ? nullptr : &Value->second;
  }

private:
  static constexpr size_t RecordSize = 40;
  std::map<uint32_t, uint32_t> Values;
};

} // namespace

static void printNotes(raw_ostream &OS, const ISAInstruction &Instruction,
                       const KnownConstants &Constants, StringRef SourceLine) {
  // Begin writes "// " the first time and a comma afterwards. It is called only when a note
  // follows, so a line without notes leaves the stream empty, which printCode relies on.
  StringRef Separator = "// ";
  auto Begin = [&]() -> raw_ostream & {
    OS << Separator;
    Separator = ", ";
    return OS;
  };
  if (!SourceLine.empty())
    Begin() << SourceLine;
  std::string Problem = explainUnreadable(Instruction);
  if (!Problem.empty())
    Begin() << format_hex(Instruction.word, 18) << ": " << Problem;
  for (const ISASrcOperand &Src : Instruction.srcs) {
    // Up to 9 the hexadecimal digits in the instruction already read like the decimal number. From
    // 10 on, written 0xa, a note helps.
    if (Src.value.tag == ISAOperandValue::RawBits && Src.value.bits > 9) {
      printLikelyValue(Begin(), Src.value.bits);
    } else if (Src.value.tag == ISAOperandValue::Register) {
      // Constants without a known value get no note, so its absence doesn't mean 0.
      if (const uint32_t *Value = Constants.find(Src.value.reg)) {
        printISARegister(Begin(), Src.value.reg, Src.precision);
        printLikelyValue(OS << " = ", *Value);
      }
    }
  }
}

//===----------------------------------------------------------------------===//
// Source lines
//===----------------------------------------------------------------------===//

namespace {

/// Where instructions come from, when the object says it.
class SourceLines {
public:
  // The section starts with two 32-bit counts, of files and of entries. The entries follow, then
  // the file paths in fields of fixed size. If the section is empty or too short for its counts,
  // nothing is stored and find returns an empty string for every position.
  explicit SourceLines(ArrayRef<uint8_t> Section) {
    DataExtractor Data(Section, /*IsLittleEndian=*/true, sizeof(uint64_t));
    DataExtractor::Cursor At(0);
    const uint32_t NumFiles = Data.getU32(At), NumEntries = Data.getU32(At);
    const uint64_t Begin = At.tell(),
                   Files = Begin + uint64_t(NumEntries) * sizeof(ZGPUSrcCodeMapEntry);
    // The cursor is tested first, since after a failed read the counts mean nothing. Its error
    // must be consumed, because LLVM's checked builds abort when an Error is dropped unhandled.
    if (!At || Files + uint64_t(NumFiles) * sizeof(ZGPUSrcCodeFilePath) > Section.size()) {
      consumeError(At.takeError());
      return;
    }
    Entries.resize(NumEntries);
    // The bytes are copied rather than cast, so they needn't be aligned for the entry type.
    memcpy(Entries.data(), Section.data() + Begin, Files - Begin);
    for (uint32_t I = 0; I != NumFiles; ++I) {
      ZGPUSrcCodeFilePath File;
      memcpy(&File, Section.data() + Files + I * sizeof(File), sizeof(File));
      // A path that fills its whole field has no zero at the end; strnlen stops at the field's
      // size then.
      const StringRef Path(File.path, strnlen(File.path, sizeof(File.path)));
      Names.push_back(sys::path::filename(Path).str());
    }
  }

  /// "shader.frag:12" where another line begins. Must be called for one position after the other.
  std::string find(uint64_t Position) {
    // Next only moves forward, so the entries must be sorted by word and positions must not go
    // back. If several entries have the same position, the first one counts.
    while (Next != Entries.size() && Entries[Next].word < Position)
      ++Next;
    if (Next == Entries.size() || Entries[Next].word != Position)
      return "";
    const ZGPUSrcCodeMapEntry &Entry = Entries[Next];
    const std::pair<uint32_t, uint32_t> Line = {Entry.file, Entry.line};
    if (!Entry.line || Entry.file >= Names.size() || Line == Last)
      return "";
    Last = Line;
    return Names[Entry.file] + ':' + std::to_string(Entry.line);
  }

private:
  std::vector<ZGPUSrcCodeMapEntry> Entries; ///< by position
  std::vector<std::string> Names;
  size_t Next = 0;
  std::pair<uint32_t, uint32_t> Last = {~0u, 0};
};

} // namespace

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

namespace {

/// Draws a line from the last instruction of each loop to its first one.
class LoopLines {
public:
  /// Takes the first instruction of each loop with its last one.
  explicit LoopLines(const std::map<uint64_t, uint64_t> &Loops) {
    // The map is sorted by first instruction, so the loops within a column are in order and don't
    // overlap. For 2 to 9, 4 to 6 and 7 to 8, the first takes column 0, the second column 1
    // because 9 is not before 4, and the third column 1 again because 6 is before 7.
    for (auto [First, Last] : Loops) {
      // The leftmost column in which no other loop is under way. Outer loops come first.
      size_t Column = 0;
      while (Column < Columns.size() && !Columns[Column].empty() &&
             Columns[Column].back().Last >= First)
        ++Column;
      // Goes on instead of stopping, since a later loop may find a column free again.
      if (Column == MaxColumns)
        continue;
      if (Column == Columns.size())
        Columns.emplace_back();
      Columns[Column].push_back({First, Last});
    }
    Next.resize(Columns.size());
  }

  /// Must be called for one position after the other.
  void print(raw_ostream &OS, uint64_t Position) {
    if (Columns.empty())
      return;
    // One character for each column, one for the arrowhead and one space. A loop from 4 to 6 in
    // the only column gives ".> " at 4, "|  " at 5 and "`- " at 6.
    std::string Line(Columns.size() + 2, ' ');
    char Fill = ' ';
    for (size_t I = 0; I < Columns.size(); ++I) {
      // Fill turns into a dash once a loop starts or ends further left, which draws the line
      // across free columns to the arrowhead. Loops under way in between still show their own
      // character.
      Line[I] = Fill;
      size_t &Loop = Next[I];
      if (Loop == Columns[I].size() || Position < Columns[I][Loop].First)
        continue;
      auto [First, Last] = Columns[I][Loop];
      Line[I] = Position == First ? '.' : Position == Last ? '`' : '|';
      if (Position == First || Position == Last)
        Fill = '-';
      if (Position == First)
        Line[Columns.size()] = '>';
      // Start and end are recognized by equality, so a skipped position would leave the column
      // stuck at this loop.
      if (Position == Last)
        ++Loop;
    }
    // A start wins over an end: if one loop ends where another begins, the '>' set above stays.
    if (Fill == '-' && Line[Columns.size()] == ' ')
      Line[Columns.size()] = '-';
    OS << Line;
  }

private:
  struct Range {
    uint64_t First;
    uint64_t Last;
  };
  static constexpr size_t MaxColumns = 8; ///< deeper loops aren't drawn
  std::vector<std::vector<Range>> Columns;
  std::vector<size_t> Next; ///< of each column the first loop that hasn't ended
};

} // namespace

/// The first instruction of each loop, and the last one that branches back to it.
static std::map<uint64_t, uint64_t> findLoops(uint32_t Arch, ArrayRef<uint64_t> Words) {
  std::map<uint64_t, uint64_t> Loops;
  ISAInstruction Instruction;
  for (size_t I = 0; I < Words.size(); ++I) {
    decodeISAWord(Arch, Words[I], Instruction);
    // A call returns, so one that goes backwards makes no loop.
    if (Instruction.opcode == assembly::Opcode::CALL)
      continue;
    for (const ISASrcOperand &Src : Instruction.srcs) {
      int64_t Target = int64_t(I) + Src.value.integer();
      if (Src.value.tag == ISAOperandValue::BranchOffset && Target >= 0 && Target <= int64_t(I))
        Loops[Target] = I;
    }
  }
  return Loops;
}

//===----------------------------------------------------------------------===//
// The listing
//===----------------------------------------------------------------------===//

static void printCode(raw_ostream &OS, uint32_t Arch, ArrayRef<uint64_t> Words,
                      const KnownConstants &Constants, SourceLines Source) {
  constexpr unsigned NoteColumn = 64;
  // AssemblySource is bare, so only targets inside the code get labels and the others are shown as
  // distances. The lines are put together here and not by printISAListingLine, so this loop must
  // advance the position itself.
  ISAListingContext Context =
      buildISAListingContext(AssemblySource, collectISABranchTargets(Arch, Words));
  LoopLines Loops(findLoops(Arch, Words));
  ISAInstruction Instruction;
  for (uint64_t Word : Words) {
    decodeISAWord(Arch, Word, Instruction);
    // The line is collected in a string first, because its length decides where the notes begin.
    std::string Line, Notes;
    raw_string_ostream LineOS(Line), NotesOS(Notes);
    LineOS << format_decimal(Context.position, 6) << ' ';
    if (Context.longestLabel) {
      auto Label = Context.labels.find(Context.position);
      bool HasLabel = Label != Context.labels.end();
      // The joined label is a temporary string, which lives until the end of this statement; the
      // padding must be written within it. Lines without a label get the same width as blanks.
      LineOS << left_justify(HasLabel ? Label->second + ":" : "", Context.longestLabel + 2);
    }
    Loops.print(LineOS, Context.position);
    printISAInstruction(Context, LineOS, Instruction);
    printNotes(NotesOS, Instruction, Constants, Source.find(Context.position));
    if (!Notes.empty())
      LineOS.indent(Line.size() + 2 < NoteColumn ? NoteColumn - Line.size() : 2) << Notes;
    OS << Line << '\n';
    ++Context.position;
  }
}

static StringRef getStageName(const ShaderObjectHeader &Header) {
  // The mode is tested first, so a kernel is called one whatever its shader type says.
  if (Header.mode == KernelMode)
    return "kernel";
  switch (ObjectShaderType(Header.shaderType)) {
  case ObjectShaderType::Vertex:
    return "vertex shader";
  case ObjectShaderType::Fragment:
    return "fragment shader";
  case ObjectShaderType::Compute:
    return "compute shader";
  case ObjectShaderType::Geometry:
    return "geometry shader";
  case ObjectShaderType::Hull:
    return "hull shader";
  case ObjectShaderType::Domain:
    return "domain shader";
  // Without a default, a compiler can warn when a stage is added. Numbers that match no stage also
  // end at the plain "shader".
  case ObjectShaderType::Stage12:
  case ObjectShaderType::Other:
    break;
  }
  return "shader";
}

Expected<std::string> listShaderObject(StringRef Bytes) {
  ShaderObjectReader Reader(Bytes);
  std::optional<ShaderObjectHeader> Header = Reader.getHeader();
  if (!Header)
    return damaged("This is no shader object: it has %zu bytes, fewer than its header would need.",
                   Bytes.size());
  // The order matters: checkHeader makes sure that the section table lies within the bytes before
  // it is read, and checkSections does the same for the contents before a section is used.
  if (Error E = checkHeader(*Header, Bytes.size()))
    return std::move(E);
  if (Error E = checkSections(*Reader.getSectionTable(), Bytes.size()))
    return std::move(E);
  Expected<RawSection> Code = readSection(Reader, SECT_SHADER_CODE, "the instructions");
  if (!Code)
    return Code.takeError();
  // Without these sections the listing only lacks notes: an empty section makes KnownConstants and
  // SourceLines know nothing.
  std::optional<RawSection> Constants = Reader.getSection(SECT_CONST_TAB);
  std::optional<RawSection> Source = Reader.getSection(SECT_SRC_CODE_INTERLEAVE);

  std::string Text;
  raw_string_ostream OS(Text);
  // Words is only a view of the bytes, so Code must stay alive until the listing is printed. A
  // rest of less than eight bytes is dropped: 20 bytes give 2 words.
  ArrayRef<uint64_t> Words(reinterpret_cast<const uint64_t *>(Code->bytes.data()),
                           Code->bytes.size() / sizeof(uint64_t));
  OS << "// " << getStageName(*Header) << " for " << getArchitectureName(Header->architecture)
     << ", chip " << format_hex(Header->chipId, 10) << ", " << Words.size() << " instructions\n";
  // A checksum of 0 counts as not given. One that doesn't fit adds a line but doesn't stop the
  // listing.
  if (Header->checksum && Header->checksum != computeObjectChecksum(Bytes))
    OS << "// The checksum doesn't fit: the object was changed after it was written.\n";
  printCode(OS, Header->architecture, Words,
            KnownConstants(Constants ? ArrayRef<uint8_t>(Constants->bytes) : None),
            SourceLines(Source ? ArrayRef<uint8_t>(Source->bytes) : None));
  return Text;
}

} // namespace zgpu
