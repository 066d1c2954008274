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

#ifndef ZGPU_TESTS_EXECUTION_MACHINE_H
#define ZGPU_TESTS_EXECUTION_MACHINE_H

#include "Assembly/Disassembler/ISAInstruction.h"
#include "Assembly/ShaderObject.h"
#include "Backend/Encoding/Object/Records.h"
#include "Foundation/Chips.h"
#include <array>
#include <bitset>
#include <deque>
#include <map>
#include <string>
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
  bool HasMergedRegisters = false; ///< halves lie inside the full registers
  bool IsKernel = false;           ///< halves lie inside the full constants
  bool HasWideAddresses = false;   ///< global addresses take two registers
};

struct Texture {
  unsigned Width = 0, Height = 0, Layers = 0;
  std::vector<std::array<float, 4>> Texels;

  /// Null outside.
  std::array<float, 4> *at(int64_t X, int64_t Y, int64_t Layer);
};

/// What all waves see.
struct Memory {
  static constexpr unsigned NumConstants = 4096;
  std::array<uint32_t, NumConstants> Constants = {};
  std::bitset<NumConstants> IsConstantSet;

  std::map<unsigned, std::vector<uint32_t>> Uniforms; ///< constant buffers, by slot
  std::map<unsigned, std::vector<uint32_t>> Buffers;  ///< storage buffers
  std::map<unsigned, Texture> Textures, Images;

  /// Regions of the global address space. Each begins at the address that is its key.
  std::map<uint64_t, std::vector<uint8_t>> Global;
  std::vector<uint8_t> Local;
  std::vector<bool> IsLocalSet; ///< by byte

  /// Where local and private memory lie among generic addresses.
  static constexpr uint64_t LocalWindow = 0x10000000, PrivateWindow = 0x20000000;
  static constexpr uint64_t WindowSize = 1 << 20;
  bool IsPreambleDone = false;

  /// The bytes at a global address; null when they don't all lie in one region.
  uint8_t *findGlobal(uint64_t Address, unsigned Size);
};

/// Which part of the hardware executes a word. Their registers are protected in different ways.
enum class Unit : uint8_t { None, Alu, Efu, Tex, Memory, Flow };

/// What has to pass between an access to a register and the next one.
struct Hazard {
  Unit Writer = Unit::None;
  bool IsHalf = false;
  bool NeedsShortWait = false, NeedsLongWait = false;
  uint32_t Word = 0;
  uint64_t Cycle = 0, Order = 0;
};

struct RegisterState {
  Hazard Write;
  Hazard LateRead; ///< by a unit that takes its sources later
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
  std::array<bool, 8> Predicates = {}; ///< four, then the preamble's four

  uint32_t At = 0;
  Status State = Running;
  bool IsKilled = false;
  bool IsMasked = false; ///< between predt or predf and the next marker
  std::vector<uint32_t> Calls;
  std::vector<uint8_t> Private;
  std::vector<bool> IsPrivateSet;
  std::map<unsigned, uint16_t> Aliases; ///< what the next access reads in place of a register
  std::map<unsigned, uint32_t> Targets; ///< outputs that were sent away, by component
  std::map<unsigned, uint32_t> Inputs;  ///< interpolated values, by slot

  uint64_t Clock = 0, Order = 0, LastShortWait = 0, LastLongWait = 0, LastJoin = 0;
  std::array<RegisterState, NumPlaces> Places;
};

struct Wave {
  std::vector<Lane> Lanes;
  std::array<uint16_t, 64> Uniform = {}; ///< 32 components of two halves
};

class Machine {
public:
  Machine(const Program &P, Memory &Mem) : P(P), Mem(Mem) {}

  /// Runs the waves of one work-group until all their lanes have ended, or a word can't be run.
  void run(std::vector<Wave> &Group);

  /// Sentences, each once.
  std::vector<std::string> Faults;
  uint64_t StepLimit = 20000000;
  /// Prints each word with the values that it reads and writes.
  llvm::raw_ostream *Trace = nullptr;

private:
  using LaneList = llvm::SmallVector<Lane *, 64>;

  bool step(Wave &W); ///< false when no lane of the wave can run
  void execute(const ISAInstruction &I, Wave &W, LaneList &Active);

  // Flow.cpp
  void executeFlow(const ISAInstruction &I, Wave &W, LaneList &Active);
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
  void accessAddress(const ISAInstruction &I, Lane &L);
  void loadConstants(const ISAInstruction &I, Lane &L);
  void writeConstants(const ISAInstruction &I, Lane &L);
  void updateAtomically(const ISAInstruction &I, Lane &L);
  void shuffle(const ISAInstruction &I, Wave &W, LaneList &Active);
  uint8_t *findBytes(ISASpace Space, Lane &L, uint64_t Address, unsigned Size, bool IsStore);
  uint64_t getAddress(Lane &L, const ISAAddress &A);

  // TextureAccess.cpp
  void executeTexture(const ISAInstruction &I, Wave &W, LaneList &Active);
  void sample(const ISAInstruction &I, Lane &L);
  void queryTexture(const ISAInstruction &I, Lane &L);
  void exchangeInQuad(const ISAInstruction &I, Wave &W, LaneList &Active);
  void broadcastInClusters(const ISAInstruction &I, Wave &W, LaneList &Active);
  Texture &getTexture(const ISAInstruction &I);

  //===--- Operands (Operands.cpp) ----------------------------------------===//

  /// The value as it stands in the register, with the modifiers of bits and integers undone.
  uint32_t readRaw(Lane &L, const ISASrcOperand &S, unsigned Repeat = 0);
  uint32_t readRegister(Lane &L, ISARegisterRef Reg, bool IsHalf);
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
  void noteRead(Lane &L, unsigned Place, unsigned NumHalves, const std::string &Name);
  void noteWrite(Lane &L, unsigned Place, unsigned NumHalves, const std::string &Name);

  /// The first half of a register among a lane's places.
  unsigned getPlace(const ISARegisterRef &Reg, bool IsHalf) const;
  std::string getName(const ISARegisterRef &Reg, bool IsHalf) const;

  void fault(const std::string &Text);
  [[noreturn]] void cannotRun(const std::string &Why = "");

  struct PendingWrite {
    Lane *L;
    ISARegisterRef Reg;
    bool IsHalf;
    uint32_t Value;
  };

  const Program &P;
  Memory &Mem;
  std::vector<PendingWrite> Pending;
  const ISAInstruction *Current = nullptr;
  Wave *CurrentWave = nullptr;
  uint32_t CurrentWord = 0;
  unsigned CurrentRepeat = 0;
  bool IsThirdSource = false;
  uint64_t Steps = 0;
};

/// Ends a run.
struct CannotRun {};

} // namespace zgpu::execution

#endif
