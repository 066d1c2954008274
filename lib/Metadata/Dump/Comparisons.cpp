//===- Comparisons.cpp - What differs between two compiles ----------------===//
//
// One line for each difference, with the way to it:
//
//   vs->shaderRegisterUsagePerFiber.[PAVONA_REGISTER_USAGE_PER_FIBER].numFullScalarRegsUsed: 8 != 9
//   VertexShader.SECT_SHADER_CODE[4].Asm: add.f r2.x, r2.x, r1.x; != mul.f r2.x, r2.x, r1.x;
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/TextWriter.h"
#include "Foundation/Recovery.h"
#include "Metadata/Dump/DumpedObjects.h"
#include "Metadata/Dump/RecordWalk.h"
#include "ShaderObject/Records.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zcc {
namespace {

//===----------------------------------------------------------------------===//
// Sections
//===----------------------------------------------------------------------===//

struct WordField {
  // Starts with a dot, as it is appended directly to the table's name and row number.
  const char *name;
  bool isHex;
};
// The order is that of the words in a row: field F describes word F. The four values must stay in
// front, because the two buffer tables use just the first NumValues entries.
constexpr WordField ConstantFields[] = {{".Value[0]", true},      {".Value[1]", true},
                                        {".Value[2]", true},      {".Value[3]", true},
                                        {".RegIdx", false},       {".DataFormatType", false},
                                        {".RegPrecision", false}, {".ConstFlags", true}};
constexpr unsigned NumValues = 4;

// The tables are compared, and their differences written, in this order. The instructions follow
// after the last one.
const struct {
  uint32_t type;
  const char *name;
  ArrayRef<WordField> fields;
} Tables[] = {
    {zgpu::SECT_CONST_TAB, "SECT_CONST_TAB", ConstantFields},
    {zgpu::SECT_IMM_CONST_BUF_TAB, "SECT_IMM_CONST_BUF_TAB", {ConstantFields, NumValues}},
    {zgpu::SECT_DEF_CONST_BUF_TAB, "SECT_DEF_CONST_BUF_TAB", {ConstantFields, NumValues}}};

/// Compares the constants and the instructions of two objects.
class SectionComparer {
public:
  // OS, Request and Path are kept as references, and a Twine may itself refer to temporaries. A
  // comparer must therefore not outlive the expression that makes it.
  SectionComparer(raw_ostream &OS, const DumpRequest &Request, StringRef First, StringRef Second,
                  const Twine &Path)
      : OS(OS), Request(Request), First(First), Second(Second), Path(Path) {}

  // Differences are gathered in Result as the comparison goes on. A section that can't be read
  // ends it, and the bits found until then are returned.
  uint32_t compare() {
    for (const auto &Table : Tables) {
      ObjectSection A, B;
      if (!get(Table.type, A, B))
        return Result;
      compareTable(Table.name, Table.fields, A, B);
    }
    ObjectSection A, B;
    if (get(zgpu::SECT_SHADER_CODE, A, B))
      compareCode(A, B);
    return Result;
  }

private:
  /// A section that an object doesn't have is empty.
  bool get(uint32_t Type, ObjectSection &A, ObjectSection &B) {
    // The single | reads both sections even if the first read fails, so A and B are both asked for
    // and the bits of both are kept.
    Result |= First.getSection(Type, A) | Second.getSection(Type, B);
    return !MetadataResult::failed(Result);
  }
  void compareTable(StringRef Name, ArrayRef<WordField> Fields, const ObjectSection &A,
                    const ObjectSection &B);
  void compareCode(const ObjectSection &A, const ObjectSection &B);

  // Writes one line, such as "SECT_CONST_TAB[2].RegIdx: 5 != 6", and marks the result. It doesn't
  // end the comparison, so one run can show many differences.
  void report(const Twine &Field, const Twine &A, const Twine &B) {
    OS << Path << Field << ": " << A << " != " << B << '\n';
    Result |= RESULT_DIFFERS;
  }

  raw_ostream &OS;
  const DumpRequest &Request;
  MetadataContext First, Second;
  const Twine &Path;
  uint32_t Result = MetadataResult::Success;
};

// Without leading zeros: 255 gives "0xff".
std::string toHex(uint64_t Value) { return "0x" + utohexstr(Value, /*LowerCase=*/true); }

void SectionComparer::compareTable(StringRef Name, ArrayRef<WordField> Fields,
                                   const ObjectSection &A, const ObjectSection &B) {
  // Rows are matched by their number alone. When the counts differ, only the counts are reported
  // and no row is looked at.
  if (A.size() != B.size())
    return report(Name + ".NumConstants", Twine(A.size()), Twine(B.size()));
  using Words = std::array<uint32_t, std::size(ConstantFields)>;
  for (uint32_t I = 0; I != A.size(); ++I) {
    const Words X = A.get<Words>(I), Y = B.get<Words>(I);
    // Only the words that Fields names are compared: eight in the constant table, four in the
    // buffer tables.
    for (unsigned F = 0; F != Fields.size(); ++F)
      if (X[F] != Y[F])
        report(Name + "[" + Twine(I) + "]" + Fields[F].name,
               Fields[F].isHex ? toHex(X[F]) : utostr(X[F]),
               Fields[F].isHex ? toHex(Y[F]) : utostr(Y[F]));
  }
}

// Unlike a table, code of different length is still compared as far as both go: with 10 and 12
// instructions the first 10 are. They are matched by position, so one inserted instruction can
// make all that follow it differ.
void SectionComparer::compareCode(const ObjectSection &A, const ObjectSection &B) {
  const std::string Name = "SECT_SHADER_CODE";
  if (A.size() != B.size())
    report(Name + ".NumInstructions", Twine(A.size()), Twine(B.size()));
  for (uint32_t I = 0; I != std::min(A.size(), B.size()); ++I) {
    const auto X = A.get<uint64_t>(I), Y = B.get<uint64_t>(I);
    if (X == Y)
      continue;
    const std::string Place = Name + "[" + std::to_string(I) + "]";
    // The bits are reported for each pair that differs, the text only when it differs too. A
    // change that the disassembler doesn't show is thus still seen.
    report(Place + ".uint64Bits", toHex(X), toHex(Y));
    // Not all bits are seen in the text.
    const std::string TextX = zgpu::disassembleISAWord(X, Request.architecture);
    const std::string TextY = zgpu::disassembleISAWord(Y, Request.architecture);
    if (TextX != TextY)
      report(Place + ".Asm", TextX, TextY);
  }
}

// The comparer is a temporary that lives until compare() has returned, which keeps Path valid for
// all of its use.
uint32_t diffObjectSections(raw_ostream &OS, const DumpRequest &Request, StringRef First,
                            StringRef Second, const Twine &Path) {
  return SectionComparer(OS, Request, First, Second, Path).compare();
}

//===----------------------------------------------------------------------===//
// Records
//===----------------------------------------------------------------------===//

/// Compares what a driver learns about both.
uint32_t diffRecords(raw_ostream &OS, const DumpRequest &Request, MetadataContext &First,
                     MetadataContext &Second, StandardRecord Kind) {
  // These refer to answers that belong to First and Second, so both contexts must live until the
  // comparison is done.
  MetadataBuffer A, B;
  // Both records are filled before either result is looked at, so a request with two bad inputs
  // gets both messages.
  const uint32_t NoFirst = fillRecord(First, getRecordTree(Kind), A);
  const uint32_t NoSecond = fillRecord(Second, getRecordTree(Kind), B);
  if (MetadataResult::failed(NoFirst))
    OS << "Unable to load input metadata.\n";
  if (MetadataResult::failed(NoSecond))
    OS << "Unable to load diff metadata.\n";
  const uint32_t Result = NoFirst | NoSecond;
  // Structures are compared only when both could be filled. Bits that don't count as failures are
  // kept beside the outcome of the comparison.
  return MetadataResult::failed(Result)
             ? Result
             : Result | diffMetadataStructures(OS, Request, A, B, getRecordTree(Kind), "");
}

// Ends a comparison that can't start: the driver gets the reason as text, the caller just the bit.
uint32_t refuse(const DumpRequest &Request, const char *Problem) {
  Request.print(Problem);
  return MetadataResult::Reported;
}

} // namespace

//===----------------------------------------------------------------------===//
// Two objects
//===----------------------------------------------------------------------===//

/// By ObjectShaderType.
static constexpr StandardRecord ObjectRecords[] = {StandardRecord::KiteVS, StandardRecord::KitePS,
                                                   StandardRecord::KiteCS, StandardRecord::KiteGS,
                                                   StandardRecord::KiteHS, StandardRecord::KiteDS};

static uint32_t diffObjectRecords(raw_ostream &OS, const DumpRequest &Request, StringRef First,
                                  StringRef Second, const zgpu::ShaderObjectHeader &Header) {
  // Records of other architectures aren't compared. That is a message and not a failure, so
  // diffObjects still returns what it finds in the sections.
  constexpr uint32_t Kite = 3;
  if (Header.architecture != Kite) {
    Request.print("Unrecognized Arch for diff support");
    return MetadataResult::Success;
  }
  // The type is read from the object and used as an index. The table has six entries, so 0 to 5
  // pass and 6 gets the message.
  if (Header.shaderType >= std::size(ObjectRecords)) {
    Request.print("Unimplemented shader type for diff support");
    return MetadataResult::Success;
  }
  // The contexts are made here since the filled records must stay alive throughout diffRecords.
  // They send their messages to the request's driver.
  MetadataContext A(First), B(Second);
  reportTo(Request, A);
  reportTo(Request, B);
  return diffRecords(OS, Request, A, B, ObjectRecords[Header.shaderType]);
}

uint32_t diffObjects(DumpRequest &Request) {
  const StringRef First = getBytes(Request.objectFile), Second = getBytes(Request.diffObjectFile);
  // The contexts are temporaries, but the headers are copies in an optional and remain usable
  // after them.
  const auto A = MetadataContext(First).getObjectHeader();
  const auto B = MetadataContext(Second).getObjectHeader();
  if (!A || !B)
    return MetadataResult::Reported;

  // All differences are collected first and sent in one call at the end. Two equal objects send no
  // text from here.
  std::string Text;
  raw_string_ostream OS(Text);
  uint32_t Result = MetadataResult::Success;
  if (A->mode != B->mode)
    OS << "Header.ApplicationType: " << A->mode << " != " << B->mode << '\n';
  if (A->shaderType != B->shaderType)
    OS << "Header.ShaderType: " << A->shaderType << " != " << B->shaderType << '\n';
  // Only the two header lines can have been written so far, so any text means that the objects are
  // of different kinds. Their records would have different layouts, and a comparison would say
  // nothing.
  if (!OS.str().empty()) {
    OS << "Header mismatch, skipping the rest of the diff.\n";
    Result = RESULT_DIFFERS;
  } else {
    // The single | runs both parts, so a failure in the records doesn't keep the sections from
    // being compared. The path is empty as there is just one object on each side.
    Result = diffObjectRecords(OS, Request, First, Second, *A) |
             diffObjectSections(OS, Request, First, Second, "");
  }
  if (!OS.str().empty())
    Request.print(Text);
  return Result;
}

//===----------------------------------------------------------------------===//
// Two programs
//===----------------------------------------------------------------------===//

uint32_t diffPipelines(DumpRequest &Request) {
  // Each side must agree in itself before the two are compared with each other.
  const auto Kind = getPipelineApplicationType(*Request.pipeline);
  const auto Other = getPipelineApplicationType(*Request.diffPipeline);
  if (!Kind || !Other)
    return refuse(Request, "The objects can't be read or don't belong together\n");
  if (Kind->applicationType != Other->applicationType)
    return refuse(Request, "Application type mismatch\n");
  if (Kind->architecture != Other->architecture)
    return refuse(Request, "Arch type mismatch\n");
  // Both sides are without objects here, which counts as equal. A program with objects against one
  // without has already ended as a type mismatch.
  if (Kind->applicationType == ApplicationType::None)
    return MetadataResult::Success;
  // The steps below read these fields instead of being given the values: the architecture chooses
  // the disassembler's tables, and glRecords the kind of record. They must be set before the
  // comparison starts.
  Request.architecture = Kind->architecture;
  Request.plainRecords = Kind->applicationType == ApplicationType::Plain;
  Request.glRecords = Kind->applicationType == ApplicationType::Graphics;
  if (!Request.plainRecords && !Request.glRecords)
    return refuse(Request, "Unimplemented application type");

  const std::vector<StringRef> First = getObjects(*Request.pipeline);
  const std::vector<StringRef> Second = getObjects(*Request.diffPipeline);
  MetadataContext A, B;
  reportTo(Request, A);
  reportTo(Request, B);
  // Both programs are loaded even if the first one fails, and the bits of both go into the result.
  uint32_t Result = A.loadObjects(First) | B.loadObjects(Second);
  std::string Text;
  raw_string_ostream OS(Text);
  // A check that fails while the records are filled or compared ends only this part. The return
  // below then skips the sections and drops the text collected so far.
  const auto Failure = zgpu::runProtected([&] {
    Result |=
        diffRecords(OS, Request, A, B,
                    Request.glRecords ? StandardRecord::Program : StandardRecord::GraphicsPipeline);
  });
  if (Failure)
    return Result | reportFailedCheck(Request, *Failure);

  // The lists may differ in length, and names exist for NumSlots slots only. With 5 and 3 objects,
  // slots 0 to 2 are compared.
  const size_t NumSlots = std::min({First.size(), Second.size(), size_t(StageSlot::NumSlots)});
  // A stage that only one program has is passed over without a word, as there is nothing to
  // compare it with.
  for (size_t Slot = 0; Slot != NumSlots; ++Slot)
    if (!First[Slot].empty() && !Second[Slot].empty())
      Result |= diffObjectSections(OS, Request, First[Slot], Second[Slot],
                                   StageSlot::getName(Slot) + ".");
  if (!OS.str().empty())
    Request.print(Text);
  return Result;
}

//===----------------------------------------------------------------------===//
// Two answers
//===----------------------------------------------------------------------===//

/// What an answer has at least.
static uint64_t getStaticSize(const MetadataDescriptor *List) {
  // The result is the end of the member that reaches furthest. With 4 bytes at offset 8 and a
  // pointer at offset 16 it is 24, where pointers have 8 bytes.
  uint64_t Size = 0;
  for (; List->m_Type != DescriptorEnd; ++List) {
    const bool IsStructure = List->m_Type == DescriptorStructure;
    const bool IsPointer = List->m_Type == DescriptorObjects;
    // The entry of a structure gives its whole size, so its offset isn't added. Objects are
    // reached through a pointer, and only that pointer lies in the answer itself.
    Size = std::max(Size, (IsStructure ? 0 : List->m_Offset) +
                              (IsPointer ? sizeof(void *) : List->m_ElementSize));
    if (IsStructure) // what follows describes its members
      break;
  }
  return Size;
}

uint32_t diffRequestMetadata(DumpRequest &Request) {
  // The text is all that this step would give, so without a callback it succeeds before any input
  // is checked.
  if (!Request.textCallback)
    return MetadataResult::Success;
  if (!Request.metadataDescriptor)
    return refuse(Request, "No metadata descriptor specified\n");
  const StringRef First = getBytes(Request.metadata), Second = getBytes(Request.diffMetadata);
  // The smaller answer must hold every fixed member, or the comparison would read past its end. If
  // 24 bytes are needed, answers of 20 and 32 are refused.
  if (std::min(First.size(), Second.size()) < getStaticSize(Request.metadataDescriptor))
    return refuse(Request, "Structure size mismatch, unable to compare metadata.\n");

  std::string Text;
  raw_string_ostream OS(Text);
  const uint32_t Result =
      diffMetadataStructures(OS, Request, {First.data(), First.size()},
                             {Second.data(), Second.size()}, Request.metadataDescriptor, "");
  if (!OS.str().empty())
    Request.print(Text);
  return Result;
}

} // namespace zcc
