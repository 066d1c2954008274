#version 320 es
// `main` has no branch, and each vertex leaves it from another function.
// emits 0 1 2
// result emission i32  4 0 0
// result inner f32  1 2 | 2 3 | dropped
layout(points) in;
layout(points, max_vertices = 2) out;
in vec2 corner[];
out vec2 inner;
void emit(float more) {
  inner = corner[0] + more;
  EmitVertex();
}
void main() {
  emit(0.0);
  emit(1.0);
  inner = vec2(9);
}
