//===- TestCase.cpp - The test in the first comment of a module -----------===//

#include "Launch.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>
#include <cstdlib>

using namespace llvm;

namespace zgpu::execution {

// The first test lets equal infinities pass, whose difference would be NaN, and takes any NaN for
// any other. After it, an infinity or NaN on either side fails. The tolerance grows with the
// expected value only, so the order of the arguments matters: with Should 100, Share 0.01 and
// Least 0.5, results from 98.5 to 101.5 pass.
bool isNear(float Is, float Should, float Share, float Least) {
  if (Is == Should || (std::isnan(Is) && std::isnan(Should)))
    return true;
  return std::isfinite(Is) && std::isfinite(Should) &&
         std::fabs(Is - Should) <= Least + Share * std::fabs(Should);
}

// Appends to Values, so a caller can gather several lines in one list. When a word can't be read
// it returns false, and the values before that word stay in the list.
bool readTestValues(ArrayRef<StringRef> Words, bool IsFloat, TestValues &Values) {
  auto Read = [&](StringRef Word, TestValue &Value) {
    // Set before the special words return, because describeOpenResult takes the type of a `?` from
    // here.
    Value.IsFloat = IsFloat;
    if (Word == "dropped") {
      Value.IsDropped = true;
      return true;
    }
    if (Word == "?") {
      Value.IsOpen = true;
      return true;
    }
    if (IsFloat) {
      char *End;
      const std::string Text = Word.str();
      Value.Bits = FloatToBits(std::strtof(Text.c_str(), &End));
      // strtof stops at the first character it can't use, so only a word that is used up to its
      // end counts as a number.
      return !*End;
    }
    int64_t Number;
    // Base 0 takes prefixes such as 0x, and a leading zero means octal: 010 is 8. The range joins
    // signed and unsigned words, so -1 and 0xffffffff give the same bits.
    if (Word.getAsInteger(0, Number) || !(isInt<32>(Number) || isUInt<32>(Number)))
      return false;
    Value.Bits = Number;
    return true;
  };
  while (!Words.empty()) {
    TestValue Value;
    unsigned Count = 1;
    // `3 * 0.5 | 1` gives 0.5 0.5 0.5 1. Asking for more than two words ensures that one is left
    // to repeat after the count and the star are dropped.
    if (Words.size() > 2 && Words[1] == "*") {
      if (Words[0].getAsInteger(10, Count))
        return false;
      Words = Words.drop_front(2);
    }
    const StringRef Word = Words.front();
    Words = Words.drop_front();
    // A bar only parts rows for the reader and leaves no value. Repeated, as in `2 * |`, it goes
    // on to Read and fails.
    if (Word == "|" && Count == 1)
      continue;
    if (!Read(Word, Value))
      return false;
    Values.insert(Values.end(), Count, Value);
  }
  return true;
}

static bool isType(StringRef Word) { return Word == "f32" || Word == "i32" || Word == "u32"; }

// Needs a type and at least one word behind it. i32 and u32 are read alike, as integers.
bool readTypedValues(ArrayRef<StringRef> Words, TestValues &Values) {
  return Words.size() > 1 && isType(Words[0]) &&
         readTestValues(Words.drop_front(), Words[0] == "f32", Values);
}

std::string describeUnreadLine(StringRef Line) {
  return "this line of the test can't be read, see zgpu-exec --help: " + Line.trim().str();
}

// Tells a line of the test from a sentence that happens to start with the same word. `a f16 1 2`
// still counts, so that the caller reports the unknown type instead of skipping the line.
bool isNameWithValues(ArrayRef<StringRef> Words) {
  auto IsValue = [](StringRef Word) {
    double Number;
    return Word == "?" || Word == "|" || Word == "dropped" || !Word.getAsDouble(Number);
  };
  if (Words.size() < 2)
    return false;
  // Also behind a type that there isn't.
  return isType(Words[1]) || IsValue(Words[1]) ||
         (Words.size() > 2 && all_of(Words.drop_front(2), IsValue));
}

// Gives text only if there are expected values and all of them are `?`. Actual is a copy because
// its values take the expected type before they are printed.
std::string describeOpenResult(const std::string &Name, const TestValues &Expected,
                               TestValues Actual) {
  // Beside others it stands for whatever comes, such as a clock's time.
  if (Expected.empty() || !all_of(Expected, [](const TestValue &Value) { return Value.IsOpen; }))
    return "";
  const bool IsFloat = Expected.front().IsFloat;
  std::string Line =
      "its test has a `?`; the shader gives\n// result " + Name + (IsFloat ? " f32" : " i32");
  for (TestValue &Value : Actual) {
    Value.IsFloat = IsFloat;
    Line += " " + printValue(Value);
  }
  return Line;
}

// Reads the lines at the top that start with `;` and stops at the first other one. Reading goes on
// after a bad line, so Error names the last of them.
TestCase readTestCase(StringRef Source) {
  TestCase Test;
  while (Source.consume_front(";")) {
    StringRef Line;
    std::tie(Line, Source) = Source.split('\n');
    // Exactly one space must follow the semicolon; lines indented further are passed over as text.
    if (!Line.consume_front(" ") || Line.startswith(" "))
      continue;
    SmallVector<StringRef, 16> Words;
    SplitString(Line, Words, " \t\r");
    if (Words.empty())
      continue;
    const StringRef Kind = Words[0];
    ArrayRef<StringRef> Rest = makeArrayRef(Words).drop_front();
    auto Fail = [&] { Test.Error = describeUnreadLine(Line); };

    if (Kind == "groups") {
      for (unsigned I = 0; I < std::min<size_t>(3, Rest.size()); ++I)
        if (Rest[I].getAsInteger(10, Test.Groups[I]))
          Fail();
      continue;
    }
    if (Kind == "option") {
      unsigned Number, Value;
      if (Rest.size() != 2 || Rest[0].getAsInteger(10, Number) || Rest[1].getAsInteger(10, Value))
        continue; // a sentence
      Test.Options[Number] = Value;
      continue;
    }
    if (Kind == "kernel" && Rest.size() == 1) {
      Test.Kernel = Rest[0].str();
      continue;
    }
    if (Kind == "one-memory") {
      unsigned First, Second;
      if (Rest.size() != 2 || Rest[0].getAsInteger(10, First) || Rest[1].getAsInteger(10, Second))
        Fail();
      else
        Test.SameBuffers[Second] = First;
      continue;
    }
    if (Kind == "padding" && Rest.empty()) {
      Test.ReadsUnsetVariables = true;
      continue;
    }
    if (Kind == "scene") {
      unsigned Slot;
      // The slot must be read first, as it is the key of the entry that takes the address.
      if (Rest.size() != 2 || Rest[0].getAsInteger(10, Slot) ||
          Rest[1].getAsInteger(0, Test.Scenes[Slot]))
        Fail();
      continue;
    }
    if (Kind == "memory" && Rest.size() > 2) {
      uint64_t Address;
      TestValues Words;
      // Read into a list of its own first, so that a bad line adds no bytes to the memory.
      if (Rest[0].getAsInteger(0, Address) || !readTypedValues(Rest.drop_front(), Words)) {
        Fail();
        continue;
      }
      std::vector<uint8_t> &Bytes = Test.Memory.Global[Address];
      // The lowest byte goes first: 0x11223344 becomes 44 33 22 11. Another line with the same
      // address continues behind these bytes.
      for (const TestValue &Word : Words)
        for (unsigned Shift = 0; Shift != 32; Shift += 8)
          Bytes.push_back(Word.Bits >> Shift);
      continue;
    }
    if (Kind == "texture" || Kind == "image") {
      unsigned Slot, Width, Height;
      // `4x2` is 4 wide and 2 high. Without the x the second part is empty, which isn't a number,
      // so the line fails.
      if (Rest.size() < 2 || Rest[0].getAsInteger(10, Slot) ||
          Rest[1].split('x').first.getAsInteger(10, Width) ||
          Rest[1].split('x').second.getAsInteger(10, Height)) {
        Fail();
        continue;
      }
      TestImage &Image = (Kind == "texture" ? Test.Textures : Test.Images)[Slot];
      Image.Width = Width;
      Image.Height = Height;
      // Texels have no type word in front and are read as floats.
      if (!readTestValues(Rest.drop_front(2), true, Image.Values))
        Fail();
      continue;
    }

    const bool HasNumber =
        Kind == "uniform" || Kind == "buffer" || Kind == "pointer" || Kind == "value";
    if (!HasNumber && Kind != "input" && Kind != "result")
      continue;
    // Must come before the number is read: a sentence that starts with `value` or `buffer` is
    // skipped here, while behind this check a bad number is an error.
    if (!isNameWithValues(Rest))
      continue;
    unsigned Number = 0;
    if (HasNumber && Rest[0].getAsInteger(10, Number)) {
      Fail();
      continue;
    }
    // Lines with the same number or name share one entry, so a long list may go over several
    // lines: `buffer 0 f32 1` and then `buffer 0 f32 2` give 1 2.
    TestValues &Values = Kind == "uniform"   ? Test.Uniforms[Number]
                         : Kind == "buffer"  ? Test.Buffers[Number]
                         : Kind == "pointer" ? Test.Pointers[Number]
                         : Kind == "value"   ? Test.Arguments[Number]
                         : Kind == "input"   ? Test.Inputs[Rest[0].str()]
                                             : Test.Results[Rest[0].str()];
    if (!readTypedValues(Rest.drop_front(), Values))
      Fail();
  }
  return Test;
}

} // namespace zgpu::execution
