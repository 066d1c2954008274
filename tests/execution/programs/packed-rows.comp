#version 310 es
// The hardware runs eight of these groups as one. Each needs local memory for itself.
// run --all --option EnablePackSmallWorkGroup=1
// run --all --option EnablePackSmallWorkGroup=1 --option EnableRobustBufferAccess=1
// groups 1 8 1
// buffer O i32 64 * 0
// result O i32 7 6 5 4 3 2 1 0 107 106 105 104 103 102 101 100 207 206 205 204 203 202 201 200 307 306 305 304 303 302 301 300 407 406 405 404 403 402 401 400 507 506 505 504 503 502 501 500 607 606 605 604 603 602 601 600 707 706 705 704 703 702 701 700
layout(local_size_x = 4, local_size_y = 2) in;
layout(std430, binding = 0) buffer O { int o[64]; };
shared int s[8];
void main() {
  int i = int(gl_LocalInvocationIndex), g = int(gl_WorkGroupID.y);
  s[i] = g * 100 + i;
  barrier();
  o[g * 8 + i] = s[7 - i];
}
