#version 320 es
precision highp float;
layout(vertices = 3) out; in vec3 p[]; out vec3 q[]; uniform float strands;
void main() { q[gl_InvocationID] = p[gl_InvocationID]; if (gl_InvocationID == 1) { gl_TessLevelOuter[0] = strands; gl_TessLevelOuter[1] = 8.0; } }
