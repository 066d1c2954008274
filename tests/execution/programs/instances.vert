#version 320 es
// input one f32 1 | 1 | 1 | 1
in float one;
out Corner { vec2 place; flat int number; } corner;
void main() {
  corner.place = vec2(gl_VertexID % 6, one);
  corner.number = gl_VertexID % 6;
}
