#version 310 es
// near 1e-3
// groups 1 1 1
// buffer V f32 64 * 2
// result V f32 64 * 32
layout(local_size_x = 64) in;
layout(std430, binding = 1) buffer V { float v[]; };
shared float t[64];
void main() {
  int l = int(gl_LocalInvocationID.x);
  t[l] = v[l];
  barrier();
  float a = 0.0;
  for (int j = 0; j < 8; j++)
    if (true)
      a += t[j] * t[j];
  v[l] = a;
}
