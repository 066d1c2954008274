#version 320 es
// result colour f32 1 2 3 0 | 1 2 3 11 | 1 2 3 22 | 1 2 3 55
precision highp float;
in vec3 place; out vec4 colour;
void main() { colour = vec4(place, float(gl_Layer + gl_PrimitiveID)); }
