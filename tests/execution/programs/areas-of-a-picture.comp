#version 310 es
// Finds the areas of a black and white picture: pixels point to others of their area, and trees of them grow together.
// groups 3 3 1
// buffer Picture u32 3255 1146 1523 702 2943 2450 1588 4006 2709 1709 3313 2662
// buffer Labels u32 0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32 33 34 35 36 37 38 39 40 41 42 43 44 45 46 47 48 49 50 51 52 53 54 55 56 57 58 59 60 61 62 63 64 65 66 67 68 69 70 71 72 73 74 75 76 77 78 79 80 81 82 83 84 85 86 87 88 89 90 91 92 93 94 95 96 97 98 99 100 101 102 103 104 105 106 107 108 109 110 111 112 113 114 115 116 117 118 119 120 121 122 123 124 125 126 127 128 129 130 131 132 133 134 135 136 137 138 139 140 141 142 143
// buffer Done u32 0 0 0
// buffer Sizes u32 144 * 0
// result Labels u32 0 0 0 3 0 0 6 7 8 8 10 10 12 0 14 0 0 0 0 8 8 8 10 23 0 0 14 14 0 0 0 0 0 8 10 23 36 0 0 0 0 0 42 0 44 45 23 23 0 0 0 0 0 0 0 55 45 45 23 59 60 0 62 62 0 65 65 45 45 23 23 59 60 60 74 62 0 0 65 65 65 81 81 83 60 74 74 62 62 0 65 81 81 81 81 81 96 97 74 62 100 65 65 81 104 81 106 81 96 97 74 74 112 81 65 81 104 81 81 119 96 97 97 97 81 81 81 81 104 104 81 81 132 133 133 97 97 81 81 104 104 141 142 81
// result Sizes u32 35 0 0 1 0 0 1 1 6 0 4 0 1 0 3 0 0 0 0 0 0 0 0 7 0 0 0 0 0 0 0 0 0 0 0 0 1 0 0 0 0 0 1 0 1 5 0 0 0 0 0 0 0 0 0 1 0 0 0 2 4 0 6 0 0 9 0 0 0 0 0 0 0 0 6 0 0 0 0 0 0 23 0 1 0 0 0 0 0 0 0 0 0 0 0 0 3 7 0 0 1 0 0 0 6 0 1 0 0 0 0 0 1 0 0 0 0 0 0 1 0 0 0 0 0 0 0 0 0 0 0 0 1 2 0 0 0 0 0 0 0 1 1 0
// result Done u32 9 35 0
layout(local_size_x = 4, local_size_y = 4) in;
layout(std430, binding = 0) readonly buffer Picture { uint rows[12]; };
layout(std430, binding = 1) coherent buffer Labels { uint parent[]; };
layout(std430, binding = 2) coherent buffer Done { uint groups; uint largest; uint where_; };
layout(std430, binding = 3) coherent buffer Sizes { uint sizes[]; };
const uint W = 12u;
shared bool isLast;

bool ink(uvec2 p) { return (rows[p.y] >> p.x & 1u) != 0u; }

uint find(uint i) {
  uint p = parent[i];
  while (p != i) { i = p; p = parent[i]; }
  return i;
}

void unite(uint a, uint b) {
  for (;;) {
    a = find(a); b = find(b);
    if (a == b) return;
    if (a < b) { uint t = a; a = b; b = t; }
    uint old = atomicMin(parent[a], b);
    if (old == a) return;
    a = old;
  }
}

void main() {
  uvec2 p = gl_GlobalInvocationID.xy;
  uint me = p.y * W + p.x;
  if (p.x > 0u && ink(p) == ink(p - uvec2(1, 0))) unite(me, me - 1u);
  if (p.y > 0u && ink(p) == ink(p - uvec2(0, 1))) unite(me, me - W);
  memoryBarrierBuffer();
  barrier();
  if (gl_LocalInvocationIndex == 0u) isLast = atomicAdd(groups, 1u) == gl_NumWorkGroups.x * gl_NumWorkGroups.y - 1u;
  barrier();
  if (!isLast) return;
  // who comes last ties up what the others have left
  for (uint i = gl_LocalInvocationIndex; i < W * W; i += 16u) {
    uint root = find(i);
    parent[i] = root;
    atomicAdd(sizes[root], 1u);
  }
  memoryBarrierBuffer();
  barrier();
  for (uint i = gl_LocalInvocationIndex; i < W * W; i += 16u)
    if (ink(uvec2(i % W, i / W))) atomicMax(largest, sizes[i]);
  memoryBarrierBuffer();
  barrier();
  if (gl_LocalInvocationIndex == 0u)
    for (uint i = 0u; i < W * W; i++)
      if (sizes[i] == largest && ink(uvec2(i % W, i / W))) { where_ = i; break; }
}
