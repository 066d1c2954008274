//===- Moves.cpp - Moves and conversions ----------------------------------===//

#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {

static bool isFloat(ISAType T) { return T == ISAType::F16 || T == ISAType::F32; }
static bool isSigned(ISAType T) {
  return T == ISAType::S16 || T == ISAType::S32 || T == ISAType::S8 || T == ISAType::S8_16 ||
         T == ISAType::S8_32 || T == ISAType::U8;
}
static bool isByte(ISAType T) {
  return T == ISAType::S8 || T == ISAType::S8_16 || T == ISAType::S8_32 || T == ISAType::U8;
}
static unsigned getWidth(ISAType T) {
  return isByte(T) ? 8 : T == ISAType::F16 || T == ISAType::U16 || T == ISAType::S16 ? 16 : 32;
}

static uint32_t getRoundingCode(ISARounding Rounding) {
  switch (Rounding) {
  case ISARounding::None:
    return RoundTowardZero;
  case ISARounding::Even:
    return RoundNearestEven;
  case ISARounding::PosInfinity:
    return RoundUp;
  case ISARounding::NegInfinity:
    return RoundDown;
  }
  return RoundTowardZero;
}

static double roundToInteger(double Value, ISARounding Rounding) {
  switch (Rounding) {
  case ISARounding::None:
    return std::trunc(Value);
  case ISARounding::Even:
    return std::nearbyint(Value);
  case ISARounding::PosInfinity:
    return std::ceil(Value);
  case ISARounding::NegInfinity:
    return std::floor(Value);
  }
  return Value;
}

static uint32_t convert(uint32_t Bits, ISAType From, ISAType To, const ISADstOperand &D) {
  const bool Saturates = D.sat || D.satMasked;
  if (From == To && !D.clamp)
    return Bits;
  if (isFloat(From)) {
    const float Value = From == ISAType::F16 ? halfBitsToFloat(Bits) : BitsToFloat(Bits);
    if (isFloat(To)) {
      float Result = Value;
      if (D.clamp)
        Result = Result > 0 ? std::min(Result, 1.0f) : 0.0f;
      return To == ISAType::F16 ? makeHalf(getRoundingCode(D.rounding), Result).Bits
                                : FloatToBits(Result);
    }
    if (std::isnan(Value))
      return 0;
    const unsigned Width = getWidth(To);
    const double Low = isSigned(To) ? minIntN(Width) : 0;
    const double High = isSigned(To) ? double(maxIntN(Width)) : double(maxUIntN(Width));
    return uint32_t(int64_t(std::clamp(roundToInteger(Value, D.rounding), Low, High)));
  }

  const unsigned Width = getWidth(From);
  const int64_t Value = isSigned(From) ? SignExtend64(Bits, Width)
                                       : int64_t(Bits & maskTrailingOnes<uint32_t>(Width));
  if (To == ISAType::F32) {
    // Without a word about it, bits that have no room are cut off.
    const bool IsUp =
        D.rounding == ISARounding::PosInfinity || (D.rounding == ISARounding::None && Value < 0);
    float Result = Value; // to nearest
    if (D.rounding != ISARounding::Even && IsUp && double(Result) < double(Value))
      Result = std::nextafter(Result, INFINITY);
    if (D.rounding != ISARounding::Even && !IsUp && double(Result) > double(Value))
      Result = std::nextafter(Result, -INFINITY);
    return FloatToBits(Result);
  }
  if (To == ISAType::F16)
    return makeHalf(getRoundingCode(D.rounding), float(Value)).Bits;
  if (!Saturates)
    return Value;
  const unsigned Target = getWidth(To);
  return isSigned(To) ? std::clamp<int64_t>(Value, minIntN(Target), maxIntN(Target))
                      : std::clamp<int64_t>(Value, 0, maxUIntN(Target));
}

void Machine::executeMove(const ISAInstruction &I, Wave &W, LaneList &Active) {
  ISAMovModifiers Types;
  if (auto *M = std::get_if<ISAMovModifiers>(&I.modifiers))
    Types = *M;
  const bool IsToUniform = I.dsts[0].value.tag == ISAOperandValue::Register &&
                           I.dsts[0].value.reg.file == ISARegisterFile::Uniform;
  if (!IsToUniform && (I.opcode == Opcode::MOVMSK || I.opcode == Opcode::GETCYCLE))
    cannotRun("it writes to a uniform register only");

  switch (I.opcode) {
  case Opcode::MOVMSK: {
    std::array<uint32_t, 4> Mask = {}; // a wave has up to 128 fibers
    for (Lane *L : getCounted(Active))
      Mask[(L - W.Lanes.data()) / 32] |= 1u << (L - W.Lanes.data()) % 32;
    for (Lane *L : Active)
      for (unsigned N = 0; N < std::max(1u, Types.width / 32); ++N)
        write(*L, I.dsts[0], Mask[N], N);
    return;
  }
  case Opcode::GETCYCLE:
    for (Lane *L : Active)
      for (unsigned N = 0; N <= I.flags.rpt; ++N)
        write(*L, I.dsts[0], L->Clock >> 32 * N, N);
    return;
  case Opcode::MOVA:
  case Opcode::MOVA_U:
  case Opcode::MOVA_R:
  case Opcode::MOVA_U_R:
  case Opcode::MOVA1:
  case Opcode::MOVA1_U: {
    const bool IsFirst = I.opcode != Opcode::MOVA1 && I.opcode != Opcode::MOVA1_U;
    const bool IsBounded = I.opcode == Opcode::MOVA_R || I.opcode == Opcode::MOVA_U_R;
    for (Lane *L : Active) {
      writeRegister(*L, {ISARegisterFile::Address, false, IsFirst ? 0 : 1}, true,
                    readRaw(*L, I.srcs[0]) & 0xFFFF);
      if (IsBounded)
        L->ConstantRows = {readRaw(*L, I.srcs[1]), readRaw(*L, I.srcs[2])};
      else if (IsFirst)
        L->ConstantRows = {0, ~0u};
    }
    return;
  }
  case Opcode::MOV:
  case Opcode::COV:
  case Opcode::MOVS:
  case Opcode::SWZ:
  case Opcode::GAT:
  case Opcode::SCT:
    break;
  default:
    cannotRun();
  }

  Lane *Giver = nullptr;
  unsigned NumMoves = 1;
  if (I.opcode == Opcode::SWZ || I.opcode == Opcode::GAT || I.opcode == Opcode::SCT) {
    NumMoves = I.opcode == Opcode::SWZ ? 2 : 4;
  } else if (IsToUniform) {
    // One lane gives the value for all: the lowest one, or the one that the second source names.
    Giver = getVoters(Active)[0];
    if (I.srcs.size() > 1) {
      const uint32_t Number = readRaw(*Active[0], I.srcs[1]);
      if (Number >= W.Lanes.size())
        cannotRun("lane " + std::to_string(Number) + " doesn't exist");
      Giver = &W.Lanes[Number];
    }
  }

  for (Lane *L : Active)
    for (CurrentRepeat = 0; CurrentRepeat <= I.flags.rpt; ++CurrentRepeat)
      for (unsigned N = 0; N < NumMoves; ++N) {
        Lane &From = Giver ? *Giver : *L;
        beginLane(*L);
        // A move that has one operand on a side goes on with its neighbours.
        ISASrcOperand Source = N < I.srcs.size() && NumMoves > 1 ? I.srcs[N] : I.srcs[0];
        const bool HasOwnSource = NumMoves == 1 || I.srcs.size() > 1;
        if (!HasOwnSource)
          Source.value.reg.number += N;
        const bool HasOwnResult = NumMoves > 1 && I.dsts.size() > 1;
        const ISADstOperand &D = HasOwnResult ? I.dsts[N] : I.dsts[0];
        IsCopy = Types.first == Types.second && !Source.neg && !Source.abs && !IsToUniform;
        uint32_t Value;
        if (isFloat(Types.first) && (Source.neg || Source.abs)) {
          const float F = readFloat(From, Source, CurrentRepeat);
          Value = Types.first == ISAType::F16 ? makeHalf(RoundTowardZero, F).Bits : FloatToBits(F);
        } else {
          Value = isFloat(Types.first) ? readRaw(From, Source, CurrentRepeat)
                                       : readInteger(From, Source, false, CurrentRepeat);
        }
        write(*L, D, convert(Value, Types.first, Types.second, D), HasOwnResult ? 0 : N);
        IsCopy = CopiesGap = false;
      }
  CurrentRepeat = 0;
}

} // namespace zgpu::execution
