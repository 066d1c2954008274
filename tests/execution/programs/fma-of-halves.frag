#version 320 es
// A sum of halves, written with fma: -60000 + 40000 + 40000
// texture dark 1x1  -60000 0 0 1
// input light f32 40000 1
// result colour f32 20000 0 0 1
// near 0.01
precision mediump float;
uniform sampler2D dark;
in vec2 light;
out vec4 colour;
void main() {
  float d = texture(dark, vec2(0.5)).r;
  colour = vec4(fma(light.x, light.y, fma(light.x, light.y, d)), 0.0, 0.0, 1.0);
}
