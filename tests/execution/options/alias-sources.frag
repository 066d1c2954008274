#version 310 es
// run --all --option EnableLoonplusAlias=1 --option EnableMultiAlias=1
// run --all --option EnableStateCacheWarmInPreamble=1 --option EnableEarlyPreamble=1
// input a f32  0.1 0.1 | 0.6 0.1 | 0.1 0.6 | 0.6 0.6
// texture t 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// uniform u f32 0.75
// result c f32 1 -1 1 3 | 2 2 1 3 | 1 -1 1 3 | 2 2 1 3
precision highp float;
layout(location=0) in highp vec2 a;
layout(binding=0) uniform highp sampler2D t;
uniform float u;
layout(location=0) out vec4 c;
void main() { c = texture(t, vec2(a.x, 0.25)) + texture(t, vec2(a.x, u))*2.0 + textureLod(t, vec2(0.25, 0.25), 0.0) ; c -= vec4(1.0); }
