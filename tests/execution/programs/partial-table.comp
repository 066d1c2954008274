#version 310 es
// Of each element only two components are ever written, with constants: that is a table, too.
// uniform step u32 5
// buffer Out f32 8 * 0
// result Out f32 1.5 10.25 6.5 15.25 4.5 13.25 2.5 11.25
layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer Out { vec2 o[]; };
uniform uint step;
void main() {
  vec4 t[7];
  t[0].xy = vec2(1.5, 10.25);
  t[1].xy = vec2(2.5, 11.25);
  t[2].xy = vec2(3.5, 12.25);
  t[3].xy = vec2(4.5, 13.25);
  t[4].xy = vec2(5.5, 14.25);
  t[5].xy = vec2(6.5, 15.25);
  t[6].xy = vec2(7.5, 16.25);
  uint i = gl_LocalInvocationID.x;
  o[i] = t[i * step % 7u].xy;
}
