#version 310 es
// Shared variables for which the chip has no room lie in global memory, for each work-group its own.
// run --chip p110v1
// groups 3 1 1
// buffer Sums u32  0 0 0
// result Sums u32  8000 16000 24000
layout(local_size_x = 64) in;
layout(std430, binding = 0) buffer Sums { uint sums[]; };
shared uint numbers[8000];

void main() {
  uint group = gl_WorkGroupID.x + 1u, first = gl_LocalInvocationIndex;
  for (uint i = first; i < 8000u; i += 64u)
    numbers[i] = group;
  barrier();
  uint sum = 0u;
  for (uint i = first; i < 8000u; i += 64u)
    sum += numbers[7999u - i];
  atomicAdd(sums[group - 1u], sum);
}
