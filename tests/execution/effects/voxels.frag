#version 320 es
// result colour f32 0.564 0.705 0.153 1.641 | 3.269 3.825 1.763 0.599 | 1.937 3.307 2.466 2.497
// near 0.002
#extension GL_OES_shader_image_atomic : enable
precision highp float;
layout(r32ui, binding = 0) uniform highp uimage3D grid; uniform highp sampler2D skin; in vec3 cell; in vec2 at; flat in int axis; out vec4 colour;
void main() { ivec3 c = clamp(ivec3(cell), ivec3(0), imageSize(grid) - 1); colour = texture(skin, at) + vec4(c, axis); if (colour.a < 0.0) imageStore(grid, c, uvec4(1u)); }
