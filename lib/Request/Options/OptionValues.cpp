//===- OptionValues.cpp - Values of options as text -----------------------===//

#include "Request/Options/OptionValues.h"
#include "Foundation/Messages.h"
#include "Request/Options/ValueNames.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/MemoryBuffer.h"
#include <cstdlib>
#include <cstring>

using namespace llvm;
using namespace zcc;

static uint64_t getAddress(const void *Record) { return reinterpret_cast<uint64_t>(Record); }

//===----------------------------------------------------------------------===//
// Numbers and names
//===----------------------------------------------------------------------===//

uint32_t ValueReader::parseNumber(StringRef Text, uint64_t &Value) const {
  uint32_t Word = 0;
  if (const uint32_t Code = parseNumberList(Text, Word))
    return Code;
  Value = Word;
  return 0;
}

uint32_t ValueReader::parseBoolValue(StringRef Text, uint64_t &Value) const {
  if (Text.empty() || Text.equals_insensitive("true")) {
    Value = 1;
    return 0;
  }
  if (Text.equals_insensitive("false")) {
    Value = 0;
    return 0;
  }
  uint64_t Number;
  if (const uint32_t Code = parseNumber(Text, Number))
    return Code;
  Value = Number != 0;
  return 0;
}

/// A number, or one of the names. An unknown name is answered with all that there are.
static uint32_t parseNamedValue(const ZGPUCompiler::Context &Context, StringRef Text,
                                uint64_t &Value, NameSet Set, const char *Heading) {
  uint32_t Word = 0;
  if (parseNumberList(Text, Word) == 0) {
    Value = Word;
    return 0;
  }
  for (const NamedValue &Named : getNamedValues(Set))
    if (Named.name.equals_insensitive(Text)) {
      Value = Named.code;
      return 0;
    }
  Context.print(Heading);
  for (const NamedValue &Named : getNamedValues(Set))
    Context.print("\t" + Named.name + "\n");
  return TextResult::NoNumber;
}

uint32_t ValueReader::parseASICFamily(StringRef Text, uint64_t &Value) const {
  return parseNamedValue(context, Text, Value, NameSet::Family,
                         "Currently available ASICFamilys are: \n");
}

uint32_t ValueReader::parseClientID(StringRef Text, uint64_t &Value) const {
  return parseNamedValue(context, Text, Value, NameSet::Client,
                         "Currently available ClientIDs are: \n");
}

uint32_t ValueReader::parseASICID(StringRef Text, uint64_t &Value) const {
  const uint32_t Code =
      parseNamedValue(context, Text, Value, NameSet::Model, "Currently available ASICIDs are: \n");
  return Code && validateModels ? Code | Result::Failed : Code;
}

uint32_t ValueReader::parseChipID(StringRef Text, uint64_t &Value) const {
  const uint32_t Code = parseNumber(Text, Value);
  if (Code)
    zgpu::messages() << "Ignoring invalid ChipID: " << Text << '\n';
  return Code;
}

uint32_t ValueReader::parseColonUInt64(StringRef Text, uint64_t &Value) const {
  if (const size_t Colon = Text.find(':'); Colon != StringRef::npos)
    Text = Text.drop_front(Colon + 1);
  return parseUnsigned(Text, Value) ? 0 : TextResult::NoNumber;
}

uint32_t ValueReader::parseFloatValue(StringRef Text, uint64_t &Value) const {
  // A whole number is the pattern of the float's bits.
  if (parseNumber(Text, Value) == 0)
    return 0;
  Value = FloatToBits(std::atof(Text.str().c_str()));
  return 0;
}

//===----------------------------------------------------------------------===//
// Records
//===----------------------------------------------------------------------===//

static constexpr std::pair<StringLiteral, char> Escapes[] = {
    {"{space}", ' '}, {"{newline}", '\n'}, {"{return}", '\r'}, {"{tab}", '\t'}, {"{brace}", '{'}};

static const auto *findEscape(StringRef Text) {
  return find_if(Escapes, [&](const auto &Candidate) { return Text.startswith(Candidate.first); });
}
bool zcc::isTextEscape(StringRef Text) { return findEscape(Text) != std::end(Escapes); }

uint32_t ValueReader::parseEscapedString(StringRef Text, uint64_t &Value) const {
  Value = 0;
  // The log writes a null text so.
  if (Text == "NULL")
    return 0;
  auto *Copy = static_cast<char *>(allocateForText(arena, Text.size() + 1, 1));
  if (!Copy)
    return TextResult::NoMemory;
  Value = getAddress(Copy);
  while (!Text.empty()) {
    const auto *Escape = findEscape(Text);
    if (Escape == std::end(Escapes)) {
      *Copy++ = Text.front();
      Text = Text.drop_front();
      continue;
    }
    *Copy++ = Escape->second;
    Text = Text.drop_front(Escape->first.size());
  }
  return 0;
}

bool ValueReader::readBufferFile(StringRef Text, StringRef Keyword,
                                 const CSizedBuf *&Buffer) const {
  StringRef Path;
  if (Keyword.empty() || !matchQuotedCall(Text, Keyword, Path))
    return false;
  // Reading a device or a pipe might never end.
  auto File = sys::fs::is_regular_file(Path)
                  ? MemoryBuffer::getFile(Path, /*IsText=*/false, /*RequiresNullTerminator=*/false)
                  : std::make_error_code(std::errc::invalid_argument);
  if (!File) {
    zgpu::messages() << "Could not read file: " << Path << '\n';
    return false;
  }
  const size_t Size = (*File)->getBufferSize();
  void *Data = allocateForText(arena, Size, 8);
  if (!Data)
    return false;
  std::memcpy(Data, (*File)->getBufferStart(), Size);
  Buffer = new (arena) CSizedBuf{Data, Size};
  return true;
}

uint32_t ValueReader::parseConstSizedBuffer(StringRef Text, uint64_t &Value) const {
  if (const CSizedBuf * File; readBufferFile(Text, "readConstSizedBuffer", File)) {
    Value = getAddress(File);
    return 0;
  }
  uint32_t Size = 0;
  if (parseNumberList(Text, Size, /*AllowMore=*/true)) {
    context.print("Expected at least 1 dword for CSizedBuf value.\n");
    return TextResult::NoNumber;
  }
  const uint64_t NumWords = 1 + divideCeil(Size, 4);
  auto *Words = static_cast<uint32_t *>(allocateForText(arena, 4 * NumWords + 4, 8));
  if (!Words)
    return TextResult::NoMemory;
  // The size comes first. One word further, the data behind it has the alignment that containers
  // need.
  ++Words;
  if (parseNumberList(Text, {Words, size_t(NumWords)}, /*AllowMore=*/Size == 0)) {
    context.print("Expected format of SizeInBytes,Dwords for CSizedBuf value.\n");
    return TextResult::NoNumber;
  }
  Value = getAddress(new (arena) CSizedBuf{Words + 1, Size});
  return 0;
}

uint32_t ValueReader::parseUInt32PairAsUInt64(StringRef Text, uint64_t &Value) const {
  uint32_t Words[2] = {};
  if (const uint32_t Code = parseNumberList(Text, Words))
    return Code;
  Value = getAddress(new (arena) BufferRef{Words[0], Words[1]});
  return 0;
}

uint32_t ValueReader::parseSixDwords(StringRef Text, uint64_t &Value) const {
  auto *Limits = new (arena) ConstLimits{};
  Value = getAddress(Limits);
  return parseNumberList(Text, Limits->limits);
}

uint32_t ValueReader::parseInstrumentation(StringRef Text, uint64_t &Value) const {
  uint32_t Words[2] = {};
  if (const uint32_t Code = parseNumberList(Text, Words))
    return Code;
  Value = getAddress(new (arena) InstrumentationSetting{Words[0], Words[1]});
  return 0;
}

uint32_t ValueReader::parseDX11ShaderBinary(StringRef Text, uint64_t &Value) const {
  uint32_t Start[2] = {}; // a token with the version, then the size in words
  if (const uint32_t Code = parseNumberList(Text, Start, /*AllowMore=*/true)) {
    context.print("Expected at least 2 dwords for DX11SB value.\n");
    return Code;
  }
  auto *Words = static_cast<uint32_t *>(allocateForText(arena, 4 * uint64_t(Start[1]), 4));
  if (!Words)
    return TextResult::NoMemory;
  Value = getAddress(Words);
  const uint32_t Code = parseNumberList(Text, {Words, Start[1]});
  if (Code)
    context.print("Expected format of VerTok,SizeInDWORDS,Code for DX11SB value.\n");
  return Code;
}

uint32_t ValueReader::parse(OptionKind Kind, StringRef Text, uint64_t &Value) const {
  switch (Kind) {
  case OptionKind::Flag:
    return parseBoolValue(Text, Value);
  case OptionKind::Number:
    return parseNumber(Text, Value);
  case OptionKind::WideNumber:
    return parseColonUInt64(Text, Value);
  case OptionKind::Float:
    return parseFloatValue(Text, Value);
  case OptionKind::String:
    return parseEscapedString(Text, Value);
  case OptionKind::Buffer:
    return parseConstSizedBuffer(Text, Value);
  case OptionKind::BufferReference:
    return parseUInt32PairAsUInt64(Text, Value);
  case OptionKind::Limits:
    return parseSixDwords(Text, Value);
  case OptionKind::InstrumentationPair:
    return parseInstrumentation(Text, Value);
  case OptionKind::TokenStream:
    return parseDX11ShaderBinary(Text, Value);
  case OptionKind::Client:
    return parseClientID(Text, Value);
  case OptionKind::Family:
    return parseASICFamily(Text, Value);
  case OptionKind::Model:
    return parseASICID(Text, Value);
  case OptionKind::Chip:
    return parseChipID(Text, Value);
  case OptionKind::Element:
  case OptionKind::Ignored:
  case OptionKind::Skipped:
  case OptionKind::Unsupported:
  case OptionKind::Refused:
    break;
  }
  llvm_unreachable("This kind of option has no value in a text");
}
