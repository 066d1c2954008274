#version 320 es
// Only 16 bits of the product are read, and the loop has a single round: LLVM computes it in 16 bits.
// input i i32 7 0 -123456 1
// input u i32 31 1
// result r i32 236
precision highp int;
flat in ivec4 i;
flat in uvec2 u;
out int r;
int none(uint x) { if (x / (x | 1u) != bitfieldReverse(1u)) return sign(int(x < x)); return 1; }
void main() {
  int v = i.z;
  uint w = u.x;
  switch (findLSB(ivec3(-1, -123456, 2147483647)).x & 3) {
  default: {
    uvec4[2] unread = uvec4[2](bitfieldReverse(uvec4(1u, 31u, 0u, 1u)), uvec4(31u, ~0u, 0u, 70000u) - w);
    w++;
  } break;
  }
  int last = none(70000u) & 7, n = 0;
  do {
    ++n;
    v = (v * int(w) & 65535) / (((ivec3(1, -123456, 2147483647) + ivec3(70000, 7, -1)).y & 255) | 1);
  } while (n < last);
  r = v;
}
