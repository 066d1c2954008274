#version 320 es
// result colour f32 1 0 3 1
// Only behind the inliner an index turns out to be out of reach. The element has any value, what is
// written to it is lost, and the rest of the colour is known.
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

struct Row { int parts[3]; mat3 turn; };
Row rows[4];

void add(inout int number) {
  if (++number == 1000) colour.g = 1.0;
}

void write(int i, int j) {
  colour[i] = 7.0;
  triple[i] += 1;
  matrix[i][j] += 1.0;
  add(numbers[i]);
  add(rows[i].parts[j]);
  Row old = rows[i];
  rows[j] = old;
  if (triple[i] == 1000 || matrix[i][j] == 1000.0 || rows[j].turn[j][i] == 1000.0) colour.g = 1.0;
}

// The shader's own test must stay.
void writeInside(uint i) {
  vec3 sum = vec3(zero);
  if (i < 3u) sum[i] = 1000.0;
  if (sum.z == 1000.0) colour.g = 1.0;
}

void main() {
  colour = vec4(1, zero, zero + 3, 1);
  numbers[0] = numbers[1] = numbers[2] = numbers[3] = numbers[4] = numbers[5] = numbers[6] = numbers[7] = zero;
  triple = ivec3(zero);
  matrix = mat3(zero);
  for (int i = 0; i < 4; ++i) rows[i] = Row(int[3](zero, zero, zero), matrix);
  read(9);
  read(-1);
  write(9, 1);
  write(-1, 12);
  writeInside(uint(zero + 5));
}
