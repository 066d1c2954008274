//===- MemoryAccess.cpp - Loads, stores and atomics -----------------------===//

#include "../zcc/PipelineLayout.h"
#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "ShaderObject/InstructionWord.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/SaveAndRestore.h"

using namespace llvm;

namespace zgpu::execution {

std::array<float, 4> *Texture::at(int64_t X, int64_t Y, int64_t Layer) {
  if (X < 0 || Y < 0 || Layer < 0 || X >= Width || Y >= Height || Layer >= Layers)
    return nullptr;
  return &Texels[(Layer * Height + Y) * Width + X];
}

void Memory::describeBuffers(const GpuCapabilities &Chip) {
  constexpr uint64_t FirstBuffer = 0x80000000, Alignment = 4096;
  constexpr uint32_t FirstDescribed = PipelineLayout::getDescriptor(0, 0);
  const unsigned DescriptorBytes = Chip.getUnsignedValue(ChipValue::ZV_DESCRIPTOR_BYTES);
  const unsigned AddressByte = Chip.getFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING) ? 0 : 16;
  uint64_t Address = FirstBuffer;
  for (auto Buffer = Buffers.lower_bound(FirstDescribed); Buffer != Buffers.end(); ++Buffer) {
    const uint32_t Set = Buffer->first / FirstDescribed - 1,
                   Number = Buffer->first % FirstDescribed;
    std::vector<uint8_t> &Descriptors = Global[DescriptorSets + Set * DescriptorSetBytes];
    Descriptors.resize(std::max<size_t>(Descriptors.size(), (Number + 1) * DescriptorBytes));
    support::endian::write64le(&Descriptors[Number * DescriptorBytes + AddressByte], Address);
    DescribedBuffers[Address] = Buffer->first;
    Address = alignTo(Address + Buffer->second.size() * sizeof(uint32_t) + 1, Alignment);
  }
}

std::vector<uint32_t> *Memory::findBuffer(unsigned Slot) {
  if (auto Same = SameBuffers.find(Slot); Same != SameBuffers.end())
    Slot = Same->second;
  auto Buffer = Buffers.find(Slot);
  return Buffer == Buffers.end() ? nullptr : &Buffer->second;
}

uint8_t *Memory::findGlobal(uint64_t Address, unsigned Size) {
  if (auto Next = DescribedBuffers.upper_bound(Address); Next != DescribedBuffers.begin()) {
    const auto &[Begin, Number] = *std::prev(Next);
    std::vector<uint32_t> &Words = *findBuffer(Number);
    if (Address - Begin + Size <= Words.size() * sizeof(uint32_t))
      return reinterpret_cast<uint8_t *>(Words.data()) + (Address - Begin);
  }
  auto Region = Global.upper_bound(Address);
  if (Region == Global.begin())
    return nullptr;
  --Region;
  const uint64_t Offset = Address - Region->first;
  if (Offset + Size > Region->second.size())
    return nullptr;
  return &Region->second[Offset];
}

uint8_t *Machine::findBytes(ISASpace Space, Lane &L, uint64_t Address, unsigned Size,
                            bool IsStore) {
  if (Space == ISASpace::Gen) {
    if (Address - Memory::LocalWindow < Memory::WindowSize)
      return findBytes(ISASpace::L, L, Address - Memory::LocalWindow, Size, IsStore);
    if (Address - Memory::PrivateWindow < Memory::WindowSize)
      return findBytes(ISASpace::P, L, Address - Memory::PrivateWindow, Size, IsStore);
    Space = ISASpace::G;
  }

  uint8_t *Bytes = nullptr;
  std::vector<bool> *IsSet = nullptr;
  const char *Name = "global";
  if (Space == ISASpace::L) {
    Name = "local";
    if (Address + Size <= Mem.Local.size())
      Bytes = &Mem.Local[Address];
    Mem.IsLocalSet.resize(Mem.Local.size());
    IsSet = Mem.AllowsUnset ? nullptr : &Mem.IsLocalSet;
  } else if (Space == ISASpace::P) {
    Name = "private";
    if (Address + Size <= P.StackSize) {
      if (L.Private.size() < Address + Size) {
        L.Private.resize(Address + Size, 0xCD);
        L.IsPrivateSet.resize(Address + Size);
      }
      Bytes = &L.Private[Address];
    }
    IsSet = Mem.AllowsUnset ? nullptr : &L.IsPrivateSet;
    if (IsStore)
      L.PrivateGaps.erase(L.PrivateGaps.lower_bound(Address),
                          L.PrivateGaps.lower_bound(Address + Size));
  } else if (Space == ISASpace::G) {
    Bytes = Mem.findGlobal(Address, Size);
  } else {
    cannotRun("this memory isn't there");
  }
  if (!Bytes) {
    fault("accesses " + std::to_string(Size) + " bytes at " + std::to_string(Address) + " of " +
          Name + " memory, which don't belong to the shader");
    return nullptr;
  }
  for (unsigned N = 0; IsSet && N < Size; ++N) {
    if (!IsStore && !(*IsSet)[Address + N])
      fault("reads byte " + std::to_string(Address + N) + " of " + Name +
            " memory, which nobody has set");
    (*IsSet)[Address + N] = true;
  }
  if (!IsStore && Space != ISASpace::P)
    noteShared(Bytes, Size, false);
  return Bytes;
}

uint64_t Machine::getAddress(Lane &L, const ISAAddress &A) {
  const bool IsWide = P.HasWideAddresses && (A.space == ISASpace::G || A.space == ISASpace::Gen);
  uint64_t Address = 0;
  if (A.hasBase) {
    Address = readRegister(L, A.base, false);
    if (IsWide) {
      ISARegisterRef High = A.base;
      ++High.number;
      Address |= uint64_t(readRegister(L, High, false)) << 32;
    }
  }
  if (A.hasIndex)
    Address += uint64_t(int64_t(int32_t(readRegister(L, A.index, false)))) << A.shift;
  Address += int64_t(A.offset);
  return IsWide ? Address : uint32_t(Address);
}

static unsigned getElementSize(ISAType T) {
  switch (T) {
  case ISAType::U8:
  case ISAType::S8:
    return 1;
  case ISAType::F16:
  case ISAType::U16:
  case ISAType::S16:
    return 2;
  case ISAType::U64:
  case ISAType::S64:
    return 8;
  default:
    return 4;
  }
}

/// All operands in the order of the text.
static void forEachOperand(const ISAInstruction &I,
                           function_ref<void(const ISAOperandValue &, ISAPrecision)> Visit) {
  for (const ISADstOperand &D : I.dsts)
    Visit(D.value, D.precision);
  for (const ISASrcOperand &S : I.srcs)
    Visit(S.value, S.precision);
}

namespace {
struct Operand {
  const ISAOperandValue *Value;
  bool IsHalf;
};
} // namespace

static SmallVector<Operand, 5> getOperands(const ISAInstruction &I) {
  SmallVector<Operand, 5> Operands;
  forEachOperand(I, [&](const ISAOperandValue &Value, ISAPrecision Precision) {
    Operands.push_back({&Value, Precision == ISAPrecision::Half});
  });
  return Operands;
}

//===----------------------------------------------------------------------===//
// Memory with addresses
//===----------------------------------------------------------------------===//

void Machine::accessAddress(const ISAInstruction &I, Lane &L) {
  const auto Operands = getOperands(I);
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const bool IsStore = Operands[0].Value->tag == ISAOperandValue::Address;
  const ISAAddress &A = Operands[IsStore ? 0 : 1].Value->address;
  const Operand &Data = Operands[IsStore ? 1 : 0];
  const unsigned Size = getElementSize(M.type);
  const unsigned Count = Operands.size() > 2 ? std::max(1u, Operands[2].Value->bits) : 1;
  const uint64_t Address = getAddress(L, A);

  for (unsigned N = 0; N < Count; ++N) {
    ISARegisterRef Reg = Data.Value->reg;
    Reg.number += N;
    // A register may be saved, and come back, without a value.
    const unsigned Place = getPlace(Reg, Data.IsHalf);
    const bool IsSaved = A.space == ISASpace::P && Place != ~0u;
    const unsigned NumSaved = !IsSaved ? 0 : Data.IsHalf || Size < 4 ? 1 : 2;
    auto GetHalf = [&](unsigned Half) { return Address + N * Size + 2 * Half; };
    SmallVector<unsigned, 2> Gaps;
    for (unsigned Half = 0; Half < NumSaved; ++Half)
      if (IsStore ? !L.IsSet[Place + Half] : L.PrivateGaps.count(GetHalf(Half)))
        Gaps.push_back(Half);
    for (unsigned Half : Gaps)
      L.IsSet.set(Place + Half);
    uint32_t Value = IsStore ? readRegister(L, Reg, Data.IsHalf) : 0;
    if (IsStore && L.IsKilled && A.space != ISASpace::P) // it goes on helping its neighbours
      continue;
    uint8_t *Bytes = findBytes(A.space, L, Address + N * Size, Size, IsStore);
    if (IsStore) {
      if (A.space == ISASpace::L || A.space == ISASpace::Gen) {
        L.LastLocalStore = L.Order;
        L.LocalStoreWord = CurrentWord;
      }
      if (Bytes) {
        memcpy(Bytes, &Value, Size);
        noteStore(L, Bytes, Size);
      }
    } else {
      if (Bytes)
        memcpy(&Value, Bytes, Size);
      if (M.type == ISAType::S8)
        Value = int8_t(Value);
      writeRegister(L, Reg, Data.IsHalf, Value);
    }
    if (!IsStore && !Gaps.empty())
      commit(); // else the register would be marked as set afterwards
    for (unsigned Half : Gaps) {
      L.IsSet.reset(Place + Half);
      if (IsStore)
        L.PrivateGaps.insert(GetHalf(Half));
    }
  }
}

/// A varying as the shader itself interpolates it: P0 + i * P1 + j * P2. Or its values at the
/// corners, when the driver has the hardware keep these.
void Machine::loadVarying(const ISAInstruction &I, Lane &L) {
  const auto Operands = getOperands(I);
  const unsigned Slot = getAddress(L, Operands[1].Value->address);
  auto Input = L.Inputs.find(Slot);
  if (Input == L.Inputs.end())
    cannotRun("the test gives no varying in slot " + std::to_string(Slot));
  const std::array<float, 2> Slope = L.Slopes[Slot];
  std::array<uint32_t, 3> Values = {
      FloatToBits(BitsToFloat(Input->second) - Slope[0] * L.Pixel[0] - Slope[1] * L.Pixel[1]),
      FloatToBits(Slope[0]), FloatToBits(Slope[1])};
  if (auto Corners = L.Corners.find(Slot); Corners != L.Corners.end())
    Values = Corners->second;
  for (unsigned N = 0; N < std::min(3u, Operands[2].Value->bits); ++N) {
    ISARegisterRef Reg = Operands[0].Value->reg;
    Reg.number += N;
    writeRegister(L, Reg, Operands[0].IsHalf, Values[N]);
  }
}

//===----------------------------------------------------------------------===//
// Buffers and images with a slot
//===----------------------------------------------------------------------===//

/// The slot of a buffer, or its descriptor: a number, or a register that has it.
uint32_t Machine::getSlot(const ISALdstModifiers &M, Lane &L, const ISAOperandValue &Slot,
                          bool IsHalf) {
  if (Slot.tag != ISAOperandValue::Integer && Slot.tag != ISAOperandValue::Register)
    cannotRun("its buffer isn't a number");
  const uint32_t Number =
      Slot.tag == ISAOperandValue::Integer ? Slot.bits : readRegister(L, Slot.reg, IsHalf);
  constexpr int HasSet = 4;
  return M.mode > 0 && M.mode & HasSet ? PipelineLayout::getDescriptor(M.base, Number) : Number;
}

void Machine::accessBuffer(const ISAInstruction &I, Lane &L) {
  const auto Operands = getOperands(I);
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const uint32_t Slot = getSlot(M, L, *Operands[2].Value, Operands[2].IsHalf);
  if (auto Image = Mem.Images.find(Slot); Image != Mem.Images.end())
    return accessImage(I, L, Image->second);
  // Slots are numbered for each unit by itself, but a texture's descriptor serves both.
  if (auto Texture = Mem.Textures.find(Slot);
      Texture != Mem.Textures.end() && Slot >= PipelineLayout::getDescriptor(0, 0))
    return accessImage(I, L, Texture->second);
  if (auto Scene = Mem.Scenes.find(Slot); Scene != Mem.Scenes.end())
    return loadInstance(I, L, Scene->second);
  std::vector<uint32_t> *const Buffer = Mem.findBuffer(Slot);
  if (!Buffer)
    cannotRun("the test has no buffer " + std::to_string(Slot));

  const bool IsStore = I.opcode == Opcode::STIB;
  const Operand &Data = Operands[0], &Place = Operands[1];
  const uint32_t Base = Place.Value->tag == ISAOperandValue::Register
                            ? readRegister(L, Place.Value->reg, Place.IsHalf)
                            : Place.Value->bits;
  const uint64_t Index = uint32_t(Base + std::max(M.offset, 0)); // -1 and 1 are 0
  const bool IsShort = M.type == ISAType::U16 || M.type == ISAType::S16 || M.type == ISAType::F16;
  const unsigned Size = IsShort ? 2 : 4;
  const uint64_t Count = Buffer->size() * 4 / Size;
  auto *Bytes = reinterpret_cast<uint8_t *>(Buffer->data());
  for (unsigned N = 0; N < std::max(1u, M.count); ++N) {
    ISARegisterRef Reg = Data.Value->reg;
    Reg.number += N;
    const bool IsInside = Index + N < Count;
    if (!IsInside && !Mem.HasRobustBuffers)
      fault("accesses element " + std::to_string(Index + N) + " of buffer " + std::to_string(Slot) +
            ", which has " + std::to_string(Count));
    uint8_t *Element = IsInside ? Bytes + (Index + N) * Size : nullptr;
    if (!IsStore) {
      uint32_t Value = 0;
      if (IsInside) {
        memcpy(&Value, Element, Size);
        noteShared(Element, Size, false);
      }
      writeRegister(L, Reg, Data.IsHalf, Value);
      continue;
    }
    const uint32_t Value = readRegister(L, Reg, Data.IsHalf);
    if (IsInside && !L.IsKilled) {
      memcpy(Element, &Value, Size);
      noteStore(L, Element, Size);
    }
  }
}

void Machine::accessImage(const ISAInstruction &I, Lane &L, Texture &Image) {
  const auto Operands = getOperands(I);
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  int32_t Place[3] = {};
  for (unsigned N = 0; N < std::min(3u, M.dimensions); ++N) {
    ISARegisterRef Reg = Operands[1].Value->reg;
    Reg.number += N;
    Place[N] = readRegister(L, Reg, Operands[1].IsHalf);
  }
  std::array<float, 4> *Texel = Image.at(Place[0], Place[1], Place[2]);
  for (unsigned N = 0; N < 4; ++N) {
    ISARegisterRef Reg = Operands[0].Value->reg;
    Reg.number += N;
    if (I.opcode == Opcode::LDIB) {
      const float Value = Texel ? (*Texel)[N] : 0;
      writeRegister(L, Reg, Operands[0].IsHalf,
                    M.type == ISAType::F16 ? makeHalf(RoundTowardZero, Value).Bits
                                           : FloatToBits(Value));
      continue;
    }
    uint32_t Value = readRegister(L, Reg, Operands[0].IsHalf);
    if (M.type == ISAType::F16) // an image's format decides how wide its texels are
      Value = FloatToBits(halfBitsToFloat(Value));
    else if (M.type == ISAType::S16)
      Value = SignExtend32<16>(Value);
    if (Texel && !L.IsKilled && N < Image.Form.Components) {
      (*Texel)[N] = BitsToFloat(Value);
      noteStore(L, &(*Texel)[N], 4);
    }
  }
}

void Machine::loadConstants(const ISAInstruction &I, Lane &L) {
  const auto Operands = getOperands(I);
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const Operand &Data = Operands[0], &Row = Operands[1];
  const uint32_t Slot = getSlot(M, L, *Operands[2].Value, Operands[2].IsHalf);
  auto Buffer = Mem.Uniforms.find(Slot);
  if (Buffer == Mem.Uniforms.end())
    cannotRun("the test has no uniform block " + std::to_string(Slot));
  const uint32_t Index = Row.Value->tag == ISAOperandValue::Register
                             ? readRegister(L, Row.Value->reg, Row.IsHalf)
                             : Row.Value->bits;
  const uint64_t First =
      uint64_t(uint32_t(Index + std::max(M.offset, 0))) * 4 + std::max(M.component, 0);
  for (unsigned N = 0; N < std::max(1u, M.count); ++N) {
    ISARegisterRef Reg = Data.Value->reg;
    Reg.number += N;
    // The rest of a block is 0.
    const bool IsInside = First + N < Buffer->second.size();
    writeRegister(L, Reg, Data.IsHalf, IsInside ? Buffer->second[First + N] : 0);
  }
}

/// The address that a descriptor holds.
void Machine::findResource(const ISAInstruction &I, Lane &L) {
  const auto Operands = getOperands(I);
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const uint32_t Slot = getSlot(M, L, *Operands.back().Value, Operands.back().IsHalf);
  auto Scene = Mem.Scenes.find(Slot);
  if (Scene == Mem.Scenes.end())
    cannotRun("the test has no scene " + std::to_string(Slot));
  uint64_t Address = Scene->second;
  if (Mem.AreScenesBound)
    if (const uint8_t *Bytes = findBytes(ISASpace::G, L, Address + Memory::SceneTree, 8, false))
      memcpy(&Address, Bytes, 8);
  for (unsigned Word = 0; Word != 2; ++Word)
    write(L, I.dsts[0], Address >> 32 * Word, Word);
}

/// Words of an instance. Its number and the first word are in two registers.
void Machine::loadInstance(const ISAInstruction &I, Lane &L, uint64_t Scene) {
  const auto Operands = getOperands(I);
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  if (I.opcode != Opcode::LDIB || M.dimensions != 2)
    cannotRun("a scene isn't read like this");
  ISARegisterRef Word = Operands[1].Value->reg;
  const uint32_t Instance = readRegister(L, Word, false);
  ++Word.number;
  // The word in the instance, which the next register has if the instruction doesn't name it.
  const uint64_t First = 4 * uint64_t(M.offset >= 0 ? M.offset : readRegister(L, Word, false));
  uint64_t Address = 0;
  uint16_t Stride = 0;
  if (const uint8_t *Bytes = findBytes(ISASpace::G, L, Scene, Memory::SceneInstances + 8, false)) {
    memcpy(&Stride, Bytes + Memory::SceneStride, 2);
    memcpy(&Address, Bytes + Memory::SceneInstances, 8);
  }
  Address += uint64_t(Instance) * Stride * 4 + First;
  for (unsigned N = 0; N < std::max(1u, M.count); ++N) {
    uint32_t Value = 0;
    if (const uint8_t *Bytes = findBytes(ISASpace::G, L, Address + 4 * N, 4, false))
      memcpy(&Value, Bytes, 4);
    write(L, I.dsts[0], Value, N);
  }
}

/// Fills constant registers from others or from memory; preambles do.
void Machine::writeConstants(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const ISAAddress &To = I.dsts[0].value.address;
  const ISASrcOperand &Source = I.srcs[0];
  uint32_t Component = To.offset + (To.hasBase ? readRegister(L, To.base, false) : 0);
  std::vector<uint32_t> Values;

  if (I.opcode == Opcode::STSC) {
    // From the part of the store that the program's stages share: push constants.
    constexpr uint32_t PushConstants = 19;
    const auto Shared = Mem.Uniforms.find(PushConstants);
    if (Shared == Mem.Uniforms.end())
      cannotRun("the test has no push constants");
    for (uint64_t N = 0, First = Source.value.bits; N < I.srcs[1].value.bits; ++N)
      Values.push_back(First + N < Shared->second.size() ? Shared->second[First + N] : 0);
  } else if (I.opcode == Opcode::STC) {
    const uint32_t Type = isa::ldst::Type.get(I.word); // odd ones have 32 bits
    constexpr uint32_t Half = 0;
    for (unsigned N = 0; N < I.srcs[1].value.bits; ++N) {
      uint32_t Value = Source.value.bits;
      if (Source.value.tag == ISAOperandValue::Register) {
        ISARegisterRef Reg = Source.value.reg;
        Reg.number += N;
        Value = readRegister(L, Reg, !(Type & 1));
      }
      // Outside of kernels a constant holds one number, a half as a float.
      Values.push_back(Type == Half && !P.IsKernel ? FloatToBits(halfBitsToFloat(Value)) : Value);
    }
  } else if (I.opcode == Opcode::LDG_K) {
    const uint64_t From = getAddress(L, Source.value.address);
    for (unsigned N = 0; N < 4 * I.srcs[1].value.bits; ++N) {
      uint32_t Value = 0;
      if (uint8_t *Bytes = findBytes(ISASpace::G, L, From + 4 * N, 4, false))
        memcpy(&Value, Bytes, 4);
      Values.push_back(Value);
    }
  } else {
    const bool IsUniform = I.opcode == Opcode::LDC_K;
    const uint32_t Slot = getSlot(M, L, I.srcs[1].value, false);
    const std::vector<uint32_t> *Buffer = Mem.findBuffer(Slot);
    if (auto Uniform = Mem.Uniforms.find(Slot); IsUniform)
      Buffer = Uniform == Mem.Uniforms.end() ? nullptr : &Uniform->second;
    if (!Buffer)
      cannotRun("the test has no such buffer");
    const uint64_t First = uint64_t(readRaw(L, Source)) * (IsUniform ? 4 : 1);
    for (unsigned N = 0; N < 4 * M.count; ++N)
      Values.push_back(First + N < Buffer->size() ? (*Buffer)[First + N] : 0);
  }

  const bool IsLong = I.opcode != Opcode::STC && I.opcode != Opcode::STSC;
  for (uint32_t Value : Values) {
    if (Component >= Memory::NumConstants)
      cannotRun("constant registers end before");
    Mem.ConstantWrites[Component] = {&L, L.Order, CurrentWord, IsLong};
    Mem.Constants[Component] = Value;
    Mem.IsConstantSet.set(Component++);
  }
}

//===----------------------------------------------------------------------===//
// Atomics
//===----------------------------------------------------------------------===//

static bool isLong(ISAType Type) { return Type == ISAType::U64 || Type == ISAType::S64; }

/// What an atomic changes in the buffer or image of a slot. Null outside of it.
uint8_t *Machine::findElement(const ISALdstModifiers &M, Lane &L, uint32_t Slot,
                              const ISAOperandValue &Place, bool IsHalf) {
  auto ReadPlace = [&](unsigned N) {
    ISARegisterRef Reg = Place.reg;
    Reg.number += N;
    return readRegister(L, Reg, IsHalf);
  };
  if (auto Image = Mem.Images.find(Slot); Image != Mem.Images.end()) {
    int32_t Texel[3] = {};
    for (unsigned N = 0; N < std::min(3u, unsigned(M.dimensions)); ++N)
      Texel[N] = ReadPlace(N);
    return reinterpret_cast<uint8_t *>(Image->second.at(Texel[0], Texel[1], Texel[2]));
  }
  std::vector<uint32_t> *const Buffer = Mem.findBuffer(Slot);
  if (!Buffer)
    cannotRun("the test has no such buffer");
  // Among bytes only numbers of 64 bits go by their byte.
  const uint32_t Index = ReadPlace(0) / (isLong(M.type) && Mem.BufferElementBytes == 1 ? 4 : 1);
  if (Index < Buffer->size())
    return reinterpret_cast<uint8_t *>(&(*Buffer)[Index]);
  if (!Mem.HasRobustBuffers)
    fault("accesses element " + std::to_string(Index) + " of buffer " + std::to_string(Slot) +
          ", which has " + std::to_string(Buffer->size()));
  return nullptr;
}

/// What stands in memory behind an atomic. Read gives its operands. None if it isn't one.
static Optional<uint64_t> getNewValue(Opcode Code, ISAType Type, uint64_t Old,
                                      function_ref<uint64_t(unsigned)> Read) {
  const bool IsSigned = Type == ISAType::S32 || Type == ISAType::S64;
  auto IsLess = [&](uint64_t A, uint64_t B) {
    return !IsSigned ? A < B : isLong(Type) ? int64_t(A) < int64_t(B) : int32_t(A) < int32_t(B);
  };
  switch (Code) {
  case Opcode::ATOMIC_ADD:
  case Opcode::ATOMIC_B_ADD:
    return Type == ISAType::F32 ? FloatToBits(BitsToFloat(Old) + BitsToFloat(Read(0)))
                                : Old + Read(0);
  case Opcode::ATOMIC_SUB:
  case Opcode::ATOMIC_B_SUB:
    return Old - Read(0);
  case Opcode::ATOMIC_XCHG:
  case Opcode::ATOMIC_B_XCHG:
    return Read(0);
  case Opcode::ATOMIC_AND:
  case Opcode::ATOMIC_B_AND:
    return Old & Read(0);
  case Opcode::ATOMIC_OR:
  case Opcode::ATOMIC_B_OR:
    return Old | Read(0);
  case Opcode::ATOMIC_XOR:
  case Opcode::ATOMIC_B_XOR:
    return Old ^ Read(0);
  case Opcode::ATOMIC_MIN:
  case Opcode::ATOMIC_B_MIN:
    return IsLess(Read(0), Old) ? Read(0) : Old;
  case Opcode::ATOMIC_MAX:
  case Opcode::ATOMIC_B_MAX:
    return IsLess(Old, Read(0)) ? Read(0) : Old;
  case Opcode::ATOMIC_INC_LN:
  case Opcode::ATOMIC_B_INC_LN:
    return Old + 1;
  case Opcode::ATOMIC_DEC_LN:
  case Opcode::ATOMIC_B_DEC_LN:
    return Old - 1;
  case Opcode::ATOMIC_INC_RG:
  case Opcode::ATOMIC_B_INC_RG:
    return Old >= Read(0) ? 0 : Old + 1;
  case Opcode::ATOMIC_DEC_RG:
  case Opcode::ATOMIC_B_DEC_RG:
    return Old == 0 || Old > Read(0) ? Read(0) : Old - 1;
  case Opcode::ATOMIC_CMPXCHG:
  case Opcode::ATOMIC_B_CMPXCHG:
    return Old == Read(1) ? Read(0) : Old;
  default:
    return None;
  }
}

void Machine::updateAtomically(const ISAInstruction &I, Lane &L) {
  SaveAndRestore<bool> Atomic(IsAtomicAccess, true);
  const auto Operands = getOperands(I);
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const Operand &Result = Operands[0];
  const bool IsBuffer = Operands[1].Value->tag != ISAOperandValue::Address;
  const unsigned NumWords = isLong(M.type) ? 2 : 1;
  uint8_t *Bytes = nullptr;
  ISARegisterRef Data;
  if (IsBuffer) {
    // The data stands in the registers right behind the result.
    Data = Result.Value->reg;
    Data.number += NumWords;
    const uint32_t Slot = getSlot(M, L, *Operands[2].Value, Operands[2].IsHalf);
    Bytes = findElement(M, L, Slot, *Operands[1].Value, Operands[1].IsHalf);
  } else {
    const ISAAddress &A = Operands[1].Value->address;
    Bytes = findBytes(A.space, L, getAddress(L, A), 4 * NumWords, false);
    if (Operands.size() > 2)
      Data = Operands[2].Value->reg;
  }

  // Numbers of 64 bits stand in two registers, the low word first.
  auto Read = [&](unsigned N) {
    uint64_t Number = 0;
    for (unsigned Word = 0; Word != NumWords; ++Word) {
      ISARegisterRef Reg = Data;
      Reg.number += N * NumWords + Word;
      Number |= uint64_t(readRegister(L, Reg, false)) << 32 * Word;
    }
    return Number;
  };
  uint64_t Old = 0;
  if (Bytes)
    memcpy(&Old, Bytes, 4 * NumWords);
  const Optional<uint64_t> New = getNewValue(I.opcode, M.type, Old, Read);
  if (!New)
    cannotRun();
  if (Bytes && !L.IsKilled) {
    memcpy(Bytes, &*New, 4 * NumWords);
    noteStore(L, Bytes, 4 * NumWords);
  }
  for (unsigned Word = 0; !M.n && Word != NumWords; ++Word) {
    ISARegisterRef Reg = Result.Value->reg;
    Reg.number += Word;
    writeRegister(L, Reg, Result.IsHalf, Old >> 32 * Word);
  }
}

void Machine::shuffle(const ISAInstruction &I, Wave &W, LaneList &Active) {
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const int Size = W.Lanes.size(), Cluster = M.width ? M.width : int(P.WaveSize);
  SmallVector<std::pair<Lane *, uint32_t>, 64> Results;
  const bool MayDiffer = I.opcode == Opcode::SHFL_GEN && P.Chip &&
                         P.Chip->getFlag(ChipFlag::ZF_SUPPORTS_DIVERGENT_SHUFFLE);
  std::optional<int> Shared;
  for (Lane *L : Active) {
    const int Own = L - W.Lanes.data(), Base = Own / Cluster * Cluster;
    const int Distance = readInteger(*L, I.srcs[1], true);
    if (!MayDiffer && Shared.value_or(Distance) != Distance)
      fault("shuffles over distances that differ");
    Shared = Distance;
    auto Rotate = [&](int N) { return Base + ((Own - Base + N) % Cluster + Cluster) % Cluster; };
    int From = Base + Distance;
    switch (I.opcode) {
    case Opcode::SHFL_XOR:
      From = Own ^ Distance;
      break;
    case Opcode::SHFL_UP:
      From = Own - Distance;
      break;
    case Opcode::SHFL_DOWN:
      From = Own + Distance;
      break;
    case Opcode::SHFL_RUP:
      From = Rotate(-Distance);
      break;
    case Opcode::SHFL_RDOWN:
      From = Rotate(Distance);
      break;
    default:
      break;
    }
    // A lane without a partner in its cluster keeps what it has.
    if (From >= Base && From < std::min(Base + Cluster, Size) &&
        is_contained(Active, &W.Lanes[From]))
      Results.push_back({L, readRaw(W.Lanes[From], I.srcs[0])});
  }
  for (auto [L, Value] : Results)
    write(*L, I.dsts[0], Value);
}

/// The size of an image, or how many elements a buffer has. The answer takes three registers.
void Machine::measureResource(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISALdstModifiers>(I.modifiers);
  const uint32_t Slot = getSlot(M, L, I.srcs.back().value, false);
  uint32_t Size[3] = {};
  if (auto Image = Mem.Images.find(Slot); Image != Mem.Images.end()) {
    Size[0] = Image->second.Width;
    Size[1] = Image->second.Height;
    Size[2] = Image->second.Layers;
  } else if (const std::vector<uint32_t> *Buffer = Mem.findBuffer(Slot)) {
    Size[0] = Buffer->size() * sizeof(uint32_t) / Mem.BufferElementBytes;
  } else {
    cannotRun("the test has no such buffer");
  }
  for (unsigned N = 0; N != 3; ++N)
    write(L, I.dsts[0], Size[N], N);
}

void Machine::executeMemory(const ISAInstruction &I, Wave &W, LaneList &Active) {
  switch (I.opcode) {
  case Opcode::SHFL_GEN:
  case Opcode::SHFL_XOR:
  case Opcode::SHFL_UP:
  case Opcode::SHFL_DOWN:
  case Opcode::SHFL_RUP:
  case Opcode::SHFL_RDOWN:
    return shuffle(I, W, Active);
  default:
    break;
  }
  for (Lane *L : Active) {
    beginLane(*L);
    switch (I.opcode) {
    case Opcode::LDIB:
    case Opcode::STIB:
      accessBuffer(I, *L);
      break;
    case Opcode::LDC:
    case Opcode::LDC_U:
      loadConstants(I, *L);
      break;
    case Opcode::STC:
    case Opcode::STSC:
    case Opcode::LDC_K:
    case Opcode::LDG_K:
    case Opcode::LDIB_K:
      writeConstants(I, *L);
      break;
    case Opcode::RESINFO:
      measureResource(I, *L);
      break;
    case Opcode::RESBASE:
      findResource(I, *L);
      break;
    case Opcode::RAY_INTERSECTION:
      intersectRay(I, *L);
      break;
    case Opcode::TREE_TRAVERSAL:
      findLeaf(I, *L);
      break;
    case Opcode::LDGEN:
    case Opcode::STGEN:
    case Opcode::LDG:
    case Opcode::LDG_A:
    case Opcode::LDL:
    case Opcode::LDLW:
    case Opcode::LDP:
    case Opcode::LDTHR:
    case Opcode::LDTHR_CCHE:
    case Opcode::STTHR:
    case Opcode::STG:
    case Opcode::STG_A:
    case Opcode::STL:
    case Opcode::STLW:
    case Opcode::STP:
      accessAddress(I, *L);
      break;
    case Opcode::LDLV:
      loadVarying(I, *L);
      break;
    case Opcode::GETFIBERID:
      write(*L, I.dsts[0], L - W.Lanes.data());
      break;
    case Opcode::PREFETCH: // changes nothing, but needs an address
      getAddress(*L, getOperands(I)[0].Value->address);
      break;
    case Opcode::GETSPID:
      write(*L, I.dsts[0], Memory::Processor);
      break;
    default:
      updateAtomically(I, *L);
    }
    commit(); // lanes go one after the other
  }
}

} // namespace zgpu::execution
