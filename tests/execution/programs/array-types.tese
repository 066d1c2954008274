#version 320 es
layout(triangles, point_mode) in;
struct S { vec2 f; };
in S[] t;
out S u;
void main() { u.f = t[2].f, gl_Position = vec4(0); }
