#version 300 es
// A light's glow at its very centre is infinite, and clamped to 1, whatever it is blended with.
// uniform d f32 0
// uniform w f32 0.25
// uniform a f32 1
// result c f32 1 1 1 1
precision highp float;
uniform float d, w, a;
out vec4 c;
void main() {
  float glow = a / d;
  c = clamp(vec4(glow * (1.0 - w) + a * w, mix(glow, a, w), glow * (1.0 - w) + a, 10000.0 * a / d * (1.0 - w)), 0.0, 1.0);
}
