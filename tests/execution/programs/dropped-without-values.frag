#version 310 es
// All pixels are dropped, and nobody knows what the shader would write.
// input i i32 1 | 1 | 1 | 1
// uniform n i32 3
// result o i32 dropped | dropped | dropped | dropped
precision highp int;
uniform int n;
flat in int i;
out ivec4 o;
ivec4 r;
void main() {
  if (bitCount(n) == bitCount(n)) discard;
  o = r;
}
