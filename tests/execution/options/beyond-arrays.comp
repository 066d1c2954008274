#version 310 es
// Whatever comes from behind an array, it doesn't come from others, and what is written there doesn't go to them.
// run --all --option EnableRobustBufferAccess=1
// run --all --option EnableRobustBufferAccess2=1
// run --all --option EnableLMOOBCheck=1
// buffer B i32 200 7 7 7 7 7 7 7 7
// result B i32 200 0 0 0 0 0 0 0 0
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer B { int m, b[]; };
const int table[16] = int[](0, 2, 3, 4, 5, 6, 7, 8, 0, 1, 2, 3, 14, 5, 6, 0);
shared int shared_array[64];
struct Pair { int first[3], second; };
void main() {
  int i = int(gl_LocalInvocationIndex);
  int private_array[200];
  Pair pairs[70];
  for (int k = 0; k < 200; ++k)
    private_array[k] = k < 150 ? k : 0;
  int x = private_array[m + i] + private_array[-m] + shared_array[m * m + i] + pairs[i - m].first[m];
  int behind = 100, before = -3; // only the optimiser knows
  shared_array[behind] = 0;
  atomicAdd(shared_array[before], 0);
  barrier();
  private_array[m + 1 + i] = 0;
  pairs[m << 20].first[m + 3] = 0;
  shared_array[m + i] = 0;
  barrier();
  b[i] = x + shared_array[i] + pairs[m].second + private_array[m * 9] + table[m + i] + table[-m];
}
