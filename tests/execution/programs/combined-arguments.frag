#version 320 es
// Textures and samplers are put together where a function is called.
// run --all --option GLAPIType=1
// texture maps[0] 1x1  1 2 3 4
// texture maps[1] 1x1  5 6 7 8
// uniform chosen i32 1
// result o f32 5 6 2 9
precision highp float; precision highp int;
layout(set = 0, binding = 0) uniform texture2D maps[2];
layout(set = 0, binding = 2) uniform sampler s[2];
layout(set = 0, binding = 4) uniform Choice { int chosen; };
layout(location = 0) out vec4 o;
vec4 read(sampler2D map) { return texture(map, vec2(0.5)); }
vec4 readBoth(texture2D t, sampler s, sampler2D map) { return read(sampler2D(t, s)) + read(map); }
void main() {
  int i = 0;
  o.xy = read(sampler2D(maps[chosen], s[i++])).xy;
  o.z = read(sampler2D(maps[0], s[1])).y;
  o.w = readBoth(maps[0], s[0], sampler2D(maps[1], s[0])).w - 4.0 + float(i);
}
