#version 300 es
// Later versions have words for these names, and form feeds are white space. An array size may name a structure, and the
// variable behind it may have the same name.
//
// input v f32 1 2 3 4
// result o f32 3 4 5 6
precision highp float;
struct Size { int rows; };
in vec4 v;out vec4 o;
void main() {
  vec4 buffer = v, texture2D = v; float shared = v.x, precise = texture2D.x;
  float few[Size(2).rows], Size = 1.0;
  o = buffer * shared + precise + Size;
}
