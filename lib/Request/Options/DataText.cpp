//===- DataText.cpp - Numbers and blocks of data as text ------------------===//

#include "Request/Options/DataText.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;
using namespace zcc;

static constexpr char Blanks[] = " \t\n\r";
static constexpr char Separators[] = " \n\r\t,";
static constexpr size_t WordsPerLine = 15;

//===----------------------------------------------------------------------===//
// Base 64
//===----------------------------------------------------------------------===//

static constexpr char Alphabet[] =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

bool zcc::base64Encode(ArrayRef<uint8_t> Bytes, raw_ostream &OS) {
  for (; !Bytes.empty(); Bytes = Bytes.drop_front(std::min<size_t>(3, Bytes.size()))) {
    const ArrayRef<uint8_t> Group = Bytes.take_front(3);
    uint32_t Bits = 0;
    for (size_t I = 0; I != 3; ++I)
      Bits = Bits << 8 | (I < Group.size() ? Group[I] : 0);
    char Text[4];
    for (size_t I = 0; I != 4; ++I)
      Text[I] = I <= Group.size() ? Alphabet[Bits >> (18 - 6 * I) & 63] : '=';
    OS.write(Text, 4);
  }
  return true;
}

static int getBase64Digit(char C) {
  if (C >= 'A' && C <= 'Z')
    return C - 'A';
  if (C >= 'a' && C <= 'z')
    return C - 'a' + 26;
  if (C >= '0' && C <= '9')
    return C - '0' + 52;
  return C == '+' ? 62 : C == '/' ? 63 : -1;
}

bool zcc::base64Decode(StringRef Text, MutableArrayRef<uint8_t> Bytes, size_t &Count) {
  size_t Written = 0;
  uint32_t Bits = 0;
  unsigned Characters = 0, Padding = 0;
  for (char C : Text) {
    const int Digit = C == '=' ? 0 : getBase64Digit(C);
    if (Digit < 0)
      continue;
    Padding += C == '=';
    Bits = Bits << 6 | Digit;
    if (++Characters != 4)
      continue;

    if (Padding > 2)
      return false;
    const unsigned NumBytes = 3 - Padding;
    if (Written + NumBytes > Bytes.size())
      return false;
    for (unsigned I = 0; I != NumBytes; ++I)
      Bytes[Written++] = Bits >> (16 - 8 * I);
    if (Padding)
      break;
    Bits = Characters = 0;
  }
  Count = Written;
  return true;
}

//===----------------------------------------------------------------------===//
// Reading
//===----------------------------------------------------------------------===//

namespace {

/// Takes one token of a list after the other.
class NumberReader {
public:
  explicit NumberReader(MutableArrayRef<uint32_t> Words) : Words(Words) {}

  bool isFull() const { return Next == Words.size(); }
  size_t getCount() const { return Next; }

  bool read(StringRef Token) {
    if (const size_t Colon = Token.find(':'); Colon != StringRef::npos)
      Token = Token.drop_front(Colon + 1);
    Token = Token.trim(Blanks);
    if (Token.consume_front("b64#"))
      return readBase64(Token);
    if (Token.consume_front("0x"))
      return readHexadecimal(Token);
    return readDecimal(Token);
  }

private:
  void add(uint32_t Word) {
    if (!isFull())
      Words[Next++] = Word;
  }

  bool readBase64(StringRef Text) {
    // Sixteen characters make three whole words.
    for (; !Text.empty() && !isFull(); Text = Text.drop_front(std::min<size_t>(16, Text.size()))) {
      uint8_t Bytes[12] = {};
      size_t Count = 0;
      if (!base64Decode(Text.take_front(16), Bytes, Count))
        return false;
      for (size_t I = 0; I < Count; I += 4) {
        uint32_t Word;
        std::memcpy(&Word, Bytes + I, sizeof Word);
        add(Word);
      }
    }
    return true;
  }

  bool readHexadecimal(StringRef Digits) {
    if (Digits.size() > 8 && Digits.size() % 8)
      return false;
    for (; !Digits.empty() && !isFull();
         Digits = Digits.drop_front(std::min<size_t>(8, Digits.size()))) {
      uint32_t Word;
      if (Digits.take_front(8).getAsInteger(16, Word))
        return false;
      add(Word);
    }
    return true;
  }

  bool readDecimal(StringRef Digits) {
    const bool IsNegative = Digits.consume_front("-");
    uint64_t Number;
    if (Digits.size() > 10 || Digits.getAsInteger(10, Number))
      return false;
    add(IsNegative ? -Number : Number);
    return true;
  }

  MutableArrayRef<uint32_t> Words;
  size_t Next = 0;
};

} // namespace

static uint32_t readNumbers(NumberReader &Reader, StringRef Text, bool AllowMore) {
  for (Text = Text.ltrim(Separators); !Text.empty(); Text = Text.ltrim(Separators)) {
    if (Reader.isFull())
      return AllowMore ? 0 : TextResult::NoNumber;
    const StringRef Token = Text.take_front(Text.find_first_of(Separators));
    Text = Text.drop_front(Token.size());
    if (!Reader.read(Token))
      return TextResult::NoNumber;
  }
  return 0;
}

uint32_t zcc::parseNumberList(StringRef Text, MutableArrayRef<uint32_t> Words, bool AllowMore) {
  NumberReader Reader(Words);
  return readNumbers(Reader, Text, AllowMore);
}

uint32_t zcc::parseNumberList(StringRef Text, std::vector<uint32_t> &Words) {
  Words.resize(Text.size()); // more than a text of this length can have
  NumberReader Reader(Words);
  const uint32_t Code = readNumbers(Reader, Text, /*AllowMore=*/false);
  Words.resize(Reader.getCount());
  return Code;
}

bool zcc::parseUnsigned(StringRef Text, uint64_t &Value) {
  unsigned Radix = 10;
  if (Text.consume_front("0x"))
    Radix = 16;
  else if (Text.consume_front("0b"))
    Radix = 2;
  else if (Text.size() > 1 && Text.front() == '0')
    Radix = 8;
  return !Text.getAsInteger(Radix, Value);
}

//===----------------------------------------------------------------------===//
// Writing
//===----------------------------------------------------------------------===//

static uint32_t getWord(StringRef Data, size_t Index) {
  uint32_t Word = 0;
  std::memcpy(&Word, Data.data() + 4 * Index, std::min<size_t>(4, Data.size() - 4 * Index));
  return Word;
}

/// Is base 64 no longer than these words with their separators?
static bool prefersBase64(StringRef Data, size_t NumWords) {
  size_t Digits = 0;
  for (size_t I = 0; I != NumWords; ++I)
    Digits += std::to_string(getWord(Data, I)).size() + 1;
  return 16 * NumWords + 12 <= 3 * Digits;
}

void zcc::writeDataText(StringRef Data, raw_ostream &OS, const char *Separator, StringRef LineBreak,
                        bool AllowBase64) {
  assert(Separator && "Data texts need a separator");
  auto writeBase64 = [&](StringRef Bytes) {
    OS << "b64#";
    base64Encode({reinterpret_cast<const uint8_t *>(Bytes.data()), Bytes.size()}, OS);
  };
  auto canBeBase64 = [](StringRef Bytes) {
    return Bytes.size() >= 5 && Bytes.size() % 4 == 0 &&
           prefersBase64(Bytes, std::min(Bytes.size() / 4, WordsPerLine));
  };

  if (Data.empty()) {
    OS << '0';
    return;
  }
  if (AllowBase64 && canBeBase64(Data))
    return writeBase64(Data);

  const size_t NumWords = divideCeil(Data.size(), 4);
  for (size_t I = 0; I < NumWords; ++I) {
    if (!LineBreak.empty() && I && I % WordsPerLine == 0) {
      OS << LineBreak;
      const StringRef Line = Data.substr(4 * I, 4 * WordsPerLine);
      if (canBeBase64(Line)) {
        writeBase64(Line);
        I += WordsPerLine - 1;
        continue;
      }
    }
    const uint32_t Word = getWord(Data, I);
    if (Word < 100000000)
      OS << Word;
    else
      OS << "0x" << utohexstr(Word, /*LowerCase=*/true);
    OS << Separator;
  }
}
