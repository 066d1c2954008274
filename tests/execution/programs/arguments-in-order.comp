#version 310 es
// An argument has the value from when its turn comes, whatever those behind it do to the variable.
// groups 1 1 1
// buffer Made i32 8 * 0
// result Made i32 6 6 6 6 6 6 105 105
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Made { int made[8]; };

int count(inout int a, int b) { return ++a; }
int add(inout int a, int b) { return a += 100; }
int addToFirst(inout int[2] a, int b) { return a[0] += 100; }

void main() {
  int x = 5;
  made[0] = count(x, x++);
  made[1] = x;
  x = 5;
  made[2] = count(x, count(x, 0));
  made[3] = x;
  x = 5;
  made[4] = count(x, add(x, 0));
  made[5] = x;
  int[2] y = int[2](5, 5);
  made[6] = addToFirst(y, y[0]++);
  made[7] = y[0];
}
