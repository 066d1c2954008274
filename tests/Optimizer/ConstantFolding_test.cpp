/*
 * Tests compile-time evaluation of GPU intrinsics, and the subgroup size read from a module. A
 * table gives operands and results as IR text; the fixture parses them into constants of its own
 * context, passes them to foldGpuCall and compares the outcome with the parsed expectation.
 * Further tests cover an invalid modifier, a context without a GPU target, cross-lane calls and
 * the float control slot that keeps half denormals. The last test parses small modules and checks
 * both the size and whether it is fixed.
 */
#include "Analysis/KnownBits.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu {

/// Operands and results as IR writes them. A result `?` of a type: the call stays.
struct Fold {
  // The ID matters as much as the operands: for a zero, clz gives 32 but zgpu_clz gives -1.
  unsigned ID;
  // Text rather than constants, because a Constant belongs to one LLVMContext and each test has
  // its own.
  std::vector<const char *> Operands;
  // Its type is also the result type handed to the fold, so it is needed even when the call stays.
  const char *Result;
};

// Operands stand in call order. `i32 -1` also serves as the unsigned 4294967295. Some rows worked
// through: usub_shr gives (0 - 2) >> 1 = -1, keeping the borrow; smul24 reads 16777215 as a 24-bit
// -1, so times 3 is -3; getbit wraps index 18 to 2 for an i16, and bit 2 of 4 is set; ubfe takes 8
// bits from bit 4 of 0x1234, which is 0x23 = 35; bfi puts 255 << 4 = 4080 into 65536 for 69616;
// msad adds |200 - 10| = 190 to 5 for 195.
static const Fold Folds[] = {
    // Integers.
    {Intrinsic::zgpu_usub_sat, {"i32 1", "i32 2"}, "i32 0"},
    {Intrinsic::zgpu_uadd_sat, {"i32 -1", "i32 1"}, "i32 -1"},
    {Intrinsic::zgpu_iadd_sat, {"i32 2147483647", "i32 1"}, "i32 2147483647"},
    {Intrinsic::zgpu_isub_sat, {"i16 -32768", "i16 1"}, "i16 -32768"},
    {Intrinsic::zgpu_usub_shr, {"i32 0", "i32 2"}, "i32 -1"},
    {Intrinsic::zgpu_iadd_shr, {"i32 -3", "i32 0"}, "i32 -2"},
    {Intrinsic::zgpu_uadd_shr, {"i32 -1", "i32 -1"}, "i32 -1"},
    {Intrinsic::zgpu_imax, {"i32 -1", "i32 1"}, "i32 1"},
    {Intrinsic::zgpu_umax, {"i32 -1", "i32 1"}, "i32 -1"},
    {Intrinsic::zgpu_mul16, {"i16 -1", "i16 2"}, "i32 -2"},
    {Intrinsic::zgpu_umul16, {"i16 -1", "i16 2"}, "i32 131070"},
    {Intrinsic::zgpu_smul24, {"i32 16777215", "i32 3"}, "i32 -3"},
    {Intrinsic::zgpu_umul24, {"i32 -1", "i32 2"}, "i32 33554430"},
    {Intrinsic::zgpu_mulhi, {"i32 -1", "i32 -1"}, "i32 -2"},
    {Intrinsic::zgpu_mulshi, {"i32 -1", "i32 2"}, "i32 -1"},
    {Intrinsic::zgpu_compose_i64, {"i32 -1", "i32 1"}, "i64 8589934591"},
    {Intrinsic::zgpu_extract_hi, {"i64 8589934591"}, "i32 1"},
    {Intrinsic::zgpu_getbit, {"i16 4", "i16 18"}, "i1 true"},
    {Intrinsic::zgpu_iabsneg, {"i32 -5", "i32 2"}, "i32 -5"},
    {Intrinsic::zgpu_iabsneg, {"i32 -5", "i32 3"}, "i32 ?"},
    {Intrinsic::zgpu_clz, {"i32 0"}, "i32 -1"},
    {Intrinsic::clz, {"i32 0"}, "i32 32"},
    {Intrinsic::zgpu_clzs, {"i32 -2"}, "i32 31"},
    {Intrinsic::zgpu_bfrev, {"i32 1"}, "i32 -2147483648"},
    {Intrinsic::iabs, {"i32 -2147483648"}, "i32 -2147483648"},
    {Intrinsic::zgpu_umad, {"i32 65535", "i32 2", "i32 1"}, "i32 131071"},
    {Intrinsic::zgpu_imad, {"i32 65535", "i32 2", "i32 0"}, "i32 -2"},
    {Intrinsic::zgpu_umadsh, {"i32 2", "i32 196608", "i32 5"}, "i32 393221"},
    {Intrinsic::zgpu_msad,
     {"i32 200", "i32 2570", "i32 5"},
     "i32 195"}, // the second byte is masked
    {Intrinsic::zgpu_msad, {"i32 200", "i32 10", "i32 -2"}, "i32 -1"},
    {Intrinsic::zgpu_shlm, {"i32 4", "i32 255", "i32 4080"}, "i32 4080"},
    {Intrinsic::zgpu_ubfe, {"i32 8", "i32 4", "i32 4660"}, "i32 35"},
    {Intrinsic::zgpu_ubfe, {"i32 0", "i32 4", "i32 4660"}, "i32 0"},
    {Intrinsic::zgpu_ibfe, {"i32 4", "i32 4", "i32 240"}, "i32 -1"},
    {Intrinsic::zgpu_ibfe, {"i32 20", "i32 16", "i32 -65536"}, "i32 -1"},
    {Intrinsic::zgpu_bfi, {"i32 8", "i32 4", "i32 255", "i32 65536"}, "i32 69616"},
    {Intrinsic::zgpu_cat, {"i32 131073", "i32 262147", "i32 1"}, "i32 131075"},
    {Intrinsic::zgpu_cat, {"i16 1", "i16 -1", "i32 0"}, "i32 131071"},
    {Intrinsic::zgpu_umax, {"i64 1", "i64 2"}, "i64 ?"},
    {Intrinsic::zgpu_umax, {"i32 undef", "i32 2"}, "i32 ?"},
    {Intrinsic::zgpu_umax,
     {"<2 x i32> <i32 1, i32 4>", "<2 x i32> <i32 2, i32 3>"},
     "<2 x i32> <i32 2, i32 4>"},
    {Intrinsic::zgpu_umax, {"<2 x i32> <i32 1, i32 4>", "i32 3"}, "<2 x i32> ?"},

    // Floats.
    {Intrinsic::zgpu_clamp, {"float -0.0"}, "float 0.0"},
    {Intrinsic::zgpu_clamp, {"double 2.0"}, "double 1.0"},
    {Intrinsic::zgpu_clamp, {"half 0xH7E00"}, "half 0.0"},
    {Intrinsic::zgpu_min, {"float 0x7FF8000000000000", "float 3.0"}, "float 3.0"},
    {Intrinsic::zgpu_max, {"float 2.0", "float 0x7FF8000000000000"}, "float 2.0"},
    {Intrinsic::zgpu_min, {"half 2.0", "half 1.0"}, "half 1.0"},
    {Intrinsic::zgpu_absneg, {"float 2.0", "i32 2"}, "float -2.0"},
    {Intrinsic::zgpu_rcp, {"half 17.0"}, "half 0xH2B87"},
    {Intrinsic::zgpu_rcp, {"half 0xH0001"}, "half 0xH7C00"},          // a denormal counts as zero
    {Intrinsic::zgpu_rcp, {"float 0x47E0000000000000"}, "float 0.0"}, // and so does a result
    {Intrinsic::zgpu_fract, {"float -1.25"}, "float 0.75"},
    {Intrinsic::zgpu_fract, {"half -1.25"}, "half 0.75"},
    {Intrinsic::zgpu_roundne, {"float 2.5"}, "float 2.0"},
    {Intrinsic::exp2, {"float 0.5"}, "float 0x3FF6A09E60000000"},
    {Intrinsic::log2, {"float 8.0"}, "float 3.0"},
    {Intrinsic::sqrt, {"float -4.0"}, "float 0x7FF8000000000000"},
    {Intrinsic::sqrt, {"double 4.0"}, "double ?"},
    {Intrinsic::fabs, {"half 0xH8001"}, "half 0xH0001"},
    {Intrinsic::zgpu_flush_denorm, {"float 0x36A0000000000000"}, "float 0.0"},
    {Intrinsic::zgpu_mad, {"float 2.0", "float 3.0", "float 0.5"}, "float 6.5"},

    // Conversions.
    {Intrinsic::zgpu_f2hpd, {"float 1.0", "i32 1"}, "half 1.0"},
    {Intrinsic::zgpu_f2hpd, {"float 0x3EB0000000000000", "i32 1"}, "half ?"},
    {Intrinsic::tessaly_f322f16, {"float 65520.0", "i1 0", "i8 1"}, "half 0xH7C00"},
    {Intrinsic::tessaly_f322s32, {"float 7.0", "i1 0", "i8 1"}, "i32 7"},
    {Intrinsic::tessaly_f322s32, {"float 2.5", "i1 0", "i8 1"}, "i32 ?"},
    {Intrinsic::tessaly_f322s32, {"float 7.0", "i1 1", "i8 1"}, "i32 ?"},
    {Intrinsic::tessaly_f322u32, {"float -1.0", "i1 0", "i8 0"}, "i32 ?"},
    {Intrinsic::tessaly_s322f32, {"i32 16777217", "i1 0", "i8 2"}, "float 16777218.0"},
    {Intrinsic::tessaly_u322f16, {"i32 70000", "i1 0", "i8 0"}, "half 65504.0"},
    {Intrinsic::tessaly_s162u32, {"i16 -1", "i1 0", "i8 0"}, "i32 -1"},
    {Intrinsic::tessaly_s162u32, {"i16 -1", "i1 1", "i8 0"}, "i32 0"},
    {Intrinsic::tessaly_s322s16, {"i32 70000", "i1 1", "i8 0"}, "i16 32767"},

    // Exchange between fibers.
    {Intrinsic::zgpu_subgroup_iquadswap, {"i32 5", "i32 1"}, "i32 5"},
    {Intrinsic::zgpu_ishuffle, {"i32 5", "i32 1", "i32 0", "i32 5", "i32 0"}, "i32 5"},
    {Intrinsic::zgpu_ishuffle, {"i32 5", "i32 1", "i32 0", "i32 6", "i32 0"}, "i32 ?"},
    {Intrinsic::zgpu_subgroup_reduce_int, {"i32 4", "i32 0", "i32 5"}, "i32 5"},
    {Intrinsic::zgpu_subgroup_reduce_int, {"i32 0", "i32 0", "i32 5"}, "i32 ?"},
    {Intrinsic::zgpu_subgroup_reduce_int, {"i32 0", "i32 0", "i32 0"}, "i32 0"},
    {Intrinsic::zgpu_subgroup_reduce_float, {"i32 1", "float 1.0", "float -0.0"}, "float 0.0"},
    {Intrinsic::zgpu_subgroup_reduce_int, {"i32 8", "i32 0", "i32 5"}, "i32 ?"}, // xor
};

class ConstantFolding : public testing::Test {
protected:
  // Must stay ahead of M: the module is built in this context and has to be destroyed before it.
  LLVMContext C;
  Module M{"m", C};

  // The triple marks the context as a GPU's. Without one foldGpuCall folds nothing, as
  // RefusesWhatCannotBe shows with a second context.
  void SetUp() override { setTargetTriple(C, "o300v1-mobile-win32"); }

  // The text must carry its type, as in `half 1.0`. Text that does not parse fails the test with
  // the parser's message and yields null.
  Constant *parse(std::string Text) {
    SMDiagnostic Problem;
    Constant *Value = parseConstantValue(Text, Problem, M);
    EXPECT_TRUE(Value) << Text << ": " << Problem.getMessage().str();
    return Value;
  }

  /// The result of the fold, null for none.
  Constant *fold(const Fold &Case, Type *Result) {
    // Case.Result is not read here, so tests that check the outcome themselves leave it empty.
    std::vector<Constant *> Operands;
    for (const char *Operand : Case.Operands)
      Operands.push_back(parse(Operand));
    return foldGpuCall(Case.ID, Result, Operands);
  }
};

TEST_F(ConstantFolding, GivesTheValuesOfTheGPU) {
  for (const Fold &Case : Folds) {
    StringRef Text = Case.Result;
    // consume_back also strips the mark from Text: `i32 ?` becomes `i32 `, which the next line
    // completes to `i32 undef`, parsed only for its type.
    bool IsFolded = !Text.consume_back("?");
    Constant *Expected = parse(Text.str() + (IsFolded ? "" : "undef"));
    Constant *Result = fold(Case, Expected->getType());
    std::string Given;
    raw_string_ostream OS(Given);
    if (Result)
      OS << *Result;
    // LLVM keeps one object per constant in a context, so comparing pointers compares type and
    // exact bits. That tells 0.0 from -0.0 and lets a NaN match itself, which a floating-point
    // comparison would not.
    EXPECT_EQ(IsFolded ? Expected : nullptr, Result)
        << Intrinsic::getName(Case.ID) << " gave " << OS.str();
  }
}

TEST_F(ConstantFolding, RefusesWhatCannotBe) {
  // The modifier 4 is out of range and raises an error instead of leaving the call alone.
  // runProtected hands its message back for the comparison.
  EXPECT_EQ("source modifier can only be 0, 1, 2 or 3!", runProtected([&] {
              fold({Intrinsic::zgpu_cat, {"i32 1", "i32 1", "i32 4"}, ""}, Type::getInt32Ty(C));
            }));
  LLVMContext Other; // not a GPU's
  // foldGpuCall takes no context argument, so the type and operands must come from Other for it to
  // be the one consulted.
  Constant *One = ConstantInt::get(Type::getInt32Ty(Other), 1);
  EXPECT_EQ(nullptr, foldGpuCall(Intrinsic::zgpu_umax, One->getType(), {One, One}));

  Function *Reduce =
      Intrinsic::getDeclaration(&M, Intrinsic::zgpu_subgroup_reduce_int, {Type::getInt32Ty(C)});
  // The question is asked of the function alone, so true means that some operands may fold, not
  // that all do: the table has reductions that stay. ExcludeCrossLane rules out calls like this
  // one, which combine values from several lanes.
  EXPECT_TRUE(canConstantFoldCallTo(*Reduce));
  EXPECT_FALSE(canConstantFoldCallTo(*Reduce, /*ExcludeCrossLane=*/true));
}

TEST_F(ConstantFolding, KeepsHalfDenormalsWhenTheShaderAsksForIt) {
  // Declared before Scope, which receives its address, so it outlives the scope.
  uint32_t Control = GraphicsFloatControl | KeepHalfDenormals;
  ContextSlotScope Scope(C, ContextSlot::FloatControl, &Control);
  // 0xH0200 is the denormal 512 * 2^-24 = 2^-15, whose reciprocal 2^15 = 32768 still fits a half.
  // Flushed to zero, it would give infinity instead, as the table expects without this control.
  Constant *Result = fold({Intrinsic::zgpu_rcp, {"half 0xH0200"}, ""}, Type::getHalfTy(C));
  EXPECT_EQ(parse("half 32768.0"), Result);
}

TEST(KnownBits, SubgroupSizes) {
  struct {
    const char *Text;
    // The expected number of lanes. It is checked even where IsFixed is false: with no size
    // metadata the answer is 128, not fixed. A log2 entry of 7 means 1 << 7 = 128, while the first
    // case gives 64 despite metadata asking for 16.
    unsigned Size;
    bool IsFixed;
  } Cases[] = {
      {"@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>\n"
       "!zgpu.subgroupsize = !{!0}\n!0 = !{i32 16}",
       64, true},
      {"@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 4, i32 0, i32 0>\n"
       "!zgpu.subgroupsize = !{!0}\n!0 = !{i32 16}",
       16, true},
      {"@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 4, i32 0, i32 0>\n"
       "!zgpu.subgroupsize_log2 = !{!0}\n!0 = !{i32 7}",
       128, true},
      {"@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 4, i32 0, i32 0>", 128, false},
  };
  ChipSelectionScope Selection;
  // The cases run against the last chip in the list. ASSERT ends the test if it cannot be
  // selected, since the sizes below would then be checked without the intended chip.
  ASSERT_TRUE(selectChip(getAllChips().back().getChipId()));
  for (auto &Case : Cases) {
    LLVMContext C;
    SMDiagnostic Problem;
    // A fresh context for each case, declared before the module so that it is destroyed after it.
    std::unique_ptr<Module> M = parseAssemblyString(Case.Text, Problem, C);
    unsigned Size;
    // This call fills Size by reference, so it has to come before the comparison of Size.
    EXPECT_EQ(Case.IsFixed, getSubgroupSize(*M, Size)) << Case.Text;
    EXPECT_EQ(Case.Size, Size) << Case.Text;
  }
}

} // namespace zgpu
