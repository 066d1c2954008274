#version 320 es
// emits 0 0
layout(points) in;
layout(points, max_vertices = 1) out;
layout(location = 2) in vec3 g[];
layout(location = 2, component = 3) in float h[];
layout(location = 0) out float i;
layout(location = 0, component = 1) out vec3 j;
void main() { i = h[0], j = g[0], gl_Position = gl_in[0].gl_Position, EmitVertex(); }
