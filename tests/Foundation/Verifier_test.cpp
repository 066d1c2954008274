/*
 * Feeds the verifier small modules and compares what it reports. Most of the work is in a table:
 * each row gives a declaration of an intrinsic and a call to it, which are put into a module text,
 * parsed and verified, and the first line of the report must match. A separate test gives an
 * intrinsic a body, which must be refused, and checks that its ID is still there afterwards.
 */
#include "Foundation/Intrinsics.h"
#include "Foundation/Verifier.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu {

TEST(Verifier, ChecksDeclarationsOfIntrinsics) {
  struct {
    // The types in Call must agree with those in Declaration, or the parser refuses the text
    // before the verifier sees it. Parameters are numbered from 0 in the messages: for cat, #1 is
    // the first i32, which differs from the i16 before it. A suffix that merely starts with the
    // right one passes, as ".f32x" does for ".f32", while ".f64" doesn't.
    const char *Declaration, *Call, *Message; // one line, or "" when all is well
  } Cases[] = {
      {"float @llvm.zgpu.mad.f32(float, float, float) #0",
       "float @llvm.zgpu.mad.f32(float 0.0, float 0.0, float 0.0)", ""},
      {"float @llvm.zgpu.mad.f32x(float, float, float) #0",
       "float @llvm.zgpu.mad.f32x(float 0.0, float 0.0, float 0.0)", ""},
      {"float @llvm.zgpu.mad.f64(float, float, float) #0",
       "float @llvm.zgpu.mad.f64(float 0.0, float 0.0, float 0.0)",
       "Overloaded intrinsic has incorrect suffix: '.f64'. It should be '.f32'"},
      {"i32 @llvm.zgpu.mad.i32(i32, i32, i32) #0", "i32 @llvm.zgpu.mad.i32(i32 0, i32 0, i32 0)",
       "Intrinsic result type is not a floating-point type."},
      {"float @llvm.zgpu.mad.f32(float, float) #0",
       "float @llvm.zgpu.mad.f32(float 0.0, float 0.0)",
       "Intrinsic prototype has incorrect number of arguments!"},
      {"float @llvm.zgpu.mad.f32(float, float, float)",
       "float @llvm.zgpu.mad.f32(float 0.0, float 0.0, float 0.0)",
       "Intrinsic has wrong parameter attributes!"},
      {"i32 @llvm.zgpu.cat.i16(i16, i32, i32) #0", "i32 @llvm.zgpu.cat.i16(i16 0, i32 0, i32 0)",
       "Intrinsic parameter #1 does not match parameter %0."},
      {"i32 @llvm.zgpu.printf(...) #1", "i32 (...) @llvm.zgpu.printf(i32 1, i32 2)", ""},
      {"i32 @llvm.zgpu.atomic.inc.oob(i8 addrspace(1)* nocapture, i32, i32, i32) #1",
       "i32 @llvm.zgpu.atomic.inc.oob(i8 addrspace(1)* null, i32 0, i32 0, i32 0)", ""},
      {"void @llvm.zgpu.dumpallgprs.p0ch({ i32 }*) #1",
       "void @llvm.zgpu.dumpallgprs.p0ch({ i32 }* null)", "Intrinsic has pointer to complex type."},
      {"i32 @llvm.zgpu.kill(i1) #1", "i32 @llvm.zgpu.kill(i1 0)", "Intrinsic should return void"},
      {"float @llvm.zgpu.dp2(<3 x float>, <2 x float>) #0",
       "float @llvm.zgpu.dp2(<3 x float> undef, <2 x float> undef)",
       "Intrinsic prototype has incorrect number of vector elements!"},
      {"void @llvm.zgpu.sleep(i16) #1", "void @llvm.zgpu.sleep(i16 0)",
       "Intrinsic parameter #0 is wrong!"},
      // Wider than their kinds.
      {"i32 @llvm.zgpu.interpolate.i32(i32, i32, i32, i32, <2 x float>) #1",
       "i32 @llvm.zgpu.interpolate.i32(i32 0, i32 0, i32 0, i32 0, <2 x float> undef)", ""},
      {"i32 @llvm.ctpop.i32(i32)", "i32 @llvm.ctpop.i32(i32 0)", ""},
  };
  for (auto &Case : Cases) {
    // The result of the call gets no name, so the same text serves void intrinsics and others. The
    // two attribute groups are added to each module, and a declaration without #0 or #1 has no
    // attributes, which is what the row about wrong attributes needs.
    std::string Text = "declare " + std::string(Case.Declaration) +
                       "\ndefine void @f() {\n  call " + Case.Call +
                       "\n  ret void\n}\nattributes #0 = { nounwind readnone }\n"
                       "attributes #1 = { nounwind }";
    LLVMContext C;
    SMDiagnostic Problem;
    // A module for each row lets several rows declare @llvm.zgpu.mad.f32 with different types.
    std::unique_ptr<Module> M = parseAssemblyString(Text, Problem, C);
    // Must be an ASSERT, because M is dereferenced below.
    ASSERT_TRUE(M) << Problem.getMessage().str() << '\n' << Text;
    std::string Messages;
    raw_string_ostream OS(Messages);
    // verifyModule returns true if the module is broken, so true is expected exactly where the row
    // has a message.
    EXPECT_EQ(*Case.Message != 0, verifyModule(*M, &OS)) << Messages << Text;
    // Further lines, such as the printed declaration, aren't compared. An empty report splits into
    // an empty first part, which matches "".
    EXPECT_EQ(Case.Message, StringRef(Messages).split('\n').first) << Text;
  }
}

TEST(Verifier, RefusesABodyAndLeavesTheIDs) {
  LLVMContext C;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M =
      parseAssemblyString("define void @llvm.zgpu.kill(i1) { ret void }\n"
                          "define void @f() {\n call void @llvm.zgpu.kill(i1 0)\n ret void }",
                          Problem, C);
  // Has to come before verification, so that there is an ID which the verifier could lose.
  bindIntrinsics(*M);
  std::string Messages;
  raw_string_ostream OS(Messages);
  EXPECT_TRUE(verifyModule(*M, &OS));
  // Searches the whole report, so the message needn't come first.
  EXPECT_NE(std::string::npos, Messages.find("Intrinsic functions should never be defined!"));
  EXPECT_EQ(unsigned(Intrinsic::zgpu_kill), M->getFunction("llvm.zgpu.kill")->getIntrinsicID());
}

} // namespace zgpu
