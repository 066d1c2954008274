#version 320 es
// Functions compute with the precisions that are stated before them, not with those at the end,
// and a block with its own.
// input f f32 1
// result a i32 1048576
// result b i32 1048576
precision highp float;
precision highp int;
in float f;
layout(location = 0) out highp int a;
layout(location = 1) out highp int b;
void set() { a = int(uint(f > 0.0) << 20); }
precision mediump float;
precision mediump int;
void main() {
  set();
  {
    precision highp float;
    precision highp int;
    if (f > 0.0) b = int(uint(f > 0.0) << 20);
  }
}
