#version 320 es
// A shader counts in one place and keeps in others what its vertices need.
// run --all --option DisableGSExitForUAVWrites=1
// emits 0 1 2
// buffer A i32  0 0
// buffer B i32  3 0
// result A i32  1 3
// result B i32  3 4
// result inner f32  4 | 4 | 4
layout(points) in;
layout(points, max_vertices = 3) out;
layout(std430, binding = 0) buffer A { int a; int b; };
layout(std430, binding = 1) buffer B { int c; int d; };
out float inner;
void main() {
  a = a + 1;
  b = c;
  d = b + 1;
  for (int i = 0; i < 3; ++i) { inner = float(d); EmitVertex(); }
}
