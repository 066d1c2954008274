#version 320 es
// Functions compute with the precisions that are stated before them, not with those at the end.
// input f f32 1
// result a i32 1048576
precision highp float;
precision highp int;
in float f;
out highp int a;
void set() { a = int(uint(f > 0.0) << 20); }
precision mediump float;
precision mediump int;
void main() { set(); }
