#version 310 es
// Both arms read the same texel.
// input uv f32 0.25 0.25 | 0.25 0.25
// input k f32 1 | 0
// texture t 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// near 0.01
// result c f32 0.4948 0.2474 0.2474 1.237 | 0 -0.9689 -0.9689 0
precision highp float;
uniform sampler2D t; in vec2 uv; in float k; out vec4 c;
void main() {
  if (k > 0.5) c = textureLod(t, uv, 0.0) * sin(uv.x) * vec4(k, 2.0, 3.0, 4.0) + sin(uv.y);
  else c = textureLod(t, uv, 0.0).wzyx * cos(uv.x) - cos(uv.y);
}
