#version 310 es
// Each invocation waits for the one behind it, in ten turns, so a volatile flag is read in each turn.
//
// groups 1 1 1
// buffer Flag u32 0
// buffer Seen u32 0 0 0 0
// result Flag u32 4
// result Seen u32 1 1 1 1
precision highp int;
layout(local_size_x = 4) in;
layout(std430, binding = 0) coherent volatile buffer Flag { uint flag; };
layout(std430, binding = 1) buffer Seen { uint seen[4]; };
void main() {
  uint i = gl_LocalInvocationIndex, found = 0u;
  for (int turn = 0; turn < 10; ++turn)
    if (flag + i == 3u) { flag = 4u - i; found = 1u; }
  seen[i] = found;
}
