/*
 * Turns text into the words of a SPIR-V module in one pass. Each line is split into tokens, the
 * first is looked up as an opcode and the others are appended as operands, after which the word
 * count is filled in. Ids are handed out as names first turn up, so the header's bound is written
 * last.
 */
#include "SPVAssembler.h"
#include "Frontend/SPIRV/Enumerants.h"
#include "Frontend/SPIRV/Opcodes.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/ADT/StringSwitch.h"
#include <cstring>
#include <stdexcept>

using namespace llvm;

namespace zcc {

static const StringMap<uint32_t> &getOpcodes() {
  static const StringMap<uint32_t> Numbers{
#define SPV_OPCODE(Number, Name, ...) {#Name, Number},
#include "Frontend/SPIRV/Opcodes.def"
  };
  return Numbers;
}

/// Names that mean different numbers in different places don't occur here; write the number.
static const StringMap<uint32_t> &getEnumerants() {
  // Uniform is both a decoration and a storage class in SPIR-V, so the storage class goes by
  // StorageUniform here.
  static const StringMap<uint32_t> Numbers{
#define SPIRV(Number, Name, Symbol) {#Name, Number},
#define SPIRV_UNSUPPORTED SPIRV
#include "Symbols/BuiltInVariables.def"
#define SPV_DECORATION_FLAG(Number, Name, Bit) {#Name, Number},
#define SPV_DECORATION_VALUE(Number, Name) {#Name, Number},
#include "Frontend/SPIRV/Decorations.def"
      // capabilities, memory models
      {"Shader", 1}, {"Logical", 0}, {"GLSL450", 1}, {"None", 0},
      // execution models
      {"Vertex", 0}, {"TessellationControl", 1}, {"TessellationEvaluation", 2}, {"Geometry", 3},
      {"Fragment", 4}, {"GLCompute", 5}, {"TaskEXT", 5364}, {"MeshEXT", 5365},
      // execution modes
      {"OriginUpperLeft", 7}, {"EarlyFragmentTests", 9}, {"LocalSize", 17}, {"LocalSizeId", 38},
      // storage classes, which are no decorations either
      {"UniformConstant", 0}, {"Input", 1}, {"Output", 3}, {"Workgroup", 4}, {"Private", 6},
      {"Function", 7}, {"PushConstant", 9}, {"StorageBuffer", 12}, {"PhysicalStorageBuffer", 5349},
      {"StorageUniform", 2}};
  return Numbers;
}

namespace {

class Assembler {
public:
  // The bound must exceed the highest id, and NextId is just that at the end. Ids aren't reset, so
  // an Assembler serves for one module.
  std::vector<uint32_t> run(StringRef Text) {
    Words = {0x07230203, 0x00010300, 0, 0, 0};
    while (!Text.empty()) {
      auto [Line, Rest] = Text.split('\n');
      Text = Rest;
      assembleLine(Line);
    }
    Words[3] = NextId;
    return Words;
  }

private:
  void assembleLine(StringRef Line) {
    SmallVector<StringRef, 16> Tokens = split(Line);
    if (Tokens.empty())
      return;

    StringRef Result;
    if (Tokens.size() > 2 && Tokens[1] == "=") {
      Result = Tokens[0];
      Tokens.erase(Tokens.begin(), Tokens.begin() + 2);
    }
    auto Opcode = getOpcodes().find(Tokens[0]);
    if (Opcode == getOpcodes().end())
      throw std::runtime_error("no such instruction: " + Tokens[0].str());

    // These have no result type, so the result comes first.
    StringRef Name = Tokens[0];
    // Other instructions have the result type as first operand and the result second. With float
    // as id 1 and half as 2, "%half = OpConstant %float 0.5" gives the opcode word, 1, 2 and
    // 0x3F000000.
    const bool ResultFirst =
        Name.startswith("OpType") || Name == "OpLabel" || Name == "OpString" ||
        Name == "OpExtInstImport" || Name == "OpDecorationGroup";
    const size_t Start = Words.size();
    Words.push_back(Opcode->second);
    if (!Result.empty() && ResultFirst)
      addWord(Result);
    for (size_t I = 1; I != Tokens.size(); ++I) {
      addWord(Tokens[I]);
      if (I == 1 && !Result.empty() && !ResultFirst)
        addWord(Result);
    }
    // The upper half holds the length including this word, known only now: 4 for the constant
    // above.
    Words[Start] |= (Words.size() - Start) << 16;
  }

  static SmallVector<StringRef, 16> split(StringRef Line) {
    SmallVector<StringRef, 16> Tokens;
    for (Line = Line.ltrim(); !Line.empty() && Line[0] != ';'; Line = Line.ltrim()) {
      // A quoted text stays one token, spaces, semicolons and quotes included; addWord knows it by
      // its quote.
      size_t End = Line[0] == '"' ? Line.find('"', 1) + 1 : Line.find_first_of(" \t");
      Tokens.push_back(Line.take_front(End));
      Line = Line.drop_front(Tokens.back().size());
    }
    return Tokens;
  }

  // The order of the attempts decides: a real number is tried last, after integers and enumerants.
  // A name of digits such as %7 is still a name and gets the next free id, not 7. Negative numbers
  // keep their low 32 bits, so -1 becomes 0xFFFFFFFF.
  void addWord(StringRef Token) {
    int64_t Number;
    double Real;
    if (Token.consume_front("%"))
      return Words.push_back(getId(Token));
    if (Token[0] == '"')
      return addText(Token.drop_front().drop_back());
    if (Token.consume_front("0h") && !Token.getAsInteger(16, Number))
      return Words.push_back(Number);
    if (!Token.getAsInteger(0, Number))
      return Words.push_back(Number);
    auto Enumerant = getEnumerants().find(Token);
    if (Enumerant != getEnumerants().end())
      return Words.push_back(Enumerant->second);
    if (Token.getAsDouble(Real))
      throw std::runtime_error("no such enumerant: " + Token.str());
    const float Single = Real;
    Words.push_back(0);
    memcpy(&Words.back(), &Single, 4);
  }

  void addText(StringRef Text) {
    const size_t Start = Words.size();
    // The extra word guarantees a terminating zero, as resize fills with zeros: "main" takes two
    // words, "abc" one.
    Words.resize(Start + Text.size() / 4 + 1);
    memcpy(&Words[Start], Text.data(), Text.size());
  }

  uint32_t getId(StringRef Name) {
    // A new name starts with 0 in the map, which is never handed out and so means "no id yet".
    uint32_t &Id = Ids[Name];
    if (Id == 0)
      Id = NextId++;
    return Id;
  }

  std::vector<uint32_t> Words;
  StringMap<uint32_t> Ids;
  uint32_t NextId = 1;
};

} // namespace

std::vector<uint32_t> assembleSPIRV(StringRef Text) { return Assembler().run(Text); }

} // namespace zcc
