#version 320 es
// result sum f32 90
precision highp float;
uniform int which;
layout(std140) uniform Light { vec4 shade; vec4 place; } lights[2];
flat in highp float found;
out float sum;
void main() { sum = found + lights[which].place.w; }
