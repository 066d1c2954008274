#version 310 es
// Factors of medium precision have a product of 64 bits, too.
// uniform a i32 300 -300 7
// uniform b u32 60000 1
// buffer B i32 8 * 0
// result B i32 0 -1 0 90000 -90000 2100 0 -694967296
precision mediump float;
precision mediump int;
layout(local_size_x = 1) in;
struct Factors {
  ivec3 x;
  uvec2 y;
};
uniform highp ivec3 a;
uniform highp uvec2 b;
uniform highp int zero;
layout(std430, binding = 0) buffer B { highp int r[8]; };

void main() {
  Factors f = Factors(a, b);
  highp ivec3 high, low;
  for (int i = 0; i < 3; ++i)
    imulExtended(f.x[i + zero], f.x[zero], high[i], low[i]);
  highp uint upper, lower;
  umulExtended(f.y[zero], f.y[zero], upper, lower);
  r[0] = high.x; r[1] = high.y; r[2] = high.z;
  r[3] = low.x; r[4] = low.y; r[5] = low.z;
  r[6] = int(upper); r[7] = int(lower);
}
