#version 310 es
// The sample needn't wait for the branch: its coordinates are known before.
// uniform on f32 1
// input uv f32 0.1 0.1 | 0.6 0.1 | 0.1 0.6 | 0.6 0.6
// texture t 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// near 0.0001
// result c f32 -0.147251 -0 -0 -0.147251 | 0 -0.126524 0 -0.126524 | 0 0 0.505217 0.673599 | 3.38924 3.38924 3.38924 3.38924
precision highp float;
uniform float on;
uniform sampler2D t;
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 c;
void main() {
  vec4 s = vec4(uv, uv);
  if (on > 0.5) {
    s = s * uv.x + 0.5;
    s = s * s + uv.y;
    s = s * s + 0.1;
    s = s * s - 0.2;
  }
  c = texture(t, uv) * s;
}
