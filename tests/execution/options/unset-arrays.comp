#version 310 es
// Where nobody has written, there is nothing that others have left.
// run --all --option EnableRobustBufferAccess=1
// run --all --option EnableRobustBufferAccess2=1
// run --all --option EnableLMOOBCheck=1
// buffer B i32 20 7 7 7 7 7 7 7 7
// result B i32 20 0 0 0 0 0 0 0 0
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer B { int m, b[]; };
shared int shared_array[67];
struct Pair { int first[3]; vec2 second; };
void main() {
  int i = int(gl_LocalInvocationIndex);
  int long_array[200], short_array[9];
  Pair pairs[70];
  long_array[m] = m;
  short_array[m & 3] = m;
  pairs[m].first[1] = m;
  if (m > 30)
    shared_array[i] = m;
  barrier();
  b[i] = long_array[m + 1 + i] + short_array[(m & 3) + 1 + (i & 1)] + pairs[m + i].first[2] + int(pairs[m].second.y) +
         shared_array[i + m] + shared_array[m + 46];
}
