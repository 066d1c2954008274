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

#ifndef ZGPU_TOOLS_EXECUTOR_LAUNCH_H
#define ZGPU_TOOLS_EXECUTOR_LAUNCH_H

#include "ShaderObject/ShaderObject.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/raw_ostream.h"
#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace zgpu::execution {

/// What a shader reads at ShaderDriver::ClockMemory: 2^32.
inline const std::vector<uint8_t> DeviceClock = {0, 0, 0, 0, 1, 0, 0, 0};

/// A value as it stands in memory, and how to print it.
struct TestValue {
  uint32_t Bits = 0;
  bool IsFloat = false;
  bool IsDropped = false; ///< stands for all components of a pixel that was killed
  bool IsOpen = false; ///< `?` in a result: what the module's IR computes, or what one wants to see
};
std::string printValue(const TestValue &Value);
/// May a float be Is where Should is expected? It may differ by Least, and by this Share of Should.
/// Nothing but itself comes near an infinity or NaN.
bool isNear(float Is, float Should, float Share = 1e-6f, float Least = 0);
using TestValues = std::vector<TestValue>;

/// The line that a test would have for these values, when it leaves some of a result open; else
/// nothing.
std::string describeOpenResult(const std::string &Name, const TestValues &Expected,
                               TestValues Actual);

/// Adds what the words of a line say. `28 * 0` means 28 zeros; `|` is only for the reader.
bool readTestValues(llvm::ArrayRef<llvm::StringRef> Words, bool IsFloat, TestValues &Values);
/// The same with the type in front: `f32 1 2`.
bool readTypedValues(llvm::ArrayRef<llvm::StringRef> Words, TestValues &Values);
std::string describeUnreadLine(llvm::StringRef Line);
/// Is this what stands behind `result` or `input`, a name and its values? One may have forgotten
/// the type or the values. Anything else is a sentence that happens to begin so.
bool isNameWithValues(llvm::ArrayRef<llvm::StringRef> Words);

/// What a texture is beside rows of texels.
struct TextureForm {
  bool IsCube = false;     ///< six layers are its sides
  unsigned Samples = 1;    ///< of a pixel, as layers in a row
  float LevelAdds = 0;     ///< what the texels of each level have more than those of the last one
  unsigned Components = 4; ///< that its format has: others stay as the test gives them
  unsigned Elements = 1;   ///< of a storage buffer that each texel stands for; its size counts them
};

struct TestImage {
  unsigned Width = 0, Height = 0;
  TestValues Values;
  TextureForm Form = {};
};

/// Is told from time to time which share of a long run is done.
using ProgressReport = std::function<void(double)>;

/// Memory that lives longer than a stage.
struct StageMemory {
  std::vector<uint8_t> Local;
  std::vector<bool> IsLocalSet;
  std::map<uint64_t, std::vector<uint8_t>> Global; ///< by address
};

/// A state of a ray shader. The first word is where its code begins.
using StateRecord = std::array<uint32_t, 11>;

/// What a record of the driver's puts into constant registers.
template <typename Constants> TestValues getRegisters(const Constants &C) {
  TestValues Registers(sizeof(C) / sizeof(uint32_t));
  for (size_t I = 0; I != Registers.size(); ++I)
    std::memcpy(&Registers[I].Bits, reinterpret_cast<const char *>(&C) + I * sizeof(uint32_t),
                sizeof(uint32_t));
  return Registers;
}

struct TestCase {
  unsigned Groups[3] = {1, 1, 1};
  unsigned GroupsTogether = 1; ///< in X; so many work-groups share one of the hardware
  unsigned RowsTogether = 1;   ///< the same in Y
  std::string Kernel;
  int State = -1; ///< of a ray shader
  std::map<unsigned, TestValues> Uniforms, Buffers, Pointers, Arguments;
  std::map<unsigned, unsigned> SameBuffers; ///< those that are the memory of another one
  std::map<unsigned, TestImage> Textures, Images;
  std::map<unsigned, float> Samplers;  ///< what each adds to its samples
  std::map<unsigned, uint64_t> Scenes; ///< addresses, by slot or descriptor
  bool AreScenesBound = false;         ///< see Memory
  unsigned BufferElementBytes = 4;     ///< likewise
  bool HasRobustBuffers = false;       ///< likewise
  std::map<std::string, TestValues> Inputs;
  std::map<std::string, TestValues> Results; ///< by slot, argument or variable
  std::map<uint32_t, uint32_t> Options;      ///< of the code generator, by number
  StageMemory Memory;                        ///< as the stages before have left it
  TestValues Registers; ///< constants that the driver puts into the first registers
  std::map<unsigned, uint32_t> Constants; ///< others of its constants, by component
  /// Vertices or pixels. Without them, the inputs that the shader reads say how many there are.
  size_t NumInvocations = 0;
  unsigned PatchSize = 1; ///< so many invocations never lie in several waves
  /// A source may do so where it doesn't matter, such as between the members of a structure.
  bool ReadsUnsetVariables = false;
  std::string Error; ///< a line that can't be read
  ProgressReport Progress;
};

/// Reads the lines from the top that begin with a semicolon.
TestCase readTestCase(llvm::StringRef Source);

/// Computes results by interpreting the module's IR: those that the test leaves open, or all.
/// Returns why it can't.
std::string computeResults(llvm::StringRef Source, llvm::StringRef File, TestCase &Test,
                           bool IsAll = false);

struct Outcome {
  std::vector<std::string> Problems;
  // What the shader has left. Outputs are known by the names of their symbols.
  std::map<std::string, TestValues> Outputs;
  std::vector<bool> IsKilled; ///< for each invocation
  std::map<unsigned, std::vector<uint32_t>> Buffers;
  std::map<unsigned, std::vector<std::array<float, 4>>> Images;
  StageMemory Memory;
};

/// Where the pixels of a quad lie in their triangle: their barycentric coordinates.
inline std::array<float, 2> getPixelInTriangle(size_t Pixel) {
  return {0.25f + (Pixel & 1), 0.125f + (Pixel >> 1 & 1)};
}

/// Runs an object. Trace, when there is one, gets each word with the values that it writes, and
/// Cycles the time that it takes.
Outcome runTest(llvm::StringRef Object, const TestCase &Test, llvm::raw_ostream *Trace,
                class WaveCycles *Cycles = nullptr);

/// The same for an object that has been read. Without results in the test nothing is compared.
Outcome runObject(const ShaderObject &Object, const TestCase &Test, llvm::raw_ostream *Trace,
                  WaveCycles *Cycles = nullptr);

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
