#version 300 es
// near 1e-3
// texture img 1x1  0.5 0.5 0.5 1
// input uv f32 0.3 0.3 0.4 0.3 0.3 0.4 0.4 0.4
// uniform w f32 25 * 0.04
// result o f32 16 * 0.5
precision highp float;
uniform sampler2D img;
uniform float w[25];
in vec2 uv;
out vec4 o;
void main() {
  vec4 s = vec4(0.0);
  for (int y = 0; y < 5; y++) for (int x = 0; x < 5; x++)
    s += w[y * 5 + x] * texture(img, uv + vec2(x - 2, y - 2) * 0.01);
  o = vec4(s.rgb, 0.5);
}
