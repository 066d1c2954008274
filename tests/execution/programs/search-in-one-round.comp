#version 310 es
// Searches that end when a loop of one round inside has found something, and then read their counter.
// groups 1 1 1
// buffer In i32 3 2 5 0 0 0 0 0
// result In i32 3 2 5 75 15 0 0 0
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer In { int d[8]; };
void main() {
  int n = d[0], wanted = d[2], s = 0, t = 0;
  for (int i = 0; i < n; ++i) {
    for (int j = 0;; ++j) {
      bool more = false;
      for (int k = 0; k < 1; ++k) {
        if (j < wanted) { more = true; break; }
        s += j * j; t += j;
      }
      if (!more) break;
    }
  }
  d[3] = s; d[4] = t;
}
