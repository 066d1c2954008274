#version 310 es
// run --option EnableMul2Div2FloatDestMod=1
// buffer A f32 3 0.75 5
// buffer R f32 9 9 9 9 9
// result R f32 7.5 7.5 -11.5 14.5 -3.375
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer A { float x, y, z; };
layout(std430, binding = 1) buffer R { float r[5]; };
void main() {
  float a = (x + y) * 2.0, b = x * z * 0.5, c = (y + z) * -2.0;
  float d = (x * y + z) * 2.0, e = (y * z + x) * -0.5;
  r[0] = a;
  r[1] = b;
  r[2] = c;
  r[3] = d;
  r[4] = e;
}
