#version 310 es
// run --chip q100v1
// buffer Target i32 70000000 0 0 0 0 0 0
// result Target i32 70000000 70000 210000 70 4 21 654
precision mediump float;
precision mediump int;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Target { highp int t[7]; };

// What a parameter's own qualifier says counts more than the default.
highp int thousandth(highp int x) { return x / 1000; }
highp float triple(const in highp float x) { return x * 3.0; }
void split(highp int x, out highp int high) { high = x / 1000; }

// The arguments say how long the open dimensions are.
int read(int a[2][3]) { return a[1][2] * 100 + a[1][1] * 10 + a[1][0]; }

void main() {
  t[1] = thousandth(t[0]);
  t[2] = int(triple(float(t[1])));
  highp int high;
  split(t[1], high);
  t[3] = high;
  int a[][3] = int[][3](int[3](1, 2, 3), int[3](4, 5, 6));
  int b[][] = int[][](int[](1, 2, 3), int[](4, 5, 6));
  t[4] = a[1][0];
  t[5] = b.length() * 10 + (a == b ? 1 : 0);
  t[6] = read(b);
}
