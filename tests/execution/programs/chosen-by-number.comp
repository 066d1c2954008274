#version 310 es
// Switches and rows of ifs that only choose values: from a table, by selects, and with values that are computed before.
// run --all
// run --all --option DisableFastMath=1
// groups 1 1 1
// buffer Numbers i32 0 1 2 3 4 5 -1 100 2000 30000 400000 -2147483648 2147483647 70 7 6
// buffer Results f32 64 * 0
// result Results f32 1.5 2 0 5 | 2.5 4 1 6 | 3.5 6 0 5 | 4.5 8 1 6 | 5.5 10 0 5 | 0 0 1 7 | 9 0 0 5 | 0 0 0 1 | 0 0 0 2 | 0 0 0 3 | 0 0 0 4 | 0 0 0 5 | 0 0 0 8 | 0 0 0 5 | 0 0 1 5 | 0 0 0 5
layout(local_size_x = 16) in;
layout(std430, binding = 0) buffer Numbers { int numbers[16]; };
layout(std430, binding = 1) buffer Results { vec4 results[16]; };
void main() {
  uint i = gl_LocalInvocationIndex;
  int n = numbers[i];
  vec2 near = vec2(0.0);
  switch (n) {
  case 0: near = vec2(1.5, 2.0); break;
  case 1: near = vec2(2.5, 4.0); break;
  case 2: near = vec2(3.5, 6.0); break;
  case 3: near = vec2(4.5, 8.0); break;
  case 4: near = vec2(5.5, 10.0); break;
  case -1: near.x = 9.0; break;
  }
  bool odd = false;
  switch (uint(n)) { case 1u: case 3u: case 5u: case 7u: odd = true; }
  float far = float(numbers[5]); // 5
  if (n == 100) far = 1.0;
  else if (n == 2000) far = 2.0;
  else if (n == 30000) far = 3.0;
  else if (n == 400000) far = 4.0;
  else if (n == 2147483647) far = 8.0;
  else if (n == 1 || n == 3) far = 6.0;
  else if (n == 5) far = 7.0;
  results[i] = vec4(near, odd ? 1.0 : 0.0, far);
}
