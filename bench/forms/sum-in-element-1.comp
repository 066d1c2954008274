#version 310 es
// groups 1 1 1
// buffer V f32 64 * 2
// result V f32 128 63 * 2
layout(local_size_x = 64) in;
layout(std430, binding = 1) buffer V { float v[]; };
shared float t[64];
void main() {
  uint l = gl_LocalInvocationID.x;
  t[l] = v[l];
  barrier();
  if (l == 0u) {
    float s = t[0];
    for (int i = 1; i < 64; i++)
      s += t[i];
    v[0] = s;
  }
}
