#version 320 es
// Nobody has written what the limit of these loops is divided by. They end all the same.
// run -O0
// input own i32 3 | 2
// result o i32 7 | 7
precision highp int;
int left, spare[4];
flat in int own;
out int o;
int same(int x) { return x; }
int count(int n) {
  for (int k = 0; k < (32 / left & 3); ++k)
    left -= spare[same(31)];
  return n;
}
void main() {
  int a = count(4) + count(3);
  if ((own & 3) == 3)
    spare[left & 3] = a;
  o = a;
}
