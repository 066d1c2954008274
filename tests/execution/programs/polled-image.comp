#version 310 es
// Each invocation waits for the one behind it, in ten turns, so the flag in an image is read in each turn.
//
// groups 1 1 1
// image flag 1x1  0 0 0 0
// buffer Seen u32 0 0 0 0
// result Seen u32 1 1 1 1
precision highp int;
layout(local_size_x = 4) in;
layout(r32ui, binding = 0) coherent volatile uniform highp uimage2D flag;
layout(std430, binding = 1) buffer Seen { uint seen[4]; };
void main() {
  uint i = gl_LocalInvocationIndex, found = 0u;
  for (int turn = 0; turn < 10; ++turn)
    if (imageLoad(flag, ivec2(0)).x + i == 3u) { imageStore(flag, ivec2(0), uvec4(4u - i)); found = 1u; }
  seen[i] = found;
}
