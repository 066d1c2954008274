//===- ZGPUAsmParser.cpp - Reads what the printer writes ------------------===//
//
// The line becomes a list of tokens. Each opcode with the mnemonic is tried in turn, by the items
// of its text: first with registers of exactly its classes, then with others too. When none fits,
// the error is where the one that came furthest got stuck.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/ZGPUAsmParser.h"
#include "Backend/Target/Description/AsmText.h"
#include "Backend/Target/Description/ZGPUInstPrinter.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/MadeOnce.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/MC/MCAsmInfo.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/MCExpr.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCParser/AsmLexer.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Names
//===----------------------------------------------------------------------===//

/// A component of the constant file: c5.y, hc5.y.
static unsigned matchConstRegister(StringRef Name) {
  // The name comes in lower case. "hc5.y" loses its "h" and "c5", which leaves ".y": number 5,
  // component 1, so N is 4 * 5 + 1 = 21 in the half file.
  const bool IsHalf = Name.consume_front("h");
  unsigned Number;
  // consumeInteger returns true on failure. What is left must be a dot and one letter, so "c5" and
  // "c5.xy" are refused here.
  if (!Name.consume_front("c") || Name.consumeInteger(10, Number) || Name.size() != 2 ||
      Name[0] != '.')
    return 0;
  const size_t Component = StringRef("xyzw").find(Name[1]);
  // NUM_CONST_FULL counts components, four for each number. The bound on Number keeps N below it
  // even for component w.
  if (Component == StringRef::npos || Number >= ZGPU::NUM_CONST_FULL / 4)
    return 0;
  const unsigned N = 4 * Number + Component;
  return IsHalf ? ZGPU::constHalf(N) : ZGPU::constFull(N);
}

// Upper and lower case count as the same. Returns 0 for a name that is no register, and callers
// test for that.
unsigned matchRegisterName(StringRef Name) {
  const StringMap<unsigned> &Registers = madeOnce([] {
    StringMap<unsigned> Map;
    // Number 0 means "no register" and gets no name. The keys are in lower case because the lookup
    // below uses a lowered name.
    for (unsigned Reg = 1; Reg != ZGPU::NUM_TABLE_REGS; ++Reg)
      Map[StringRef(ZGPUInstPrinter::getRegisterName(Reg)).lower()] = Reg;
    return Map;
  });
  const std::string Lower = Name.lower();
  // The table's own C0 and HC0 only stand for the file.
  if (unsigned Constant = matchConstRegister(Lower))
    return Constant;
  return Registers.lookup(Lower);
}

/// The first and the last register of r0.xyz; 0 for what is no register.
static std::pair<unsigned, unsigned> matchRegisterGroup(StringRef Name) {
  // "r0.xyz" gives the base r0 and the letters xyz. A name without a dot, or with one letter
  // behind it, is looked up whole, and its first and last register are the same.
  auto [Base, Letters] = Name.split('.');
  if (Letters.size() < 2)
    return {matchRegisterName(Name), matchRegisterName(Name)};
  const unsigned First = matchRegisterName((Base + "." + Letters.take_front()).str());
  // The letters must be an unbroken run of xyzw: "yz" is one, "xz" and "yx" are not.
  if (!First || !StringRef("xyzw").contains(Letters.lower()))
    return {0, 0};
  // Relies on the components of a register having consecutive numbers: r0.yzw starts at r0.y and
  // ends two further, at r0.w.
  return {First, First + Letters.size() - 1};
}

/// The opcodes that a mnemonic can be.
static ArrayRef<unsigned> getOpcodes(StringRef Mnemonic) {
  // Each list is in the order of the opcode numbers. parseAsmInstruction takes the first opcode
  // that fits, so this order decides between equals.
  const StringMap<std::vector<unsigned>> &Opcodes = madeOnce([] {
    StringMap<std::vector<unsigned>> Map;
    for (unsigned Opcode = ZGPU::AADDBAs32Mi; Opcode != ZGPU::INSTRUCTION_LIST_END; ++Opcode)
      Map[getAsmText(Opcode).Mnemonic].push_back(Opcode);
    return Map;
  });
  auto It = Opcodes.find(Mnemonic);
  // The result points into the map's own vector, so the map has to stay as it is. An unknown
  // mnemonic gives an empty list.
  return It == Opcodes.end() ? ArrayRef<unsigned>() : makeArrayRef(It->second);
}

//===----------------------------------------------------------------------===//
// One attempt
//===----------------------------------------------------------------------===//

namespace {

/// Which registers an opcode accepts.
enum class Precision {
  OfOpcode,  ///< those of its classes
  OfSources, ///< its results may be converted, and only arithmetic cares for the width of sources
  Uniform,   ///< the sources of arithmetic have one width, whichever it is
};

/// Reads the operands of one opcode. Each read function returns false when the tokens don't fit;
/// the attempt is over then, and Expected says what was missing at token Next.
class Attempt {
public:
  // Tokens and Context are borrowed and must outlive the attempt. Next and Word are copies, so
  // each attempt starts behind the mnemonic with the flags alone in its word, whatever an earlier
  // one did.
  Attempt(ArrayRef<AsmToken> Tokens, unsigned Next, uint64_t Word, unsigned Opcode, Precision Match,
          MCContext &Context)
      : Tokens(Tokens), Next(Next), Word(Word), Opcode(Opcode), Desc(ZGPUInsts[Opcode]),
        Match(Match), Context(Context) {}

  // Comes first, and once. After true, getInst() gives the result; after false, getPosition() and
  // getExpected() describe the failure.
  bool read(StringRef Suffix);
  MCInst getInst() const;

  unsigned getPosition() const { return Next; }
  const std::string &getExpected() const { return Expected; }

private:
  // There is no bounds check. The token list ends with two ends of statement, so Next and Next + 1
  // can be read as long as Next doesn't pass the first of them.
  const AsmToken &token() const { return Tokens[Next]; }
  bool is(AsmToken::TokenKind Kind) const { return token().is(Kind); }
  bool isWord(StringRef Text) const {
    return is(AsmToken::Identifier) && token().getString() == Text;
  }
  // Returns false so that a caller can return it directly. A later call replaces the text, so an
  // outer function can put a broader message in place of an inner one.
  bool fail(const Twine &Text) {
    Expected = Text.str();
    return false;
  }
  // Moves on only when the token fits. On failure Next stays at the offending token, where the
  // error will point.
  bool take(AsmToken::TokenKind Kind, const char *Text) {
    if (!is(Kind))
      return fail(Text);
    ++Next;
    return true;
  }

  bool readSuffixes(const AsmText &Text, StringRef Suffix);
  bool readItem(const AsmItem &Item);
  bool readModifiers(unsigned OpNum);
  bool readModifier(unsigned Role, StringRef Name);
  bool readGroup(unsigned First, unsigned Last);
  bool readValue(unsigned OpNum);
  bool readImmediate(unsigned OpNum);
  bool readFloat(unsigned OpNum, const fltSemantics &Semantics);
  bool readNumber(int64_t &Value);
  bool readOffset(unsigned OpNum);
  bool readVirtualRegister(unsigned &Reg);
  bool readRest(bool IsFirst);
  bool acceptsRegister(unsigned OpNum, unsigned Reg) const;
  bool setRegister(unsigned OpNum, unsigned Reg);
  // Checks nothing. Registers that come from the text go through setRegister(), which looks at
  // their class.
  void set(unsigned OpNum, MCOperand Op) { Operands[OpNum] = Op; }

  // An operand without a register class has -1 there and takes a number or a symbol.
  bool mayBeRegister(unsigned OpNum) const { return Desc.OpInfo[OpNum].RegClass >= 0; }
  bool mayBeImmediate(unsigned OpNum) const {
    return !mayBeRegister(OpNum) || Desc.OpInfo[OpNum].OperandType == ZGPU::OPERAND_REG_OR_IMM;
  }
  const char *describe(unsigned OpNum) const;

  ArrayRef<AsmToken> Tokens;
  unsigned Next;
  uint64_t Word;
  unsigned Opcode;
  const MCInstrDesc &Desc;
  Precision Match;
  MCContext &Context;
  // One for each declared operand, in the opcode's order and not the text's; readRest() appends
  // the others. What has not been read yet is the immediate 0.
  std::vector<MCOperand> Operands;
  std::string Expected;
};

} // namespace

// What the error message calls the operand. The type is looked at before the class, so that one
// that takes both kinds is described with both.
const char *Attempt::describe(unsigned OpNum) const {
  if (Desc.OpInfo[OpNum].OperandType == ZGPU::OPERAND_REG_OR_IMM)
    return "a register or a number";
  switch (Desc.OpInfo[OpNum].RegClass) {
  case ZGPU::HalfRCRegClassID:
  case ZGPU::HalfFRCRegClassID:
    return "a half register";
  case ZGPU::PredRCRegClassID:
    return "a predicate register";
  case ZGPU::HWRCRegClassID:
    return "a hardware register";
  case ZGPU::FullCCRegClassID:
    return "a constant register";
  case -1:
    return "a number";
  default:
    return "a full register";
  }
}

/// Does the class of a register fit the opcode's? The opcode's only tells half registers from full
/// ones; both can be replaced by constant, uniform and hardware registers.
static bool fitsClass(unsigned Reg, unsigned ClassID) {
  // A virtual register's number has no physical class to look up, so it has to be let through
  // before the call below.
  if (Register::isVirtualRegister(Reg))
    return true;
  const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
  switch (ClassID) {
  case ZGPU::HalfRCRegClassID:
  case ZGPU::HalfFRCRegClassID:
    return ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC) || RC == &ZGPU::HWRCRegClass;
  // These three must match exactly; no other kind of register can stand in for them.
  case ZGPU::PredRCRegClassID:
  case ZGPU::HWRCRegClassID:
  case ZGPU::FullCCRegClassID:
    return RC->getID() == ClassID;
  default:
    return ZGPURegisterInfo::isFullPrecisionRegisterClass(RC);
  }
}

// Operands from getNumDefs() on are sources. Other classes of instructions have none that count as
// arithmetic here, so their registers may be of either width once the match is looser than
// OfOpcode.
static bool isArithmeticSource(const MCInstrDesc &Desc, unsigned OpNum) {
  const unsigned Class = ZGPUInstrInfo::getInstrClass(Desc.getOpcode());
  return OpNum >= Desc.getNumDefs() &&
         (Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3 || Class == ZGPU::ZIC_EFU);
}

bool Attempt::acceptsRegister(unsigned OpNum, unsigned Reg) const {
  if (!mayBeRegister(OpNum))
    return false;
  // With Uniform the first source may have either width, and each later one must be half or full
  // like it. This needs the first source to be read before the others. If it is a number, there is
  // nothing to compare with and the register is accepted.
  const unsigned FirstSource = Desc.getNumDefs();
  if (Match == Precision::Uniform && isArithmeticSource(Desc, OpNum))
    return OpNum == FirstSource || !Operands[FirstSource].isReg() ||
           fitsClass(Operands[FirstSource].getReg(), ZGPU::HalfRCRegClassID) ==
               fitsClass(Reg, ZGPU::HalfRCRegClassID);
  // OfOpcode ends with the class test. OfSources also lets through a result of the wrong width: a
  // half result of an opcode with a full one is accepted, but a half source of its arithmetic is
  // not.
  return fitsClass(Reg, Desc.OpInfo[OpNum].RegClass) ||
         (Match != Precision::OfOpcode && !isArithmeticSource(Desc, OpNum));
}

// Doesn't move Next, whether the register fits or not. A caller that matched a name steps over it
// afterwards, so a refused name is where the error points.
bool Attempt::setRegister(unsigned OpNum, unsigned Reg) {
  if (!acceptsRegister(OpNum, Reg))
    return fail(describe(OpNum));
  set(OpNum, MCOperand::createReg(Reg));
  return true;
}

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

bool Attempt::readNumber(int64_t &Value) {
  // The lexer gives the sign as a token of its own. If no number follows, Next goes back to the
  // sign.
  const bool IsNegative = is(AsmToken::Minus);
  const unsigned Start = Next;
  Next += IsNegative;
  if (!is(AsmToken::Integer) && !is(AsmToken::BigNum)) {
    Next = Start;
    return fail("a number");
  }
  // Keeps the low 64 bits of a longer literal and fills up a shorter one with zeros.
  Value = token().getAPIntVal().zextOrTrunc(64).getZExtValue();
  // Negated as an unsigned number, because the lowest int64_t has no positive counterpart and
  // negating it as a signed one would overflow.
  if (IsNegative)
    Value = -uint64_t(Value);
  ++Next;
  return true;
}

/// "(1.5)", with the signs and names that the printer writes.
bool Attempt::readFloat(unsigned OpNum, const fltSemantics &Semantics) {
  if (!take(AsmToken::LParen, "a number in parentheses"))
    return false;
  const unsigned Start = Next;
  // A sign, a number and a name may be several tokens. Only the closing parenthesis is searched
  // for, and the text between is taken from the line itself.
  while (!is(AsmToken::RParen) && !is(AsmToken::EndOfStatement))
    ++Next;
  if (!is(AsmToken::RParen))
    return fail("')'");
  const char *Begin = Tokens[Start].getLoc().getPointer();
  StringRef Text(Begin, token().getLoc().getPointer() - Begin);
  APFloat Value(Semantics);
  if (Text == "pi" || Text == "e") {
    Value = APFloat(Semantics, APInt(32, Text == "e" ? 0x402DF854 : 0x40490FDB));
  } else {
    // LLVM's conversion doesn't know the ".0" behind these names: "-Inf.0" is handed over as
    // "-Inf".
    if (Text.endswith("Inf.0") || Text.endswith("NaN.0"))
      Text = Text.drop_back(2);
    auto Status = Value.convertFromString(Text, APFloat::rmNearestTiesToEven);
    if (!Status) {
      // An llvm::Error that nobody has looked at aborts in builds with checks, so it is dropped
      // explicitly. The message below replaces it.
      consumeError(Status.takeError());
      Next = Start;
      return fail("a number");
    }
  }
  // Steps over the parenthesis. The operand gets the bits of the value, not the value: 1.5 becomes
  // 0x3FC00000 in single precision and 0x3E00 in half.
  ++Next;
  set(OpNum, MCOperand::createImm(Value.bitcastToAPInt().getZExtValue()));
  return true;
}

// The type decides the notation: h(1.5) for F16, h(3) for S16, (1.5) for F32, and a bare 3 for the
// others.
bool Attempt::readImmediate(unsigned OpNum) {
  if (!mayBeImmediate(OpNum))
    return fail(describe(OpNum));
  // getImmediateType() wants an instruction, so the operands so far are put into a temporary one.
  // The types from the mnemonic's suffix are among them, which is why read() has the suffixes read
  // first.
  MCInst Types; // a conversion's immediate has the type of its source
  Types.setOpcode(Opcode);
  for (const MCOperand &Op : Operands)
    Types.addOperand(Op);
  const unsigned Type = getImmediateType(Types);
  const bool IsHalf = Type == ZGPU::F16 || Type == ZGPU::S16;
  if (IsHalf) {
    if (!isWord("h"))
      return fail("h(...)");
    ++Next;
  }
  if (Type == ZGPU::F16 || Type == ZGPU::F32)
    return readFloat(OpNum, Type == ZGPU::F16 ? APFloat::IEEEhalf() : APFloat::IEEEsingle());
  // F16 has left already, since readFloat() takes its own parentheses. This is for the 16-bit
  // integer.
  if (IsHalf && !take(AsmToken::LParen, "'('"))
    return false;
  int64_t Value;
  if (!readNumber(Value) || (IsHalf && !take(AsmToken::RParen, "')'")))
    return false;
  set(OpNum, MCOperand::createImm(Value));
  return true;
}

/// The rest of an address: "+8", "-8", "+r1.x" or nothing.
bool Attempt::readOffset(unsigned OpNum) {
  set(OpNum, MCOperand::createImm(0));
  // A plus is dropped, but a minus is left for readNumber(), which makes it part of the value.
  // With neither, the offset stays at the 0 set above.
  if (is(AsmToken::Plus))
    ++Next;
  else if (!is(AsmToken::Minus))
    return true;
  int64_t Value;
  if (is(AsmToken::Identifier))
    return readValue(OpNum);
  if (!readNumber(Value))
    return false;
  set(OpNum, MCOperand::createImm(Value));
  return true;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// %5
bool Attempt::readVirtualRegister(unsigned &Reg) {
  // Sets no message and takes no token when this isn't a virtual register, so callers can go on to
  // try something else.
  if (!is(AsmToken::Percent) || Tokens[Next + 1].isNot(AsmToken::Integer))
    return false;
  Reg = Register::index2VirtReg(Tokens[Next + 1].getIntVal());
  Next += 2;
  return true;
}

bool Attempt::readValue(unsigned OpNum) {
  if (unsigned Reg; readVirtualRegister(Reg))
    return setRegister(OpNum, Reg);
  // A lone "h" opens a half immediate such as h(1.5) and must not become a symbol.
  if (is(AsmToken::Identifier) && !isWord("h")) {
    const StringRef Name = token().getString();
    if (unsigned Reg = matchRegisterName(Name)) {
      if (!setRegister(OpNum, Reg))
        return false;
    } else if (!Name.startswith("stack.") && // until a register and an offset take its place
               (mayBeRegister(OpNum) || matchRegisterGroup(Name).first)) {
      // An unknown name is an error where a register may stand. Where none may, it becomes a
      // symbol, except for a group such as r0.xy, which would otherwise turn silently into a
      // symbol of that name.
      return fail(describe(OpNum));
    } else {
      // The same name gives the same symbol, so a label can be used before it is defined. The
      // symbol stays in the context even if this attempt fails later.
      MCSymbol *Symbol = Context.getOrCreateSymbol(Name);
      set(OpNum, MCOperand::createExpr(MCSymbolRefExpr::create(Symbol, Context)));
    }
    ++Next;
    return true;
  }
  return readImmediate(OpNum);
}

/// One operand for each place from First to Last: "r0.xyz", "r0.z-r1.y", "{r0.x, r3.y}", "_" or one
/// number for all. Places at the end that the text leaves out get null registers, numbered from
/// HW_NULL0 on; behind "_" in braces all are HW_NULL0.
bool Attempt::readGroup(unsigned First, unsigned Last) {
  // Modifiers in front of a group are entered for the role of its first operand.
  if (!readModifiers(First))
    return false;
  if (First == Last)
    return readValue(First);

  // How many places are filled. Each branch below raises it, and the loop at the end fills what
  // remains.
  unsigned Count = 0;
  auto AddRange = [&](unsigned From, unsigned To) {
    for (unsigned Reg = From; Reg <= To; ++Reg, ++Count)
      if (First + Count > Last)
        return fail("at most " + Twine(Last - First + 1) + " components");
      else if (!setRegister(First + Count, Reg))
        return false;
    return true;
  };

  if (isWord("_")) {
    // Leaves Count at 0, so each place gets a null register of its own from the loop at the end.
    ++Next;
  } else if (is(AsmToken::LCurly)) {
    do {
      // Steps over the brace the first time and over a comma after that.
      ++Next;
      if (First + Count > Last)
        return fail("'}'");
      if (isWord("_")) {
        // "{r0.x, _}" on four places gives r0.x and three times HW_NULL0. Nothing but the closing
        // brace may follow.
        for (++Next; First + Count <= Last; ++Count)
          set(First + Count, MCOperand::createReg(ZGPU::HW_NULL0));
        break;
      }
      if (!readValue(First + Count++))
        return false;
    } while (is(AsmToken::Comma));
    if (!take(AsmToken::RCurly, "',' or '}'"))
      return false;
  } else if (unsigned Reg; readVirtualRegister(Reg)) {
    // "%5" alone is a range of one; "%5-%7" fills three places.
    unsigned To = Reg;
    if (is(AsmToken::Minus) && (++Next, !readVirtualRegister(To)))
      return fail("a virtual register");
    if (!AddRange(Reg, To))
      return false;
  } else if (is(AsmToken::Identifier) && !isWord("h")) {
    auto [From, To] = matchRegisterGroup(token().getString());
    if (!From)
      return fail(describe(First));
    const unsigned Start = Next++;
    if (is(AsmToken::Minus)) {
      ++Next;
      // The end replaces the one from the letters: "r0.z-r1.y" is r0.z, r0.w, r1.x and r1.y, by
      // consecutive numbers. A name that is no register gives 0 and fails the comparison below
      // too.
      To = is(AsmToken::Identifier) ? matchRegisterName(token().getString()) : 0;
      if (To <= From)
        return fail("a register behind the first one");
      ++Next;
    }
    if (!AddRange(From, To)) {
      // Points the error at the start of the group, not behind it. The position also counts when
      // the attempts are compared.
      Next = Start;
      return false;
    }
  } else {
    // One number is read for the first place and then copied to the others.
    if (!readImmediate(First))
      return false;
    for (Count = 1; First + Count <= Last; ++Count)
      Operands[First + Count] = Operands[First];
  }

  // "r0.x" on four places is followed by HW_NULL0, HW_NULL1 and HW_NULL2. There are four null
  // registers, so a text that leaves out more places than that doesn't fit.
  for (unsigned Null = ZGPU::HW_NULL0; First + Count <= Last; ++Count, ++Null) {
    if (Null > ZGPU::HW_NULL3)
      return fail("more components");
    set(First + Count, MCOperand::createReg(Null));
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

/// Enters a modifier of the result (role 0) or of a source into the word.
bool Attempt::readModifier(unsigned Role, StringRef Name) {
  if (!Role) {
    const unsigned Output = StringSwitch<unsigned>(Name)
                                .Case("even", OutputEven)
                                .Case("pos", OutputPositive)
                                .Case("neg", OutputNegative)
                                .Default(NoOutputModifier);
    // even, pos and neg share one field, so the last one written counts. sat and shr are bits of
    // their own and can be combined with them.
    if (Output)
      Word = Mod::Output.with(Word, Output);
    else if (Name == "sat")
      Word |= Mod::Saturate;
    else if (Name == "shr")
      Word |= Mod::ShiftRight;
    else
      return fail("a modifier of results: even, pos, neg, sat or shr");
    return true;
  }
  const unsigned Source = StringSwitch<unsigned>(Name)
                              .Cases("neg", "not", Negate)
                              .Case("abs", Absolute)
                              .Case("absneg", NegatedAbsolute)
                              .Default(NoSourceModifier);
  // The word has room for three sources, so a higher role takes no modifier. "r" gets past the
  // test for names although it isn't in the list above, because it sets a bit and not the field.
  if (Role > 3 || (!Source && Name != "r"))
    return fail("a modifier of sources: neg, abs, absneg or r");
  // Role 1 is source 0, hence the subtraction. For role 2 the increment bit is shifted by one.
  if (Source)
    Word = Mod::source(Role - 1).with(Word, Source);
  else
    Word |= Mod::Source0Increments << (Role - 1);
  return true;
}

bool Attempt::readModifiers(unsigned OpNum) {
  bool IsFirst;
  const unsigned Role = getModifierRole(Opcode, OpNum, IsFirst);
  // "!" means the same as "(neg)". No further modifiers are looked for behind it.
  if (is(AsmToken::Exclaim)) {
    ++Next;
    return readModifier(Role, "neg");
  }
  // "(neg)" and "(1.5)" both begin with a parenthesis, so the token behind it decides. The names
  // of numbers are left untouched for readFloat(). Several modifiers may follow each other:
  // "(neg)(r)r0.x".
  while (is(AsmToken::LParen) && Tokens[Next + 1].is(AsmToken::Identifier)) {
    StringRef Name = Tokens[Next + 1].getString();
    if (Name == "pi" || Name == "e" || Name == "Inf.0" || Name == "NaN.0") // a number
      return true;
    // Next is on the name while readModifier() looks at it, so that an unknown one is reported
    // there and not at the parenthesis.
    ++Next;
    if (!readModifier(Role, Name))
      return false;
    ++Next;
    if (!take(AsmToken::RParen, "')'"))
      return false;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The whole text
//===----------------------------------------------------------------------===//

/// ".lt", ".f16f32" or ".2d", as the opcode has one.
bool Attempt::readSuffixes(const AsmText &Text, StringRef Suffix) {
  for (const AsmItem &Item : Text.Items) {
    if (!Item.isSuffix())
      continue;
    if (Item.Kind == AsmItem::Dimension) {
      // Turns "2dtyped" into "2d"; a suffix without it stays as it is.
      Suffix.consume_back("typed");
      if (Suffix != "1d" && Suffix != "2d" && Suffix != "3d")
        return fail("1d, 2d or 3d behind the mnemonic");
      return true; // the coordinates say it again
    }
    int64_t Value = -1;
    if (Item.Kind == AsmItem::Condition) {
      auto *Found = find(ConditionNames, Suffix);
      if (Found != std::end(ConditionNames))
        Value = Found - ConditionNames;
    } else {
      // The two names are written without a separator, so all 64 pairs are compared with the whole
      // suffix. The source goes into the second byte: source 2 and destination 1 give 0x201.
      for (int Src = 0; Src != 8; ++Src)
        for (int Dst = 0; Dst != 8; ++Dst)
          if ((ZGPUInstrInfo::getDataTypeName(Src) + ZGPUInstrInfo::getDataTypeName(Dst)).str() ==
              Suffix)
            Value = Src << 8 | Dst;
    }
    if (Value < 0)
      return fail(Item.Kind == AsmItem::Condition ? "a condition behind the mnemonic"
                                                  : "two types behind the mnemonic");
    set(Item.First, MCOperand::createImm(Value));
    return true;
  }
  // The opcode has no suffix in its text. If the mnemonic was split, the part behind the dot is
  // then one too many.
  return Suffix.empty() || fail("a mnemonic");
}

bool Attempt::readItem(const AsmItem &Item) {
  switch (Item.Kind) {
  case AsmItem::Operands:
    return readGroup(Item.First, Item.Last);
  // The operands are read from left to right, and the first that doesn't fit ends the chain with
  // Next at that place.
  case AsmItem::Relative:
    return readModifiers(Item.First) && readValue(Item.First) && take(AsmToken::LBrac, "'['") &&
           readValue(Item.Base) && readOffset(Item.Offset) && take(AsmToken::RBrac, "']'");
  case AsmItem::Local:
    if (!readModifiers(Item.Base))
      return false;
    if (!isWord("l"))
      return fail("l[...]");
    ++Next;
    if (!take(AsmToken::LBrac, "'['"))
      return false;
    // When both are the same operand, the address is a plain number, as in l[16]. Otherwise a base
    // comes first, and the offset may be left out: l[r0.x+8] or l[r0.x].
    if (Item.Base == Item.Offset) {
      int64_t Address;
      if (!readNumber(Address))
        return false;
      set(Item.Offset, MCOperand::createImm(Address));
    } else if (!readValue(Item.Base) || !readOffset(Item.Offset)) {
      return false;
    }
    return take(AsmToken::RBrac, "']'");
  case AsmItem::Memory:
    if (!isWord(StringRef(&Item.Space, 1)))
      return fail(Twine(Item.Space) + "[...]");
    ++Next;
    // The address may take several registers, so it is read as a group before the offset.
    return take(AsmToken::LBrac, "'['") && readGroup(Item.First, Item.Last) &&
           readOffset(Item.Offset) && take(AsmToken::RBrac, "']'");
  default:
    return fail("no more operands");
  }
}

/// The further operands of a variadic instruction.
bool Attempt::readRest(bool IsFirst) {
  // The opcode declares nothing about these operands, so no class is checked. They are appended in
  // the order of the text until the statement ends.
  while (!is(AsmToken::EndOfStatement)) {
    if (!IsFirst && !take(AsmToken::Comma, "','"))
      return false;
    IsFirst = false;
    unsigned Reg;
    int64_t Value;
    if (readVirtualRegister(Reg)) {
      Operands.push_back(MCOperand::createReg(Reg));
    } else if (is(AsmToken::Identifier) && matchRegisterName(token().getString())) {
      Operands.push_back(MCOperand::createReg(matchRegisterName(token().getString())));
      ++Next;
    } else if (readNumber(Value)) {
      Operands.push_back(MCOperand::createImm(Value));
    } else {
      return fail("a register or a number");
    }
  }
  return true;
}

bool Attempt::read(StringRef Suffix) {
  const AsmText Text = getAsmText(Opcode);
  // Zeros are the values of operands that the text leaves out. They also let acceptsRegister() see
  // that a source has not been read.
  Operands.assign(Desc.getNumOperands(), MCOperand::createImm(0));
  if (!readSuffixes(Text, Suffix))
    return false;

  bool IsFirst = true;
  for (const AsmItem &Item : Text.Items) {
    if (Item.isSuffix())
      continue;
    if (Item.Kind == AsmItem::Labelled) { // left out when it is 0
      // Looks past the comma without taking it. For ", label=4" Start is the label, and the value
      // is at Start + 2. If the label is missing, the comma is still there for the next item.
      const unsigned Start = Next + !IsFirst;
      if (Start + 1 >= Tokens.size() || (!IsFirst && !is(AsmToken::Comma)) ||
          Tokens[Start].getString() != Item.Label || Tokens[Start + 1].isNot(AsmToken::Equal))
        continue;
      Next = Start + 2;
      if (!readValue(Item.First))
        return false;
    } else if (Item.Kind == AsmItem::Rest) {
      // Takes everything up to the end, so no item behind it is read.
      return readRest(IsFirst);
    } else if ((!IsFirst && !take(AsmToken::Comma, "','")) || !readItem(Item)) {
      return false;
    }
    IsFirst = false;
  }
  // Tokens that are left over make the attempt fail. Without this, an opcode with fewer operands
  // could win over a longer one with the same mnemonic.
  return is(AsmToken::EndOfStatement) || fail("the end of the instruction");
}

// Makes sense after read() has returned true. A variadic instruction gets the word as one more
// operand at the end; for others with a word, it is put into the last declared operand.
MCInst Attempt::getInst() const {
  MCInst Inst;
  Inst.setOpcode(Opcode);
  for (const MCOperand &Op : Operands)
    Inst.addOperand(Op);
  if (Desc.isVariadic())
    Inst.addOperand(MCOperand::createImm(Word));
  else if (getAsmText(Opcode).HasModifierWord)
    Inst.getOperand(Desc.getNumOperands() - 1).setImm(Word);
  return Inst;
}

//===----------------------------------------------------------------------===//
// Lines
//===----------------------------------------------------------------------===//

/// The flags in front of the mnemonic: "(sy)(rpt2)". Returns what is wrong with token Next.
static std::string readInstFlags(ArrayRef<AsmToken> Tokens, unsigned &Next, uint64_t &Word) {
  // Each flag is a name in parentheses. On an error Next is left at the token that is wrong, and
  // the caller uses it for the column.
  while (Tokens[Next].is(AsmToken::LParen)) {
    StringRef Name = Tokens[++Next].getString();
    unsigned Number = 0;
    if (uint64_t Flag = StringSwitch<uint64_t>(Name)
                            .Case("sy", Mod::LongSync)
                            .Case("ss", Mod::ShortSync)
                            .Case("ul", Mod::UnlockRegion)
                            .Case("jp", Mod::Jump)
                            .Default(0)) {
      Word |= Flag;
    } else if (Name.startswith("rpt") || Name.startswith("nop")) {
      const BitField Field = Name.startswith("rpt") ? Mod::RepeatCount : Mod::NopCount;
      // getAsInteger returns true on failure, also when no digits follow. The shift finds numbers
      // that are too big: a field of 2 bits would take 0 to 3, and 4 >> 2 is not 0.
      if (Name.drop_front(3).getAsInteger(10, Number) || Number >> Field.Width)
        return ("a number below " + Twine(1 << Field.Width) + " behind " + Name.take_front(3))
            .str();
      Field.set(Word, Number);
    } else {
      return "sy, ss, ul, jp, rpt or nop";
    }
    if (Tokens[++Next].isNot(AsmToken::RParen))
      return "')'";
    ++Next;
  }
  return "";
}

// Inst should come in empty: a nop appends its operands to it, while other instructions replace
// it. When an error is returned, it hasn't been changed.
std::optional<AsmError> parseAsmInstruction(StringRef Line, MCContext &Context, MCInst &Inst) {
  AsmLexer Lexer(*Context.getAsmInfo());
  Lexer.setBuffer(Line);
  std::vector<AsmToken> Tokens;
  // Reads one statement; what is behind its end is not looked at. The tokens point into Line, so
  // Line must stay valid while they are used.
  do
    Tokens.push_back(Lexer.Lex());
  while (Tokens.back().isNot(AsmToken::EndOfStatement) && Tokens.back().isNot(AsmToken::Eof) &&
         Tokens.back().isNot(AsmToken::Error));
  auto GetError = [&](unsigned Token, const Twine &Message) {
    // Columns count from 1, so the first character of the line is column 1.
    return AsmError{unsigned(Tokens[Token].getLoc().getPointer() - Line.data()) + 1, Message.str()};
  };
  if (Tokens.back().is(AsmToken::Error))
    return GetError(Tokens.size() - 1, Lexer.getErr());
  // The line may end with a separator or just stop. Both become the same kind of token, so that
  // the attempts have one end to test for.
  Tokens.back() = AsmToken(AsmToken::EndOfStatement, Tokens.back().getString());
  Tokens.push_back(Tokens.back()); // so that one may always look ahead

  unsigned Start = 0;
  uint64_t Word = Mod::ComponentX;
  if (std::string Expected = readInstFlags(Tokens, Start, Word); !Expected.empty())
    return GetError(Start, "expected " + Expected);
  if (Tokens[Start].isNot(AsmToken::Identifier))
    return GetError(Start, "expected a mnemonic");
  const StringRef Mnemonic = Tokens[Start].getString();
  if (Mnemonic == "nop") { // its repeats are an operand
    Inst.setOpcode(ZGPU::NOP);
    // The count moves from the word to the operand and is cleared in the word: "(rpt2)nop" gives 2
    // and a word without repeats.
    Inst.addOperand(MCOperand::createImm(Mod::RepeatCount.get(Word)));
    Inst.addOperand(MCOperand::createImm(Mod::RepeatCount.with(Word, 0)));
    return std::nullopt;
  }

  unsigned Furthest = Start;
  // Keeps the messages in the order they came, each once, since many opcodes can miss the same
  // thing.
  SetVector<StringRef> Expected;
  std::vector<std::string> Texts; // what Expected points to
  // Expected refers to the characters of these strings. If the vector grew, short strings would
  // move and leave the references dangling, so the room is made beforehand.
  Texts.reserve(4096);
  // The match is the outermost loop, so a stricter fit of any opcode wins over a looser one of an
  // earlier opcode. Within it the whole mnemonic comes first, then the one split at its last dot:
  // "a.b.c" is tried as "a.b" with the suffix "c".
  for (Precision Match : {Precision::OfOpcode, Precision::OfSources, Precision::Uniform})
    for (auto [Name, Suffix] : {std::pair(Mnemonic, StringRef()), Mnemonic.rsplit('.')})
      for (unsigned Opcode : getOpcodes(Name)) {
        Attempt Try(Tokens, Start + 1, Word, Opcode, Match, Context);
        if (Try.read(Suffix)) {
          Inst = Try.getInst();
          return std::nullopt;
        }
        // Messages are collected in one of the three rounds, and those of attempts that stopped
        // earlier than the furthest are dropped.
        if (Match != Precision::OfSources || Try.getPosition() < Furthest)
          continue;
        if (Try.getPosition() > Furthest)
          Expected.clear();
        Furthest = Try.getPosition();
        // The text is copied before it is referred to, because Try is gone at the end of this
        // round.
        Texts.push_back(Try.getExpected());
        Expected.insert(Texts.back());
      }
  // A failed attempt is at least at Start + 1, beyond the initial Furthest, so it leaves a
  // message. None at all means that no opcode has this name.
  if (Expected.empty())
    return GetError(Start, "no instruction is called " + Mnemonic);
  return GetError(Furthest, "expected " + join(Expected, " or "));
}

} // namespace zgpu
