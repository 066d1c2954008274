#version 310 es
// Long arrays are compared in loops, large structures are copied as they lie in memory, and an array
// of many dimensions is reached in one step.
//
// run --chip q100v1
// groups 1 1 1
// uniform k i32 298
// buffer Results i32 0 0 0 0 0 0 0 0 0
// result Results i32 1 0 1 0 1 0 42 17 55
layout(local_size_x = 1) in;
precision highp int;
precision highp float;
uniform int k;
struct Pair { int a; ivec3 b; };
struct Four { Pair a, b, c, d; bool e; };
struct Row { Four a, b, c, d; };
struct Rows { Row a, b, c, d; };
struct Table { Rows a, b, c, d, e, f; int last; };
layout(std430, binding = 0) buffer Results { int r[9]; };

Table change(Table t) {
  t.e.b.d.c.a += 41;
  return t;
}

void main() {
  float a[299], b[299];
  Pair p[101], q[101];
  for (int i = 0; i < 299; ++i)
    a[i] = b[i] = float(i);
  for (int i = 0; i < 101; ++i)
    p[i].a = q[i].a = i, p[i].b = q[i].b = ivec3(i);
  r[0] = int(a == b);
  r[1] = int(p != q);
  a[k] = 0.5; // the last one
  q[k - 291].b.z = 9;
  r[2] = int(a != b);
  r[3] = int(p == q);

  Pair none = Pair(0, ivec3(0));
  Four four = Four(none, none, none, none, false);
  Row row = Row(four, four, four, four);
  Rows rows = Rows(row, row, row, row);
  Table s = Table(rows, rows, rows, rows, rows, rows, 17);
  s.e.b.d.c.a = k - 297;
  s.f.d.d.d.b = ivec3(k);
  Table t = s;
  r[4] = int(s == t);
  t = change(t);
  r[5] = int(s == t);
  r[6] = t.e.b.d.c.a;
  r[7] = s.e.b.d.c.a == 1 ? t.last : 0;

  int d[3][1][1][1][1][1][1][1][1][1][1][1][1][1][1][1][1][1][1][4];
  for (int i = 0; i < 12; ++i)
    d[i / 4][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][i % 4] = i * 5;
  r[8] = d[k - 296][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][0][k - 295];
}
