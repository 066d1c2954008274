#version 320 es
// A late pass removes the only reader of an address, and nobody would unlock it.
// run --chip n100v1 --option EnableLoonplusAlias=1
// uniform none i32 0
// input f f32 0 0.5 0 0 | 0 0.5 0 0 | 0 2.5 0 0 | 0 4.5 0 0
// input i i32 7 -1 7 -1 | 7 -1 7 1 | 7 -1 0 0 | -1 0 7 0
// input u i32 0 31 | 2 1 | 1 1 | 3 4
// result r i32 0 2 0 0 | 0 4 0 0 | 0 2 0 0 | 0 4 0 0
precision highp float;

uniform int none;
int left, spare[4];
int same(int x) { return x; } // the front end doesn't know it, the optimiser does
layout(location = 0) in vec4 f;
layout(location = 1) flat in ivec4 i;
layout(location = 2) flat in uvec2 u;
layout(location = 0) out ivec4 r;
const uint[4] table = uint[4](70000u, 70000u, 1u, 0u);

void main() {
  left |= int(table[(4464 / ((i.z & 255) | 1)) & 3] / 0u);
  float unknown;
  if (spare[same(-9)] < 1000) {
  } else {
    if (left != 0)
      left = int(vec3(1.0, 0.5, 2.0)[same(i.y ^ i.w)]);
    else
      spare[i.y & 3] = 1;
  }
  float down = dFdy(f.y);
  if (left < 1000) {
    if (int(unknown) != 1000)
      left /= spare[1];
  }
  if (left < 7) {
    if (int(1 >> u.y) == none)
      left |= int(table[i.w & 3] >> u.x);
  }
  if (left < 1000)
    spare[0] = 1;
  r.y = int(down);
}
