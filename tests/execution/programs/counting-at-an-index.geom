#version 320 es
// A sum at a computed index grows once, also where the source writes the index twice and vertices need something else there. The
// second wave has the last vertex.
// run --all --option DisableGSExitForUAVWrites=1
// emits 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 1 2
// uniform u i32 1
// buffer S i32 0 0 7 0
// result S i32 0 4 7 -7
// result inner f32 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7 | 7
layout(points) in;
layout(points, max_vertices = 3) out;
layout(std430, binding = 0) buffer S { int sums[4]; };
uniform int u;
out float inner;
void main() {
  sums[u] = sums[u] + 4;
  sums[u + 2] = sums[u + 2] - 7;
  for (int i = 0; i < 3; ++i) { inner = float(sums[2]); EmitVertex(); }
}
