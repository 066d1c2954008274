#version 310 es
// Who has had his turn takes the next ticket only when all others have had theirs, also where they wait by plain reads.
// groups 1 1 1
// buffer Sums u32 0 0
// buffer Tickets u32 0 0
// result Sums u32 992 64
layout(local_size_x = 32) in;
layout(std430, binding = 2) coherent buffer Sums { uint sum, count; };
layout(std430, binding = 3) coherent buffer Tickets { uint next, turn; };
void work() {
  uint mine = atomicAdd(next, 1u);
  while (turn != mine);
  memoryBarrier();
  sum += gl_LocalInvocationIndex;
  ++count;
  memoryBarrier();
  atomicAdd(turn, 1u);
}
void main() {
  work();
  work();
}
