#version 310 es
// A group that fits into one wave of twice the usual size.
// run --chip q100v1 --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// groups 2 1 1
// buffer Counters u32 5 0
// result Counters u32 197 19296
layout(local_size_x = 96) in;
layout(std430, binding = 0) buffer Counters { uint count, sum; };
void main() {
  uint place = atomicAdd(count, 1u);
  atomicAdd(sum, place);
}
