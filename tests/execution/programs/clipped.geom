#version 320 es
// result inner f32  1 2 5 1 | 3 4 5 1
// result same f32  1 2 | 3 4
layout(points) in;
layout(points, max_vertices = 1) out;
in vec2 corner[];
out vec4 inner; out vec2 same;
void main() { inner = gl_in[0].gl_Position; same = corner[0]; EmitVertex(); }
