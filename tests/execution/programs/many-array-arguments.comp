#version 310 es
// So many calls take an array by value, with branches behind them, that each copy may be looked at
// but once.
// run --chip q100v1 --seconds 60
// groups 1
// buffer In i32 8 * 3
// result Out i32 -12
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer In { int start[8]; };
layout(std430, binding = 1) buffer Out { int sum; };

int change(int a[8], int i) { a[i & 7] += i; return a[(i * 3) & 7]; }

#define EIGHT(X) X X X X X X X X
#define CALL s += change(a, s);
#define BRANCH if (start[s & 7] == s) start[(s + 1) & 7] = s;

void main() {
  int s = start[0], a[8];
  for (int i = 0; i < 8; ++i) a[i] = start[i] * i;
  EIGHT(EIGHT(EIGHT(CALL CALL CALL)))
  EIGHT(EIGHT(BRANCH))
  sum = s;
}
