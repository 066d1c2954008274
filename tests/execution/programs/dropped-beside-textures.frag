#version 300 es
// Parallax mapping that drops what leaves the surface. Coordinates lie 0.01 apart, so its neighbours still read the first level.
// run --all
// input uv f32 0.90 0.5 | 0.91 0.5 | 0.90 0.51 | 0.91 0.51
// input slope f32 0 | 0.2 | 0 | 0
// texture height 1x1 0.5 0 0 0
// texture albedo 16x1+1 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0
// result o f32 0 | dropped | 0 | 0
precision highp float;
uniform sampler2D height, albedo;
in vec2 uv; in float slope;
out float o;
void main() {
  vec2 at = uv;
  float depth = 0.0;
  while (depth < textureLod(height, at, 0.0).r) {
    at.x += slope;
    depth += 0.125;
    if (at.x > 1.0) discard;
  }
  o = texture(albedo, at).r;
}
