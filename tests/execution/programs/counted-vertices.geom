#version 320 es
// The run for the last vertex goes on to the end, to write to memory. It keeps its outputs, wherever it emits them.
// run --all --option DisableGSExitForUAVWrites=1
// emits 0 1 2 0 1 2
// buffer Log i32  0 0 0 0
// result Log i32  2 7 2 3
// result inner f32  6 | 7 | 8 | 51 | 52 | 53
layout(points) in;
layout(points, max_vertices = 3) out;
layout(std430, binding = 0) buffer Log { int primitives; int last; int begun; int corners; };
in float corner[];
out float inner;
void emit() { EmitVertex(); }
void main() {
  if (atomicAdd(begun, 1) == 1) corners = int(corner[0]) / 15;
  inner = corner[0] + 1.0;
  for (int i = 0; i < 3; ++i) {
    if (corner[0] < 10.0) emit(); else EmitVertex();
    inner += 1.0;
  }
  atomicAdd(primitives, 1);
  last = 7;
}
