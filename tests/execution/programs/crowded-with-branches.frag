#version 320 es
// More values at a time than there are registers, and branches that need half registers for their conditions.
// run
// run --switch zgpu-force-ra=greedy --option StageAvailableGprLimits=12
// run --chip p1100v1 --switch zgpu-force-ra=greedy --option StageAvailableGprLimits=12
// run --option StageAvailableGprLimits=12 --option EnableSingleRegisterPoolSingleBB=1 --option EnableSingleRegisterPoolMultipleBB=1
// input at f32 1 2 3 4
// uniform k i32 1
// uniform one i32 1
// uniform two i32 2
// uniform zero f32 0
// uniform ten f32 10
// result sum f32 10
uniform highp float ten;
uniform highp float zero;
uniform highp int two;
uniform highp int one;
precision highp float;
precision highp int;
in vec4 at;
uniform int k;
out float sum;
struct Matrix {
  float x;
  mat4 y;
  int z;
};
Matrix m4;
void multiply(inout vec4 v, in mat4 m12) { v = mod(v, 8.0) * m12; }
void main() {
  mat4 m0 = outerProduct(at, at.wzyx);
  mat4 m1 = outerProduct(at + 1.0, at.wzyx - 1.0);
  mat4 m2 = outerProduct(at + 2.0, at.wzyx - 2.0);
  mat4 m3 = outerProduct(at + 3.0, at.wzyx - 3.0);
  m4.y = outerProduct(at + 4.0, at.wzyx - 4.0);
  mat4 m5 = outerProduct(at + 5.0, at.wzyx - 5.0);
  mat4 m6 = outerProduct(at + 6.0, at.wzyx - 6.0);
  mat4 m7 = outerProduct(at + 7.0, at.wzyx - 7.0);
  mat4 m8 = outerProduct(at + 8.0, at.wzyx - 8.0);
  mat4 m9 = outerProduct(at + 9.0, at.wzyx - 9.0);
  mat4 m10 = outerProduct(at + ten, at.wzyx - 10.0);
  mat4 m11 = outerProduct(at + 11.0, at.wzyx - 11.0);
  float a[8];
  mat4 m12 = outerProduct(at + 12.0, at.wzyx - 12.0);
  {
    int i = 0;
    int round = 0;
    for (; round < two && (i < 8); ++i, ++round) {
      switch (one) {
      case 1:
      case 3: {
        for (int n = two; n > one; n--) {
          a[i] = at.x * float(i);
        }
      }
      }
    }
    for (; i < 8; ++i) {
      switch (one) {
      case 1:
      case 3: {
        for (int n = two; n > one; n--) {
          a[i] = at.x * float(i);
        }
      }
      }
    }
  }
  (one != 1 ? (float(0)) : (a[k] = 7.0));
  vec4 v = at;
  v = m3 * mod(v, 8.0);
  v = m8 * mod(v, 8.0);
  v = m0 * mod(v, 8.0);
  v = m5 * mod(v, 8.0);
  v = m10 * mod(v, 8.0);
  v = m2 * mod(v, 8.0);
  v = m7 * mod(v, 8.0);
  v = m12 * mod(v, 8.0);
  v = m4.y * mod(v, 8.0);
  v = m9 * mod(v, ((8.0) - zero));
  v = m1 * mod(v, 8.0);
  v = m6 * mod(v, 8.0);
  v = m11 * mod(v, 8.0);
  v = mod(v, 8.0) * m3;
  v = mod(v, 8.0) * m10;
  v = mod(v, 8.0) * m4.y;
  v = mod(v, 8.0) * m11;
  v = mod(v, 8.0) * m5;
  multiply(v, m12);
  v = mod(v, 8.0) * m6;
  v = mod(v, 8.0) * m0;
  v = mod(v, 8.0) * m7;
  v = mod(v, 8.0) * m1;
  v = mod(v, 8.0) * m8;
  v = mod(v, 8.0) * m2;
  v = mod(v, 8.0) * m9;
  sum = v.x + v.y + a[k + 2] + a[k];
}
