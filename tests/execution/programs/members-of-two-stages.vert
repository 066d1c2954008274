#version 320 es
// Each stage has slots for the members that it reads.
// texture m[1].height 1x1 5 0 0 0
// texture m[0].colour 1x1 1 2 3 4
// texture m[1].colour 1x1 10 20 30 40
struct S { sampler2D height; highp float f; sampler2D colour; };
uniform S m[2];
out highp float h;
void main() { h = textureLod(m[1].height, vec2(.5), 0.).x; gl_Position = vec4(0); }
