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

// Stages are compared as plain numbers. Those above ComputeStage are still held to its shader type
// and to the barrier flag, but lpacTooSlow is checked for 5 alone.
constexpr uint32_t FragmentStage = 4, ComputeStage = 5;

// Both ends belong to the range. With opcodes this leans on the order of the enumeration: an
// opcode added between First and Last joins every check that uses the range.
template <typename T> bool isAmong(T Value, T First, T Last) {
  return Value >= First && Value <= Last;
}

/// What the words of a shader do.
struct Deeds {
  // Goes over the words once and gathers everything the checks need, so that RecordChecks doesn't
  // have to look at instructions again.
  explicit Deeds(ArrayRef<ISAInstruction> Code);

  bool Kills = false, HasBarrier = false, HasAtomic = false, WritesAddress = false;
  bool NeedsNeighbours = false, ChoosesTexture = false, ChoosesUniforms = false;
  bool ChoosesSampler = false, LoadsUniforms = false, HasLocalOperand = false, HasLoop = false;
  bool AccessesBuffers = false, ReadsRows = false;
  /// What comes through descriptors of sets
  bool HasSetTexture = false, HasSetSampler = false, HasSetUniforms = false;
  bool HasSetBuffer = false, WritesSetBuffer = false;
  // These bits are compared directly with readwriteMask of the descriptor groups, so their values
  // can't be chosen freely.
  enum : uint32_t { Read = 1, Written = 2 };
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> Descriptors; ///< uses by set and place
  // Numbers of slots outside of sets. Fetched textures are kept apart because the driver has an
  // additional mask for them; checkSlots adds them to the other textures again.
  std::set<uint32_t> Uniforms, Samplers, Textures, FetchedTextures, BuffersRead, BuffersWritten;
  // The last two count words of the same classes, split by whether the word has a repeat count. A
  // repeated word counts once there.
  uint32_t NumSamples = 0, NumLoadsAndStores = 0, NumRepeated = 0, NumUnrepeated = 0;
  uint32_t ElementaryWork = 0, PreambleEnd = 0;
  uint32_t NumConstants = 0; ///< in front of those that all stages share

private:
  void noteTexture(const ISAInstruction &I);
  void noteMemory(const ISAInstruction &I);
  void noteRegister(const ISARegisterRef &Register, unsigned Repeats);
};

class RecordChecks {
public:
  // Keeps references to the records and the program, so both must outlive this object. The words
  // are evaluated here, before any check runs.
  RecordChecks(const StageRecords &Records, uint32_t Stage, const Program &P)
      : R(Records), Stage(Stage), P(P), Done(P.Code) {}

  std::vector<std::string> run(unsigned AvailableRegisters);

private:
  void checkRegisters(unsigned Available);
  void checkSlots();
  void checkFlags();
  void checkSets();
  void checkConstants();
  // Demands equality in both directions. Flags widen to 0 or 1, so a missing flag reads as "is 0,
  // but it is 1". Where a record may claim more than the words do, the caller asks only if the
  // deed was seen.
  void expect(StringRef Name, uint64_t Told, uint64_t Is) {
    if (Told != Is)
      Problems.push_back(
          ("the driver is told that " + Name + " is " + Twine(Told) + ", but it is " + Twine(Is))
              .str());
  }
  // Looks for used slots that the mask lacks, and accepts bits for slots nobody uses. Slot 37 is
  // bit 5 of word 1; if the mask has just one word, the slot counts as missing.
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
  // std::get throws if the word carries other modifiers, so this may only be called for words of
  // the texture unit.
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  const bool IsFetch = isAmong(I.opcode, Opcode::ISAM, Opcode::ISAMM);
  const bool IsSample = isAmong(I.opcode, Opcode::SAM, Opcode::SAMGQ) ||
                        isAmong(I.opcode, Opcode::SAMMUL, Opcode::SAMLDP2) ||
                        isAmong(I.opcode, Opcode::GATHER4R, Opcode::SAMGP3);
  NumSamples += IsFetch || IsSample;
  // Samples without a result only bring descriptors into the caches.
  const bool HasResult = I.dsts.empty() || I.dsts[0].value.reg.file != ISARegisterFile::Dummy;
  // HasResult keeps samples into the Dummy file out of this. Otherwise a shader that merely warms
  // the caches would be expected to have needsPixLODEnable set.
  NeedsNeighbours |= HasResult && (I.opcode == Opcode::SAM || I.opcode == Opcode::SAMB ||
                                   I.opcode == Opcode::SAMDP2 || I.opcode == Opcode::GETLOD ||
                                   I.opcode == Opcode::QUAD_SHUFFLE ||
                                   isAmong(I.opcode, Opcode::DSX, Opcode::DSY) ||
                                   isAmong(I.opcode, Opcode::DSXPP, Opcode::DSYPP));
  ReadsRows |= M.pattern == ISATexModifiers::L;
  // A negative base means that the word names slots directly instead of places in a set.
  const bool IsOfSet = M.base >= 0;
  constexpr int FirstWithNumbers = 6; // of the modes
  const bool IsNumbered =
      M.imageOperation || M.mode >= FirstWithNumbers || any_of(I.srcs, [](const ISASrcOperand &S) {
        return S.value.tag == ISAOperandValue::Texture;
      });
  // s2en alone doesn't prove a choice at run time. With base 1 and mode 6 the word counts as
  // fixed, while with base -1 it counts as chosen whatever the mode is.
  const bool IsChosen = M.s2en && !(IsOfSet && IsNumbered);
  const bool IsQuery = isAmong(I.opcode, Opcode::GETSIZE, Opcode::GETINFO);
  ChoosesTexture |= IsChosen;
  ChoosesSampler |= IsChosen && !IsQuery;
  HasSetTexture |= IsOfSet;
  HasSetSampler |= IsOfSet && !IsQuery;
  // The place counts within its set, so it is stored together with the set and must not get into
  // the masks of slots below.
  if (IsOfSet)
    for (const ISASrcOperand &S : I.srcs)
      if (S.value.tag == ISAOperandValue::Texture)
        Descriptors[{M.base, S.value.bits}] |= Read;
  if (IsOfSet || !HasResult) // some chips need a sample in front that never runs
    return;
  // A fetch uses no sampler, so ISAM with texture 3 adds 3 to FetchedTextures and leaves Samplers
  // alone.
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
  const bool IsOfSet = isAmong(M.mode, 4, 6);
  // Counted before the early returns, because numLoadStoreInst covers every word of the memory
  // unit, also those that name no slot.
  ++NumLoadsAndStores;
  HasSetBuffer |= IsOfSet && !IsUniform;
  AccessesBuffers |= I.opcode == Opcode::RESBASE; // it reads a descriptor of their kind
  HasAtomic |= IsBufferAtomic || isAmong(I.opcode, Opcode::ATOMIC_ADD, Opcode::ATOMIC_XOR);
  // What goes on from here names a uniform block, a buffer or an image. Other memory words, such
  // as those from ATOMIC_ADD to ATOMIC_XOR, have left their flags above and are done.
  if (!IsUniform && !IsStore && !IsBufferAtomic && I.opcode != Opcode::LDIB &&
      I.opcode != Opcode::LDIB_K && I.opcode != Opcode::RESINFO)
    return;
  AccessesBuffers |= !IsUniform;
  LoadsUniforms |= IsUniform;
  HasSetUniforms |= IsOfSet && IsUniform;
  WritesSetBuffer |= IsOfSet && (IsStore || IsBufferAtomic);

  // The slot is the third operand of the text.
  const size_t Place = 2 - I.dsts.size();
  // With one result the slot is srcs[1], without one it is srcs[2]. More than two results would
  // make the unsigned difference wrap to a huge number, which this test also catches.
  if (Place >= I.srcs.size())
    return;
  const ISAOperandValue &Slot = I.srcs[Place].value;
  // A slot that isn't a number in the word can't be looked up in a mask. For uniforms the choice
  // itself is recorded; for buffers nothing more is noted than the flags above.
  if (Slot.tag != ISAOperandValue::Integer)
    ChoosesUniforms |= IsUniform;
  else if (IsOfSet)
    Descriptors[{M.base, Slot.bits}] |= IsStore || IsBufferAtomic ? Written : Read;
  else if (IsUniform)
    Uniforms.insert(Slot.bits);
  else
    (IsStore || IsBufferAtomic ? BuffersWritten : BuffersRead).insert(Slot.bits);
}

// Number counts components, and a repeated operand reaches Repeats components further. Component
// 16 with three repeats ends at 20, which takes five full registers. Relative operands are left
// out, since the word doesn't tell how far they reach.
void Deeds::noteRegister(const ISARegisterRef &Register, unsigned Repeats) {
  constexpr uint32_t FirstShared = 2016;
  const uint32_t End = Register.number + Repeats + 1;
  HasLocalOperand |= Register.file == ISARegisterFile::Local;
  if (Register.file == ISARegisterFile::Constant && !Register.relative && End <= FirstShared)
    NumConstants = std::max(NumConstants, End);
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
    // Only an operand marked with r moves on with the repetitions. Without the mark the same
    // register is read again, so counting the repeats would make the constants look larger than
    // they are.
    for (const ISASrcOperand &S : I.srcs) {
      if (S.value.tag == ISAOperandValue::Register)
        noteRegister(S.value.reg, S.r ? I.flags.rpt : 0);
      // Calls can go back without a loop.
      if (isAmong(I.opcode, Opcode::BR, Opcode::JUMP))
        HasLoop |= S.value.tag == ISAOperandValue::BranchOffset && S.value.integer() < 0;
    }
    // The index of the word within the code. It stays 0 without SHPE, and is compared only if the
    // record claims an early preamble.
    if (I.opcode == Opcode::SHPE)
      PreambleEnd = &I - Code.data();
    // Here repetitions count one by one, unlike in the ALU counts below: a word with rpt 2 adds 3.
    ElementaryWork += getUnit(I) == Unit::Efu ? I.flags.rpt + 1 : 0;
    Kills |= I.opcode == Opcode::KILL;
    HasBarrier |= isAmong(I.opcode, Opcode::BAR, Opcode::BAR_SYNC);
    // Nothing is relative to a1.
    const bool IsA1 = isAmong(I.opcode, Opcode::MOVA1, Opcode::MOVA1_U);
    if (!IsA1 && !I.dsts.empty() && I.dsts[0].value.tag == ISAOperandValue::Register)
      WritesAddress |= I.dsts[0].value.reg.file == ISARegisterFile::Address;
    // The class of an instruction is in the top three bits of its word.
    if (const uint64_t Class = I.word >> 61; Class == 2 || Class == 3)
      ++(I.flags.rpt ? NumRepeated : NumUnrepeated);
  }
}

//===----------------------------------------------------------------------===//
// The records
//===----------------------------------------------------------------------===//

/// Does it read a texture before the shader starts, or only interpolate, alone or in pairs?
static bool isFetch(const metadata::PAVONA_INITIAL_TEXTURE_LOAD &Load) {
  return Load.opcode != InitialFetch::PI2GPR && Load.opcode != InitialFetch::PI2Color;
}

void RecordChecks::checkSlots() {
  constexpr uint32_t LiteralsOfCompiler = 16; // they have a buffer of their own
  std::set<uint32_t> Uniforms = Done.Uniforms, Samplers = Done.Samplers, Textures = Done.Textures;
  // Blocks that are copied into constant registers may have no load left in the words, yet the
  // driver still has to bind them. They come in before the compiler's own buffer is erased, as a
  // range may name that one too.
  for (uint64_t I = 0; I != R.constantRanges.numConstantBufferCacheEntries; ++I)
    Uniforms.insert(R.constantRanges.constantBufferCacheEntries[I].sourceSlot);
  Uniforms.erase(LiteralsOfCompiler);
  Textures.insert(Done.FetchedTextures.begin(), Done.FetchedTextures.end());
  // Initial loads happen without a word in the code, so their slots are taken from the record
  // itself. Bindless ones have no slot to look for.
  for (uint32_t I = 0; I != R.initialTextures.numLoads; ++I)
    if (const auto &Load = R.initialTextures.loads[I]; isFetch(Load) && !Load.isBindlessLoad) {
      Textures.insert(Load.textureID);
      Samplers.insert(Load.samplerID);
    }
  // Images have read and write masks of their own.
  auto Join = [](const metadata::BITMASK &A, const metadata::BITMASK &B) {
    // The result is as long as the longer mask: one word 1 joined with the words 2 and 4 gives 3
    // and 4. Joined with an empty mask it is a plain copy.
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
  // An empty mask passes even if the shader fetches. As soon as one bit is set, the mask has to
  // name every fetched texture.
  if (any_of(Fetched, [](uint32_t Word) { return Word != 0; }))
    expectSlots("for texel fetches texture", Fetched, Done.FetchedTextures);
  for (const auto *Slots : {&Done.BuffersRead, &Done.BuffersWritten})
    expectSlots("buffer or image", Join(R.buffers.uavUsageMask, {}), *Slots);
  if (R.type.isBinning) // these only say which they use
    return;
  // It is enough if one of the two masks has the slot. Whether it holds a buffer or an image can't
  // be told from BuffersRead.
  expectSlots("the contents of buffer or image",
              Join(R.buffers.uavReadMask, R.buffers.nonBufferUavReadMask), Done.BuffersRead);
  expectSlots("for its results buffer or image",
              Join(R.buffers.uavWriteMask, R.buffers.nonBufferUavWriteMask), Done.BuffersWritten);
}

void RecordChecks::checkSets() {
  // They also stand for declared resources that the code doesn't touch.
  const metadata::PAVONA_BINDLESS_USAGE_INFO &Told = R.bindless;
  const std::tuple<StringRef, bool, bool> Flags[] = {
      {"useBindlessTexture", Told.useBindlessTexture, Done.HasSetTexture},
      {"useBindlessSampler", Told.useBindlessSampler, Done.HasSetSampler},
      {"useBindlessCBuffer", Told.useBindlessCBuffer, Done.HasSetUniforms},
      {"useBindlessUAV", Told.useBindlessUAV, Done.HasSetBuffer},
      {"writeBindlessUAV", Told.writeBindlessUAV, Done.WritesSetBuffer}};
  // A flag that is set without a use in the words is accepted; one that is missing despite a use
  // is reported.
  for (auto [Name, IsTold, IsUsed] : Flags)
    if (IsUsed)
      expect(Name, IsTold, true);

  const metadata::PAVONA_DESCRIPTOR_USAGE_INFO &Groups = R.descriptors;
  // The order matters: isBinning is the index, so false takes the groups for rendering and true
  // those for binning.
  const ArrayRef<metadata::PAVONA_DESCRIPTOR_GROUP> Passes[] = {
      {Groups.renderingDescriptorGroups, Groups.numDescriptorGroupsInRendering},
      {Groups.binningDescriptorGroups, Groups.numDescriptorGroupsInBinning}};
  for (auto [Descriptor, Uses] : Done.Descriptors) {
    auto [Set, Place] = Descriptor;
    uint32_t ToldUses = 0;
    // Several groups may cover the same place, and their rights add up: one that allows reading
    // and one that allows writing together satisfy a descriptor that is both read and written.
    for (const auto &Group : Passes[R.type.isBinning]) {
      // A count or stride of 0 is taken as 1. Offset 8, count 4 and stride 2 cover the places 8 to
      // 15.
      const uint32_t Size =
          std::max(Group.descriptorCount, 1u) * std::max(Group.descriptorStride, 1u);
      // The subtraction is unsigned, so a place in front of the group wraps to a huge number and
      // fails the same comparison that excludes places behind it.
      if (Group.bindlessIndex == Set && Place - Group.descriptorSetOffset < Size)
        ToldUses |= Group.readwriteMask;
    }
    if (Uses & ~ToldUses)
      Problems.push_back(("the driver isn't told that descriptor " + Twine(Place) + " in set " +
                          Twine(Set) + " is " +
                          (Uses & ~ToldUses & Deeds::Read ? "read" : "written"))
                             .str());
  }
}

/// The constant file is as large as its mode says. The rest of it is local memory.
void RecordChecks::checkConstants() {
  const uint32_t Told = R.constants.numFullConstRegistersUsed;
  // Told counts registers of four components. If the words reach 18 components, 4 is too few and
  // is reported against 5, while 5 or more passes.
  if (Done.NumConstants > 4 * Told)
    expect("numFullConstRegistersUsed", Told, divideCeil(Done.NumConstants, 4));
  constexpr ChipValue Sizes[] = {ChipValue::ZV_CONST_REGS_CLASS0, ChipValue::ZV_CONST_REGS_CLASS1,
                                 ChipValue::ZV_CONST_REGS_CLASS2, ChipValue::ZV_CONST_REGS_CLASS3};
  const uint32_t Mode = R.hardware.constantRAMMode;
  // Without a known chip there are no sizes to compare with. The mode is tested before it is used
  // as an index, so an unknown mode is reported instead of read beyond the table.
  if (P.Chip && (Mode >= std::size(Sizes) || Told > P.Chip->getUnsignedValue(Sizes[Mode])))
    Problems.push_back(("constantRAMMode " + Twine(Mode) + " has no room for " + Twine(Told) +
                        " constant registers")
                           .str());
}

void RecordChecks::checkFlags() {
  const metadata::PAVONA_SHADER_BEHAVIOR &Told = R.behavior;
  // Checks without a condition are exact in both directions. Those behind an if only demand that
  // the record admits what was seen.
  expect("usesKillInstruction", Told.usesKillInstruction, Done.Kills);
  if (Done.HasAtomic) // it also stands for atomics of the source that never run
    expect("hasAtomic", Told.hasAtomic, true);
  expect("usesRelativeAddressing", Told.usesRelativeAddressing, Done.WritesAddress);
  expect("usesUAVs", Told.usesUAVs, Done.AccessesBuffers);
  expect("dynamicallyIndexesTextures", Told.dynamicallyIndexesTextures, Done.ChoosesTexture);
  expect("dynamicallyIndexesConstantBuffers", Told.dynamicallyIndexesConstantBuffers,
         Done.ChoosesUniforms);
  expect("dynamicallyIndexesSamplers", Told.dynamicallyIndexesSamplers, Done.ChoosesSampler);
  if (Done.LoadsUniforms) // others are copied into registers
    expect("usesCBs", Told.usesCBs, true);
  expect("loopDetect", Told.loopDetect, Done.HasLoop);
  if (Done.HasLocalOperand) // later passes may find that nobody needs what it reads
    expect("enableSPMLMode", R.hardware.enableSPMLMode, true);
  if (R.hardware.hasEarlyPreamble)
    expect("SHPEOffset", R.hardware.SHPEOffset, Done.PreambleEnd);
  expect("numEFUInst", Told.numEFUInst, Done.ElementaryWork);
  expect("numTexSamInst", Told.numTexSamInst, Done.NumSamples);
  expect("numLoadStoreInst", Told.numLoadStoreInst, Done.NumLoadsAndStores);
  expect("numVectorALUInst", Told.numVectorALUInst, Done.NumRepeated);
  expect("numScalarALUInst", Told.numScalarALUInst, Done.NumUnrepeated);

  // Mesh pipelines run on the hardware of compute shaders.
  expect("shaderType", R.type.shaderType, std::min(Stage, ComputeStage));
  if (Done.ReadsRows) // the driver has to bind its sampler
    expect("enableVectorizeImage2DViaGather4x", R.program.enableVectorizeImage2DViaGather4x, true);
  // The flag is also needed if textures are read before the first word runs, which Done can't
  // know. Loads that merely interpolate don't count.
  if (Stage == FragmentStage) {
    const auto Loads = ArrayRef(R.initialTextures.loads, R.initialTextures.numLoads);
    const bool FetchesFirst = any_of(Loads, isFetch);
    expect("needsPixLODEnable", R.pixel.needsPixLODEnable, Done.NeedsNeighbours || FetchesFirst);
  }
  if (Stage >= ComputeStage)
    expect("hasBarrier", R.compute.hasBarrier, Done.HasBarrier);
  if (Stage == ComputeStage) {
    // The limit itself is still fine: 1024 words expect false and 1025 expect true.
    constexpr size_t ManyWords = 1024;
    expect("lpacTooSlow", R.compute.lpacTooSlow, P.Code.size() > ManyWords);
  }
}

/// Half registers lie in full ones, or take as much room as half of them.
void RecordChecks::checkRegisters(unsigned Available) {
  // Rounds up, so 5 half registers take 3 full ones. Next to 4 full registers that makes 4 if both
  // share their room, and 7 if they don't.
  const unsigned Halves = (P.HalfRegisters + 1) / 2;
  const unsigned Used =
      P.HasMergedRegisters ? std::max(P.FullRegisters, Halves) : P.FullRegisters + Halves;
  // An Available of 0 switches this check off.
  if (Available && Used > Available)
    Problems.push_back("it uses " + std::to_string(Used) + " registers, but the driver has only " +
                       std::to_string(Available));
}

std::vector<std::string> RecordChecks::run(unsigned AvailableRegisters) {
  checkRegisters(AvailableRegisters);
  checkConstants();
  checkSlots();
  checkSets();
  checkFlags();
  // The list is moved out, so an object is good for one run.
  return std::move(Problems);
}

std::vector<std::string> checkRecords(const StageRecords &Records, uint32_t Stage,
                                      const ShaderObject &Object, unsigned AvailableRegisters) {
  // The temporary Program lives until the end of this expression. That is long enough for the
  // checks, which hold only a reference to it.
  return RecordChecks(Records, Stage, Program(Object)).run(AvailableRegisters);
}

} // namespace zgpu::execution
