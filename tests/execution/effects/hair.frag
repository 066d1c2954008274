#version 310 es
// Hair with three lobes, clustered lamps from storage blocks.
// input tangent f32 1 0.1 0 | 0 1 0.2 | 0.5 0.5 0.5
// input place f32 0.1 0.2 3 | -1 0.5 2 | 2 2 9
// buffer Lamps f32 0 2 2 5 1 0.5 0.2 0  1 -1 3 4 0.1 0.2 1 0  -2 0 8 9 0.7 0.7 0.7 0
// buffer Clusters i32 0 2  2 1  3 0  0 1 2
// uniform grid f32 1 3.5 10
// result colour f32 2.974838e-06 2.974838e-06 2.974838e-06 1 | 0.0006647666 0.0006647666 0.0006647666 1 | 0 0 0 2
// result shown i32 4 | 4 | 0
// near 0.01
precision highp float; precision highp int;
struct Lamp { vec4 place; vec4 colour; };
layout(std430, binding = 0) readonly buffer Lamps { Lamp lamps[]; };
layout(std430, binding = 1) readonly buffer Clusters { uvec2 cluster[3]; uint list[]; };
uniform vec3 grid;
in vec3 tangent, place;
layout(location = 0) out vec4 colour;
layout(location = 1) out uint shown;
const float shifts[3] = float[](-0.1, 0.05, 0.15), widths[3] = float[](0.1, 0.05, 0.2);
float lobe(float x, float w) { return exp(-0.5 * x * x / (w * w)) / (w * 2.5066); }
vec3 scatter(vec3 t, vec3 l, vec3 v, vec3 c) {
  float sl = dot(t, l), sv = dot(t, v), cl = sqrt(max(1.0 - sl * sl, 0.0)), cv = sqrt(max(1.0 - sv * sv, 0.0));
  vec3 lp = l - sl * t, vp = v - sv * t;
  float cosPhi = dot(lp, vp) * inversesqrt(dot(lp, lp) * dot(vp, vp) + 1e-4), half_ = sqrt(clamp(0.5 + 0.5 * cosPhi, 0.0, 1.0));
  vec3 s = vec3(0.0);
  for (int i = 0; i < 3; i++) {
    float m = lobe(sl + sv - shifts[i], widths[i]);
    vec3 n;
    if (i == 0) n = vec3(0.25 * half_); else if (i == 1) n = exp(-3.65 * cosPhi - 3.98) * pow(c, vec3(0.5 / max(cl, 0.2))); else n = exp(17.0 * cosPhi - 16.78) * pow(c, vec3(0.8 / max(cv, 0.2)));
    s += m * n;
  }
  return s * cl;
}
void main() {
  int slice = int(dot(vec3(greaterThan(vec3(place.z), grid)), vec3(1.0)));
  slice = min(slice, 2);
  uvec2 range = cluster[slice];
  vec3 t = normalize(tangent), v = normalize(-place), sum = vec3(0.0);
  shown = 0u;
  for (uint i = range.x; i < range.x + range.y; ++i) {
    Lamp lamp = lamps[list[i]];
    vec3 to = lamp.place.xyz - place;
    float r2 = dot(to, to);
    if (r2 > lamp.place.w * lamp.place.w) continue;
    shown |= 1u << list[i];
    sum += lamp.colour.rgb * scatter(t, to * inversesqrt(r2), v, vec3(0.6, 0.4, 0.2)) / (1.0 + r2);
  }
  colour = vec4(sum, float(slice));
}
