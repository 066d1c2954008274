#version 320 es
// Integers keep all their bits where medium floats are compared.
// input f f32 1
// result a i32 100000 65537 1048576 100000
// result b i32 -100001 100001 100000 100000
precision mediump float;
precision highp int;
layout(location = 0) flat in float f;
layout(location = 0) out ivec4 a;
layout(location = 1) out ivec4 b;

void main() {
  a = ivec4(max(int(f > 0.0), 100000), int(f > 0.0) | 0x10000, int(uint(f > 0.0) << 20),
            abs(int(f > 0.0) * -100000));
  b = ivec4(~(f != 1.0 ? 1 : 100000), (f != 1.0 ? 1 : 100000) + 1,
            int(bitfieldReverse(f != 1.0 ? 1u : bitfieldReverse(100000u))),
            (f != 1.0 ? ivec2(1, 2) : ivec2(100000, 2)).x);
}
