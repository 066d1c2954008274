#version 320 es
layout(triangles) in;
out vec2 far[];
void main() { gl_Position = gl_in[0].gl_Position, far[0] = gl_Position.xy, far[1] = far[0] + 1.0; }
