#version 320 es
// Memory that a work group shares begins with zeros where nobody is trusted: one word a round, four, and many rounds in
// one. What an earlier group has left there must not be seen.
// run --all --option EnableRobustBufferAccess=1
// groups 2 1 1
// buffer Result u32 8 * 7
// result Result u32 8 * 0
layout(local_size_x = 48) in;
layout(std430, binding = 0) buffer Result { uint result[]; };
shared uint odd[301];
shared uvec4 even[96];
void main() {
  uint i = gl_LocalInvocationIndex, sum = 0u;
  if (i < 4u) {
    for (uint n = i; n < 301u; n += 4u)
      sum |= odd[n];
    for (uint n = i; n < 96u; n += 4u)
      sum |= even[n].x | even[n].y | even[n].z | even[n].w;
    result[gl_WorkGroupID.x * 4u + i] = sum;
  }
  barrier();
  odd[i] = i + 1u;
  odd[300] = 5u;
  even[2u * i] = uvec4(i + 1u);
}
