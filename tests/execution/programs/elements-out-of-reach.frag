#version 320 es
// result colour f32 1 0 3 1
// Only behind the inliner an index is known to be outside. The element has any value, and the rest of
// the colour is known.
precision highp float;
precision highp int;
uniform int zero;
layout(location = 0) out vec4 colour;

int numbers[8];
ivec3 triple;
mat3 matrix;

void read(int i) {
  if (numbers[i] == 1000 || triple[i] == 1000 || matrix[i].x == 1000.0) colour.g = 1.0;
}

void main() {
  colour = vec4(1, zero, zero + 3, 1);
  numbers[0] = numbers[1] = numbers[2] = numbers[3] = numbers[4] = numbers[5] = numbers[6] = numbers[7] = zero;
  triple = ivec3(zero);
  matrix = mat3(zero);
  read(9);
  read(-1);
}
