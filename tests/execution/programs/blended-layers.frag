#version 300 es
// Layers of a picture, each with one of eleven ways to blend, which the same function asks for each channel.
// near 0.00005
// input vUv f32 0.25 0.25 | 0.75 0.25 | 0.25 0.75 | 0.75 0.75
// texture uLayers[0] 2x2 0.457 0.554 0.882 0.469 | 0.507 0.579 0.216 0.511 | 0.617 0.764 0.135 0.323 | 0.132 0.779 0.674 0.088
// texture uLayers[1] 2x2 0.934 0.918 0.639 0.604 | 0.192 0.064 0.526 0.104 | 0.221 0.268 0.077 0.468 | 0.446 0.808 0.517 0.626
// texture uLayers[2] 2x2 0.5 0.646 0.462 0.3 | 0.948 0.946 0.806 0.687 | 0.334 0.257 0.31 0.113 | 0.74 0.41 0.812 0.398
// uniform uMode i32 8 3
// uniform uOpacity f32 0.8 0.6
// result fragColor f32 0.6732581 0.7400701 0.7768747 0.7749749 | 0.7219217 0.7612923 0.4272409 0.7364803 | 0.4024633 0.500683 0.09709177 0.6051842 | 0.4894678 0.7353184 0.6443585 0.6534482
precision highp float;
precision highp int;
uniform sampler2D uLayers[3];
uniform int uMode[2];
uniform float uOpacity[2];
in vec2 vUv;
out vec4 fragColor;

float blend(int mode, float b, float s) {
  if (mode == 0) return s;
  if (mode == 1) return b * s;
  if (mode == 2) return b + s - b * s;
  if (mode == 3) return b <= 0.5 ? 2.0 * b * s : 1.0 - 2.0 * (1.0 - b) * (1.0 - s);
  if (mode == 4) return min(b, s);
  if (mode == 5) return max(b, s);
  if (mode == 6) return b == 0.0 ? 0.0 : s >= 1.0 ? 1.0 : min(1.0, b / (1.0 - s));
  if (mode == 7) return b >= 1.0 ? 1.0 : s <= 0.0 ? 0.0 : 1.0 - min(1.0, (1.0 - b) / s);
  if (mode == 8) {
    if (s <= 0.5) return b - (1.0 - 2.0 * s) * b * (1.0 - b);
    float d = b <= 0.25 ? ((16.0 * b - 12.0) * b + 4.0) * b : sqrt(b);
    return b + (2.0 * s - 1.0) * (d - b);
  }
  if (mode == 9) return abs(b - s);
  return b + s - 2.0 * b * s;
}

vec4 over(vec4 below, vec4 above, int mode, float opacity) {
  above.a *= opacity;
  vec3 both = vec3(blend(mode, below.r, above.r), blend(mode, below.g, above.g), blend(mode, below.b, above.b));
  vec3 c = (1.0 - below.a) * above.a * above.rgb + (1.0 - above.a) * below.a * below.rgb + above.a * below.a * both;
  float a = above.a + below.a - above.a * below.a;
  return vec4(a > 0.0 ? c / a : vec3(0), a);
}

void main() {
  vec4 c = texture(uLayers[0], vUv);
  c = over(c, texture(uLayers[1], vUv), uMode[0], uOpacity[0]);
  fragColor = over(c, texture(uLayers[2], vUv), uMode[1], uOpacity[1]);
}
