#version 320 es
// input root f32 1 0 0.5 | 0 2 1 | 2 1 0 | 0.25 0.5 0.75
// uniform strands f32 2
// uniform eye f32 3 1 4
// emits 0 1 2 3
// texture wind 2x2  0.194 -0.401 -0.337 0.384 | 0.986 -0.795 0.955 0.94 | -0.513 -0.334 -0.316 0.548 | 0.809 0.579 -0.954 -0.98 | -0.134 0.444 0.169 -0.545 | -0.985 0.127 -0.69 0.81 | 0.102 -0.107 0.931 0.115 | 0.616 -0.078 -0.147 -0.212
precision highp float;
const vec2 Corners[3] = vec2[](vec2(0.5, 0.25), vec2(2.0, 0.5), vec2(0.75, 1.5));
in vec3 root; out vec3 p; void main() { p = root + vec3(Corners[gl_VertexID % 3], float(gl_VertexID % 3)); }
