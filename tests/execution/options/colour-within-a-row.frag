#version 310 es
// The hardware can write a constant colour by itself, but only one that begins a row of constants.
// run --chip n100v1 --option EnableConstColorBypass=1
// uniform u f32 1 2 3 4
// result c f32 2 3 4
precision highp float;
uniform vec4 u;
layout(location=0) out vec3 c;
void main() { c = u.yzw; }
