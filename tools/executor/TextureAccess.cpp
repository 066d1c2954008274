//===- TextureAccess.cpp - Samples, fetches and derivatives ---------------===//
//
// Textures are read without a filter, beyond their edges with the texel at the edge.
// Each level has as many texels as the first one, with other values if the test asks for it.
//
//===----------------------------------------------------------------------===//

#include "../zcc/PipelineLayout.h"
#include "../zcc/ShaderDriver.h"
#include "Foundation/Chips.h"
#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {

namespace {

/// How a word says which texture and which sampler it means.
enum TextureMode : int {
  HasSet = 3,        ///< these bits are set for descriptors
  NumbersInWord = 6, ///< four bits for the sampler, then the texture's
  NumberInA1 = 7,    ///< the word has only one of them
};

/// a1 has the sampler's set in its lowest bits.
constexpr uint32_t A1NumberShift = 3, A1SetMask = 7, A1SecondSetShift = 13;

/// Only the texture's set is in the word.
bool hasOwnSets(int Mode) { return Mode == 1 || Mode == 3 || Mode == NumberInA1; }

bool hasSamplerInA1(const Program &P) {
  return P.Chip && P.Chip->getFlag(ChipFlag::ZF_A1_CARRIES_SAMPLER_ID);
}

} // namespace

/// Its number is in the word, or in the first register of the last source: the sampler's is behind
/// it.
Texture &Machine::getTexture(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  const ISASrcOperand *Slot = M.s2en ? &I.srcs.back() : nullptr;
  for (const ISASrcOperand &S : I.srcs)
    if (S.value.tag == ISAOperandValue::Texture)
      Slot = &S;
  if (!Slot)
    cannotRun("its texture isn't a number");
  uint32_t Number =
      Slot->value.tag == ISAOperandValue::Texture ? Slot->value.bits : readRaw(L, *Slot);
  if (M.mode == NumbersInWord)
    Number >>= 4;
  else if (M.mode == NumberInA1 && !hasSamplerInA1(P))
    Number = L.Address[1] >> A1NumberShift;
  if (M.s2en && M.mode & HasSet)
    Number = PipelineLayout::getDescriptor(M.base, Number);
  auto Found = Mem.Textures.find(Number);
  if (Found == Mem.Textures.end())
    cannotRun("the test has no texture " + std::to_string(Number));
  return Found->second;
}

uint32_t Machine::getSamplerNumber(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  uint32_t Number = 0;
  for (const ISASrcOperand &S : I.srcs)
    if (S.value.tag == ISAOperandValue::Sampler)
      Number = S.value.bits;
  if (M.s2en) {
    ISASrcOperand Slot = I.srcs.back();
    if (M.mode == NumbersInWord) {
      Number = Slot.value.bits & 15;
    } else if (M.mode == NumberInA1) {
      Number = hasSamplerInA1(P) ? L.Address[1] >> A1NumberShift & 0x1FF : Slot.value.bits;
    } else {
      ++Slot.value.reg.number;
      Number = readRaw(L, Slot);
    }
    if (M.mode & HasSet)
      Number = PipelineLayout::getDescriptor(hasOwnSets(M.mode) ? L.Address[1] & A1SetMask : M.base,
                                             Number);
  }
  return Number;
}

/// What it adds to a sample.
float Machine::getSampler(const ISAInstruction &I, Lane &L) {
  const uint32_t Number = getSamplerNumber(I, L);
  auto Found = Mem.Samplers.find(Number);
  if (Found == Mem.Samplers.end())
    cannotRun("the test has no sampler " + std::to_string(Number));
  return Found->second;
}

static bool isWritten(const ISADstOperand &D, unsigned Component) {
  return !D.writeMask || *D.writeMask >> Component & 1;
}

/// Integers stand in the texels as their bits; half of a register takes the lower ones.
static uint32_t toResult(const ISADstOperand &D, float Value) {
  if (D.type == ISAType::S16 || D.type == ISAType::U16)
    return FloatToBits(Value) & 0xFFFF;
  return D.precision == ISAPrecision::Half ? makeHalf(RoundTowardZero, Value).Bits
                                           : FloatToBits(Value);
}

/// Four neighbours from left to right. The driver's own sampler counts texels.
void Machine::gatherRow(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  constexpr uint32_t TexelSampler =
      PipelineLayout::getDescriptor(ShaderDriver::TexelSamplerSet, ShaderDriver::TexelSampler);
  if (M.a || M.o || getSamplerNumber(I, L) != TexelSampler)
    cannotRun("only the driver's sampler reads a row of texels");
  ISASrcOperand Y = I.srcs[0];
  ++Y.value.reg.number;
  const int64_t Left = std::floor(readFloat(L, I.srcs[0])), Row = std::floor(readFloat(L, Y));
  Texture &T = getTexture(I, L);
  for (unsigned N = 0; N < 4; ++N)
    if (const ISADstOperand &D = I.dsts[0]; isWritten(D, N)) {
      const std::array<float, 4> *Texel = T.at(Left + N, Row, 0);
      const unsigned Component = unsigned(I.opcode) - unsigned(Opcode::GATHER4R);
      write(L, D, toResult(D, Texel ? (*Texel)[Component] : 0), N);
    }
}

/// A number of texels that stands in the word behind others.
static int64_t getTexels(const ISATexModifiers &M, uint32_t Number, unsigned Index) {
  const unsigned Width = M.lodz || M.base >= 0 ? 4 : 6;
  return SignExtend64(Number >> Index * Width, Width);
}

/// The level at which a texel is as large as the way to the next pixels. Where some of these have
/// gone another way, it is open, and 0 here. So it is for cubes, and for coordinates that lie
/// apart.
float Machine::getLevelOfQuad(const ISAInstruction &I, Lane &L, const Texture &T) {
  Wave &W = *CurrentWave;
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  const unsigned Own = &L - W.Lanes.data();
  if (T.Form.IsCube || M.so || (Own | 3) >= W.Lanes.size())
    return 0;
  for (unsigned N = 0; N < 4; ++N)
    if (!is_contained(*Together, &W.Lanes[(Own & ~3u) + N]))
      return 0;
  const float Sizes[] = {float(T.Width), float(T.Height), float(T.Layers)};
  float Longest = 0;
  for (unsigned Step : {1, 2}) {
    float Square = 0;
    ISASrcOperand S = I.srcs[0];
    for (unsigned N = 0; N < 2u - M.oneD + M.threeD; ++N, ++S.value.reg.number) {
      const float Way = readFloat(W.Lanes[Own | Step], S) - readFloat(W.Lanes[Own & ~Step], S);
      Square += std::pow(Way * Sizes[N], 2);
    }
    Longest = std::max(Longest, std::sqrt(Square));
  }
  return std::clamp(std::log2(Longest), -15.0f, 15.0f);
}

/// The level that a sample asks for.
float Machine::getLevel(const ISAInstruction &I, Lane &L, const Texture &T) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  if (M.lodz)
    return 0;
  auto Read = [&](unsigned Operand, unsigned N) {
    ISASrcOperand S = I.srcs[Operand];
    S.value.reg.number += N;
    return readFloat(L, S);
  };
  switch (I.opcode) {
  case Opcode::SAML:
    return M.ilod ? I.srcs[1].value.bits : Read(1, M.o ? 2 + M.threeD : 0);
  case Opcode::SAM:
    return std::max(0.0f, getLevelOfQuad(I, L, T));
  case Opcode::SAMB:
    return std::max(0.0f, getLevelOfQuad(I, L, T) + Read(1, M.o ? 2 + M.threeD : 0));
  case Opcode::SAMGQ:
  case Opcode::SAMGP0:
  case Opcode::SAMGP1:
  case Opcode::SAMGP2:
  case Opcode::SAMGP3: {
    if (T.Form.IsCube)
      cannotRun("gradients of a cube have no level here");
    const float Sizes[] = {float(T.Width), float(T.Height), float(T.Layers)};
    float Longest = 0;
    for (unsigned Way : {0, 1}) { // behind four coordinates, or where a1 says
      ISASrcOperand First = I.srcs[0];
      First.value.reg.number = M.s34 ? L.Address[1] >> 8 * Way & 0xFF
                                     : First.value.reg.number + 4 + Way * (2 + M.threeD);
      float Square = 0;
      for (unsigned N = 0; N < 2u + M.threeD; ++N, ++First.value.reg.number)
        Square += std::pow(readFloat(L, First) * Sizes[N], 2);
      Longest = std::max(Longest, std::sqrt(Square));
    }
    return std::max(0.0f, std::log2(Longest));
  }
  default:
    return 0;
  }
}

/// Which side of a cube a direction meets, and where.
static std::array<float, 3> findSide(float X, float Y, float Z) {
  const float Ax = std::fabs(X), Ay = std::fabs(Y), Az = std::fabs(Z);
  const bool IsX = Ax >= Ay && Ax >= Az, IsY = !IsX && Ay >= Az;
  const float Longest = IsX ? Ax : IsY ? Ay : Az;
  const float Right = IsX ? (X < 0 ? Z : -Z) : IsY || Z >= 0 ? X : -X;
  const float Down = !IsY ? -Y : Y < 0 ? -Z : Z;
  const unsigned Side = IsX ? X < 0 : IsY ? 2 + (Y < 0) : 4 + (Z < 0);
  return {(Right / Longest + 1) / 2, (Down / Longest + 1) / 2, float(Side)};
}

/// The texel or layer in which Place lies. Far outside it's no longer told how far.
static int64_t findTexel(float Place) {
  constexpr float Far = float(1ull << 40);
  return std::floor(std::fmax(-Far, std::fmin(Place, Far)));
}

/// The order of coordinates is x, y, z, the value to compare with, the layer. The last ones may
/// stand in the second source, behind the level.
void Machine::sample(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  if (M.pattern == ISATexModifiers::L)
    return gatherRow(I, L);
  Texture &T = getTexture(I, L);
  if (M.iloda || M.clp || M.pattern || (M.threeD && M.so) || (T.Form.IsCube && !M.threeD))
    cannotRun();
  const unsigned NumInFirst = 2 - M.oneD + M.s + M.a - (M.so ? 1 + (M.a && M.s) : 0);
  const bool HasLevel = (I.opcode == Opcode::SAML || I.opcode == Opcode::ISAML) && !M.lodz;
  auto Source = [&](unsigned Operand, unsigned N) {
    if (M.so && Operand == 0 && N >= NumInFirst) {
      Operand = 1;
      N += HasLevel - NumInFirst;
    }
    ISASrcOperand S = I.srcs[Operand];
    S.value.reg.number += N;
    return S;
  };
  int64_t OffsetX = 0, OffsetY = 0;
  if (M.o && I.srcs[1].value.tag == ISAOperandValue::Integer) {
    OffsetX = getTexels(M, I.srcs[1].value.bits, 0);
    OffsetY = getTexels(M, I.srcs[1].value.bits, 1);
  } else if (M.o) {
    OffsetX = int32_t(readInteger(L, Source(1, 0), true));
    OffsetY = int32_t(readInteger(L, Source(1, 1), true));
  }
  const int64_t OffsetZ = M.o && M.threeD ? int32_t(readInteger(L, Source(1, 2), true)) : 0;
  const ISADstOperand &D = I.dsts[0];

  if (I.opcode == Opcode::ISAM || I.opcode == Opcode::ISAML || I.opcode == Opcode::ISAMM) {
    const int64_t X = int32_t(readInteger(L, Source(0, 0), true)) + std::max(M.offset, 0);
    const int64_t Y = M.oneD ? 0 : int32_t(readInteger(L, Source(0, 1), true));
    int64_t Layer = M.a || M.threeD ? int32_t(readInteger(L, Source(0, 2), true)) + OffsetZ : 0;
    if (I.opcode == Opcode::ISAMM) {
      const uint32_t Sample = readInteger(L, Source(0, 2 + M.a), true);
      if (Sample >= T.Form.Samples)
        cannotRun("a texel has no sample " + std::to_string(Sample) + " here");
      Layer = Layer * T.Form.Samples + Sample;
    }
    float Level = 0;
    if (HasLevel && T.Form.LevelAdds)
      Level = M.ilod ? I.srcs[1].value.bits
                     : int32_t(readInteger(L, Source(1, M.o ? 2 + M.threeD : 0), true));
    const std::array<float, 4> *Texel = T.at(X + OffsetX, Y + OffsetY, Layer);
    for (unsigned N = 0; N < 4; ++N)
      if (isWritten(D, N))
        write(L, D, toResult(D, Texel ? (*Texel)[N] + Level * T.Form.LevelAdds : 0), N);
    return;
  }

  const bool IsGather = I.opcode >= Opcode::GATHER4R && I.opcode <= Opcode::GATHER4A;
  const float Middle = IsGather ? 0.5f : 0; // between four texels, or in one
  std::array<float, 3> Place = {readFloat(L, Source(0, 0)), readFloat(L, Source(0, 1))};
  if (M.threeD)
    Place[2] = readFloat(L, Source(0, 2));
  if (T.Form.IsCube)
    Place = findSide(Place[0], Place[1], Place[2]);
  const int64_t X = findTexel(Place[0] * T.Width - Middle) + OffsetX;
  const int64_t Y = findTexel(Place[1] * T.Height - Middle) + OffsetY;
  const float Added = Mem.Samplers.empty() ? 0 : getSampler(I, L);
  const float Reference = M.s ? readFloat(L, Source(0, 2 + M.threeD)) : 0;
  int64_t Layer = M.a ? findTexel(readFloat(L, Source(0, 2 + M.threeD + M.s))) : 0;
  if (T.Form.IsCube)
    Layer = std::clamp<int64_t>(Layer, 0, T.Layers / 6 - 1) * 6 + int64_t(Place[2]);
  else if (M.threeD)
    Layer = findTexel(Place[2] * T.Layers) + OffsetZ;
  const float OfLevel = T.Form.LevelAdds ? getLevel(I, L, T) * T.Form.LevelAdds : 0;
  for (unsigned N = 0; N < 4; ++N) {
    if (!isWritten(D, N))
      continue;
    // Four texels come in this order: lower left, lower right, upper right, upper left.
    const int64_t Right = IsGather && (N == 1 || N == 2), Down = IsGather && N < 2;
    const unsigned Component = IsGather ? unsigned(I.opcode) - unsigned(Opcode::GATHER4R) : N;
    float Value = (*T.at(std::clamp<int64_t>(X + Right, 0, T.Width - 1),
                         std::clamp<int64_t>(Y + Down, 0, T.Height - 1),
                         std::clamp<int64_t>(Layer, 0, T.Layers - 1)))[Component] +
                  OfLevel;
    if (M.s)
      Value = Reference <= Value;
    write(L, D, toResult(D, Value + Added), N);
  }
}

/// Two samples of one texture, each times its weight, and their sum.
void Machine::samplePair(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  if (M.threeD || M.so || M.clp || M.pattern || M.a || M.s || M.o)
    cannotRun();
  Texture &T = getTexture(I, L);
  auto Read = [&](unsigned Operand, unsigned N) {
    ISASrcOperand S = I.srcs[Operand];
    S.value.reg.number += N;
    return readFloat(L, S);
  };
  const float Added = Mem.Samplers.empty() ? 0 : getSampler(I, L);
  std::array<float, 4> Sum = {};
  for (unsigned Sample : {0, 1}) {
    const int64_t X = findTexel(Read(0, 2 * Sample) * T.Width);
    const int64_t Y = findTexel(Read(0, 2 * Sample + 1) * T.Height);
    const float Weight = Read(1, Sample);
    const std::array<float, 4> &Texel =
        *T.at(std::clamp<int64_t>(X, 0, T.Width - 1), std::clamp<int64_t>(Y, 0, T.Height - 1), 0);
    for (unsigned N = 0; N < 4; ++N)
      Sum[N] += (Texel[N] + Added) * Weight;
  }
  for (unsigned N = 0; N < 4; ++N)
    if (const ISADstOperand &D = I.dsts[0]; isWritten(D, N))
      write(L, D, toResult(D, Sum[N]), N);
}

/// The mean of a box around a place, or how much the blocks of two textures differ.
void Machine::processImage(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  using Mods = ISATexModifiers;
  const bool IsBox = M.imageOperation == Mods::Pcmn, IsSquared = M.imageOperation == Mods::Ssd;
  const bool IsBindless = I.opcode == Opcode::IMG_BINDLESS;
  if (!IsBox && !IsSquared && M.imageOperation != Mods::Sad)
    cannotRun();
  auto Source = [&](unsigned Operand, unsigned N) {
    ISASrcOperand S = I.srcs[Operand];
    S.value.reg.number += N;
    return S;
  };
  auto GetTexture = [&](uint32_t Number) -> Texture & {
    auto Found = Mem.Textures.find(Number);
    if (Found == Mem.Textures.end())
      cannotRun("the test has no texture " + std::to_string(Number));
    return Found->second;
  };
  auto GetTexel = [&](Texture &T, int64_t X, int64_t Y) -> std::array<float, 4> & {
    auto *Texel = T.at(X, Y, 0);
    if (!Texel)
      cannotRun("a block goes over the edge of its texture");
    return *Texel;
  };
  // With slots the place of the second source stands in an address register, with descriptors the
  // set and the number of the second texture.
  uint32_t Number = I.srcs.back().value.bits, SecondNumber = L.Address[1] >> 7 & 15;
  ISASrcOperand Block = I.srcs[IsBindless];
  if (IsBindless) {
    if (M.mode == NumbersInWord) {
      Number >>= 4;
    } else if (M.mode != NumberInA1) {
      Number = readRaw(L, Source(I.srcs.size() - 1, 0));
      SecondNumber = readRaw(L, Source(I.srcs.size() - 1, 2));
    }
    Number = PipelineLayout::getDescriptor(M.base, Number);
    SecondNumber = PipelineLayout::getDescriptor(
        hasOwnSets(M.mode) ? L.Address[1] >> A1SecondSetShift & A1SetMask : M.base, SecondNumber);
  } else {
    Block.value.reg.number = L.Address[1];
    for (const ISASrcOperand &S : I.srcs)
      if (S.value.tag == ISAOperandValue::Weight)
        SecondNumber = S.value.bits;
  }
  Texture &T = GetTexture(Number);
  const float X = readFloat(L, Source(0, 0)), Y = readFloat(L, Source(0, 1));
  const uint32_t First = readRaw(L, Block);
  ++Block.value.reg.number;
  const uint32_t Second = readRaw(L, Block);
  double Sums[4] = {};

  if (IsBox) { // the size in 64ths, and the weight of a texel
    const double Size[2] = {(First & 0xFFFF) / 64.0, (First >> 16) / 64.0};
    const double Weight = halfBitsToFloat(Second);
    const double Left = X * T.Width - Size[0] / 2, Top = Y * T.Height - Size[1] / 2;
    auto Overlap = [](double Start, double Length, double Texel) {
      return std::min(Start + Length, Texel + 1) - std::max(Start, Texel);
    };
    for (double Row = std::floor(Top); Row < Top + Size[1]; ++Row)
      for (double Column = std::floor(Left); Column < Left + Size[0]; ++Column)
        for (unsigned N = 0; N < 4; ++N)
          Sums[N] += GetTexel(T, Column, Row)[N] * Weight * Overlap(Left, Size[0], Column) *
                     Overlap(Top, Size[1], Row);
  } else { // the other block's place, and the size of both
    Texture &Other = GetTexture(SecondNumber);
    for (uint32_t Row = 0; Row < Second >> 16; ++Row)
      for (uint32_t Column = 0; Column < (Second & 0xFFFF); ++Column)
        for (unsigned N = 0; N < 4; ++N) {
          const double Difference =
              double(GetTexel(T, X + Column, Y + Row)[N]) -
              GetTexel(Other, (First & 0xFFFF) + Column, (First >> 16) + Row)[N];
          Sums[N] += IsSquared ? Difference * Difference : std::fabs(Difference);
        }
  }
  for (unsigned N = 0; N < 4; ++N)
    if (isWritten(I.dsts[0], N))
      write(L, I.dsts[0], toResult(I.dsts[0], Sums[N]), N);
}

void Machine::queryTexture(const ISAInstruction &I, Lane &L) {
  Texture &T = getTexture(I, L);
  const uint32_t Levels = 1, Samples = T.Form.Samples;
  const uint32_t Layers = T.Layers / (T.Form.IsCube ? 6 : Samples);
  const bool IsFlat = std::get<ISATexModifiers>(I.modifiers).a || T.Form.IsCube;
  std::array<uint32_t, 4> Values = {T.Width * T.Form.Elements, T.Height, IsFlat ? 0 : Layers,
                                    Layers};
  if (I.opcode == Opcode::GETINFO)
    Values = {0, 0, Levels, Samples};
  for (unsigned N = 0; N < 4; ++N)
    if (isWritten(I.dsts[0], N))
      write(L, I.dsts[0], Values[N], N);
}

/// The target has four samples for each pixel. Their places count from its middle, and upwards: the
/// shader turns them into the frame of gl_FragCoord, which counts downwards here.
void Machine::querySamples(const ISAInstruction &I, Lane &L) {
  static constexpr float Places[4][2] = {
      {-0.125f, 0.375f}, {0.375f, 0.125f}, {-0.375f, -0.125f}, {0.125f, -0.375f}};
  const ISADstOperand &D = I.dsts[0];
  for (unsigned N = 0; N < 4; ++N) {
    if (!isWritten(D, N))
      continue;
    if (I.opcode == Opcode::RGETINFO)
      write(L, D, N == 3 ? std::size(Places) : 0, N);
    else
      writeFloat(L, D, N < 2 ? Places[readRaw(L, I.srcs[0]) % 4][N] : 0, true, true, N);
  }
}

/// Two numbers with 8 binary places: the level that a sample would read, and the one that its size
/// on the screen asks for.
void Machine::queryLevel(const ISAInstruction &I, Wave &W, LaneList &Active) {
  for (Lane *L : Active) {
    beginLane(*L);
    const Texture &T = getTexture(I, *L);
    const unsigned Own = L - W.Lanes.data();
    if ((Own | 3) >= W.Lanes.size())
      cannotRun("the quad isn't whole");
    float Longest = 0; // of the ways to the next pixels, in texels
    for (unsigned Step : {1, 2}) {
      float Square = 0;
      for (unsigned N : {0, 1}) {
        ISASrcOperand S = I.srcs[0];
        S.value.reg.number += N;
        const float Way = readFloat(W.Lanes[Own | Step], S) - readFloat(W.Lanes[Own & ~Step], S);
        Square += std::pow(Way * (N ? T.Height : T.Width), 2);
      }
      Longest = std::max(Longest, std::sqrt(Square));
    }
    const int Asked = std::lround(std::clamp(std::log2(Longest), -127.0f, 127.0f) * 256);
    const int Levels[2] = {0, Asked}; // the texture has only one
    for (unsigned N : {0, 1})
      if (isWritten(I.dsts[0], N))
        write(*L, I.dsts[0], Levels[N], N);
  }
}

/// Differences and values of the other pixels in a block of 2x2.
void Machine::exchangeInQuad(const ISAInstruction &I, Wave &W, LaneList &Active) {
  const ISADstOperand &D = I.dsts[0];
  for (Lane *L : Active) {
    beginLane(*L);
    const unsigned Own = L - W.Lanes.data();
    auto Neighbour = [&](unsigned Number) -> Lane & {
      if (Number >= W.Lanes.size())
        cannotRun("the quad isn't whole");
      if (!is_contained(Active, &W.Lanes[Number]))
        fault("needs a pixel that has gone another way");
      return W.Lanes[Number];
    };
    unsigned From = Own;
    if (I.opcode == Opcode::QUAD_SHUFFLE)
      switch (std::get<ISATexModifiers>(I.modifiers).shuffleMode) {
      case ISATexModifiers::Horiz:
        From = Own ^ 1;
        break;
      case ISATexModifiers::Vert:
        From = Own ^ 2;
        break;
      case ISATexModifiers::Diag:
        From = Own ^ 3;
        break;
      default:
        From = (Own & ~3u) | (readRaw(*L, I.srcs[1]) & 3);
      }
    const unsigned Step = I.opcode == Opcode::DSX || I.opcode == Opcode::DSXPP ? 1 : 2;
    for (unsigned N = 0; N < 4; ++N) {
      if (D.writeMask ? !isWritten(D, N) : N > 0)
        continue;
      ISASrcOperand S = I.srcs[0];
      S.value.reg.number += N;
      if (I.opcode == Opcode::QUAD_SHUFFLE) {
        write(*L, D, readRaw(Neighbour(From), S), N);
        continue;
      }
      const double Difference =
          double(readFloat(Neighbour(Own | Step), S)) - readFloat(Neighbour(Own & ~Step), S);
      writeFloat(*L, D, Difference, S.precision == ISAPrecision::Half, true, N);
    }
  }
}

/// The upper half of each cluster takes the value of the last active lane in the lower half.
void Machine::broadcastInClusters(const ISAInstruction &I, Wave &W, LaneList &Active) {
  const unsigned Width = std::get<ISATexModifiers>(I.modifiers).width;
  const LaneList Counted = getCounted(Active);
  for (Lane *L : Active) {
    const unsigned Own = L - W.Lanes.data();
    Lane *Last = nullptr;
    for (Lane *Other : Counted) {
      const unsigned Number = Other - W.Lanes.data();
      if (Number / Width == Own / Width && Number % Width < Width / 2)
        Last = Other;
    }
    if (Last && Own % Width >= Width / 2)
      write(*L, I.dsts[0], readRaw(*Last, I.srcs[0]));
  }
}

void Machine::executeTexture(const ISAInstruction &I, Wave &W, LaneList &Active) {
  switch (I.opcode) {
  case Opcode::SAM:
  case Opcode::SAMB:
  case Opcode::SAML:
  case Opcode::SAMGQ:
  case Opcode::ISAM:
  case Opcode::ISAML:
  case Opcode::ISAMM:
  case Opcode::GATHER4R:
  case Opcode::GATHER4G:
  case Opcode::GATHER4B:
  case Opcode::GATHER4A:
    for (Lane *L : Active) {
      beginLane(*L);
      sample(I, *L);
    }
    return;
  case Opcode::SAMDP2:
  case Opcode::SAMLDP2:
    for (Lane *L : Active) {
      beginLane(*L);
      samplePair(I, *L);
    }
    return;
  case Opcode::SAMGP0:
  case Opcode::SAMGP1:
  case Opcode::SAMGP2:
  case Opcode::SAMGP3: // each for one pixel of the quad
    for (Lane *L : Active)
      if ((L - W.Lanes.data()) % 4 == unsigned(I.opcode) - unsigned(Opcode::SAMGP0)) {
        beginLane(*L);
        sample(I, *L);
      }
    return;
  case Opcode::IMG:
  case Opcode::IMG_BINDLESS:
    for (Lane *L : Active) {
      beginLane(*L);
      processImage(I, *L);
    }
    return;
  case Opcode::GETLOD:
    return queryLevel(I, W, Active);
  case Opcode::GETSIZE:
  case Opcode::GETBUF:
  case Opcode::GETINFO:
    for (Lane *L : Active)
      queryTexture(I, *L);
    return;
  case Opcode::RGETINFO:
  case Opcode::RGETPOS:
    for (Lane *L : Active) {
      beginLane(*L);
      querySamples(I, *L);
    }
    return;
  case Opcode::DSX:
  case Opcode::DSY:
  case Opcode::DSXPP:
  case Opcode::DSYPP:
  case Opcode::QUAD_SHUFFLE:
    return exchangeInQuad(I, W, Active);
  case Opcode::BRCST_ACTIVE:
    return broadcastInClusters(I, W, Active);
  case Opcode::TCINV:
    return;
  default:
    cannotRun();
  }
}

} // namespace zgpu::execution
