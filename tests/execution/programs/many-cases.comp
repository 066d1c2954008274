#version 310 es
// groups 1 1 1
// buffer Source i32 0 7 15 33 64 79 80 -5
// result Target i32 15 14 31 1130 1243 158 11 12
// More ways meet behind the switch than the register allocator compares with each other.
layout(local_size_x = 8) in;
layout(std430, binding = 0) readonly buffer Source { int source[]; };
layout(std430, binding = 1) writeonly buffer Target { int target[]; };

#define CASES(n)                                              \
  case (n): y = y * (2 * (n) + 3) + x; break;                 \
  case (n) + 1: y ^= ((n) + 1) * ((n) + 1) + x; break;        \
  case (n) + 2: y = (y << (((n) + 2) & 15)) - x; break;       \
  case (n) + 3: y |= x + (n) + 3; break;
#define MORE_CASES(n) CASES(n) CASES(n + 4) CASES(n + 8) CASES(n + 12)

void main() {
  int x = source[gl_LocalInvocationID.x], y = int(gl_LocalInvocationID.x) + 5;
  switch (x) {
    MORE_CASES(0) MORE_CASES(16) MORE_CASES(32) MORE_CASES(48) MORE_CASES(64)
  }
  target[gl_LocalInvocationID.x] = y;
}
