#version 310 es
// Bytes that a shader cuts out of words, multiplies and adds, with and without signs.
// run --all
// groups 1 1 1
// buffer In i32 -2139062144 -2139062144 2139062143 -2139062144 -1 2139160320 -2130739455 -8388225 1013818839 1701057193 1302657532 2056767043 443094727 665600858 -1197364275 386977619
// buffer Out i32 32 * 0
// result Out i32 65541 65536 -65543 65536 -65019 65024 65017 64516 7 130050 -517 4 515 65534 -32521 32515 18894 56265 8386 25443 19197 100344 -6159 14458 -11457 38458 15411 15434 -3239 59220 -25011 24035
precision highp int;
layout(local_size_x = 8) in;
layout(std430, binding = 0) readonly buffer In { ivec2 words[]; };
layout(std430, binding = 1) writeonly buffer Out { ivec4 sums[]; };
int s(int word, int i) { return bitfieldExtract(word, 8 * i, 8); }
int u(int word, int i) { return (word >> (8 * i)) & 255; }
void main() {
  ivec2 w = words[gl_LocalInvocationIndex];
  ivec4 sum = ivec4(5, 0, -7, 0);
  for (int i = 0; i < 4; ++i)
    sum += ivec4(s(w.x, i) * s(w.y, i), u(w.x, i) * u(w.y, i), s(w.x, i) * u(w.y, i), s(w.x, i) * s(w.x, i));
  sums[gl_LocalInvocationIndex] = sum;
}
