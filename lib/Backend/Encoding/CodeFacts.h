//===- CodeFacts.h - What the driver must know about the code -------------===//
//
// While it writes instruction words, the encoder notes what they use. The writer
// of the shader object turns the notes into the records that the driver reads.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_ENCODING_CODEFACTS_H
#define ZGPU_BACKEND_ENCODING_CODEFACTS_H

#include "llvm/CodeGen/MachineInstr.h"
#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace zgpu {

/// The highest register of a file that the code uses.
struct RegisterUse {
  int32_t MaxVec4 = -1;    ///< -1 when none is used
  uint32_t Components = 0; ///< one more than the highest component

  void add(uint32_t Component) {
    MaxVec4 = std::max(MaxVec4, int32_t(Component / 4));
    Components = std::max(Components, Component + 1);
  }
};

/// The files are: general registers; private and vector registers of shaders that keep the
/// registers of several waves apart; uniform registers.
struct RegisterFootprint {
  RegisterUse Full, Half;
  RegisterUse PrivateFull, PrivateHalf;
  RegisterUse VectorFull, VectorHalf;
  uint32_t UniformVec4 = 0; ///< their number
};

/// The words of SECT_STATISTICS. Work counts an instruction once for each of its repeats.
enum InstructionCount : unsigned {
  FullALUWork = 0,
  HalfALUWork = 1,
  NopSlots = 2,
  EFUWork = 3,
  FlowInstructions = 4, ///< nops with their slots
  TextureSamples = 5,
  TextureSamplesInLoops = 6,
  LoadsAndStores = 7,
  RepeatedALU = 8,
  UnrepeatedALU = 9,
  NumInstructionCounts
};

/// Where an instruction comes from.
struct SourcePosition {
  uint32_t Path = ~0u; ///< place in CodeFacts::SourcePaths, ~0 when unknown
  bool HasScope = false;
  uint32_t Line = 0;
  uint32_t Column = 0;
};

/// An instruction of long latency in a region that is profiled.
struct ProfiledInstruction {
  uint32_t Word;
  uint32_t Line;
  std::map<uint32_t, uint32_t> Regions;
};

/// "Outside" leaves out preambles.
struct CodeFacts {
  RegisterFootprint Registers;
  std::array<uint32_t, NumInstructionCounts> Counts = {};
  uint32_t Instructions = 0; ///< machine instructions outside

  // Arithmetic, with moves
  uint32_t FullALU = 0, HalfALU = 0;
  uint32_t ALUOutside = 0, HalfALUOutside = 0, EFUOutside = 0;
  uint32_t Interpolations = 0, InterpolationOutside = 0;

  // Textures and memory
  uint32_t Textures = 0, TexturesOutside = 0, LoadsAndStoresOutside = 0;
  std::vector<uint32_t> Samples;    ///< the words that sample or fetch
  uint32_t TwoComponentFetches = 0; ///< outside: plain samples that write x, or x and y
  uint32_t Convolutions = 0;        ///< outside: samMul and its like
  bool UsesLocalMemory = false;     ///< the memory that varyings are in
  bool UsesDerivatives = false, FineDerivatives = false;
  bool BindlessTexture = false, BindlessSample = false;
  bool BindlessConstantLoad = false, BindlessResource = false, BindlessWrite = false;
  bool ChoosesTexture = false, ChoosesSampler = false; ///< while the shader runs
  bool LoadsConstants = false, ChoosesConstantBuffer = false;
  bool AccessesResource = false; ///< a storage buffer or an image
  bool HullReadsImages = false, HullWritesImages = false;
  bool StoresImages = false, HasAtomics = false;
  bool UsesA0 = false, WritesA0 = false;

  // Branches
  bool HasCalls = false, HasBackwardBranch = false;
  std::vector<std::pair<uint32_t, uint32_t>> Loops; ///< first and last words of the outermost ones
  uint32_t Kills = 0;
  uint32_t BranchCost = 0;
  int32_t LargestForwardJump = 0;  ///< of fragment shaders
  int32_t AlwaysExecutedJumps = 0; ///< sum of the forward jumps on every path
  uint32_t FirstEnd = 0;           ///< one more than the first END's word, 0 without any
  uint32_t PreambleEnd = 0;        ///< word of the early preamble's SHPE
  std::vector<std::array<uint32_t, 5>> ConditionalBranches; ///< BRAC: what the driver must know
  std::vector<uint32_t> WaveSizeMoves; ///< words with the size of a single wave as their source

  /// ITEX, ITEXMUL, IBARY and ICONST: what happens before the first word, in this order.
  std::vector<const llvm::MachineInstr *> InitialInstructions;
  /// A texture instruction outside needs the neighbouring pixels.
  bool NeedsHelperPixels = false;

  std::map<uint32_t, SourcePosition> SourceMap; ///< by word, where the position changes
  std::vector<std::string> SourcePaths;
  std::vector<ProfiledInstruction> ProfiledInstructions;
};

} // namespace zgpu

#endif
