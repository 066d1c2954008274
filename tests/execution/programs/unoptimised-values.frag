#version 320 es
// input k i32 1
// result a i32 1
// A shift by too much takes no output away, also where no function is called and nothing is optimised.
precision highp int;
flat in int k;
layout(location = 0) out int a;

void main() {
  int distance = 40;
  a = k << distance == 77 ? 2 : 1;
}
