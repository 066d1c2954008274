//===- RayAccess.cpp - The unit that looks at one node of a scene ---------===//
//
// A tree's nodes have 64 bytes, the root comes first. A node word names a node: its number in bits
// 0 to 28, its kind above.
//
//   inner     four node words, 0 for none; then for each child its box: six halves
//   triangle  number of the primitive; at byte 4 three corners; at 40 whether it isn't opaque
//   box       the same with two corners
//   instance  its number
//
//===----------------------------------------------------------------------===//

#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/SaveAndRestore.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {

namespace {

enum NodeKind : uint32_t { Inner, Triangle, Box, Instance };
constexpr uint32_t PackedInstance = 1u << 31; ///< a node word that is the instance itself

enum RayFlag : uint32_t {
  Opaque = 1,
  NotOpaque = 2,
  CullBack = 16,
  CullFront = 32,
  CullOpaque = 64,
  CullNotOpaque = 128,
  SkipTriangles = 256,
  SkipBoxes = 512
};

/// Of the first word of the answer.
enum Answer : uint32_t {
  Met = 0x10,
  IsInstance = 0x100,
  IsResult = 0x200,
  IsNotOpaque = 0x400,
  IsBox = 0x800,
  IsBack = 0x1000
};

struct Vector {
  double X[3];
  double operator[](unsigned I) const { return X[I]; }
};
Vector operator-(const Vector &A, const Vector &B) {
  return {A[0] - B[0], A[1] - B[1], A[2] - B[2]};
}
double dot(const Vector &A, const Vector &B) { return A[0] * B[0] + A[1] * B[1] + A[2] * B[2]; }
Vector cross(const Vector &A, const Vector &B) {
  return {A[1] * B[2] - A[2] * B[1], A[2] * B[0] - A[0] * B[2], A[0] * B[1] - A[1] * B[0]};
}

struct Ray {
  Vector Origin, Direction;
  double Near, Far;

  /// Where it enters a box, which counts as a little larger: rounding must lose nothing.
  bool meets(const Vector &Low, const Vector &High, double &Entry) const {
    double Last = Far;
    Entry = Near;
    for (unsigned K = 0; K != 3; ++K) {
      if (Direction[K] == 0) {
        if (Origin[K] < Low[K] || Origin[K] > High[K])
          return false;
        continue;
      }
      const double A = (Low[K] - Origin[K]) / Direction[K],
                   B = (High[K] - Origin[K]) / Direction[K];
      Entry = std::max(Entry, std::min(A, B));
      Last = std::min(Last, std::max(A, B));
    }
    return Entry <= Last + 1e-6 * std::max(1.0, std::fabs(Last));
  }
};

} // namespace

using RayAnswer = std::array<uint32_t, 5>;

static RayAnswer lookAtChildren(const uint8_t *Node, const Ray &R, uint32_t Asked) {
  RayAnswer Result = {};
  for (unsigned Child = 0; Child != 4; ++Child) {
    memcpy(&Result[1 + Child], Node + 4 * Child, 4);
    Vector Corners[2];
    for (unsigned I = 0; I != 6; ++I) {
      uint16_t Bits;
      memcpy(&Bits, Node + 16 + 12 * Child + 2 * I, 2);
      Corners[I / 3].X[I % 3] = halfBitsToFloat(Bits);
    }
    double Entry;
    if (Asked >> Child & 1 && Result[1 + Child] && R.meets(Corners[0], Corners[1], Entry))
      Result[0] |= Met << Child;
  }
  return Result;
}

static RayAnswer lookAtPrimitive(const uint8_t *Node, NodeKind Kind, const Ray &R, uint32_t Flags) {
  uint32_t Number, HasShader;
  memcpy(&Number, Node, 4);
  memcpy(&HasShader, Node + 40, 4);
  const bool OpaqueNow = (!(HasShader & 1) || Flags & Opaque) && !(Flags & NotOpaque);
  if (Flags &
      ((Kind == Box ? SkipBoxes : SkipTriangles) | (OpaqueNow ? CullOpaque : CullNotOpaque)))
    return {};
  Vector Corners[3];
  for (unsigned I = 0; I != (Kind == Box ? 6 : 9); ++I) {
    float Coordinate;
    memcpy(&Coordinate, Node + 4 + 4 * I, 4);
    Corners[I / 3].X[I % 3] = Coordinate;
  }
  const uint32_t Found = Met | IsResult | (OpaqueNow ? 0 : IsNotOpaque);
  if (Kind == Box) {
    double Entry;
    if (!R.meets(Corners[0], Corners[1], Entry))
      return {};
    return {Found | IsBox, Number, FloatToBits(Entry), 0, 0};
  }

  const Vector B = Corners[1] - Corners[0], C = Corners[2] - Corners[0];
  const Vector ToOrigin = R.Origin - Corners[0];
  const Vector P = cross(R.Direction, C), Q = cross(ToOrigin, B);
  const double Volume = dot(B, P); // negative for a back
  if (Volume == 0 || Flags & (Volume > 0 ? CullFront : CullBack))
    return {};
  const double U = dot(ToOrigin, P) / Volume, V = dot(R.Direction, Q) / Volume;
  const double T = float(dot(C, Q) / Volume); // a ray that ends here doesn't meet it again
  if (!(U >= 0 && V >= 0 && U + V <= 1 && T > R.Near && T < R.Far))
    return {};
  return {Found | (Volume < 0 ? IsBack : 0), Number, FloatToBits(T), FloatToBits(U),
          FloatToBits(V)};
}

RayAnswer Machine::lookAtNode(uint64_t Tree, uint32_t NodeWord, const std::array<float, 8> &Packet,
                              uint32_t Word) {
  if (NodeWord & PackedInstance)
    return {Met | IsResult | IsInstance, NodeWord, 0, 0, 0};
  constexpr unsigned NodeSize = 64;
  const uint64_t At = Tree + uint64_t(NodeWord & 0x1FFFFFFF) * NodeSize;
  const uint8_t *Node = Mem.findGlobal(At, NodeSize);
  if (!Node) {
    fault("looks for a node of a scene at " + std::to_string(At) + ", where there is none");
    return {};
  }
  const Ray R = {
      {Packet[0], Packet[1], Packet[2]}, {Packet[4], Packet[5], Packet[6]}, Packet[3], Packet[7]};
  const NodeKind Kind = NodeKind(NodeWord >> 29);
  if (Kind == Inner)
    return lookAtChildren(Node, R, Word & 15);
  if (Kind == Instance) {
    uint32_t Number;
    memcpy(&Number, Node, 4);
    return {Met | IsResult | IsInstance, Number, 0, 0, 0};
  }
  return lookAtPrimitive(Node, Kind, R, Word >> 4 & 0xFFF);
}

void Machine::intersectRay(const ISAInstruction &I, Lane &L) {
  const ISAAddress &Tree = I.srcs[0].value.address;
  ISARegisterRef High = Tree.base; // also where other addresses have one register
  ++High.number;
  const uint64_t Address =
      readRegister(L, Tree.base, false) | uint64_t(readRegister(L, High, false)) << 32;
  SaveAndRestore<bool> Others(IsReadToTheEnd, true);
  const uint32_t Node = readRaw(L, I.srcs[1]);
  std::array<float, 8> Packet;
  for (unsigned N = 0; N != Packet.size(); ++N) {
    ISARegisterRef Reg = I.srcs[2].value.reg;
    Reg.number += N;
    Packet[N] = BitsToFloat(readRegister(L, Reg, false));
  }
  const RayAnswer Result = lookAtNode(Address, Node, Packet, readRaw(L, I.srcs[3]));
  for (unsigned N = 0; N != Result.size(); ++N)
    write(L, I.dsts[0], Result[N], N);
}

//===----------------------------------------------------------------------===//
// Whole searches
//===----------------------------------------------------------------------===//

/// Finds the next leaf. The children that are still to be visited come from memory: four bits for
/// each level, from the root on. Without an address these are all.
void Machine::findLeaf(const ISAInstruction &I, Lane &L) {
  ISARegisterRef Reg = I.dsts[0].value.reg;
  std::array<uint32_t, 12> Block; // tree, root, ray, flags
  for (uint32_t &Word : Block) {
    Word = readRegister(L, Reg, false);
    ++Reg.number;
  }
  ISARegisterRef Place = I.srcs[1].value.reg, High = Place;
  ++High.number;
  std::array<uint8_t, 16> Trail;
  Trail.fill(0xFF);
  if (const uint64_t Way = readRegister(L, Place, false) | uint64_t(readRegister(L, High, false))
                                                               << 32) {
    const uint8_t *Given = Mem.findGlobal(Way, Trail.size());
    if (!Given)
      return fault("has no memory for the way through a scene");
    memcpy(Trail.data(), Given, Trail.size());
  }
  auto isOpen = [&](unsigned Level) { return Trail[Level / 2] >> Level % 2 * 4 & 15; };
  auto setOpen = [&](unsigned Level, unsigned Children) {
    for (unsigned Below = Level; Below != 32; ++Below) {
      const unsigned Shift = Below % 2 * 4;
      Trail[Below / 2] = (Trail[Below / 2] & ~(15 << Shift)) | (Below == Level ? Children : 15)
                                                                   << Shift;
    }
  };

  std::array<float, 8> Packet;
  memcpy(Packet.data(), &Block[3], sizeof(Packet));
  const uint64_t Tree = Block[0] | uint64_t(Block[1]) << 32;
  for (;;) {
    uint32_t Node = Block[2];
    unsigned Level = 0;
    RayAnswer Seen;
    for (;; ++Level) {
      const unsigned Asked = isOpen(Level);
      Seen = lookAtNode(Tree, Node, Packet, (Block[11] & ~15u) | Asked);
      if (!Seen[0] || Seen[0] & IsResult)
        break;
      const unsigned Child = countTrailingZeros(Seen[0] / Met);
      if (const unsigned Left = Asked >> Child << Child; Left != Asked)
        setOpen(Level, Left); // which also opens all below
      Node = Seen[1 + Child];
    }
    if (Level) {
      const unsigned Rest = isOpen(Level - 1);
      setOpen(Level - 1, Rest & (Rest - 1));
    }
    if (Seen[0] || !Level) {
      Block[2] = Node;
      for (unsigned N = 0; N != Block.size(); ++N)
        write(L, I.dsts[0], Block[N], N);
      return write(L, I.dsts[1], Seen[0]);
    }
  }
}

} // namespace zgpu::execution
