#version 310 es
// groups 1 1 1
// buffer P f32 256 * 0.5
// buffer V f32 64 * 0
// result V f32 64 * 32
layout(local_size_x = 64) in;
layout(std430, binding = 0) readonly buffer P { vec4 p[]; };
layout(std430, binding = 1) writeonly buffer V { float v[]; };
shared vec4 t[64];
void main() {
  int l = int(gl_LocalInvocationID.x);
  vec4 me = p[l];
  t[l] = me;
  barrier();
  float a = 0.0;
  for (int j = 0; j < 32; j++)
    if (t[j].w > 0.0)
      a += dot(t[j], me);
  v[l] = a;
}
