/*
 * Takes instructions to assembly text and back. Machine code is lowered to an MCInst, printed and
 * parsed again, and the result has to match. One test does this for chosen instructions with their
 * exact text, another for an example of each opcode in a range, and a third expects a message and
 * a column for bad text. The last one runs LLVM's own assembly parser with the target's parser
 * plugged in. The tests share the target machine, context and printer of the fixture.
 */
#include "../MachineCode.h"
#include "Backend/Target/Description/AsmText.h"
#include "Backend/Target/Description/ZGPUAsmParser.h"
#include "Backend/Target/Description/ZGPUInstPrinter.h"
#include "llvm/MC/MCContext.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCObjectFileInfo.h"
#include "llvm/MC/MCParser/MCAsmParser.h"
#include "llvm/MC/MCParser/MCTargetAsmParser.h"
#include "llvm/MC/MCStreamer.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/SourceMgr.h"

using namespace llvm;
using namespace zgpu;

namespace {

class InstructionText : public ::testing::Test {
protected:
  // Members are initialised in the order of their declaration, and Context and Printer take what
  // they need out of Code.TM, so Code has to stay first.
  MachineCode Code{"END 0"};
  MCContext Context{Code.TM->getTargetTriple(), Code.TM->getMCAsmInfo(),
                    Code.TM->getMCRegisterInfo(), Code.TM->getMCSubtargetInfo()};
  ZGPUInstPrinter Printer{*Code.TM->getMCAsmInfo(), *Code.TM->getMCInstrInfo(),
                          *Code.TM->getMCRegisterInfo()};

  std::string print(const MCInst &Inst) {
    std::string Text;
    raw_string_ostream OS(Text);
    Printer.printInst(&Inst, 0, "", *Code.TM->getMCSubtargetInfo(), OS);
    return OS.str();
  }
};

} // namespace

TEST_F(InstructionText, PrintsAndReadsBack) {
  // The last operand is a word of modifier bits. In the first case 4113 is 4096 + 16 + 1: 4096
  // prints as (sy), 16 as (neg) on the first source, and 1 leaves no trace. In the second, 147457
  // is 131072 + 16384 + 1, which gives (rpt1) and (r). Without a repeat the same 16384 prints as
  // (nop1), as the third case shows.
  const std::pair<const char *, const char *> Cases[] = {
      {"$r0_a = FADDrr $r1_a, $c1_w, 4113", "\t(sy)\tadd.f\tr0.x, (neg)r1.x, c1.w;"},
      {"$r0_a = FADDri $r1_a, 1065353216, 147457", "\t(rpt1)\tadd.f\tr0.x, (r)r1.x, (1.0);"},
      {"$hr0_a = HFADDri $hr1_a, 15360, 16385", "\t(nop1)\tadd.f\thr0.x, hr1.x, h(1.0);"},
      {"$r0_a = FMULri $r1_a, 1078530011, 2049", "\t\tmul.f\t(sat)r0.x, r1.x, (pi);"},
      {"$hr0_a = HIADDri $hr1_a, -1, 1", "\t\tadd.s\thr0.x, hr1.x, h(-1);"},
      {"$r0_a = FCMP32rr $r1_a, $r1_b, 0, 1", "\t\tcmps.f.lt\tr0.x, r1.x, r1.y;"},
      {"$hr0_a = CVTr $r1_a, 256, 1", "\t\tcov.f32f16\thr0.x, r1.x;"},
      {"$r0_a = FMOVra $r1_a, $hw_a0, 3, 1", "\t\tmov.f32f32\tr0.x, r1.x[a0+3];"},
      {"$r0_a = FMOVrl $hw_a0, 3, 1", "\t\tmov.f32f32\tr0.x, l[a0+3];"},
      {"$r0_a = FADDdr 12, $r1_a, 1", "\t\tadd.f\tr0.x, l[12], r1.x;"},
      {"FSTOREp $hw_sp, -8, $r2_a, $hw_null0, $hw_null1, $hw_null2, 1, 1",
       "\t\tstp.f32\tp[sp-8], r2.x, 1;"},
      {"$r0_a, $r0_b, $hw_null0, $hw_null1 = FSAMi $r1_a, $r1_b, $hw_null0, $hw_null1, $hw_null2, "
       "0, "
       "0, 0, 0, 2, 2, 64, 0, 0, 0, 1",
       "\t\tsam.f\tr0.xy, r1.xy, 0, 2, attrs=64;"},
      {"$r0_d, $r1_a, $r1_b, $r1_c = VFLOADg64 $r4_a, $r4_b, 16, 4, 1",
       "\t\tldg.a64.v.f32\tr0.w-r1.z, g[r4.xy+16], 4;"},
      {"$r0_a, $r5_a, $hw_null0, $r2_a = VFLOADg $r4_a, 0, 4, 1",
       "\t\tldg.v.f32\t{r0.x, r5.x, r_null0, r2.x}, g[r4.x], 4;"},
      {"$r0_a = AADDBAs32i $hw_null0, $hw_null1, $r1_a, $r1_b, $hw_null0, 7, $r2_a, 0, 1, 0, 0, 1",
       "\t\tatomic.add.b.a.s32.2d\tr0.x, _, r1.xy, 7, r2.x, one=1;"},
      {"FSTOREp %stack.0, 4, $r2_a, $hw_null0, $hw_null0, $hw_null0, 1, 1",
       "\t\tstp.f32\tp[stack.0+4], {r2.x, _}, 1;"},
      {"$r0_a = IINSERT $r1_a, $hw_a0, $r2_a, 3, 4097",
       "\t(sy)\tiinsert\tr0.x, r1.x, a0, r2.x, 3;"},
      {"$hr0_a = IMUL16rr $hr1_a, $hr1_b, 1", "\t\tmul.s16\thr0.x, hr1.x, hr1.y;"},
      {"NOP 2, 4097", "\t(sy)(rpt2)\tnop;"},
      {"END 0", "\t\tend;"},
  };
  for (auto [Instr, Text] : Cases) {
    SCOPED_TRACE(Instr);
    MachineCode Source(Instr, "stack: [ { id: 0, size: 4 } ]\n");
    const MCInst Inst = lowerToMCInst(Source[0], Context);
    EXPECT_EQ(print(Inst), Text);
    MCInst Back;
    std::optional<AsmError> Error = parseAsmInstruction(Text, Context, Back);
    // The message reads Error only when the assertion fails, so the empty optional of a good parse
    // is not dereferenced.
    ASSERT_FALSE(Error) << Error->Column << ": " << Error->Message;
    EXPECT_EQ(Back.getOpcode(), Inst.getOpcode());
    ASSERT_EQ(Back.getNumOperands(), Inst.getNumOperands());
    // The last operand, the modifier word, is not compared here. Immediates are compared as 32
    // bits, so -1 and 4294967295 count as equal.
    for (unsigned I = 0; I + 1 < Inst.getNumOperands(); ++I)
      if (Inst.getOperand(I).isReg())
        EXPECT_EQ(Back.getOperand(I).getReg(), Inst.getOperand(I).getReg());
      else if (Inst.getOperand(I).isImm())
        EXPECT_EQ(int32_t(Back.getOperand(I).getImm()), int32_t(Inst.getOperand(I).getImm()));
  }
}

/// Any opcode, with registers and numbers that its operands may have.
static MCInst makeExample(unsigned Opcode) {
  const MCInstrDesc &Desc = ZGPUInsts[Opcode];
  MCInst Inst;
  Inst.setOpcode(Opcode);
  for (unsigned I = 0; I != Desc.getNumOperands(); ++I) {
    // A class of -1 marks an operand without a register class, which gets a number. Half, full and
    // constant registers move along with I, so that swapped operands would change the text; this
    // relies on the registers of a file being numbered in a row.
    switch (Desc.OpInfo[I].RegClass) {
    case -1:
      Inst.addOperand(MCOperand::createImm(I + 1 == Desc.getNumOperands() ? 1 : 3));
      break;
    case ZGPU::HalfRCRegClassID:
    case ZGPU::HalfFRCRegClassID:
      Inst.addOperand(MCOperand::createReg(ZGPU::HR1_a + I));
      break;
    case ZGPU::PredRCRegClassID:
      Inst.addOperand(MCOperand::createReg(ZGPU::P0_a + I % 4));
      break;
    case ZGPU::HWRCRegClassID:
      Inst.addOperand(MCOperand::createReg(ZGPU::HW_A0));
      break;
    case ZGPU::FullCCRegClassID:
      Inst.addOperand(MCOperand::createReg(ZGPU::constFull(I)));
      break;
    default:
      Inst.addOperand(MCOperand::createReg(ZGPU::R1_a + I));
    }
  }
  // Desc does not describe the variable operands, so the closing 1 has to be added by hand.
  if (Desc.isVariadic())
    Inst.addOperand(MCOperand::createImm(1));
  return Inst;
}

TEST_F(InstructionText, EveryOpcodeComesBack) {
  // LLVM numbers its generic opcodes before those of the target, so the walk begins at AADDBAs32Mi
  // and leaves them out.
  for (unsigned Opcode = ZGPU::AADDBAs32Mi; Opcode != ZGPU::INSTRUCTION_LIST_END; ++Opcode) {
    const std::string Text = print(makeExample(Opcode));
    SCOPED_TRACE(Code.TII().getName(Opcode).str() + Text);
    MCInst Back;
    std::optional<AsmError> Error = parseAsmInstruction(Text, Context, Back);
    EXPECT_FALSE(Error) << Error->Column << ": " << Error->Message;
    EXPECT_EQ(Back.getOpcode(), Opcode);
    // Printing once more compares the operands as far as the text shows them, without a rule for
    // each kind of operand.
    EXPECT_EQ(print(Back), Text);
  }
}

TEST_F(InstructionText, ErrorsSayWhatWasExpectedWhere) {
  // Columns count from 1. In "rcp r0.x r1.x" the second register begins at the tenth character,
  // where the comma was expected. An unknown condition is noticed only behind the mnemonic, hence
  // column 11 for cmps.f.lx. In the add.f case with hr1.x, the half first source is what makes a
  // full second one wrong.
  const struct {
    const char *Text;
    unsigned Column;
    const char *Message;
  } Cases[] = {
      {"foo r0.x", 1, "no instruction is called foo"},
      {"(rpt8)add.f r0.x, r1.x, r2.x", 2, "expected a number below 8 behind rpt"},
      {"(foo)add.f r0.x, r1.x, r2.x", 2, "expected sy, ss, ul, jp, rpt or nop"},
      {"mul.u24 r0.x, r1.x, hr1.x", 21, "expected a full register or l[...] or a number"},
      {"add.f r0.x, hr1.x, r1.x", 20, "expected a half register or l[...] or a number"},
      {"rcp r0.x r1.x", 10, "expected ','"},
      {"rcp r0.x, r1.x, r2.x", 15, "expected the end of the instruction"},
      {"rcp (abs)r0.x, r1.x", 6, "expected a modifier of results: even, pos, neg, sat or shr"},
      {"rcp r0.x, (sat)r1.x", 12, "expected a modifier of sources: neg, abs, absneg or r"},
      {"cmps.f.lx r0.x, r1.x, r2.x", 11, "expected a condition behind the mnemonic"},
      {"mad.f32 r0.x, r1.x, 1, r2.x", 21, "expected a full register"},
      {"rcp r0.x, r60.x", 11, "expected a full register or a half register"},
  };
  for (const auto &Case : Cases) {
    MCInst Inst;
    std::optional<AsmError> Error = parseAsmInstruction(Case.Text, Context, Inst);
    ASSERT_TRUE(Error) << Case.Text;
    EXPECT_EQ(Error->Message, Case.Message) << Case.Text;
    EXPECT_EQ(Error->Column, Case.Column) << Case.Text;
  }
}

namespace {

/// Takes instructions, and nothing else.
struct InstructionStreamer : MCStreamer {
  InstructionStreamer(MCContext &Context, std::function<void(const MCInst &)> Take)
      : MCStreamer(Context), Take(std::move(Take)) {}
  void emitInstruction(const MCInst &Inst, const MCSubtargetInfo &) override { Take(Inst); }
  // MCStreamer leaves this and the next two pure virtual, so they need bodies. Returning true
  // reports the attribute as accepted.
  bool emitSymbolAttribute(MCSymbol *, MCSymbolAttr) override { return true; }
  void emitCommonSymbol(MCSymbol *, uint64_t, unsigned) override {}
  void emitZerofill(MCSection *, MCSymbol *, uint64_t, unsigned, SMLoc) override {}
  std::function<void(const MCInst &)> Take;
};

} // namespace

TEST_F(InstructionText, LLVMsParserFindsOurs) {
  const char *Source = "(sy)add.f r0.x, r1.x, r2.x;\nstart:\n(ss)rcp r0.x, r1.x;\n"
                       "rcp r1.x, r1.x;\n\n(rpt1)rcp r2.x, r1.x;\nnone r0.x;\n";
  std::vector<std::string> Complaints;
  SourceMgr Sources;
  Sources.AddNewSourceBuffer(MemoryBuffer::getMemBuffer(Source), SMLoc());
  // SourceMgr takes a plain function pointer and a void pointer, so the lambda cannot capture and
  // gets the list as an argument.
  Sources.setDiagHandler(
      [](const SMDiagnostic &Finding, void *List) {
        static_cast<std::vector<std::string> *>(List)->push_back(Finding.getMessage().str());
      },
      &Complaints);
  // The fixture's context was made without a source manager, so this text gets a context of its
  // own.
  MCContext Own(Code.TM->getTargetTriple(), Code.TM->getMCAsmInfo(), Code.TM->getMCRegisterInfo(),
                Code.TM->getMCSubtargetInfo(), &Sources);
  std::unique_ptr<MCObjectFileInfo> Sections(
      Code.TM->getTarget().createMCObjectFileInfo(Own, /*PIC=*/false));
  Own.setObjectFileInfo(Sections.get());
  std::string Text;
  InstructionStreamer Out(Own, [&](const MCInst &Inst) { Text += print(Inst) + "\n"; });
  std::unique_ptr<MCAsmParser> Generic(
      createMCAsmParser(Sources, Own, Out, *Code.TM->getMCAsmInfo()));
  std::unique_ptr<MCTargetAsmParser> Ours(Code.TM->getTarget().createMCAsmParser(
      *Code.TM->getMCSubtargetInfo(), *Generic, *Code.TM->getMCInstrInfo(), MCTargetOptions()));
  ASSERT_TRUE(Ours);
  Generic->setTargetParser(*Ours);
  // Run returns true if there were errors, and the last source line causes one. The initial text
  // section that it opens comes from the object file info, which has to be set by now.
  EXPECT_TRUE(Generic->Run(/*NoInitialTextSection=*/false, /*NoFinalize=*/true));
  EXPECT_EQ(Text, "\t(sy)\tadd.f\tr0.x, r1.x, r2.x;\n\t(ss)\trcp\tr0.x, r1.x;\n"
                  "\t\trcp\tr1.x, r1.x;\n\t(rpt1)\trcp\tr2.x, r1.x;\n");
  EXPECT_EQ(Complaints, std::vector<std::string>{"no instruction is called none"});
}
