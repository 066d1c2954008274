#version 320 es
// Each run emits one vertex: whether a strip begins, and the layer shifted by 7.
// emits 0 1 2 3 4 5 6
// result emission i32  132 256 132 128 256 132 0
// result inner f32  1 2 | 2 3 | 3 4 | 101 102 | 102 103 | 103 104 | dropped
layout(points) in;
layout(points, max_vertices = 6) out;
in vec2 corner[];
out vec2 inner;
void emit(int i, float more) {
  inner = corner[0] + float(i) + more;
  gl_Layer = i == 1 ? 2 : 1;
  EmitVertex();
  if (i == 1) EndPrimitive();
}
void main() {
  for (int i = 0; i < 3; ++i) emit(i, 0.0);
  for (int i = 0; i < 3; ++i) emit(i, 100.0);
}
