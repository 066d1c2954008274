/*
 * Drives the bookkeeping of a ZGPU target machine directly, without running any passes. The
 * fixture's parse() turns a piece of IR into a module, selects a chip and creates the machine; a
 * test then fills one of its tables and reads back what was kept, merged or refused. Refusals are
 * checked through runProtected(), which hands back the text of the failed check. Many expectations
 * depend on the calls before them, because the tables keep their state throughout a test.
 */
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/KernelRecords.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/ValueTypes.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

constexpr uint32_t Quail = 0x51010000;

/// A target machine and the module that it compiles.
struct TargetMachineTest : testing::Test {
  // The chip is selected before the machine is created, and it is the same for each triple. A
  // second call replaces both module and machine, which lets one test go through several triples.
  void parse(StringRef Text, StringRef Triple = "q100v1-mobile-win32") {
    SMDiagnostic Problem;
    M = parseAssemblyString(Text, Problem, Context);
    ASSERT_TRUE(M) << Problem.getMessage().str();
    ASSERT_TRUE(selectChip(Quail));
    TM.reset(static_cast<ZGPUTargetMachine *>(
        findZGPUTarget(Triple)->createTargetMachine(Triple, "zgpu", "", TargetOptions(), None)));
  }
  Function &function(StringRef Name) { return *M->getFunction(Name); }

  // Members are destroyed in reverse order, so Context has to stand before M: a module must not
  // outlive its context.
  LLVMContext Context;
  std::unique_ptr<Module> M;
  std::unique_ptr<ZGPUTargetMachine> TM;
  ChipSelectionScope Chip;
};

// Two kernels with different arguments and a helper that is no kernel. The metadata gives argument
// 0 of @a a constant block of 66 bytes.
constexpr char Kernels[] = R"(
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
define void @a(float addrspace(2)* %p, i32 %x) "kernel" { ret void }
define void @b(i64 %y, i32 %z) "kernel" { ret void }
define void @helper() { ret void }
!max_constant_size = !{!0}
!0 = !{void (float addrspace(2)*, i32)* @a, !1}
!1 = !{i32 0, i32 66}
)";

} // namespace

TEST_F(TargetMachineTest, AttributesOfASubroutineGoToItsKernels) {
  parse(Kernels);
  Function &A = function("a"), &B = function("b"), &Helper = function("helper");
  // Before registration the query answers with a default of 1024; after it, with the 1 expected
  // below.
  EXPECT_EQ(TM->Functions.getFunctionAttribute(&A, FuncWorkGroupItems),
            1024u); // nobody knows it yet
  TM->Functions.setFunctionAttribute(&A, FuncWorkGroupItems,
                                     ZGPU::R0_d); // only looks like a stack pointer
  EXPECT_EQ(TM->Functions.CallReturnReg, 0u);
  TM->Functions.registerFunction(A, nullptr);
  TM->Functions.registerFunction(B, nullptr);
  // Registering the helper once under each kernel is what lets a value set on it reach both.
  TM->Functions.registerFunction(Helper, &A);
  TM->Functions.registerFunction(Helper, &B);
  EXPECT_EQ(TM->Functions.getFunctionAttribute(&A, FuncWorkGroupItems), 1u);
  EXPECT_EQ(int(TM->Functions.getFunctionAttribute(&A, MaxRCLevel)), -1);

  // First and Second are set in turn on F, then A and the helper are read. MaxRCLevel keeps the
  // larger value, 5 over 3, while FuncMaxSubgroups ends at 4 after 8. FuncHasBarrier becomes 1 on
  // the kernel even though 0 is passed. The rows share one machine, so the last finds on A what
  // the row before left there.
  const struct {
    Function &F;
    unsigned Kind, First, Second, OnA, OnHelper;
  } Cases[] = {
      {Helper, FuncHasBarrier, 0, 0, 1, 0},
      {Helper, MaxRCLevel, 5, 3, 5, 0},
      {Helper, FuncNeedsMoreLocalMem, 1, 0, 0, 0},
      {A, FuncMaxSubgroups, 8, 4, 4, 0},
      {Helper, FuncPrivateLayout, PrivatePerFiber, PrivatePerFiber, PrivatePerFiber,
       PrivatePerFiber},
      {Helper, FuncPrivateLayout, PerWaveMustEnable, PerWaveMustEnable, PrivatePerFiber,
       PerWaveMustEnable}, // stays on the function
  };
  for (const auto &Case : Cases) {
    TM->Functions.setFunctionAttribute(&Case.F, Case.Kind, Case.First);
    TM->Functions.setFunctionAttribute(&Case.F, Case.Kind, Case.Second);
    EXPECT_EQ(TM->Functions.getFunctionAttribute(&A, Case.Kind), Case.OnA) << Case.Kind;
    EXPECT_EQ(TM->Functions.getFunctionAttribute(&Helper, Case.Kind), Case.OnHelper) << Case.Kind;
  }
  // B was never named in a call that sets it; the barrier arrived through the helper.
  EXPECT_EQ(TM->Functions.getFunctionAttribute(&B, FuncHasBarrier), 1u);
  EXPECT_EQ(runProtected([&] { TM->Functions.setFunctionAttribute(&Helper, FuncHasYield, 1); }),
            "Kind != FuncHasYield && \"Only kernel has yield\"");
  // This kind has the rule Never, so setting it fails even on a kernel.
  EXPECT_EQ(runProtected([&] { TM->Functions.setFunctionAttribute(&A, FuncReadOnlyValue, 1); }),
            "Rule != UpdateRule::Never && \"Wrong query type\"");

  TM->Functions.setLargeLocalMemory(A, true);
  // The helper follows A although B, its other kernel, says no.
  EXPECT_TRUE(TM->Functions.isLocalMemoryInGlobal(Helper));
  EXPECT_FALSE(TM->Functions.isLocalMemoryInGlobal(B));
}

TEST_F(TargetMachineTest, SymbolsAreFoundByValueAndRegister) {
  parse("@x = external global float\n@y = external global float");
  GlobalVariable *X = M->getNamedGlobal("x"), *Y = M->getNamedGlobal("y");
  Register First = Register::index2VirtReg(0), Second = Register::index2VirtReg(1);
  ZGPUSymbolRegInfo Record, Found;
  // A record whose value is null is dropped, so the table stays empty.
  TM->Symbols.addSymbolReg(First, Record); // no symbol
  EXPECT_EQ(TM->Symbols.symbolRegs_begin(), TM->Symbols.symbolRegs_end());

  Record.value = X;
  Record.numComponents = 4;
  Record.hwReg = 0;
  Record.vreg = First;
  TM->Symbols.addSymbolReg(First, Record);
  // Entries are kept by symbol, so a second virtual register for X adds none.
  TM->Symbols.addSymbolReg(Second, Record); // the same symbol again
  EXPECT_EQ(TM->Symbols.symbolRegs_end() - TM->Symbols.symbolRegs_begin(), 1);

  // A hwReg of 0 counts as unset: the first call stores 7, and the second finds it taken and
  // changes nothing.
  TM->Symbols.setHwRegIfUnsetByValue(X, 7);
  TM->Symbols.setHwRegIfUnsetByValue(X, 8);
  ASSERT_TRUE(TM->Symbols.getSymbolRegByVReg(First, Found));
  EXPECT_EQ(Found.hwReg, 7u);

  Record.value = Y;
  TM->Symbols.addSymbolReg(Second, Record);
  // Removal fills the gap with another entry, so the lookup by value has to follow Y to its new
  // position.
  TM->Symbols.removeSymbolReg(First);
  EXPECT_FALSE(TM->Symbols.getSymbolRegByValue(X, Found));
  ASSERT_TRUE(TM->Symbols.getSymbolRegByValue(Y, Found)); // moved to X's place
  EXPECT_EQ(Found.value, Y);
  // Clears the lookup by virtual register alone; the entries and the lookup by value survive.
  TM->Symbols.clearSymbolRegsByVReg();
  EXPECT_FALSE(TM->Symbols.getSymbolRegByVReg(Second, Found));
  EXPECT_TRUE(TM->Symbols.getSymbolRegByValue(Y, Found));
}

TEST_F(TargetMachineTest, KernelArgumentsShareTheConstantRegisters) {
  const struct {
    const char *Triple;
    unsigned Used; // the reserved 80, then the larger kernel, then one
  } Cases[] = {{"q100v1-mobile-win32", 84}, {"q100v1_64-mobile-win32", 85}};
  // The sums are 80 + 3 + 1 = 84 and 80 + 4 + 1 = 85: with 64-bit pointers the larger kernel needs
  // one register more.
  for (const auto &Case : Cases) {
    parse(Kernels, Case.Triple);
    unsigned First, Base, Used;
    std::vector<KernelArgConstInfo> Placements;
    int Left = planKernelArgConstants(*TM, *M, First, Base, Used, &Placements, false);
    EXPECT_EQ(First, 80u);
    EXPECT_EQ(Base, 80u);
    EXPECT_EQ(Used, Case.Used) << Case.Triple;
    // What remains is counted from 1024 registers, so 940 and 939.
    EXPECT_EQ(Left, 1024 - int(Used));
    // Only the argument listed in max_constant_size gets a placement. Its 66 bytes fill 16
    // registers and part of another, hence 17.
    ASSERT_EQ(Placements.size(), 1u);
    EXPECT_EQ(Placements[0].size, 17u); // 66 bytes
  }
}

TEST_F(TargetMachineTest, ConstantRegisters) {
  parse("define void @f() { ret void }\n"
        "!zgpu.constant_store.limits = !{!0}\n!0 = !{i32 112}");
  // The limit in the metadata counts groups of four: 4 * 112 = 448.
  EXPECT_EQ(getConstRegFileSize(*M), 448u);
  MachineModuleInfo MMI(TM.get());
  // The machine finds its machine functions through MMI, so this must be set before
  // getMachineFunction() is asked.
  TM->MMI = &MMI;
  MachineFunction &MF = MMI.getOrCreateMachineFunction(function("f"));
  EXPECT_EQ(TM->getMachineFunction(function("f")), &MF);
  TM->Constants.setupConstRegLimit(MF);

  // Half register 3 lies in full register 3 / 2 = 1. Number 1792 is 4 * 448, the first beyond the
  // limit, and is ignored; 1791 is the last that counts. A lower register afterwards does not
  // reduce the maximum.
  const std::pair<uint32_t, uint32_t> Uses[] = {
      {0x30000000 + 3, 0x20000000 + 1}, // a half register lies in a full one
      {0x20000000 + 1792, 0x20000000 + 1},
      {0x20000000 + 1791, 0x20000000 + 1791},
      {0x20000000, 0x20000000 + 1791},
  };
  // With no use recorded the maximum is one below the first register, 0x20000000, so that highest
  // minus first plus one gives zero.
  EXPECT_EQ(TM->Constants.getMaxConstRegUsed(), 0x1FFFFFFFu);
  for (auto [Reg, Highest] : Uses) {
    TM->Constants.recordConstRegUse(Reg);
    EXPECT_EQ(TM->Constants.getMaxConstRegUsed(), Highest);
  }

  // Asking for 0 slots returns 5 unaligned. Three slots then begin at 8, the next multiple of 4,
  // and their end at 11 is rounded up to 12. Zeros for the last two arguments mean no rounding, so
  // 12 comes back as it is.
  ConstSlotCursor Cursor{5};
  EXPECT_EQ(Cursor.allocate(0, 4, 4), 5u);
  EXPECT_EQ(Cursor.allocate(3, 4, 4), 8u);
  EXPECT_EQ(Cursor.next, 12u);
  EXPECT_EQ(Cursor.allocate(1, 0, 0), 12u);
}

TEST_F(TargetMachineTest, LocalMemory) {
  parse("@lm = addrspace(3) global [36864 x i8] undef");
  GlobalVariable &LM = *M->getNamedGlobal("lm");
  // The array fills local memory exactly: from address 1 it would end at 36865, one byte too far,
  // while address 0 fits. The refused attempt must leave the address unset.
  EXPECT_EQ(runProtected([&] { TM->Globals.setGlobalLMAddress(LM, 1); }),
            "EndAddr<=LMSize && \"GV allocation does not fit in LM\"");
  EXPECT_EQ(TM->Globals.getGlobalLMAddress(LM), Unset);
  TM->Globals.setGlobalLMAddress(LM, 0);
  EXPECT_EQ(TM->Globals.getGlobalLMAddress(LM), 0u);
}

TEST_F(TargetMachineTest, KernelRecords) {
  parse("define void @f() { ret void }");
  KernelRecords Records;
  Records.setWorkGroupSize(8, 8, 1);
  // A later, smaller size does not replace the one already recorded.
  Records.setWorkGroupSize(1, 1, 1);
  EXPECT_EQ(Records.getWorkGroupSize(), (KernelRecords::Dimensions{8, 8, 1}));

  // Literals are refused until initSamplerLiterals() has run.
  EXPECT_TRUE(runProtected([&] { Records.addSamplerLiteral(0, 1); }));
  Records.initSamplerLiterals(function("f"));
  for (unsigned Value = 100; Value < 116; ++Value) {
    // Slots run from 0 to 15. Noting each one raises the highest slot; without that, every literal
    // would ask for the same place.
    unsigned Slot = Records.getHighestSamplerSlot() + 1;
    Records.addSamplerLiteral(Slot, Value);
    Records.noteSamplerSlot(Slot);
  }
  // Initialising again for the same function keeps the literals, so 103 is still in slot 3. All 16
  // places are taken by then, and one more is refused.
  Records.initSamplerLiterals(function("f"));
  EXPECT_EQ(Records.getSamplerLiteralSlot(103), 3u);
  EXPECT_TRUE(
      runProtected([&] { Records.addSamplerLiteral(Records.getHighestSamplerSlot() + 1, 1); }));
}

TEST_F(TargetMachineTest, Modes) {
  parse("@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>\n"
        "define void @main() { ret void }");
  TM->Waves.setRegFileMode(RegFile_Merged);
  EXPECT_TRUE(runProtected([&] { TM->Waves.setRegFileMode(RegFile_Separate); }));
  // Merged cannot be switched to Separate, but going back to NotDecided is allowed and leaves the
  // choice to decideRegFileMode().
  TM->Waves.setRegFileMode(RegFile_NotDecided);
  EXPECT_FALSE(decideRegFileMode(*TM, *M));
  TM->getCompileOptions().EnableSingleRegisterPoolSingleBB = true;
  EXPECT_FALSE(decideRegFileMode(*TM, *M)); // decided once

  // A compute shader by its work group, with the wave size of the first Quail chip.
  unsigned Wave = getWaveSize(Wavesize_Single);
  unsigned Waves = getTargetFeatures().getValue(ChipValue::MaxWaves);
  EXPECT_EQ(getWaveSize(Wavesize_Double), 2 * Wave);
  // Waves * Wave items are the most that fit at single size, so nothing is forced; one item more
  // needs the double size.
  EXPECT_EQ(getForcedWaveSize(7, 0, Waves * Wave, true, false), Wavesize_Unknown);
  EXPECT_EQ(getForcedWaveSize(7, 0, Waves * Wave + 1, true, false), Wavesize_Double);
  EXPECT_EQ(getForcedWaveSize(0, 0, 0, false, false), Wavesize_Single);
  EXPECT_EQ(getNumWaves(0, Wavesize_Single), Waves);
  TM->getCompileOptions().EnableWaveSizeStats = true;
  EXPECT_EQ(finalizeWaveSizeMode(*TM, 8, *M), Wavesize_Single); // a work group of unknown size
}

// Wide integers split into 32-bit parts, so v2i64 gives 2 * 2 = 4 of them. Halves are not packed
// in pairs, v4f16 staying at 4, and i1 is held as i8.
TEST(ValueTypes, ComponentsOfRegisters) {
  const struct {
    MVT::SimpleValueType Type;
    unsigned Components;
    MVT::SimpleValueType Component;
  } Cases[] = {{MVT::f32, 1, MVT::f32},   {MVT::i64, 2, MVT::i32}, {MVT::v2i64, 4, MVT::i32},
               {MVT::v4f16, 4, MVT::f16}, {MVT::i1, 1, MVT::i8},   {MVT::v3f32, 3, MVT::f32}};
  for (const auto &Case : Cases) {
    EXPECT_EQ(getNumRegComponents(MVT(Case.Type)), Case.Components);
    EXPECT_EQ(getRegComponentVT(MVT(Case.Type)), EVT(Case.Component));
  }
  EXPECT_EQ(getMemTypeSizeInBytes(3), 4u);
  // A code without a size yields 0 instead of failing.
  EXPECT_EQ(getMemTypeSizeInBytes(8), 0u);
}
