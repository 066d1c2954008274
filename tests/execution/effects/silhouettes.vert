#version 320 es
// input grow f32 1 2 1 0.5 3 1
// uniform light f32 0.5 0.5 -3 1
// emits 0 1 7 10 13 2
precision highp float;
const vec3 Ring[6] = vec3[](vec3(0.0), vec3(3.0, 1.0, -1.0), vec3(0.0, 2.0, 0.0), vec3(2.0, 2.0, 1.0), vec3(2.0, 0.0, 0.0), vec3(1.0, 1.0, -1.0));
in float grow; void main() { gl_Position = vec4(Ring[gl_VertexID % 6] * grow, 1.0); }
