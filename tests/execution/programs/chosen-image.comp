#version 320 es
// The compiler copies the address of an image to both ways that lead to its read.
// run --all
// uniform zero i32 0
// uniform y i32 3
// uniform w i32 3
// texture t 1x1 0.0 0.0 0.0 0.0
// image v[0] 2x1 1 0 0 0 | 5 0 0 0
// image v[1] 2x1 2 0 0 0 | 6 0 0 0
// image v[2] 2x1 3 0 0 0 | 7 0 0 0
// buffer R i32 0
// result R i32 1065353216
precision highp float; precision highp int;
layout(local_size_x = 1) in;
layout(rgba32ui, binding = 2) readonly uniform highp uimage2D v[3];
uniform highp isampler2D t;
uniform int zero, y, w;
layout(std430, binding = 0) buffer R { uint r; };
void main() {
  int x = w;
  if (y <= w * 3)
    x = uint(y * w) < 32u ? 1 >> (y * w) : x;
  r = imageLoad(v[int(uint(zero) % 3u)], ivec2(int(uint(uint(x) < 32u ? texture(t, vec2(0.5)).x << x : y) % 2u), 0)).x;
}
