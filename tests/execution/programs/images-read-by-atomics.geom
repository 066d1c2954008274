#version 320 es
// An atomic operation that leaves an image as it is reads it in all runs.
// run --option DisableGSExitForUAVWrites=1
// emits 0 1
// image p 1x1 7 0 0 0
// buffer B i32 0
// result B i32 1
// result x f32 1088421888 | 1088421888
// result y f32 1088421888 | 1088421888
layout(points) in;
layout(points, max_vertices = 2) out;
layout(r32ui, binding = 0) uniform highp uimage2D p;
layout(std430, binding = 1) buffer B { uint n; };
out float x, y;
void main() {
  for (int i = 0; i < 2; ++i) {
    x = float(imageAtomicOr(p, ivec2(0), 0u));
    y = float(imageAtomicAdd(p, ivec2(0), 0u));
    EmitVertex();
  }
  n = 1u;
}
