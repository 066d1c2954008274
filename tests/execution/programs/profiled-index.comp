#version 310 es
// What counts blocks may not stand between an index and the access that it is for.
// run --chip p310v1 --option ShaderProfileFlags=3
// uniform n i32 3
// result B i32 49 38 49 32
layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer B { int r[4]; };
uniform int n;
void main() {
  int id = int(gl_LocalInvocationID.x), place = (id + n) & 7, sum = 0;
  int a[8];
  for (int i = 0; i < 8; ++i)
    a[i] = i * n;
  for (int i = 0; i < n; ++i) {
    if (((id ^ i) & 1) == 0) {
      a[place] = i;
      atomicAdd(r[(id + 1) & 3], i);
    } else {
      sum += a[place];
      atomicAdd(r[id ^ 1], sum);
    }
    place = (place + 3) & 7;
  }
  atomicAdd(r[id], sum);
}
