#version 310 es
// A group of 1024 whose registers don't fit together: its waves give them up at each barrier.
// run --chip n1800v1 -O0
// run --chip n1800v1
// uniform rounds i32 2
// buffer Given f32 3 1 4 1 5 9 2 6
// buffer Sums f32 4 * 0
// result Sums f32 -3560 1354 -1300 224
precision highp float; precision highp int;
layout(local_size_x = 32, local_size_y = 32) in;
layout(std430, binding = 0) buffer Given { float given[8]; };
layout(std430, binding = 1) buffer Sums { float sums[4]; };
uniform int rounds;
shared float shown[1024];
void main() {
  int i = int(gl_LocalInvocationIndex);
  bool isOdd = (i & 1) == 1;
  mat4 a = mat4(given[i & 7]), b = a * 2.0, c = mat4(given[(i + 1) & 7]), d = c + a, e = b - c;
  for (int k = 0; k < rounds; ++k) {
    a += b * 0.5; b += c; c += matrixCompMult(d, e); d += a; e -= b;
    shown[i] = a[k][k] + e[1][2];
    barrier();
    float other = shown[i ^ 513];
    a[k] += isOdd ? other : -other;
    isOdd = isOdd != (other > 8.0);
    barrier();
  }
  vec4 sum = (a + b + c + d + e) * vec4(1, 2, 3, 4);
  if (i > 1019) sums[i & 3] = dot(sum, vec4(1));
}
