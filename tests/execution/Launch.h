//===- Launch.h - A shader with its test: start, run, compare -------------===//
//
// The test of a shader stands in the first comment of its file: what its buffers,
// textures, inputs and arguments hold, and what comes out. Everything else the
// launch takes from the sections of the shader object, as a driver would.
//
//   TestCase Test = readTestCase(Source);
//   Outcome O = runTest(Object, Test, nullptr);
//   O.Problems                           // empty when every result is right
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TESTS_EXECUTION_LAUNCH_H
#define ZGPU_TESTS_EXECUTION_LAUNCH_H

#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace zgpu::execution {

/// A value as it stands in memory, and how to print it.
struct TestValue {
  uint32_t Bits = 0;
  bool IsFloat = false;
  bool IsDropped = false; ///< stands for all components of a pixel that was killed
  bool IsOpen = false;    ///< `?` in a result: stands for all that the module's IR computes
};
std::string printValue(const TestValue &Value);
using TestValues = std::vector<TestValue>;

struct TestImage {
  unsigned Width = 0, Height = 0;
  TestValues Values;
};

struct TestCase {
  unsigned Groups[3] = {1, 1, 1};
  std::string Kernel;
  std::map<unsigned, TestValues> Uniforms, Buffers, Pointers, Arguments;
  std::map<unsigned, TestImage> Textures, Images;
  std::map<std::string, TestValues> Inputs;
  std::map<std::string, TestValues> Results; ///< by slot, argument or variable
  std::map<uint32_t, uint32_t> Options;      ///< of the code generator, by number
  std::string Error;                         ///< a line that can't be read
};

/// Reads the lines from the top that begin with a semicolon.
TestCase readTestCase(llvm::StringRef Source);

/// Computes results by interpreting the module's IR: those that the test leaves open, or all.
/// Returns why it can't.
std::string computeResults(llvm::StringRef Source, llvm::StringRef File, TestCase &Test,
                           bool IsAll = false);

struct Outcome {
  std::vector<std::string> Problems;
};

/// Runs an object. Trace, when there is one, gets each word with the values that it writes.
Outcome runTest(llvm::StringRef Object, const TestCase &Test, llvm::raw_ostream *Trace);

struct CompileRequest {
  std::string Chip; ///< empty: the module's own
  unsigned OptLevel = 2;
  std::map<uint32_t, uint32_t> Options = {}; ///< of the code generator, by number
};

/// Compiles a module through the library's entry table. Options of the code generator come from the
/// request and from the module's test. Empty, with a message in Problem, when it has no object.
std::string compileForTest(llvm::StringRef Source, llvm::StringRef File,
                           const CompileRequest &Request, std::string &Problem);

/// From now on every compile of this process has its machine code checked, by LLVM's verifier
/// behind each pass and by ours. The first finding ends the compile.
void verifyMachineCode();
/// One of the switches that are set by name, as "name=value".
bool setSwitch(llvm::StringRef Text);

} // namespace zgpu::execution

#endif
