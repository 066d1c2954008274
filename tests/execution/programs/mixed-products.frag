#version 310 es
// Some chips add products of halves to floats at once.
//
// run --chip n1100v1
// run --all
// input a f32  0.5 2 | -1.5 4
// input b f32  1000.25 -3 | 0.0625 7
// result o f32  1001.25 1 1 -3 | -5.9375 1 23 7
precision highp float;
layout(location = 0) in mediump vec2 a;
layout(location = 1) in vec2 b;
layout(location = 0) out vec4 o;
void main() {
  mediump float product = a.x * a.y, square = a.y * a.y;
  o = vec4(b.x + product, 1.0, square + b.y, b.y);
}
