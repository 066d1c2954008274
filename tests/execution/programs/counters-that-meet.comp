#version 310 es
// Loops that end where two counters meet, or behind a limit that moves.
// run --all
// groups 1 1 1
// buffer Row i32 10 11 12 13 14 15 16 17 0 0 0 0
// result Row i32 17 16 15 14 13 12 11 10 6 12 5 9
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Row { int row[8], rounds[4]; };

void main() {
  int a[8];
  for (int i = 0; i < 8; ++i)
    a[i] = row[i];
  for (int i = 0, j = 7; i < j; ++i, --j) {
    int t = a[i];
    a[i] = a[j];
    a[j] = t;
  }
  for (int i = 0; i < 8; ++i)
    row[i] = a[i];

  int n = 0, limit = 12, low = 0, high = 100;
  for (; n < limit; ++n)
    --limit;
  rounds[0] = n;
  for (n = 0; low <= high; ++n) {
    if (n == 12)
      break;
    low += 7;
    high -= 1;
  }
  rounds[1] = n;
  n = 0;
  for (uint x = 1u, y = 21u; x < y; x += 5u, ++n)
    y += x & 1u;
  rounds[2] = n;
  n = 0;
  for (int s = 0, k = 1; s < 40; s += k, ++k)
    ++n;
  rounds[3] = n;
}
