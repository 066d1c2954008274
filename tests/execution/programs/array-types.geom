#version 320 es
// emits 0 0
struct S { vec2 f; };
in S[1] u;
layout(points) in;
layout(points, max_vertices = 1) out;
out vec2 all;
void main() { all = u[0].f + vec2(u.length() + 2, 0), gl_Position = vec4(0), EmitVertex(); }
