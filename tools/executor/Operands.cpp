//===- Operands.cpp - Reading and writing registers -----------------------===//

#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::execution {

static float flush(float Value) {
  return std::fpclassify(Value) == FP_SUBNORMAL ? std::copysign(0.0f, Value) : Value;
}

unsigned Machine::getPlace(const ISARegisterRef &Reg, bool IsHalf) const {
  const unsigned N = Reg.number;
  switch (Reg.file) {
  case ISARegisterFile::Gpr:
    if (!IsHalf && N < Lane::NumFull)
      return 2 * N;
    if (IsHalf && P.HasMergedRegisters && N < Lane::NumFull) {
      // The first private half registers lie in the first private full one.
      constexpr unsigned FirstPrivate = 32 * 4;
      return N < FirstPrivate || !P.HasPrivateRegisters ? N : FirstPrivate + N;
    }
    if (IsHalf && N < Lane::NumFull)
      return Lane::HalfFile + N;
    break;
  case ISARegisterFile::Uniform: {
    const unsigned Component = N >= 192 ? N - 192 : N;
    if (Component < 32)
      return Lane::UniformFile + (IsHalf ? Component : 2 * Component);
    break;
  }
  case ISARegisterFile::EfuLocal:
    return Lane::EfuFile + 2 * (N & 3);
  case ISARegisterFile::Address:
    return Lane::AddressFile + (N & 1);
  case ISARegisterFile::Predicate:
  case ISARegisterFile::UniformPredicate: // the same ones, written by the scalar ALU
    return Lane::PredicateFile + (N & 3);
  default:
    break;
  }
  return ~0u;
}

std::string Machine::getName(const ISARegisterRef &Reg, bool IsHalf) const {
  const std::string Dot = std::string(".") + "xyzw"[Reg.number & 3];
  const std::string Number = std::to_string(Reg.number >> 2);
  const std::string Half = IsHalf ? "h" : "";
  switch (Reg.file) {
  case ISARegisterFile::Gpr:
    return Half + "r" + Number + Dot;
  case ISARegisterFile::Uniform:
    return Half + "sr" + Number + Dot;
  case ISARegisterFile::Constant:
    return Half + "c" + Number + Dot;
  case ISARegisterFile::Address:
    return "a" + std::to_string(Reg.number & 1);
  case ISARegisterFile::Predicate:
    return "p0" + Dot;
  case ISARegisterFile::UniformPredicate:
    return "up0" + Dot;
  case ISARegisterFile::EfuLocal:
    return Half + "er" + Dot;
  default:
    return "register " + std::to_string(Reg.number);
  }
}

uint32_t Machine::readRegister(Lane &L, ISARegisterRef Reg, bool IsHalf, bool IsInteger) {
  const bool IsIndexed = Reg.relative;
  if (IsIndexed) {
    noteRead(L, Lane::AddressFile, 1, [] { return std::string("a0"); });
    Reg.number += int16_t(L.Address[0]);
    Reg.relative = false;
  }
  if (Reg.file == ISARegisterFile::Dummy)
    return 0;
  if (Reg.file == ISARegisterFile::Local) {
    noteLocalOperand(L);
    const unsigned Size = IsHalf ? 2 : 4;
    uint32_t Value = 0;
    if (uint8_t *Bytes = findBytes(ISASpace::L, L, uint64_t(Reg.number) * Size, Size, false))
      memcpy(&Value, Bytes, Size);
    return Value;
  }
  // An element may be read before it is known that the index is right, and nobody wants it then.
  constexpr uint32_t Anything = 0xA5A5A5A5;
  if (Reg.file == ISARegisterFile::Constant) {
    const bool IsPacked = IsHalf && P.IsKernel;
    const unsigned Word = IsPacked ? Reg.number / 2 : Reg.number;
    if (IsIndexed && (Word / 4 < L.ConstantRows[0] || Word / 4 > L.ConstantRows[1]))
      return 0;
    if (Word >= Memory::NumConstants || !Mem.IsConstantSet[Word]) {
      if (IsIndexed)
        return Anything;
      fault("reads " + getName(Reg, IsHalf) + ", which nobody has set");
      return 0;
    }
    noteConstantRead(L, Word, [&] { return getName(Reg, IsHalf); });
    const uint32_t Value = Mem.Constants[Word];
    if (IsPacked)
      return Value >> 16 * (Reg.number & 1) & 0xFFFF;
    if (IsHalf && IsInteger)
      return Value & 0xFFFF;
    return IsHalf ? makeHalf(RoundTowardZero, BitsToFloat(Value)).Bits : Value;
  }

  const unsigned Place = getPlace(Reg, IsHalf);
  if (Place == ~0u) {
    if (IsIndexed)
      return Anything;
    cannotRun(getName(Reg, IsHalf) + " doesn't exist");
  }
  const bool IsBit = Place >= Lane::AddressFile && Place < Lane::UniformFile;
  const unsigned NumHalves = IsHalf || IsBit ? 1 : 2;
  if (auto Alias = L.Aliases.find(Place); Alias != L.Aliases.end())
    return NumHalves == 1 ? Alias->second : Alias->second | uint32_t(L.Aliases[Place + 1]) << 16;
  noteRead(L, Place, NumHalves, [&] { return getName(Reg, IsHalf); });
  if (Place >= Lane::UniformFile) {
    const uint16_t *Halves = &CurrentWave->Uniform[Place - Lane::UniformFile];
    return IsHalf ? Halves[0] : Halves[0] | uint32_t(Halves[1]) << 16;
  }
  if (Place >= Lane::PredicateFile)
    return L.Predicates[Place - Lane::PredicateFile];
  if (Place >= Lane::AddressFile)
    return L.Address[Place - Lane::AddressFile];
  return IsHalf ? L.Registers[Place] : L.Registers[Place] | uint32_t(L.Registers[Place + 1]) << 16;
}

uint32_t Machine::readRaw(Lane &L, const ISASrcOperand &S, unsigned Repeat, bool IsInteger) {
  const bool IsHalf = S.precision == ISAPrecision::Half;
  const unsigned Step = S.r ? Repeat : 0;
  uint32_t Value;
  switch (S.value.tag) {
  case ISAOperandValue::Register: {
    ISARegisterRef Reg = S.value.reg;
    Reg.number += Step;
    Value = readRegister(L, Reg, IsHalf, IsInteger);
    break;
  }
  case ISAOperandValue::Integer:
  case ISAOperandValue::RawBits:
    Value = S.value.bits + Step;
    break;
  case ISAOperandValue::FloatBits:
    Value = S.value.bits;
    break;
  case ISAOperandValue::NamedConstant: {
    static constexpr double Values[] = {0.0,
                                        0.5,
                                        1.0,
                                        2.0,
                                        2.718281828459045,
                                        3.141592653589793,
                                        0.3183098861837907,
                                        0.6931471805599453,
                                        1.4426950408889634,
                                        0.3010299956639812,
                                        3.321928094887362,
                                        4.0};
    const float Constant = Values[S.value.bits % 12];
    Value = IsHalf ? makeHalf(RoundNearestEven, Constant).Bits : FloatToBits(Constant);
    break;
  }
  default:
    cannotRun("an operand has no value");
  }
  if (S.high || S.low)
    Value = S.high ? Value >> 16 : Value & 0xFFFF;
  return IsHalf ? Value & 0xFFFF : Value;
}

float Machine::readFloat(Lane &L, const ISASrcOperand &S, unsigned Repeat) {
  const uint32_t Raw = readRaw(L, S, Repeat);
  const bool IsHalf = S.precision == ISAPrecision::Half || S.high || S.low;
  float Value = flush(IsHalf ? halfBitsToFloat(Raw) : BitsToFloat(Raw));
  if (std::isnan(Value))
    return Value;
  if (S.abs)
    Value = std::fabs(Value);
  return S.neg ? -Value : Value;
}

uint32_t Machine::readInteger(Lane &L, const ISASrcOperand &S, bool IsSigned, unsigned Repeat) {
  uint32_t Value = readRaw(L, S, Repeat, /*IsInteger=*/true);
  const bool IsHalf = S.precision == ISAPrecision::Half;
  if (IsSigned && IsHalf)
    Value = int16_t(Value);
  if (S.abs && int32_t(Value) < 0)
    Value = -Value;
  if (S.neg)
    Value = -Value;
  if (S.not_)
    Value = ~Value;
  return IsHalf && !IsSigned ? Value & 0xFFFF : Value;
}

bool Machine::readPredicate(Lane &L, const ISASrcOperand &S) {
  return (readRaw(L, S) != 0) != S.inverted;
}

void Machine::writeRegister(Lane &L, ISARegisterRef Reg, bool IsHalf, uint32_t Value,
                            unsigned Component) {
  if (Reg.relative) {
    noteRead(L, Lane::AddressFile, 1, [] { return std::string("a0"); });
    Reg.number += int16_t(L.Address[0]);
    Reg.relative = false;
  }
  Reg.number += Component;
  Pending.push_back(
      {&L, Reg, IsHalf, Value, CopiesGap, isWatched(L) ? Sources : std::vector<int>()});
}

void Machine::write(Lane &L, const ISADstOperand &D, uint32_t Value, unsigned Component) {
  if (D.value.tag == ISAOperandValue::Register)
    return writeRegister(L, D.value.reg, D.precision == ISAPrecision::Half, Value,
                         Component + CurrentRepeat);
  if (D.value.tag != ISAOperandValue::None)
    cannotRun("the result goes to no register");
}

void Machine::writeFloat(Lane &L, const ISADstOperand &D, double Value, bool IsHalfOperation,
                         bool IsRoundedToNearest, unsigned Component) {
  float Result = flush(Value);
  // Halves are rounded from the exact value: a float in between would round twice.
  if (IsHalfOperation && IsRoundedToNearest && double(Result) != Value) {
    const float Toward = std::nextafter(Result, Value > Result ? INFINITY : -INFINITY);
    if (!(FloatToBits(Result) & 1))
      Result = Toward;
  }
  if (D.clamp || D.sat)
    Result = Result > 0 ? std::min(Result, 1.0f) : 0.0f; // a NaN gives 0
  if (IsHalfOperation)
    Result = makeHalf(IsRoundedToNearest ? RoundNearestEven : RoundTowardZero, Result).toFloat();
  const bool IsHalf = D.precision == ISAPrecision::Half;
  write(L, D, IsHalf ? makeHalf(RoundTowardZero, Result).Bits : FloatToBits(flush(Result)),
        Component);
}

/// As an integer or as a float, whatever it looks like.
static raw_ostream &printValue(raw_ostream &OS, const std::string &Name, uint32_t Value,
                               bool IsHalf) {
  OS << Name << " = " << format_hex(Value, 10) << " (";
  const float Float = IsHalf ? halfBitsToFloat(Value) : BitsToFloat(Value);
  if (std::fabs(Float) > 1e-9f && std::fabs(Float) < 1e12f)
    OS << Float;
  else
    OS << int32_t(Value);
  return OS << ')';
}

void Machine::commit() {
  for (const PendingWrite &W : Pending) {
    if (W.Reg.file == ISARegisterFile::Dummy)
      continue;
    const unsigned Place = getPlace(W.Reg, W.IsHalf);
    if (Place == ~0u)
      cannotRun(getName(W.Reg, W.IsHalf) + " can't be written");
    Lane &L = *W.L;
    const bool IsBit = Place >= Lane::AddressFile && Place < Lane::UniformFile;
    const unsigned NumHalves = W.IsHalf || IsBit ? 1 : 2;
    CurrentLane = &L;
    noteWrite(L, Place, NumHalves, [&] { return getName(W.Reg, W.IsHalf); });
    if (isWatched(L)) {
      Origins.resize(Lane::NumPlaces, -1);
      std::fill_n(Origins.begin() + Place, NumHalves, History.size());
      std::string Result;
      raw_string_ostream OS(Result);
      printValue(OS, getName(W.Reg, W.IsHalf), W.Value, W.IsHalf);
      History.push_back({CurrentWord, OS.str(), W.Sources});
    }
    if (Trace)
      printValue(*Trace << "    ", getName(W.Reg, W.IsHalf), W.Value, W.IsHalf) << '\n';
    for (unsigned I = 0; I < NumHalves; ++I) {
      const uint16_t Half = W.Value >> 16 * I;
      if (Place >= Lane::UniformFile) {
        CurrentWave->Uniform[Place - Lane::UniformFile + I] = Half;
        for (Lane &Other : CurrentWave->Lanes)
          Other.IsSet.set(Place + I);
      } else if (Place >= Lane::PredicateFile) {
        L.Predicates[Place - Lane::PredicateFile] = W.Value != 0;
      } else if (Place >= Lane::AddressFile) {
        L.Address[Place - Lane::AddressFile] = Half;
      } else {
        L.Registers[Place + I] = Half;
      }
      L.IsSet.set(Place + I, !W.IsGap);
    }
  }
  Pending.clear();
}

} // namespace zgpu::execution
