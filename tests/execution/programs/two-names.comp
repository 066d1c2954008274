#version 320 es
// Three buffers are the same memory, so each read sees what was written by another name.
// run --all
// buffer Numbers i32 1 2 3 4
// one-memory Numbers Rows Seen
// result Numbers i32 9 2 13 9
// result Seen i32 9 2 13 9
// result Found i32 1 9 9 13
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Numbers { int number[4]; };
layout(std430, binding = 1) buffer Rows { ivec2 row[2]; };
layout(std430, binding = 2) readonly buffer Seen { int seen[4]; };
layout(std430, binding = 3) restrict writeonly buffer Found { int found[4]; };
void main() {
  found[0] = seen[0];
  row[0].x = 9;
  found[1] = seen[0];
  row[1].y = 5;
  number[3] = number[0];
  found[2] = row[1].y;
  row[1].x += seen[3] + 1;
  found[3] = number[2];
}
