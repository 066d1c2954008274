#version 310 es
// Some leave the loop between the branch and the place where the others meet again: these count at two places.
// run --chip q100v1 --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// uniform P i32 1 1 5 2
// buffer Out i32 64 * 0
// result Out i32 0 0 0 0 0 0 0 0 4 4 4 0 0 0 0 0 0 0 0 12 12 12 12 12 4 4 4 0 0 0 0 0 0 0 0 20 20 20 20 20 0 0 15 0 0 25 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
layout(local_size_x = 8) in;
layout(std140, binding = 2) uniform P { ivec4 p; };
layout(std430, binding = 0) buffer Out { int o[]; };
void main() {
  int id = int(gl_LocalInvocationID.x);
  for (int i = 0; i < p.z; ++i) {
    int v;
    if (id < 3) {
      o[id + 8] = i;
      if (p.x > i + 2) break;
      o[id + 24] = i;
      v = p.w;
    } else {
      o[id + 16] = i * 3;
      if (p.y > i + 2) break;
      o[id + 32] = i * 5;
      v = p.w + 3;
    }
    atomicAdd(o[v + 40], 1);
  }
}
