#version 300 es
// near 1e-3
// texture depth 1x1  0.7 0 0 0
// input uv f32 0.3 0.3  0.4 0.3  0.3 0.4  0.4 0.4
// result o f32 4 * 0.75
precision highp float;
uniform sampler2D depth;
in vec2 uv;
out float o;
void main() {
  vec2 p = uv;
  float z = 0.0;
  for (int i = 0; i < 200; i++) {
    if (textureLod(depth, p, 0.0).r < z)
      break;
    p += 0.01;
    z += 0.0625;
  }
  o = z;
}
