#version 300 es
// Later versions have words for these names, and form feeds are white space.
//
// input v f32 1 2 3 4
// result o f32 3 4 5 6
precision highp float;
in vec4 v;out vec4 o;
void main() { vec4 buffer = v, texture2D = v; float shared = v.x, precise = texture2D.x; o = buffer * shared + precise + 1.0; }
