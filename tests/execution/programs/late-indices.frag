#version 320 es
// result colour f32 1 0 3 1
// Which elements are meant turns out only when loops are unrolled and arrays lie in registers.
// There is no such element. It has any value, and the rest of the colour is known.
precision highp float;
precision highp int;
uniform int zero;
layout(location = 0) out vec4 colour;

const int Primes[4] = int[4](2, 3, 5, 7);

void main() {
  colour = vec4(1, zero, zero + 3, 1);
  int indices[4];
  for (int i = 0; i < 4; ++i) indices[i] = 3 * i;
  int sum = 0;
  for (int i = 0; i < 5; ++i) sum += i;

  ivec3 triple = ivec3(zero);
  triple[indices[3]] = 7;
  int numbers[5] = int[5](zero, zero, zero, zero, zero);
  numbers[indices[2]] = 7;
  mat3 matrix = mat3(zero);
  matrix[sum][1] = 7.0;
  if (triple[sum] == 1000 || numbers[indices[3]] == 1000 || matrix[1][sum] == 1000.0 || Primes[sum] == 1000)
    colour.g = 1.0;
  // What isn't the last element keeps its value.
  colour.b += float(triple.x + numbers[0]) + matrix[0][1];

  int chosen = zero == 0 ? 1 : 2;
  int negative = zero == 0 ? -16 : -17;
  if (uint(float(chosen + negative)) == 1000u) colour.g = 1.0;
}
