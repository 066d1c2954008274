#version 320 es
// input s f32 0.5 1.25
precision highp float;
precision highp int;
const vec3 T[3] = vec3[](vec3(0.0), vec3(2.0, 0.0, 0.5), vec3(0.5, 2.0, 0.0)); in float s; out vec3 p; void main() { p = T[gl_VertexID % 3] + vec3(s, 0.0, 0.0); }
