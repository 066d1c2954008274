#version 320 es
// A variable that nobody has written may be 0 when something is divided by it.
// uniform none i32 0
// input i i32 7 3 | 0 1 | 9 5 | 1 1
// result r i32 7 1 3 0 | 0 1 1 0 | 9 1 5 0 | 1 1 1 0
precision highp int;
uniform int none;
int left, spare[4];
layout(location = 0) flat in ivec2 i;
layout(location = 0) out ivec4 r;
int minusOne() {
  for (int k = 0; k < 0; ++k)
    if (none > 31) left -= 0;
  return -1;
}
void main() {
  if (i.x == -1)
    for (; (spare[0] & 3) > 0;)
      left += 0 % left;
  int all = minusOne();
  all = (ivec2(-1, 0) / ivec2(left, 1 & all)).x != -1 || none == 0 ? 1 : i.y;
  r.x = i.x;
  r.y = all;
  r.z = i.y;
}
