#version 320 es
// run --all --option EnableUseTextureForROSSBO=1
// run --all --option EnableUseTextureForROSSBO=1 --option Enable16BitStorage=1
// texture texels 2x1 1 2 3 4 | 5 6 7 8
// buffer Parts[0] i32 0 10
// buffer Parts[1] i32 0 20
// buffer Whole i32 0 0 300
uniform highp sampler2D texels;
layout(std430, binding = 2) readonly buffer Parts { int x[2]; } parts[2];
layout(std430, binding = 5) restrict readonly buffer Whole { int y[]; };
flat out highp int sum;
void main() {
  gl_Position = vec4(0.0);
  sum = int(texelFetch(texels, ivec2(1, 0), 0).y) + parts[0].x[1] + parts[1].x[1] + y[2] + y.length();
}
