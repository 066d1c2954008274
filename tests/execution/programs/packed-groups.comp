#version 320 es
// The driver packs small groups: the shader packs none a second time.
// run --all --option GLAPIType=1 --option EnablePackSmallWorkGroup=1
// groups 1 8 1
// buffer O i32 32 * 0
// result O i32 3 2 1 0 103 102 101 100 203 202 201 200 303 302 301 300 403 402 401 400 503 502 501 500 603 602 601 600 703 702 701 700
precision highp float;
precision highp int;
layout(local_size_x = 4) in;
layout(set = 0, binding = 0) buffer O { int o[32]; };
shared int s[4];
void main() {
  int i = int(gl_LocalInvocationIndex), g = int(gl_WorkGroupID.y);
  s[i] = g * 100 + i;
  barrier();
  o[g * 4 + i] = s[3 - i];
}
