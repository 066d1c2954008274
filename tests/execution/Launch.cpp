//===- Launch.cpp - What a driver does before and after a shader ----------===//
//
// The sections of the object say where the shader wants its constants, ids,
// arguments, attributes and varyings, and where it leaves its outputs.
//
//===----------------------------------------------------------------------===//

#include "Launch.h"
#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {

/// Regions of global memory lie far apart, so that an access outside one hits nothing.
static constexpr uint64_t RegionDistance = 1 << 24;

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
  T.Texels.resize(Image.Values.size() / 4);
  for (size_t I = 0; I < T.Texels.size() * 4; ++I)
    T.Texels[I / 4][I % 4] = BitsToFloat(Image.Values[I].Bits);
  T.Layers = T.Texels.size() / std::max(1u, T.Width * T.Height);
  return T;
}

namespace {

class Launch {
public:
  Launch(const ShaderObject &Object, const TestCase &Test, raw_ostream *Trace)
      : Object(Object), Test(Test), P(Object), M(P, Mem) {
    M.Trace = Trace;
  }

  std::vector<std::string> run();

private:
  void fillMemory();
  void fillConstants();
  uint64_t addRegion(std::vector<uint8_t> Bytes);
  void setConstant(uint32_t Component, uint32_t Value);
  void setHalfConstant(uint32_t Half, uint32_t Value);

  void runCompute();
  void runKernel();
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
  void readOutputs(const Lane &L);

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
  std::vector<std::string> Problems;
};

} // namespace

//===----------------------------------------------------------------------===//
// Memory and constants
//===----------------------------------------------------------------------===//

uint64_t Launch::addRegion(std::vector<uint8_t> Bytes) {
  const uint64_t Address = NextRegion;
  NextRegion += alignTo(Bytes.size() + 1, RegionDistance);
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
    setConstant(Component, (Mem.Constants[Component] & ~(0xFFFFu << Shift)) |
                               (Value & 0xFFFF) << Shift);
}

void Launch::fillMemory() {
  for (auto &[Slot, Values] : Test.Uniforms)
    Mem.Uniforms[Slot] = getWords(Values);
  for (auto &[Slot, Values] : Test.Buffers)
    Mem.Buffers[Slot] = getWords(Values);
  for (auto &[Slot, Image] : Test.Textures)
    Mem.Textures[Slot] = makeTexture(Image);
  for (auto &[Slot, Image] : Test.Images)
    Mem.Images[Slot] = makeTexture(Image);
  for (auto &[Number, Values] : Test.Pointers) {
    const std::vector<uint32_t> Words = getWords(Values);
    auto *Begin = reinterpret_cast<const uint8_t *>(Words.data());
    PointerRegions[Number] = addRegion({Begin, Begin + Words.size() * 4});
  }
}

void Launch::fillConstants() {
  for (const ConstTableEntry &Entry : Object.records<ConstTableEntry>(SECT_CONST_TAB)) {
    if (!P.IsKernel || Entry.RegPrecision) {
      for (unsigned I = 0; I < 4; ++I)
        if (I == 0 || Entry.Value[I])
          setConstant(Entry.RegIdx + I, Entry.Value[I]);
      continue;
    }
    setHalfConstant(Entry.RegIdx, Entry.Value[0]);
  }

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

  // Tables of a kernel module: the register with the address, the size in words, the words
  const std::vector<uint8_t> &Tables = Object.sections[SECT_GLOBAL_CONST_DATA].bytes;
  for (size_t At = 0; At + 8 <= Tables.size();) {
    uint32_t Head[2];
    memcpy(Head, &Tables[At], 8);
    At += 8;
    const size_t End = std::min<size_t>(Tables.size(), At + size_t(Head[1]) * 4);
    const uint64_t Address = addRegion({Tables.begin() + At, Tables.begin() + End});
    setConstant(Head[0], Address);
    if (P.HasWideAddresses)
      setConstant(Head[0] + 1, Address >> 32);
    At = End;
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
    const unsigned Place = P.HasMergedRegisters ? Component : Lane::HalfFile + Component;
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
  for (uint32_t Z = 0; Z < Test.Groups[2]; ++Z)
    for (uint32_t Y = 0; Y < Test.Groups[1]; ++Y)
      for (uint32_t X = 0; X < Test.Groups[0]; ++X) {
        const uint32_t Group[3] = {X, Y, Z};
        std::fill(Mem.Local.begin(), Mem.Local.end(), 0xCD);
        Mem.IsLocalSet.assign(Mem.Local.size(), false);
        std::vector<Wave> Waves(divideCeil(Count, P.WaveSize));
        for (uint32_t I = 0; I < Count; ++I) {
          Wave &W = Waves[I / P.WaveSize];
          if (W.Lanes.empty())
            W.Lanes.resize(std::min(P.WaveSize, Count - I));
          Lane &L = W.Lanes[I % P.WaveSize];
          L.At = P.Entry;
          const uint32_t Local[3] = {I % Size[0], I / Size[0] % Size[1], I / Size[0] / Size[1]};
          SetIds(W, L, Local, Group);
        }
        M.run(Waves);
        if (!M.Faults.empty())
          return;
      }
}

void Launch::runCompute() {
  ArrayRef<ComputeStageRecord> Records = Object.records<ComputeStageRecord>(SECT_COMPUTE_STAGE);
  if (Records.empty()) {
    Problems.push_back("the object has no record of its work-group");
    return;
  }
  const ComputeStageRecord &R = Records[0];
  Mem.Local.resize(R.localMemoryBytes);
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

void Launch::runKernel() {
  const std::vector<uint8_t> &Section = Object.sections[SECT_KERNELS].bytes;
  KernelSectionHeader Head;
  if (Section.size() < sizeof(Head)) {
    Problems.push_back("the object has no kernels");
    return;
  }
  memcpy(&Head, Section.data(), sizeof(Head));
  ZGPUObjKernelSymbol Kernel;
  size_t At = sizeof(Head);
  for (;; At += Kernel.length) {
    if (At + sizeof(Kernel) > Section.size()) {
      Problems.push_back("the object has no kernel " + Test.Kernel);
      return;
    }
    memcpy(&Kernel, &Section[At], sizeof(Kernel));
    const size_t Name = At + sizeof(Kernel);
    if (Name + Kernel.nameLength > Section.size() || !Kernel.length) {
      Problems.push_back("the records of the kernels are damaged");
      return;
    }
    const StringRef Text(reinterpret_cast<const char *>(&Section[Name]), Kernel.nameLength);
    if (Text.take_until([](char C) { return !C; }) == Test.Kernel)
      break;
  }

  std::map<uint32_t, std::pair<uint32_t, bool>> ArgumentRegisters;
  size_t ArgumentAt = At + Kernel.argumentOffset;
  for (uint32_t I = 0; I < Kernel.numArguments; ++I) {
    ZGPUObjKernelArgSymbol Argument;
    if (ArgumentAt + sizeof(Argument) > Section.size())
      break;
    memcpy(&Argument, &Section[ArgumentAt], sizeof(Argument));
    ArgumentAt += Argument.length;
    std::vector<uint32_t> Words;
    if (auto Pointer = PointerRegions.find(Argument.ArgIdx); Pointer != PointerRegions.end())
      Words = {uint32_t(Pointer->second), uint32_t(Pointer->second >> 32)};
    else if (auto Value = Test.Arguments.find(Argument.ArgIdx); Value != Test.Arguments.end())
      Words = getWords(Value->second);
    Words.resize(std::max(1u, Argument.sizeInBits / 32));
    for (uint32_t N = 0; N < Words.size(); ++N) {
      if (Argument.placementClass == SymbolInConst)
        setConstant(Argument.placement + N, Words[N]);
      else if (Argument.placementClass == SymbolInHalfConst)
        setHalfConstant(Argument.placement + N, Words[N]);
      else if (Argument.placementClass == SymbolInGPR || Argument.placementClass == SymbolInHalfGPR)
        ArgumentRegisters[Argument.placement + N] = {Words[N],
                                                     Argument.placementClass == SymbolInHalfGPR};
    }
  }

  // The test gives the number of work-groups; a kernel without a size of its own has one invocation
  // in each.
  uint32_t Size[3];
  for (unsigned I = 0; I < 3; ++I)
    Size[I] = std::max(1u, Kernel.workGroupSize[I]);
  P.Entry = Kernel.entry;
  // 8 stands for single waves, 16 for double ones.
  P.WaveSize = P.SingleWaveSize * (Kernel.waveSize == 16 ? 2 : 1);
  auto SetWaveConstant = [&](uint32_t Component, uint32_t Value) {
    if (Component && Component != ~0u)
      setConstant(Component, Value);
  };
  SetWaveConstant(Kernel.log2OfWaveSize, Log2_32(P.WaveSize));
  SetWaveConstant(Kernel.waveSizeMinusOne, P.WaveSize - 1);
  Mem.Local.resize(Kernel.localMemoryBytes);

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
  for (auto [Component, Address] : Windows) {
    setConstant(Component, Address);
    if (P.HasWideAddresses)
      setConstant(Component + 1, Address >> 32);
  }
  const uint32_t Dimensions[3] = {3, 0, 0};
  if (Head.workDim != ~0u)
    setConstant(Head.workDim, Dimensions[0]);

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
    for (auto &[Register, Value] : ArgumentRegisters)
      setRegister(W, L, Register, Value.first, Value.second);
  });
}

//===----------------------------------------------------------------------===//
// Vertices and pixels
//===----------------------------------------------------------------------===//

static StringRef getName(const ZGPUObjSymbol &Symbol) {
  return StringRef(Symbol.name, strnlen(Symbol.name, sizeof(Symbol.name)));
}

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

void Launch::runInvocations() {
  ArrayRef<ZGPUObjSymbol> Inputs = Object.records<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS);
  size_t Count = 0;
  for (const ZGPUObjSymbol &Symbol : Inputs) {
    auto Values = Test.Inputs.find(getName(Symbol).str());
    if (Values != Test.Inputs.end())
      Count = std::max<size_t>(Count, Values->second.size() / std::max(1u, Symbol.numComponents));
  }
  if (!Count)
    Count = 1;

  std::vector<Wave> Waves(divideCeil(Count, P.WaveSize));
  for (size_t I = 0; I < Count; ++I) {
    Wave &W = Waves[I / P.WaveSize];
    if (W.Lanes.empty())
      W.Lanes.resize(std::min<size_t>(P.WaveSize, Count - I));
    Lane &L = W.Lanes[I % P.WaveSize];
    L.At = P.Entry;
    // Barycentric coordinates are there, whatever they are: varyings come as they are at the pixel.
    for (const ZGPUObjSymbol &Symbol : Object.records<ZGPUObjSymbol>(SECT_SPECIAL_INPUT_SYMBOLS))
      for (uint32_t Component : getComponents(Symbol))
        if (Symbol.registerClass <= SymbolInHalfGPR)
          setRegister(W, L, Component, FloatToBits(0.25f), Symbol.registerClass == SymbolInHalfGPR);
    for (const ZGPUObjSymbol &Symbol : Inputs) {
      auto Values = Test.Inputs.find(getName(Symbol).str());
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
        if (Symbol.registerClass == SymbolIsInterpolated)
          L.Inputs[Components[N]] = Value.Bits;
        else
          setRegister(W, L, Components[N], Bits, IsHalf);
      }
    }
  }
  M.run(Waves);
  for (Wave &W : Waves)
    for (Lane &L : W.Lanes)
      readOutputs(L);
}

void Launch::readOutputs(const Lane &L) {
  for (const ZGPUObjSymbol &Symbol : Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS)) {
    const std::string Name = getName(Symbol).str();
    TestValues &Values = Outputs[Name];
    if (L.IsKilled) {
      Values.push_back({0, false, true});
      continue;
    }
    const bool IsHalf = Symbol.registerClass == SymbolInHalfGPR;
    const bool IsInteger = Symbol.dataFormat == FormatUInt16 || Symbol.dataFormat == FormatInt16 ||
                           Symbol.dataFormat == FormatUInt32 || Symbol.dataFormat == FormatInt32;
    for (uint32_t Component : getComponents(Symbol)) {
      const unsigned Place = !IsHalf                ? 2 * Component
                             : P.HasMergedRegisters ? Component
                                                    : Lane::HalfFile + Component;
      if (Place + 1 >= Lane::NumHalves || !L.IsSet[Place]) {
        Problems.push_back("the shader never writes " + Name);
        return;
      }
      uint32_t Bits = L.Registers[Place];
      if (!IsHalf)
        Bits |= uint32_t(L.Registers[Place + 1]) << 16;
      else if (IsInteger)
        Bits = Symbol.dataFormat == FormatInt16 ? int16_t(Bits) : Bits;
      else
        Bits = FloatToBits(halfBitsToFloat(Bits));
      Values.push_back({Bits, !IsInteger, false});
    }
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

/// Elementary functions differ from this machine's in their last digits.
static bool isNear(uint32_t A, uint32_t B) {
  const float X = BitsToFloat(A), Y = BitsToFloat(B);
  if (A == B || X == Y || (std::isnan(X) && std::isnan(Y)))
    return true;
  return std::fabs(X - Y) <= 1e-6f * std::max(std::fabs(X), std::fabs(Y));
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
    if (Right.IsDropped == Value.IsDropped &&
        (Right.IsFloat ? isNear(Right.Bits, Value.Bits) : Right.Bits == Value.Bits))
      continue;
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

std::vector<std::string> Launch::run() {
  fillMemory();
  fillConstants();
  if (P.IsKernel)
    runKernel();
  else if (Object.header.shaderType == uint32_t(ObjectShaderType::Compute))
    runCompute();
  else
    runInvocations();
  Problems.insert(Problems.begin(), M.Faults.begin(), M.Faults.end());
  compare();
  return Problems;
}

Outcome runTest(StringRef Bytes, const TestCase &Test, raw_ostream *Trace) {
  if (!Test.Error.empty())
    return {{Test.Error}};
  if (Test.Results.empty())
    return {{"the file says no result"}};
  ShaderObject Object;
  if (!readShaderObject(Bytes, Object))
    return {{"the shader object is damaged"}};
  return {Launch(Object, Test, Trace).run()};
}

} // namespace zgpu::execution
