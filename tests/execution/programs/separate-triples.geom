#version 320 es
// emits 0
layout(points) in;
layout(points, max_vertices = 1) out;
layout(location = 0) in mat3 m[];
layout(location = 3) in vec3 e[][2];
layout(location = 5) in vec2 f[];
layout(location = 0) out vec3 a;
layout(location = 1) out vec3 b;
layout(location = 2) out vec3 c;
void main() { a = m[0][1]; b = e[0][1]; c = vec3(m[0][2].xy, f[0].y); gl_Position = vec4(0); EmitVertex(); }
