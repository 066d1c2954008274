#version 300 es
// Lamps with options that hold for the whole draw: how light fades, soft shadows, highlights. Each lamp asks for them anew.
// near 0.0002
// input vWorld f32 0.3 0.2 0.1 | 1.4 0.3 0.2 | 0.4 1.1 0.3 | 1.2 1.3 0.9
// input vUv f32 0.13 0.12 | 0.63 0.13 | 0.12 0.62 | 0.62 0.63
// texture uDepth 4x4 0.539 0 0 1 | 0.331 0 0 1 | 0.226 0 0 1 | 0.806 0 0 1 | 0.364 0 0 1 | 0.746 0 0 1 | 0.346 0 0 1 | 0.878 0 0 1 | 0.826 0 0 1 | 0.728 0 0 1 | 0.734 0 0 1 | 0.607 0 0 1 | 0.711 0 0 1 | 0.286 0 0 1 | 0.533 0 0 1 | 0.779 0 0 1
// uniform uLamps[0].position f32 0.33 1.38 1.452
// uniform uLamps[0].range f32 2.219
// uniform uLamps[0].colour f32 0.373 0.834 0.846
// uniform uLamps[1].position f32 1.025 1.01 0.854
// uniform uLamps[1].range f32 1.505
// uniform uLamps[1].colour f32 0.497 0.668 0.255
// uniform uLamps[2].position f32 1.588 0.465 0.849
// uniform uLamps[2].range f32 1.564
// uniform uLamps[2].colour f32 0.998 0.791 0.9
// uniform uLamps[3].position f32 1.232 0.068 0.993
// uniform uLamps[3].range f32 0
// uniform uLamps[3].colour f32 0.293 0.962 0.495
// uniform uLamps[4].position f32 0.31 1.635 0.687
// uniform uLamps[4].range f32 2.892
// uniform uLamps[4].colour f32 0.563 0.642 0.474
// uniform uCount i32 5
// uniform uSoft i32 1
// uniform uFalloff i32 1
// uniform uHighlights i32 1
// result fragColor f32 0.1951683 0.2610604 0.180086 1 | 0.6120104 0.5272246 0.5403282 1 | 0.6194722 0.961978 0.7823935 1 | 0.0497 0.0668 0.0255 1
precision highp float;
precision highp int;
struct Lamp { vec3 position; float range; vec3 colour; };
uniform Lamp uLamps[8];
uniform int uCount, uFalloff;
uniform bool uSoft, uHighlights;
uniform sampler2D uDepth;
in vec3 vWorld;
in vec2 vUv;
out vec4 fragColor;

float fade(float d, float range) {
  float x = d / range;
  if (uFalloff == 0) return 1.0 - x;
  if (uFalloff == 1) return (1.0 - x * x) * (1.0 - x * x);
  return 1.0 / (1.0 + d * d);
}

float shadow(float depth) {
  if (!uSoft) return texture(uDepth, vUv).r < depth ? 0.25 : 1.0;
  float lit = 0.0;
  for (int y = -1; y <= 1; y++)
    for (int x = -1; x <= 1; x++)
      if (texture(uDepth, vUv + vec2(x, y) * 0.25).r >= depth) lit += 1.0;
  return lit / 9.0;
}

void main() {
  vec3 sum = vec3(0), tint = vec3(0);
  float nearest = 1e9;
  int i = -1;
  while (++i < uCount) {
    if (uLamps[i].range <= 0.0) continue;
    vec3 to = uLamps[i].position - vWorld;
    float d = length(to);
    if (d < nearest) { nearest = d; tint = uLamps[i].colour; }
    if (d > uLamps[i].range) continue;
    to /= d;
    float k = max(to.z, 0.0);
    if (uHighlights) k += pow(max(normalize(to + vec3(0, 0, 1)).z, 0.0), 16.0);
    sum += uLamps[i].colour * k * fade(d, uLamps[i].range) * shadow(vWorld.z + 0.4 * d / uLamps[i].range);
  }
  fragColor = vec4(mix(sum, tint, 0.1), 1);
}
