#version 320 es
// run -O1 --verify
// buffer Results i32 128 * 0
// buffer Locks i32 8 * 0
// result Locks i32 0 0 0 0 8 0 0 0
// input v f32 0 | 7 | 2 | 3
precision highp float;
layout(location = 0) in float v;
layout(std430, binding = 1) buffer Results { uint results[]; };
layout(std430, binding = 3) coherent buffer Locks { uint lock[]; };
const uint ROW = 13u;
uint lane, v0, v1, v2, v3, v4, v5;
void f0() {
  if ((v1 & 7u) == 7u) {
    if ((v1 & 1u) == 1u) {
      v5 = v3 + v5;
      return;
    }
    v1 = v0 & v5;
    v3 = v5 * v0;
    for (uint i0 = 0u, n0 = v5 & 3u; i0 <= n0; ++i0) {
      v4 = v5 & v2;
      v2 = v2 ^ v5;
    }
  }
  {
    bool stay = true;
    uint count = 0u;
    do {
      if ((v4 & 7u) == 0u) {
        results[lane * ROW + 1u] = v4;
        if ((v4 & 3u) < 1u) {
          {
            uint key = v1 & 3u;
            uint mine = atomicAdd(lock[key + 4u], 1u);
          }
        }
      }
    } while (++count < 4u && stay);
  }
}
void f1() {
  if ((v5 & 3u) < 3u) {
    f0();
    f0();
  }
}
void main() {
  lane = uint(v);
  {
    bool stay = true;
    uint count = 0u;
    do {
      if ((lane & 7u) == 7u) {
        f1();
        break;
      }
      if ((5u & 3u) < 2u) {
        stay = false;
      }
    } while (++count < 4u && stay);
  }
}
