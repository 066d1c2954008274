#version 310 es
// Uniforms at known and at computed places, from a block and outside of one.
// input v f32 1 2 3 4 | 0 1 0 0 | 3 0 0 1
// uniform table f32  1 2 3 4  5 6 7 8  9 10 11 12  13 14 15 16
// uniform scale f32  2
// uniform colours f32  0.5 0.5 0.5 0.5  1 0 0 0  0 0 0 1
// uniform count i32  2
// result o f32  12.5 14.5 17.5 22.5 | 3.5 5.5 6.5 10.5 | 30.5 28.5 30.5 35.5
precision highp float;
uniform vec4 table[4];
uniform float scale;
uniform Block { vec4 colours[3]; int count; };
in vec4 v;
out vec4 o;
void main() {
  float twice = sqrt(scale * scale);
  o = v + table[int(v.x)] * twice;
  for (int i = 0; i < count; ++i)
    o += colours[i] + colours[2];
}
