#version 320 es
// buffer Count u32 0 0 0 0
// result Count u32 2 9
precision highp float;
layout(triangles, point_mode) in;
layout(std430, binding = 1) buffer Count { uint count; uint most; uint rest[]; };
patch in highp float sides[5]; patch in uvec2 keys; sample in vec3 at[];
sample out vec4 sums; flat out uvec4 info; 
void main() {
  float s = 0.0;
  for (int i = 0; i < 5; ++i) s += sides[i];
  sums = vec4(at[0] + at[1] + at[2], s);
  info = uvec4(keys, uint(gl_TessLevelInner[0]), 7u);
  atomicAdd(count, 1u); atomicMax(most, 9u);
  gl_Position = gl_in[1].gl_Position;
}
