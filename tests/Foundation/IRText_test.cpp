/*
 * Checks the project's own text form of LLVM IR. read parses either form, print writes the
 * project's form, and printAsLLVM writes LLVM's own, which is the measure for whether two modules
 * are the same. One test sends a module through both forms and through bitcode; the other prints
 * single instructions and looks at the comment that explains their constants. What is printed
 * depends on the target triple of the context, while reading does not.
 */
#include "Foundation/Context.h"
#include "Foundation/IRText.h"
#include "Foundation/Verifier.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu {

// A failure shows the parser's message together with the line of text it is about.
static std::unique_ptr<Module> read(StringRef Text, LLVMContext &C) {
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseModule(Text, C, Problem);
  EXPECT_TRUE(M) << Problem.getMessage().str() << ": " << Problem.getLineContents().str();
  return M;
}

static std::string print(const Module &M) {
  std::string Text;
  raw_string_ostream OS(Text);
  printModule(M, OS);
  return Text;
}

// The temporary stream is gone at the end of its statement, so Text is complete when it is
// returned.
static std::string printAsLLVM(const Module &M) {
  std::string Text;
  raw_string_ostream(Text) << M;
  return Text;
}

/// In LLVM's form, and what stands there when it is printed for the GPU.
struct {
  // The LLVM sides put together in this order are one module, so a new line must fit in with its
  // neighbours and with the numbering of values. Address space 8388611 is 0x800003 and prints as
  // named_ptr(3); 8 has no name and prints as a number. Words such as kernel lose their quotes as
  // attributes, but a section, a label or a metadata string of that name stays as it is.
  const char *LLVM, *Printed;
} Lines[] = {
    {"@a = addrspace(1) global i32 0", "@a =  __global global i32 0"},
    {"@b = internal thread_local unnamed_addr addrspace(6) constant i32 0",
     "@b = internal thread_local  __uav unnamed_addr constant i32 0"},
    {"@c = external local_unnamed_addr addrspace(8388611) externally_initialized global i32",
     "@c = external  named_ptr(3) local_unnamed_addr externally_initialized global i32"},
    {"@d = addrspace(8) global i32 0, section \"kernel\"",
     "@d =  addrspace(u0x8) global i32 0, section \"kernel\""},
    {"@e = global i32 addrspace(8)* null", "@e = global i32 addrspace(u0x8)* null"},
    {"define void @f(float addrspace(1)* \"write_only\" %p, i32 addrspace(6)* %q, "
     "i8 addrspace(8388611)* %r) #0 {",
     "define void @f(float __global* write_only %p, i32 __uav * %q, i8 named_ptr(3) * %r) #0 {"},
    {"  fence seq_cst", "  fence seq_cst"},
    {"  fence syncscope(\"zgpu.3.5\") acquire",
     "  fence memory_scope_workgroup acquire memory_type_uniform memory_type_workgroup"},
    {"  fence syncscope(\"zgpu.2.1v\") acq_rel",
     "  fence memory_scope_device <bad ordering 12> memory_type_uniform"},
    {"  fence syncscope(\"zgpu.2.4n\") acq_rel",
     "  fence memory_scope_device none memory_type_workgroup"},
    {"  %1 = atomicrmw add i32 addrspace(6)* %q, i32 1 syncscope(\"zgpu.1.32rwn\") monotonic, "
     "align 4",
     "  %1 = atomicrmw add i32 __uav * %q, i32 1 none memory_type_image hasRead hasWrite, align 4"},
    {"  %2 = cmpxchg i32 addrspace(6)* %q, i32 0, i32 1 syncscope(\"zgpu.2.0\") acquire monotonic, "
     "align 4",
     "  %2 = cmpxchg i32 __uav * %q, i32 0, i32 1 memory_scope_device acquire monotonic, align 4"},
    {"  %3 = load atomic i32, i32 addrspace(6)* %q syncscope(\"singlethread\") unordered, align 4",
     "  %3 = load atomic i32, i32 __uav * %q singlethread unordered, align 4"},
    {"  %4 = call fast float @g(i32 \"rs_input\" 5)", "  %4 = call fast float @g(i32 rs_input 5)"},
    {"  br label %kernel", "  br label %kernel"},
    {"kernel:                                           ; preds = %0",
     "kernel:                                           ; preds = %0"},
    {"  ret void", "  ret void"},
    {"}", "}"},
    {"declare float @g(i32)", "declare float @g(i32)"},
    {"attributes #0 = { nounwind \"Acc16Bit\"=\"3\" \"SchedulerHint\" \"fast\" \"kernel\" }",
     "attributes #0 = { nounwind Acc16Bit 3 SchedulerHint 1 fast kernel }"},
    {"!kernel = !{!0}", "!kernel = !{!0}"},
    {"!0 = !{!\"kernel\", i32 addrspace(1)* @a}", "!0 = !{!\"kernel\", i32 __global* @a}"},
};

TEST(IRText, HasNamesForWhatWeAdd) {
  std::string Text;
  for (auto &Line : Lines)
    Text += std::string(Line.LLVM) + "\n";
  LLVMContext C;
  // Without a GPU's triple the address spaces would print as numbers, as they do for Other below.
  setTargetTriple(C, "o300v1-mobile-win32");
  std::unique_ptr<Module> M = read(Text, C);
  std::string Printed = print(*M), Again = printAsLLVM(*M);
  for (auto &Line : Lines) {
    EXPECT_NE(std::string::npos, Again.find(std::string(Line.LLVM) + "\n")) << Line.LLVM;
    EXPECT_NE(std::string::npos, Printed.find(std::string(Line.Printed) + "\n"))
        << Line.Printed << '\n'
        << Printed;
  }

  // Text and bitcode give back the same module, also to a context that isn't a GPU's.
  LLVMContext Other;
  // Goes from the project's form back to LLVM's; equal text shows that names such as __uav kept
  // their meaning.
  EXPECT_EQ(Again, printAsLLVM(*read(Printed, Other)));
  // Other has no triple, so the same module shows its address spaces as plain numbers, and that
  // text must be readable as well.
  std::string OtherText = print(*read(Printed, Other));
  EXPECT_NE(std::string::npos, OtherText.find("@a = addrspace(u0x1) global i32 0\n")) << OtherText;
  EXPECT_NE(std::string::npos, OtherText.find("i8 addrspace(u0x800003)* %r"));
  EXPECT_EQ(Again, printAsLLVM(*read(OtherText, Other)));
  SmallVector<char, 0> Bitcode;
  raw_svector_ostream OS(Bitcode);
  WriteBitcodeToFile(*M, OS);
  LLVMContext Third;
  // The buffer's name becomes the module's identifier, which LLVM prints in the first line, so it
  // has to equal that of the parsed text.
  auto FromBitcode =
      parseBitcodeFile({StringRef(Bitcode.data(), Bitcode.size()), "<string>"}, Third);
  // Stops here on an error, since the result is dereferenced next.
  ASSERT_TRUE(bool(FromBitcode));
  EXPECT_EQ(Again, printAsLLVM(**FromBitcode));
}

TEST(IRText, CommentsSayWhatDescriptorsMean) {
  // Comment is empty where nothing needs explaining: 0.5 is printed exactly, but
  // 0x3FD5555560000000 is hard to read and gets its rounded value. The descriptor of ldc is
  // explained when it is the constant 0 but not when it is %i.
  struct {
    const char *Instruction, *Comment;
  } Cases[] = {
      {"%r = fadd float %f, 0.5", ""},
      {"%r = fadd float %f, 0x3FD5555560000000", "; Op1=~3.333333e-01"},
      {"%r = fadd float %f, 0x7FF0000000000000", "; Op1=~inf"},
      {"%r = fadd half 0xH2E66, 1.0", "; Op0=~9.997559e-02"},
      {"%r = call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 0, i32 0, i32 0, i32 0, i32 0, i32 0)",
       "; NonBindless"},
      {"%r = call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 %i, i32 0, i32 0, i32 0, i32 0, i32 0)", ""},
      {"%r = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 u0x4000C21, i32 0, i32 0, <2 "
       "x "
       "i32> zeroinitializer, i32 1, <2 x float> undef, i32 0)",
       "; Bias Bindless FeedbackMask=2 Tex2D Shadow Array"},
      {"%r = call <4 x i32> @llvm.zgpu.isample.v4i32.i32.i32.i32(i32 12, i32 0, i32 0, i32 0, i32 "
       "2, "
       "i32 0, i32 0)",
       "; Multisample NonBindless Buf"},
      {"%r = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 u0x4000092, i32 0, i32 0, i32 0)",
       "; NonBindless FromImage RawBuf Scalar"},
      {"%r = call <4 x i32> @llvm.zgpu.ldm.v4i32(i32 u0x1100803, i32 0)", "; 16 X 8 f32 "
                                                                          "RowMajorLinear"},
      {"call void @llvm.zgpu.malu.wmma.v4i32.v4i32(i64 3527371013554689, <4 x i32> undef, <4 x "
       "i32> undef, i32 0, i32 0)",
       "; 16 X 8 X 4 matA(f16 RowMajorLinear) matB(f16 ColMajorLinear) matC(f32) accumulate"},
  };
  for (auto &Case : Cases) {
    // The declarations are the same for each case. The instruction has to stand first in its
    // block, because that is where it is looked up below.
    std::string Text = "define void @f(float %f, i32 %i) {\n  " + std::string(Case.Instruction) +
                       "\n  ret void\n}\n" +
                       R"(declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
      declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
      declare <4 x i32> @llvm.zgpu.isample.v4i32.i32.i32.i32(i32, i32, i32, i32, i32, i32, i32)
      declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)
      declare <4 x i32> @llvm.zgpu.ldm.v4i32(i32, i32)
      declare void @llvm.zgpu.malu.wmma.v4i32.v4i32(i64, <4 x i32>, <4 x i32>, i32, i32))";
    LLVMContext C;
    std::unique_ptr<Module> M = read(Text, C);
    std::string Printed;
    raw_string_ostream OS(Printed);
    printValue(M->getFunction("f")->getEntryBlock().front(), OS);
    // Leaves an empty string if there is no semicolon, which then equals the empty comment of the
    // table.
    StringRef Comment = StringRef(Printed).drop_until([](char C) { return C == ';'; });
    EXPECT_EQ(Case.Comment, Comment) << Printed;
    // Comments start at offset 50 or later. Without one, find would give npos, which says nothing
    // about the column.
    if (Case.Comment[0]) {
      EXPECT_LE(50u, StringRef(Printed).find(';')) << Printed;
    }
  }
}

} // namespace zgpu
