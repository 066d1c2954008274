#version 320 es
// A loop that only the back end unrolls, as without optimisation, has constants there that LLVM takes
// for undefined: a negative number as `uint`, and a shift by too much. The rest of the colour stays.
// uniform zero f32 0
// result colour f32 1 0 3 1
precision highp float; precision highp int;
uniform float zero;
layout(location = 0) out vec4 colour;
void main() {
  colour = vec4(1.0, zero, zero + 3.0, 1.0);
  for (int i = -2; i < 0; ++i) {
    if (uint(float(i) * 5.0) * 7u == 1000u) colour.g = 0.0;
    if (125u << (i * 17) > 4000000000u) colour.g = 0.0;
  }
}
