#version 320 es
// A texture in a set of descriptors is fetched before the shader begins.
// run --all --option GLAPIType=1 --option EnableInitialTexture=1 --option EnableBindlessSampler=1 --option EnableBindlessTexture=1
// input a f32 0.25 0.5 | 0.75 0.5
// texture t 2x1 1 2 3 4 | 5 6 7 8
// result c f32 1 2 3 4 | 5 6 7 8
precision highp float;
layout(location = 0) in vec2 a;
layout(set = 1, binding = 3) uniform sampler2D t;
layout(location = 0) out vec4 c;
void main() { c = texture(t, a); }
