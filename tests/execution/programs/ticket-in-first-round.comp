#version 320 es
// All leave two loops in their first rounds, and the shader begins with those.
// groups 1 1 1
// buffer Sum i32 0
// buffer Tickets i32 0 0
// result Sum i32 16
// result Tickets i32 16 16
layout(local_size_x = 16) in;
layout(std430, binding = 0) coherent buffer Sum { int sum; };
layout(std430, binding = 1) coherent buffer Tickets { int next, served; };
void main() {
  for (int i = 0; i < 1; ++i) {
    int ticket = atomicAdd(next, 1);
    while (atomicAdd(served, 0) != ticket);
    for (int k = 0; k < 2; ++k)
      if (ticket % 1 == 0) {
        sum += 1;
        memoryBarrier();
        atomicAdd(served, 1);
        return;
      }
    atomicAdd(served, 1);
  }
}
