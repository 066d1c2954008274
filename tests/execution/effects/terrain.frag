#version 320 es
// near 0.001
// result gl_Position f32 0.875 1.875 0.875 1.875 | 2.875 1.875 0.875 1.875 | 2.875 1.875 2.875 1.875 | 0.875 1.875 2.875 1.875
// result colour f32 3 5 4 4 | 5 5 6 4 | 5 7 6 6 | 3 7 4 6
// result normals f32 -0.875 1 -0.875 0 | -0.875 1 -0.875 0 | -0.875 1 -0.875 0 | -0.875 1 -0.875 0
// result ids i32 300 19 | 304 19 | 304 19 | 300 19


precision highp float;
in vec3 normal; in vec4 seen; flat in ivec2 numbers;
layout(location = 0) out vec4 colour; layout(location = 1) out vec4 normals; layout(location = 2) out ivec2 ids;
void main() { colour = seen; normals = vec4(normal, 0.0); ids = numbers; }
