#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/ConstantStore.h"
#include "Optimizer/Generic/GpuTTI.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

static std::unique_ptr<Module> parse(LLVMContext &Context, const Twine &Text) {
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(Text.str(), Problem, Context);
  EXPECT_TRUE(M) << Problem.getMessage().str();
  return M;
}

TEST(GpuTTI, Costs) {
  LLVMContext Context;
  DataLayout DL("");
  GpuTTI TTI(DL);
  Type *Float = Type::getFloatTy(Context);
  auto *Float8 = FixedVectorType::get(Float, 8), *Float4 = FixedVectorType::get(Float, 4);
  const auto Throughput = TargetTransformInfo::TCK_RecipThroughput;

  EXPECT_EQ(TTI.getVectorInstrCost(Instruction::ExtractElement, Float8, 2), 0);
  EXPECT_EQ(TTI.getVectorInstrCost(Instruction::InsertElement, Float8, 2), 1);
  EXPECT_EQ(TTI.getVectorInstrCost(Instruction::InsertElement, Float8, -1), 0);

  const struct { int Index, Cost; } Inserts[] = {{0, 0}, {4, 8}, {8, 0}};
  for (auto [Index, Cost] : Inserts)
    EXPECT_EQ(
        TTI.getShuffleCost(TargetTransformInfo::SK_InsertSubvector, Float8, {}, Index, Float4),
        Cost);

  const struct {
    unsigned Bits, AddressSpace, Cost;
  } Accesses[] = {{128, 3, 2}, {129, 1, 20}, {64, 2, 0}, {32, 0, 10}};
  for (auto [Bits, Space, Cost] : Accesses)
    EXPECT_EQ(TTI.getMemoryOpCost(Instruction::Load, Type::getIntNTy(Context, Bits), None, Space,
                                  Throughput),
              Cost);

  EXPECT_EQ(TTI.getArithmeticInstrCost(Instruction::FAdd, Float8, Throughput), 9);

  const struct {
    int64_t Offset, Scale;
    bool IsLegal;
  } Addresses[] = {
      {4095, 1, true}, {4096, 1, false}, {-4096, 0, true}, {-4097, 0, false}, {0, 2, false}};
  for (auto [Offset, Scale, IsLegal] : Addresses)
    EXPECT_EQ(TTI.isLegalAddressingMode(Float, nullptr, Offset, true, Scale), IsLegal) << Offset;

  ChipSelectionScope Scope;
  selectChip(0x51010000);
  EXPECT_EQ(TTI.getRegisterBitWidth(TargetTransformInfo::RGK_FixedWidthVector).getFixedSize(),
            2048u);
}

TEST(ConstantStore, UsageAndLimit) {
  // Operands: variable, category, data type ..., as the front ends write them.
  const struct {
    const char *Text;
    bool IncludeReserved;
    unsigned Usage;
    std::optional<unsigned> Limit; // nothing: a failed check
  } Cases[] = {
      {"", true, 32, 0},
      {"@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>", true, 0, {}},
      {"@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>", true, 32, {}},
      {"!zgpu.constant_store.reserved = !{!0}\n!0 = !{i32 12}\n"
       "!zgpu.constant_store.limits = !{!1}\n!1 = !{i32 256}",
       true, 12, 256},
      {"!zgpu.constant_store.reserved = !{!0}\n!0 = !{i32 12}", false, 0, 0},
  };
  LLVMContext Context;
  for (const auto &Case : Cases) {
    auto M = parse(Context, Case.Text);
    EXPECT_EQ(getConstantStoreUsage(*M, Case.IncludeReserved), Case.Usage) << Case.Text;
    std::optional<unsigned> Limit;
    runProtected([&] { Limit = getConstantPromotionLimit(*M); });
    EXPECT_EQ(Limit, Case.Limit) << Case.Text;
  }
}
