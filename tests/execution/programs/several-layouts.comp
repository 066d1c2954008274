#version 320 es
// A declaration with several layouts has what each of them says, and the last value counts.
// run
// uniform U f32 1 2 0 0 3 4 0 0 5 6
// buffer B f32 7 * 0
// result B f32 1 3 5 2 4 6 5
layout(local_size_x = 1) layout(local_size_y = 1) in;
layout(std140) layout(row_major) layout(binding = 1) uniform U { highp mat2x3 m; };
layout(std430, binding = 2) layout(binding = 0) buffer B { highp float b[7]; };
void main() {
  for (int i = 0; i < 6; ++i)
    b[i] = m[i / 3][i % 3];
  b[6] = m[0].z;
}
