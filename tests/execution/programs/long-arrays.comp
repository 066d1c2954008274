#version 310 es
// Long arrays are copied in loops: into variables, arguments and structures, also in a branch.
//
// run --chip q100v1
// groups 1 1 1
// uniform k i32 1500
// buffer Results i32 0 0 0 0 0
// result Results i32 7 8 9 10 11
layout(local_size_x = 1) in;
precision highp int;
uniform int k;
struct Table {
  int first, entries[1037];
};
layout(std430, binding = 0) buffer Results { int r[5]; };

int raise(int a[2003], int i) {
  a[i] += 1;
  return a[i];
}

void main() {
  int a[2003];
  for (int i = 0; i < 2003; ++i)
    a[i] = i == k ? 7 : i == 2002 ? 9 : 10;
  int b[2003] = a;
  r[0] = b[k];
  r[1] = raise(b, k);
  r[2] = b[2002];
  if (k > 3) {
    int c[2003];
    c = b;
    r[3] = c[k - 1500];
  }
  Table s, t;
  for (int i = 0; i < 1037; ++i)
    s.entries[i] = i;
  s.first = 1;
  s.entries[k - 464] = 10;
  t = s;
  r[4] = t.entries[1036] + t.first;
}
