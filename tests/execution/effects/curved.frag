#version 320 es
// result a f32 0.7878987 1.051256 0.3508718 | 1.181848 1.576885 0.5263077
// result b f32 -0.06692891 0.2355258 0.9695608 | -0.06692891 0.2355258 0.9695608
// near 0.002
precision highp float;
in vec3 place, normal; layout(location = 0) out vec3 a; layout(location = 1) out vec3 b; void main() { a = place; b = normal; }
