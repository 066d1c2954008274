#version 300 es
// Lines that go on may split any token.
// result o f32 2.5 12 1 -1
precision highp float; out vec4 o;
#define ADD a +\
= 7.0
void main() {
  float a = 5.0;
  ADD;
  int b = 1 <\
< 0x\
1 >> 1;
  o = vec4(2\
.5, a, b, 1e\
+0 - 2.\
0);
}
