//===- RequestXml.cpp - The log's dialect of XML --------------------------===//

#include "Request/Options/RequestXml.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/ConvertUTF.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;
using namespace zcc;

static constexpr char Blanks[] = " \t\n\r";
static constexpr char NameEnds[] = "/> \r\n\t";
static constexpr char AttributeEnds[] = " \n\r\t/";

//===----------------------------------------------------------------------===//
// Elements
//===----------------------------------------------------------------------===//

StringRef zcc::skipXmlSpaceAndComments(StringRef Text, std::string &Errors) {
  for (;;) {
    Text = Text.ltrim(" \t\n\v\f\r");
    if (!Text.startswith("<!--"))
      return Text;
    const size_t End = Text.find("-->", 4);
    if (End == StringRef::npos) {
      Errors += "End of comment not found. ";
      return Text;
    }
    Text = Text.drop_front(End + 3);
  }
}

size_t zcc::findXmlTagEnd(StringRef Text, size_t Start) {
  const size_t First = Text.find('>', Start);
  if (First == StringRef::npos)
    return First;
  size_t End = First;
  for (size_t Value = Text.take_front(End).find("=\"", Start); Value != StringRef::npos;) {
    const size_t Closing = Text.find('"', Value + 2);
    if (Closing > End)
      End = Text.find('>', Closing);
    if (Closing == StringRef::npos || End == StringRef::npos)
      return First; // the quotes don't belong together
    Value = Text.take_front(End).find("=\"", Closing + 1);
    if (Text.slice(Closing, std::min(Value, End)).contains('<'))
      return First; // another element begins: this one has no end
  }
  return End;
}

bool zcc::findXmlElement(StringRef Text, StringRef Name, XmlElement &Element, std::string &Errors,
                         bool StartTagOnly) {
  StringRef Rest = skipXmlSpaceAndComments(Text, Errors);
  if (!Rest.consume_front("<") || !Rest.consume_front(Name) || Rest.empty() ||
      !StringRef(NameEnds).contains(Rest.front()))
    return false;

  const size_t TagEnd = findXmlTagEnd(Rest);
  if (TagEnd == StringRef::npos) {
    Errors += ("Bad tag '" + Name + "', couldn't find end of tag\n").str();
    return false;
  }
  StringRef Attributes = skipXmlSpaceAndComments(Rest.take_front(TagEnd), Errors);
  Rest = Rest.drop_front(TagEnd + 1);
  const bool IsEmpty = Attributes.consume_back("/");
  if (IsEmpty || StartTagOnly) {
    Element = {Name, Attributes, {}, Rest};
    return true;
  }

  const std::string EndTag = ("</" + Name + ">").str();
  const size_t ContentEnd = Rest.find(EndTag);
  if (ContentEnd == StringRef::npos) {
    Errors += ("Bad tag '" + Name + "', couldn't find end tag: " + EndTag + "\n").str();
    return false;
  }
  Element = {Name, Attributes, Rest.take_front(ContentEnd),
             Rest.drop_front(ContentEnd + EndTag.size())};
  return true;
}

bool zcc::readXmlElement(StringRef Text, XmlElement &Element, std::string &Errors) {
  const StringRef Start = skipXmlSpaceAndComments(Text, Errors);
  if (!Start.startswith("<"))
    return false;
  const StringRef Name = Start.drop_front().ltrim(NameEnds);
  return findXmlElement(Start, Name.take_front(Name.find_first_of(NameEnds)), Element, Errors);
}

//===----------------------------------------------------------------------===//
// Attributes
//===----------------------------------------------------------------------===//

/// Takes `name=value` from the front of a text. A value in quotes ends at the closing one. Quotes
/// within quotes name a file, whose name ends with the word: requests reach no other folder.
static StringRef takeAttribute(StringRef &Text) {
  const size_t Value = Text.find("=\"");
  size_t End = Text.find_first_of(AttributeEnds);
  if (Value < End) {
    const size_t AfterQuote = Text.find('"', Value + 2) + 1;
    if (AfterQuote == Text.size() ||
        (AfterQuote && StringRef(AttributeEnds).contains(Text[AfterQuote])))
      End = AfterQuote;
  }
  const StringRef Attribute = Text.take_front(End);
  Text = Text.drop_front(Attribute.size());
  return Attribute;
}

StringRef zcc::getXmlAttribute(StringRef Attributes, StringRef Name) {
  for (StringRef Text = Attributes.ltrim(AttributeEnds); !Text.empty();
       Text = Text.ltrim(AttributeEnds)) {
    StringRef Attribute = takeAttribute(Text);
    if (Attribute.consume_front(Name) && Attribute.consume_front("="))
      return Attribute.trim('"');
  }
  return {};
}

void zcc::getXmlAttributeBool(StringRef Attributes, StringRef Name, bool &Value) {
  const StringRef Text = getXmlAttribute(Attributes, Name);
  if (!Text.empty())
    Value = Text.equals_insensitive("true") || Text == "1";
}

bool zcc::getXmlAttributeUInt(StringRef Attributes, StringRef Name, uint32_t &Value) {
  StringRef Text = getXmlAttribute(Attributes, Name);
  if (const size_t Colon = Text.find(':'); Colon != StringRef::npos)
    Text = Text.drop_front(Colon + 1);
  if (Text.empty())
    return false;
  uint64_t Number = 0;
  Value = parseUnsigned(Text, Number) && Number <= UINT32_MAX ? Number : 0;
  return true;
}

bool zcc::matchQuotedCall(StringRef Text, StringRef Keyword, StringRef &Quoted) {
  Text = Text.trim(Blanks);
  if (!Text.consume_front(Keyword) || !Text.consume_back(")"))
    return false;
  Text = Text.ltrim(Blanks);
  if (!Text.consume_front("("))
    return false;
  Text = Text.trim(Blanks);
  if (Text.size() < 2 || !Text.consume_front("\"") || !Text.consume_back("\""))
    return false;
  Quoted = Text;
  return true;
}

static bool readFileSize(StringRef Text, uint64_t &Size) {
  StringRef Path;
  if (!matchQuotedCall(Text, "getFileSize", Path))
    return false;
  Size = 0;
  if (sys::fs::is_regular_file(Path) && sys::fs::file_size(Path, Size))
    Size = 0;
  return true;
}

uint32_t zcc::readXmlNumber(StringRef Text, uint32_t &Value) {
  if (Text.empty())
    return 0;
  if (uint64_t Size; readFileSize(Text, Size)) {
    Value = Size;
    return 0;
  }
  Value = 0;
  return parseNumberList(Text, Value, /*AllowMore=*/true);
}

uint32_t zcc::readXmlUInt64(StringRef Text, uint64_t &Value) {
  if (Text.empty() || readFileSize(Text, Value))
    return 0;
  Value = 0;
  // Zeros in front don't make a number octal, as in all lists of numbers.
  StringRef Digits = Text;
  const unsigned Radix = Digits.consume_front("0x") ? 16 : 10;
  if (!Digits.getAsInteger(Radix, Value))
    return 0;
  uint32_t Words[2] = {};
  const uint32_t Code = parseNumberList(Text, Words, /*AllowMore=*/true);
  Value = Words[0] | uint64_t(Words[1]) << 32;
  return Code;
}

//===----------------------------------------------------------------------===//
// Texts that outlive the document
//===----------------------------------------------------------------------===//

void *zcc::allocateForText(BumpPtrAllocator &Arena, uint64_t Size, size_t Alignment) {
  // The allocator ends the process when there is no memory. Small blocks aren't larger than the
  // text that asks for them.
  constexpr uint64_t MostMemory = 1 << 30, SmallBlock = 1 << 12;
  if (Size > MostMemory || (Size > SmallBlock && Size + Arena.getTotalMemory() > MostMemory))
    return nullptr;
  // Nothing at all would have no address, which means "no memory".
  void *Memory = Arena.Allocate(std::max<uint64_t>(Size, 1), Alignment);
  std::memset(Memory, 0, Size);
  return Memory;
}

uint32_t zcc::readXmlString(StringRef Text, const char *&Value, BumpPtrAllocator &Arena) {
  Text = Text.trim('"');
  auto *Copy = static_cast<char *>(allocateForText(Arena, Text.size() + 1, 1));
  Value = Copy;
  if (!Copy)
    return TextResult::NoMemoryForString;
  std::memcpy(Copy, Text.data(), Text.size());
  return 0;
}

uint32_t zcc::readXmlWideString(StringRef Text, const uint32_t *&Value, uint64_t &Length,
                                BumpPtrAllocator &Arena) {
  Text = Text.trim('"');
  Value = nullptr;
  SmallVector<UTF32, 64> Characters(Text.size() + 1);
  const auto *Source = reinterpret_cast<const UTF8 *>(Text.data());
  UTF32 *Target = Characters.data();
  if (ConvertUTF8toUTF32(&Source, Source + Text.size(), &Target, Target + Characters.size(),
                         strictConversion) != conversionOK)
    return 0;

  Length = Target - Characters.data();
  auto *Copy = static_cast<uint32_t *>(allocateForText(Arena, 4 * (Length + 1), 4));
  if (!Copy) {
    Length = 0;
    return TextResult::NoMemoryForString;
  }
  std::memcpy(Copy, Characters.data(), 4 * Length);
  Value = Copy;
  return 0;
}

//===----------------------------------------------------------------------===//
// Writing
//===----------------------------------------------------------------------===//

void zcc::writeUIntAttribute(raw_ostream &OS, StringRef Name, uint32_t Value) {
  constexpr uint32_t LastDecimal = 999999;
  OS << ' ' << Name << "=\"";
  if (Value <= LastDecimal)
    OS << Value;
  else
    OS << "0x" << utohexstr(Value, /*LowerCase=*/true);
  OS << '"';
}

void zcc::writeIntAttribute(raw_ostream &OS, StringRef Name, int32_t Value) {
  OS << ' ' << Name << "=\"" << Value << '"';
}

void zcc::writeUInt64Attribute(raw_ostream &OS, StringRef Name, uint64_t Value) {
  OS << ' ' << Name << "=\"" << Value << '"';
}

void zcc::writePointerAttribute(raw_ostream &OS, StringRef Name, uint64_t Value) {
  OS << ' ' << Name << "=\"0x" << utohexstr(Value, /*LowerCase=*/true) << '"';
}

void zcc::writeFloatAttribute(raw_ostream &OS, StringRef Name, float Value) {
  SmallString<16> Text;
  raw_svector_ostream(Text) << format("%e", Value);
  OS << ' ' << Name << "=\"" << Text;
  // Where six digits aren't enough, the bits stand behind them.
  if (FloatToBits(std::atof(Text.c_str())) != FloatToBits(Value))
    OS << ":0x" << utohexstr(FloatToBits(Value), /*LowerCase=*/true);
  OS << '"';
}

void zcc::writeWordListAttribute(raw_ostream &OS, StringRef Name, ArrayRef<uint32_t> Words) {
  OS << ' ' << Name << "=\"";
  writeDataText({reinterpret_cast<const char *>(Words.data()), 4 * Words.size()}, OS, ",", "",
                /*AllowBase64=*/true);
  OS << '"';
}

void zcc::writeStringAttribute(raw_ostream &OS, StringRef Name, const char *Value) {
  OS << ' ' << Name << "=\"" << (Value ? Value : "") << '"';
}

void zcc::writeWideStringAttribute(raw_ostream &OS, StringRef Name, const uint32_t *Value,
                                   uint64_t Length) {
  SmallVector<char, 64> Text(4 * Length);
  const UTF32 *Source = Value;
  auto *Start = reinterpret_cast<UTF8 *>(Text.data());
  UTF8 *Target = Start;
  OS << ' ' << Name << "=\"";
  if (ConvertUTF32toUTF8(&Source, Value + Length, &Target, Start + Text.size(), strictConversion) ==
      conversionOK)
    OS.write(Text.data(), Target - Start);
  else
    writeDataText({reinterpret_cast<const char *>(Value), size_t(4 * Length)}, OS, ",", "",
                  /*AllowBase64=*/true);
  OS << '"';
}

void zcc::writeDataElement(raw_ostream &OS, StringRef Name, StringRef Indentation, StringRef Data) {
  const std::string LineBreak = ("\n" + Indentation + "  ").str();
  OS << Indentation << '<' << Name << ">\n" << Indentation << "  ";
  writeDataText(Data, OS, ",", LineBreak, /*AllowBase64=*/false);
  OS << '\n' << Indentation << "</" << Name << ">\n";
}
