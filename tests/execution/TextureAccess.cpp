//===- TextureAccess.cpp - Samples, fetches and derivatives ---------------===//
//
// Textures have one level and are read without a filter, beyond their edges with
// the texel at the edge.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {

// Carries out texture reads and derivatives for the active lanes of a wave. Reads go lane by lane
// through sample, while a derivative takes its source from two lanes of a quad, whose four lanes
// lie next to each other. What isn't modelled ends in cannotRun.
void Machine::sample(const ISAInstruction &I, Lane &L) {
  const auto &M = std::get<ISATexModifiers>(I.modifiers);
  const ISAOperandValue *Slot = nullptr;
  for (const ISASrcOperand &S : I.srcs)
    if (S.value.tag == ISAOperandValue::Texture)
      Slot = &S.value;
  if (!Slot || M.threeD || M.s || M.o)
    cannotRun();
  auto Found = Mem.Textures.find(Slot->bits);
  if (Found == Mem.Textures.end())
    cannotRun("the test has no texture " + std::to_string(Slot->bits));
  Texture &T = Found->second;

  const bool IsFetch = I.opcode == Opcode::ISAM || I.opcode == Opcode::ISAML;
  // An array adds its layer as a third coordinate, and the coordinates lie in consecutive
  // registers.
  const unsigned NumCoordinates = 2 + M.a;
  int64_t Place[3] = {};
  for (unsigned N = 0; N < NumCoordinates; ++N) {
    ISASrcOperand S = I.srcs[0];
    S.value.reg.number += N;
    if (IsFetch) {
      // Fetches count in texels and aren't clamped; where there is no texel, zeros are written
      // below.
      Place[N] = int32_t(readInteger(L, S, true));
      continue;
    }
    const float Coordinate = readFloat(L, S);
    // A layer isn't scaled by a size. With a width of 4, 0.75 gives texel 3, and 1.0 gives 4,
    // which is clamped to 3.
    const float Size = N == 0 ? T.Width : N == 1 ? T.Height : 1;
    const int64_t Last = N == 0 ? T.Width : N == 1 ? T.Height : T.Layers;
    Place[N] = std::clamp<int64_t>(std::floor(Coordinate * Size), 0, Last - 1);
  }
  const std::array<float, 4> *Texel = T.at(Place[0], Place[1], Place[2]);
  const ISADstOperand &D = I.dsts[0];
  // An empty mask stands for all four components.
  for (unsigned N = 0; N < 4; ++N)
    if (!D.writeMask || D.writeMask >> N & 1) {
      const float Value = Texel ? (*Texel)[N] : 0;
      write(L, D,
            D.precision == ISAPrecision::Half ? makeHalf(RoundTowardZero, Value).Bits
                                              : FloatToBits(Value),
            N);
    }
}

void Machine::executeTexture(const ISAInstruction &I, Wave &W, LaneList &Active) {
  switch (I.opcode) {
  case Opcode::SAM:
  case Opcode::SAMB:
  case Opcode::SAML:
  case Opcode::ISAM:
  case Opcode::ISAML:
    for (Lane *L : Active)
      sample(I, *L);
    return;
  case Opcode::DSX:
  case Opcode::DSY: {
    const unsigned Neighbour = I.opcode == Opcode::DSX ? 1 : 2;
    const ISADstOperand &D = I.dsts[0];
    for (Lane *L : Active) {
      // The lane's number gives its place in the quad: bit 0 is x and bit 1 is y. For DSY, lane 1
      // takes lane 3 minus lane 1.
      const unsigned Own = L - W.Lanes.data();
      if ((Own | Neighbour) >= W.Lanes.size())
        cannotRun("the quad isn't whole");
      for (unsigned N = 0; N < 4; ++N) {
        // Unlike in sample, an empty mask means the first component alone.
        if (D.writeMask ? !(D.writeMask >> N & 1) : N > 0)
          continue;
        ISASrcOperand S = I.srcs[0];
        S.value.reg.number += N;
        const double Difference = double(readFloat(W.Lanes[Own | Neighbour], S)) -
                                  readFloat(W.Lanes[Own & ~Neighbour], S);
        writeFloat(*L, D, Difference, S.precision == ISAPrecision::Half, true, N);
      }
    }
    return;
  }
  default:
    cannotRun();
  }
}

} // namespace zgpu::execution
