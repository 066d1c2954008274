#version 320 es
// texture heights 2x2 0.5 0 0 1 | 0.25 0 0 1 | 0.75 0 0 1 | 1 0 0 1
precision highp float;
layout(triangles, fractional_odd_spacing, ccw) in;
uniform sampler2D heights;
in vec2 places[];
patch in vec3 tint;
out vec3 normal;
out vec4 paint;
vec2 inside(vec2 a, vec2 b, vec2 c) { return gl_TessCoord.x * a + gl_TessCoord.y * b + gl_TessCoord.z * c; }
float heightAt(vec2 at) { return textureLod(heights, fract(at * 0.3 + 0.2), 0.0).r * 2.0; }
void main() {
  vec2 at = inside(places[0], places[1], places[2]);
  vec4 base = gl_TessCoord.x * gl_in[0].gl_Position + gl_TessCoord.y * gl_in[1].gl_Position + gl_TessCoord.z * gl_in[2].gl_Position;
  float here = heightAt(at);
  normal = normalize(vec3(here - heightAt(at + vec2(1.5, 0.0)), 1.0, here - heightAt(at + vec2(0.0, 1.5))));
  base.y += here;
  paint = vec4(tint * (0.5 + 0.5 * here), here);
  gl_Position = base;
}
