/*
 * Writes machine instructions as lines of assembly text. The pass at the end walks each block of a
 * function, has lowerToMCInst turn an instruction into an MCInst, and hands that to printInst.
 * printInst puts the flags first, then follows the list of items that getAsmText gives for the
 * opcode, and printItem writes each item from the operands it names by index. Modifiers aren't
 * operands of their own: they are bits of one word in the last operand, so every step that prints
 * a source or result goes back to that word. The order of operands must therefore stay as it is
 * from the machine instruction to the text.
 */
#include "Backend/Target/Description/ZGPUInstPrinter.h"
#include "Backend/Target/Description/AsmText.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/GlobalValue.h"
#include "llvm/MC/MCAsmInfo.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/MCExpr.h"
#include "llvm/MC/MCInst.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Target/TargetMachine.h"

using namespace llvm;

namespace zgpu {

/// The modifier word, 0 for opcodes without.
static uint64_t getModifierWord(const MCInst &MI) {
  // The generic test comes first, so the table of texts isn't asked about LLVM's own opcodes.
  if (ZGPU::isGenericOpcode(MI.getOpcode()) || !getAsmText(MI.getOpcode()).HasModifierWord)
    return 0;
  const MCOperand &Last = MI.getOperand(MI.getNumOperands() - 1);
  return Last.isImm() ? Last.getImm() : 0;
}

//===----------------------------------------------------------------------===//
// Flags and modifiers
//===----------------------------------------------------------------------===//

static void printInstFlags(const MCInst &MI, raw_ostream &OS) {
  const uint64_t Word = getModifierWord(MI);
  if (Word & Mod::LongSync)
    OS << "(sy)";
  if (Word & Mod::ShortSync)
    OS << "(ss)";
  if (Word & Mod::UnlockRegion)
    OS << "(ul)";
  if (Word & Mod::Jump)
    OS << "(jp)";
  // A repeat count hides the nop count: with a count of 2 the text is (rpt2), and the nop field
  // isn't looked at.
  if (unsigned Repeat = Mod::RepeatCount.get(Word)) {
    OS << "(rpt" << Repeat << ')';
    return;
  }
  // The nop field is read as such only for the two ALU classes below.
  const unsigned Class = ZGPUInstrInfo::getInstrClass(MI.getOpcode()),
                 Nops = Mod::NopCount.get(Word);
  if (Nops && (Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3))
    OS << "(nop" << Nops << ')';
}

static void printResultModifiers(const MCInst &MI, uint64_t Word, raw_ostream &OS) {
  static constexpr const char *Outputs[] = {"", "(even)", "(pos)", "(neg)"};
  // The field picks one of four texts, 0 being the plain result without a mark.
  OS << Outputs[Mod::Output.get(Word)];
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcodeByOpcode(MI.getOpcode());
  // For ISA opcodes 24 to 28, both included, the saturate bit is not shown.
  if (Word & Mod::Saturate && (ISAOpcode < 24 || ISAOpcode > 28))
    OS << "(sat)";
  if (Word & Mod::ShiftRight)
    OS << "(shr)";
}

// Role 0 is the result, 1 to 3 are the sources, and anything above has no modifiers. The members
// of a group share a role, so only the first one prints them.
static void printOperandModifiers(const MCInst &MI, unsigned OpNum, raw_ostream &OS) {
  bool IsFirst;
  const unsigned Role = getModifierRole(MI.getOpcode(), OpNum, IsFirst);
  if (!IsFirst || Role > 3)
    return;
  const uint64_t Word = getModifierWord(MI);
  if (!Role) {
    printResultModifiers(MI, Word, OS);
    return;
  }
  const bool IsBranch = ZGPUInstrInfo::getInstrClass(MI.getOpcode()) == ZGPU::ZIC_FLOW;
  const char *const Texts[] = {"", IsBranch ? "!" : "(neg)", "(abs)", "(absneg)"};
  // Roles count sources from 1, the word counts them from 0: role 2 reads source(1). On a branch,
  // value 1 inverts a predicate and shows as "!".
  OS << Texts[Mod::source(Role - 1).get(Word)];
  // Each source has its own increment bit, one place further up per source. It is printed only
  // along with a repeat count.
  if (Mod::RepeatCount.get(Word) && Word & Mod::Source0Increments << (Role - 1))
    OS << "(r)";
}

//===----------------------------------------------------------------------===//
// Single operands
//===----------------------------------------------------------------------===//

const char *ZGPUInstPrinter::getRegisterName(unsigned Reg) {
  // The empty entry stands for register 0 and keeps the table in step with the register numbers,
  // so the order in Registers.def must be that of the numbers.
  static constexpr const char *Names[] = {
      "", // no register
#define REGISTER(Name, PrintedName, Class, Encoding, DebugNumber) PrintedName,
#include "Backend/Target/Description/Registers.def"
  };
  assert(Reg && Reg < ZGPU::NUM_TABLE_REGS && "Invalid register number!");
  return Names[Reg];
}

void ZGPUInstPrinter::printRegName(raw_ostream &OS, unsigned Reg) const {
  assert(!Register::isStackSlot(Reg) && "Not a register! Check isStackSlot() first.");
  assert(Reg && "this is not a register!");
  // Virtual registers and constant registers are sorted out first, because the table of names
  // covers neither. The table's "R0.X" comes out as r0.x.
  if (Register::isVirtualRegister(Reg))
    OS << '%' << Register::virtReg2Index(Reg);
  else if (ZGPU::isConstReg(Reg))
    OS << StringRef(ZGPURegisterInfo::printReg(Reg)).lower();
  else
    OS << StringRef(getRegisterName(Reg)).lower();
}

/// A floating-point value in parentheses, with as many digits as tell it from its neighbours.
static void printFloat(const APFloat &Value, raw_ostream &OS) {
  SmallString<24> Text;
  Value.toString(Text, /*FormatPrecision=*/0, /*FormatMaxPadding=*/3);
  // A text without a point gets one, so that 1 reads (1.0), while 0.5 stays (0.5).
  OS << '(' << Text << (Text.str().contains('.') ? ")" : ".0)");
}

static void printImmediate(int64_t Value, unsigned Type, raw_ostream &OS) {
  // Compared as bits, so only the single-precision values nearest to the two constants get a name;
  // a neighbour one bit away is printed in digits.
  constexpr uint32_t Pi = 0x40490FDB, E = 0x402DF854;
  switch (Type) {
  case ZGPU::F16:
    // The h marks a 16-bit value: the bits 0x3C00 print as h(1.0).
    OS << 'h';
    printFloat(APFloat(APFloat::IEEEhalf(), APInt(16, uint16_t(Value))), OS);
    return;
  case ZGPU::F32:
    if (uint32_t(Value) == Pi)
      OS << "(pi)";
    else if (uint32_t(Value) == E)
      OS << "(e)";
    else
      printFloat(APFloat(APFloat::IEEEsingle(), APInt(32, uint32_t(Value))), OS);
    return;
  case ZGPU::U16:
    OS << uint16_t(Value);
    return;
  case ZGPU::U32:
    OS << uint32_t(Value);
    return;
  case ZGPU::S16:
    // Cut to 16 bits before the sign is read, so 0xFFFF gives h(-1).
    OS << "h(" << int16_t(Value) << ')';
    return;
  case ZGPU::S32:
    OS << int32_t(Value);
    return;
  case ZGPU::S8_16:
  case ZGPU::S8_32:
    // The outer int makes the stream write a number; an int8_t alone would go out as a character.
    // 0xFF gives -1.
    OS << int(int8_t(Value));
    return;
  default:
    OS << Value;
  }
}

void ZGPUInstPrinter::printValue(const MCInst &MI, unsigned OpNum, raw_ostream &OS) const {
  const MCOperand &Op = MI.getOperand(OpNum);
  // An expression that folds to a constant is written in hexadecimal, 16 as 0x10, and any other
  // one by its symbols. An operand that is neither register nor immediate must be an expression.
  if (Op.isReg())
    printRegName(OS, Op.getReg());
  else if (Op.isImm())
    printImmediate(Op.getImm(), getImmediateType(MI), OS);
  else if (int64_t Value; Op.isExpr() && Op.getExpr()->evaluateAsAbsolute(Value))
    OS << format_hex(Value, 0);
  else
    Op.getExpr()->print(OS, &MAI);
}

void ZGPUInstPrinter::printOperand(const MCInst &MI, unsigned OpNum, raw_ostream &OS) const {
  printOperandModifiers(MI, OpNum, OS);
  printValue(MI, OpNum, OS);
}

/// Addresses and offsets are numbers, whatever the type of the instruction.
void ZGPUInstPrinter::printOffset(const MCInst &MI, unsigned OpNum, raw_ostream &OS) const {
  const MCOperand &Op = MI.getOperand(OpNum);
  // A symbolic offset can't be compared with zero, so it is printed with a plus in any case. Of
  // the numbers, 0 is left out, 4 gives +4, and -4 brings its own sign.
  if (!Op.isImm()) {
    OS << '+';
    printValue(MI, OpNum, OS);
  } else if (Op.getImm()) {
    OS << (Op.getImm() > 0 ? "+" : "") << Op.getImm();
  }
}

//===----------------------------------------------------------------------===//
// Groups
//===----------------------------------------------------------------------===//

static bool isReg(const MCInst &MI, unsigned OpNum, unsigned Reg) {
  return MI.getOperand(OpNum).isReg() && MI.getOperand(OpNum).getReg() == Reg;
}

/// The first of the null registers at the end of a group, when they are numbered from HW_NULL0 on.
static unsigned dropNullRegs(const MCInst &MI, unsigned First, unsigned Last) {
  // Looks at no more than the last four operands, from the front, so the whole run is found. With
  // operands 2 to 5 holding r0.x, r0.y, HW_NULL0 and HW_NULL1, the result is 4. The signed max
  // keeps Last - 3 from wrapping when Last is below 3. Without such a run the result is Last + 1.
  for (unsigned Start = std::max<int>(First, int(Last) - 3); Start <= Last; ++Start) {
    unsigned I = Start;
    while (I <= Last && isReg(MI, I, ZGPU::HW_NULL0 + (I - Start)))
      ++I;
    if (I > Last)
      return Start;
  }
  return Last + 1;
}

void ZGPUInstPrinter::printOperandGroup(const MCInst &MI, unsigned First, unsigned Last,
                                        raw_ostream &OS) const {
  const unsigned End = dropNullRegs(MI, First, Last);
  // A group of nothing but numbered nulls is a single underscore. A lone operand is not treated so
  // and prints its register's name.
  if (End == First && First != Last) {
    OS << '_';
    return;
  }
  if (First == Last || End == First + 1) {
    printOperand(MI, First, OS);
    return;
  }
  // From here on the members go through printValue, which prints no modifiers, so those of the
  // group are written once, in front.
  printOperandModifiers(MI, First, OS);

  const MCOperand &Front = MI.getOperand(First);
  unsigned I = First + 1, FirstNull = Last + 1;
  // Counts back over operands that are all HW_NULL0, which differs from the numbered run that
  // dropNullRegs finds.
  while (FirstNull != First && isReg(MI, FirstNull - 1, ZGPU::HW_NULL0))
    --FirstNull;
  // Holds from two such operands on. For a, b, HW_NULL0, HW_NULL0 FirstNull is 2 and Last is 3,
  // and the text is {a, b, _}. A single one at the end is a numbered run of length one and simply
  // dropped.
  const bool EndsInSameNulls = FirstNull < Last;
  if (Front.isReg() && !EndsInSameNulls) {
    // The short form needs register numbers that rise by one from member to member.
    while (I != End && isReg(MI, I, Front.getReg() + (I - First)))
      ++I;
    if (I == End) {
      // r0.xyz when they lie in one register of four components, else r0.z-r1.y
      std::string FirstName, LastName;
      raw_string_ostream FirstOS(FirstName), LastOS(LastName);
      printRegName(FirstOS, Front.getReg());
      printRegName(LastOS, MI.getOperand(End - 1).getReg());
      FirstOS.flush();
      LastOS.flush();
      auto [FirstBase, FirstLetter] = StringRef(FirstName).split('.');
      auto [LastBase, LastLetter] = StringRef(LastName).split('.');
      // Names without a letter, such as those of virtual registers, take the form with a dash:
      // %5-%7. With letters, y to w cuts "yzw" out of the four.
      if (FirstBase == LastBase && !FirstLetter.empty()) {
        constexpr StringLiteral Letters = "xyzw";
        OS << FirstBase << '.'
           << Letters.slice(Letters.find(FirstLetter), Letters.find(LastLetter) + 1);
        return;
      }
      OS << FirstName << '-' << LastName;
      return;
    }
  } else if (Front.isImm() && End == Last + 1) {
    // An immediate group is shortened only when no null registers were dropped from its end.
    while (I != End && MI.getOperand(I).isImm() && MI.getOperand(I).getImm() == Front.getImm())
      ++I;
    if (I == End) { // all the same
      printValue(MI, First, OS);
      return;
    }
  }

  const char *Separator = "{";
  for (I = First; I != (EndsInSameNulls ? FirstNull : End); ++I) {
    OS << Separator;
    printValue(MI, I, OS);
    Separator = ", ";
  }
  if (EndsInSameNulls)
    OS << Separator << '_';
  OS << '}';
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

void ZGPUInstPrinter::printItem(const MCInst &MI, const AsmItem &Item, raw_ostream &OS) const {
  switch (Item.Kind) {
  case AsmItem::Operands:
    printOperandGroup(MI, Item.First, Item.Last, OS);
    return;
  case AsmItem::Relative:
    printOperand(MI, Item.First, OS);
    OS << '[';
    printValue(MI, Item.Base, OS);
    printOffset(MI, Item.Offset, OS);
    OS << ']';
    return;
  case AsmItem::Local:
    printOperandModifiers(MI, Item.Base, OS);
    OS << "l[";
    // The same index for both means there is no base register. The number is then printed
    // directly, so offset 0 still shows, as l[0].
    if (Item.Base == Item.Offset) {
      OS << MI.getOperand(Item.Offset).getImm();
    } else {
      printValue(MI, Item.Base, OS);
      printOffset(MI, Item.Offset, OS);
    }
    OS << ']';
    return;
  case AsmItem::Memory:
    OS << Item.Space << '[';
    printOperandGroup(MI, Item.First, Item.Last, OS);
    printOffset(MI, Item.Offset, OS);
    OS << ']';
    return;
  case AsmItem::Labelled:
    OS << Item.Label << '=';
    printValue(MI, Item.First, OS);
    return;
  case AsmItem::Condition: {
    // Unsigned, so that a negative code also fails the range check below and prints no name.
    const uint64_t Code = MI.getOperand(Item.First).getImm();
    OS << '.' << StringRef(Code < std::size(ConditionNames) ? ConditionNames[Code].data() : "");
    return;
  }
  case AsmItem::Types: {
    const int64_t Types = MI.getOperand(Item.First).getImm();
    // Two type codes share the immediate, the first in bits 8 to 15 and the second in bits 0 to 7:
    // 0x0102 prints type 1, then type 2.
    OS << '.' << ZGPUInstrInfo::getDataTypeName(Types >> 8 & 0xFF)
       << ZGPUInstrInfo::getDataTypeName(Types & 0xFF);
    return;
  }
  case AsmItem::Dimension: { // First is the second coordinate
    auto IsUsed = [&](unsigned OpNum) {
      const MCOperand &Op = MI.getOperand(OpNum);
      return Op.isReg() && !(Op.getReg() >= ZGPU::HW_NULL0 && Op.getReg() <= ZGPU::HW_NULL3);
    };
    // The flag is the third operand from the end, whatever the number of coordinates.
    const bool IsTyped = MI.getOperand(MI.getNumOperands() - 3).getImm();
    OS << '.'
       << (!IsUsed(Item.First)      ? 1
           : IsUsed(Item.First + 1) ? 3
                                    : 2)
       << (IsTyped ? "dtyped" : "d");
    return;
  }
  case AsmItem::Rest:
    for (unsigned I = Item.First; I + 1 < MI.getNumOperands(); ++I) {
      OS << (I == Item.First ? "" : ", ");
      printValue(MI, I, OS);
    }
    return;
  }
}

void ZGPUInstPrinter::printInstruction(const MCInst &MI, raw_ostream &OS) const {
  const AsmText Text = getAsmText(MI.getOpcode());
  OS << '\t' << Text.Mnemonic;
  const char *Separator = "\t";
  for (const AsmItem &Item : Text.Items) {
    // Decided before the separator is written, so that an item left out leaves no stray comma. A
    // label goes when its value is the immediate 0, the rest when no operand is left for it.
    const bool IsLeftOut = (Item.Kind == AsmItem::Labelled && MI.getOperand(Item.First).isImm() &&
                            !MI.getOperand(Item.First).getImm()) ||
                           (Item.Kind == AsmItem::Rest && Item.First + 1 >= MI.getNumOperands());
    if (IsLeftOut)
      continue;
    // Suffixes are joined to what stands before them. The first other item follows a tab, later
    // ones a comma.
    if (!Item.isSuffix()) {
      OS << Separator;
      Separator = ", ";
    }
    printItem(MI, Item, OS);
  }
}

void ZGPUInstPrinter::printInst(const MCInst *MI, uint64_t, StringRef Annot,
                                const MCSubtargetInfo &, raw_ostream &OS) {
  OS << '\t';
  printInstFlags(*MI, OS);
  // NOP keeps its repeat count in operand 0 and not in a modifier word: 3 gives (rpt3).
  if (MI->getOpcode() == ZGPU::NOP) {
    if (int64_t Repeat = MI->getOperand(0).getImm())
      OS << "(rpt" << Repeat << ')';
    OS << "\tnop;";
    return;
  }
  // Generic opcodes have no text here; a tab and the semicolon are all they get.
  if (ZGPU::isGenericOpcode(MI->getOpcode()))
    OS << '\t';
  else
    printInstruction(*MI, OS);
  OS << ';';
  printAnnotation(OS, Annot);
}

std::pair<const char *, uint64_t> ZGPUInstPrinter::getMnemonic(const MCInst *MI) {
  if (ZGPU::isGenericOpcode(MI->getOpcode()))
    return {nullptr, 0};
  return {getAsmText(MI->getOpcode()).Mnemonic.data(), 0};
}

//===----------------------------------------------------------------------===//
// From machine instructions
//===----------------------------------------------------------------------===//

MCInst lowerToMCInst(const MachineInstr &MI, MCContext &Context) {
  MCInst Inst;
  Inst.setOpcode(MI.getOpcode());
  // Asking for the same name again gives the same symbol, so all branches to block 3 share bb.3.
  auto AddSymbol = [&](const Twine &Name) {
    Inst.addOperand(
        MCOperand::createExpr(MCSymbolRefExpr::create(Context.getOrCreateSymbol(Name), Context)));
  };
  // Each operand must become exactly one MCOperand, in the same place, since the printer goes by
  // index. Implicit operands have no place in the text. A floating-point constant becomes its
  // bits, 1.0 in single precision 0x3F800000, which is how printImmediate expects it.
  for (const MachineOperand &Op : MI.explicit_operands()) {
    if (Op.isReg())
      Inst.addOperand(MCOperand::createReg(Op.getReg()));
    else if (Op.isImm())
      Inst.addOperand(MCOperand::createImm(Op.getImm()));
    else if (Op.isFPImm())
      Inst.addOperand(
          MCOperand::createImm(Op.getFPImm()->getValueAPF().bitcastToAPInt().getZExtValue()));
    else if (Op.isMBB())
      AddSymbol("bb." + Twine(Op.getMBB()->getNumber()));
    else if (Op.isGlobal())
      AddSymbol(Op.getGlobal()->getName());
    else if (Op.isFI())
      AddSymbol("stack." + Twine(Op.getIndex()));
    else if (Op.isSymbol())
      AddSymbol(Op.getSymbolName());
  }
  return Inst;
}

namespace {

class PrintAsm : public MachineFunctionPass {
public:
  static char ID;
  explicit PrintAsm(raw_ostream &OS) : MachineFunctionPass(ID), OS(OS) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    // The pass only reads the function, so no analysis needs to be run again after it.
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const LLVMTargetMachine &TM = MF.getTarget();
    ZGPUInstPrinter Printer(*TM.getMCAsmInfo(), *TM.getMCInstrInfo(), *TM.getMCRegisterInfo());
    OS << MF.getName() << ":\n";
    for (const MachineBasicBlock &MBB : MF) {
      OS << "bb." << MBB.getNumber() << ":\n";
      for (const MachineInstr &MI : MBB) {
        // Must be caught before lowering, as printInst would show no more than a semicolon for it.
        if (ZGPU::isGenericOpcode(MI.getOpcode())) {
          OS << "\t\t; " << MI; // ends with a newline
          continue;
        }
        const MCInst Inst = lowerToMCInst(MI, MF.getContext());
        Printer.printInst(&Inst, 0, "", *TM.getMCSubtargetInfo(), OS);
        OS << '\n';
      }
    }
    return false;
  }

private:
  // Not owned; the stream has to outlive the pass.
  raw_ostream &OS;
};

} // namespace

// LLVM knows the pass by the address of this variable; its value plays no part.
char PrintAsm::ID = 0;

MachineFunctionPass *createPrintAsmPass(raw_ostream &OS) { return new PrintAsm(OS); }

} // namespace zgpu
