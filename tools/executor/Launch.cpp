//===- Launch.cpp - What a driver does before and after a shader ----------===//
//
// The sections of the object say where the shader wants its constants, ids,
// arguments, attributes and varyings, and where it leaves its outputs.
//
//===----------------------------------------------------------------------===//

#include "Launch.h"
#include "../zcc/PipelineLayout.h"
#include "Cycles.h"
#include "DriverView.h"
#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>
#include <optional>

using namespace llvm;

namespace zgpu::execution {

/// Regions of global memory lie far apart, so that an access outside one hits nothing.
static constexpr uint64_t RegionDistance = 1 << 20;

static std::vector<uint32_t> getWords(const TestValues &Values) {
  std::vector<uint32_t> Words;
  for (const TestValue &Value : Values)
    Words.push_back(Value.Bits);
  return Words;
}

static Texture makeTexture(const TestImage &Image) {
  Texture T;
  T.Width = Image.Width;
  T.Height = Image.Height;
  T.Form = Image.Form;
  T.Texels.resize(Image.Values.size() / 4);
  for (size_t I = 0; I < T.Texels.size() * 4; ++I)
    T.Texels[I / 4][I % 4] = BitsToFloat(Image.Values[I].Bits);
  T.Layers = T.Texels.size() / std::max(1u, T.Width * T.Height);
  return T;
}

namespace {

class Launch {
public:
  Launch(const ShaderObject &Object, const TestCase &Test, raw_ostream *Trace,
         WaveCycles *Cycles = nullptr)
      : Object(Object), Test(Test), P(Object), M(P, Mem) {
    M.Trace = Trace;
    M.Cycles = Cycles;
  }

  std::vector<std::string> run();

  /// One value of a result. Its invocation and register are known when it is an output.
  struct ResultValue {
    std::string Place;
    size_t Index = 0;
    uint32_t Invocation = 0;
    unsigned Register = 0;
  };
  /// Says by which instructions a result came to its value.
  static std::string explain(const ShaderObject &Object, const TestCase &Test,
                             const ResultValue &Value);

  std::optional<ResultValue> FirstWrong;

  ResultValue findValue(const std::string &Place, size_t Index) const;
  void takeOutcome(Outcome &Result);

private:
  /// The word of memory with a result. Null for outputs.
  const void *findResult(const ResultValue &Value);
  void fillMemory();
  void fillConstants();
  void decideBranches();
  void fillLiterals();
  void placeTables();
  void placeVariables();
  uint64_t addRegion(std::vector<uint8_t> Bytes);
  void setConstant(uint32_t Component, uint32_t Value);
  void setHalfConstant(uint32_t Half, uint32_t Value);
  void setConstantAddress(uint32_t Component, uint64_t Address);

  void runCompute();
  void runKernel();
  struct KernelRecord {
    KernelSectionHeader Head;
    ZGPUObjKernelSymbol Kernel;
    size_t ArgumentsAt; ///< in their section
  };
  std::optional<KernelRecord> findKernel();
  using ArgumentRegisters = std::map<uint32_t, std::pair<uint32_t, bool>>; ///< value, is it a half
  ArgumentRegisters placeArguments(const KernelRecord &Record);
  std::vector<uint32_t> getArgumentWords(uint32_t Number);
  void setUpWaves(const ZGPUObjKernelSymbol &Kernel);
  void setSizeConstants(const KernelSectionHeader &Head, const uint32_t (&Size)[3]);
  void runGroups(
      const uint32_t (&Size)[3],
      function_ref<void(Wave &, Lane &, const uint32_t *Local, const uint32_t *Group)> SetIds);
  void runInvocations();

  /// Registers of 192 and more belong to the wave, and all ones or 252 stand for "absent".
  void setRegister(Wave &W, Lane &L, uint32_t Component, uint32_t Value, bool IsHalf = false);
  void setVector(Wave &W, Lane &L, uint32_t Component, const uint32_t *Values) {
    if (Component != ~0u && Component < 252)
      for (unsigned I = 0; I < 3; ++I)
        setRegister(W, L, Component + I, Values[I]);
  }
  void runInitialFetch(const ZGPU_PS_INITIAL_TEXTURE_ENTRY &Fetch, Wave &W, Lane &L);
  void deliverConstantColor(Wave &W, Lane &L);
  void setBarycentrics(Wave &W, Lane &L);
  void setSlopes(std::vector<Wave> &Waves);
  void readOutputs(const Lane &L, uint32_t Invocation);
  void checkConstantColor(const ZGPUObjSymbol &Symbol, ArrayRef<TestValue> Values);

  /// The first half of a component among a lane's registers.
  unsigned getPlace(uint32_t Component, bool IsHalf) const {
    return !IsHalf ? 2 * Component : P.HasMergedRegisters ? Component : Lane::HalfFile + Component;
  }

  void compare();
  void compareValues(const std::string &Place, const TestValues &Expected,
                     const TestValues &Actual);

  const ShaderObject &Object;
  const TestCase &Test;
  Program P;
  Memory Mem;
  Machine M;
  uint64_t NextRegion = RegionDistance;
  std::map<unsigned, uint64_t> PointerRegions; ///< of the arguments
  std::map<std::string, TestValues> Outputs;
  std::vector<bool> IsKilled;
  std::map<std::string, std::vector<std::pair<uint32_t, unsigned>>> OutputRegisters;
  const ResultValue *WatchedValue = nullptr;
  std::vector<std::string> Problems;
};

} // namespace

//===----------------------------------------------------------------------===//
// Memory and constants
//===----------------------------------------------------------------------===//

uint64_t Launch::addRegion(std::vector<uint8_t> Bytes) {
  const uint64_t Size = alignTo(Bytes.size() + 1, RegionDistance);
  // Generic pointers have local and private memory in the middle.
  constexpr uint64_t WindowsEnd = Memory::PrivateWindow + Memory::WindowSize;
  if (NextRegion < WindowsEnd && NextRegion + Size > Memory::LocalWindow)
    NextRegion = WindowsEnd;
  const uint64_t Address = NextRegion;
  NextRegion += Size;
  Mem.Global[Address] = std::move(Bytes);
  return Address;
}

void Launch::setConstant(uint32_t Component, uint32_t Value) {
  if (Component < Memory::NumConstants) {
    Mem.Constants[Component] = Value;
    Mem.IsConstantSet.set(Component);
  }
}

/// In kernels two halves share a register.
void Launch::setHalfConstant(uint32_t Half, uint32_t Value) {
  const uint32_t Component = Half / 2, Shift = 16 * (Half & 1);
  if (Component < Memory::NumConstants)
    setConstant(Component, (Mem.Constants[Component] & ~(0xFFFFu << Shift)) | (Value & 0xFFFF)
                                                                                  << Shift);
}

void Launch::fillMemory() {
  for (auto &[Slot, Values] : Test.Uniforms)
    Mem.Uniforms[Slot] = getWords(Values);
  for (auto &[Slot, Values] : Test.Buffers)
    Mem.Buffers[Slot] = getWords(Values);
  Mem.SameBuffers = Test.SameBuffers;
  for (auto [Slot, First] : Mem.SameBuffers)
    if (auto Found = Mem.Buffers.find(First); Found != Mem.Buffers.end())
      Mem.Buffers[Slot] = Found->second;
  if (P.Chip)
    Mem.describeBuffers(*P.Chip);
  for (auto &[Slot, Image] : Test.Textures)
    Mem.Textures[Slot] = makeTexture(Image);
  for (auto &[Slot, Image] : Test.Images)
    Mem.Images[Slot] = makeTexture(Image);
  Mem.Samplers = Test.Samplers;
  Mem.Scenes = Test.Scenes;
  Mem.AreScenesBound = Test.AreScenesBound;
  Mem.BufferElementBytes = Test.BufferElementBytes;
  Mem.HasRobustBuffers = Test.HasRobustBuffers;
  for (auto &[Number, Values] : Test.Pointers) {
    const std::vector<uint32_t> Words = getWords(Values);
    auto *Begin = reinterpret_cast<const uint8_t *>(Words.data());
    PointerRegions[Number] = addRegion({Begin, Begin + Words.size() * 4});
  }
  for (auto [Number, First] : Test.SameBuffers)
    if (auto Found = PointerRegions.find(First); Found != PointerRegions.end())
      PointerRegions[Number] = Found->second;
}

void Launch::setConstantAddress(uint32_t Component, uint64_t Address) {
  setConstant(Component, Address);
  if (P.HasWideAddresses)
    setConstant(Component + 1, Address >> 32);
}

/// Numbers from the shader's text. Graphics shaders have them in a buffer that the driver copies.
void Launch::fillLiterals() {
  ArrayRef<std::array<uint32_t, 4>> Buffer =
      Object.records<std::array<uint32_t, 4>>(SECT_DEF_CONST_BUF_TAB);
  constexpr uint32_t DefaultBuffer = 16, DefaultBufferOfRays = 18;
  // Long tables are read from the buffer itself.
  for (const std::array<uint32_t, 4> &Row : Buffer)
    for (uint32_t Slot : {DefaultBuffer, DefaultBufferOfRays})
      append_range(Mem.Uniforms[Slot], Row);
  for (const auto &Record : Object.records<ConstBufferDescriptor>(SECT_CONST_BUF_DESCRIPTORS)) {
    if (Record.buffer != DefaultBuffer && Record.buffer != DefaultBufferOfRays)
      continue;
    for (uint32_t I = 0; I < Record.numComponents; ++I) {
      const size_t Word = Record.byteOffset / 4 + I;
      if (Word / 4 < Buffer.size() && Record.firstRegister + I < Memory::NumConstants)
        Mem.Constants[Record.firstRegister + I] = Buffer[Word / 4][Word % 4];
    }
  }

  for (const ConstTableEntry &Entry : Object.records<ConstTableEntry>(SECT_CONST_TAB)) {
    if (!Buffer.empty()) {
      // What lies between the literals is in the buffer, too, but nobody should read it.
      if (Entry.RegIdx < Memory::NumConstants)
        Mem.IsConstantSet.set(Entry.RegIdx);
      continue;
    }
    if (!P.IsKernel || Entry.RegPrecision) {
      for (unsigned I = 0; I < 4; ++I)
        if (I == 0 || Entry.Value[I])
          setConstant(Entry.RegIdx + I, Entry.Value[I]);
      continue;
    }
    setHalfConstant(Entry.RegIdx, Entry.Value[0]);
  }
}

void Launch::fillConstants() {
  for (size_t I = 0; I != Test.Registers.size(); ++I)
    setConstant(I, Test.Registers[I].Bits);
  for (auto &[Component, Value] : Test.Constants)
    setConstant(Component, Value);
  // Parts of constant buffers that the driver copies into registers
  for (const auto &Record : Object.records<ConstBufferDescriptor>(SECT_CONST_BUF_DESCRIPTORS)) {
    auto Buffer = Mem.Uniforms.find(Record.buffer);
    if (!Record.isValid || Buffer == Mem.Uniforms.end())
      continue;
    for (uint32_t I = 0; I < Record.numComponents; ++I) {
      const size_t Word = Record.byteOffset / 4 + I;
      setConstant(Record.firstRegister + I,
                  Word < Buffer->second.size() ? Buffer->second[Word] : 0);
    }
  }
}

/// Compares constants where the shader asks the driver to: 0 asks whether a bit is set and 1
/// whether it is clear, 16 to 19 test for equality, and behind them come <, <=, > and >=, each for
/// unsigned and signed integers and for floats.
void Launch::decideBranches() {
  constexpr uint32_t FirstEquality = 16, FirstOrder = 20;
  auto Holds = [](unsigned Order, auto A, auto B) {
    return Order == 0 ? A < B : Order == 1 ? A <= B : Order == 2 ? A > B : A >= B;
  };
  // Tests give single uniforms by their registers.
  auto ReadBuffer = [&](uint32_t Slot, uint32_t Offset) {
    for (const auto &Record : Object.records<ConstBufferDescriptor>(SECT_CONST_BUF_DESCRIPTORS))
      if (Record.buffer == Slot && Offset >= Record.byteOffset &&
          Offset < Record.byteOffset + 4 * Record.numComponents)
        return Mem.Constants[Record.firstRegister + (Offset - Record.byteOffset) / 4];
    const std::vector<uint32_t> &Buffer = Mem.Uniforms[Slot];
    return Offset / 4 < Buffer.size() ? Buffer[Offset / 4] : 0;
  };
  for (const auto &[Bit, Slot, Offset, Number, Code] :
       Object.records<std::array<uint32_t, 5>>(SECT_BRANCHES)) {
    const uint32_t Value = ReadBuffer(Slot, Offset);
    const unsigned Order = (Code - FirstOrder) / 3, Type = (Code - FirstOrder) % 3;
    const float Float = BitsToFloat(Value), FloatNumber = BitsToFloat(Number);
    bool IsTaken;
    if (Code < FirstEquality)
      IsTaken = (Value >> (Number & 31) & 1) != Code;
    else if (Code < FirstOrder)
      IsTaken = (Code & 1 ? Float == FloatNumber : Value == Number) == (Code < FirstEquality + 2);
    else
      IsTaken = Type == 0   ? Holds(Order, Value, Number)
                : Type == 1 ? Holds(Order, int32_t(Value), int32_t(Number))
                            : Holds(Order, Float, FloatNumber);
    Mem.BranchConditions |= uint32_t(IsTaken) << (Bit & 31);
  }
}

/// Tables of a kernel module: the register with the address, the size in words, the words.
void Launch::placeTables() {
  const std::vector<uint8_t> &Tables = Object.sections[SECT_GLOBAL_CONST_DATA].bytes;
  for (size_t At = 0; At + 8 <= Tables.size();) {
    uint32_t Head[2];
    memcpy(Head, &Tables[At], 8);
    At += 8;
    const size_t End = std::min<size_t>(Tables.size(), At + size_t(Head[1]) * 4);
    setConstantAddress(Head[0], addRegion({Tables.begin() + At, Tables.begin() + End}));
    At = End;
  }
}

/// Variables that a program of kernels keeps in global memory. They can point to each other.
void Launch::placeVariables() {
  const std::vector<uint8_t> &Section = Object.sections[SECT_PROGRAM_VARIABLES].bytes;
  std::vector<std::pair<size_t, ProgramVariableRecord>> Variables;
  std::vector<uint64_t> Addresses;
  ProgramVariableRecord Record;
  for (size_t At = 0; At + sizeof(Record) <= Section.size(); At += Record.length) {
    memcpy(&Record, &Section[At], sizeof(Record));
    const size_t Data = At + Record.dataOffset, Size = size_t(Record.numDataWords) * 4;
    if (!Record.length || At + Record.length > Section.size() || Data + Size > Section.size()) {
      Problems.push_back("the records of the program's variables are damaged");
      return;
    }
    std::vector<uint8_t> Bytes(size_t(Record.sizeInWords) * 4);
    std::copy_n(&Section[Data], std::min(Size, Bytes.size()), Bytes.begin());
    Variables.emplace_back(At, Record);
    Addresses.push_back(addRegion(std::move(Bytes)));
    setConstantAddress(Record.addressRegister, Addresses.back());
  }
  for (size_t I = 0; I < Variables.size(); ++I)
    for (uint32_t N = 0; N < Variables[I].second.numFixups; ++N) {
      ProgramVariableFixup Fixup;
      const size_t At = Variables[I].first + Variables[I].second.fixupOffset + N * sizeof(Fixup);
      const unsigned Size = P.HasWideAddresses ? 8 : 4;
      if (At + sizeof(Fixup) <= Section.size())
        memcpy(&Fixup, &Section[At], sizeof(Fixup));
      uint8_t *Place = Mem.findGlobal(Addresses[I] + Fixup.position, Size);
      if (!Place || Fixup.target >= Addresses.size()) {
        Problems.push_back("a pointer between the program's variables has no place");
        return;
      }
      const uint64_t Address = Addresses[Fixup.target] + Fixup.offsetInTarget;
      memcpy(Place, &Address, Size);
    }
}

//===----------------------------------------------------------------------===//
// Compute
//===----------------------------------------------------------------------===//

void Launch::setRegister(Wave &W, Lane &L, uint32_t Component, uint32_t Value, bool IsHalf) {
  if (Component >= 224)
    return;
  if (Component >= 192) {
    const unsigned Half = 2 * (Component - 192);
    for (unsigned I = 0; I < 2; ++I) {
      W.Uniform[Half + I] = Value >> 16 * I;
      for (Lane &Each : W.Lanes)
        Each.IsSet.set(Lane::UniformFile + Half + I);
    }
    return;
  }
  if (IsHalf) {
    const unsigned Place = getPlace(Component, true);
    L.Registers[Place] = Value;
    L.IsSet.set(Place);
    return;
  }
  for (unsigned I = 0; I < 2; ++I) {
    L.Registers[2 * Component + I] = Value >> 16 * I;
    L.IsSet.set(2 * Component + I);
  }
}

void Launch::runGroups(
    const uint32_t (&Size)[3],
    function_ref<void(Wave &, Lane &, const uint32_t *, const uint32_t *)> SetIds) {
  const uint32_t Count = Size[0] * Size[1] * Size[2];
  if (!Count || Count > 4096) {
    Problems.push_back("the object says that a work-group has " + std::to_string(Count) +
                       " invocations");
    return;
  }
  // Two waves run at once then.
  constexpr uint32_t LargestGroup = 512;
  P.ReadsLocalInPlace &=
      Count <= LargestGroup &&
      Mem.Local.size() <= P.Chip->getUnsignedValue(ChipValue::ZV_LIMITED_LOCAL_MEM_BYTES);
  const uint32_t Rows = Test.Groups[1] / Test.RowsTogether;
  for (uint32_t Z = 0; Z < Test.Groups[2]; ++Z)
    for (uint32_t Y = 0; Y < Rows; ++Y) {
      if (Test.Progress)
        Test.Progress((double(Z) * Rows + Y) / (double(Test.Groups[2]) * Rows));
      for (uint32_t X = 0; X < Test.Groups[0] / Test.GroupsTogether; ++X) {
        const uint32_t Group[3] = {X, Y, Z};
        std::fill(Mem.Local.begin(), Mem.Local.end(), 0xCD);
        Mem.IsLocalSet.assign(Mem.Local.size(), false);
        std::vector<Wave> Waves(divideCeil(Count, P.WaveSize));
        for (uint32_t I = 0; I < Count; ++I) {
          Wave &W = Waves[I / P.WaveSize];
          if (W.Lanes.empty()) {
            W.First = I;
            W.Lanes.resize(std::min(P.WaveSize, Count - I));
          }
          Lane &L = W.Lanes[I % P.WaveSize];
          L.At = P.Entry;
          const uint32_t Local[3] = {I % Size[0], I / Size[0] % Size[1], I / Size[0] / Size[1]};
          SetIds(W, L, Local, Group);
        }
        M.GroupName = " of work-group " + std::to_string(X) + " " + std::to_string(Y) + " " +
                      std::to_string(Z);
        M.run(Waves);
        if (!M.Faults.empty())
          return;
      }
    }
}

void Launch::runCompute() {
  ArrayRef<ComputeStageRecord> Records = Object.records<ComputeStageRecord>(SECT_COMPUTE_STAGE);
  if (Records.empty()) {
    Problems.push_back("the object has no record of its work-group");
    return;
  }
  if (Test.State >= 0) {
    ArrayRef<StateRecord> States = Object.records<StateRecord>(SECT_SUBSTATES);
    if (size_t(Test.State) >= States.size()) {
      Problems.push_back("the object has no state " + std::to_string(Test.State));
      return;
    }
    const auto [First, Count] = std::make_pair(States[Test.State][0], States[Test.State][1]);
    P.Entry = First;
    // The object's own record knows one preamble only.
    constexpr uint32_t HasEarlyPreamble = 1 << 5;
    P.PreambleEnd = 0;
    if (States[Test.State][7] & HasEarlyPreamble)
      for (uint32_t Word = First; !P.PreambleEnd && Word != First + Count; ++Word)
        if (P.Code[Word].opcode == Opcode::SHPE)
          P.PreambleEnd = Word;
  }
  ComputeStageRecord R = Records[0];
  R.workGroupSize[0] *= Test.GroupsTogether;
  R.workGroupSize[1] *= Test.RowsTogether;
  Mem.Local.resize(R.localMemoryBytes * Test.GroupsTogether * Test.RowsTogether);
  runGroups(R.workGroupSize, [&](Wave &W, Lane &L, const uint32_t *Local, const uint32_t *Group) {
    uint32_t First[3];
    for (unsigned I = 0; I < 3; ++I)
      First[I] = Group[I] * R.workGroupSize[I];
    setVector(W, L, R.groupOffset, First);
    setVector(W, L, R.groupId, Group);
    setVector(W, L, R.localId, Local);
    setVector(W, L, R.localSize, R.workGroupSize);
    setVector(W, L, R.numGroups, Test.Groups);
    if (R.localLinearId < 252)
      setRegister(W, L, R.localLinearId,
                  (Local[2] * R.workGroupSize[1] + Local[1]) * R.workGroupSize[0] + Local[0]);
  });
}

/// The records of the test's kernel; none, with a problem, when the object doesn't have it.
std::optional<Launch::KernelRecord> Launch::findKernel() {
  const std::vector<uint8_t> &Section = Object.sections[SECT_KERNELS].bytes;
  KernelRecord Record;
  ZGPUObjKernelSymbol &Kernel = Record.Kernel;
  if (Section.size() < sizeof(Record.Head)) {
    Problems.push_back("the object has no kernels");
    return std::nullopt;
  }
  memcpy(&Record.Head, Section.data(), sizeof(Record.Head));
  for (size_t At = sizeof(Record.Head);; At += Kernel.length) {
    if (At + sizeof(Kernel) > Section.size()) {
      Problems.push_back("the object has no kernel " + Test.Kernel);
      return std::nullopt;
    }
    memcpy(&Kernel, &Section[At], sizeof(Kernel));
    const size_t Name = At + sizeof(Kernel);
    if (Name + Kernel.nameLength > Section.size() || !Kernel.length) {
      Problems.push_back("the records of the kernels are damaged");
      return std::nullopt;
    }
    const StringRef Text(reinterpret_cast<const char *>(&Section[Name]), Kernel.nameLength);
    if (Text.take_until([](char C) { return !C; }) == Test.Kernel) {
      Record.ArgumentsAt = At + Kernel.argumentOffset;
      return Record;
    }
  }
}

/// The address of its memory, or the value that the test gives.
std::vector<uint32_t> Launch::getArgumentWords(uint32_t Number) {
  if (auto Pointer = PointerRegions.find(Number); Pointer != PointerRegions.end())
    return {uint32_t(Pointer->second), uint32_t(Pointer->second >> 32)};
  if (auto Value = Test.Arguments.find(Number); Value != Test.Arguments.end())
    return getWords(Value->second);
  return {};
}

/// Puts arguments into constants. Those that the kernel wants in registers are returned.
Launch::ArgumentRegisters Launch::placeArguments(const KernelRecord &Record) {
  const std::vector<uint8_t> &Section = Object.sections[SECT_KERNELS].bytes;
  ArgumentRegisters Registers;
  size_t At = Record.ArgumentsAt;
  for (uint32_t I = 0; I < Record.Kernel.numArguments; ++I) {
    ZGPUObjKernelArgSymbol Argument;
    if (At + sizeof(Argument) > Section.size())
      break;
    memcpy(&Argument, &Section[At], sizeof(Argument));
    At += Argument.length;
    std::vector<uint32_t> Words = getArgumentWords(Argument.ArgIdx);
    constexpr uint32_t ContentInConstants = 2, StructureByValue = 11;
    if (Argument.placementFlags == ContentInConstants && PointerRegions.count(Argument.ArgIdx)) {
      const std::vector<uint8_t> &Bytes = Mem.Global[PointerRegions[Argument.ArgIdx]];
      for (uint32_t N = 0; N != Bytes.size() / 4; ++N)
        setConstant(Argument.secondRegister + N, support::endian::read32le(&Bytes[4 * N]));
    }
    const bool IsHalf =
        Argument.placementClass == SymbolInHalfConst || Argument.placementClass == SymbolInHalfGPR;
    // Of a structure, the kernel gets the address.
    const uint32_t Bits = Argument.kind == StructureByValue ? 32 : Argument.sizeInBits;
    Words.resize(std::max(1u, Bits / 32));
    for (uint32_t N = 0; N < std::max(1u, Bits / (IsHalf ? 16 : 32)); ++N) {
      const uint32_t Word = IsHalf ? Words[N / 2] >> N % 2 * 16 & 0xFFFF : Words[N];
      if (Argument.placementClass == SymbolInConst)
        setConstant(Argument.placement + N, Word);
      else if (Argument.placementClass == SymbolInHalfConst)
        setHalfConstant(Argument.placement + N, Word);
      else if (Argument.placementClass == SymbolInGPR || IsHalf)
        Registers[Argument.placement + N] = {Word, IsHalf};
    }
  }
  return Registers;
}

void Launch::setUpWaves(const ZGPUObjKernelSymbol &Kernel) {
  P.Entry = Kernel.entry;
  P.FullRegisters = Kernel.fullRegs;
  P.HalfRegisters = Kernel.halfRegs;
  P.StackSize = Kernel.stackSize;
  constexpr uint32_t BroadcastsLocalMemory = 1 << 10;
  P.ReadsLocalInPlace = Kernel.flagsB & BroadcastsLocalMemory;
  // 8 stands for single waves, 16 for double ones.
  P.WaveSize = P.SingleWaveSize * (Kernel.waveSize == 16 ? 2 : 1);
  auto SetWaveConstant = [&](uint32_t Component, uint32_t Value) {
    if (Component && Component != ~0u)
      setConstant(Component, Value);
  };
  SetWaveConstant(Kernel.log2OfWaveSize, Log2_32(P.WaveSize));
  SetWaveConstant(Kernel.waveSizeMinusOne, P.WaveSize - 1);
  Mem.Local.resize(Kernel.localMemoryBytes);
}

/// How large the launch is, and where the windows of local and private memory lie.
void Launch::setSizeConstants(const KernelSectionHeader &Head, const uint32_t (&Size)[3]) {
  uint32_t Whole[3], Zero[3] = {};
  for (unsigned I = 0; I < 3; ++I)
    Whole[I] = Size[I] * Test.Groups[I];
  auto SetConstants = [&](uint32_t Component, const uint32_t *Values) {
    if (Component != ~0u)
      for (unsigned I = 0; I < 3; ++I)
        setConstant(Component + I, Values[I]);
  };
  SetConstants(Head.dividedGlobalSize, Whole);
  SetConstants(Head.combinedGlobalSize, Whole);
  SetConstants(Head.dividedGlobalOffset, Zero);
  SetConstants(Head.combinedGlobalOffset, Zero);
  SetConstants(Head.combinedNumGroups, Test.Groups);
  SetConstants(Head.dividedNumGroups, Test.Groups);
  SetConstants(Head.groupIdOffset, Zero);
  SetConstants(Head.enqueuedLocalSize, Size);
  const std::pair<uint32_t, uint64_t> Windows[] = {
      {Head.localMemBase, Memory::LocalWindow},
      {Head.localMemEnd, Memory::LocalWindow + Memory::WindowSize},
      {Head.privateMemBase, Memory::PrivateWindow},
      {Head.privateMemEnd, Memory::PrivateWindow + Memory::WindowSize}};
  for (auto [Component, Address] : Windows)
    setConstantAddress(Component, Address);
  // Local memory that the chip has no room for: a slice for each processor.
  constexpr size_t SliceBytes = 36864;
  if (Head.scratchLM != ~0u)
    setConstantAddress(Head.scratchLM,
                       addRegion(std::vector<uint8_t>(SliceBytes * (Memory::Processor + 1), 0xCD)));
  constexpr uint32_t Dimensions = 3;
  if (Head.workDim != ~0u)
    setConstant(Head.workDim, Dimensions);
}

void Launch::runKernel() {
  const std::optional<KernelRecord> Record = findKernel();
  if (!Record)
    return;
  const KernelSectionHeader &Head = Record->Head;
  const ArgumentRegisters Arguments = placeArguments(*Record);
  // The test gives the number of work-groups; a kernel without a size of its own has one invocation
  // in each.
  uint32_t Size[3];
  for (unsigned I = 0; I < 3; ++I)
    Size[I] = std::max(1u, Record->Kernel.workGroupSize[I]);
  setUpWaves(Record->Kernel);
  setSizeConstants(Head, Size);

  runGroups(Size, [&](Wave &W, Lane &L, const uint32_t *Local, const uint32_t *Group) {
    uint32_t First[3];
    for (unsigned I = 0; I < 3; ++I)
      First[I] = Group[I] * Size[I];
    setVector(W, L, Head.localId, Local);
    setVector(W, L, Head.localOffset, First);
    setVector(W, L, Head.dividedGroupId, Group);
    setVector(W, L, Head.localSize, Size);
    if (Head.localLinearId && Head.localLinearId < 252) // 0: nobody asks for it
      setRegister(W, L, Head.localLinearId, (Local[2] * Size[1] + Local[1]) * Size[0] + Local[0]);
    for (auto &[Register, Value] : Arguments)
      setRegister(W, L, Register, Value.first, Value.second);
  });
}

//===----------------------------------------------------------------------===//
// Vertices and pixels
//===----------------------------------------------------------------------===//

/// The register of each of the symbol's components, or the slot of each that is interpolated. They
/// follow each other, from one register into the next.
static SmallVector<uint32_t, 4> getComponents(const ZGPUObjSymbol &Symbol) {
  const bool IsInterpolated = Symbol.registerClass == SymbolIsInterpolated;
  const uint32_t First =
      IsInterpolated ? Symbol.firstRegister : 4 * Symbol.firstRegister + Symbol.swizzle[0];
  SmallVector<uint32_t, 4> Components;
  for (unsigned I = 0; I < std::min(4u, std::max(1u, Symbol.numComponents)); ++I)
    if (IsInterpolated || Symbol.swizzle[I] < 4)
      Components.push_back(First + I);
  return Components;
}

/// Interpolates or fetches a texel before the shader's first word.
void Launch::runInitialFetch(const ZGPU_PS_INITIAL_TEXTURE_ENTRY &Fetch, Wave &W, Lane &L) {
  const bool IsPair = Fetch.opcode == InitialFetch::PI2Color,
             Interpolates = IsPair || Fetch.opcode == InitialFetch::PI2GPR;
  ArrayRef<ZGPU_PS_INITIAL_TEXTURE_DATA> Common =
      Object.records<ZGPU_PS_INITIAL_TEXTURE_DATA>(SECT_INITIAL_TEXTURE_DATA);
  std::array<float, 4> Values = {};
  if (Interpolates) {
    for (unsigned N = 0; N < 4; ++N)
      Values[N] = BitsToFloat(L.Inputs[Fetch.uvRegister + N]);
  } else {
    const bool IsOfSet = Fetch.Flags & ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_Bindless;
    auto GetNumber = [IsOfSet](uint32_t ID, uint32_t Place) {
      return IsOfSet ? PipelineLayout::getDescriptor(ID, Place) : ID;
    };
    const uint32_t Number = GetNumber(Fetch.textureID, Fetch.textureExtra);
    auto Found = Mem.Textures.find(Number);
    if (Found == Mem.Textures.end() ||
        (Fetch.Flags & ~ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_Bindless)) {
      Problems.push_back("the fetch before the shader needs texture " + std::to_string(Number) +
                         ", which the test doesn't have");
      return;
    }
    Texture &T = Found->second;
    auto Sampler = Mem.Samplers.find(GetNumber(Fetch.samplerID, Fetch.samplerExtra));
    const float Added = Sampler == Mem.Samplers.end() ? 0 : Sampler->second;
    auto Place = [&](uint32_t Slot, unsigned Size) {
      return std::clamp<int64_t>(std::floor(BitsToFloat(L.Inputs[Slot]) * Size), 0, Size - 1);
    };
    int64_t Layer = 0;
    if (Fetch.opcode == InitialFetch::SampleA)
      Layer = std::floor(BitsToFloat(Mem.Constants[4 * Common[0].thirdCoordSlot]));
    const std::array<float, 4> Texel =
        *T.at(Place(Fetch.uvRegister, T.Width), Place(Fetch.uvRegister + 1, T.Height),
              std::clamp<int64_t>(Layer, 0, T.Layers - 1));
    for (unsigned N = 0; N < 4; ++N) {
      const uint32_t From = Fetch.swizzles >> 3 * N & 7, Factor = Fetch.swizzles >> 3 * (N + 4) & 7;
      Values[N] = From < 4 ? Texel[From] + Added : From == 5;
      if (Fetch.constMulTexEnable)
        Values[N] *= Factor >= 4 ? Factor == 5
                                 : BitsToFloat(Mem.Constants[4 * Common[0].constSlot + Factor]);
    }
  }
  const bool IsHalf = !(Fetch.precision & 1);
  auto GetHalf = [](float Value) {
    const uint32_t Bits = FloatToBits(Value);
    // The texture's format says that it has integers, but a test gives only their bits.
    const bool IsInteger = Bits >> 23 == 0 || Bits >> 16 == 0xFFFF;
    return IsInteger ? Bits & 0xFFFF : makeHalf(RoundTowardZero, Value).Bits;
  };
  // Of a pair, the second one says where the third component goes, and writes two from there on.
  const uint32_t Mask = IsPair && Fetch.destMask == 12 ? 3 : Fetch.destMask;
  for (unsigned N = 0; N < 4; ++N)
    if (Mask >> N & 1) {
      const uint32_t Component = Fetch.destRegID + N;
      setRegister(W, L, Component, IsHalf ? GetHalf(Values[N]) : FloatToBits(Values[N]), IsHalf);
      if (Interpolates)
        continue; // there before the first word, like all inputs
      const unsigned Place = getPlace(Component, IsHalf);
      for (unsigned Half = 0; Half < (IsHalf ? 1 : 2); ++Half) {
        Hazard &Write = L.Places[Place + Half].Write;
        Write.Writer = Unit::Tex;
        Write.NeedsLongWait = true;
        Write.Word = Hazard::BeforeShader;
      }
    }
}

/// The hardware writes a row of constants to the first output.
void Launch::deliverConstantColor(Wave &W, Lane &L) {
  for (const auto &Common :
       Object.records<ZGPU_PS_INITIAL_TEXTURE_DATA>(SECT_INITIAL_TEXTURE_DATA)) {
    if (!(Common.flags & InitialConstColor))
      continue;
    const ZGPUObjSymbol &Output = Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS).front();
    const bool IsHalf = Output.registerClass == SymbolInHalfGPR;
    const SmallVector<uint32_t, 4> Components = getComponents(Output);
    for (unsigned N = 0; N < Components.size(); ++N) {
      const uint32_t Value = Mem.Constants[4 * Common.constSlot + N];
      setRegister(W, L, Components[N],
                  IsHalf ? makeHalf(RoundTowardZero, BitsToFloat(Value)).Bits : Value, IsHalf);
    }
  }
}

/// Coordinates for the middle of the pixel, for the middle of what is covered, and for the sample.
void Launch::setBarycentrics(Wave &W, Lane &L) {
  static constexpr float Offsets[3][2] = {{0, 0}, {0.25f, 0.125f}, {-0.125f, -0.375f}};
  for (const ZGPUObjSymbol &Symbol : Object.records<ZGPUObjSymbol>(SECT_SPECIAL_INPUT_SYMBOLS)) {
    unsigned Kind = 0; // each with perspective and without
    if (Symbol.getName().startswith("ij "))
      Symbol.getName().drop_front(3).getAsInteger(10, Kind);
    const SmallVector<uint32_t, 4> Components = getComponents(Symbol);
    const bool IsHalf = Symbol.registerClass == SymbolInHalfGPR;
    for (unsigned N = 0; N < std::min<size_t>(2, Components.size()); ++N)
      if (Symbol.registerClass <= SymbolInHalfGPR)
        setRegister(W, L, Components[N], FloatToBits(L.Pixel[N] + Offsets[Kind / 2 % 3][N]),
                    IsHalf);
  }
}

/// Four pixels that follow one another are a quad: what they don't share changes between them. Of
/// inputs that are read at the corners of the triangle, each pixel has one.
void Launch::setSlopes(std::vector<Wave> &Waves) {
  for (Wave &W : Waves)
    for (size_t I = 0; I + 3 < W.Lanes.size(); I += 4)
      for (const auto &[Slot, Bits] : W.Lanes[I].Inputs) {
        const float Here = BitsToFloat(Bits);
        const std::array<float, 2> Slope = {BitsToFloat(W.Lanes[I + 1].Inputs[Slot]) - Here,
                                            BitsToFloat(W.Lanes[I + 2].Inputs[Slot]) - Here};
        std::array<uint32_t, 3> Corners;
        for (size_t N = 0; N < 3; ++N)
          Corners[N] = W.Lanes[I + N].Inputs[Slot];
        for (size_t N = 0; N < 4; ++N) {
          W.Lanes[I + N].Slopes[Slot] = Slope;
          if (W.Lanes[I + N].Corners.count(Slot))
            W.Lanes[I + N].Corners[Slot] = Corners;
        }
      }
}

void Launch::runInvocations() {
  Mem.Local = Test.Memory.Local;
  Mem.IsLocalSet = Test.Memory.IsLocalSet;
  ArrayRef<ZGPUObjSymbol> Inputs = Object.records<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS);
  size_t Count = Test.NumInvocations;
  for (const ZGPUObjSymbol &Symbol : Inputs) {
    auto Values = Test.Inputs.find(Symbol.getName().str());
    if (!Test.NumInvocations && Values != Test.Inputs.end())
      Count = std::max<size_t>(Count, Values->second.size() / std::max(1u, Symbol.numComponents));
  }
  if (!Count)
    Count = 1;

  const size_t InWave = std::max<size_t>(1, P.WaveSize / Test.PatchSize) * Test.PatchSize;
  std::vector<Wave> Waves(divideCeil(Count, InWave));
  for (size_t I = 0; I < Count; ++I) {
    Wave &W = Waves[I / InWave];
    if (W.Lanes.empty()) {
      W.First = I;
      W.Lanes.resize(std::min<size_t>(InWave, Count - I));
    }
    Lane &L = W.Lanes[I % InWave];
    L.At = P.Entry;
    L.Pixel = getPixelInTriangle(I);
    setBarycentrics(W, L);
    for (const ZGPUObjSymbol &Symbol : Inputs) {
      auto Values = Test.Inputs.find(Symbol.getName().str());
      if (Values == Test.Inputs.end())
        continue;
      const SmallVector<uint32_t, 4> Components = getComponents(Symbol);
      for (size_t N = 0; N < Components.size(); ++N) {
        const size_t Place = I * Symbol.numComponents + N;
        if (Place >= Values->second.size())
          break;
        const TestValue &Value = Values->second[Place];
        const bool IsHalf = Symbol.registerClass == SymbolInHalfGPR;
        const uint32_t Bits = IsHalf && Value.IsFloat
                                  ? makeHalf(RoundNearestEven, BitsToFloat(Value.Bits)).Bits
                                  : Value.Bits;
        constexpr uint32_t AtCorners = 1 << 3;
        if (Symbol.registerClass == SymbolIsInterpolated) {
          L.Inputs[Components[N]] = Value.Bits;
          if (Symbol.flags & AtCorners)
            L.Corners[Components[N]].fill(Value.Bits);
        } else {
          setRegister(W, L, Components[N], Bits, IsHalf);
        }
      }
    }
    for (const auto &Fetch : Object.records<ZGPU_PS_INITIAL_TEXTURE_ENTRY>(SECT_INITIAL_TEXTURES))
      runInitialFetch(Fetch, W, L);
    deliverConstantColor(W, L);
  }
  setSlopes(Waves);
  if (Count <= 4) // a dropped pixel ends, but may first go through 1,000 rounds of long loops
    M.StepLimit *= 10;
  M.run(Waves);
  for (Wave &W : Waves)
    for (Lane &L : W.Lanes)
      readOutputs(L, W.First + (&L - W.Lanes.data()));
}

/// The object can say that a colour is the same for all pixels. A driver may trust it and not run
/// the shader at all, so it must be what the shader writes.
void Launch::checkConstantColor(const ZGPUObjSymbol &Symbol, ArrayRef<TestValue> Values) {
  const uint32_t Location = Symbol.location & PlaceMask;
  for (const auto &Record : Object.records<std::array<uint32_t, 5>>(SECT_CONST_COLOR_OUTPUTS)) {
    if (Record[0] != Location || Symbol.type)
      continue;
    for (size_t N = 0; N < Values.size(); ++N)
      if (Record[1 + N] != Values[N].Bits)
        Problems.push_back("the object says that component " + std::to_string(N) + " of " +
                           Symbol.getName().str() + " is always " +
                           printValue({Record[1 + N], Values[N].IsFloat}) +
                           ", but the shader writes " + printValue(Values[N]));
  }
}

void Launch::readOutputs(const Lane &L, uint32_t Invocation) {
  IsKilled.push_back(L.IsKilled);
  for (const ZGPUObjSymbol &Symbol : Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS)) {
    const std::string Name = Symbol.getName().str();
    TestValues &Values = Outputs[Name];
    if (L.IsKilled) {
      Values.push_back({0, false, true});
      OutputRegisters[Name].push_back({Invocation, 0});
      continue;
    }
    const bool IsHalf = Symbol.registerClass == SymbolInHalfGPR;
    const bool IsInteger = Symbol.dataFormat == FormatUInt16 || Symbol.dataFormat == FormatInt16 ||
                           Symbol.dataFormat == FormatUInt32 || Symbol.dataFormat == FormatInt32;
    const SmallVector<uint32_t, 4> Components = getComponents(Symbol);
    for (unsigned N = 0; N < Components.size(); ++N) {
      const unsigned Place = getPlace(Components[N], IsHalf);
      uint32_t Bits;
      if (Symbol.aliasMask >> N & 1) {
        auto Target = Mem.Targets.find((Symbol.location & PlaceMask) * 4 + N);
        if (Target == Mem.Targets.end()) {
          Problems.push_back("the shader never sends " + Name + " away");
          return;
        }
        Bits = Target->second;
      } else if (Place + 1 >= Lane::NumHalves || !L.IsSet[Place]) {
        Problems.push_back("the shader never writes " + Name);
        return;
      } else {
        Bits = L.Registers[Place] | (IsHalf ? 0 : uint32_t(L.Registers[Place + 1]) << 16);
      }
      if (IsHalf)
        Bits = !IsInteger                         ? FloatToBits(halfBitsToFloat(Bits))
               : Symbol.dataFormat == FormatInt16 ? int16_t(Bits)
                                                  : Bits;
      Values.push_back({Bits, !IsInteger, false});
      OutputRegisters[Name].push_back({Invocation, Place});
    }
    checkConstantColor(Symbol, makeArrayRef(Values).take_back(Components.size()));
  }
}

//===----------------------------------------------------------------------===//
// Results
//===----------------------------------------------------------------------===//

std::string printValue(const TestValue &Value) {
  if (Value.IsDropped)
    return "dropped";
  std::string Text;
  raw_string_ostream OS(Text);
  Value.IsFloat ? OS << format("%.9g", BitsToFloat(Value.Bits)) : OS << int32_t(Value.Bits);
  return OS.str();
}

Launch::ResultValue Launch::findValue(const std::string &Place, size_t Index) const {
  ResultValue Value = {Place, Index};
  auto Registers = OutputRegisters.find(Place);
  if (Registers != OutputRegisters.end() && Index < Registers->second.size())
    std::tie(Value.Invocation, Value.Register) = Registers->second[Index];
  return Value;
}

void Launch::takeOutcome(Outcome &Result) {
  Result.Outputs = std::move(Outputs);
  Result.IsKilled = std::move(IsKilled);
  Result.Buffers = std::move(Mem.Buffers);
  for (auto &[Slot, Image] : Mem.Images)
    Result.Images[Slot] = std::move(Image.Texels);
  Result.Memory.Local = std::move(Mem.Local);
  Result.Memory.IsLocalSet = std::move(Mem.IsLocalSet);
  for (auto &[Address, Bytes] : Test.Memory.Global)
    Result.Memory.Global[Address] = std::move(Mem.Global[Address]);
}

void Launch::compareValues(const std::string &Place, const TestValues &Expected,
                           const TestValues &Actual) {
  if (Expected.size() != Actual.size()) {
    Problems.push_back("result " + Place + " has " + std::to_string(Actual.size()) +
                       " values, should have " + std::to_string(Expected.size()));
    return;
  }
  unsigned NumWrong = 0;
  for (size_t I = 0; I < Expected.size(); ++I) {
    const TestValue &Right = Expected[I];
    TestValue Value = Actual[I];
    if (!Value.IsDropped)
      Value.IsFloat = Right.IsFloat;
    // Elementary functions differ from this machine's in their last digits.
    if (Right.IsDropped == Value.IsDropped &&
        (Right.IsFloat ? isNear(BitsToFloat(Value.Bits), BitsToFloat(Right.Bits))
                       : Right.Bits == Value.Bits))
      continue;
    if (!FirstWrong)
      FirstWrong = findValue(Place, I);
    if (++NumWrong <= 4)
      Problems.push_back("result " + Place + ", value " + std::to_string(I) + " is " +
                         printValue(Value) + ", should be " + printValue(Right));
  }
  if (NumWrong > 4)
    Problems.push_back("result " + Place + " has " + std::to_string(NumWrong) + " wrong values");
}

void Launch::compare() {
  for (auto &[Place, Expected] : Test.Results) {
    unsigned Number;
    if (StringRef(Place).getAsInteger(10, Number)) {
      compareValues(Place, Expected, Outputs[Place]);
      continue;
    }
    TestValues Actual;
    if (auto Pointer = PointerRegions.find(Number); Pointer != PointerRegions.end()) {
      const std::vector<uint8_t> &Bytes = Mem.Global[Pointer->second];
      for (size_t I = 0; I + 4 <= Bytes.size(); I += 4) {
        uint32_t Word;
        memcpy(&Word, &Bytes[I], 4);
        Actual.push_back({Word});
      }
    } else if (auto Image = Mem.Images.find(Number); Image != Mem.Images.end()) {
      for (const std::array<float, 4> &Texel : Image->second.Texels)
        for (float Value : Texel)
          Actual.push_back({FloatToBits(Value)});
    } else {
      for (uint32_t Word : Mem.Buffers[Number])
        Actual.push_back({Word});
    }
    compareValues(Place, Expected, Actual);
  }
}

const void *Launch::findResult(const ResultValue &Value) {
  unsigned Number;
  if (StringRef(Value.Place).getAsInteger(10, Number))
    return nullptr;
  if (auto Pointer = PointerRegions.find(Number); Pointer != PointerRegions.end())
    return Mem.findGlobal(Pointer->second + 4 * Value.Index, 4);
  if (auto Image = Mem.Images.find(Number); Image != Mem.Images.end())
    return &Image->second.Texels[Value.Index / 4][Value.Index % 4];
  return &(*Mem.findBuffer(Number))[Value.Index];
}

/// Runs the shader twice more: to see who stored the value, and to watch that invocation.
std::string Launch::explain(const ShaderObject &Object, const TestCase &Test,
                            const ResultValue &Value) {
  Launch Watch(Object, Test, nullptr);
  Watch.WatchedValue = &Value;
  std::string Group;
  uint32_t Invocation = Value.Invocation;
  const bool IsInMemory = isDigit(Value.Place[0]);
  if (IsInMemory) {
    Launch Search(Object, Test, nullptr);
    Search.M.IsWatching = true;
    Search.run();
    auto Store = Search.M.Stores.find(Search.findResult(Value));
    if (Store == Search.M.Stores.end())
      return "\n       no invocation stored it";
    Group = Store->second.Group;
    Invocation = Store->second.Invocation;
  }
  Watch.M.Watched.Invocation = Invocation;
  Watch.M.Watched.Group = Group;
  Watch.run();
  return "\n       it comes from invocation " + std::to_string(Invocation) + Group + ":" +
         (IsInMemory ? Watch.M.explainStore() : Watch.M.explainRegister(Value.Register));
}

std::vector<std::string> Launch::run() {
  fillMemory();
  fillLiterals();
  fillConstants();
  decideBranches();
  placeTables();
  placeVariables();
  Mem.AllowsUnset = Test.ReadsUnsetVariables;
  Mem.Global.insert(Test.Memory.Global.begin(), Test.Memory.Global.end());
  if (WatchedValue)
    M.Watched.Bytes = findResult(*WatchedValue);
  if (P.IsKernel)
    runKernel();
  else if (Object.header.shaderType == uint32_t(ObjectShaderType::Compute) || Test.State >= 0)
    runCompute();
  else
    runInvocations();
  for (const Fault &F : M.Faults)
    Problems.push_back(F.Text + F.Place);
  for (auto [Slot, First] : Mem.SameBuffers)
    if (auto Found = Mem.Buffers.find(First); Found != Mem.Buffers.end())
      Mem.Buffers[Slot] = Found->second;
  compare();
  return Problems;
}

Outcome runObject(const ShaderObject &Object, const TestCase &Test, raw_ostream *Trace,
                  WaveCycles *Cycles) {
  Launch First(Object, Test, Trace, Cycles);
  Outcome Result;
  Result.Problems = First.run();
  if (First.FirstWrong)
    Result.Problems.push_back("result " + First.FirstWrong->Place + ", value " +
                              std::to_string(First.FirstWrong->Index) +
                              " is wrong:" + Launch::explain(Object, Test, *First.FirstWrong));
  First.takeOutcome(Result);
  return Result;
}

Outcome runTest(StringRef Bytes, const TestCase &Test, raw_ostream *Trace, WaveCycles *Cycles) {
  if (!Test.Error.empty())
    return {{Test.Error}, {}, {}, {}, {}, {}};
  if (Test.Results.empty())
    return {{"the file says no result"}, {}, {}, {}, {}, {}};
  ShaderObject Object;
  if (!readShaderObject(Bytes, Object))
    return {{"the shader object is damaged"}, {}, {}, {}, {}, {}};
  return runObject(Object, Test, Trace, Cycles);
}

} // namespace zgpu::execution
