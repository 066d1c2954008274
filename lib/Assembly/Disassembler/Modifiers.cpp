//===- Modifiers.cpp - What follows the mnemonic --------------------------===//
//
// Each class of instructions has its own suffixes. Their order is fixed, and the
// assembler takes them in any case of letters.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/TextWriter.h"

using namespace llvm;

namespace zgpu {

// The value of the enumerator is the index, so the table must keep the order of ISAType. A value
// past the end gives "?" instead of reading beyond the table.
StringRef getISATypeName(ISAType Type) {
  static constexpr StringLiteral Names[] = {
      "",    "f16", "f32", "u8",  "u16", "u24", "u32",  "u64", "s8",     "s8_16", "s8_32",
      "s16", "s24", "s32", "s64", "b16", "b32", "bf16", "m16", "f8e5m2", "f8e4m3"};
  return unsigned(Type) < std::size(Names) ? StringRef(Names[unsigned(Type)]) : "?";
}

namespace {

/// Writes suffixes that are there only for some values.
class SuffixWriter {
public:
  explicit SuffixWriter(raw_ostream &OS) : OS(OS) {}

  void flag(bool IsSet, StringRef Text) {
    if (IsSet)
      OS << Text;
  }
  /// The text of a value; Unknown for values without one.
  template <size_t N>
  void choice(unsigned Value, const StringLiteral (&Texts)[N], StringRef Unknown) {
    // N comes from the table itself, so a value past its end gives Unknown. A -1 passed here
    // becomes a huge unsigned number and ends there too.
    OS << (Value < N ? StringRef(Texts[Value]) : Unknown);
  }
  // For fields in which 0 means that nothing was given. Where 0 is a real value, unlessAbsent is
  // used, which leaves out -1 only and so can write ".base0".
  void unlessZero(StringRef Before, uint32_t Value) {
    if (Value)
      OS << Before << Value;
  }
  void unlessAbsent(StringRef Before, int32_t Value) {
    if (Value != -1)
      OS << Before << uint32_t(Value);
  }
  void type(ISAType Type) {
    if (Type != ISAType::None)
      OS << '.' << getISATypeName(Type);
  }
  // One dot stands in front of both names, with nothing between them: f32 and f32 give ".f32f32".
  void typePair(ISAType First, ISAType Second) {
    if (First != ISAType::None || Second != ISAType::None)
      OS << '.' << getISATypeName(First) << getISATypeName(Second);
  }

  void operator()(ISACondition Condition) {
    choice(unsigned(Condition), {"", ".??", ".lt", ".le", ".gt", ".ge", ".eq", ".ne"}, ".??");
  }
  void operator()(const ISAAlu3Modifiers &M) { typePair(M.first, M.second); }
  void operator()(const ISAMovModifiers &M) {
    typePair(M.first, M.second);
    unlessZero(".w", M.width);
  }
  void operator()(const ISAEfuModifiers &M) {
    // The modifiers can be absent as a whole; then not even ".m" is written.
    if (!M)
      return;
    OS << ".m";
    choice(M->m, {"16", "32", "64"}, "?");
    OS << 'n';
    choice(M->n, {"16", "32", "64"}, "?");
    choice(unsigned(M->layout), {"", ".f", ".l"}, ".?");
    // Only the first type brings a dot. With m 0, n 1, layout 1 and the types f16 and f32 the text
    // is ".m16n32.f.f16f32".
    type(M->first);
    OS << getISATypeName(M->second);
  }
  void operator()(const ISAFlowModifiers &M) {
    unlessZero(".w", M.w);
    unlessAbsent(".", M.index);
  }
  void operator()(const ISATexModifiers &M);
  void operator()(const ISALdstModifiers &M);
  void operator()(const ISASyncModifiers &M);

private:
  raw_ostream &OS;
};

// The order of the calls is the order of the suffixes in the text, so moving a line changes the
// language.
void SuffixWriter::operator()(const ISATexModifiers &M) {
  unlessZero(".w", M.width);
  choice(M.shuffleMode, {"", ".brcst", ".horiz", ".vert", ".diag"}, ".???");
  unlessAbsent(".", M.index);
  flag(M.a, ".a");
  flag(M.o, ".o");
  flag(M.v, ".v");
  flag(M.s, ".s");
  flag(M.threeD, ".3d");
  flag(M.so, ".so");
  flag(M.lodz, ".lodz");
  flag(M.ilod, ".ilod");
  flag(M.iloda, ".iloda");
  flag(M.s2en, ".s2en");
  unlessAbsent(".mode", M.mode);
  // Value 1 lies inside the table but has no name, so it gives the same text as a value past the
  // end.
  choice(M.imageOperation,
         {"", ".???", ".hof", ".pcmn", ".sad", ".ssd", ".conv", ".mm", ".macroSAD", ".macroSSD",
          ".pack4SAD", ".pack4SSD"},
         ".???");
  unlessAbsent(".base", M.base);
  flag(M.clp, ".clp");
  choice(M.pattern, {"", ".l", ".diamond", ".horizontal2", ".vertical2"}, ".???");
  flag(M.oneD, ".1d");
  flag(M.s34, ".s34");
  flag(M.rck, ".rck");
  unlessAbsent(".fb.", M.fb);
  unlessAbsent(".offset", M.offset);
}

void SuffixWriter::operator()(const ISALdstModifiers &M) {
  choice(unsigned(M.space), {".??", "", ".??", ".??", ".l", ".g", ".gen"}, ".??");
  flag(M.n, ".n");
  choice(M.scope, {"", ".gpu", ".soc"}, ".??");
  unlessZero(".w", M.width);
  choice(M.typing, {"", ".typed", ".untyped"}, ".??");
  type(M.type);
  if (M.dimensions)
    OS << '.' << M.dimensions << 'd';
  unlessZero(".", M.count);
  // Unlike in the other choices, a value without a name leaves no trace here.
  choice(M.packing, {"", ".packed", ".unpacked"}, "");
  unlessAbsent(".mode", M.mode);
  unlessAbsent(".base", M.base);
  unlessZero(".vl", M.vl);
  flag(M.rck, ".rck");
  unlessAbsent(".offset", M.offset);
  // Absence must be tested first, because choice would turn -1 into ".?". Component 0 is a real
  // one and gives ".x".
  if (M.component != -1)
    choice(M.component, {".x", ".y", ".z", ".w"}, ".?");
}

void SuffixWriter::operator()(const ISASyncModifiers &M) {
  choice(unsigned(M.space), {".??", "", ".??", ".??", ".l", ".g"}, ".??");
  choice(M.access, {"", ".??", ".r", ".w", ".rw"}, ".??");
  flag(M.ack, ".ack");
  choice(M.level, {"", ".??", ".s", ".l"}, ".??");
  choice(M.sharing, {"", ".??", ".shr", ".all"}, ".??");
  type(M.type);
  flag(M.nohelper, ".nohelper");
  // Three numbers share the bare dot, so only their place among the suffixes tells them apart. The
  // first is left out at 0, the other two at -1.
  unlessZero(".", M.number1);
  unlessAbsent(".", M.number2);
  choice(M.aliasKind, {"", ".??", ".vgpr", ".tex", ".load", ".immtex", ".immload"}, ".??");
  unlessAbsent(".", M.number3);
}

} // namespace

void printISAModifiers(raw_ostream &OS, const ISAModifiers &Modifiers) {
  std::visit(SuffixWriter(OS), Modifiers);
}

} // namespace zgpu
