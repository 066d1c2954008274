// Sums of products that become one instruction.

#include "Backend/Preparation/ZGPUBreakComplexExprUtils.h"
#include "Foundation/Chips.h"
#include "Foundation/Verifier.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

// Before becomes part of a function in which %x, %y and %z are float, %h is half and %d is double.
// It has to name its last result %r.
struct Case {
  const char *Before; ///< the instruction %r is combined
  const char *After;  ///< what the value is then, "r" when nothing happens
  bool IsPrecise = false;
};

// add.mul2(a, b) stands for (a + b) * 2 and add.div2(a, b) for (a + b) / 2, so x * 2 + 1 turns
// into add.mul2(x, 0.5). absneg with 1 negates. Some constants forbid a change: for x = -2, (x +
// 2) * -3 is -0.0 but x * -3 - 6 is +0.0, and -200 * 400 = -80000 is beyond the largest half,
// 65504.
const Case Cases[] = {
    {"%m = fmul float %x, %y\n %r = fadd float %m, %z", "mad(x, y, z)"},
    {"%m = fmul float %x, 3.0\n %r = fadd float %z, %m", "mad(3, x, z)"},
    {"%m = fmul half %h, %h\n %r = fadd half %m, %h", "mad(h, h, h)"},
    {"%m = fmul float %x, 2.0\n %r = fadd float %m, 1.0", "add.mul2(x, 0.5)"},
    {"%m = fmul float %x, -0.5\n %r = fadd float %m, 1.0", "add.div2(absneg(x, 1), 2)"},
    {"%m = fmul float %x, -2.0\n %r = fsub float 3.0, %m", "add.mul2(x, 1.5)"},
    {"%m = fmul float %x, 2.0\n %r = fsub float %m, 3.0", "add.mul2(x, -1.5)"},
    {"%m = fmul float %x, %y\n %r = fsub float %m, %z", "mad(x, y, absneg(z, 1))"},
    {"%m = fmul float %x, %y\n %r = fsub float %z, %m", "mad(absneg(x, 1), y, z)"},
    {"%m = fmul float %x, %y\n %r = fadd float %m, -0.0", "m"},
    {"%r = fmul float %x, -1.0", "absneg(x, 1)"},
    {"%m = fadd float %x, 2.0\n %r = fmul float %m, 3.0", "mad(x, 3, 6)"},
    {"%m = fadd float %x, 2.0\n %r = fmul float %m, -3.0", "r"}, // of -2 it is -0.0
    {"%m = fadd half %h, -200.0\n %r = fmul half %m, 400.0", "r"},
    {"%m = fmul float %x, %y\n %n = call float @llvm.zgpu.mad.f32(float %y, float %z, float %m)\n "
     "%r = fadd float %z, %n",
     "mad(x, y, mad(y, z, z))"},
    {"%r = fadd float %x, -0.0", "r"}, // the store could see a denormal
    {"%m = fadd float %x, 1.0\n %r = fmul float %m, 0x4029FAC720000000", "r"},
    {"%m = fmul double %d, %d\n %r = fadd double %m, %d", "r"},
    {"%m = fmul float %x, %y\n %r = fadd float %m, %z", "r", /*IsPrecise=*/true},
};

/// V as an expression of named values.
std::string describe(const Value &V) {
  // Names end the recursion. An instruction from the case's text prints as "m" or "r", and only
  // the unnamed calls that a combination creates are spelled out with their arguments.
  std::string Text;
  raw_string_ostream OS(Text);
  auto *Call = dyn_cast<CallInst>(&V);
  if (V.hasName()) {
    OS << V.getName();
  } else if (auto *Float = dyn_cast<ConstantFP>(&V)) {
    OS << format("%g", Float->getValueAPF().convertToDouble());
  } else if (!Call) {
    V.printAsOperand(OS, false);
  } else {
    // The type suffix goes, the operation's own dots stay: "mad.f32" gives "mad", while "add.mul2"
    // without a suffix is kept whole.
    StringRef Name = Call->getCalledFunction()->getName();
    Name.consume_front("llvm.zgpu.");
    OS << (Name.endswith("2") && !Name.contains(".f32") ? Name : Name.rsplit('.').first) << "(";
    for (const Use &U : Call->args())
      OS << (U.getOperandNo() ? ", " : "") << describe(*U);
    OS << ")";
  }
  return OS.str();
}

TEST(BreakComplexExprUtils, Combines) {
  ChipSelectionScope Saved;
  selectChip(0x51010000);
  // The expected add.mul2 forms depend on this feature of the chip.
  ASSERT_TRUE(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADD_MUL2));
  for (const Case &C : Cases) {
    // Takes the second word behind the last "%r = ": "fadd float %m, %z" gives "float".
    StringRef Type = StringRef(C.Before).rsplit("%r = ").second.split(' ').second.split(' ').first;
    // The store gives %r a use, and its operand later shows what has taken the place of %r.
    const std::string Text =
        ("@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>\n"
         "declare float @llvm.zgpu.mad.f32(float, float, float) #0\n"
         "attributes #0 = { nounwind readnone }\n"
         "define void @f(float %x, float %y, float %z, half %h, double %d) {\n %p = alloca " +
         Type + "\n " + C.Before + "\n store " + Type + " %r, " + Type + "* %p\n ret void\n}")
            .str();
    LLVMContext Context;
    SMDiagnostic Problem;
    auto M = parseAssemblyString(Text, Problem, Context);
    ASSERT_TRUE(M) << Problem.getMessage().str() << Text;
    Instruction *Root = nullptr;
    StoreInst *Store = nullptr;
    for (Instruction &I : instructions(*M->getFunction("f"))) {
      // Precise cases go without the flag, and so x * y + z has to stay as it is.
      if (isa<FPMathOperator>(I) && !C.IsPrecise)
        I.setHasAllowReassoc(true);
      Root = I.getName() == "r" ? &I : Root;
      Store = isa<StoreInst>(I) ? cast<StoreInst>(&I) : Store;
    }

    CombineResult R;
    const unsigned Opcode = Root->getOpcode();
    const bool Changed = Opcode == Instruction::FAdd   ? combineFAdd(*Root, &R, true)
                         : Opcode == Instruction::FSub ? combineFSub(*Root, &R)
                                                       : combineFMul(*Root, &R);
    EXPECT_EQ(describe(*Store->getValueOperand()), C.After) << C.Before;
    // A change only takes the uses away from Root. Root itself must still exist here, since it is
    // read after the combination.
    EXPECT_EQ(Changed, Root->use_empty()) << C.Before;
    EXPECT_EQ(Changed, R.Changed) << C.Before;
    std::string Broken;
    raw_string_ostream OS(Broken);
    EXPECT_FALSE(zgpu::verifyModule(*M, &OS)) << C.Before << OS.str();
  }
}

} // namespace
