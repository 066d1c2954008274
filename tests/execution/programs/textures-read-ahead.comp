#version 320 es
// Loops that may end early read the samples of several rounds together, but none from a texture that isn't there: the
// fourth one of three, or the one that nobody has set.
// run --all
// texture t[0] 1x1 1 0 0 0
// texture t[1] 1x1 2 0 0 0
// texture t[2] 1x1 3 0 0 0
// uniform count i32 3
// uniform none i32 -1
// uniform limit f32 100
// buffer R f32 0 0 0 0 0 0 0 0
// result R f32 6 6 6 6 3 3 3 3
precision highp float;
precision highp int;
layout(local_size_x = 4) in;
uniform sampler2D t[3];
uniform int count, none;
uniform float limit;
layout(std430, binding = 2) buffer R { float r[]; };

void main() {
  uint id = gl_LocalInvocationIndex;
  float all = 0.0, first = 0.0;
  for (int i = 0; i < count; ++i) {
    float v = textureLod(t[i], vec2(0.5), 0.0).x;
    if (v > limit)
      break;
    all += v;
  }
  for (int i = 0; i < count; ++i) {
    float v = textureLod(t[0], vec2(float(i)), 0.0).x;
    if (v > limit)
      break;
    if (none >= 0)
      v += textureLod(t[none], vec2(float(i)), 0.0).x;
    first += v;
  }
  r[id] = all;
  r[id + 4u] = first;
}
