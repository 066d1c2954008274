#version 310 es
// run --all --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// groups 2 1 1
// buffer B i32 100 5 0 0 0 0 0 0
// buffer C i32 80 * 0
// result C i32 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
// result B i32 153 -40 0 0 0 0 0 0
layout(local_size_x = 40) in;
layout(std430, binding = 0) buffer B { int count; int down; };
layout(std430, binding = 1) buffer C { int r[80]; };
void main() {
  int i = int(gl_GlobalInvocationID.x);
  if (i % 3 != 0) {
    int n = atomicAdd(count, 1);
    r[n - 100] += 1;
  }
  atomicAdd(down, -1);
  if (i % 4 == 0) atomicAdd(down, 1);
  else if (i < 20) atomicAdd(down, 1);
}
