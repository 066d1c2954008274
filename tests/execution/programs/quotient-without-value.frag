#version 320 es
// What `clamp` gives for a variable without a value is some number, too, also when it divides and its
// quotient chooses an element.
// input i i32 1 2 3 4
// result r i32 5
int left;
layout(location = 1) flat in ivec4 i;
layout(location = 0) out int r;
const int[4] few = int[4](5, 5, 5, 5);
void main() {
  left %= clamp(left, left, left);
  r = few[i.x + ((left + left) & i.y) & 3];
}
