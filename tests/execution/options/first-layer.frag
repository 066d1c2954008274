#version 310 es
// run --chip n100v1 --option EnableInitialTexture=1 --option EnableConstMulTexture=1 --option EnableConstColorBypass=1 --option Enable3rdCoordForInitTex=1
// input a f32  0.1 0.1 | 0.6 0.1
// texture t 2x1  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// result c f32 0 0 2 2 | 2 2 2 2
precision highp float;
layout(location = 0) in vec2 a;
layout(binding = 0) uniform highp sampler2DArray t;
layout(location = 0) out vec4 c;
void main() { c = texture(t, vec3(a, 1.0)) * 2.0; }
