#version 320 es
// result colour f32 3.537 3.395 2.2675 7.8715 | 2.7825 1.019 2.198 6.6565 | 2.427 3.2195 1.624 9.203 | 1.3095 2.5435 2.0665 4.031
// near 0.02
precision mediump float;
uniform sampler2D bumps; uniform samplerCube room; uniform highp sampler2DArray albedo; uniform highp vec3 low, high, centre; in highp vec3 world; in highp vec2 uv; in vec3 view; out vec4 colour;
void main() {
  highp vec2 dx = dFdx(uv), dy = dFdy(uv), at = uv; vec3 v = normalize(view); highp float depth = 0.0; int n = 0;
  while (n < 8) { float h = textureGrad(bumps, at, dx, dy).r; if (h <= depth) break; depth += 0.125; at += v.xy * 0.0625; ++n; }
  vec3 r = reflect(v, vec3(0.0, 0.0, 1.0)); highp vec3 a = (high - world) / r, b = (low - world) / r, m = max(a, b);
  highp float t = min(min(m.x, m.y), m.z); highp vec3 d = world + r * t - centre; vec3 f = refract(v, vec3(0.0, 0.0, 1.0), 0.75);
  colour = textureLod(room, d, float(n)) + textureLod(room, f, 1.0) * 0.5 + textureGrad(albedo, vec3(at, 1.0), dx, dy) * 2.0 + vec4(0.0, 0.0, 0.0, n);
}
