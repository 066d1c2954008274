#version 310 es
// A condition in front of && guards the read behind it: there is no element -1, and none behind the end.
//
// groups 1 1 1
// buffer L i32 4 1 5
// buffer B i32 0 0 0 0
// result B i32 2 2 2 3
precision highp int;
layout(local_size_x = 4) in;
layout(std430, binding = 0) readonly buffer L { int l[3]; };
layout(std430, binding = 1) buffer B { int b[4]; };
void main() {
  int i = int(gl_LocalInvocationIndex), k = i;
  while (k < 3 && l[k] != 5) ++k;
  b[i] = k - int(i == 1 && l[i - 1] == 7);
}
