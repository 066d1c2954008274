#version 320 es
// result k f32 24 11 | 28 15
// result l f32 12 23 | 16 27
precision highp float;
layout(location = 0) in float i;
layout(location = 0, component = 1) in vec3 j;
layout(location = 0) out vec2 k;
layout(location = 0, component = 2) out vec2 l;
void main() { k = vec2(i, j.x), l = j.yz; }
