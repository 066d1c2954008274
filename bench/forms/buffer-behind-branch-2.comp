#version 310 es
// groups 1 1 1
// buffer P f32 64 * 2
// buffer V f32 64 * 0
// result V f32 16 * 30  48 * 32
layout(local_size_x = 64) in;
layout(std430, binding = 0) readonly buffer P { float p[]; };
layout(std430, binding = 1) writeonly buffer V { float v[]; };
void main() {
  int l = int(gl_LocalInvocationID.x);
  float a = 0.0;
  for (int j = 0; j < 16; j++)
    if (j != l)
      a += p[j];
  v[l] = a;
}
