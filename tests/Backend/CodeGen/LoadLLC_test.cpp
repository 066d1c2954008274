/*
 * Sends IR text and bitcode through the compiler's entries and compares result codes, messages and
 * objects, for good input and for input that is broken in one chosen place. The fixture loads the
 * table of entries, creates one compiler and points its messages at a string. Its tests change
 * options with set and then call compile, which empties the string, runs the entry and leaves
 * there what this run said. Options stay changed until the fixture goes, so the order of calls
 * within a test matters. Tests without the fixture select a chip themselves and call single stages
 * on a parsed module.
 */
#include "Backend/CodeGen/CompileDriver.h"
#include "Backend/CodeGen/CompileOptionsSetup.h"
#include "Backend/CodeGen/ZGPUSimplePipeline.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Messages.h"
#include "Foundation/ModuleReader.h"
#include "Foundation/Recovery.h"
#include "zcc/LoadLLC.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"
#include <csignal>
#include <thread>

using namespace llvm;
using namespace zgpu;

namespace {

// A module whose main does nothing. It ends at module level, so tests can append metadata to it.
constexpr char Shader[] = R"(
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
define void @main() { ret void }
)";

// The parser takes this module, since the call fits its declaration. The check that follows
// refuses it, because the intrinsic doesn't have two arguments.
constexpr char BrokenCall[] = R"(
declare void @llvm.zgpu.kill(i1, i1)
define void @main() { call void @llvm.zgpu.kill(i1 0, i1 0) ret void }
)";

/// Calls the entries as a driver does.
struct LoadLLCTest : testing::Test {
  // Damaged modules are for the programs of ours that read them.
  static void SetUpTestSuite() { handleBadAccessesOfReader(); }
  // The table must be loaded before anything is called through it, and Options must exist before
  // an option can be set. Chip and stream are set here so that each test starts with them.
  LoadLLCTest() {
    EXPECT_EQ(LoadLLC(&LLC), 0u);
    Options = LLC.createCompiler("q100v1");
    set(LlcOption::ChipID, 0x51010000);
    LLC.setCompilerOption(Options, LlcOption::MessageStream, &Messages);
  }
  // Makes the fixture a complete class, so that a test can create one of its own, as
  // SameModuleGivesTheSameBytes does in each thread.
  void TestBody() override {}
  ~LoadLLCTest() override { LLC.destroyCompiler(Options); }

  // The entry takes options through a pointer, so a number is passed by the address of the
  // parameter. It answers 1 when it has taken the option and 0 when it refuses.
  void set(uint32_t Number, uint32_t Value) {
    EXPECT_EQ(LLC.setCompilerOption(Options, Number, &Value), 1u) << Number;
  }
  // Runs the entry for buffers and leaves only this run's messages in Text. Object and Size are
  // read whatever the result is, so the entry has to set both when it fails, too.
  uint32_t compile(StringRef Bytes, std::string *Result = nullptr) {
    Text.clear();
    char *Object;
    uint32_t Size;
    uint32_t Code =
        LLC.compileIRBuffer(Options, Bytes.data(), Bytes.size(), &Object, &Size, nullptr, 0);
    // Brings into Text what the stream may still hold.
    Messages.flush();
    if (Result)
      Result->assign(Object, Size);
    // The object belongs to the caller, who frees it as an array.
    delete[] Object;
    return Code;
  }
  // Drops the result code: a compilation that fails shows as an empty string.
  std::string getObject(StringRef Bytes) {
    std::string Object;
    compile(Bytes, &Object);
    return Object;
  }

  LlcInterface LLC;
  LlcOptions *Options;
  // Declared before Messages, which keeps a reference to it and so must be built after it and
  // destroyed before it.
  std::string Text;
  raw_string_ostream Messages{Text};
};

} // namespace

TEST_F(LoadLLCTest, BrokenInputGivesAResultAndAMessage) {
  SMDiagnostic Problem;
  LLVMContext Context;
  std::string Bitcode;
  raw_string_ostream OS(Bitcode);
  // Bitcode of a good module, made here so that one case can cut it in half and a later line can
  // show that the whole is accepted.
  WriteBitcodeToFile(*parseAssemblyString(Shader, Problem, Context), OS);
  OS.flush();

  // The cases cover reading, the choice of a target and the checks of a module that was read.
  // Empty input is no mistake and succeeds. Its empty Message is found in whatever text there is,
  // so that case checks only the result.
  const struct {
    std::string Input;
    uint32_t Result;
    const char *Message;
  } Cases[] = {
    {"define void @main() { ret i32 }", LlcUnreadable, "expected value token"},
    {Bitcode.substr(0, Bitcode.size() / 2), LlcUnreadable, "error"},
    {"BC\xC0\xDE", LlcUnreadable, "error"},
#if !__has_feature(address_sanitizer) // what has been read so far stays behind
    {"%a = type " + std::string(1000000, '{'), LlcUnreadable, "it nests too deeply"},
    {"define x86_mmx @f() { ret x86_mmx zeroinitializer }", LlcUnreadable, "module is damaged"},
#endif
    {"", LlcSuccess, ""},
    {"target triple = \"x86_64-linux\"\ndefine void @main() { ret void }", LlcNoTarget,
     "veduri: error: invalid target 'x86_64'.\n"},
    {"target datalayout = \"e-p:30:32\"\ndefine void @main() { ret void }", LlcFailedCheck,
     "has pointers of 30 bits"},
    {BrokenCall, LlcFailedCheck,
     "veduri: error: Intrinsic prototype has incorrect number of arguments!"},
  };
  set(LlcOption::SkipMachineCode, 1); // no machine code
  // All cases share one compiler, so each also shows that the failures before it have left it
  // usable.
  for (const auto &Case : Cases) {
    EXPECT_EQ(compile(Case.Input), Case.Result) << Case.Input.substr(0, 99);
    EXPECT_TRUE(StringRef(Text).contains(Case.Message)) << Text;
  }
  EXPECT_EQ(compile(Bitcode), LlcSuccess) << Text;

  set(LlcOption::OptLevel, 4);
  EXPECT_EQ(compile(Shader), LlcBadOptLevel);
  EXPECT_EQ(Text, "veduri: invalid optimization level.\n");
  set(LlcOption::OptLevel, 1);
  set(LlcOption::ChipID, 0x12345678);
  // OptLevel went back to 1 first, so that this failure can only come from the chip.
  EXPECT_EQ(compile(Shader), LlcNoTarget);
}

/// When even the message can't be written, the process ends. It mustn't try again for ever.
TEST_F(LoadLLCTest, ReadersFailOnlyOnce) {
  auto Context = std::make_unique<LLVMContext>();
  // Not null and properly aligned, but at an address where nothing can be stored, so writing the
  // message faults.
  auto *Nowhere = reinterpret_cast<SMDiagnostic *>(alignof(SMDiagnostic));
  // EXPECT_EXIT runs the call in a process of its own, so the signal that it waits for doesn't end
  // the test program.
  EXPECT_EXIT(readModule({"no module", "file"}, Context, *Nowhere),
              testing::KilledBySignal(SIGSEGV), "");
}

TEST_F(LoadLLCTest, BrokenSymbolsAreNamed) {
  // If neither folder has the file, Good stays empty, and the ASSERT on the search below ends the
  // test at the first case.
  std::string Good;
  for (StringRef Folder : {"examples/", "../../examples/"}) // run by hand, by ctest
    if (auto Buffer = MemoryBuffer::getFile(Folder + "09-fragment.ll"))
      Good = (*Buffer)->getBuffer().str();
  EXPECT_EQ(compile(Good), LlcSuccess) << Text;
  // Each case replaces one piece of a module that compiles, so the failure comes from that piece.
  // The last case keeps the old text and adds a !range behind it.
  const struct {
    StringRef Old, New;
    const char *Message;
  } Cases[] = {
      {"@v_uv, i32 9, i32 2,", "@v_uv, i32 9, i32 2000000000,", "'v_uv' has 2000000000 components"},
      {"input = !{!4, !5}", "input = !{!4}", "which is no input of two components"},
      {"(float* bitcast (<2 x float>* @__tessaly_BARY_Coordinate_center to float*), i32 0, i32 2)",
       "(float* bitcast (<2 x float>* @__tessaly_BARY_Coordinate_center to float*), i32 0, i32 2), "
       "!range !{i32 0, null}",
       "A range has a limit that is null!"},
  };
  for (const auto &Case : Cases) {
    std::string Bad = Good;
    const size_t At = Bad.find(Case.Old.str());
    // Without this stop, replace would throw for a position behind the end of the text.
    ASSERT_NE(At, std::string::npos) << Case.Old.str();
    EXPECT_EQ(compile(Bad.replace(At, Case.Old.size(), Case.New.str())), LlcFailedCheck);
    EXPECT_NE(Text.find(Case.Message), std::string::npos) << Text;
  }
}

TEST_F(LoadLLCTest, WrongMetadataIsNamed) {
  // Each Metadata is appended to Shader. The messages name the list and, where a single operand is
  // wrong, its number and the node that it stands in.
  const struct {
    const char *Metadata, *Message;
  } Cases[] = {
      {"!zgpu.substate.list = !{!0}\n!0 = !{i32 3}",
       "!zgpu.substate.list: operand 0 must be a function, in !0 = !{i32 3}"},
      {"!zgpu.use.constant_ram_mode = !{!0}\n!0 = !{i32 1}",
       "!zgpu.use.constant_ram_mode: it needs 2 nodes"},
      {"!zgpu.workgroup.num.threads = !{!0}\n!0 = !{i32 1, i32 1, null}",
       "!zgpu.workgroup.num.threads: operand 2 must be a number, in !0 = !{i32 1, i32 1, null}"},
      {"define void @f() { ret void, !resource_usage !0 }\n!0 = !{!1, i32 2}\n!1 = !{}",
       "!resource_usage: operand 1 must be a node, in !0 = !{!1, i32 2}"},
  };
  for (const auto &Case : Cases) {
    EXPECT_EQ(compile(std::string(Shader) + Case.Metadata), LlcFailedCheck);
    // The whole text is compared, so a second message would be a failure too.
    EXPECT_EQ(Text, "veduri: error: the module's metadata is wrong: " + std::string(Case.Message) +
                        ".\n");
  }
  // What was deleted leaves null, and nobody minds lists that he doesn't know.
  set(LlcOption::SkipMachineCode, 1);
  EXPECT_EQ(compile(std::string(Shader) + "!zgpu.symbols.input = !{!0}\n!others = !{!1}\n"
                                          "!0 = !{null, i32 2, i32 4, i64 0}\n!1 = !{null}"),
            LlcSuccess)
      << Text;
}

TEST_F(LoadLLCTest, AKernelWritesAtMost64Images) {
  // Builds a kernel with Count images that it only writes. For 2 the arguments are %i0 and %i1,
  // and Slots is ", i32 0, i32 1". It has a comma before the first number too, because a string
  // stands before it in the node.
  auto Compile = [&](unsigned Count) {
    std::string Types, Arguments, Slots;
    for (unsigned I = 0; I < Count; ++I) {
      const std::string Comma = I ? ", " : "";
      Types += Comma + "%image*";
      Arguments += Comma + "%image* \"write_only\" %i" + std::to_string(I);
      Slots += ", i32 " + std::to_string(I);
    }
    return compile("%image = type opaque\n"
                   "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
                   "define void @draw(" +
                   Arguments + ") #0 { ret void }\nattributes #0 = { \"kernel\" }\n" +
                   "!opencl_resource_usage = !{!0}\n!0 = !{void (" + Types + ")* @draw, !1}\n" +
                   "!1 = !{!\"opencl_kernel_argument_slot\"" + Slots + "}\n" +
                   "!zgpu.constant_store.limits = !{!2}\n!2 = !{i32 192}\n");
  };
  // The limit is tried from both sides: 64 is the last count that is accepted.
  EXPECT_EQ(Compile(64), LlcSuccess) << Text;
  EXPECT_EQ(Compile(65), LlcFailedCheck);
  EXPECT_EQ(Text, "veduri: error: the kernel 'draw' writes 65 images and may write 64.\n");
}

/// What a thread compiles doesn't depend on what it, or another one, has compiled before.
TEST_F(LoadLLCTest, SameModuleGivesTheSameBytes) {
  // The first one can't be read, so the rounds below also compile good modules right after a
  // failure.
  std::string Shaders[4] = {"this is no module"};
  for (unsigned I = 1; I < 4; ++I)
    for (StringRef Folder : {"examples/", "../../examples/"}) // run by hand, by ctest
      if (auto Buffer = MemoryBuffer::getFile(
              Folder +
              Twine((const char *[]){"", "02-loop.ll", "09-fragment.ll", "12-calls.ll"}[I])))
        Shaders[I] = (*Buffer)->getBuffer().str();
  std::vector<std::string> First;
  for (const std::string &Shader : Shaders) {
    First.push_back(getObject(Shader));
    // The size is 1 only just after the first push, so the first module must give nothing and each
    // other one must give an object.
    EXPECT_EQ(First.back().empty(), First.size() == 1) << Text;
  }
  // Each thread has a fixture of its own, so options and messages aren't shared, and Shaders and
  // First are only read from here on. Start shifts the order, so that the threads begin with
  // different modules, and 40 rounds give ten of each.
  auto Repeat = [&](unsigned Start) {
    LoadLLCTest Other;
    for (unsigned I = Start; I < Start + 40; ++I)
      EXPECT_EQ(Other.getObject(Shaders[I % 4]), First[I % 4]) << I;
  };
  std::thread A(Repeat, 1), B(Repeat, 2);
  // Both threads must end before Shaders and First, which they refer to, go out of scope.
  A.join();
  B.join();
}

TEST_F(LoadLLCTest, TextInPlaceOfAnObject) {
  const std::string IR = std::string(Shader) + "!zgpu.constant_store.limits = !{!0}\n"
                                               "!0 = !{i32 192}";
  set(LlcOption::OutputFileType, 0);
  char *Object;
  uint32_t Size;
  // Calls the entry for a module that is already parsed, with a function that provides the memory
  // for the output. Object and Size are captured by reference and keep what the last call has
  // left.
  auto compileTo = [&](LlcAllocate Allocate) {
    SMDiagnostic Problem;
    LLVMContext Context;
    // Parsed again for each call, so that the second one doesn't depend on what the first has done
    // to its module.
    auto M = parseAssemblyString(IR, Problem, Context);
    setTargetTriple(Context, "q100v1-mobile-win32");
    return LLC.compileModule(Options, M.get(), Allocate, &Object, &Size, nullptr, 0);
  };
  // Allocates with new char[], to match the delete[] below.
  EXPECT_EQ(compileTo([](uint32_t Bytes) -> void * { return new char[Bytes]; }), LlcSuccess)
      << Messages.str();
  EXPECT_TRUE(StringRef(Object, Size).contains("end;"));
  delete[] Object;
  EXPECT_EQ(compileTo([](uint32_t) -> void * { return nullptr; }), LlcFailedCheck);
  // Before the second call Object still held the address that was freed, so the entry itself must
  // have cleared both.
  EXPECT_TRUE(!Object && !Size);

  EXPECT_EQ(compile(IR), LlcFailedCheck); // the buffer's entry has no way to allocate
  EXPECT_TRUE(StringRef(Text).contains("Cannot call null function pointer")) << Text;
  set(LlcOption::OutputFileType, 2);
  EXPECT_EQ(compile(IR), LlcFailedCheck);
  EXPECT_EQ(Text, "veduri: target does not support generation of this file type!\n");
}

/// The driver finds a kernel by its number.
TEST_F(LoadLLCTest, KernelsStandInTheOrderOfTheirNumbers) {
  // The functions are defined as second, third, first, while kernel_index counts first, second,
  // third. The object must follow the numbers.
  const std::string Object = getObject(R"(
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
define void @second() { ret void }
define void @third() { ret void }
define void @first() { ret void }
!opencl.kernels = !{!0, !1, !2}
!0 = !{void ()* @first, !3}
!1 = !{void ()* @second, !4}
!2 = !{void ()* @third, !5}
!3 = !{!"kernel_index", i32 0}
!4 = !{!"kernel_index", i32 1}
!5 = !{!"kernel_index", i32 2}
!zgpu.constant_store.limits = !{!6}
!6 = !{i32 192})");
  EXPECT_LT(Object.find("first"), Object.find("second")) << Text;
  EXPECT_LT(Object.find("second"), Object.find("third"));
  // For a name that isn't there, find gives the greatest size_t, so the comparison above would
  // hold without "third" too.
  EXPECT_NE(Object.find("third"), std::string::npos);
}

TEST_F(LoadLLCTest, FailureGoesOnToTheCallersRecoveryPoint) {
  set(LlcOption::SkipMachineCode, 1);
  // runProtected answers true when its function has failed. Without a recovery point around it,
  // compile returns LlcFailedCheck for the same module, as BrokenInputGivesAResultAndAMessage
  // shows; with one, the failure passes on to it.
  EXPECT_TRUE(runProtected([&] { compile(BrokenCall); }));
  // Even when it is left this way, the compiler may leave no replacement context behind.
  EXPECT_EQ(getReplacementGlobalContext(), nullptr);
}

TEST_F(LoadLLCTest, OptionsHaveNumbersAndDefaults) {
  uint32_t Value = 1;
  EXPECT_EQ(LLC.setCompilerOption(Options, 135, &Value), 0u);
  EXPECT_EQ(LLC.setCompilerOption(Options, 0, &Value), 1u);
  // Null is refused but still has an effect: the stream that the fixture has set gives way to
  // messages().
  EXPECT_EQ(LLC.setCompilerOption(Options, LlcOption::MessageStream, nullptr), 0u);
  EXPECT_EQ(Options->MessageStream, &messages());
  EXPECT_EQ(Options->OutputFileType, 1u);
  EXPECT_EQ(Options->LlcOption125, 0xFFFFFFFFu);
  EXPECT_EQ(Options->LlcOption128, 96u);
  EXPECT_TRUE(Options->EnableMachineCSE);
  EXPECT_EQ(LLC.getInterfaceVersion(), 1u);
  // The name follows from the first part of the triple. A part that has no default CPU gives an
  // empty name.
  EXPECT_EQ(getDefaultCPU("q100v1_64-mobile-win32"), "zgpu_64");
  EXPECT_EQ(getDefaultCPU("arm-none-eabi"), "brume2");
  EXPECT_EQ(getDefaultCPU("x86_64"), "");
}

TEST(CompileOptions, ChipDecidesWhatAnOptionDoes) {
  SMDiagnostic Problem;
  LLVMContext Context;
  auto M = parseAssemblyString(Shader, Problem, Context);
  LlcOptions Options;
  Options.EnableLoonplusAlias = Options.EnableAliasForLDST = true;
  Options.ShaderProfileFlags = 1;
  // The same options are copied under two chips; Kite here is the first in the list of all chips.
  const uint32_t Kite = getAllChips().front().getChipId(), Quail = 0x51010000;
  ChipSelectionScope Chip;

  CompileOptions Opts;
  ASSERT_TRUE(selectChip(Quail));
  // The chip isn't an argument: what is copied depends on the selection, so selectChip must come
  // first.
  copyCompileOptionsFromLlcOptions(Options, *M, Opts);
  EXPECT_TRUE(Opts.EnableAliasTP);
  EXPECT_EQ(Opts.ShaderProfileFlags, 1u);
  Options.EnableLoonplusAlias = false;
  // On this chip, EnableAliasForLDST without EnableLoonplusAlias is an error, and it ends at the
  // recovery point.
  EXPECT_TRUE(runProtected([&] { copyCompileOptionsFromLlcOptions(Options, *M, Opts); }));

  ASSERT_TRUE(selectChip(Kite));
  Options.EnableLoonplusAlias = true;
  // Opts still holds the values from the first chip, so the expectations show that the copy clears
  // them and doesn't just pass them over.
  copyCompileOptionsFromLlcOptions(Options, *M, Opts);
  EXPECT_FALSE(Opts.EnableAliasTP);
  EXPECT_EQ(Opts.ShaderProfileFlags, 0u);
}

TEST(CompileOptions, SSADestructionNeedsCriticalPHIs) {
  // Two PHIs of two elements on two critical edges; Count adds PHIs to each.
  auto decide = [](unsigned Outputs, const char *Extra, const char *AtEnd = "") {
    // The edges from a and b to join are critical, because both blocks have two successors and
    // join has three predecessors; the one from e isn't. Extra goes into a, and AtEnd stands
    // behind the PHI in join.
    std::string Text = R"(
@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
declare void @llvm.zgpu.kill(i1)
define void @main(i1 %c, i1 %d, <2 x float> %v, i32 %i) {
a: )" + std::string(Extra) +
                       R"(
   br i1 %c, label %b, label %join
b: br i1 %d, label %e, label %join
e: br label %join
join:
   %p = phi <2 x float> [ %v, %a ], [ zeroinitializer, %b ], [ %v, %e ]
   )" + AtEnd + R"(
   ret void
}
!0 = !{i32 0}
!zgpu.symbols.output = !{!0)";
    // The text already has the first !0, so the loop adds Outputs - 1 more.
    for (unsigned I = 1; I < Outputs; ++I)
      Text += ", !0";
    SMDiagnostic Problem;
    LLVMContext Context;
    auto M = parseAssemblyString(Text + "}\n", Problem, Context);
    EXPECT_TRUE(M) << Problem.getMessage().str();
    return decidePreRASSADestruction(*M);
  };
  ChipSelectionScope Chip;
  ASSERT_TRUE(selectChip(0x51010000));
  // 32 outputs still give yes and 33 give no. A kill gives no even with a single output.
  EXPECT_TRUE(decide(32, ""));
  EXPECT_FALSE(decide(33, ""));
  EXPECT_FALSE(decide(1, "call void @llvm.zgpu.kill(i1 %c)"));
  // A constant index into the PHI's vector changes nothing. An index known only at run time makes
  // the answer no, even if the PHI is a float that gets into the vector through an insertelement,
  // as %q does through %w below.
  EXPECT_TRUE(decide(1, "", "%x = extractelement <2 x float> %p, i32 1"));
  EXPECT_FALSE(decide(1, "", "%x = extractelement <2 x float> %p, i32 %i"));
  EXPECT_FALSE(decide(1, "", R"(%q = phi float [ 1.0, %a ], [ 2.0, %b ], [ 3.0, %e ]
   %w = insertelement <2 x float> %v, float %q, i32 0
   %x = extractelement <2 x float> %w, i32 %i)"));
  ASSERT_TRUE(selectChip(getAllChips().front().getChipId()));
  // With fewer outputs than the first call and nothing else added, the answer is still no: here
  // the chip decides.
  EXPECT_FALSE(decide(1, ""));
}

TEST(SimplePipeline, TakesSmallShadersOfOneBlock) {
  // Each limit is tried from both sides. With the return, 208 instructions are accepted for
  // language 15 and 209 refused; for 11 the numbers are 50 and 51. The two work groups have 256
  // and 128 items.
  const struct {
    unsigned Language, Additions; ///< with the return one instruction more
    const char *Extra;
    bool Accepted;
  } Cases[] = {
      {15, 207, "", true},
      {15, 208, "", false},
      {11, 49, "", true},
      {11, 50, "", false},
      {15, 0, "%a = alloca i32", false},
      {15, 0, "call i1 @llvm.zgpu.ball(i32 0)", false},
      {15, 0, "br label %next\nnext:", false},
      {15, 0, "call void @llvm.opencl.reqd.work.group.size(i32 16, i32 16, i32 1)", false},
      {15, 0, "call void @llvm.opencl.reqd.work.group.size(i32 8, i32 8, i32 2)", true},
      {15, 0, "call void asm sideeffect \"tree_traversal\", \"\"()", false},
  };
  ChipSelectionScope Chip;
  ASSERT_TRUE(selectChip(0x51010000));
  for (const auto &Case : Cases) {
    std::string Text = "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 " +
                       std::to_string(Case.Language) +
                       ", i32 0, i32 0>\n"
                       "declare i1 @llvm.zgpu.ball(i32)\n"
                       "declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)\n"
                       "define void @main(i32 %x) {\n" +
                       Case.Extra + "\n";
    // Nobody uses these sums, but they count, since the module is judged just as it was parsed.
    for (unsigned I = 0; I < Case.Additions; ++I)
      Text += "add i32 %x, 1\n";
    SMDiagnostic Problem;
    LLVMContext Context;
    auto M = parseAssemblyString(Text + "ret void\n}\n", Problem, Context);
    ASSERT_TRUE(M) << Problem.getMessage().str();
    CompileOptions Opts;
    EXPECT_EQ(isSimplePipelineCandidate(*M, Opts), Case.Accepted)
        << Case.Language << ' ' << Case.Additions << ' ' << Case.Extra;
  }
}

// 50 attributes of four components, all alive at once, and the register file has 48.
TEST_F(LoadLLCTest, TooManyInputsNameTheShaderAndTheLimit) {
  // Ends at module level, so that globals, their nodes and the function can be appended below.
  std::string IR = R"(
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@out = external global float
declare float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32)
declare void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float*, float, i32, i32)
!zgpu.constant_store.limits = !{!0}
!zgpu.symbols.output = !{!1}
!0 = !{i32 208}
!1 = !{float* @out, i32 3, i32 1, i64 u0x50000004, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
)";
  // 200 components are 50 attributes of four, while 48 registers hold only 192.
  constexpr unsigned Count = 200;
  std::string Reads, Sums, Symbols;
  for (unsigned I = 0; I < Count; ++I) {
    // Four components in a row share an attribute: number 5 is element 1 of @in1.
    std::string N = std::to_string(I), Input = "@in" + std::to_string(I / 4);
    if (I % 4 == 0) {
      // Node numbers start at 100, so they can't meet !0 and !1 above.
      std::string Node = "!" + std::to_string(100 + I);
      IR += Input + " = external global <4 x float>\n" + Node + " = !{<4 x float>* " + Input +
            ", i32 2, i32 4, i64 " + std::to_string(0x30000000 + I) +
            ", i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}\n";
      Symbols += (I ? ", " : "") + Node;
    }
    Reads += "%i" + N + " = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* " +
             Input + ", i32 " + std::to_string(I % 4) + ", i32 1)\n";
    // Each line goes in front of those before it, because %s0 needs %s1 and so on, up to %s199,
    // which adds 1.0. So the sums start with the component that was read last, and %i0 must be
    // kept until the final addition.
    Sums = "%s" + N + " = fadd float %i" + N + ", " +
           (I + 1 < Count ? "%s" + std::to_string(I + 1) : "1.0") + "\n" + Sums;
  }
  IR += "define void @main() {\n" + Reads + Sums + // the last one read is the first one added
        "call void @llvm.zgpu.global.scalar.fset.reg.p0f32.f32(float* @out, float %s0, "
        "i32 0, i32 1)\nret void\n}\n!zgpu.symbols.input = !{" +
        Symbols + "}\n";
  EXPECT_EQ(compile(IR), 6u) << Text;
  EXPECT_NE(Text.find("run out of registers"), std::string::npos) << Text;
  EXPECT_NE(Text.find("the shader 'main' may use 48 registers"), std::string::npos) << Text;
}

/// Each kernel needs more of something than the chip has.
TEST_F(LoadLLCTest, KernelsThatDontFitNameTheLimit) {
  std::string Arguments;
  // 2100 scalar arguments can't fit into the 2048 components that the second message names.
  for (unsigned I = 0; I < 2100; ++I)
    Arguments += ", float %a" + std::to_string(I);
  // The bodies lack their end, which the loop adds. 10000 floats of 4 bytes are the 40000 bytes in
  // the first message, and the volatile load keeps the optimizer from dropping the use of the
  // buffer.
  const std::pair<std::string, const char *> Cases[] = {
      {"@buffer = internal addrspace(3) global [10000 x float] undef\n"
       "define void @k(float addrspace(1)* %out, i32 %i) #0 {\n"
       "%p = getelementptr [10000 x float], [10000 x float] addrspace(3)* @buffer, i32 0, i32 %i\n"
       "%v = load volatile float, float addrspace(3)* %p\n"
       "store float %v, float addrspace(1)* %out\n",
       "the shader 'k' needs 40000 bytes of local memory, and the chip has"},
      {"define void @k(float addrspace(1)* %out" + Arguments + ") #0 {\n" +
           "store float %a2099, float addrspace(1)* %out\n",
       "components of constant registers, and the chip has 2048"},
  };
  for (const auto &[Body, Message] : Cases) {
    Text.clear();
    // Both cases give the same result code, so only the message tells which limit was passed.
    EXPECT_EQ(compile("target triple = \"q100v1-mobile-win32\"\n"
                      "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n" +
                      Body + "ret void\n}\nattributes #0 = { nounwind \"kernel\" }\n"),
              5u);
    EXPECT_NE(Text.find(Message), std::string::npos) << Text;
  }
}
