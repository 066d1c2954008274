#version 310 es
// With strict robust access, what lies in front of a buffer is lost, and what follows isn't.
// run --all --option EnableRobustBufferAccess2=1
// groups 1 1 1
// buffer Places i32 -1 -2 4
// buffer Words i32 1 2 3 4 5 6 7
// result Words i32 102 113 4 4 105 106 107
precision highp int;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Words { int words[]; };
layout(std430, binding = 1) readonly buffer Places { int places[3]; };
void main() {
  int i = places[0], j = places[1], k = places[2];
  words[i] += 100; words[i + 1] += 101; words[i + 2] += 101;
  words[j] = 9; words[j + 1] = 9; words[j + 3] += 10; words[j + 4] = words[j + 5];
  words[k] += 100; words[k + 1] += 100; words[k + 2] += 100; words[k + 3] += 100;
}
