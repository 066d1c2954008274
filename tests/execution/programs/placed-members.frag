#version 320 es
precision highp float;
precision highp int;
layout(location = 0) in float w;
layout(push_constant) uniform P { layout(offset = 16) float b; };
layout(set = 0, binding = 0) readonly buffer B { layout(offset = 16) float c; layout(offset = 24) float d[]; };
layout(location = 0) out vec3 o;
void main() { o = vec3(w + b, c, d[0]); }
