//===- RecordChecks.cpp - What a driver is told, against what words do ----===//
//
// A driver needs more than what starts a shader: it binds resources by masks, chooses fast paths by
// flags, and plans with sizes. No picture shows at once that one of them is wrong. So they are
// compared with the words of every shader that is run.
//
// Masks of resources may name more than the words use: the optimiser removes accesses. All else is
// exact.
//
//===----------------------------------------------------------------------===//

#include "DriverView.h"
#include "Machine.h"
#include <set>

using namespace llvm;
using namespace zcc;

namespace zgpu::execution {
namespace {

constexpr uint32_t FragmentStage = 4, ComputeStage = 5;

bool isAmong(Opcode Op, Opcode First, Opcode Last) { return Op >= First && Op <= Last; }

/// What the words of a shader do.
struct Deeds {
  explicit Deeds(ArrayRef<ISAInstruction> Code);

  bool Kills = false, HasBarrier = false, HasAtomic = false, WritesAddress = false;
  bool NeedsNeighbours = false, ChoosesTexture = false, ChoosesUniforms = false;
  bool AccessesBuffers = false, ReadsRows = false;
  std::set<uint32_t> Uniforms, Samplers, Textures, FetchedTextures, BuffersRead, BuffersWritten;
  uint32_t NumSamples = 0, NumLoadsAndStores = 0, NumRepeated = 0, NumUnrepeated = 0;

private:
  void noteTexture(const ISAInstruction &I);
  void noteMemory(const ISAInstruction &I);
};

class RecordChecks {
public:
  RecordChecks(const StageRecords &Records, uint32_t Stage, const Program &P)
      : R(Records), Stage(Stage), P(P), Done(P.Code) {}

  std::vector<std::string> run(unsigned AvailableRegisters);

private:
  void checkRegisters(unsigned Available);
  void checkSlots();
  void checkFlags();
  void expect(StringRef Name, uint64_t Told, uint64_t Is) {
    if (Told != Is)
      Problems.push_back(
          ("the driver is told that " + Name + " is " + Twine(Told) + ", but it is " + Twine(Is))
              .str());
  }
  void expectSlots(StringRef Name, ArrayRef<uint32_t> Mask, const std::set<uint32_t> &Used) {
    for (uint32_t Slot : Used)
      if (Slot / 32 >= Mask.size() || !(Mask[Slot / 32] >> Slot % 32 & 1))
        Problems.push_back(
            ("the driver isn't told that the shader uses " + Name + " " + Twine(Slot)).str());
  }

  const StageRecords &R;
  const uint32_t Stage;
  const Program &P;
  const Deeds Done;
  std::vector<std::string> Problems;
};

} // namespace

//===----------------------------------------------------------------------===//
// The words
//===----------------------------------------------------------------------===//

void Deeds::noteTexture(const ISAInstruction &I) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  const bool IsFetch = isAmong(I.opcode, Opcode::ISAM, Opcode::ISAMM);
  const bool IsSample = isAmong(I.opcode, Opcode::SAM, Opcode::SAMGQ) ||
                        isAmong(I.opcode, Opcode::SAMMUL, Opcode::SAMLDP2) ||
                        isAmong(I.opcode, Opcode::GATHER4R, Opcode::SAMGP3);
  NumSamples += IsFetch || IsSample;
  // Samples without a result only bring descriptors into the caches.
  const bool HasResult = I.dsts.empty() || I.dsts[0].value.reg.file != ISARegisterFile::Dummy;
  NeedsNeighbours |= HasResult && (I.opcode == Opcode::SAM || I.opcode == Opcode::SAMB ||
                                   I.opcode == Opcode::SAMDP2 || I.opcode == Opcode::GETLOD ||
                                   I.opcode == Opcode::QUAD_SHUFFLE ||
                                   isAmong(I.opcode, Opcode::DSX, Opcode::DSY) ||
                                   isAmong(I.opcode, Opcode::DSXPP, Opcode::DSYPP));
  ReadsRows |= M.pattern == ISATexModifiers::L;
  const bool IsOfSet = M.base >= 0;
  constexpr int FirstWithNumbers = 6; // of the modes
  const bool IsNumbered =
      M.imageOperation || M.mode >= FirstWithNumbers || any_of(I.srcs, [](const ISASrcOperand &S) {
        return S.value.tag == ISAOperandValue::Texture;
      });
  ChoosesTexture |= M.s2en && !(IsOfSet && IsNumbered);
  if (IsOfSet || !HasResult) // some chips need a sample in front that never runs
    return;
  for (const ISASrcOperand &S : I.srcs) {
    if (S.value.tag == ISAOperandValue::Texture)
      (IsFetch ? FetchedTextures : Textures).insert(S.value.bits);
    if (S.value.tag == ISAOperandValue::Sampler && IsSample)
      Samplers.insert(S.value.bits);
  }
}

void Deeds::noteMemory(const ISAInstruction &I) {
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const bool IsBufferAtomic = isAmong(I.opcode, Opcode::ATOMIC_B_ADD, Opcode::ATOMIC_B_M_XOR);
  const bool IsUniform = isAmong(I.opcode, Opcode::LDC, Opcode::LDC_K);
  const bool IsStore = I.opcode == Opcode::STIB;
  ++NumLoadsAndStores;
  AccessesBuffers |= I.opcode == Opcode::RESBASE; // it reads a descriptor of their kind
  HasAtomic |= IsBufferAtomic || isAmong(I.opcode, Opcode::ATOMIC_ADD, Opcode::ATOMIC_XOR);
  if (!IsUniform && !IsStore && !IsBufferAtomic && I.opcode != Opcode::LDIB &&
      I.opcode != Opcode::LDIB_K && I.opcode != Opcode::RESINFO)
    return;
  AccessesBuffers |= !IsUniform;

  // The slot is the third operand of the text.
  const size_t Place = 2 - I.dsts.size();
  if (Place >= I.srcs.size())
    return;
  const ISAOperandValue &Slot = I.srcs[Place].value;
  if (Slot.tag != ISAOperandValue::Integer)
    ChoosesUniforms |= IsUniform;
  else if (M.base >= 0)
    return; // a descriptor of a set
  else if (IsUniform)
    Uniforms.insert(Slot.bits);
  else
    (IsStore || IsBufferAtomic ? BuffersWritten : BuffersRead).insert(Slot.bits);
}

Deeds::Deeds(ArrayRef<ISAInstruction> Code) {
  for (const ISAInstruction &I : Code) {
    switch (getUnit(I)) {
    case Unit::Tex:
      noteTexture(I);
      break;
    case Unit::Memory:
      noteMemory(I);
      break;
    default:
      break;
    }
    Kills |= I.opcode == Opcode::KILL;
    HasBarrier |= isAmong(I.opcode, Opcode::BAR, Opcode::BAR_SYNC);
    // Nothing is relative to a1.
    const bool IsA1 = isAmong(I.opcode, Opcode::MOVA1, Opcode::MOVA1_U);
    if (!IsA1 && !I.dsts.empty() && I.dsts[0].value.tag == ISAOperandValue::Register)
      WritesAddress |= I.dsts[0].value.reg.file == ISARegisterFile::Address;
    if (const uint64_t Class = I.word >> 61; Class == 2 || Class == 3)
      ++(I.flags.rpt ? NumRepeated : NumUnrepeated);
  }
}

//===----------------------------------------------------------------------===//
// The records
//===----------------------------------------------------------------------===//

void RecordChecks::checkSlots() {
  constexpr uint32_t LiteralsOfCompiler = 16; // they have a buffer of their own
  std::set<uint32_t> Uniforms = Done.Uniforms, Samplers = Done.Samplers, Textures = Done.Textures;
  for (uint64_t I = 0; I != R.constantRanges.numConstantBufferCacheEntries; ++I)
    Uniforms.insert(R.constantRanges.constantBufferCacheEntries[I].sourceSlot);
  Uniforms.erase(LiteralsOfCompiler);
  Textures.insert(Done.FetchedTextures.begin(), Done.FetchedTextures.end());
  for (uint32_t I = 0; I != R.initialTextures.numLoads; ++I)
    if (const auto &Load = R.initialTextures.loads[I]; Load.opcode && !Load.isBindlessLoad) {
      Textures.insert(Load.textureID);
      Samplers.insert(Load.samplerID);
    }
  // Images have read and write masks of their own.
  auto Join = [](const metadata::BITMASK &A, const metadata::BITMASK &B) {
    std::vector<uint32_t> Words(std::max(A.numWords, B.numWords));
    for (const metadata::BITMASK *Mask : {&A, &B})
      for (uint64_t I = 0; I != Mask->numWords; ++I)
        Words[I] |= Mask->words[I];
    return Words;
  };
  expectSlots("uniform block", R.uniformBlocks.constantBufferUsageMask.word, Uniforms);
  expectSlots("sampler", R.samplerSlots.samplerUsageMask.word, Samplers);
  expectSlots("texture", Join(R.textures.textureUsageMask, {}), Textures);
  // Programs of OpenGL ES leave this one empty.
  const std::vector<uint32_t> Fetched = Join(R.textures.textureUsedInTexelFetchMask, {});
  if (any_of(Fetched, [](uint32_t Word) { return Word != 0; }))
    expectSlots("for texel fetches texture", Fetched, Done.FetchedTextures);
  for (const auto *Slots : {&Done.BuffersRead, &Done.BuffersWritten})
    expectSlots("buffer or image", Join(R.buffers.uavUsageMask, {}), *Slots);
  expectSlots("the contents of buffer or image",
              Join(R.buffers.uavReadMask, R.buffers.nonBufferUavReadMask), Done.BuffersRead);
  expectSlots("for its results buffer or image",
              Join(R.buffers.uavWriteMask, R.buffers.nonBufferUavWriteMask), Done.BuffersWritten);
}

void RecordChecks::checkFlags() {
  const metadata::PAVONA_SHADER_BEHAVIOR &Told = R.behavior;
  expect("usesKillInstruction", Told.usesKillInstruction, Done.Kills);
  if (Done.HasAtomic) // it also stands for atomics of the source that never run
    expect("hasAtomic", Told.hasAtomic, true);
  expect("usesRelativeAddressing", Told.usesRelativeAddressing, Done.WritesAddress);
  expect("usesUAVs", Told.usesUAVs, Done.AccessesBuffers);
  expect("dynamicallyIndexesTextures", Told.dynamicallyIndexesTextures, Done.ChoosesTexture);
  expect("dynamicallyIndexesConstantBuffers", Told.dynamicallyIndexesConstantBuffers,
         Done.ChoosesUniforms);
  expect("numTexSamInst", Told.numTexSamInst, Done.NumSamples);
  expect("numLoadStoreInst", Told.numLoadStoreInst, Done.NumLoadsAndStores);
  expect("numVectorALUInst", Told.numVectorALUInst, Done.NumRepeated);
  expect("numScalarALUInst", Told.numScalarALUInst, Done.NumUnrepeated);

  // Mesh pipelines run on the hardware of compute shaders.
  expect("shaderType", R.type.shaderType, std::min(Stage, ComputeStage));
  if (Done.ReadsRows) // the driver has to bind its sampler
    expect("enableVectorizeImage2DViaGather4x", R.program.enableVectorizeImage2DViaGather4x, true);
  if (Stage == FragmentStage) {
    const auto Loads = ArrayRef(R.initialTextures.loads, R.initialTextures.numLoads);
    const bool FetchesFirst = any_of(Loads, [](const auto &L) { return L.opcode % 6 != 0; });
    expect("needsPixLODEnable", R.pixel.needsPixLODEnable, Done.NeedsNeighbours || FetchesFirst);
  }
  if (Stage >= ComputeStage)
    expect("hasBarrier", R.compute.hasBarrier, Done.HasBarrier);
  if (Stage == ComputeStage) {
    constexpr size_t ManyWords = 1024;
    expect("lpacTooSlow", R.compute.lpacTooSlow, P.Code.size() > ManyWords);
  }
}

/// Half registers lie in full ones, or take as much room as half of them.
void RecordChecks::checkRegisters(unsigned Available) {
  const unsigned Halves = (P.HalfRegisters + 1) / 2;
  const unsigned Used =
      P.HasMergedRegisters ? std::max(P.FullRegisters, Halves) : P.FullRegisters + Halves;
  if (Available && Used > Available)
    Problems.push_back("it uses " + std::to_string(Used) + " registers, but the driver has only " +
                       std::to_string(Available));
}

std::vector<std::string> RecordChecks::run(unsigned AvailableRegisters) {
  checkRegisters(AvailableRegisters);
  checkSlots();
  checkFlags();
  return std::move(Problems);
}

std::vector<std::string> checkRecords(const StageRecords &Records, uint32_t Stage,
                                      const ShaderObject &Object, unsigned AvailableRegisters) {
  return RecordChecks(Records, Stage, Program(Object)).run(AvailableRegisters);
}

} // namespace zgpu::execution
