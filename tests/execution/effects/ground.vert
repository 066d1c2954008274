#version 320 es
// input corner f32 0 0 | 1 2
in vec2 corner;
out vec2 place;
void main() {
  place = corner + vec2(gl_VertexID & 1, 0.0) * 0.0;
  gl_Position = vec4(corner.x, 0.0, corner.y, 1.0);
}
