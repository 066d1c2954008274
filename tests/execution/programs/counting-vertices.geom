#version 320 es
// What a shader only counts or adds up in memory is there once, not for each vertex, and that also where it walks through a list
// that nobody writes. The second wave has the last vertex.
// run --all --option DisableGSExitForUAVWrites=1
// emits 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 1 2
// buffer Kept i32  0 0
// buffer List i32  1 2 3 0
// result Kept i32  6 3
// result inner f32  3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3 | 3
layout(points) in;
layout(points, max_vertices = 3) out;
layout(std430, binding = 0) buffer Kept { int sum; int count; };
layout(std430, binding = 1) readonly buffer List { int next[]; };
out float inner;
void main() {
  int length = 0;
  for (int i = 0; next[i] != 0; i = next[i]) {
    int old = sum;
    sum = old + next[i];
    ++length;
  }
  atomicAdd(count, 3);
  for (int i = 0; i < 3; ++i) {
    inner = float(length);
    EmitVertex();
  }
}
