//===- GlslVersion.cpp - The language version that a shader asks for ------===//

#include "Program/GLES/GlslVersion.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

static constexpr char Blanks[] = " \t\v\f";
static constexpr char LineEnds[] = "\r\n";

/// Drops white space and comments in front. Returns false for a comment that doesn't end.
static bool skipSpaceAndComments(StringRef &Text, const char *Space) {
  for (;;) {
    Text = Text.ltrim(Space);
    if (Text.startswith("//")) {
      Text = Text.drop_front(std::min(Text.size(), Text.find_first_of(LineEnds)));
    } else if (Text.startswith("/*")) {
      const size_t End = Text.find("*/", 2);
      if (End == StringRef::npos)
        return false;
      Text = Text.drop_front(End + 2);
    } else {
      return true;
    }
  }
}

/// Drops what separates two words of a directive. Returns false when they aren't separated.
static bool skipGap(StringRef &Text) {
  const size_t Size = Text.size();
  return skipSpaceAndComments(Text, Blanks) && Text.size() != Size;
}

uint32_t zcc::sniffGlslVersion(StringRef Text) {
  constexpr uint32_t WithoutDirective = 100, Invalid = 0;
  Text = Text.take_front(Text.find('\0'));
  if (!skipSpaceAndComments(Text, " \t\v\f\r\n") || !Text.consume_front("#"))
    return WithoutDirective;
  if (!skipSpaceAndComments(Text, Blanks) || !Text.consume_front("version") || !skipGap(Text))
    return WithoutDirective;

  uint32_t Version;
  if (Text.empty() || !isDigit(Text.front()) || Text.consumeInteger(10, Version))
    return Invalid;
  if ((Version == 300 || Version == 310 || Version == 320) &&
      !(skipGap(Text) && Text.consume_front("es")))
    return Invalid;
  // The directive ends with its line.
  if (!skipSpaceAndComments(Text, Blanks) || Text.empty() ||
      !StringRef(LineEnds).contains(Text.front()))
    return Invalid;
  switch (Version) {
  case 100:
  case 300:
  case 310:
  case 320:
  case 400:
    return Version;
  }
  return Invalid;
}
