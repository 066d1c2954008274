#version 320 es
// result colour f32 0.04549766 0.06980517 0.1162192 6.395646 | 0.09842712 0.1497596 0.2467783 6.890562
// near 0.002
precision highp float;
precision highp sampler2DArray;
uniform sampler2DArray ground; uniform vec3 sun;
in vec3 normal; in vec4 weights; in vec2 uv;
out vec4 colour;
void main() {
  vec3 sum = vec3(0.0);
  for (int i = 0; i < 3; ++i) sum += texture(ground, vec3(fract(uv * (1.0 + float(i))), float(i))).rgb * weights[i];
  colour = vec4(sum * max(dot(normal, sun), 0.0), weights.w + float(textureSize(ground, 0).z));
}
