#version 320 es
// A loop begins with the same stores as some of its rounds. All invocations still do each round together.
// groups 1 1 1
// buffer B i32 0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15
// buffer Left i32 16 * 2
// buffer O i32 48 * 0
// result B i32 7 7 11 11 7 7 19 19 7 7 11 11 7 7 19 19
layout(local_size_x = 16) in;
layout(std430, binding = 0) buffer B { int r[16]; };
layout(std430, binding = 1) buffer O { int o[48]; };
layout(std430, binding = 2) volatile buffer Left { int left[16]; };
shared int s[16];

void main() {
  int l = int(gl_LocalInvocationIndex), next = (l + 1) & 15, v = r[l];
  s[next] = 0;
  barrier();
  o[l] = l; o[l + 16] = l; o[l + 32] = l;
  while (left[l] != 0) {
    s[l] = v;
    barrier();
    int w = s[next];
    barrier();
    left[l]--;
    v = (v ^ w) + 1;
    if ((v & 2) == 0) { o[l] = l; o[l + 16] = l; o[l + 32] = l; }
  }
  r[l] = v;
}
