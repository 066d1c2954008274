#version 320 es
// A variable that nobody has written may be 0 where something is divided by it. The quotient has
// some value then, and nothing else is lost.
// run -O0
// run
// uniform none i32 0
// input f f32 16 -3.5 -3.5 -2 | 0.5 16 16 -2
// input i i32 1 2147483647 1 7 | 7 70000 -1 7
// input u i32 -1 0 | 70000 -1
// result r i32 -4 -3 1 -2 | 16 16 -1 -2
precision mediump float;

uniform int none;
int left, spare[4];
int same(int x) { return x; } // the front end doesn't know it, the optimiser does
layout(location = 0) in vec4 f;
layout(location = 1) flat in ivec4 i;
layout(location = 2) flat in uvec2 u;
layout(location = 0) out ivec4 r;

void main() {
  int v = i.z;
  if ((v & 65535) % ((v & 255) | 1) >= int(u.y))
    for (int j = 0; j < (int(log2(-1.0e20)) & 3); ++j)
      for (int k = 0; k < (int(sqrt(-1.0)) & 3); ++k)
        left = spare[(v - i.w) & 3];
  if ((none != 0 && left < none ? false : true)) {
  } else {
    for (int j = -2; j < 2; ++j)
      if (left != 7)
        left = int(vec3(1.0, step(f.w, f.w), 2.0)[same(-j)]);
  }
  int rounds = 0;
  do
    ++rounds;
  while (rounds < 7);
  if ((ivec2(left, same(33)) / ivec2(left, (v & 65535) % ((i.y & 255) | 1))).x >= 0)
    v -= none;
  r = ivec4(int(clamp(floor(f.z), -64.0, 64.0)), int(f.z), v, int(f.w));
}
