#version 310 es
// Some rounds end inside of a branch, so invocations leave the loop with different counts.
// run --chip q100v1 --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// uniform P i32 5 0 0 0 3 0 0 0
// buffer Out i32 64 * 0
// result Out i32 0 0 0 16 0 16
layout(local_size_x = 32) in;
layout(std140, binding = 2) uniform P { int p[2]; };
layout(std430, binding = 0) buffer Out { int o[]; };
void main() {
  int id = int(gl_LocalInvocationID.x), i = 0;
  while (true) {
    ++i;
    if ((id & 1) != 0) {
      atomicAdd(o[id + 16], 1);
      if (i < p[0]) continue;
    }
    if (p[1] > 10) o[id + 18] = 7;
    if (i >= p[1]) break;
  }
  atomicAdd(o[i], 1);
}
