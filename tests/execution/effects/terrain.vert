#version 320 es
// input corner f32  0 0 | 4 0 | 4 4 | 0 4
// uniform Terrain f32  16 2 0.5 0  1 0 0 0  0 1 0 0  0 0 1 0  0 0 0 1  8 8
precision highp float;
layout(std140) uniform Terrain { float size; float height; float step_; mat4 camera; vec2 target; };
in vec2 corner;
out Tile { vec2 at; float level; } tile;
void main() {
  vec2 at = corner * step_;
  tile.at = at;
  tile.level = clamp(exp2(3.0 - floor(distance(at, target) * 0.25)), 1.0, 64.0);
  gl_Position = vec4(at.x, 0.0, at.y, 1.0);
}
