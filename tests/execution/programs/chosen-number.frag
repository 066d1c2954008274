#version 310 es
// A choice of numbers in the text has the precision of what it is for.
// input a f32 1
// uniform b i32 1
// result c f32 43758.5453
precision mediump float;
in highp float a;
uniform bool b;
out highp float c;
void main() { c = a * (b ? 43758.5453 : 2.0); }
