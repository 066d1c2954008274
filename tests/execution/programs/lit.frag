#version 300 es
// texture image 2x2 1 0.5 0.25 1 | 1 1 1 0.125 | 0 0.5 1 0.5 | 1 1 1 1
// result colour f32 0.5 0.25 0.125 3 | dropped | 0 0.125 0.25 -1
precision highp float;
uniform sampler2D image;
in vec2 texel;
flat in ivec2 steps;
in float height;
out vec4 colour;

void main() {
  vec4 found = texture(image, texel);
  if (found.a < 0.25)
    discard;
  vec3 rgb = found.rgb * found.a;
  for (int i = steps.x; i < steps.y; ++i)
    rgb *= 0.5;
  colour = vec4(rgb, height);
}
