#version 320 es
// Elements that nobody has written have some value, but only one: of two opposite comparisons one is true, also when the array
// lies in memory, is written elsewhere or belongs to a loop.
// run
// run -O3
// uniform none i32 0
// input n i32 5 1 3 2 | 0 2 4 1 | 3 0 1 6
// result r i32 1 1 3 1 | 1 1 4 1 | 1 1 1 1
// result s i32 1 1 1 1 | 1 1 1 1 | 1 1 1 1
precision highp float;
precision highp int;
uniform int none;
layout(location = 0) flat in ivec4 n;
layout(location = 0) out ivec4 r;
layout(location = 1) out ivec4 s;
float copy(float x) { return x; }

int count(int x) {
  int result = 0;
  if (x > 3) ++result;
  if (x <= 3) ++result;
  return result;
}

void main() {
  int small[4];
  small[1] = n.x;
  r.x = count(small[2]);

  ivec2 pairs[9];
  pairs[n.x].x = 3;
  r.y = count(pairs[n.x].y);

  r.z = 0;
  for (int i = 0; i < n.z; ++i) {
    int inLoop[4];
    inLoop[1] = n.x;
    r.z += count(inLoop[2]);
  }

  float large[200];
  float some = large[n.x];
  r.w = count(floatBitsToInt(large[70] + some));

  float chosen[4];
  chosen[n.y & 3] = inversesqrt(copy(0.0));
  float element = chosen[1];
  s = ivec4(0, count(small[3]), 1, count(small[n.w & 3]));
  for (int i = 0; i < n.z; ++i) {
    ivec2 inLoop[3][3];
    inLoop[n.x % 3][1].x = 3;
    s.z = count(inLoop[n.y % 3][2].y);
  }
  if (element > 3.0) ++s.x;
  if (!(element > 3.0)) ++s.x;
}
