#version 310 es
// All pixels are dropped, and nobody knows what the shader would write.
// input i i32 1 | 1 | 1 | 1
// result o i32 dropped | dropped | dropped | dropped
precision highp int;
flat in int i;
out ivec4 o;
void main() {
  ivec4 r;
  if (i == i) discard;
  o = r;
}
