//===- ShaderTest.h - Shaders with the values that they must compute ------===//
//
// The test of a shader names its variables as the program does:
//
//   // input a_position f32 1 2 3 1 | 4 5 6 1
//   // uniform light.colour f32 1 0.5 0
//   // sampler 0.2 0.125
//   // result o_colour f32 0.5 0.25 0 1
//   // one-memory particles sorted
//   // near 0.05
//   // memory 0x40000000 garden.bin
//   // scene 0.1 0x40000000
//   // launch 16 16
//   // hit surface.rchit hole.rahit -
//   // miss sky.rmiss f32 0.5 1
//
// No sampler of the hardware adds a number to what is sampled. Here one does, so that results show
// which it was.
//
// The counters of a shader that is compiled with ShaderProfileFlags are the buffer `profile`. Its
// own atomic counters are the buffer `counters`, with 16 words for each binding.
//
// A ProgramRun starts the stages one after the other. Each row of values is a draw of its own,
// whose vertices are all alike, so that a fragment gets what a vertex wrote. Behind a mesh shader
// each primitive that can be seen gives a row, a fragment inside: 5/8 of its first vertex, 1/4 of
// the second one, and 1/8 of the third one.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TOOLS_EXECUTOR_SHADERTEST_H
#define ZGPU_TOOLS_EXECUTOR_SHADERTEST_H

#include "../zcc/PipelineLayout.h"
#include "Cycles.h"
#include "DriverView.h"
#include "Launch.h"
#include <optional>

namespace zgpu::execution {

struct ShaderTest {
  unsigned Groups[3] = {1, 1, 1};
  std::map<std::string, TestValues> Inputs, Uniforms, Buffers, Results;
  std::string FirstResult;                        ///< in the order of the lines
  std::map<std::string, std::string> SameBuffers; ///< those that are the memory of another one
  std::map<std::string, TestImage> Textures, Images;
  std::map<std::string, float> Samplers;               ///< what each adds to its samples
  std::map<uint64_t, std::string> Files;               ///< what lies in memory, by address
  std::map<std::string, uint64_t> Scenes;              ///< addresses of acceleration structures
  std::vector<std::string> Captures;                   ///< outputs that go to the buffer `captured`
  bool CapturesApart = false;                          ///< each goes to a buffer of its own
  std::map<uint32_t, std::vector<uint32_t>> Constants; ///< values of specialization constants
  unsigned View = 0;                                   ///< that is drawn
  std::vector<uint32_t> Emitted;                       ///< a geometry shader's vertex, for each row
  std::vector<uint32_t> Invocations;                   ///< and which invocation emits it
  std::optional<float> Near;                           ///< how much floats may differ
  std::optional<std::pair<float, float>> Range;        ///< results are cut to this first
  /// Records of a ray pipeline's shader tables. Hits have up to three shaders: closest hit, any
  /// hit, intersection; `-` for none.
  struct RayRecord {
    std::vector<std::string> Shaders;
    TestValues Data; ///< that the application has put there
  };
  std::vector<RayRecord> StartRecords, HitRecords, MissRecords, CallableRecords;
  unsigned Launch[3] = {0, 1, 1}; ///< rays of a ray pipeline
  std::string Error;              ///< a line that can't be read
  ProgressReport Progress;

  /// The lines of another stage of the program.
  void add(ShaderTest Other);
};

/// Reads the lines of a .test file, or those of a shader's first comment.
ShaderTest readShaderTest(llvm::StringRef Text);

/// An element of an array goes by its number: a[1] is {a, 1}.
std::pair<std::string, uint32_t> splitElement(llvm::StringRef Name);

/// A block's members go by the block's name. Its instance, which shaders write, may stand there,
/// too.
void useBlockNames(ShaderTest &Test, llvm::ArrayRef<llvm::StringRef> Shaders);

/// The names in a test that its GLSL shaders don't have, so that nobody looks for a wrong result
/// when only a name is misspelt.
std::vector<std::string> findStrangeNames(const ShaderTest &Test,
                                          llvm::ArrayRef<llvm::StringRef> Shaders);

/// Of SPIR-V by SET.BINDING, of GLSL by name. Each entry point of a module can have a buffer of its
/// own at one place.
using BufferNumbers = std::map<std::string, std::vector<uint32_t>>;

/// A linked program: the records of its stages, by the driver's numbers.
struct ProgramView {
  std::map<uint32_t, const StageRecords *> Stages;
  /// Variants for the pass that finds out where triangles are; those that there are.
  std::map<uint32_t, const StageRecords *> BinningStages;
  const zcc::metadata::PAVONA_SO_DATA *Captures = nullptr;
  const StageRecords *MeshVertices = nullptr; ///< how the hardware reads what mesh shaders write
  uint32_t ChipId = 0;
  bool HasWideAddresses = false;
  bool AreScenesBound = false;     ///< see Memory
  unsigned BufferElementBytes = 4; ///< likewise
  bool HasRobustBuffers = false;   ///< likewise
  unsigned AvailableRegisters = 0; ///< of four components, where the driver has a limit
  bool IsSpirv = false;
  BufferNumbers BufferSlots;
  PipelineLayout::Numbers Numbers; ///< of other resources that SPIR-V's driver gets no names for

  /// The stages of another program beside those of this one.
  void add(const ProgramView &Other);
};

/// The numbers of the storage buffers that a module or text declares.
BufferNumbers numberStorageBuffers(llvm::StringRef Module);

/// Asks for the records of these stages, in one request.
class ProgramQuestion {
public:
  ProgramQuestion(llvm::ArrayRef<uint32_t> Stages, bool HasCaptures);
  const zcc::MetadataDescriptor *getTree() const { return Tree.data(); }
  ProgramView read(const void *Answer, uint32_t ChipId) const;

private:
  void ask(uint32_t Selector, const zcc::MetadataDescriptor *Children, size_t Size);

  std::vector<uint32_t> Stages;
  size_t CapturesAt = 0, MeshVerticesAt = 0; ///< among the answers; 0 when nobody has asked
  std::vector<zcc::MetadataDescriptor> Tree;
};

/// Compares what the driver is told about all stages with what their words do.
std::vector<std::string> checkProgram(const ProgramView &Program);

/// Runs a program and compares what comes out. Returns what is wrong. With Drawn nothing is
/// compared: it gets what the buffer or image of the only result holds, or nothing without one.
std::vector<std::string> runProgram(const ProgramView &Program, const ShaderTest &Test,
                                    llvm::raw_ostream *Trace, StageCycles *Cycles = nullptr,
                                    TestValues *Drawn = nullptr);

} // namespace zgpu::execution

#endif
