#version 320 es
// The layer is set once for three vertices, and stays like all other outputs.
// run
// run --all --separate
// input aPos f32 1 2 3 | 1 2 3 | 1 2 3 | 1 2 3 | 1 2 3 | 1 2 3
layout (location = 0) in vec3 aPos;
void main() { gl_Position = vec4(aPos, 1.0); }
