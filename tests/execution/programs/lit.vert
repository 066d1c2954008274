#version 300 es
// input position f32 1 2 3 1 | 0 0 0 1 | -1 0.5 2 1
// input place f32 0.25 0.25 | 0.75 0.25 | 0.25 0.75
// uniform view f32 2 0 0 0  0 2 0 0  0 0 1 0  1 0 0 1
// uniform level i32 1 4 2
uniform mat4 view;
uniform int level[3];
in vec4 position;
in vec2 place;
out vec2 texel;
flat out ivec2 steps;
out float height;

void main() {
  texel = place;
  steps = ivec2(level[0], level[2]);
  gl_Position = view * position;
  height = gl_Position.x;
}
