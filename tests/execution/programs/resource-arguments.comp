#version 320 es
// Functions get textures, images and counters: whole arrays, rows of them, elements that only the shader knows, and
// structures that hold some. What they hand on reaches the right variable.
// uniform one i32 1
// texture s[3] 1x1 5 0 0 0
// texture s[4] 1x1 6 0 0 0
// texture s[5] 1x1 7 0 0 0
// texture m[1].maps[0] 1x1 8 0 0 0
// texture m[1].maps[1] 1x1 9 0 0 0
// uniform m[1].scale f32 10
// image from 1x1 3 0 0 0
// image to 2x1 0 0 0 0 | 0 0 0 0
// buffer R f32 0 0 0 0 0 0 0 0
// result R f32 3 2 7 6 98 1 12 8
precision highp float;
precision highp int;
layout(local_size_x = 1) in;
struct Material { float scale; sampler2D maps[2]; };
uniform Material m[2];
uniform sampler2D s[2][3];
uniform int one;
layout(r32f, binding = 0) readonly uniform highp image2D from;
layout(r32f, binding = 1) uniform highp image2D to;
layout(std430, binding = 2) buffer R { float r[8]; };

float load(readonly highp image2D i) { return imageLoad(i, ivec2(0)).r; }
float copy(readonly highp image2D a, highp image2D b, int x) {
  imageStore(b, ivec2(x, 0), vec4(load(a) * 4.0));
  return float(imageSize(b).x);
}
float read(sampler2D t) { return texture(t, vec2(0.5)).r; }
float last(sampler2D t[3]) { return read(t[2]); }
float chosen(sampler2D t[2][3], int i) { return read(t[i][i]) ; }
float add(sampler2D t, int x) { return read(t) + float(x); }
float shade(Material a, int i) { return a.scale * read(a.maps[i]) + read(a.maps[0]); }

void main() {
  int i = 0;
  r[0] = load(from);
  r[1] = copy(from, to, one);
  r[2] = last(s[1]);
  r[3] = chosen(s, one);
  r[4] = shade(m[++i], one);
  r[5] = float(i);
  r[6] = imageLoad(to, ivec2(one, 0)).r;
  i = 0;
  r[7] = add(s[i = one][i], i = 2); // from left to right
}
