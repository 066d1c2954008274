#version 320 es
// What is listed at a counted place is there once, also when the vertices need something else in that buffer. The second wave has the
// last vertex.
// run --all --option DisableGSExitForUAVWrites=1
// emits 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 1 2
// buffer S i32 0 7 0 0
// result S i32 1 7 9 0
// result inner f32 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7
layout(points) in;
layout(points, max_vertices = 3) out;
layout(std430, binding = 1) buffer S { int count; int par; int list[2]; };
out float inner;
void main() {
  list[count] = 9;
  count += 1;
  for (int i = 0; i < 3; ++i) { inner = float(par); EmitVertex(); }
}
