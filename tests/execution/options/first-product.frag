#version 310 es
// run --chip n100v1 --option EnableInitialTexture=1 --option EnableConstMulTexture=1 --option EnableConstColorBypass=1 --option Enable3rdCoordForInitTex=1
// input a f32  0.1 0.1 | 0.6 0.1 | 0.1 0.6 | 0.6 0.6
// texture t 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// uniform u f32 2 3 4 5
// result c f32 2 0 0 5 | 0 3 0 5 | 0 0 4 5 | 2 3 4 5
precision mediump float;
layout(location=0) in highp vec2 a;
layout(binding=0) uniform mediump sampler2D t;
uniform vec4 u;
layout(location=0) out vec4 c;
void main() { c = texture(t, a) * u; }
