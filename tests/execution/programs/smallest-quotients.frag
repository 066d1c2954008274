#version 320 es
// result colour f32 1 0 3 1
// The smallest integer has no quotient with -1, nor any with 0. The rest of the colour is known, also
// when the loop is unrolled, or when only the optimiser finds out what is divided by what.
precision highp float;
precision highp int;
uniform int zero;
layout(location = 0) out vec4 colour;

int numbers[4];

void divide(int i) {
  if (min(-2147483647 - 1, -5) / (numbers[i & 3] + i) == 1000) colour.g = 1.0;
}

void main() {
  colour = vec4(1, zero, zero + 3, 1);
  numbers[0] = numbers[1] = numbers[2] = numbers[3] = 0;
  divide(-1);
  int sum = 0, rest = 0;
  for (int i = -2; i < 2; ++i) {
    sum += (-2147483647 - 1) / i;
    rest += (-2147483647 - 1) % i;
  }
  int smallest = (zero + 2147483647) - (zero - 1), minusOne = (zero + 5) - (zero + 6);
  if (smallest / minusOne == 1000 || abs(smallest) % min(minusOne, -1) == 1000)
    colour.g = 1.0;
  int chosen;
  if (gl_FragCoord.x < 0.6) chosen = (zero + 5) - (zero + 6);
  else chosen = (zero + 7) - (zero + 8);
  int dividend = gl_FragCoord.x < 0.6 ? smallest : -2147483647 - 1;
  if (smallest / chosen == 1000 || dividend / -1 == 1000) colour.g = 1.0;
  int kept[3];
  kept[1] = smallest;
  if (kept[1] / minusOne == 1000) colour.g = 1.0;
  if (sum == 1000 + zero || rest == 1000 + zero)
    colour.g = 1.0;
}
