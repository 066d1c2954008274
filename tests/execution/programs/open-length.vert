#version 320 es
// An array without a length is as long as its highest index says.
// input p f32 1 2 | 3 4
// capture far[1]
// result captured f32 2 3 | 4 5
// result colour f32 1 2 2 3 | 3 4 4 5
in vec2 p;
void main() { gl_Position = vec4(p, 0, 1); }
