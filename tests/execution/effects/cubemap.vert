#version 320 es
// input p f32 1 2 3 | 1 2 3 | 1 2 3 | 1 2 3
precision highp float;
in vec3 p; out vec3 world;
void main() { world = p; gl_Position = vec4(p, 1.0); }
