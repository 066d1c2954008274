#version 310 es
// A number of 16 bits is never 65537, though its 16 bits would be those of 1.
// groups 1 1 1
// buffer T i32 0 0
// result T i32 0 1
layout(local_size_x = 1) in;
layout(std430, binding = 1) buffer T { int t[2]; };
void main() {
  mediump int small = t[0] + 1; int r = 1;
  switch (small) { case 65537: r = 2; break; case 2: r = 3; break; case 65538: r = 5; break; case -1: r = 4; break; }
  t[1] = r;
}
