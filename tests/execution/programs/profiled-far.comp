#version 310 es
// run --option ShaderProfileFlags=1
// run --option ShaderProfileFlags=1 --option Use64BitAddr=1
// buffer O u32 2400 * 0
// result O u32 2400 * 1
// result profile i32 1200 * 4
layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer O { uint o[]; };
// Each makes two blocks, and an atomic reaches 1,024 counters.
#define ONE(i) if (o[4 * (i) + n] == 0u) o[4 * (i) + n] = 1u;
#define TEN(i) ONE(i) ONE(i + 1) ONE(i + 2) ONE(i + 3) ONE(i + 4) ONE(i + 5) ONE(i + 6) ONE(i + 7) ONE(i + 8) ONE(i + 9)
#define HUNDRED(i) TEN(i) TEN(i + 10) TEN(i + 20) TEN(i + 30) TEN(i + 40) TEN(i + 50) TEN(i + 60) TEN(i + 70) TEN(i + 80) TEN(i + 90)
void main() {
  int n = int(gl_LocalInvocationID.x);
  HUNDRED(0) HUNDRED(100) HUNDRED(200) HUNDRED(300) HUNDRED(400) HUNDRED(500)
}
