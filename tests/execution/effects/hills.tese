#version 320 es
precision highp float;
precision highp sampler2D;
layout(quads, fractional_even_spacing, cw) in;
uniform sampler2D heights;
in vec2 corner[]; in float far[]; patch in vec4 levels; patch in float most;
out vec3 normal; out vec4 weights; out vec2 uv;
float h(vec2 at, float lod) { return textureLod(heights, at * 0.125, lod).r * 3.0; }
void main() {
  vec2 at = mix(mix(corner[0], corner[1], gl_TessCoord.x), mix(corner[2], corner[3], gl_TessCoord.x), gl_TessCoord.y);
  float lod = floor(log2(most));
  float c = h(at, lod);
  normal = normalize(vec3(h(at - vec2(2.0, 0.0), lod) - h(at + vec2(2.0, 0.0), lod), 2.0, h(at - vec2(0.0, 2.0), lod) - h(at + vec2(0.0, 2.0), lod)));
  weights = vec4(levels.xyz / 16.0, gl_TessLevelOuter[2] - levels.z + gl_TessLevelInner[1]);
  uv = at;
  gl_Position = vec4(at.x, c, at.y, 1.0) + gl_in[3].gl_Position * 0.5;
}
