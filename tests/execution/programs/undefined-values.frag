#version 320 es
// uniform zero f32 0
// result colour f32 1 0 3 1
// What GLSL leaves undefined is a single value: whatever it is, the rest of the colour is known. The
// constants appear only when functions are inlined and loops are unrolled.
precision highp float;
precision highp int;
uniform float zero;
layout(location = 0) out vec4 colour;

float one() {
  float sum = 0.0;
  for (int i = 0; i < 4; ++i)
    sum += 0.25;
  return sum;
}

int two() { return int(one() * 2.0); }

uint hash(float x) { return uint(x * 5.0) * 7u; }

void main() {
  colour = vec4(1.0, zero, zero + 3.0, 1.0);
  if (mod(zero, acos(1.01)) != 0.0) colour.g = 0.0;
  if (pow(-one(), 0.5) + zero > 1.0) colour.g = 0.0;
  if (sin(1.0 / (one() - 1.0)) + zero > 1.0) colour.g = 0.0;
  if (fract(1.0 / (one() - 1.0)) < 0.5) colour.g = 0.0;
  if (!(zero * sqrt(-one()) < 2.0)) colour.g = 0.0;
  if ((int(zero) + 1) << (two() * 17) != 0) colour.g = 0.0;

  float sum = 0.0;
  int bits = 1;
  for (int i = 0; i < 5; ++i) {
    sum += colour[i];
    bits += bits << (8 * i);
  }
  if (sum > 1000.0 || bits == 1000) colour.g = 0.0;
  uint noise = hash(-3.0);
  for (int i = -2; i < 2; ++i)
    noise += hash(float(i));
  if (noise + uint(zero) == 1000u) colour.g = 0.0;
}
