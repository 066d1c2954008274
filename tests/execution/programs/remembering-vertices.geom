#version 320 es
// A vertex holds what the shader has stored, also where the run for another one writes to memory. A loop that waits for memory
// ends in all runs.
// run --all --option DisableGSExitForUAVWrites=1
// emits 0 1 2
// buffer Kept i32  9 9 9
// result Kept i32  5 ? 2
// result inner f32  12 | 12 | 12
layout(points) in;
layout(points, max_vertices = 3) out;
layout(std430, binding = 0) buffer Kept { int first; int tries; int last; };
out float inner;
void main() {
  first = 5;
  int old;
  do old = tries; while (atomicCompSwap(tries, old, old + 1) != old);
  for (int i = 0; i < 3; ++i) {
    inner = float(first + 7);
    EmitVertex();
  }
  last = 2;
}
