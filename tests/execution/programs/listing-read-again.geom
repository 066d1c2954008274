#version 320 es
// What vertices read at a counted place is there in all runs. A number that is too large for an integer is its largest one.
// run --all --option DisableGSExitForUAVWrites=1
// emits 0 1 2
// buffer S i32 0 7 0 0
// result S i32 1 7 9 0
// result inner f32 9 | 9 | 9
// result outer f32 1 | 1 | 1
layout(points) in;
layout(points, max_vertices = 3) out;
layout(std430, binding = 1) buffer S { int count; int par; int list[2]; };
out float inner, outer;
void main() {
  float large = 1e10;
  int i = count;
  list[i] = 9;
  count = i + 1;
  for (int k = 0; k < 3; ++k) {
    inner = float(list[i]);
    outer = int(large) > 3 ? 1.0 : 0.0;
    EmitVertex();
  }
}
