#version 320 es
// run -O2
// result colour f32 0 0 0 1
// Once loops are unrolled it turns out that an element is out of reach, in an array that lies in
// memory. The write is lost and reaches nothing of others.
precision highp float;
precision highp int;
uniform int zero;
layout(location = 0) out vec4 colour;

void main() {
  int indices[4], many[300];
  for (int i = 0; i < 4; ++i) indices[i] = i * 3;
  for (int i = 0; i < 300; ++i) many[i] = zero;
  many[100 * indices[3]] = 7;
  colour = vec4(0.0, 0.0, many[zero] + many[zero + 299], 1.0);
}
