//===- Examples_test.cpp - Compiled shaders compute the right values ------===//

#include "../../tools/executor/Launch.h"
#include "../Clone.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include <gtest/gtest.h>

using namespace llvm;

namespace zgpu::execution {

static void addModules(StringRef Folder, std::vector<std::string> &Files) {
  std::error_code EC;
  for (sys::fs::directory_iterator I(Folder, EC), End; I != End && !EC; I.increment(EC))
    if (sys::path::extension(I->path()) == ".ll")
      Files.push_back(I->path());
}

/// What the interpreter takes from the IR is what the comment says.
TEST(Execution, Reference) {
  std::vector<std::string> Files;
  addModules(inClone("examples"), Files);
  addModules(inClone("tests/execution/modules"), Files);
  for (const std::string &File : Files) {
    auto Buffer = MemoryBuffer::getFile(File);
    ASSERT_TRUE(bool(Buffer)) << File;
    const TestCase Test = readTestCase((*Buffer)->getBuffer());
    TestCase Computed = Test;
    const std::string Problem = computeResults((*Buffer)->getBuffer(), File, Computed, true);
    // It knows few intrinsics of the GPU, no elementary functions, no assembly, and no integers of
    // more than 64 bits. Such a module has its results from elsewhere.
    const bool IsForeign = StringRef(Problem).startswith("llvm.zgpu.") ||
                           StringRef(Problem).startswith("llvm.opencl.") ||
                           StringRef(Problem).startswith("llvm.exp.") ||
                           StringRef(Problem).startswith("inline assembly");
    if ((IsForeign && StringRef(Problem).endswith("isn't known")) ||
        Problem == "values of more than 64 bits aren't known" ||
        Problem == "vectors that constants compute aren't known")
      continue;
    ASSERT_EQ(Problem, "") << File;
    for (auto &[Place, Values] : Test.Results) {
      const TestValues &Actual = Computed.Results[Place];
      ASSERT_EQ(Actual.size(), Values.size()) << File << ' ' << Place;
      for (size_t I = 0; I < Values.size(); ++I) {
        EXPECT_EQ(Actual[I].IsDropped, Values[I].IsDropped) << File << ' ' << Place << ' ' << I;
        EXPECT_EQ(Actual[I].Bits, Values[I].Bits) << File << ' ' << Place << ' ' << I;
      }
    }
  }
}

class ExecutionOn : public testing::TestWithParam<const char *> {};

/// The repository's examples and the modules beside this file, at every level. Each pass leaves
/// code that the verifiers accept.
TEST_P(ExecutionOn, Modules) {
  const StringRef Chip = GetParam();
  verifyMachineCode();
  std::vector<std::string> Files;
  addModules(inClone("examples"), Files);
  ASSERT_GE(Files.size(), 12u);
  addModules(inClone("tests/execution/modules"), Files);
  if (Chip != "p1100v1")
    addModules(inClone("tests/execution/modules/since-loon"), Files);
  if (Chip == "q100v1")
    addModules(inClone("tests/execution/modules/with-traversal-unit"), Files);
  llvm::sort(Files);
  for (const std::string &File : Files) {
    auto Buffer = MemoryBuffer::getFile(File);
    ASSERT_TRUE(bool(Buffer)) << File;
    const StringRef Source = (*Buffer)->getBuffer();
    const TestCase Test = readTestCase(Source);
    for (unsigned Level = 0; Level <= 3; ++Level) {
      SCOPED_TRACE(sys::path::filename(File).str() + " at -O" + std::to_string(Level));
      std::string Problem;
      const std::string Object = compileForTest(Source, File, {GetParam(), Level}, Problem);
      ASSERT_FALSE(Object.empty()) << Problem;
      for (const std::string &Text : runTest(Object, Test, nullptr).Problems)
        ADD_FAILURE() << Text;
    }
  }
}

/// A chip of each generation.
INSTANTIATE_TEST_SUITE_P(Chips, ExecutionOn,
                         testing::Values("p1100v1", "p240v1", "o100v1", "q100v1"),
                         [](const auto &Info) { return std::string(Info.param); });

} // namespace zgpu::execution
