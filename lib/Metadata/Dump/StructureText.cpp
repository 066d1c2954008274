//===- StructureText.cpp - Any of the driver's structures as text ---------===//

#include "Metadata/Dump/StructureText.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Records/Fields.h"
#include "Metadata/Records/StructureCatalogue.h"
#include "Metadata/Records/StructureTrees.h"
#include "llvm/Support/ConvertUTF.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/SwapByteOrder.h"

using namespace llvm;

namespace zcc {
namespace {

//===----------------------------------------------------------------------===//
// Reading
//===----------------------------------------------------------------------===//

/// A number as it lies there.
uint64_t readNumber(const char *Data, uint32_t Size) {
  // Starts from 0 because the copy fills just the first bytes, which are the low ones on a
  // little-endian host: the bytes 34 12 become 0x1234. Size must not be above 8.
  uint64_t Number = 0;
  std::memcpy(&Number, Data, Size);
  return Number;
}

// Reads without a check. FieldPrinter asks exists() first, and compareMetadata compares the sizes
// of both records before the comparer starts.
uint64_t readField(MetadataBuffer Data, const FieldRow &Field) {
  const uint64_t Number = readNumber(Data.data + Field.offset, Field.size());
  // The shift binds tighter than the mask. With firstBit 3 and width 2, the number 0x1A becomes 3
  // after the shift and stays 3 under the mask 3.
  return Field.kind == FieldKind::Bits
             ? Number >> Field.firstBit & maskTrailingOnes<uint64_t>(Field.width)
             : Number;
}

const void *readPointer(MetadataBuffer Data, const FieldRow &Field) {
  return reinterpret_cast<const void *>(readField(Data, Field));
}

/// What a pointer leads to. Nothing when not all elements lie in the structure's memory.
MetadataBuffer findElements(MetadataBuffer Data, const void *Address, uint64_t Count,
                            uint64_t ElementSize) {
  const MetadataBuffer Elements = Data.from(Address);
  // Divides rather than multiplies, since a huge count times the size could wrap around and seem
  // to fit. With 40 bytes left and elements of 12, a count of 3 passes and 4 does not. An element
  // size of 0 is treated as 1, so nothing is divided by 0.
  return Count <= Elements.size / std::max<uint64_t>(ElementSize, 1) ? Elements : MetadataBuffer();
}

/// A text with a 0 at its end. The names in the catalogue lie in the library, all others with the
/// structure.
std::optional<StringRef> findText(MetadataBuffer Data, const void *Address) {
  // First tries the structure's own memory. There the 0 must come before the end of the block,
  // otherwise there is no text.
  const MetadataBuffer Text = Data.from(Address);
  if (Text.size) {
    const StringRef Rest(Text.data, Text.size);
    const size_t End = Rest.find('\0');
    return End == StringRef::npos ? std::nullopt : std::make_optional(Rest.take_front(End));
  }
  // An address outside the block is accepted only when it is the very address of a name or
  // description in the catalogue. It is compared as a pointer and not read, so a stray address
  // does no harm here.
  for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id) {
    const metadata::VERSIONED_STRUCTURE_INFO Info = lookupStructureInfo(Id);
    if (Address && (Address == Info.metadataName || Address == Info.metadataDesc))
      return StringRef(static_cast<const char *>(Address));
  }
  return std::nullopt;
}

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

struct ValueName {
  FieldForm form;
  uint32_t value;
  const char *name;
};
// A table made from the rows of the .def file. One value may have different names under different
// forms, which is why printValue compares both.
constexpr ValueName ValueNames[] = {
#define VALUE_NAME(Form, Value, Name) {FieldForm::Form, Value, Name},
#include "zcc/Metadata/ValueNames.def"
};

void printValue(raw_ostream &OS, uint64_t Value, FieldForm Form) {
  switch (Form) {
  case FieldForm::Hex:
  case FieldForm::Handle:
    OS << "0x";
    OS.write_hex(Value);
    return;
  case FieldForm::Signed:
    // Just the low 32 bits count, so 0xFFFFFFFF prints as -1.
    OS << int32_t(Value);
    return;
  case FieldForm::Float:
    // The value holds the bits of a float and not a number: 0x3F800000 prints as 1.000000e+00.
    OS << format("%e", BitsToFloat(Value));
    return;
  default:
    OS << Value;
  }
  // Reached only by the forms that print in decimal; the cases above have returned. A value
  // without a row stays a bare number.
  for (const ValueName &Row : ValueNames)
    if (Row.form == Form && Row.value == Value)
      OS << " (" << Row.name << ')';
}

/// Statistics differ as soon as anything does. They would hide what it is.
constexpr uint32_t Incomparable = metadata::SHADER_STATS::StructureId;

/// Drivers take a text as ending with its first 0.
void printWithoutZeros(raw_ostream &OS, StringRef Text) {
  // Drops the zeros but keeps what follows them, so the characters A, 0, B print as "AB".
  for (const char C : Text)
    if (C)
      OS << C;
}

/// UTF-32, with a mark in front when a driver likes it, in either order of bytes.
std::string convertWideText(MetadataBuffer Text, uint64_t Length) {
  constexpr UTF32 OrderMark = 0xFEFF, SwappedMark = 0xFFFE0000;
  // Must come before the first character is looked at, since there is none.
  if (!Length)
    return "";
  // Copied into a vector because the text may lie at an address that isn't aligned for 32 bits,
  // and because swapping must not change the caller's data.
  std::vector<UTF32> Characters(Length);
  std::memcpy(Characters.data(), Text.data, Length * sizeof(UTF32));
  // The mark 0x0000FEFF reads as 0xFFFE0000 when the bytes are in the other order. Swapping all
  // characters also turns the mark back, so the test below finds and skips it. A text without a
  // mark is taken in the host's order.
  if (Characters[0] == SwappedMark)
    for (UTF32 &C : Characters)
      C = sys::getSwappedBytes(C);
  const UTF32 *Source = Characters.data(), *End = Source + Length;
  if (*Source == OrderMark)
    ++Source;

  // A character needs at most 4 bytes in UTF-8, so the target can't run out of space. The unused
  // rest is cut off after the conversion.
  std::string Result(4 * Length, '\0');
  auto *Begin = reinterpret_cast<UTF8 *>(Result.data()), *Target = Begin;
  if (ConvertUTF32toUTF8(&Source, End, &Target, Begin + Result.size(), strictConversion) !=
      conversionOK)
    return "*** Unable to convert wchar_t string to UTF8 ***";
  Result.resize(Target - Begin);
  return Result;
}

//===----------------------------------------------------------------------===//
// Printing
//===----------------------------------------------------------------------===//

constexpr unsigned LabelWidth = 81;

/// Prints the fields of one structure.
class FieldPrinter {
public:
  // Head describes the structure as the caller knows it, with its version and size; Data is the
  // memory from its start to the end of the block and may be longer than the structure.
  FieldPrinter(raw_ostream &OS, const DumpRequest &Request, const MetadataDescriptor *Head,
               MetadataBuffer Data, uint32_t Indent)
      : OS(OS), Request(Request), Head(Head), Data(Data), Indent(Indent) {}

  uint32_t print(const StructureRow &Structure);

private:
  /// Older structures are shorter. What they don't have is 0.
  bool exists(const FieldRow &Field) const {
    // The end of the field must lie within the structure's stated size and within the memory that
    // is there. A field of 8 bytes at offset 24 needs 32, so it is missing from a structure of 28
    // even if more memory follows.
    return Field.offset + Field.size() <= std::min(Head->m_ElementSize, Data.size);
  }
  uint64_t read(const FieldRow &Field) const { return exists(Field) ? readField(Data, Field) : 0; }

  bool isShown(const FieldRow &Field) const;
  uint32_t printField(const FieldRow &Field);
  uint32_t printPointer(const FieldRow &Field, uint64_t Count);
  uint32_t printArray(const FieldRow &Field, uint64_t Count);
  void printWords(MetadataBuffer Words, uint64_t Count);
  // Lines up with a label of LabelWidth at Indent + 4 when the index has one digit. The name must
  // be shorter than 77 characters, because the rest of the width is calculated without a sign.
  void printElementLabel(const FieldRow &Field, uint64_t Index) {
    // Longer numbers move the value, too.
    OS.indent(Indent + 4) << Field.name << '[' << Index << "]:";
    OS.indent(LabelWidth - 4 - StringRef(Field.name).size());
  }

  raw_ostream &OS;
  const DumpRequest &Request;
  const MetadataDescriptor *const Head;
  const MetadataBuffer Data;
  const uint32_t Indent;
};

uint32_t FieldPrinter::print(const StructureRow &Structure) {
  uint32_t Result = MetadataResult::Success;
  for (const FieldRow &Field : Structure.fields) {
    if (!isShown(Field))
      continue;
    // The label is a temporary string that left_justify only refers to, so it has to be printed
    // within the same statement.
    OS.indent(Indent + 2) << left_justify((Field.name + Twine(':')).str(), LabelWidth);
    // A field that can't be followed adds its bits, and the fields after it are still printed.
    Result |= printField(Field);
  }
  return Result;
}

bool FieldPrinter::isShown(const FieldRow &Field) const {
  // The version is asked for as well as the size, because a newer field may lie in space that an
  // older structure already had.
  if (Field.form == FieldForm::Hidden || !exists(Field) ||
      Field.since > StructureVersion(Head->m_MajorVersion, Head->m_MinorVersion))
    return false;
  // A field with a choice counts only while another field has the matching value, as with the
  // members of a union. If that other field is missing it reads as 0, so choiceValue 0 still
  // matches.
  if (Field.choice && read(*Field.choice) != Field.choiceValue)
    return false;
  return Field.form != FieldForm::Handle || !Request.comparableOutput;
}

uint32_t FieldPrinter::printField(const FieldRow &Field) {
  // A field without a count stands for one element. A count that an older structure lacks reads as
  // 0, so nothing is followed.
  const uint64_t Count = Field.count ? read(*Field.count) : 1;
  switch (Field.kind) {
  case FieldKind::Value:
  case FieldKind::Bits: {
    // The names for buffer slots hold for GL records only; elsewhere the same numbers are printed
    // plain.
    const bool HasNoName = Field.form == FieldForm::BufferSlot && !Request.glRecords;
    printValue(OS, read(Field), HasNoName ? FieldForm::Decimal : Field.form);
    OS << '\n';
    return MetadataResult::Success;
  }
  case FieldKind::Nested:
    // A nested structure lies within this one, so it needs no check of an address. Its heading
    // goes on the line of the field's label.
    return printStructure(OS, Request, getStructureTree(Field.structure), Data.from(Field.offset),
                          Indent + 2);
  case FieldKind::Pointer:
    return printPointer(Field, Count);
  case FieldKind::Array:
    return printArray(Field, Count);
  }
  llvm_unreachable("A field has one of five kinds");
}

uint32_t FieldPrinter::printPointer(const FieldRow &Field, uint64_t Count) {
  const char *Name = getStructure(Field.structure)->name;
  const void *Address = readPointer(Data, Field);
  const MetadataDescriptor *Element = findNestedDescriptor(Head, Field.structure);
  // The step is the element size in the caller's descriptor and not the one in the catalogue. An
  // array of older, shorter structures would otherwise be read at wrong places from its second
  // element on.
  const uint64_t Stride = Element ? Element->m_ElementSize : 0;
  const MetadataBuffer Elements = findElements(Data, Address, Count, Stride);
  const bool IsReadable = Element && Elements.data;

  // Without a count the pointer leads to a single structure. Null is a normal answer here; an
  // address that can't be followed is NoData.
  if (!Field.count) {
    OS << "([" << Name << "]*)\n";
    if (!Address)
      OS.indent(Indent + LabelWidth + 2) << "(NULL)\n";
    if (!Address || !IsReadable)
      return Address ? MetadataResult::NoData : MetadataResult::Success;
    OS.indent(Indent + LabelWidth + 2);
    return printStructure(OS, Request, Element, Elements, Indent + 4);
  }

  OS << '[' << Name << "][" << Count << "]\n";
  // A null array and a count of 0 are complete once the line with the count is out.
  if (!Address || !Count)
    return MetadataResult::Success;
  if (!IsReadable)
    return MetadataResult::NoData;
  uint32_t Result = MetadataResult::Success;
  for (uint64_t I = 0; I != Count; ++I) {
    printElementLabel(Field, I);
    Result |= printStructure(OS, Request, Element, Elements.from(I * Stride), Indent + 4);
  }
  return Result;
}

uint32_t FieldPrinter::printArray(const FieldRow &Field, uint64_t Count) {
  const void *Address = readPointer(Data, Field);
  if (Field.form == FieldForm::Text) {
    // A text ends with its 0, so Count plays no part for this form.
    const std::optional<StringRef> Text = findText(Data, Address);
    OS << Text.value_or("(null)") << '\n';
    return Address && !Text ? MetadataResult::NoData : MetadataResult::Success;
  }

  const MetadataBuffer Elements = findElements(Data, Address, Count, Field.elementSize);
  // It is all or nothing: if the array does not fit completely, no element is printed. The heading
  // still shows the count that the structure states.
  const uint64_t NumReadable = Elements.data ? Count : 0;
  switch (Field.form) {
  case FieldForm::Characters:
    OS << "char[" << Count << "] ";
    printWithoutZeros(OS, {Elements.data, NumReadable});
    OS << '\n';
    break;
  case FieldForm::WideCharacters:
    OS << "wchar_t[" << Count << "] L\"";
    printWithoutZeros(OS, convertWideText(Elements, NumReadable));
    OS << "\"\n";
    break;
  case FieldForm::Words:
    OS << "unsigned int[" << Count << "]\n";
    printWords(Elements, NumReadable);
    break;
  default:
    OS << (Field.form == FieldForm::RenderTargetFormat ? "ZCC_RenderTargetFormat["
           : Field.elementSize == 1                    ? "unsigned char["
                                                       : "unsigned int[")
       << Count << "]\n";
    // Steps and reads by elementSize, so bytes and words go through the same loop.
    for (uint64_t I = 0; I != NumReadable; ++I) {
      printElementLabel(Field, I);
      printValue(OS, readNumber(Elements.data + I * Field.elementSize, Field.elementSize),
                 Field.form);
      OS << '\n';
    }
  }
  // A null address with a count is accepted. NoData is for an address that is there but whose
  // elements could not be reached.
  return Address && NumReadable != Count ? MetadataResult::NoData : MetadataResult::Success;
}

/// Four words a line, below each other.
void FieldPrinter::printWords(MetadataBuffer Words, uint64_t Count) {
  // Starts in the column of the values. Six words give "0x" with four of them run together, then a
  // second line with two, set in by 2 more so that they stand below the digits and not below the
  // "0x".
  OS.indent(Indent + 2 + LabelWidth) << "0x";
  for (uint64_t I = 0; I != Count; ++I) {
    // Takes 4 bytes a word whatever the field says, so a field of the form Words must have an
    // elementSize of at least 4.
    OS << format("%08x", uint32_t(readNumber(Words.data + 4 * I, 4)));
    if (I % 4 == 3) {
      OS << '\n';
      OS.indent(Indent + 2 + LabelWidth + 2);
    }
  }
  OS << '\n';
}

} // namespace

uint32_t printStructure(raw_ostream &OS, const DumpRequest &Request, const MetadataDescriptor *Head,
                        MetadataBuffer Data, uint32_t Indent) {
  // Callers may pass on the result of a lookup unchecked: no descriptor, or one that isn't a
  // structure, ends here as NoData.
  if (!Head || Head->m_Type != DescriptorStructure)
    return MetadataResult::NoData;
  const StructureRow *Structure = getStructure(Head->m_StructureId);
  if (!Structure)
    return MetadataResult::NoData;
  OS << '[' << Structure->name << "] (Ver " << Head->m_MajorVersion << '.' << Head->m_MinorVersion
     << ")\n";
  // The heading with name and version is out before this test. A major version that isn't known,
  // or statistics in comparable output, therefore show just that line and count as success.
  if (!Structure->knowsMajorVersion(Head->m_MajorVersion) ||
      (Head->m_StructureId == Incomparable && Request.comparableOutput))
    return MetadataResult::Success;
  return FieldPrinter(OS, Request, Head, Data, Indent).print(*Structure);
}

//===----------------------------------------------------------------------===//
// Comparing
//===----------------------------------------------------------------------===//

namespace {

/// One structure against another.
class StructureComparer {
public:
  // Path is kept as a reference to a Twine, which itself refers to its parts. It must stay alive
  // until compare has returned; compareMetadata sees to that.
  StructureComparer(raw_ostream &OS, MetadataBuffer First, MetadataBuffer Second, const Twine &Path)
      : OS(OS), First(First), Second(Second), Path(Path) {}

  uint32_t compare(const StructureRow &Structure);

private:
  uint32_t compareField(const FieldRow &Field);
  uint32_t comparePointers(const FieldRow &Field);
  uint32_t compareTexts(const FieldRow &Field);
  uint32_t compareElements(const FieldRow &Field, uint64_t Count);
  uint32_t compareValues(uint64_t A, uint64_t B, FieldForm Form, const Twine &Field);

  // Gives the result for a difference, so that writing the line and returning are one step for the
  // callers.
  uint32_t report(const Twine &Field, StringRef A, StringRef B) {
    OS << Path << '.' << Field << ": " << A << " != " << B << '\n';
    return RESULT_DIFFERS;
  }

  raw_ostream &OS;
  const MetadataBuffer First, Second;
  const Twine &Path;
};

uint32_t StructureComparer::compare(const StructureRow &Structure) {
  uint32_t Result = 0;
  for (const FieldRow &Field : Structure.fields)
    if (Field.form != FieldForm::Handle && Field.form != FieldForm::Hidden)
      Result |= compareField(Field);
  return Result;
}

uint32_t StructureComparer::compareField(const FieldRow &Field) {
  switch (Field.kind) {
  case FieldKind::Value:
  case FieldKind::Bits:
    // No test for missing fields as in FieldPrinter: compareMetadata has already made sure that
    // both sides have the full size.
    return compareValues(readField(First, Field), readField(Second, Field), Field.form, Field.name);
  case FieldKind::Nested:
    return compareMetadata(OS, Field.structure, First.from(Field.offset), Second.from(Field.offset),
                           Path + "." + Field.name);
  case FieldKind::Pointer:
  case FieldKind::Array:
    return comparePointers(Field);
  }
  llvm_unreachable("A field has one of five kinds");
}

uint32_t StructureComparer::comparePointers(const FieldRow &Field) {
  if (Field.form == FieldForm::Text)
    return compareTexts(Field);
  uint64_t Count = 1;
  if (Field.count) {
    // Other counts have a line of their own, and then the elements don't belong together.
    Count = readField(First, *Field.count);
    // With counts of 2 and 3, the field that holds the count reports the difference and the
    // elements are left alone. Two counts of 0 have nothing to compare.
    if (!Count || Count != readField(Second, *Field.count))
      return 0;
  }
  const bool HasFirst = readPointer(First, Field), HasSecond = readPointer(Second, Field);
  // One null and one address is a difference by itself. The addresses are not compared with each
  // other.
  if (HasFirst != HasSecond)
    return report(Field.name, HasFirst ? "(non-null)" : "(null)",
                  HasSecond ? "(non-null)" : "(null)");
  return HasFirst ? compareElements(Field, Count) : 0;
}

uint32_t StructureComparer::compareTexts(const FieldRow &Field) {
  const std::optional<StringRef> A = findText(First, readPointer(First, Field));
  const std::optional<StringRef> B = findText(Second, readPointer(Second, Field));
  // Compares the characters and not the addresses. A null pointer and an empty text are different:
  // the line reads "(null)" against nothing.
  return A == B ? 0 : report(Field.name, A.value_or("(null)"), B.value_or("(null)"));
}

uint32_t StructureComparer::compareElements(const FieldRow &Field, uint64_t Count) {
  const uint64_t Size = Field.elementSize;
  const MetadataBuffer A = findElements(First, readPointer(First, Field), Count, Size);
  const MetadataBuffer B = findElements(Second, readPointer(Second, Field), Count, Size);
  // Both arrays must be readable in full, or none of their elements is compared.
  if (!A.data || !B.data)
    return MetadataResult::NoData;
  // A single structure is marked with "->" in the path, an element of an array with its index, so
  // element 2 of a field f ends in ".f[2]".
  if (!Field.count)
    return compareMetadata(OS, Field.structure, A, B, Path + "." + Field.name + "->");
  uint32_t Result = 0;
  for (uint64_t I = 0; I != Count; ++I) {
    const uint64_t At = I * Size;
    // Elements that are structures go back through compareMetadata and bring lines for their own
    // fields; plain numbers are compared here.
    if (Field.kind == FieldKind::Pointer)
      Result |= compareMetadata(OS, Field.structure, A.from(At), B.from(At),
                                Path + "." + Field.name + "[" + Twine(I) + "]");
    else
      Result |= compareValues(readNumber(A.data + At, Size), readNumber(B.data + At, Size),
                              Field.form, Field.name + Twine('[') + Twine(I) + "]");
  }
  return Result;
}

uint32_t StructureComparer::compareValues(uint64_t A, uint64_t B, FieldForm Form,
                                          const Twine &Field) {
  // Zero and minus zero, 0x00000000 and 0x80000000, are equal as floats though their bits differ.
  // A NaN equals nothing as a float, so the test of the bits is what keeps two identical ones from
  // being reported.
  if (A == B || (Form == FieldForm::Float && BitsToFloat(A) == BitsToFloat(B)))
    return 0;
  auto getText = [Form](uint64_t Value) -> std::string {
    // All lines go out as one text, which a 0 would end.
    if (Form == FieldForm::Characters || Form == FieldForm::Bytes)
      return Value ? std::string(1, char(Value)) : "\\0";
    std::string Text;
    raw_string_ostream OS(Text);
    // There is no request here that could tell whether the slots have names, so they are printed
    // as plain numbers.
    printValue(OS, Value, Form == FieldForm::BufferSlot ? FieldForm::Decimal : Form);
    return OS.str();
  };
  return report(Field, getText(A), getText(B));
}

} // namespace

uint32_t compareMetadata(raw_ostream &OS, uint32_t StructureId, MetadataBuffer First,
                         MetadataBuffer Second, const Twine &Path) {
  const StructureRow *Structure = getStructure(StructureId);
  assert(Structure && "There is no structure with this id");
  // Comes before the test of the size, so statistics are passed over even when one side is too
  // short to hold them.
  if (StructureId == Incomparable)
    return 0;
  // The comparer reads fields without further checks and depends on this line. Both sides need the
  // full size from the catalogue.
  if (std::min(First.size, Second.size) < Structure->size)
    return MetadataResult::NoData;
  // Each step has a name of its own because a Twine only points to its parts. In one expression
  // the inner Twines would be gone at the end of the statement, while the comparer still uses the
  // path.
  const Twine Open = Path + "[";
  const Twine Named = Open + Structure->name;
  const Twine Here = Named + "]";
  return StructureComparer(OS, First, Second, Here).compare(*Structure);
}

} // namespace zcc
