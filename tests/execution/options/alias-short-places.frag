#version 310 es
// Aliases have the precision of the sources, also when all of these are numbers.
// run --all --option EnableLoonplusAlias=1
// texture t 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// result c f32 0 1 0 1
precision mediump float;
layout(binding = 0) uniform sampler2D t;
layout(location = 0) out vec4 c;
void main() { c = texture(t, vec2(0.6, 0.1)); }
