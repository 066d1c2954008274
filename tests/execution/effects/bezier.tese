#version 320 es
// result at f32 0.25 0.25 0.3310547 | 0.25 0.25 0.3310547
// result sorted f32 0.170618 0.3559788 0.8215499 0.9965204 | 0.01361893 0.3329585 0.7104072 0.9924457
// result ratio f32 10 | 10
// near 0.002
precision highp float;
precision highp int;
layout(quads, equal_spacing, ccw) in; in vec3 q[]; in float key[]; patch in vec4 box[2]; patch in float order[16]; out vec3 at; out vec4 sorted; out float ratio;
vec4 bern(float t) { float s = 1.0 - t; return vec4(s * s * s, 3.0 * s * s * t, 3.0 * s * t * t, t * t * t); }
void main() { vec4 a = bern(gl_TessCoord.x), b = bern(gl_TessCoord.y); at = vec3(0.0); for (int y = 0; y < 4; ++y) for (int x = 0; x < 4; ++x) at += q[y * 4 + x] * a[x] * b[y];
  sorted = vec4(order[0], order[5], order[10], order[15]); ratio = gl_TessLevelOuter[2] + gl_TessLevelInner[1]; at = (at - box[0].xyz) / (box[1].xyz - box[0].xyz); gl_Position = vec4(at, 1.0); }
