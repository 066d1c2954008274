#version 320 es
// A sample whose gradients others read, too, keeps the base of its descriptor.
// run --all --option GLAPIType=1 --option EnableDeterministicBGE=1
// texture t 1x1 1 2 3 4
// input p f32 0 0
// result o f32 1 2 3 4
precision highp float;
layout(set = 0, binding = 1) uniform sampler2D t;
layout(location = 0) in vec2 p;
layout(location = 0) out vec4 o;
void main() { o = textureGrad(t, p, p, p); }
