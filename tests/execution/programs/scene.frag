#version 320 es
// texture images[0] 1x1  1 0 0 1
// texture images[1] 1x1  0 1 0 1
// texture images[2] 1x1  0 0 1 1
// result colour f32 13.5 33 40 53 | 21.5 41 48 61
precision highp float;
layout(std140) uniform Scene { float choice; vec4 offset; };
uniform sampler2D images[3];
in vec4 point;
flat in int texel;
out vec4 colour;
void main() { colour = point + texture(images[int(choice)], vec2(0.5)) * float(texel); }
