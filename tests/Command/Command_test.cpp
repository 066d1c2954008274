//===- Command_test.cpp - zcc as somebody at a terminal sees it -----------===//

#include "../Clone.h"
#include "llvm/ADT/SmallString.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Program.h"
#include "llvm/Support/Regex.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;

namespace {

/// A folder with a few files, and zcc run in it.
struct Command : testing::Test {
  // The full path of zcc. It must not depend on the current folder, which SetUp() changes.
  std::string Compiler;
  // Folder is new for each test, and Start is where the test program was started.
  SmallString<128> Folder, Start;

  // The tests have to be started in the folder where zcc lies. Each one then works in an empty
  // folder of its own, so that files have short names in commands and messages, and tests don't
  // see each other's files.
  void SetUp() override {
    sys::fs::current_path(Start); // the build folder, where zcc is
    Compiler = (Start + "/zcc").str();
    ASSERT_FALSE(sys::fs::createUniqueDirectory("zcc-test", Folder));
    sys::fs::set_current_path(Folder);
  }
  // It leaves the folder before it removes it, and the next SetUp() finds the build folder again.
  void TearDown() override {
    sys::fs::set_current_path(Start);
    sys::fs::remove_directories(Folder);
  }

  // The stream is a temporary and closes the file at the end of the statement, so zcc finds the
  // whole text. A file of the same name is replaced.
  static void write(StringRef File, StringRef Text) {
    std::error_code Problem;
    raw_fd_ostream(File, Problem) << Text;
  }
  // The file must exist. The text is copied because the buffer goes with the statement.
  static std::string read(StringRef File) {
    return (*MemoryBuffer::getFile(File))->getBuffer().str();
  }

  /// Runs `zcc Words`. Its output is in the files `out` and `err` afterwards.
  int run(StringRef Words, StringRef Output = "out") {
    sys::fs::remove("out"); // it would be written over, not made anew
    sys::fs::remove("err");
    SmallVector<StringRef, 8> Arguments = {Compiler};
    // Words are split at spaces and nothing is quoted, so a name or value can't contain one.
    // Several spaces in a row, or one at the end, give no empty argument; several tests put names
    // together that way.
    Words.split(Arguments, ' ', -1, /*KeepEmpty=*/false);
    // In the order of input, output and errors. Output can be another file such as /dev/full, and
    // then there is no file `out` afterwards.
    const Optional<StringRef> Streams[] = {StringRef(""), Output, StringRef("err")};
    // The result is the exit code of zcc. LLVM gives a negative number when the program couldn't
    // be started or has crashed, so a crash doesn't pass for the 1 of a reported error.
    return sys::ExecuteAndWait(Compiler, Arguments, None, Streams);
  }
};

} // namespace

// Writes one small file for each mistake, and then runs a table of commands over them. A case
// needs its exit code, the beginning of its message, and an empty output.
TEST_F(Command, SaysWhatIsWrong) {
  write("empty.ll", "");
  // The value is returned in the second line, which is the line that the message must name.
  write("text.ll", "define void @main() {\n  ret i32 0\n}");
  write("other.ll", "target triple = \"x86_64-pc-linux\"");
  write("text.bc", "text");
  write("comment.ll", "; nothing");
  write("plain.ll", "define void @main() {\n  ret void\n}");
  // The same function as in plain.ll, but with a language. So the compiler gets one step further
  // and misses the next thing that a module of language 15 must say.
  write("limits.ll", "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>\n"
                     "define void @main() {\n  ret void\n}");
  write("language.ll", "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 99, i32 0, i32 0>\n"
                       "define void @main() {\n  ret void\n}");
  // The name lacks an s, in the call and in the declaration, so it is valid IR. Only the compiler
  // can find that there is no such intrinsic, and suggest the one that is nearest.
  write("unknown.ll",
        "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
        "define void @main() {\n  call void @llvm.tesaly.barrier(i32 3)\n  ret void\n}\n"
        "declare void @llvm.tesaly.barrier(i32)");
  // The text ends within the function. Each user adds a body and the closing brace, and what must
  // stand at the top of a module, such as a triple, goes in front.
  const std::string Kernel =
      "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
      "declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)\n"
      "define void @k() \"kernel\" {\n";
  // Keeps the global and the declaration, and cuts off the function with the "kernel" attribute.
  // The same function without it is no kernel.
  write("kernel.ll",
        Kernel.substr(0, Kernel.find("\ndefine")) + "\ndefine void @k() {\n  ret void\n}");
  write("chip.ll", "target triple = \"q999v1-mobile-win32\"\n" + Kernel + "  ret void\n}");
  write("double.ll", Kernel + "  %x = fadd double 1.0, 2.0\n  ret void\n}");
  write("inline.ll", Kernel + "  call void asm sideeffect \"mvo;\", \"\"()\n  ret void\n}");
  write("half.ll", Kernel + "  %x = call i32 asm sideeffect \"cov.u16u32 $0, $1.lo;\", "
                            "\"=r,r\"(i32 7)\n  ret void\n}");
  write("space.ll", Kernel + "  store i32 1, i32 addrspace(12)* null\n  ret void\n}");
  write("private.ll", Kernel + "  %x = alloca [1000000000 x i8]\n  ret void\n}");
  write("length.ll", Kernel + "  %n = call i32 @llvm.opencl.get.local.id(i32 0)\n"
                              "  %x = alloca i32, i32 %n\n  ret void\n}\n"
                              "declare i32 @llvm.opencl.get.local.id(i32)");
  // This one is only an error for a chip without fma, so its command below names such a chip.
  write("fma.ll", Kernel + "  %x = call float @llvm.fma.f32(float 1.0, float 1.0, float 1.0)\n"
                           "  ret void\n}\ndeclare float @llvm.fma.f32(float, float, float)");
  write("vector.ll",
        Kernel + "  %x = add <1000000000 x i32> zeroinitializer, zeroinitializer\n  ret void\n}");
  write("array.ll", Kernel + "  store [1000000000 x i8] zeroinitializer, "
                             "[1000000000 x i8] addrspace(1)* null\n  ret void\n}");
  // 9999 elements of 4 bytes are the 39996 bytes in the message.
  write("division.ll", Kernel + "  %a = load [9999 x i32], [9999 x i32] addrspace(1)* null\n"
                                "  %b = udiv i64 9, 2\n"
                                "  store [9999 x i32] %a, [9999 x i32] addrspace(1)* null\n"
                                "  ret void\n}");
  // 4611686018427387904 is 2^62. Times 4 bytes that is 2^64, which would be 0 in 64 bits. The
  // message has 18446744073709551615, the largest number, so the size must stop there and not
  // wrap.
  write("wrap.ll", Kernel + "  %x = alloca [4611686018427387904 x i32]\n  ret void\n}");
  // The argument belongs to a function that the kernel calls, and the message names that function,
  // not the kernel.
  write("argument.ll", "define void @f([1000000000 x i8] %a) {\n  ret void\n}\n" + Kernel +
                           "  call void @f([1000000000 x i8] zeroinitializer)\n  ret void\n}");
  // The kernel with the array comes first, and a correct one follows it. The message must name
  // 'j'.
  write("values.ll",
        "define void @j([3 x i32] %a) \"kernel\" {\n  ret void\n}\n" + Kernel + "  ret void\n}");
  // 1024 * 2 * 1 are 2048 invocations. No single size is above 1024, so it's the product that has
  // to be checked.
  write("group.ll", Kernel +
                        "  call void @llvm.opencl.reqd.work.group.size(i32 1024, i32 2, i32 1)\n"
                        "  ret void\n}");
  write("a.txt", "text");
  write("a.spv", "text");
  write("text.asm", "nop;\nend\n");
  write("text.zgo", "text");
  write("ok.ll", "");
  // A folder whose name ends like a source file. It must be told from a file that is missing.
  sys::fs::create_directory("folder.ll");

  const struct {
    const char *Words;
    // 1 stands for a file that can't be compiled, 2 for a command line that is wrong in itself.
    // Many of the latter name files that don't exist here, such as a.vert: the words must be
    // checked before a file is read.
    int ExitCode;
    const char *Message;
  } Cases[] = {
      {"empty.ll", 1, "empty.ll: error: the file is empty"},
      {"text.ll", 1, "text.ll:2: error: value doesn't match function result type 'void'"},
      {"other.ll", 1, "other.ll: error: the module is for x86_64-pc-linux; a shader has a triple"},
      {"text.bc", 1, "text.bc: error: this is no LLVM bitcode that can be read"},
      {"text.zgo", 1, "text.zgo: error: This is no shader object"},
      {"text.asm", 1, "text.asm:2: error: Expecting semicolon (;) after instruction\nend\n   ^"},
      {"comment.ll", 1, "comment.ll: error: there is no function in it to compile"},
      {"plain.ll", 1, "plain.ll: error: the module doesn't say what kind of shader it is"},
      {"limits.ll", 1, "limits.ll: error: the module doesn't say how many constant registers"},
      {"folder.ll", 1, "folder.ll: error: this is a directory"},
      {"missing.ll", 1, "missing.ll: error: can't read it: No such file or directory"},
      {"missing", 1, "missing: error: can't read it: No such file or directory"},
      {"a.txt", 1, "a.txt: error: zcc takes shaders"},
      {"a.spv", 1, "a.spv: error: this is no SPIR-V module"},
      {"folder.frag", 1, "folder.frag: error: can't read it"},
      {"language.ll", 1, "language.ll: error: @__tessaly_gShaderLang names language 99"},
      {"unknown.ll", 1,
       "unknown.ll: error: it uses @llvm.tesaly.barrier, which isn't in the module and is no "
       "intrinsic; did you mean llvm.tessaly.barrier?"},
      {"kernel.ll", 1, "kernel.ll: error: the module has no kernel"},
      {"chip.ll", 1, "chip.ll: error: the module is for q999v1"},
      {"double.ll", 1, "double.ll: error: 'k' uses double, which isn't supported"},
      {"inline.ll", 1,
       "inline.ll: error: <INLINE_ASSEMBLY>:1 error BadMnemonic: 'mvo' is not a valid mnemonic"},
      {"half.ll", 1, "half.ll: error: .lo is not available on reg"}, // only with a common pool
      {"space.ll", 1, "space.ll: error: 'k' uses address space 12"},
      {"private.ll", 1, "private.ll: error: 'k' has a variable of 1000000000 bytes"},
      {"length.ll", 1, "length.ll: error: 'k' has an array whose size only run time knows"},
      {"--chip p250v1 fma.ll", 1, "fma.ll: error: 'k' calls fma, which this chip can't compute"},
      {"vector.ll", 1, "vector.ll: error: 'k' computes a vector of 1000000000 elements"},
      {"array.ll", 1, "array.ll: error: 'k' reads or writes 1000000000 bytes at once"},
      {"division.ll", 1, "division.ll: error: 'k' reads or writes 39996 bytes at once"},
      {"wrap.ll", 1, "wrap.ll: error: 'k' has a variable of 18446744073709551615 bytes"},
      {"argument.ll", 1, "argument.ll: error: 'f' has an argument of 1000000000 bytes"},
      {"values.ll", 1, "values.ll: error: 'j' has an argument that is an array"},
      {"group.ll", 1, "group.ll: error: 'k' has a work group of more than 1024 invocations"},
      {"", 2, "zcc: no file to compile"},
      {"--chip o999 a.ll", 2, "zcc: there is no chip o999"},
      {"--chip q10v1 a.ll", 2, "zcc: there is no chip q10v1; did you mean q100v1?"},
      {"--chip Q100V1 a.ll", 2, "zcc: there is no chip Q100V1; did you mean q100v1?"},
      {"--chip 0x51010000 a.ll", 2, "zcc: there is no chip 0x51010000; did you mean q100v1?"},
      {"--chip= a.ll", 2, "zcc: --chip needs the name of a chip"},
      {"-v a.ll", 2, "zcc: unknown option -v; --help lists them"},
      {"-", 2, "zcc: it reads files, not its input"},
      {"--chp q100v1", 2, "zcc: unknown option --chp; did you mean --chip?"},
      {"--option OptLvel=1 a.vert", 2,
       "zcc: --option OptLvel=1: there is no option OptLvel; did you mean OptLevel?"},
      {"--option LLVMOptionStrings=x a.ll", 2,
       "zcc: --option LLVMOptionStrings=x: only a driver can set LLVMOptionStrings"},
      {"--option 999=1 a.ll", 2, "zcc: --option 999=1: there is no option 999; zcc --list-options"},
      {"--option OptLevel=x a.vert", 2, "zcc: --option OptLevel=x: OptLevel takes a number"},
      {"--option 5=x a.ll", 2, "zcc: --option 5=x: ValidateInstructions takes 0 or 1"},
      {"a.ll -o", 2, "zcc: -o needs a value behind it"},
      {"a.ll -o a.ll", 2, "zcc: -o a.ll would overwrite a source file"},
      {"a.vert --log a.vert", 2, "zcc: --log a.vert would overwrite a source file"},
      {"--replay a.log -o a.log", 2, "zcc: -o a.log would overwrite a source file"},
      {"--replay a.vert a.log", 2, "zcc: --replay a.vert: a.log isn't a shader"},
      {"--replay a.log --log b.log", 2, "zcc: --log and --replay don't go together"},
      {"--replay a.log --records", 2, "zcc: --replay a.log: --records and --compare read no log"},
      {"a.ll -o x b.ll -o x", 2, "zcc: -o x stands there twice"},
      {"a.ll -o x -o y", 2, "zcc: -o y: there is no file for it"},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Words);
    EXPECT_EQ(run(Case.Words), Case.ExitCode);
    // Only the beginning is compared, since some messages go on with a list or a hint. An output
    // that is too short differs as well.
    EXPECT_EQ(StringRef(read("err")).substr(0, strlen(Case.Message)), Case.Message);
    EXPECT_EQ(read("out"), "");
  }
}

// Goes from assembly to an object and back to a text, and looks at what happens when a result
// can't be written.
TEST_F(Command, AssemblesAndShows) {
  // The numbers below come from here: add.f and end are 2 instructions, and r3 is the highest
  // register, so r0 to r3 make 4 full ones.
  write("a.asm", "dcl_archtype Quail;\nadd.f r3.x, r1.x, r2.x;\nend;");
  EXPECT_EQ(run("a.asm -o a.zgo a.asm"), 0) << read("err"); // an object, and a text to read
  // On Linux each write to /dev/full fails for lack of space. Here it's the object that can't be
  // written, two lines further the standard output; they have different messages.
  EXPECT_EQ(run("a.asm -o /dev/full"), 1);
  EXPECT_EQ(read("err"), "/dev/full: error: can't write it: No space left on device\n");
  EXPECT_EQ(run("--list-options", "/dev/full"), 1);
  EXPECT_EQ(read("err"), "zcc: can't write the output: No space left on device\n");
  // Once more, because run() has deleted `out` in the meantime.
  EXPECT_EQ(run("a.asm -o a.zgo a.asm"), 0);
  std::string Text = read("out");
  for (const char *Part : {"// a.asm\n", " add.f r3.x, r1.x, r2.x;", "// instructions  2\n",
                           "// registers     4 full, 0 half"})
    EXPECT_NE(Text.find(Part), std::string::npos) << Text;
  // The object alone gives the same text as its source did, except for the line with the file's
  // name.
  EXPECT_EQ(run("a.zgo"), 0);
  EXPECT_EQ("// a.asm\n" + read("out"), Text);
}

/// Options that no tag of a request sets go with the text of each stage.
TEST_F(Command, SetsAllOptionsOfShaders) {
  write("a.frag", "#version 310 es\nprecision highp float;\nin vec4 a;\nuniform vec4 b;\n"
                  "out vec4 o;\nvoid main() { o = a * b + a; }\n");
  EXPECT_EQ(run("a.frag"), 0) << read("err");
  // Without the option no half register is used. This run shows that the later one owes them to
  // the option.
  EXPECT_EQ(read("out").find(" hr0.x"), std::string::npos);
  EXPECT_EQ(run("--option ConvertFullpToHalfp=1 a.frag"), 0);
  // An option that reaches the wrong place would be reported as unrecognized while the compile
  // still succeeds, so the exit code isn't enough.
  EXPECT_EQ(read("err").find("Unrecognized"), std::string::npos) << read("err");
  EXPECT_NE(read("out").find(" hr0.x"), std::string::npos) << read("out");
}

/// Forms of instructions that are only used when the driver asks for them.
TEST_F(Command, HasInstructionsThatWaitForAnOption) {
  // The head leaves main() open behind the declaration of i. A case adds its statements, and the
  // loop below adds the brace.
  const std::string Head = "#version 310 es\nlayout(local_size_x = 4) in;\nuniform int n;\n"
                           "layout(std430, binding = 0) buffer B { float v[]; };\n"
                           "layout(r32f, binding = 1) coherent uniform highp image2D im;\n"
                           "void main() { int i = int(gl_LocalInvocationID.x);\n";
  // Text must be missing from the program without Option and be there with it. Its spaces and dots
  // keep it from matching a part of another mnemonic.
  const struct {
    const char *Option, *Body, *Text;
  } Cases[] = {
      {"EnableDefaultUBOBrac", "if (n != 3) for (int k = 0; k < 70; ++k) v[k] = sin(v[k]);",
       " brac.0 "},
      {"EnableMixedPrecALU3",
       "mediump float t[9000]; for (int k = 0; k < 9000; ++k) t[k] = v[k];"
       "v[2] = v[3] * t[n] + v[4];",
       " pfma.m32."},
  };
  for (const auto &Case : Cases) {
    write("a.comp", Head + Case.Body + "}\n");
    EXPECT_EQ(run("a.comp"), 0) << read("err");
    EXPECT_EQ(read("out").find(Case.Text), std::string::npos) << read("out");
    EXPECT_EQ(run("--option " + std::string(Case.Option) + "=1 a.comp"), 0) << read("err");
    EXPECT_NE(read("out").find(Case.Text), std::string::npos) << Case.Option << read("out");
  }
}

/// Drivers that force medium precision have places of 16 bits.
TEST_F(Command, ReadsImagesAtNarrowPlaces) {
  // The place p comes from an input and a uniform, so it is only known at run time and has to lie
  // in registers.
  write("a.frag", "#version 310 es\nprecision highp float;\nuniform int n;\nflat in int i;\n"
                  "layout(r32f, binding = 1) coherent uniform highp image2D im;\nout vec4 o;\n"
                  "void main() { ivec2 p = ivec2(i, n) & 3; o = imageLoad(im, p);\n"
                  "imageStore(im, p, vec4(i)); }\n");
  const std::string Words = "--option ForceMediumpPrecision=1 a.frag";
  EXPECT_EQ(run(Words), 0) << read("err");
  // "hr" behind the comma is a place in a half register. Medium precision alone doesn't bring it;
  // the second option must be there, too. The text also names r1.z, so a change in register
  // allocation can make another one necessary here.
  EXPECT_EQ(read("out").find(".base0 r1.z, hr"), std::string::npos) << read("out");
  EXPECT_EQ(run("--option EnableSignedExtensionInLDST=1 " + Words), 0) << read("err");
  EXPECT_NE(read("out").find(".base0 r1.z, hr"), std::string::npos) << read("out");
}

/// The GPU has a mode for arithmetic that reads local memory, which the driver switches on.
TEST_F(Command, TellsWhetherLocalMemoryIsBroadcast) {
  // The product behind the barrier has an operand from shared memory. That is the kind of
  // arithmetic this mode is about.
  write("a.comp", "#version 310 es\nlayout(local_size_x = 4) in;\nshared float s[4];\n"
                  "layout(std430, binding = 0) buffer B { float v[]; };\n"
                  "void main() { uint i = gl_LocalInvocationID.x; s[i] = v[i]; barrier();\n"
                  "  v[i] = s[3] * v[i + 4u]; }\n");
  // Both values are tried, as a record that always says the same would pass with one of them.
  for (const std::string Wanted : {"0", "1"}) {
    EXPECT_EQ(run("--records --option EnableSPMLMode=" + Wanted + " a.comp"), 0) << read("err");
    EXPECT_TRUE(Regex("enableSPMLMode: +" + Wanted + "\n").match(read("out"))) << read("out");
  }
}

/// Nobody must look for a fault in a shader whose compile was to end early.
TEST_F(Command, SaysWhichOptionHasEndedACompile) {
  write("a.comp", "#version 310 es\nlayout(local_size_x = 4) in;\nvoid main() {}\n");
  // The space belongs to the name given to inClone(), which only appends it to a path. So it comes
  // out at the end of the first file and parts the two.
  const std::string Rays =
      zgpu::inClone("examples/mirror.rgen.spv ") + zgpu::inClone("examples/mirror.rchit.spv");
  // A lone shader and a ray tracing pipeline are tried with both options. An early end counts as a
  // failure, with exit code 1, and the message has to name the option.
  for (const std::string &Shaders : {std::string("a.comp"), Rays})
    for (const std::string Option : {"SkipParse", "SkipCodeGen"}) {
      EXPECT_EQ(run(Shaders + " --option " + Option + "=1"), 1);
      EXPECT_TRUE(StringRef(read("err")).contains("error: " + Option + " has ended the compile."))
          << read("err");
    }
}

/// A result goes through links to the file behind them, and only plain files are replaced.
TEST_F(Command, WritesWhereLinksLead) {
  write("a.asm", "dcl_archtype Quail;\nadd.f r3.x, r1.x, r2.x;\nend;");
  // This file exists, and link.zgo leads to it. The target of dangling.zgo doesn't exist until zcc
  // writes it.
  write("old.zgo", "old");
  sys::fs::create_link("old.zgo", "link.zgo");
  sys::fs::create_link("new.zgo", "dangling.zgo");
  EXPECT_EQ(run("a.asm -o link.zgo"), 0) << read("err");
  EXPECT_EQ(run("a.asm -o dangling.zgo"), 0) << read("err");
  // It is read by the name of the target. More than 100 bytes show that the three of "old" were
  // replaced.
  const std::string Object = read("old.zgo");
  EXPECT_GT(Object.size(), 100u);
  EXPECT_EQ(read("new.zgo"), Object);
  // A compiler that writes a new file and renames it would have put it in the place of the link.
  EXPECT_TRUE(sys::fs::is_symlink_file("link.zgo"));
  // This is no plain file, so it must be written to and not be replaced. The object arrives in
  // `out`.
  EXPECT_EQ(run("a.asm -o /dev/stdout"), 0) << read("err");
  EXPECT_EQ(read("out"), Object);

  // A failed compile removes the old result behind the link, so that nobody takes it for a new
  // one.
  write("wrong.asm", "nothing");
  EXPECT_EQ(run("wrong.asm -o link.zgo"), 1);
  EXPECT_FALSE(sys::fs::exists("old.zgo")); // the link stays
  EXPECT_TRUE(sys::fs::is_symlink_file("link.zgo"));
}

/// Each mistake gives one message with its line, and no object.
TEST_F(Command, SaysWhatIsWrongInAssembly) {
  const struct {
    std::string Text, Errors;
  } Cases[] = {
      {"mvo.f32f32 r0.x, r1.x;",
       "a.asm:1: error: 'mvo' is not a valid mnemonic; did you mean mov?\n"
       "mvo.f32f32 r0.x, r1.x;\n^\n"},
      {"add.x r0.x, r1.x, r2.x;", "a.asm:1: error: 'add' is not a valid mnemonic; did you mean "
                                  "add.f?\nadd.x r0.x, r1.x, r2.x;\n^\n"},
      {"foo;", "a.asm:1: error: 'foo' is not a valid mnemonic\nfoo;\n^\n"},
      {"mov.f32f33 r0.x, r1.x;", "a.asm:1: error: Expecting instruction modifier here; did you "
                                 "mean f32f32?\nmov.f32f33 r0.x, r1.x;\n    ^\n"},
      {"add.f r0.x, (ng)r1.x, r2.x;",
       "a.asm:1: error: Expecting immediate value or operand modifier; did you mean neg?\n"
       "add.f r0.x, (ng)r1.x, r2.x;\n             ^\n"},
      // Both lines are checked; the mark is in its place behind tabs.
      {"\tadd.f r0.x,\tr1.x, r99.x;\r\nadd.f r0.x, r98.x, r1.x;\r\nend;",
       "a.asm:1: error: GPR vector index must be in range [0,48)\n"
       "\tadd.f r0.x,\tr1.x, r99.x;\n\t           \t      ^\n"
       "a.asm:2: error: GPR vector index must be in range [0,48)\n"
       "add.f r0.x, r98.x, r1.x;\n            ^\n"},
      // Nothing reaches the terminal that it would take for a command, and no endless line.
      {"/* \u00e9 */ nop \x1b[31m;",
       "a.asm:1: error: Unexpected operand character '?', expecting operand or operand modifier\n"
       "/* \u00e9 */ nop ?[31m;\n            ^\n"},
      {"end;" + std::string(200000, ' ') + "5;",
       "a.asm:1: error: Expecting mnemonic or label\n..." + std::string(100, ' ') + "5;\n   " +
           std::string(100, ' ') + "^\n"},
  };
  for (const auto &Case : Cases) {
    write("a.asm", Case.Text);
    // There is an object from before, which a failed run has to delete.
    write("a.zgo", "from an earlier run");
    EXPECT_EQ(run("a.asm -o a.zgo"), 1);
    EXPECT_EQ(read("err"), Case.Errors);
    EXPECT_FALSE(sys::fs::exists("a.zgo"));
  }
}

/// What the compiler writes is a program like one written by hand.
TEST_F(Command, ListingsAssembleToTheSameObject) {
  std::error_code Error;
  unsigned NumExamples = 0;
  // The order of files in a folder isn't fixed. So nothing here depends on which example comes
  // first or last.
  for (sys::fs::directory_iterator At(zgpu::inClone("examples"), Error), End; At != End && !Error;
       At.increment(Error)) {
    const std::string File = At->path();
    if (!StringRef(File).endswith(".ll"))
      continue;
    for (const char *Chip : {"p110v1", "q100v1"}) {
      // The file is named twice with an output for each: the listing and the object come from one
      // run.
      EXPECT_EQ(run(File + " -o a.asm " + File + " -o a.zgo --chip " + Chip), 0) << read("err");
      // No chip is given here, though the objects must be equal for both chips. The listing itself
      // has to say which chip it is for.
      EXPECT_EQ(run("a.asm -o b.zgo"), 0) << read("err");
      // The strings are compared outside the macro, which would otherwise print two binaries when
      // they differ.
      EXPECT_TRUE(read("a.zgo") == read("b.zgo")) << File << " for " << Chip;
    }
    ++NumExamples;
  }
  // If the folder weren't found, the loop would have no round and the test would pass with nothing
  // compared.
  EXPECT_GE(NumExamples, 12u);

  // An edited one is an object of its own, with checksums that fit.
  std::string Text = read("a.asm");
  // Puts a nop in front of the last instruction of the listing that the loop has left in a.asm.
  // The text must contain an `end;` at the start of a line.
  Text.insert(Text.find("\nend;"), "\nnop;");
  write("a.asm", Text);
  EXPECT_EQ(run("a.asm -o b.zgo"), 0) << read("err");
  EXPECT_EQ(run("b.zgo"), 0) << read("err");
  EXPECT_EQ(read("out").find("checksum"), std::string::npos) << read("out");
}

/// The README shows the program of an example. Who changes it puts the new one there.
TEST_F(Command, MakesWhatTheReadmeShows) {
  EXPECT_EQ(run(zgpu::inClone("examples/01-saxpy.ll")), 0) << read("err");
  // The program ends at the first empty line of the output. What comes behind it isn't compared
  // with the README.
  const std::string Program = StringRef(read("out")).split("\n\n").first.str();
  // With the marks on both sides, the program has to fill a code block of the README from its
  // first line to its last.
  EXPECT_TRUE(StringRef(read(zgpu::inClone("README.md"))).contains("```\n" + Program + "\n```"))
      << "README.md has another program than this one:\n"
      << Program;
}

/// A program of two stages, with what goes in and out of it by name.
TEST_F(Command, CompilesShaders) {
  // The two files are compiled as one program. Their endings tell the stages.
  const std::string Vertex = zgpu::inClone("examples/phong.vert"),
                    Fragment = zgpu::inClone("examples/phong.frag");
  EXPECT_EQ(run(Vertex + " " + Fragment), 0) << read("err");
  const std::string Text = read("out");
  for (const char *Part :
       {"// vertex shader for Quail",
        "\n// attribute       vec3 position                  location 0\n",
        "\n// uniform         mat4 projection                location 1, byte 64 of uniform buffer "
        "15\n",
        "// fragment shader for Quail", "\n// texture         sampler2D surface ",
        "\n// colour          vec4 colour                    location 0\n"})
    EXPECT_NE(Text.find(Part), std::string::npos) << Part << "\nin\n" << Text;

  // A lone shader gives an object, which can be read again; a program gives its binary.
  // The object tells which source it comes from.
  EXPECT_EQ(run("--option ShaderCRC=0x1A2B3C4D " + Vertex + " -o a.zgo"), 0) << read("err");
  // The bytes of 0x1A2B3C4D with the lowest first: 4D, 3C, 2B, 1A. The object must contain them in
  // this order.
  EXPECT_NE(read("a.zgo").find("\x4D\x3C\x2B\x1A"), std::string::npos);
  EXPECT_EQ(run("a.zgo"), 0) << read("err");
  // The output may be named behind the shaders or in front of them. With several stages there is
  // still only one file.
  for (const std::string &Words :
       {Vertex + " " + Fragment + " -o program.zgo", "-o program.zgo " + Vertex + " " + Fragment}) {
    EXPECT_EQ(run(Words), 0) << read("err");
    EXPECT_EQ(read("program.zgo").substr(0, 4), "\xCE\xCA\x0B\xB1");
    // With a file for the result, nothing goes to the standard output.
    EXPECT_EQ(read("out"), "");
  }

  // It can be read again under any name, but not half of it.
  write("program", read("program.zgo"));
  // The name has no ending, so it's by its contents that the program is recognized.
  EXPECT_EQ(run("program"), 0) << read("err");
  const std::string Stages = read("out");
  EXPECT_LT(Stages.find("// VertexShader\n"), Stages.find("// FragmentShader\n"));
  // The ending of the output asks for assembly, which can hold one stage only.
  EXPECT_EQ(run("program -o program.asm"), 1);
  EXPECT_EQ(read("err"),
            "program: error: assembly source has one stage, and this program has several\n");
  // The beginning is intact, so the file is still taken for a program; then its missing part must
  // be noticed.
  write("half.zgo", read("program.zgo").substr(0, 1000));
  EXPECT_EQ(run("half.zgo"), 1);
  EXPECT_TRUE(
      StringRef(read("err")).startswith("half.zgo: error: this program's binary is damaged"));
}

/// Each mistake has its file, its line and the text of that line, once.
TEST_F(Command, SaysWhatIsWrongInShaders) {
  const struct {
    const char *Body, *Errors;
  } Cases[] = {
      {"colour = vec4(tint, 1.0);\n}", "a.frag:5: error: 'tint' : undeclared identifier\n"
                                       "  colour = vec4(tint, 1.0);\n                ^\n"},
      {"colour = vec4(1.0)\n}", "a.frag:6: error: '}' : Syntax error:  syntax error\n}\n^\n"
                                "a.frag:5: note: 'vec4(1.0)' may lack a semicolon behind it\n"
                                "  colour = vec4(1.0)\n           ^\n"},
      {"colour = vec4(1.0\n}", "a.frag:6: error: '}' : Syntax error:  syntax error\n}\n^\n"
                               "a.frag:5: note: 'vec4(1.0' may lack a ')' behind it\n"
                               "  colour = vec4(1.0\n           ^\n"},
      {"float x = 1.0\n#ifdef DARK\n  x = 0.5;\n#endif\n  colour = vec4(x);\n}",
       "a.frag:9: error: 'colour' : Syntax error:  syntax error\n  colour = vec4(x);\n  ^\n"
       "a.frag:5: note: '1.0' may lack a semicolon behind it\n  float x = 1.0\n            ^\n"},
      {"}\nvoid f() { f(); }",
       "a.frag:6: error: 'f' : Has recursive call chain!\nvoid f() { f(); }\n           ^\n"},
      {"float normal = n;\n}", "a.frag:5: error: 'n' : undeclared identifier\n"
                               "  float normal = n;\n                 ^\n"},
      // The word stands twice in the line.
      {"vec4 q = vec4(1); int i = q;\n}",
       "a.frag:5: error: '=' :  cannot convert from '4-component vector of float' to 'int'\n"
       "  vec4 q = vec4(1); int i = q;\n                          ^\n"},
      {"gl_FragColor = vec4(1);\n}",
       "a.frag:5: error: 'gl_FragColor' : undeclared identifier\n"
       "  gl_FragColor = vec4(1);\n  ^\n"
       "a.frag: note: since version 300 es a shader declares it: out vec4 colour;\n"},
      {"colour = float4(1);\n}",
       "a.frag:5: error: 'float4' : no matching overloaded function found\n"
       "  colour = float4(1);\n           ^\n"
       "a.frag: note: vectors are vec4, ivec4, uvec4 and bvec4\n"},
  };
  for (const auto &Case : Cases) {
    write("a.frag", std::string("#version 300 es\nprecision highp float;\nout vec4 colour;\n"
                                "void main() {\n  ") +
                        Case.Body);
    EXPECT_EQ(run("a.frag"), 1);
    // The whole text is compared, so a message that comes twice is a failure, as is one that only
    // follows from the first mistake.
    EXPECT_EQ(read("err"), Case.Errors);
    EXPECT_EQ(read("out"), "");
  }
  // The shader writes element 0 whichever invocation it is, and that isn't allowed for outputs of
  // this stage.
  write("a.tesc", "#version 320 es\nlayout(vertices = 3) out;\nout highp float a[];\n"
                  "void main() { a[0] = 1.0; }");
  EXPECT_EQ(run("a.tesc"), 1);
  EXPECT_NE(read("err").find(
                "a.tesc: note: an invocation writes its own element: name[gl_InvocationID]\n"),
            std::string::npos)
      << read("err");
  // 64 * 64 are 4096 invocations, twice the 2048 that the note gives as the limit.
  write("a.comp", "#version 310 es\nlayout(local_size_x = 64, local_size_y = 64) in;"
                  "void main() {}");
  EXPECT_EQ(run("a.comp"), 1);
  EXPECT_EQ(read("err"), "a.comp: error: Compute shader work group size exceed limit\n"
                         "a.comp: note: its sizes multiplied are at most 2048\n");
  write("a.frag", StringRef("#version 300 es\nvoid main() {}\n\0\nout", 36));
  EXPECT_EQ(run("a.frag"), 0);
  EXPECT_EQ(read("err"),
            "a.frag:3: warning: a zero byte ends the shader; there is text behind it\n?\n^\n");
  EXPECT_EQ(run(zgpu::inClone("tests/execution/programs/chosen-set.comp.spv") +
                " --option EnableBindlessUAV=1"),
            0);
  EXPECT_TRUE(StringRef(read("err")).contains(".spv: warning: variable pointers")) << read("err");
  // Each type has its own line.
  write("a.frag", "#version 310 es\nin vec3 n;\nuniform sampler3D s; void main() {}");
  EXPECT_EQ(run("a.frag"), 1);
  for (const char *Note :
       {"precision highp float; defines it", "precision highp sampler3D; defines it"})
    EXPECT_NE(read("err").find(Note), std::string::npos) << read("err");
}

// Each part runs a shader with an option that makes the compiler print, and looks for pieces of
// it. Output and errors are put together, so it doesn't matter to which of them a dump goes.
TEST_F(Command, DumpsFinishedShaders) {
  // The numbers below come from this shader: a vec3 fills 12 bytes, so b begins at 12, and its
  // floats are 4 apart. The constant 3.1 is 0x40466666 as a float.
  write("a.comp", "#version 310 es\nlayout(local_size_x = 8) in; buffer B { vec3 a; float b[]; };"
                  "void main() { b[gl_LocalInvocationIndex] *= 3.1; }");
  EXPECT_EQ(run("a.comp --option ShaderDumpFlags=985096"), 0);
  const std::string Text = read("out") + read("err");
  for (const char *Part :
       {"============ DCB ============\n0x40466666 ", "============ CRC CS ============\n",
        "============ HW CS ============\n\n     0[", "] end;\n",
        "============ Detailed Shader Stats CS ============\n",
        "Loop count                                                  :   0\n", "glslSymbols:\n",
        "    unsizedArrayOffset     = 12\n    unsizedArrayStride     = 4\n",
        "c8.x/hc8.x: 0x40466666 "})
    EXPECT_NE(Text.find(Part), std::string::npos) << Part << "\nin\n" << Text;

  // A storage buffer has no slot among the uniform buffers.
  EXPECT_EQ(run("a.comp --option DumpMetadataToDebug=1"), 0);
  // The record must still name the buffer B as the parent while it has no slot, so both are looked
  // at.
  const std::string Records = read("out") + read("err");
  EXPECT_TRUE(Regex("parentUBOName: +B\n").match(Records));
  EXPECT_FALSE(Regex("parentUBOSlot: +4\n").match(Records)) << Records;

  // The driver must know which colours go to a video picture.
  write("a.frag", "#version 300 es\n#extension GL_EXT_YUV_target : require\n"
                  "layout(yuv) out highp vec4 o; void main() { o = vec4(1); }");
  EXPECT_EQ(run("a.frag --option ShaderDumpFlags=18432"), 0);
  EXPECT_NE((read("out") + read("err")).find("    Layout                 = YUV\n"),
            std::string::npos);

  // Where variables are that begin in the middle of a register.
  write("a.vert", "#version 300 es\nin vec3 a; in vec3 b;"
                  "void main() { gl_Position = vec4(a + b, 1.0); }");
  EXPECT_EQ(run("a.vert --option ShaderDumpFlags=524288"), 0);
  // Here a begins in the last component of r0 and goes on in r1, so its three parts have to be
  // listed one by one.
  EXPECT_NE((read("out") + read("err")).find("a: r0.w, r1.x, r1.y\n"), std::string::npos);

  // The ray generation shader stands second, behind the miss shader, and its dump must be there,
  // too.
  EXPECT_EQ(run(zgpu::inClone("examples/mirror.rmiss.spv ") +
                zgpu::inClone("examples/mirror.rgen.spv") + " --option ShaderDumpFlags=2048"),
            0);
  EXPECT_NE(read("err").find("============ HW RayGen ("), std::string::npos) << read("err");
}

// The report on how textures are read comes with --locality, in the error output. Without it that
// output is empty, as the last run shows.
TEST_F(Command, TellsHowTexturesAreRead) {
  // Both fetches are in the same column, one row apart. That is where the column pattern in the
  // report comes from.
  write("a.frag", "#version 310 es\nprecision highp float; uniform sampler2D sky; in vec2 p;\n"
                  "out vec4 c;\nvoid main() {\n  ivec2 i = ivec2(p);\n"
                  "  c = texelFetch(sky, i, 0) + texelFetch(sky, i + ivec2(0, 1), 0);\n}");
  EXPECT_EQ(run("--locality a.frag --option ShaderDumpFlags=2048"), 0);
  const std::string Told = read("err");
  EXPECT_NE(Told.find("main: sky, 2 accesses: Column/Stride\n    Access 0 - 1: Switch the"),
            std::string::npos)
      << Told;
  EXPECT_NE(Told.find("NumColumnPatternRegion          = 1\n"), std::string::npos) << Told;
  EXPECT_NE(Told.find("Long Sync Group:0,MemObj:1,Locality:2\n"), std::string::npos) << Told;
  EXPECT_EQ(run("a.frag"), 0);
  EXPECT_EQ(read("err"), "");
}

TEST_F(Command, TellsHowBuffersAndImagesAreRead) {
  // A is read twice and written once, which makes 3 accesses. The image is read at two places of
  // one column, which makes 2.
  write("a.comp", "#version 310 es\nlayout(local_size_x = 8) in;\n"
                  "layout(std430, binding = 0) buffer A { float a[]; };\n"
                  "layout(binding = 0, r32f) uniform highp readonly image2D sky;\n"
                  "void main() {\n  ivec2 i = ivec2(gl_GlobalInvocationID);\n"
                  "  a[i.x] = a[4 * i.x + 8] + a[4 * i.x + 9]\n"
                  "    + imageLoad(sky, i).x + imageLoad(sky, i + ivec2(0, 1)).x;\n}");
  EXPECT_EQ(run("--locality a.comp"), 0);
  const std::string Told = read("err");
  EXPECT_NE(Told.find("main: sky, 2 accesses: Column/Stride\n"), std::string::npos) << Told;
  EXPECT_NE(Told.find("main: A, 3 accesses: "), std::string::npos) << Told;
}

// With --steps the compiler leaves a file for each step and each stage in a folder. The test
// follows a uniform through them, from the tree to the constant register in the program.
TEST_F(Command, WritesTheStepsOfACompile) {
  write("a.vert", "attribute vec4 a; void main() { gl_Position = a; }");
  write("a.frag",
        "precision mediump float; uniform float x; void main() { gl_FragColor = vec4(x); }");
  EXPECT_EQ(run("--steps steps a.vert a.frag -o a.bin"), 0) << read("err");
  EXPECT_EQ(read("err"), "");
  // Each file belongs to its shader.
  static constexpr struct {
    // Part is what the fragment shader's file of this step must contain. It begins as the name x,
    // and ends as c0.x once registers are assigned.
    const char *File, *Part;
  } Steps[] = {{"1-tree.txt", "'x' (uniform"},
               {"2-frontend.ll", "@x = "},
               {"3-optimised.ll", "define void @"},
               {"4-linked.ll", "@llvm.zgpu.ldc"},
               {"5-backend.ll", "@llvm.zgpu.ldc"},
               {"6-selected.mir", "%0:fullcc"},
               {"7-scheduled.mir", "$c0_x"},
               {"8-allocated.mir", "$c0_x"},
               {"9-program.asm", "c0.x"}};
  for (const auto &[File, Part] : Steps) {
    const std::string Text = read(std::string("steps/fragment-") + File);
    EXPECT_NE(Text.find(Part), std::string::npos) << File << "\n" << Text;
    // For the vertex shader it's enough that the file has something in it. The prefix keeps the
    // stages apart.
    EXPECT_NE(read(std::string("steps/vertex-") + File), "") << File;
  }
  // A file between two steps is a module that can be compiled by itself.
  EXPECT_EQ(run("steps/fragment-4-linked.ll"), 0) << read("err");
  // The word behind --steps is the folder, so a.frag is taken for it and a.vert is the only
  // shader. a.frag exists as a file, and no folder of this name can be made.
  EXPECT_EQ(run("--steps a.frag a.vert"), 1); // a file is in the way
}

// A log holds the shaders and options of a compile. Playing it back must give the same binary,
// also after parts of it were changed on the command line, and a log with mistakes must be
// reported and not trusted.
TEST_F(Command, PlaysLogsBack) {
  write("a.vert", "void main() { gl_Position = vec4(0.5); }");
  write("a.frag", "void main() { gl_FragColor = vec4(0.25); }");
  EXPECT_EQ(run("a.vert a.frag --log a.log -o a.bin"), 0) << read("err");
  EXPECT_EQ(run("--replay a.log -o b.bin"), 0) << read("err");
  EXPECT_EQ(read("a.bin"), read("b.bin"));
  EXPECT_EQ(read("err"), "");

  // Other shaders get the same options.
  write("b.frag", "void main() { gl_FragColor = vec4(0.125); }");
  // The shaders of the command line take the place of those in the log, stage by stage. 0.125 is
  // only in b.frag.
  EXPECT_EQ(run("--replay a.log a.vert b.frag"), 0);
  EXPECT_NE(read("out").find("0.125"), std::string::npos) << read("out");
  // The log has a program of two stages, and one shader doesn't match it.
  EXPECT_EQ(run("--replay a.log b.frag"), 1);
  EXPECT_EQ(read("err"), "a.log: error: this log has no program with the same stages\n");

  // A level and a chip on the command line win over those of the log.
  EXPECT_EQ(run("a.vert a.frag -O0 --chip p110v1 -o a.bin"), 0);
  EXPECT_EQ(run("--replay a.log -O0 --chip p110v1 -o c.bin"), 0);
  EXPECT_EQ(read("a.bin"), read("c.bin"));
  const std::string Module = zgpu::inClone("tests/execution/programs/bindless.comp.spv");
  EXPECT_EQ(run(Module + " --log spirv.log"), 0) << read("err");
  EXPECT_EQ(run("--replay spirv.log"), 0) << read("err");
  // The entry point can be chosen in a replay as well. This name isn't in the module, and the
  // error shows that it was looked for.
  EXPECT_EQ(run("--replay spirv.log --entry other"), 1);
  EXPECT_TRUE(StringRef(read("err")).contains("no entry point of this name"));

  write("no.log", "Not a log\n");
  EXPECT_EQ(run("--replay no.log"), 1);
  EXPECT_TRUE(StringRef(read("err")).startswith("no.log: error: this is no log of the compiler"));

  std::string Log = read("a.log");
  const size_t Option = Log.find("OptLevel=2,");
  // The 11 characters of the number and its comma give way to a value that is no number. The
  // option is then ignored with a message, and the replay still succeeds.
  Log.replace(Option, 11, "OptLevel=x");
  write("a.log", Log);
  EXPECT_EQ(run("--replay a.log"), 0);
  const std::string Message = "Unable to parse OptLevel value 'x', option ignored.\n(line " +
                              std::to_string(1 + StringRef(Log).take_front(Option).count('\n')) +
                              " of the log)\n";
  EXPECT_NE(read("err").find(Message), std::string::npos) << read("err") << Message;

  // Now the type of the first shader contradicts its stage. Unlike the bad option before, this
  // must end the replay with an error.
  Log.replace(Log.find("GLShaderType=0"), 14, "GLShaderType=5");
  write("a.log", Log);
  EXPECT_EQ(run("--replay a.log"), 1);
  EXPECT_NE(read("err").find("GLShaderType 5 and GLShaderStage 0 aren't the same stage"),
            std::string::npos)
      << read("err");
}

// An input attachment of integers must be read as signed or unsigned, just as it is declared.
TEST_F(Command, ReadsIntegerAttachments) {
  // The kind is the letter in front of subpassInput and vec4, i or u. The type is what the
  // instruction in the program must carry.
  for (auto [Kind, Type] : {std::pair("i", "(s32)"), std::pair("u", "(u32)")}) {
    write("a.frag", std::string("#version 320 es\nlayout(input_attachment_index = 0, set = 0, "
                                "binding = 0) uniform highp ") +
                        Kind + "subpassInput a;\nlayout(location = 0) out highp " + Kind +
                        "vec4 o; void main() { o = subpassLoad(a); }");
    EXPECT_EQ(run("--option GLAPIType=1 a.frag"), 0) << read("err");
    EXPECT_NE(read("out").find(Type), std::string::npos) << read("out");
  }
}

// A sampler can be put together from a texture and a sampler. It takes exactly one of each, in
// this order, and the texture has to fit the type.
TEST_F(Command, RefusesSamplersOfWrongParts) {
  // In turn: no sampler, the two exchanged, a float texture as an integer one, a 2D texture as a
  // 3D one, an array without an index, and one argument too many. The same message covers the six.
  for (const char *Wrong : {"sampler2D(t)", "sampler2D(s, t)", "isampler2D(t, s)",
                            "sampler3D(t, s)", "sampler2D(many, s)", "sampler2D(t, s, s)"}) {
    write("a.frag", std::string("#version 320 es\nprecision highp float; precision highp int;\n"
                                "uniform texture2D t, many[2]; uniform sampler s;\n"
                                "void main() { textureSize(") +
                        Wrong + ", 0); }");
    EXPECT_EQ(run("--option GLAPIType=1 a.frag"), 1) << Wrong;
    EXPECT_NE(read("err").find("a texture of its kind"), std::string::npos) << read("err");
  }
}

// An array with an element for each invocation, also where the driver may choose their number.
TEST_F(Command, KnowsSpecializedWorkGroups) {
  // The size is asked for in two ways, as a component and by index. Either must be good enough for
  // the length of an array, although its value can be replaced through local_size_x_id.
  for (const char *Size : {"gl_WorkGroupSize.x", "gl_WorkGroupSize[0]"}) {
    write("a.comp", "#version 320 es\nlayout(local_size_x = 32, local_size_x_id = 3) in;\n"
                    "layout(set = 0, binding = 0, std430) buffer Out { float r; };\n"
                    "shared float s[" +
                        std::string(Size) + "];\nvoid main() { r = s[31]; }\n");
    // It's 32 unless the driver says otherwise, so s[31] is the last element.
    EXPECT_EQ(run("--option GLAPIType=1 a.comp"), 0) << read("err");
  }
}

// The driver may replace their values, but the shader may not.
TEST_F(Command, RefusesWrongSpecializationConstants) {
  // The first part follows the declaration of N, which is 4, and the second must be in the error.
  // That explains N - 4: it is constant, but 0 is no length for an array. i * N isn't constant
  // because i is a variable.
  const std::pair<const char *, const char *> Cases[] = {
      {"void main() { N = 3; }", "can't modify a const"},
      {"void f(out int k) { k = 3; } void main() { f(N); }", "can't modify a const"},
      {"layout(constant_id = 2) const int K; void main() { }", "must be initialized"},
      {"layout(constant_id = 2) const int K = N; void main() { }", "assigning non-constant to"},
      {"layout(constant_id = 2) const vec2 K = vec2(1); void main() { }", "only scalars"},
      {"void main() { switch (3) { case N: break; } }", "has to be a constant"},
      {"void main() { int i = N; float a[i * N]; }", "must be a constant expression"},
      {"void main() { float a[N - 4]; }", "must be a positive integer"},
  };
  for (auto [Text, Message] : Cases) {
    write("a.frag", std::string("#version 320 es\nprecision highp float; precision highp int;\n"
                                "layout(constant_id = 1) const int N = 4;\n") +
                        Text);
    // A text that is accepted would be a failure here, so the message of the test names it.
    EXPECT_EQ(run("--option GLAPIType=1 a.frag"), 1) << Text;
    EXPECT_NE(read("err").find(Message), std::string::npos) << Text << read("err");
  }
}

// Each colour that is read has a texture, and the driver must know which attachment to put there.
TEST_F(Command, TellsWhichColorsAreRead) {
  // The shader uses c[0] and c[2] of three colours, and leaves out c[1].
  write("a.frag", "#version 310 es\n#extension GL_EXT_shader_framebuffer_fetch : require\n"
                  "layout(location = 1) inout highp vec4 c[3];\nvoid main() { c[0] = c[2]; }");
  EXPECT_EQ(run("--steps colors a.frag"), 0) << read("err");
  EXPECT_NE(read("out").find("sampler2D inoutSamplerc[2]     location 1,"), std::string::npos)
      << read("out");
  const std::string Linked = read("colors/4-linked.ll");
  // 0x5 has bits 0 and 2, one for each element that the shader uses. The gap at bit 1 must stay.
  EXPECT_NE(Linked.find("FB Fetch Mask          = 0x5\n"), std::string::npos) << Linked;
}

// Somebody who overlooks the error would otherwise go on with the object of an earlier run.
TEST_F(Command, FailureLeavesNoOldResult) {
  write("empty.ll", "");
  write("old.zgo", "from an earlier run");
  EXPECT_EQ(run("empty.ll -o old.zgo"), 1);
  EXPECT_FALSE(sys::fs::exists("old.zgo"));
}

TEST_F(Command, HelpAndChips) {
  EXPECT_EQ(run("--help"), 0);
  // A terminal of the usual height has 24 lines, so the help can be read without scrolling.
  EXPECT_LE(StringRef(read("out")).count('\n'), 24u); // one screen
  EXPECT_EQ(run("--list-chips"), 0);
  // The line break in front makes sure that the name begins its line.
  EXPECT_NE(read("out").find("\nq100v1   Quail     0x51010000"), std::string::npos);
}

TEST_F(Command, CountsSharedMemoryOnce) {
  // The array has 64 elements of 4 bytes, which are the 256 bytes below. The 64 invocations share
  // it, so the size must not be multiplied by them.
  write("a.comp", "#version 310 es\nlayout(local_size_x = 64) in; shared uint s[64];\n"
                  "layout(std430, binding = 0) buffer B { uint b[]; };\n"
                  "void main() { uint i = gl_LocalInvocationIndex; s[i] = i; barrier();\n"
                  "b[i] = s[63u - i]; }\n");
  EXPECT_EQ(run("a.comp"), 0) << read("err");
  EXPECT_NE(read("out").find("// local memory  256 bytes shared"), std::string::npos);
}

/// All waves of a group that waits at a barrier must be there at once. Where the file is too small,
/// they give up their registers there.
TEST_F(Command, RegistersSufficeForWaitingGroups) {
  // The 90 values are loaded in front of the barrier and used behind it. So they are all needed
  // while the group waits, and they are too many for 64 registers.
  std::string Values, Sum = "0.0";
  for (int I = 0; I != 90; ++I) {
    const std::string Name = "a" + std::to_string(I);
    Values += "float " + Name + " = b[i + " + std::to_string(I) + "];\n";
    // Each value is multiplied by one that is loaded behind the barrier, so the products can't be
    // computed in front of it.
    Sum += " + " + Name + " * b[i + k]";
  }
  const struct {
    const char *Chip, *Barrier;
    // Fits means that no more than 64 full scalar registers are used, GivesUp that the record says
    // they are given up at the barrier.
    bool Fits, GivesUp;
  } Cases[] = {{"q100v1", "", false, false},
               {"q100v1", "barrier();\n", true, false},
               {"n1800v1", "barrier();\n", false, true}};
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Chip + std::string(" ") + Case.Barrier);
    write("a.comp", "#version 310 es\nlayout(local_size_x = 1024) in;\n"
                    "layout(std430, binding = 0) buffer B { float b[]; };\nuniform int k;\n"
                    "void main() {\nint i = int(gl_LocalInvocationIndex);\n" +
                        Values + Case.Barrier + "b[i] = " + Sum + ";\n}\n");
    ASSERT_EQ(run("--records a.comp --chip " + std::string(Case.Chip)), 0) << read("err");
    const std::string Text = read("out");
    // Goes to the first place where the name occurs and reads the number behind the next colon. A
    // record without the field makes stoi throw, which fails the test.
    auto Get = [&](StringRef Field) {
      return std::stoi(StringRef(Text).split(Field).second.split(':').second.str());
    };
    EXPECT_EQ(Get("numFullScalarRegsUsed") <= 64, Case.Fits);
    EXPECT_EQ(Get("reuseGPRMode"), Case.GivesUp);
  }
}

/// Loads don't rise so far that their results lie in memory again.
TEST_F(Command, OrderKeepsToTheDriversLimit) {
  // Each of the 40 rounds loads two vectors from places of its own and needs the sum of the round
  // before. Loading them all at the start would take 320 scalar registers; loading them when they
  // are needed takes few.
  std::string Text = "#version 310 es\nlayout(local_size_x = 64) in;\n"
                     "layout(std430, binding = 0) buffer B { vec4 b[]; };\n"
                     "void main() {\nint i = int(gl_LocalInvocationIndex); vec4 s = vec4(0.0);\n";
  for (int I = 0; I != 40; ++I)
    Text += "s = s * 0.5 + b[i + " + std::to_string(3 * I) + "] * b[i * " + std::to_string(I + 3) +
            "];\n";
  write("a.comp", Text + "b[i] = s;\n}\n");
  for (const char *Limit : {"8", "12", "16"}) {
    ASSERT_EQ(run("--records a.comp --option StageAvailableGprLimits=" + std::string(Limit)), 0);
    // No scratch memory means that nothing was spilled under this limit.
    EXPECT_TRUE(Regex("scratchSizeInDWORDs: +0\n").match(read("out"))) << Limit;
  }
}

/// The work group of a kernel limits its own registers, not those of others, in any order.
TEST_F(Command, KernelsHaveRegistersOfTheirOwn) {
  // Writes a kernel that loads 100 values and then sums them up, with a barrier in between if it
  // waits. The name and the size of the work group are what the two kernels differ in besides.
  auto Kernel = [](const std::string &Name, int Items, bool Waits) {
    std::string Loads, Sums, Sum = "%v0";
    for (int I = 0; I != 100; ++I) {
      const std::string N = std::to_string(I);
      // The loads are volatile, so they must stay in their order and can't be repeated or left
      // out. The values have to be kept somewhere.
      Loads += "%p" + N + " = getelementptr float, float addrspace(1)* %b, i32 " + N + "\n%v" + N +
               " = load volatile float, float addrspace(1)* %p" + N + "\n";
      Sums += "%m" + N + " = fmul float " + Sum + ", %v" + std::to_string(99 - I) + "\n%s" + N +
              " = fadd float %m" + N + ", %v" + N + "\n";
      Sum = "%s" + N;
    }
    return "define void @" + Name + "(float addrspace(1)* %b) #0 {\n" +
           "call void @llvm.opencl.reqd.work.group.size(i32 " + std::to_string(Items) +
           ", i32 1, i32 1)\n" + Loads + (Waits ? "call void @llvm.tessaly.barrier(i32 3)\n" : "") +
           Sums + "store float " + Sum + ", float addrspace(1)* %b\nret void\n}\n";
  };
  const std::string Large = Kernel("large", 1024, true), Small = Kernel("small", 64, false);
  auto CountSpills = [&](const std::string &Kernels) {
    // Both kernels use the same declarations and the attribute #0, so these are written once in
    // front of them.
    write("a.ll", "target triple = \"q100v1-mobile-win32\"\n"
                  "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
                  "declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)\n"
                  "declare void @llvm.tessaly.barrier(i32)\nattributes #0 = { \"kernel\" }\n" +
                      Kernels);
    EXPECT_EQ(run("a.ll"), 0) << read("err");
    // Counts the stores to private memory in the whole listing, over all kernels in it.
    return StringRef(read("out")).count("stp.");
  };
  const size_t Alone = CountSpills(Large);
  // The large kernel must spill when it's alone, or the comparison below would say nothing.
  EXPECT_GT(Alone, 0u);
  constexpr size_t ForHalves = 20; // with others, it leaves some registers to half values
  // If the small kernel had to keep to the limit of the large one, its 100 values would bring
  // spills of their own. It's tried behind and in front, since a limit could stay in force from
  // one kernel to the next.
  EXPECT_LT(CountSpills(Large + Small), Alone + ForHalves);
  EXPECT_LT(CountSpills(Small + Large), Alone + ForHalves);
}

/// Loads of a kernel whose large work group waits don't rise until their results are spilled.
TEST_F(Command, OrderKeepsToTheWorkGroupsLimit) {
  // So many values are loaded first and used last. They occupy most of the registers that a
  // waiting group of this size has, and leave little for loads that rise.
  constexpr int NeededLate = 58;
  std::string Loads, Sums, Sum = "0.0";
  // Loads b[id * Factor + Offset]. The names end in N, which therefore has to be different for
  // each call. The differing factors keep neighbouring loads from being joined.
  auto Load = [](const std::string &N, int Factor, int Offset) {
    return "%a" + N + " = mul i32 %id, " + std::to_string(Factor) + "\n%o" + N + " = add i32 %a" +
           N + ", " + std::to_string(Offset) + "\n%p" + N +
           " = getelementptr float, float addrspace(1)* %b, i32 %o" + N + "\n%v" + N +
           " = load float, float addrspace(1)* %p" + N + "\n";
  };
  for (int I = 0; I != NeededLate; ++I)
    Loads += Load(std::to_string(I), I + 1, 0);
  // In this middle part each value is loaded just where it's needed. If these loads rose to the
  // top, their 40 results would come on top of the 58.
  for (int I = 0; I != 40; ++I) {
    const std::string N = std::to_string(NeededLate + I);
    Sums += Load(N, I + 3, I * 7 % 97) + "%h" + N + " = fmul float " + Sum + ", 0.5\n%s" + N +
            " = fadd float %h" + N + ", %v" + N + "\n";
    Sum = "%s" + N;
  }
  // Only here the early values are used, each of them twice: round 0 takes v0 and v57, and round
  // 57 takes them again.
  for (int I = 0; I != NeededLate; ++I) {
    const std::string N = std::to_string(I);
    Sums += "%x" + N + " = fmul float " + Sum + ", %v" + N + "\n%y" + N + " = fadd float %x" + N +
            ", %v" + std::to_string(NeededLate - 1 - I) + "\n";
    Sum = "%y" + N;
  }
  write("a.ll", "target triple = \"q100v1-mobile-win32\"\n"
                "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
                "declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)\n"
                "declare i32 @llvm.opencl.get.local.id(i32)\n"
                "declare void @llvm.tessaly.barrier(i32)\nattributes #0 = { \"kernel\" }\n"
                "define void @k(float addrspace(1)* %b) #0 {\n"
                "call void @llvm.opencl.reqd.work.group.size(i32 1024, i32 1, i32 1)\n"
                "%id = call i32 @llvm.opencl.get.local.id(i32 0)\n" +
                    Loads + Sums + "call void @llvm.tessaly.barrier(i32 3)\nstore float " + Sum +
                    ", float addrspace(1)* %b\nret void\n}\n");
  ASSERT_EQ(run("a.ll"), 0) << read("err");
  constexpr size_t Few = 10; // 20 when the order goes by the whole register file
  EXPECT_LT(StringRef(read("out")).count("stp."), Few);
}

/// Copies of an outer loop would leave no room to write out those inside, and the array in memory.
TEST_F(Command, OuterLoopsStayWhereInnerOnesNeedTheRoom) {
  // The inner loops sort 25 vectors, and a[12] is the middle one. When they are written out, each
  // index is a constant, and the array can lie in registers.
  write("a.frag", "#version 310 es\nprecision highp float;\nuniform vec4 u[29]; out vec4 c;\n"
                  "void main() { vec4 a[25]; c = vec4(0.0);\n"
                  "  for (int k = 0; k < 4; k++) {\n"
                  "    for (int i = 0; i < 25; i++) a[i] = u[i + k] * gl_FragCoord;\n"
                  "    for (int i = 0; i < 25; i++) for (int j = i + 1; j < 25; j++) {\n"
                  "      vec4 less = min(a[i], a[j]); a[j] = max(a[i], a[j]); a[i] = less; }\n"
                  "    c += a[12]; } }\n");
  ASSERT_EQ(run("a.frag"), 0) << read("err");
  // Not one load from private memory may be left.
  EXPECT_EQ(StringRef(read("out")).count("ldp."), 0u);
}

/// y[i..i + 1] += x[i..i + 1], as other front ends write it. Nothing but y is written, so all is
/// read before, and the elements have one address.
TEST_F(Command, KernelsReadNeighboursAtOnce) {
  // %i is even after the shift, so `or` with 1 is the same as adding 1, and the addresses are
  // neighbours. The first store stands between the loads from x; only noalias tells that it can't
  // change %x1.
  write("a.ll", "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
                "define void @k(float addrspace(1)* noalias %y, float addrspace(1)* noalias %x,"
                " i32 %n) \"kernel\" {\n"
                "  %i = shl i32 %n, 1\n"
                "  %j = or i32 %i, 1\n"
                "  %x0 = getelementptr float, float addrspace(1)* %x, i32 %i\n"
                "  %x1 = getelementptr float, float addrspace(1)* %x, i32 %j\n"
                "  %y0 = getelementptr float, float addrspace(1)* %y, i32 %i\n"
                "  %y1 = getelementptr float, float addrspace(1)* %y, i32 %j\n"
                "  %a = load float, float addrspace(1)* %x0\n"
                "  %b = load float, float addrspace(1)* %y0\n"
                "  %c = fadd float %a, %b\n"
                "  store float %c, float addrspace(1)* %y0\n"
                "  %d = load float, float addrspace(1)* %x1\n"
                "  %e = load float, float addrspace(1)* %y1\n"
                "  %f = fadd float %d, %e\n"
                "  store float %f, float addrspace(1)* %y1\n"
                "  ret void\n}\n");
  ASSERT_EQ(run("a.ll"), 0) << read("err");
  const std::string Program = read("out");
  // One load for the pair from x and one for the pair from y, and one store for both sums.
  EXPECT_EQ(StringRef(Program).count("ldg"), 2u) << Program;
  EXPECT_EQ(StringRef(Program).count("stg"), 1u) << Program;
}

/// Rows change places element by element. The array stays where it is, and a0 finds the row once.
TEST_F(Command, ExchangedRowsStayInTheirArray) {
  // The row p is only known at run time, and the rows are exchanged in a loop over 4 columns.
  // Written out, it has four reads and four writes with this index.
  write("a.comp",
        "#version 310 es\nprecision highp float; precision highp int;\n"
        "layout(local_size_x = 1) in;\n"
        "layout(std430, binding = 0) buffer B { float data[16]; int pivot; };\n"
        "void main() { float a[4][4]; int p = pivot;\n"
        "  for (int i = 0; i < 16; ++i) a[i / 4][i % 4] = data[i];\n"
        "  for (int j = 0; j < 4; ++j) { float t = a[0][j]; a[0][j] = a[p][j]; a[p][j] = t; }\n"
        "  for (int i = 0; i < 16; ++i) data[i] = a[i / 4][i % 4]; }\n");
  ASSERT_EQ(run("a.comp"), 0) << read("err");
  const std::string Program = read("out");
  // mova sets the address register. The eight accesses differ by constants, so one is enough.
  EXPECT_EQ(StringRef(Program).count("mova"), 1u);
  constexpr unsigned NumElements = 16;
  // That is at most one move for each element. Copying the array for a write at an unknown index
  // would take more.
  EXPECT_LE(StringRef(Program).count("mov.s32s32"), NumElements);
}

/// Four calls ask for the same uniform, in a shader without loops.
TEST_F(Command, QuestionsInARowAreAskedOnce) {
  // The second text makes the function longer, in front of the question. The result must not
  // depend on f() being short.
  for (StringRef Before : {"", "x = normalize(x + w.xy) * dot(v, w);"}) {
    write("a.frag", ("#version 300 es\nprecision highp float;\n"
                     "uniform bool first; in vec4 v, w; out vec4 o;\n"
                     "float f(vec2 x) { " +
                     Before +
                     "\n  if (first) return x.x / (x.y + sin(x.x) + v.z);\n"
                     "  return x.y * cos(w.y) + exp(x.x); }\n"
                     "void main() { o = vec4(f(v.xy), f(v.yz), f(w.xy), f(w.zw)); }\n")
                        .str());
    ASSERT_EQ(run("a.frag"), 0) << read("err");
    // The four calls would each bring a branch of their own. The uniform is the same for them, so
    // one branch can decide for the rest of the shader.
    EXPECT_EQ(StringRef(read("out")).count("br p0.x"), 1u);
  }
}

/// A row of ifs costs what a switch does, also behind a call with as many returns.
TEST_F(Command, RowsOfIfsAreSwitches) {
  // Builds the same function in two ways from the pieces it is given. Case 3 is `if (mode == 3)
  // return sin(a * 3.5) / b;` in one and `case 3: return sin(a * 3.5) / b;` in the other.
  auto CountBranches = [&](StringRef Begin, StringRef Case, StringRef BehindCase, StringRef End) {
    std::string Cases;
    for (int I = 0; I != 12; ++I)
      Cases += (Case + Twine(I) + BehindCase + " return sin(a * " + Twine(I) + ".5) / b;\n").str();
    write("a.frag",
          "#version 300 es\nprecision highp float;\n"
          "uniform int m; in vec4 v; out vec4 o;\n"
          "float f(int mode, float a, float b) { " +
              (Begin + Cases + End).str() +
              " return a; }\n"
              "void main() { o = vec4(f(m, v.x, v.w), f(m, v.y, v.w), f(m, v.z, 2), 1); }\n");
    EXPECT_EQ(run("a.frag"), 0) << read("err");
    // Conditional branches are counted by the predicate behind `br`, so jumps without one aren't
    // among them.
    return StringRef(read("out")).count("br p");
  };
  // Only equality is asked for, so the test holds also when both forms get better or worse
  // together.
  EXPECT_EQ(CountBranches("", "if (mode == ", ")", ""),
            CountBranches("switch (mode) {", "case ", ":", "}"));
}

/// LLVM would make two loops of one with several ways back, and neither could be written out.
TEST_F(Command, WhileIsAsGoodAsFor) {
  // Step is for a loop that has none in its head. The while loop counts before its `continue`, and
  // d is computed before that, so both loops do the same work.
  auto Compile = [&](StringRef Loop, StringRef Step) {
    write("a.frag", ("#version 300 es\nprecision highp float;\n"
                     "uniform vec4 a[8]; uniform int n; in vec4 v; out vec4 o;\n"
                     "void main() { float s = 0.0; int i = 0;\n" +
                     Loop + " { float d = distance(v, a[i]); " + Step +
                     " if (d > 9.0) continue; s += exp(-d); }\n  o = vec4(s); }\n")
                        .str());
    EXPECT_EQ(run("a.frag"), 0) << read("err");
    return read("out");
  };
  // The whole listings are compared. A different order or register is a failure as much as another
  // loop.
  EXPECT_EQ(Compile("while (i < n)", "i++;"), Compile("for (; i < n; i++)", ""));
}

/// A uniform that each round of a loop asks for costs what it does in front of the loop.
TEST_F(Command, UniformsChooseLoops) {
  // Only the text of main() differs between the two compiles, so the listings can be compared as
  // they are.
  auto Compile = [&](StringRef Main) {
    write("a.frag", ("#version 300 es\nprecision highp float;\n"
                     "uniform vec4 a[8]; uniform bool soft; in vec4 v; out vec4 o;\n"
                     "float d(int i) { return distance(v, a[i]); }\n"
                     "void main() { float s = 0.0;\n" +
                     Main + "\n  o = vec4(s); }\n")
                        .str());
    EXPECT_EQ(run("a.frag"), 0) << read("err");
    return read("out");
  };
  // The first text asks in each of 8 rounds, the second once with a loop on either side. The
  // compiler has to turn the first into the second.
  EXPECT_EQ(Compile("for (int i = 0; i < 8; i++) if (soft) s += exp(-d(i)); else s += sin(d(i));"),
            Compile("if (soft) for (int i = 0; i < 8; i++) s += exp(-d(i));\n"
                    "else for (int i = 0; i < 8; i++) s += sin(d(i));"));
}

/// Nor does the work group decide how the instructions of others are ordered.
TEST_F(Command, KernelsAreOrderedForTheirOwnRegisters) {
  std::string Sums, Sum = "0.0";
  // Each round loads a value from a place of its own and adds it to half of the sum so far. So
  // there's a choice between early loads, which need registers, and late ones.
  for (int I = 0; I != 60; ++I) {
    const std::string N = std::to_string(I);
    Sums += "%a" + N + " = mul i32 %id, " + std::to_string(I + 3) + "\n%p" + N +
            " = getelementptr float, float addrspace(1)* %b, i32 %a" + N + "\n%v" + N +
            " = load float, float addrspace(1)* %p" + N + "\n%h" + N + " = fmul float " + Sum +
            ", 0.5\n%s" + N + " = fadd float %h" + N + ", %v" + N + "\n";
    Sum = "%s" + N;
  }
  // The two kernels are compiled together, and Items only changes the work group of the first. The
  // second has the same text each time.
  auto CompileBehind = [&](const char *Items) {
    write("a.ll", "target triple = \"q100v1-mobile-win32\"\n"
                  "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
                  "declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)\n"
                  "declare i32 @llvm.opencl.get.local.id(i32)\n"
                  "declare void @llvm.tessaly.barrier(i32)\nattributes #0 = { \"kernel\" }\n"
                  "define void @first() #0 {\n"
                  "call void @llvm.opencl.reqd.work.group.size(i32 " +
                      std::string(Items) +
                      ", i32 1, i32 1)\ncall void @llvm.tessaly.barrier(i32 3)\nret void\n}\n"
                      "define void @second(float addrspace(1)* %b) #0 {\n"
                      "%id = call i32 @llvm.opencl.get.local.id(i32 0)\n" +
                      Sums + "store float " + Sum + ", float addrspace(1)* %b\nret void\n}\n");
    EXPECT_EQ(run("a.ll"), 0) << read("err");
    // What follows the first `end;` is the code of the second kernel. The first one isn't
    // compared, as it may well differ.
    return StringRef(read("out")).split(" end;").second.str();
  };
  EXPECT_EQ(CompileBehind("1024"), CompileBehind("64"));
}

/// A driver hears of samples that the code repeats. A loop that was unrolled is no loop any more.
TEST_F(Command, RecordsCountSamplesInLoops) {
  // The colon is part of what is looked for, so a longer name that begins alike isn't taken for
  // the field. If there's no number, consumeInteger returns true, and the test fails.
  const auto count = [&](const std::string &Field) {
    StringRef Value = StringRef(read("out")).split(Field + ":").second.ltrim();
    unsigned Number = ~0u;
    EXPECT_FALSE(Value.consumeInteger(10, Number)) << Field;
    return Number;
  };
  const struct {
    const char *Limit;
    bool Loops;
    // Samples outside of loops: one in front, and those of a loop that is gone. With limit 0 that
    // is 1, and with 4 it's 1 + 4 = 5. With n the loop stays, and its sample isn't counted here.
    unsigned Outside;
  } Cases[] = {{"0", false, 1}, {"4", false, 5}, {"n", true, 1}};
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Limit);
    write("a.frag", "#version 300 es\nprecision highp float; uniform sampler2D t; uniform int n;\n"
                    "in vec2 uv; out vec4 c; void main() { c = texture(t, uv);\n"
                    "for (int k = 0; k < " +
                        std::string(Case.Limit) + "; ++k) c += texture(t, uv * float(k + 7)); }");
    ASSERT_EQ(run("a.frag --records"), 0) << read("err");
    const unsigned InLoops = count("numTexSamInLoop");
    EXPECT_EQ(InLoops != 0, Case.Loops);
    // The total includes the samples in loops, so the difference is what stands outside.
    EXPECT_EQ(count("numTexSamInst") - InLoops, Case.Outside);
  }
}

/// An array that is read at any index would take all of a query to memory.
TEST_F(Command, RaysLiveInRegisters) {
  const std::string Query = zgpu::inClone("examples/mirror.comp.spv");
  // The names are joined with a space behind each, and so the options below can follow without
  // another.
  std::string Pipeline;
  for (const char *Shader : {"mirror.rgen", "mirror.rchit", "mirror.rint", "mirror.rmiss"})
    Pipeline += zgpu::inClone("examples/" + std::string(Shader) + ".spv ");
  // Queries in a compute shader are tried with three settings, and then a pipeline of four stages.
  // The way rays are followed differs, but none of them may need private memory.
  for (const std::string &Words :
       {Query + " --option UseRayQueryProceedWithRestartTrace=0",
        Query + " --option UseRayQueryProceedWithRestartTrace=1", Query + " --option EnableTTU=1",
        Pipeline + "--option EnablePerPipelineTraversal=1"}) {
    ASSERT_EQ(run(Words), 0) << read("err");
    // Loads and stores of private memory, both in one expression.
    EXPECT_FALSE(Regex("(ld|st)p\\.").match(read("out"))) << Words;
  }
}

/// Each record makes a driver do something that the shader depends on.
TEST_F(Command, RecordsSayWhatAShaderNeeds) {
  // The text ends within main(), and the cases that use it add the rest.
  const std::string Fragment =
      "#version 320 es\n"
      "#extension GL_EXT_shader_framebuffer_fetch : require\n"
      "#extension GL_ARM_shader_framebuffer_fetch_depth_stencil : require\n"
      "precision highp float; uniform sampler2D t; in vec2 uv;\n"
      "layout(location = 0) inout vec4 c;\nvoid main() { ";
  // Begins with a space, because it's put directly behind --records.
  const std::string Bypass =
      " --chip n600v1 --option EnableInitialTexture=1 --option EnableFastColorBypass=1";
  const struct {
    std::string Shader, Words;
    // An expression, not a plain text: records are padded with spaces, and of the line number only
    // the first digit matters, which must not be 0.
    const char *Expected;
  } Cases[] = {
      {Fragment + "c += vec4(1.0); }", "", "useSampleFrequency: +1"},
      {Fragment + "c = vec4(gl_LastFragDepthARM, float(gl_SampleID), 0.0, 1.0); }", "",
       "useSampleFrequency: +1"},
      {"#version 300 es\nprecision mediump float; uniform sampler2D t; in vec2 uv; out vec4 c;\n"
       "void main() { c = texture(t, uv); }",
       Bypass, "initialTexBypass: +1"},
      {"#version 300 es\nprecision highp float; in vec4 a; out vec4 c; void main() { c = a; }",
       Bypass, "fastColorBypass: +1"},
      {Fragment + "\n\nc = texture(t, uv); }",
       " --option EnableLineInfo=1 --option ShaderProfileFlags=1", "sourceLineNumber: +[1-9]"},
  };
  for (const auto &Case : Cases) {
    write("a.frag", Case.Shader);
    EXPECT_EQ(run("a.frag --records" + Case.Words), 0) << read("err");
    EXPECT_TRUE(Regex(Case.Expected).match(read("out"))) << Case.Shader << '\n' << read("out");
  }
  // This one comes as SPIR-V and needs no other options, so it stands outside of the table.
  EXPECT_EQ(run(zgpu::inClone("tests/execution/programs/attachment.frag.spv --records")), 0)
      << read("err");
  EXPECT_TRUE(Regex("hasInputTargetIndex: +1").match(read("out"))) << read("out");
}

// In a program with tessellation some facts are declared in one stage and needed by the driver for
// the whole. The records of the program must have them.
TEST_F(Command, OneStageSpeaksForTheProgram) {
  const std::string Program = zgpu::inClone("tests/execution/programs/vertices-of-patch.");
  std::string Files;
  // The four files have the same name up to the stage, and are given in the order in which the
  // stages run.
  for (const char *Stage : {"vert", "tesc", "tese", "frag"})
    Files += Program + Stage + ".spv ";
  ASSERT_EQ(run(Files + "--records"), 0) << read("err");
  EXPECT_TRUE(Regex("outPrimType: +0 \\(Point\\)").match(read("out")));
  EXPECT_TRUE(Regex("outputControlPointCount: +3").match(read("out")));
  // Bits 0 and 1 of the mask stand for the two views. Then the record must say 2.
  ASSERT_EQ(run(Files + "--records --option NumViews=2 --option GLViewMask=3"), 0) << read("err");
  EXPECT_TRUE(Regex("GL_PROGRAM_DATA[^:]+: +2\n").match(read("out")));
}

// A geometry shader can write to several streams. The records must keep their outputs apart.
TEST_F(Command, OutputsAreListedByStream) {
  const std::string Program = zgpu::inClone("tests/execution/programs/streams.");
  ASSERT_EQ(run(Program + "vert.spv " + Program + "geom.spv --records"), 0) << read("err");
  EXPECT_TRUE(Regex("numStreams: +2\n").match(read("out")));
  // Streams count from 0, so [1] is the second one, and it has a single output.
  EXPECT_TRUE(Regex("outputSymbols\\[1\\]: +\\[PAVONA_OUTPUT_SYMBOLS\\] \\(Ver 1.1\\)\n +"
                    "numSymbols: +1\n")
                  .match(read("out")));
}

// --records shows what the compiler tells a driver, and --compare shows in what two programs
// differ. Both take objects as well as sources, and refuse what has no single answer.
TEST_F(Command, ShowsWhatACompilerTells) {
  write("a.frag", "#version 300 es\nprecision highp float; in vec4 v; out vec4 c;\n"
                  "void main() { c = v * 0.3; }");
  // The same shader but for a sine of four components. That gives the 4 instructions against 0 in
  // the comparison below.
  write("b.frag", "#version 300 es\nprecision highp float; in vec4 v; out vec4 c;\n"
                  "void main() { c = sin(v) * 0.3; }");
  ASSERT_EQ(run("a.frag -o a.zgo b.frag -o b.zgo"), 0);

  EXPECT_EQ(run("a.zgo --records"), 0);
  EXPECT_TRUE(StringRef(read("out")).contains("fs.fsDesc: [PAVONA_PS_DESC] (Ver 1.6)\n"));
  EXPECT_EQ(run("a.frag --records"), 0); // a link also tells what the object doesn't have
  EXPECT_TRUE(StringRef(read("out")).contains("fs.fsDesc: [PAVONA_PS_DESC] (Ver 1.6)\n"));
  EXPECT_TRUE(StringRef(read("out")).contains("(GLES3)\n"));

  // What it means for the GPU comes first.
  EXPECT_EQ(run("a.zgo b.zgo --compare"), 0);
  EXPECT_TRUE(StringRef(read("out")).startswith("FragmentShader\n  instructions  "));
  EXPECT_TRUE(StringRef(read("out")).contains(".numEFUInst: 0 != 4\n"));
  // An object against the source it was made from. What only a link tells must not count as a
  // difference.
  EXPECT_EQ(run("a.zgo a.frag --compare"), 0);
  EXPECT_TRUE(StringRef(read("out")).endswith("\nno difference\n"));

  // The other object is for the chip that is taken without --chip. The code can't be compared line
  // by line then, but that's a remark and no error.
  EXPECT_EQ(run("--chip p110v1 a.frag -o old.zgo"), 0);
  EXPECT_EQ(run("old.zgo a.zgo --compare"), 0) << read("err");
  EXPECT_TRUE(StringRef(read("out")).contains("Their chips have different instructions"));

  // Kernels have no records, and their code is compared all the same.
  const std::string Kernel = zgpu::inClone("examples/11-kernel.ll");
  for (const char *Chip : {"p110v1", "q100v1"}) {
    // Two levels of optimisation give two programs of one kernel, so there is a difference to
    // show. Below, a kernel is compared with itself, and there must be none.
    EXPECT_EQ(run(Kernel + " -O0 -o k0.zgo --chip " + Chip), 0) << read("err");
    EXPECT_EQ(run(Kernel + " -O3 -o k3.zgo --chip " + Chip), 0) << read("err");
    EXPECT_EQ(run("k0.zgo k3.zgo --compare"), 0) << read("err");
    EXPECT_TRUE(StringRef(read("out")).contains("\n\nSECT_SHADER_CODE"));
    EXPECT_EQ(run("k0.zgo k0.zgo --compare"), 0) << read("err");
    EXPECT_TRUE(StringRef(read("out")).endswith("\nno difference\n"));
  }
  // A kernel and a fragment shader can be compared, with a remark about it.
  EXPECT_EQ(run("k0.zgo a.zgo --compare"), 0) << read("err");
  EXPECT_TRUE(StringRef(read("out")).contains("One of them is a kernel"));

  write("text.zgo", "text");
  EXPECT_EQ(run("text.zgo --records"), 1);
  EXPECT_TRUE(StringRef(read("err")).startswith("text.zgo: error: This is no shader object"));
  // One program is too few. That's a mistake in the command line, so it's 2, while the damaged
  // object above gives 1.
  EXPECT_EQ(run("a.zgo --compare"), 2);
  EXPECT_EQ(read("err"), "zcc: --compare needs two programs, and here is one\n");
  EXPECT_EQ(run("a.zgo --records -o x"), 2);

  const std::string Rays =
      zgpu::inClone("examples/mirror.rgen.spv ") + zgpu::inClone("examples/mirror.rchit.spv");
  // A pipeline has records for each of its shaders. But it can't be compared with a single program
  // or be written to one file, as the next runs show.
  EXPECT_EQ(run(Rays + " --records"), 0) << read("err");
  EXPECT_TRUE(StringRef(read("out")).contains("(ClosestHit)\n"));
  EXPECT_EQ(run(Rays + " a.zgo --compare"), 2);
  EXPECT_EQ(run(Rays + " -o x.zgo"), 2);

  // The same while a shader is compiled.
  EXPECT_EQ(run("a.frag --option ShaderDumpFlags=1024 --option DumpObjToDebug=1"), 0);
  EXPECT_TRUE(StringRef(read("err")).contains("[GL_IRSHADER] (Ver 1.1)\n"));
  EXPECT_TRUE(StringRef(read("err")).contains("<asm result=\"FS\">\n"));
}
