#version 320 es
// texture heights 2x2 0.5 0 0 1 | 0.25 0 0 1 | 0.75 0 0 1 | 1 0 0 1
precision highp float;
layout(quads, fractional_even_spacing, cw) in;
layout(std140) uniform Terrain { float size; float height; float step_; mat4 camera; vec2 target; };
uniform sampler2D heights;
in Corner { vec2 uv; vec4 bounds; } corner[];
patch in vec4 levels;
patch in Info { mediump float inner[2]; int number; } info;
out vec3 normal;
out vec4 seen;
flat out ivec2 numbers;
vec4 blend(vec4 a, vec4 b, vec4 c, vec4 d) { return mix(mix(a, b, gl_TessCoord.x), mix(d, c, gl_TessCoord.x), gl_TessCoord.y); }
float heightAt(vec2 uv) { return textureLod(heights, uv, 0.0).r * height; }
void main() {
  vec4 p = blend(gl_in[0].gl_Position, gl_in[1].gl_Position, gl_in[2].gl_Position, gl_in[3].gl_Position);
  vec2 uv = mix(mix(corner[0].uv, corner[1].uv, gl_TessCoord.x), mix(corner[3].uv, corner[2].uv, gl_TessCoord.x), gl_TessCoord.y);
  p.y += heightAt(uv);
  float left = heightAt(uv - vec2(0.5, 0.0)), up = heightAt(uv - vec2(0.0, 0.5));
  normal = vec3(left - p.y, 1.0, up - p.y);
  seen = levels + corner[2].bounds;
  numbers = ivec2(info.number, int(info.inner[0] + info.inner[1] + gl_TessLevelOuter[3] + gl_TessLevelInner[1]) + gl_PatchVerticesIn);
  gl_Position = camera * p;
}
