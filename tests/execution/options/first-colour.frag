#version 310 es
// run --chip n100v1 --option EnableInitialTexture=1 --option EnableConstMulTexture=1 --option EnableConstColorBypass=1 --option Enable3rdCoordForInitTex=1
// uniform u f32 1 2 3 4
// result c f32 1 2 3 4
precision highp float;
uniform vec4 u;
layout(location=0) out vec4 c;
void main() { c = u; }
