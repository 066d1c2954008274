// The passes that record facts about a whole module in the target machine.

#include "Backend/Machine/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Optimizer/Generic/PassRunner.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

// Kernel a calls helper, and b calls nothing. So a.y and the lock belong to a only by way of
// helper, b.x belongs to b alone, and no function uses the variable nobody.
static constexpr char Kernels[] = R"(
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
@b.x = addrspace(3) global [8 x i32] undef
@a.y = addrspace(3) global i32 undef
@a.x = addrspace(3) global [3 x i32] undef
@nobody = addrspace(3) global i32 undef
declare i32 addrspace(3)* @llvm.zgpu.sp.ex.lock.ptr.p3i32()
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
define void @a() "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 8, i32 1)
  store i32 0, i32 addrspace(3)* getelementptr ([3 x i32], [3 x i32] addrspace(3)* @a.x, i32 0, i32 1)
  call void @helper()
  ret void
}
define void @b() "kernel" {
  store i32 0, i32 addrspace(3)* getelementptr ([8 x i32], [8 x i32] addrspace(3)* @b.x, i32 0, i32 1)
  ret void
}
define void @helper() {
  %p = call i32 addrspace(3)* @llvm.zgpu.sp.ex.lock.ptr.p3i32()
  store i32 0, i32 addrspace(3)* @a.y
  ret void
}
)";

TEST(ModuleRecords, CallGraphAndLocalMemory) {
  LLVMContext Context;
  SMDiagnostic Problem;
  auto M = parseAssemblyString(Kernels, Problem, Context);
  ASSERT_TRUE(M) << Problem.getMessage().str();
  ChipSelectionScope Chip;
  ASSERT_TRUE(selectChip(0x51010000));
  StringRef Triple = "q100v1-mobile-win32";
  std::unique_ptr<ZGPUTargetMachine> TM(static_cast<ZGPUTargetMachine *>(
      findZGPUTarget(Triple)->createTargetMachine(Triple, "zgpu", "", TargetOptions(), None)));

  // The call graph pass has to run first. It records callers, depths and attributes in the target
  // machine and adds the variable for the lock to the module, and the pass that gives out
  // addresses comes after it.
  GpuPassManager PM;
  PM.add(createZGPUCallGraphSCCPass(TM.get()));
  runPasses(PM, *M);
  Function &A = *M->getFunction("a"), &B = *M->getFunction("b"),
           &Helper = *M->getFunction("helper");
  EXPECT_EQ(TM->Functions.getCallDepth(A), 1u);
  EXPECT_TRUE(TM->Functions.isLeafFunction(B));
  EXPECT_TRUE(TM->Functions.hasRecordedCaller("helper", "a"));
  EXPECT_FALSE(TM->Functions.hasRecordedCaller("helper", "b"));
  // The items are 8 * 8 * 1.
  EXPECT_EQ(TM->Functions.getFunctionAttribute(&A, FuncWorkGroupItems), 64u);
  // The lock is taken in helper, but the kernel that calls it is marked.
  EXPECT_EQ(TM->Functions.getFunctionAttribute(&A, FuncNeedsMoreLocalMem), 1u);
  EXPECT_EQ(TM->Functions.CallReturnReg, unsigned(ZGPU::R0_d));
  EXPECT_TRUE(TM->getCompileOptions().EnableFunctionCallMode);
  // A function comes after those that it calls.
  EXPECT_EQ(TM->Functions.getCallGraphOrder().front(), &Helper);
  ASSERT_TRUE(M->getNamedGlobal("_CL_sp_ex_lock_ptr"));

  legacy::FunctionPassManager Functions(M.get());
  // The pass manager owns the passes that are added to it, so nothing here deletes them.
  Functions.add(new MachineModuleInfoWrapperPass(TM.get()));
  Functions.add(createZGPULocalAddrAlloc());
  runPasses(Functions, *M, {&B, &A, &Helper});
  // The lock takes the place of the first 4 bytes, so all others lie behind the extra memory.
  unsigned Base = getTargetFeatures().getValue(ChipValue::ExtraLocalMemBytes);
  // nobody takes 4 bytes at Base, then a.x takes 3 * 4 bytes from Base + 4, so the next free
  // address is Base + 16. a.y and b.x can both have it because no kernel reaches both.
  const std::pair<const char *, unsigned> Addresses[] = {{"_CL_sp_ex_lock_ptr", 0},
                                                         {"nobody", Base},
                                                         {"a.x", Base + 4},
                                                         {"a.y", Base + 16},
                                                         {"b.x", Base + 16}}; // shared with a.y
  for (auto [Name, Address] : Addresses)
    EXPECT_EQ(TM->Globals.getGlobalLMAddress(*M->getNamedGlobal(Name)), Address) << Name;
  // For a, the last variable is a.y, which ends at 16 + 4. The 32 bytes of b.x don't count here.
  EXPECT_EQ(TM->Functions.getLocalMemSize("a"), Base + 20);
}
