#version 320 es
// Linked alone, the geometry shader counts the places of an array that it never reads.
// run --all --separate
// input p f32 1 2 3 4
in vec4 p; out vec4 a; out vec2 c[2]; void main() { gl_Position = p; a = p; c[0] = p.xy * 100.0; c[1] = p.zw * 100.0; }
