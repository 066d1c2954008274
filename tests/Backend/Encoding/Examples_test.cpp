// Compiles the examples and random kernels for every generation of chips, and compares what the
// objects say about their programs with the instruction words.

#include "../Selection/RandomIR.h"
#include "Assembly/Assembler/Assembler.h"
#include "Assembly/Assembler/Encoder/Encoder.h"
#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Assembly/Disassembler/TextWriter.h"
#include "Backend/CodeGen/LlcOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/TargetTriple.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "zcc/LoadLLC.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

/// ZGPU_OBJECT_FOLDER names one more folder, for example with modules of random_modules.py.
std::vector<std::string> findExamples() {
  std::vector<std::string> Files;
  // The folders are relative, once from the top of the source tree and once from two levels below
  // it, so the tests can start in either place.
  std::vector<const char *> Folders = {"examples", "tests/execution/modules", // run by hand
                                       "../../examples", "../../tests/execution/modules"};
  if (const char *More = getenv("ZGPU_OBJECT_FOLDER"))
    Folders.push_back(More);
  for (const char *Folder : Folders) {
    // A folder that doesn't exist only sets the error and adds no files. The same variable is used
    // for each step, so a failure on the way ends that folder and not the search.
    std::error_code Error;
    for (sys::fs::directory_iterator I(Folder, Error), E; I != E && !Error; I.increment(Error))
      if (StringRef(I->path()).endswith(".ll"))
        Files.push_back(I->path());
  }
  // Directories have no fixed order. Sorting makes each run go through the files in the same one.
  llvm::sort(Files);
  return Files;
}

// Goes through the interface table that LoadLLC fills, and returns the bytes of the object.
// Messages are collected in a string, so they appear only with a failed check.
std::string compile(StringRef IR, const GpuCapabilities &Chip, uint32_t OptLevel) {
  LlcInterface LLC;
  LoadLLC(&LLC);
  const std::string Name = formatChipName(Chip.getChipId(), /*Pointers64=*/false);
  LlcOptions *Options = LLC.createCompiler(Name.c_str());
  std::string Text;
  raw_string_ostream Messages(Text);
  // Options are handed over by address, so numbers need variables of their own, even a plain yes.
  uint32_t ChipId = Chip.getChipId(), Yes = 1;
  LLC.setCompilerOption(Options, LlcOption::ChipID, &ChipId);
  LLC.setCompilerOption(Options, LlcOption::ValidateInstructions, &Yes);
  LLC.setCompilerOption(Options, LlcOption::OptLevel, &OptLevel);
  LLC.setCompilerOption(Options, LlcOption::MessageStream, &Messages);
  LLC.setCompilerOption(Options, LlcOption::Quiet, &Yes);
  char *Object;
  uint32_t Size;
  EXPECT_EQ(LLC.compileIRBuffer(Options, IR.data(), IR.size(), &Object, &Size, nullptr, 0), 0u)
      << Messages.str();
  LLC.destroyCompiler(Options);
  // The buffer outlasts the compiler and belongs to the caller, so its bytes are copied before it
  // is freed.
  std::string Bytes(Object, Size);
  delete[] Object;
  return Bytes;
}

/// What the words of a program need, as far as the text of an operand says it.
struct Needs {
  // Each count is one past the highest component in use, and 0 if there is none. Uniform registers
  // keep their place in the common numbering, so their count starts above 192.
  unsigned Full = 0, Half = 0, Uniform = 0, Constants = 0; ///< components
  bool Private = false, Local = false, Interpolates = false, ReachesThroughA0 = false;
  // The sets hold single component numbers, because the later checks ask whether a particular one
  // was written and not how far the program reaches.
  std::set<unsigned> WrittenFull, WrittenHalf, WrittenConstants, ReadConstants;
  bool IsKernelModule;

  explicit Needs(const ShaderObject &Object) : IsKernelModule(Object.header.mode == KernelMode) {
    ISAInstruction I;
    for (uint64_t Word : Object.records<uint64_t>(SECT_SHADER_CODE)) {
      decodeISAWord(Object.header.architecture, Word, I);
      EXPECT_NE(I.opcode, assembly::Opcode::UNKNOWN) << "word " << Word;
      Interpolates |= I.opcode == assembly::Opcode::BARY_F || I.opcode == assembly::Opcode::FLAT_B;
      for (const ISADstOperand &Dst : I.dsts) {
        // Without a mask this is 0, and the components then follow from the repeats or the size of
        // a load.
        const unsigned Mask = Dst.writeMask.value_or(0);
        add(Dst.value, Dst.precision, I.flags.rpt, Mask);
        if (Dst.value.tag == ISAOperandValue::Register &&
            Dst.value.reg.file == ISARegisterFile::Gpr && !Dst.value.reg.relative)
          for (unsigned C = 0; C < 4; ++C)
            if (C <= I.flags.rpt || C <= getNumLoaded(I) || Mask >> C & 1)
              (Dst.precision == ISAPrecision::Half ? WrittenHalf : WrittenFull)
                  .insert(Dst.value.reg.number + C);
      }
      // Such an instruction doesn't show how many constants it fills, so the next 1024 components
      // count as written. That can hide a missing constant but never reports a false one.
      for (const ISADstOperand &Dst : I.dsts) // the preamble may fill any number of them
        if (Dst.value.reg.file == ISARegisterFile::Constant)
          for (unsigned C = 0; C < 1024; ++C)
            WrittenConstants.insert(Dst.value.reg.number + C);
      for (const ISASrcOperand &Src : I.srcs)
        if (Src.value.tag == ISAOperandValue::Register && !Src.value.reg.relative &&
            Src.value.reg.file == ISARegisterFile::Constant)
          for (unsigned C = 0; C <= (Src.r ? I.flags.rpt : 0); ++C)
            ReadConstants.insert(Src.value.reg.number + C);
      for (const ISASrcOperand &Src : I.srcs)
        add(Src.value, Src.precision, Src.r ? I.flags.rpt : 0, 0);
    }
  }

  /// How many registers behind the first one a load writes.
  static unsigned getNumLoaded(const ISAInstruction &I) {
    // Instructions that don't access memory have other modifiers and write nothing beyond their
    // repeats and mask.
    auto *Modifiers = std::get_if<ISALdstModifiers>(&I.modifiers);
    if (!Modifiers)
      return 0;
    // The count in the modifiers comes first. Only without one is the last source taken as the
    // size, if it is an integer, and kept within 1 to 4 because a load fills at most one vector
    // here.
    if (Modifiers->count)
      return Modifiers->count - 1;
    if (!I.srcs.empty() && I.srcs.back().value.tag == ISAOperandValue::Integer)
      return std::clamp(I.srcs.back().value.integer(), 1, 4) - 1;
    return 0;
  }

  void add(const ISAOperandValue &Value, ISAPrecision Precision, unsigned Repeats, unsigned Mask) {
    // Private and local memory are known only from the address space of an operand, so these flags
    // are set whether or not it names a register that counts.
    if (Value.tag == ISAOperandValue::Address) {
      Private |= Value.address.space == ISASpace::P;
      Local |= Value.address.space == ISASpace::L;
    }
    // This must come before the return below, which leaves out registers reached through a0: their
    // word doesn't say which ones they are.
    ReachesThroughA0 |= Value.reg.relative && Value.reg.file == ISARegisterFile::Gpr;
    if (Value.tag != ISAOperandValue::Register || Value.reg.relative)
      return;
    // One past the last component, from whichever reaches further, the repeats or the highest bit
    // of the mask. For r1.x with mask 0101 that is 4 + 1 + 2 = 7. An empty mask is kept away from
    // Log2_32, which has no sensible result for 0.
    const unsigned End = Value.reg.number + 1 + std::max(Repeats, Mask ? Log2_32(Mask) : 0);
    auto Raise = [End](unsigned &Count) { Count = std::max(Count, End); };
    switch (Value.reg.file) {
    case ISARegisterFile::Gpr:
      return Raise(Precision == ISAPrecision::Half ? Half : Full);
    case ISARegisterFile::Uniform: // halves lie inside the full ones
      // Two halves share one full component. HUR7_d has number 223, so End is 224 and the count is
      // 192 + 33 / 2 = 208: the sixteenth full component holds it.
      Uniform = std::max(Uniform, Precision == ISAPrecision::Half ? 192 + (End - 191) / 2 : End);
      return;
    case ISARegisterFile::Constant:
      // Two halves share a component in modules of kernels.
      if (IsKernelModule && Precision == ISAPrecision::Half)
        Constants = std::max(Constants, (End + 1) / 2);
      else
        Raise(Constants);
      return;
    // Other register files have no count in the records compared here.
    default:
      return;
    }
  }
};

// Compares what the words need with what the records promise. Some checks are exact and others
// only a bound, depending on whether the record may rightly say more than the words show.
void checkRecords(const ShaderObject &Object) {
  Needs Code(Object);
  const auto &Info = Object.records<ZGPUShaderInfo>(SECT_SHADER_INFO).front();
  if (Code.ReachesThroughA0) { // no word names the last one
    // The record counts vectors of four components. Code that reaches registers through a0 may use
    // more than its words name, so the record may be larger but not smaller.
    EXPECT_LE(Code.Full, 4 * Info.fullRegs);
    EXPECT_LE(Code.Half, 4 * Info.halfRegs);
  } else {
    // Rounded up to whole vectors: 21 components need 6 registers.
    EXPECT_EQ(divideCeil(Code.Full, 4), Info.fullRegs);
    EXPECT_EQ(divideCeil(Code.Half, 4), Info.halfRegs);
  }
  // The record counts from the first uniform register, so 192 is added to compare. A program
  // without any has a count of 0 and passes.
  EXPECT_LE(Code.Uniform, 192 + 4 * Info.uniformRegs);
  EXPECT_LE(Code.Constants, Info.constComponents);
  EXPECT_GT(Info.maxWaves, 0u);
  // A function that calls others has a frame, also when it has nothing to save there.
  EXPECT_LE(Code.Private, Info.stackSize != 0);
  if (auto Compute = Object.records<ComputeStageRecord>(SECT_COMPUTE_STAGE); !Compute.empty())
    EXPECT_EQ(Code.Local, Compute.front().localMemoryBytes != 0);

  if (auto Pixel = Object.records<std::array<uint32_t, 12>>(SECT_PIXEL_STAGE); !Pixel.empty())
    EXPECT_EQ(Pixel.front()[0] & 1, unsigned(Code.Interpolates));

  // The driver fills the constants that the program reads.
  if (Code.IsKernelModule)
    return;
  // Constants from the table and from buffers are filled before the program starts. They join
  // those that the preamble writes, and only then can each read be checked.
  for (const ConstTableEntry &Entry : Object.records<ConstTableEntry>(SECT_CONST_TAB))
    Code.WrittenConstants.insert(Entry.RegIdx);
  for (const auto &Buffer : Object.records<ConstBufferDescriptor>(SECT_CONST_BUF_DESCRIPTORS))
    for (unsigned C = 0; C < Buffer.numComponents; ++C)
      Code.WrittenConstants.insert(Buffer.firstRegister + C);
  for (unsigned Constant : Code.ReadConstants)
    EXPECT_TRUE(Code.WrittenConstants.count(Constant)) << "constant component " << Constant;

  // Every output is where its symbol says, perhaps since the start.
  auto ForEachRegister = [&](SectionType Section, auto Visit) {
    // Visits the components of the symbols that are in general registers, at most four for each.
    // With first register 2, swizzle 1 and two components these are 4 * 2 + 1 = 9 and 10.
    for (const ZGPUObjSymbol &Symbol : Object.records<ZGPUObjSymbol>(Section))
      for (unsigned C = 0; C < std::min(Symbol.numComponents, 4u); ++C)
        if (Symbol.registerClass <= SymbolInHalfGPR)
          Visit(Symbol.registerClass == SymbolInHalfGPR ? Code.WrittenHalf : Code.WrittenFull,
                4 * Symbol.firstRegister + Symbol.swizzle[0] + C, Symbol);
  };
  // Inputs have to be added before the outputs are checked, because a program may pass one on
  // without touching its register.
  ForEachRegister(SECT_INPUT_SYMBOLS,
                  [](auto &Written, unsigned Reg, const auto &) { Written.insert(Reg); });
  ForEachRegister(SECT_OUTPUT_SYMBOLS, [&](auto &Written, unsigned Reg, const auto &Output) {
    EXPECT_TRUE(Code.ReachesThroughA0 || Written.count(Reg))
        << Output.name << " should be in register component " << Reg;
  });
}

/// The text of every word assembles to the same word. So no word has a bit that nobody knows.
void checkWords(const ShaderObject &Object) {
  const uint32_t Arch = Object.header.architecture;
  ArrayRef<uint64_t> Words = Object.records<uint64_t>(SECT_SHADER_CODE);
  // A word means the same wherever it stands, so each different one is tried once, which saves
  // most of the work in long programs.
  for (uint64_t Word : std::set<uint64_t>(Words.begin(), Words.end())) {
    const std::string Text = disassembleISAWord(Word, Arch);
    assembly::AssemblerOptions Options;
    Options.analyzer.architecture = Arch;
    Options.analyzer.setWarning(assembly::DiagnosticKind::UnsupportedDataType, true);
    const assembly::AssemblyResult Result = assembly::parseAssembly(Text, Options);
    std::string Messages;
    raw_string_ostream OS(Messages);
    Result.print(OS);
    // Ends only this function, which can't go on without a program; the other checks of the object
    // still run.
    ASSERT_TRUE(Result.program) << Text << OS.str();
    // Two loads of Kite have the same text, and barriers that wait for local memory alone have that
    // of all others.
    const assembly::Opcode Opcode = decodeISAWord(Arch, Word).opcode;
    constexpr uint64_t WaitsForGlobalMemory = uint64_t(1) << 54;
    // The bits that the text can't tell apart are set on both sides below, so they can't differ.
    // For a barrier this is bit 54. For LDIB on Kite the comparison itself becomes the number 1,
    // which is bit 0, and for the rest it is 0, so their words must match completely.
    const uint64_t Unwritten = Opcode == assembly::Opcode::BAR
                                   ? WaitsForGlobalMemory
                                   : Arch == Kite && Opcode == assembly::Opcode::LDIB;
    EXPECT_EQ(encodeInstructions(*Result.program).at(0) | Unwritten, Word | Unwritten) << Text;
  }
}

/// What is counted is what the assembler counts, also where the module has assembly of its own.
void checkCounts(const ShaderObject &Object, const std::string &Bytes) {
  // The object is printed as assembly, parsed and encoded again. The two sections must then agree
  // byte for byte, although one came from the compiler and the other from the assembler.
  std::string Listing;
  raw_string_ostream OS(Listing);
  ASSERT_EQ(printShaderObjectAsAssembly(OS, ShaderObjectReader(Bytes)), 0u);
  const assembly::AssemblyResult Result = assembly::parseAssembly(OS.str(), {});
  ASSERT_TRUE(Result.program);
  const ShaderObject Again = encodeProgram(*Result.program);
  for (SectionType Section : {SECT_SHADER_INFO, SECT_STATISTICS})
    EXPECT_EQ(Again.sections[Section].bytes, Object.sections[Section].bytes) << Section;
}

void checkObject(StringRef IR, const GpuCapabilities &Chip, uint32_t OptLevel) {
  const std::string Bytes = compile(IR, Chip, OptLevel);
  // Compiling twice shows results that depend on addresses or on the order of a hash table.
  EXPECT_EQ(Bytes, compile(IR, Chip, OptLevel)) << "differs the second time";
  ShaderObject Object;
  // The checks below read the sections of this object, so there is no use in going on without
  // them.
  ASSERT_TRUE(readShaderObject(Bytes, Object));
  std::string Again;
  raw_string_ostream OS(Again);
  // Reading and writing must lose nothing: a field that the reader skips would show up as a
  // difference in the bytes.
  EXPECT_TRUE(writeShaderObject(OS, Object));
  EXPECT_EQ(OS.str(), Bytes) << "isn't the same when it is written again";
  EXPECT_EQ(Object.header.checksum, computeObjectChecksum(Bytes));
  EXPECT_TRUE(bool(listShaderObject(Bytes)));
  checkRecords(Object);
  checkWords(Object);
  checkCounts(Object, Bytes);
}

/// One chip of each kind of instruction words, and the oldest ones.
constexpr const char *ChipNames[] = {"p110v1", "p1410v1", "p210v1", "p2120v1", "o100v1", "q100v1"};

} // namespace

TEST(Examples, ObjectsSayWhatTheirProgramsNeed) {
  const std::vector<std::string> Files = findExamples();
  // Started in another folder, the test would find no files and pass without checking anything.
  ASSERT_FALSE(Files.empty());
  for (const char *ChipName : ChipNames)
    for (const std::string &File : Files)
      for (uint32_t OptLevel : {0, 2}) {
        SCOPED_TRACE(File + " for " + ChipName + " -O" + std::to_string(OptLevel));
        std::string IR =
            cantFail(errorOrToExpected(MemoryBuffer::getFile(File)))->getBuffer().str();
        // The examples are written for q100v1. The first place with that name is overwritten by
        // the name of the chip under test, and the length 6 belongs to the old name, so longer
        // names fit as well.
        const size_t Triple = IR.find("q100v1");
        ASSERT_NE(Triple, std::string::npos);
        IR.replace(Triple, 6, ChipName);
        checkObject(IR, *findChip(ChipName), OptLevel);
      }
}

/// ZGPU_OBJECT_RUNS sets how many random modules are tried for each chip.
TEST(Examples, ObjectsOfRandomKernels) {
  const char *Text = getenv("ZGPU_OBJECT_RUNS");
  // A text that isn't a number gives 0 and so no modules. The default of 2 makes twelve, two for
  // each of the six chips.
  const unsigned Runs = Text ? atoi(Text) : 2;
  for (unsigned Seed = 0; Seed < Runs; ++Seed)
    for (const char *ChipName : ChipNames) {
      SCOPED_TRACE("seed " + std::to_string(Seed) + " for " + ChipName);
      // Each module gets a context of its own, so types and constants of an earlier one can't
      // influence it.
      LLVMContext Context;
      Module M("random", Context);
      M.setTargetTriple(ChipName + std::string("-mobile-win32"));
      // The seed decides everything here: the module, its last option, which is on for odd seeds,
      // and the optimization level below. So the seed and chip in a failure message are enough to
      // repeat it.
      Function *F = buildRandomIR(M, {Seed, 40, true, Seed % 2 == 1});
      F->addFnAttr("kernel");
      std::string IR;
      raw_string_ostream OS(IR);
      // The constant is added as text behind the printed module, which works because globals may
      // stand anywhere in LLVM's assembly.
      OS << M << "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n";
      // The levels 0 to 3 take turns, so it takes at least four runs to reach each of them.
      checkObject(OS.str(), *findChip(ChipName), Seed % 4);
    }
}
