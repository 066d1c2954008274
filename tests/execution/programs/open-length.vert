#version 320 es
// An array without a length is as long as its highest index says.
// input p f32 1 2 | 3 4
// capture far[1] Near[2].y
// result captured f32 2 3 7 | 4 5 7
// result colour f32 1 2 2 7 | 3 4 4 7
in vec2 p;
void main() { gl_Position = vec4(p, 0, 1); }
