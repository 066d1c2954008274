#version 320 es
// result o f32 16 27 38 49
precision highp float;
struct S { sampler2D height; highp float f; sampler2D colour; };
uniform S m[2];
in highp float h;
out vec4 o;
void main() { o = texture(m[1].colour, vec2(.5)) + texture(m[0].colour, vec2(.5)) + h; }
