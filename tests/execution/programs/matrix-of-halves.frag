#version 310 es
// A position is turned and moved; a texture has one of its coordinates.
// texture heights 1x1  1010 0 0 1
// uniform turn f32 0.03 -1
// uniform move f32 -1010 0
// input x f32 1
// result colour f32 0.03 0 0 1
// near 0.001
precision mediump float;
uniform sampler2D heights;
uniform vec2 turn, move;
in float x;
out vec4 colour;
void main() {
  float y = texture(heights, vec2(0.5)).r;
  mat3 place = mat3(turn.x, turn.y, 0.0, -turn.y, turn.x, 0.0, move, 1.0);
  colour = vec4((place * vec3(x, y, 1.0)).x, 0.0, 0.0, 1.0);
}
