//===- Machine.h - A GPU that runs shader objects -------------------------===//
//
// Tests compile a shader, run its instruction words here and compare memory and
// outputs with what they expect. The machine is stricter than the hardware: it
// names each word that reads a register too early, or one that nobody has set, or
// memory that doesn't belong to the shader.
//
//   Program P(Object);                   // decodes the words once
//   Memory Mem;                          // buffers, images, constants: see Launch.h
//   Machine M(P, Mem);
//   M.run(Lanes);                        // one work-group, or vertices, or pixels
//   M.Faults                             // empty when all is well
//
// What instructions do is written down here a second time, on purpose: a mistake
// of the compiler must not be repeated by its judge. Only the decoder is shared.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TOOLS_EXECUTOR_MACHINE_H
#define ZGPU_TOOLS_EXECUTOR_MACHINE_H

#include "Assembly/Disassembler/ISAInstruction.h"
#include "Foundation/Chips.h"
#include "Launch.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include <array>
#include <bitset>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace zgpu::execution {

using assembly::Opcode;

/// The decoded words of an object, and what its header says about them.
struct Program {
  explicit Program(const ShaderObject &Object);

  std::vector<ISAInstruction> Code;
  const GpuCapabilities *Chip = nullptr;
  unsigned SingleWaveSize = 64, WaveSize = 64;
  uint32_t Entry = 0;
  /// What the driver reserves by the object's word: registers of four components, and bytes.
  uint32_t FullRegisters = 0, HalfRegisters = 0, ConstantComponents = 0, StackSize = 0;
  uint32_t MaxWaves = 0;            ///< that these registers leave room for; 0 when nobody says it
  uint32_t PreambleEnd = 0;         ///< of a preamble that the scalar ALU runs; else 0
  bool HasMergedRegisters = false;  ///< halves lie inside the full registers
  bool HasPrivateRegisters = false; ///< HalfRegisters counts vector registers, from r32 on
  bool IsKernel = false;            ///< halves lie inside the full constants
  bool IsGeometry = false;
  bool HasWideAddresses = false;    ///< global addresses take two registers
  bool ReadsLocalInPlace = false;   ///< the driver knows it, and the group isn't too large
  bool LendsRegisters = false;      ///< waves that wait at a barrier give theirs to others
};

struct Texture {
  unsigned Width = 0, Height = 0, Layers = 0;
  TextureForm Form;
  std::vector<std::array<float, 4>> Texels;

  /// Null outside.
  std::array<float, 4> *at(int64_t X, int64_t Y, int64_t Layer);
};

/// What all waves see.
struct Memory {
  static constexpr unsigned NumConstants = 4096;
  std::array<uint32_t, NumConstants> Constants = {};
  std::bitset<NumConstants> IsConstantSet;
  uint32_t BranchConditions = 0; ///< the driver's answers, a bit for each brac

  std::map<unsigned, std::vector<uint32_t>> Uniforms; ///< constant buffers, by slot
  std::map<unsigned, std::vector<uint32_t>> Buffers;  ///< storage buffers
  std::map<unsigned, unsigned> SameBuffers;           ///< those that are the memory of another one
  std::map<unsigned, Texture> Textures, Images;
  std::map<unsigned, float> Samplers; ///< what each adds to its samples
  std::map<unsigned, uint64_t>
      Scenes; ///< addresses that descriptors of acceleration structures hold
  /// Bytes of a scene's descriptor. The stride of instances is in words.
  static constexpr unsigned SceneStride = 8, SceneInstances = 16, SceneTree = 24;
  unsigned BufferElementBytes = 4; ///< as the driver describes all buffers
  bool HasRobustBuffers = false;   ///< shaders may read behind their ends, and write there in vain
  bool AreScenesBound = false; ///< what is found there are trees, and instances come as a buffer

  /// Regions of the global address space. Each begins at the address that is its key.
  std::map<uint64_t, std::vector<uint8_t>> Global;
  /// Buffers with a descriptor lie there, too: their numbers by their addresses.
  std::map<uint64_t, unsigned> DescribedBuffers;
  /// Where the descriptors of the first set are, and how far the next set is.
  static constexpr uint64_t DescriptorSets = 0x75000000, DescriptorSetBytes = 1 << 20;
  std::vector<uint8_t> Local;
  std::vector<bool> IsLocalSet; ///< by byte

  static constexpr uint32_t Processor = 1; ///< the number of the one that runs everything
  /// Where local and private memory lie among generic addresses.
  static constexpr uint64_t LocalWindow = 0x10000000, PrivateWindow = 0x20000000;
  static constexpr uint64_t WindowSize = 1 << 20;
  bool IsPreambleDone = false;
  bool AllowsUnset = false;             ///< variables that nobody has set may be read
  std::map<unsigned, uint32_t> Targets; ///< outputs that are the same for all, by component

  /// Who wrote a constant register while the shader ran.
  struct ConstantWrite {
    const struct Lane *Writer = nullptr;
    uint64_t Order = 0;
    uint32_t Word = 0;
    bool NeedsLongWait = false;
  };
  std::map<unsigned, ConstantWrite> ConstantWrites;

  /// Writes descriptors that say where the buffers lie. Only some shaders read them.
  void describeBuffers(const GpuCapabilities &Chip);
  /// What a storage buffer holds; null when there is none.
  std::vector<uint32_t> *findBuffer(unsigned Slot);
  /// The bytes at a global address; null when they don't all lie in one region.
  uint8_t *findGlobal(uint64_t Address, unsigned Size);
};

/// Which part of the hardware executes a word. Their registers are protected in different ways.
enum class Unit : uint8_t { None, Alu, Efu, Tex, Memory, Flow };

Unit getUnit(const ISAInstruction &I);
/// Local memory answers soon. Shuffles go through it.
bool isShortMemoryAccess(const ISAInstruction &I);

/// What has to pass between an access to a register and the next one.
struct Hazard {
  static constexpr uint32_t BeforeShader = ~0u; ///< in place of a word
  Unit Writer = Unit::None;
  bool IsHalf = false;
  bool NeedsShortWait = false, NeedsLongWait = false;
  uint32_t Word = 0;
  uint64_t Cycle = 0, Order = 0;
  bool IsScalar = false; ///< by the ALU that runs early preambles
  bool IsOfRay = false;  ///< the ray unit keeps others of the same pipe waiting, too
};

struct RegisterState {
  Hazard Write;
  Hazard LateRead; ///< by a unit that takes its sources later
};

/// By place. A shader uses few of the hundreds, and to clear all of them for each fiber would take
/// longer than to run it.
template <unsigned Count> class RegisterStates {
public:
  RegisterState &operator[](unsigned Place) {
    std::unique_ptr<Part> &Found = Parts[Place / PartSize];
    if (!Found)
      Found = std::make_unique<Part>();
    return (*Found)[Place % PartSize];
  }

private:
  static constexpr unsigned PartSize = 16;
  using Part = std::array<RegisterState, PartSize>;
  std::array<std::unique_ptr<Part>, (Count + PartSize - 1) / PartSize> Parts;
};

/// One fiber.
struct Lane {
  enum Status : uint8_t { Running, AtBarrier, Ended };

  // Registers are kept as halves: full component e is 2e and 2e + 1. Where halves have a file of
  // their own, it lies behind the full ones.
  static constexpr unsigned NumFull = 192, HalfFile = 2 * NumFull;
  static constexpr unsigned EfuFile = HalfFile + NumFull, NumHalves = EfuFile + 8;
  static constexpr unsigned AddressFile = NumHalves, PredicateFile = AddressFile + 2;
  static constexpr unsigned UniformFile = PredicateFile + 8, NumPlaces = UniformFile + 64;

  std::array<uint16_t, NumHalves> Registers = {};
  std::bitset<NumPlaces> IsSet;
  std::array<uint16_t, 2> Address = {};
  std::array<uint32_t, 2> ConstantRows = {0, ~0u}; ///< the first and last that a0 may lead to
  std::array<bool, 8> Predicates = {};             ///< four, then the preamble's four

  uint32_t At = 0;
  Status State = Running;
  bool IsKilled = false;
  bool IsMasked = false; ///< between predt or predf and the next marker
  std::vector<uint32_t> Calls;
  std::vector<uint8_t> Private;
  std::vector<bool> IsPrivateSet;
  std::set<uint64_t> PrivateGaps;       ///< where halves of registers were saved without a value
  std::map<unsigned, uint16_t> Aliases; ///< what the next access reads in place of a register
  std::map<unsigned, uint32_t> Inputs;  ///< interpolated values, by slot
  /// How these change from a pixel to the right one and to the lower one.
  std::map<unsigned, std::array<float, 2>> Slopes;
  /// In place of that, what the corners of the triangle have. The driver is told which inputs need
  /// it.
  std::map<unsigned, std::array<uint32_t, 3>> Corners;
  /// Where the pixel is in its triangle. That is what the GPU gives as barycentric coordinates,
  /// too.
  std::array<float, 2> Pixel = {};

  uint64_t Clock = 0, Order = 0, LastShortWait = 0, LastLongWait = 0, LastJoin = 0;
  uint64_t LastLocalStore = 0;
  uint64_t LastHelped = ~0ull; ///< the last step that a helper lane would have run, too
  uint32_t LocalStoreWord = 0;
  RegisterStates<NumPlaces> Places;
};

struct Wave {
  uint32_t First = 0; ///< the number of its first lane in the work-group
  std::vector<Lane> Lanes;
  std::array<uint16_t, 64> Uniform = {}; ///< 32 components of two halves
  std::optional<uint32_t> InputsGone;    ///< the word that has given them back
  std::optional<uint32_t> HelpersGone;   ///< the word that has let the helper lanes go
};

/// Something that the hardware would do wrong, or can't do.
struct Fault {
  std::string Text;
  std::string Place; ///< lines with the words that it speaks of, and who ran them
};

/// How a register came to its value.
struct HistoryStep {
  uint32_t Word = 0;
  std::string Result;
  std::vector<int> Sources; ///< earlier steps
};

class Machine {
public:
  Machine(const Program &P, Memory &Mem) : P(P), Mem(Mem) {}

  /// Runs the waves of one work-group until all their lanes have ended, or a word can't be run.
  void run(std::vector<Wave> &Group);

  /// Each once.
  std::vector<Fault> Faults;
  std::string GroupName; ///< for the reports

  /// Who stored a word of memory last; filled when IsWatching.
  struct Store {
    uint32_t Word, Invocation;
    std::string Group;
  };
  bool IsWatching = false;
  std::map<const void *, Store> Stores;
  /// Follows the values of one invocation up to its last store to this word of memory, or to its
  /// end.
  struct {
    uint32_t Invocation = ~0u;
    std::string Group;
    const void *Bytes = nullptr;
  } Watched;
  /// The steps that lead to that store, or to a register at the end; as lines for a report.
  std::string explainStore() const { return explain(StoreSources, StoreWord); }
  std::string explainRegister(unsigned Place) const;

  uint64_t StepLimit = 5000000;
  /// Prints each word with the values that it reads and writes.
  llvm::raw_ostream *Trace = nullptr;
  /// Adds up the time of each word.
  class WaveCycles *Cycles = nullptr;

private:
  using LaneList = llvm::SmallVector<Lane *, 64>;
  using RegisterName = llvm::function_ref<std::string()>; ///< only faults want it

  bool step(Wave &W); ///< false when no lane of the wave can run
  void leaveBarrier(Lane &L);
  void execute(const ISAInstruction &I, Wave &W, LaneList &Active);

  // Flow.cpp
  void executeFlow(const ISAInstruction &I, Wave &W, LaneList &Active);
  /// Dropped pixels go on for their neighbours' sake, but don't count where lanes ask each other.
  static LaneList getCounted(const LaneList &Active);
  /// Among dropped pixels alone all count, so that their loops end.
  static LaneList getVoters(const LaneList &Active);
  void checkMeetingPoint(uint32_t Target);

  // Races.cpp
  void noteShared(const void *Bytes, unsigned Size, bool IsStore);
  void learnFrom(const Wave *Other, uint64_t Step);
  void executeAlias(const ISAInstruction &I, LaneList &Active);

  // Alu.cpp
  void executeAlu(const ISAInstruction &I, Lane &L, unsigned Repeat);
  void executeElementary(const ISAInstruction &I, Lane &L, unsigned Repeat);

  // Moves.cpp
  void executeMove(const ISAInstruction &I, Wave &W, LaneList &Active);

  // MemoryAccess.cpp
  void executeMemory(const ISAInstruction &I, Wave &W, LaneList &Active);
  void accessBuffer(const ISAInstruction &I, Lane &L);
  void accessImage(const ISAInstruction &I, Lane &L, Texture &Image);
  uint32_t getSlot(const ISALdstModifiers &M, Lane &L, const ISAOperandValue &Slot, bool IsHalf);
  void accessAddress(const ISAInstruction &I, Lane &L);
  void loadVarying(const ISAInstruction &I, Lane &L);
  void loadConstants(const ISAInstruction &I, Lane &L);
  void writeConstants(const ISAInstruction &I, Lane &L);
  void updateAtomically(const ISAInstruction &I, Lane &L);
  uint8_t *findElement(const ISALdstModifiers &M, Lane &L, uint32_t Slot,
                       const ISAOperandValue &Place, bool IsHalf);
  void measureResource(const ISAInstruction &I, Lane &L);
  void shuffle(const ISAInstruction &I, Wave &W, LaneList &Active);
  void findResource(const ISAInstruction &I, Lane &L);
  void loadInstance(const ISAInstruction &I, Lane &L, uint64_t Scene);
  uint8_t *findBytes(ISASpace Space, Lane &L, uint64_t Address, unsigned Size, bool IsStore);
  uint64_t getAddress(Lane &L, const ISAAddress &A);

  // RayAccess.cpp
  void intersectRay(const ISAInstruction &I, Lane &L);
  void findLeaf(const ISAInstruction &I, Lane &L);
  std::array<uint32_t, 5> lookAtNode(uint64_t Tree, uint32_t NodeWord,
                                     const std::array<float, 8> &Packet, uint32_t Word);

  // TextureAccess.cpp
  void executeTexture(const ISAInstruction &I, Wave &W, LaneList &Active);
  void sample(const ISAInstruction &I, Lane &L);
  void samplePair(const ISAInstruction &I, Lane &L);
  void processImage(const ISAInstruction &I, Lane &L);
  void gatherRow(const ISAInstruction &I, Lane &L);
  void queryTexture(const ISAInstruction &I, Lane &L);
  void querySamples(const ISAInstruction &I, Lane &L);
  void queryLevel(const ISAInstruction &I, Wave &W, LaneList &Active);
  void exchangeInQuad(const ISAInstruction &I, Wave &W, LaneList &Active);
  void broadcastInClusters(const ISAInstruction &I, Wave &W, LaneList &Active);
  Texture &getTexture(const ISAInstruction &I, Lane &L);
  uint32_t getSamplerNumber(const ISAInstruction &I, Lane &L);
  float getSampler(const ISAInstruction &I, Lane &L);
  float getLevel(const ISAInstruction &I, Lane &L, const Texture &T);
  float getLevelOfQuad(const ISAInstruction &I, Lane &L, const Texture &T);

  //===--- Operands (Operands.cpp) ----------------------------------------===//

  /// The value as it stands in the register, with the modifiers of bits and integers undone.
  uint32_t readRaw(Lane &L, const ISASrcOperand &S, unsigned Repeat = 0, bool IsInteger = false);
  /// Shaders, other than kernels, read halves from constants of 32 bits: a float is rounded, and an
  /// integer is cut.
  uint32_t readRegister(Lane &L, ISARegisterRef Reg, bool IsHalf, bool IsInteger = false);
  float readFloat(Lane &L, const ISASrcOperand &S, unsigned Repeat = 0);
  uint32_t readInteger(Lane &L, const ISASrcOperand &S, bool IsSigned, unsigned Repeat = 0);
  bool readPredicate(Lane &L, const ISASrcOperand &S);

  /// Writes are collected, so that all repeats see the registers as they were before the word.
  void write(Lane &L, const ISADstOperand &D, uint32_t Value, unsigned Component = 0);
  void writeFloat(Lane &L, const ISADstOperand &D, double Value, bool IsHalfOperation,
                  bool IsRoundedToNearest, unsigned Component = 0);
  void writeRegister(Lane &L, ISARegisterRef Reg, bool IsHalf, uint32_t Value,
                     unsigned Component = 0);
  void commit();

  //===--- Time (Hazards.cpp) ---------------------------------------------===//

  void beginWord(Lane &L, const ISAInstruction &I);
  void endWord(Lane &L, const ISAInstruction &I);
  void noteRead(Lane &L, unsigned Place, unsigned NumHalves, RegisterName Name);
  void noteWrite(Lane &L, unsigned Place, unsigned NumHalves, RegisterName Name);
  void checkFootprint(unsigned Place, RegisterName Name);
  void noteConstantRead(Lane &L, unsigned Component, RegisterName Name);
  void noteLocalOperand(Lane &L);
  void checkAllIsDone(const LaneList &Active, llvm::StringRef What);

  /// The first half of a register among a lane's places.
  unsigned getPlace(const ISARegisterRef &Reg, bool IsHalf) const;
  std::string getName(const ISARegisterRef &Reg, bool IsHalf) const;

  /// Other: a second word that has to do with it.
  void fault(const std::string &Text, uint32_t Other = ~0u);
  std::string printWord(uint32_t Word) const;
  uint32_t getInvocation(const Lane &L) const {
    return CurrentWave->First + (&L - CurrentWave->Lanes.data());
  }

  //===--- Where values come from (History.cpp) ---------------------------===//

  bool isWatched(const Lane &L) const {
    return Watched.Invocation != ~0u && Watched.Invocation == getInvocation(L) &&
           Watched.Group == GroupName;
  }
  void beginLane(Lane &L) {
    CurrentLane = &L;
    Sources.clear();
  }
  void noteStore(Lane &L, const void *Bytes, unsigned Size);
  std::string explain(const std::vector<int> &From, uint32_t LastWord) const;
  std::vector<HistoryStep> History;
  std::vector<int> Origins; ///< for each place the step that set it, or -1
  std::vector<int> Sources; ///< of the present word
  std::vector<int> StoreSources;
  uint32_t StoreWord = ~0u;

  [[noreturn]] void cannotRun(const std::string &Why = "");

  struct PendingWrite {
    Lane *L;
    ISARegisterRef Reg;
    bool IsHalf;
    uint32_t Value;
    bool IsGap; ///< of a register without a value
    std::vector<int> Sources;
  };

  const Program &P;
  Memory &Mem;
  std::vector<PendingWrite> Pending;
  const ISAInstruction *Current = nullptr;
  bool IsCopy = false, CopiesGap = false; ///< registers may move without a value
  Wave *CurrentWave = nullptr;
  Lane *CurrentLane = nullptr;
  uint32_t CurrentWord = 0;
  unsigned CurrentRepeat = 0;
  bool IsThirdSource = false;
  bool IsReadToTheEnd = false;        ///< until the word's results are there
  bool NeedsNeighbours = false;       ///< the current word
  const LaneList *Together = nullptr; ///< the lanes that run it
  uint64_t Steps = 0;

  /// Who touched a byte of memory since the last barrier. Empty for a group of one wave.
  struct SharedByte {
    struct Access {
      const Wave *Who = nullptr;
      uint32_t Word = 0;
      bool IsAtomic = false;
      uint64_t Step = 0;
    };
    uint64_t Period = 0; ///< between two barriers
    Access Write, Read, OtherRead;
    uint8_t Written = 0; ///< what Write left there
  };
  std::unordered_map<const void *, SharedByte> SharedBytes;
  /// Up to which step the first wave knows what the second one has done.
  std::map<std::pair<const Wave *, const Wave *>, uint64_t> KnownSteps;
  uint64_t Period = 1;
  bool HasManyWaves = false, IsAtomicAccess = false;

  uint32_t LowestLate = ~0u, HighestLate = 0; ///< words among the last steps before the limit
};

/// Ends a run.
struct CannotRun {};

} // namespace zgpu::execution

#endif
