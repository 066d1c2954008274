/*
 * Turns addresses and slots into memory and carries out intrinsic calls on it. callIntrinsic
 * chooses by the step's Call, passes texture reads to readTexels, and leaves what it doesn't list
 * to callLLVMIntrinsic, which in turn gives elementwise operations to computeElement. Operands are
 * read from the frame through get, and results go into the same frame from S.Result on. Refused is
 * thrown when an address, buffer, texture or operation can't be resolved, whereas a barrier or
 * derivative sets the invocation's state and returns false.
 */
#include "Reference.h"
#include "llvm/IR/Intrinsics.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution::reference {

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

uint8_t *Interpreter::findBytes(Invocation &L, unsigned Space, uint64_t Address, unsigned Bytes) {
  std::vector<uint8_t> *Region = nullptr;
  uint64_t Offset = Address;
  // Addresses of space 3 begin at 0, so the space has to be tested first: by its number alone such
  // an address would be looked up in Regions.
  if (Space == 3) {
    Region = &Local;
  } else if (Address >= PrivateBase) {
    // Private addresses are also above LocalBase, so this test must precede that one.
    Region = &L.Private;
    Offset -= PrivateBase;
  } else if (Address >= LocalBase) {
    Region = &Local;
    Offset -= LocalBase;
  } else if (auto Found = Regions.find(Address / RegionSize); Found != Regions.end()) {
    Region = &Found->second;
    // For example, 0x2000010 is byte 0x10 of region 2.
    Offset %= RegionSize;
  }
  // An access may end exactly at the end of its region. The returned pointer goes into a vector
  // and is valid only until that vector is resized.
  if (!Region || Offset + Bytes > Region->size())
    throw Refused{"an access to address " + std::to_string(Address) + " in space " +
                  std::to_string(Space) + " is outside of all memory"};
  return Region->data() + Offset;
}

// First and Count are in words of 32 bits. Slots that share memory lead to the same vector through
// findFirst, so a write by one slot is seen through the other.
uint32_t *Interpreter::findBuffer(unsigned Slot, uint64_t First, unsigned Count) {
  auto Found = Buffers.find(findFirst(Slot));
  if (Found == Buffers.end() || First + Count > Found->second.size())
    throw Refused{"buffer " + std::to_string(Slot) + " has no element " + std::to_string(First)};
  return &Found->second[First];
}

// Form has to come without flags: readTexels clears its two flag bits before the call.
const TestImage &Interpreter::findTexture(unsigned Slot, unsigned Form) {
  auto Found = Test.Textures.find(Slot);
  if (Found == Test.Textures.end() || Form != 32)
    throw Refused{"only plain two-dimensional textures are known"};
  return Found->second;
}

//===----------------------------------------------------------------------===//
// Intrinsics
//===----------------------------------------------------------------------===//

/// What an atomic operation of the GPU leaves in a word.
static uint32_t update(uint64_t Operation, uint32_t Old, uint32_t X, uint32_t Expected,
                       bool IsSigned) {
  // The order depends on the sign: with X = 0xFFFFFFFF and Old = 1, X is below as a signed number,
  // so operation 10 leaves X, but as an unsigned number it isn't, and 1 stays.
  const bool IsBelow = IsSigned ? int32_t(X) < int32_t(Old) : X < Old;
  switch (Operation) {
  case 1:
    return Old + 1;
  case 2:
    return Old - 1;
  case 3:
    return Old + X;
  case 5:
    return X;
  case 6:
    // Only this operation looks at Expected. The caller returns Old in either case, which tells
    // the shader whether the exchange took place.
    return Old == Expected ? X : Old;
  case 7:
    return Old & X;
  case 8:
    return Old | X;
  case 9:
    return Old ^ X;
  case 10:
    return IsBelow ? X : Old;
  case 11:
    return IsBelow ? Old : X;
  }
  throw Refused{"this atomic operation isn't known"};
}

void Interpreter::readTexels(Frame &F, const Step &S) {
  uint64_t *Out = F.Values.data() + S.Result;
  auto Get = [&](unsigned Operand, unsigned Element = 0) {
    return get(F, S.Operands[Operand])[Element];
  };
  constexpr unsigned HasOffsets = 1 << 9, ComparesDepth = 1 << 11;
  const TestImage &Image = findTexture(Get(3), Get(0) & ~(HasOffsets | ComparesDepth));
  // Operand 6 is read only if the flag announces offsets.
  const int MoveX = Get(0) & HasOffsets ? int32_t(Get(6)) : 0;
  const int MoveY = Get(0) & HasOffsets ? int32_t(Get(6, 1)) : 0;
  auto ReadTexel = [&](double X, double Y, unsigned Component) {
    X += MoveX;
    Y += MoveY;
    // Coordinates are checked after the move and are neither wrapped nor clamped, so a sample at
    // exactly 1.0 without offset is refused.
    if (X < 0 || Y < 0 || X >= Image.Width || Y >= Image.Height)
      throw Refused{"there is no such texel"};
    // Texels lie row by row with four values each: at a width of 4, component 3 of texel (1, 2) is
    // value (2 * 4 + 1) * 4 + 3 = 39.
    const size_t Texel = size_t(Y) * Image.Width + size_t(X);
    const float Value = BitsToFloat(Image.Values[Texel * 4 + Component].Bits);
    // The reference value follows the two coordinates in operand 5. The result is 1.0 if it is at
    // most the texel's value, otherwise 0.0.
    if (Get(0) & ComparesDepth)
      return fromDouble(BitsToFloat(Get(5, 2)) <= Value, S.Bits);
    return fromDouble(Value, S.Bits, RoundTowardZero);
  };
  if (S.Call == Gpu::Fetch) {
    for (unsigned N = 0; N < S.Count; ++N)
      Out[N] = ReadTexel(int32_t(Get(5)), int32_t(Get(5, 1)), N);
    return;
  }
  // Unlike those of a fetch, these coordinates are fractions of the image's size.
  const float X = BitsToFloat(Get(5)) * Image.Width, Y = BitsToFloat(Get(5, 1)) * Image.Height;
  // A sample takes the nearest texel without filtering. A gather takes one component from four
  // texels, in the order lower left, lower right, upper right, upper left, where lower means the
  // larger Y. At a width of 4, x = 0.5 gives X = 2: a sample reads column 2, a gather columns 1
  // and 2.
  for (unsigned N = 0; N < S.Count; ++N)
    Out[N] = S.Call == Gpu::Sample ? ReadTexel(std::floor(X), std::floor(Y), N)
                                   : ReadTexel(std::floor(X - 0.5f) + (N == 1 || N == 2),
                                               std::floor(Y - 0.5f) + (N < 2), Get(4));
}

void Interpreter::callLLVMIntrinsic(Invocation &L, Frame &F, const Step &S) {
  uint64_t *Out = F.Values.data() + S.Result;
  auto Get = [&](unsigned Operand) { return *get(F, S.Operands[Operand]); };
  switch (S.Id) {
  case Intrinsic::lifetime_start:
  case Intrinsic::lifetime_end:
  case Intrinsic::assume:
  case Intrinsic::dbg_value:
  case Intrinsic::dbg_declare:
    return;
  case Intrinsic::sadd_with_overflow:
  case Intrinsic::smul_with_overflow:
  case Intrinsic::ssub_with_overflow:
  case Intrinsic::uadd_with_overflow:
  case Intrinsic::umul_with_overflow:
  case Intrinsic::usub_with_overflow: {
    // The width decides what overflows: with 8 bits, 200 + 100 gives 44 and overflows unsigned,
    // but signed it is -56 + 100 = 44 without overflow. The flag becomes the second element of the
    // result.
    const APInt A(S.SourceBits, Get(0)), B(S.SourceBits, Get(1));
    bool Overflows;
    const APInt Result = S.Id == Intrinsic::sadd_with_overflow   ? A.sadd_ov(B, Overflows)
                         : S.Id == Intrinsic::smul_with_overflow ? A.smul_ov(B, Overflows)
                         : S.Id == Intrinsic::ssub_with_overflow ? A.ssub_ov(B, Overflows)
                         : S.Id == Intrinsic::uadd_with_overflow ? A.uadd_ov(B, Overflows)
                         : S.Id == Intrinsic::umul_with_overflow ? A.umul_ov(B, Overflows)
                                                                 : A.usub_ov(B, Overflows);
    Out[0] = Result.getZExtValue();
    Out[1] = Overflows;
    return;
  }
  case Intrinsic::memset:
  case Intrinsic::memcpy:
  case Intrinsic::memmove: {
    const unsigned Bytes = Get(2);
    // With no bytes to touch, the addresses aren't looked up, so even one outside of all memory is
    // accepted.
    if (!Bytes)
      return;
    uint8_t *To =
        findBytes(L, S.I->getOperand(0)->getType()->getPointerAddressSpace(), Get(0), Bytes);
    // memcpy shares the path of memmove, which also handles overlapping ranges.
    if (S.Id == Intrinsic::memset)
      memset(To, Get(1), Bytes);
    else
      memmove(To,
              findBytes(L, S.I->getOperand(1)->getType()->getPointerAddressSpace(), Get(1), Bytes),
              Bytes);
    return;
  }
  }
  for (unsigned N = 0; N < S.Count; ++N)
    computeElement(F, S, N);
}

// True means that the step is complete, false that the invocation has to wait, with its State
// saying for what. No result is written in that case.
bool Interpreter::callIntrinsic(Invocation &L, Frame &F, const Step &S) {
  uint64_t *Out = F.Values.data() + S.Result;
  auto Get = [&](unsigned Operand, unsigned Element = 0) {
    return get(F, S.Operands[Operand])[Element];
  };
  auto Count = [&](unsigned Operand) { return countElements(S.I->getOperand(Operand)->getType()); };
  switch (S.Call) {
  case Gpu::Ignored:
    return true;
  case Gpu::LocalId:
    *Out = L.Local[Get(0) % 3];
    return true;
  case Gpu::GroupId:
    *Out = Number[Get(0) % 3];
    return true;
  // In group 2 of size 8, local place 3 is global place 2 * 8 + 3 = 19.
  case Gpu::GlobalId:
    *Out = Number[Get(0) % 3] * Size[Get(0) % 3] + L.Local[Get(0) % 3];
    return true;
  case Gpu::LocalSize:
    *Out = Size[Get(0) % 3];
    return true;
  case Gpu::NumGroups:
    *Out = Test.Groups[Get(0) % 3];
    return true;
  case Gpu::LinearId:
    *Out = L.Linear;
    return true;
  case Gpu::Barrier:
    L.State = Invocation::AtBarrier;
    return false;
  case Gpu::DerivativeX:
  case Gpu::DerivativeY:
    L.State = Invocation::InQuad;
    return false;
  case Gpu::LoadBuffer: {
    const uint32_t *From = findBuffer(Get(2), Get(3), S.Count);
    std::copy(From, From + S.Count, Out);
    return true;
  }
  case Gpu::StoreBuffer: {
    // The range is checked for killed invocations too; they only leave the memory unchanged.
    uint32_t *To = findBuffer(Get(2), Get(3), Count(4));
    if (!L.IsKilled)
      for (unsigned N = 0; N < Count(4); ++N)
        To[N] = Get(4, N);
    return true;
  }
  case Gpu::UpdateBuffer: {
    constexpr unsigned Signed = 64;
    uint32_t *At = findBuffer(Get(2), Get(4), 1);
    const uint32_t Old = *At;
    *Out = Old;
    // A killed invocation still receives the old value, but doesn't update the word.
    if (L.IsKilled)
      return true;
    *At = update(Get(3), Old, Get(5), S.Operands.size() > 6 ? Get(6) : 0, Get(0) & Signed);
    return true;
  }
  case Gpu::LoadUniformRow:
  case Gpu::LoadUniformWord: {
    auto Block = Test.Uniforms.find(Get(2));
    if (Block == Test.Uniforms.end())
      throw Refused{"there is no uniform block " + std::to_string(Get(2))};
    // A row is four words, so row 2 begins at word 8.
    const uint64_t First = Get(3) * (S.Call == Gpu::LoadUniformRow ? 4 : 1);
    // Words behind the end of the block read as 0, while a missing block is refused.
    for (unsigned N = 0; N < S.Count; ++N)
      Out[N] = First + N < Block->second.size() ? Block->second[First + N].Bits : 0;
    return true;
  }
  case Gpu::ReadVariable: {
    auto Input = Test.Inputs.find(getVariable(S)->getName().str());
    const unsigned Width = countElements(getVariable(S)->getValueType());
    // The elements of a constant are already among the values of operand 0, so no input of the
    // test is consulted.
    if (getVariable(S)->isConstant()) {
      std::copy_n(get(F, S.Operands[0]) + Get(1), S.Count, Out);
      return true;
    }
    for (unsigned N = 0; N < S.Count; ++N) {
      // Inputs hold the values of one invocation after another: with a width of 4, element 1 of
      // invocation 2 is value 9.
      const size_t From = L.Linear * Width + Get(1) + N;
      // Missing inputs read as 0. Tests give halves as 32-bit floats, which need a conversion;
      // other types keep their bits, cut to their width.
      Out[N] = Input == Test.Inputs.end() || From >= Input->second.size() ? 0
               : S.Scalar->isHalfTy() ? fromDouble(BitsToFloat(Input->second[From].Bits), 16)
                                      : cut(Input->second[From].Bits, S.Bits);
    }
    return true;
  }
  case Gpu::WriteVariable:
    // Elements are stored one by one, so a partial write keeps the others and a later write
    // replaces an earlier one.
    for (unsigned N = 0; N < Get(3); ++N)
      L.Outputs[getVariable(S)][Get(2) + N] = Get(1, N);
    return true;
  case Gpu::Interpolate:
    *Out = Get(1);
    return true;
  case Gpu::Kill:
    // Once set, the mark stays. The invocation runs on, and its later buffer writes are dropped.
    L.IsKilled |= Get(0);
    return true;
  case Gpu::MakeVector:
    for (unsigned N = 0; N < S.Count; ++N)
      Out[N] = Get(N);
    return true;
  case Gpu::Sample:
  case Gpu::Fetch:
  case Gpu::Gather:
    readTexels(F, S);
    return true;
  case Gpu::GetSize: {
    const TestImage &Image = findTexture(Get(2), 32);
    Out[0] = Image.Width;
    if (S.Count > 1)
      Out[1] = Image.Height;
    return true;
  }
  default:
    callLLVMIntrinsic(L, F, S);
    return true;
  }
}

} // namespace zgpu::execution::reference
