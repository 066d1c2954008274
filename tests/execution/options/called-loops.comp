#version 310 es
// groups 1 1 1
// buffer Source i32 3 5 1 2 9 4 7 2 8 1 6 3 2 5 4 3
// buffer Target i32 4 * 0
// result Target i32 4 8 12 16
// As `row-of-loops.comp`, but the row is there only when the calls are inlined.
layout(local_size_x = 4) in;
layout(std430, binding = 0) readonly buffer Source { uint source[16]; };
layout(std430, binding = 1) writeonly buffer Target { uint target[4]; };

void loop(inout uint x, inout uint y, inout uint z) {
  for (uint i = 0u;; i++) {
    if (source[(i + x) & 15u] == 7u) {
      z = x;
      break;
    }
    x += y * 3u;
    if (x > source[3]) {
      y = i;
      break;
    }
  }
}
#define CALL loop(x, y, z);
#define ROW CALL CALL CALL CALL CALL CALL CALL CALL
#define ROWS ROW ROW ROW ROW ROW ROW ROW ROW

void main() {
  uint id = gl_LocalInvocationIndex, x = id, y = id + 1u, z = 1u;
  ROWS ROWS ROWS ROWS ROWS ROWS ROWS ROWS
  target[id] = x + y + z;
}
