#version 310 es
// A number of 16 bits is never 65537, though its 16 bits would be those of 1. Those of 65535 are also those of -1:
// the type tells which one is meant.
// groups 1 1 1
// buffer T i32 0 0 0 0
// result T i32 0 1 3 4
layout(local_size_x = 1) in;
layout(std430, binding = 1) buffer T { int t[4]; };
int ofSigned(mediump int i) { switch (i) { case 65535: return 2; case -1: return 3; } return 1; }
int ofUnsigned(mediump uint u) { switch (u) { case 4294967295u: return 2; case 65535u: return 4; } return 1; }
void main() {
  mediump int small = t[0] + 1; int r = 1;
  switch (small) { case 65537: r = 2; break; case 2: r = 3; break; case 65538: r = 5; break; case -1: r = 4; break; }
  t[1] = r;
  t[2] = ofSigned(t[0] - 1);
  t[3] = ofUnsigned(uint(t[0]) + 65535u);
}
