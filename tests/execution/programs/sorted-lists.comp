#version 310 es
// The four smallest of nine numbers, in order, as people write it: elements move until there is a place; the new one
// is swapped downwards; its place is found before others move; or those that are smaller end the round.
// groups 1 1 1
// buffer Numbers f32 60 79 48 35 18 24 87 1 44 | 65 60 78 11 43 71 79 90 6 | 94 49 22 91 58 93 55 21 22 | 31 7 15 17 65 76 9 89 50
// buffer Lists f32 64 * 0
// result Lists f32 1 18 24 35 | 1 18 24 35 | 1 18 24 35 | 1 18 24 35 | 6 11 43 60 | 6 11 43 60 | 6 11 43 60 | 6 11 43 60 | 21 22 22 49 | 21 22 22 49 | 21 22 22 49 | 21 22 22 49 | 7 9 15 17 | 7 9 15 17 | 7 9 15 17 | 7 9 15 17
layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer Numbers { float numbers[4][9]; };
layout(std430, binding = 1) buffer Lists { vec4 lists[4][4]; };

void shift(inout float best[4], float x) {
  if (x < best[3]) {
    int j;
    for (j = 3; j > 0 && x < best[j - 1]; j--)
      best[j] = best[j - 1];
    best[j] = x;
  }
}

void swapDown(inout float best[4], float x) {
  if (x >= best[3])
    return;
  best[3] = x;
  for (int j = 3; j > 0 && best[j] < best[j - 1]; j--) {
    float larger = best[j - 1];
    best[j - 1] = best[j];
    best[j] = larger;
  }
}

void findPlace(inout float best[4], float x) {
  int place = 0;
  while (place < 4 && best[place] <= x)
    place++;
  if (place < 4) {
    for (int j = 3; j > place; j--)
      best[j] = best[j - 1];
    best[place] = x;
  }
}

void stopAtSmaller(inout float best[4], float x) {
  int j;
  if (x >= best[3])
    return;
  for (j = 3; j > 0; j--) {
    if (x >= best[j - 1])
      break;
    best[j] = best[j - 1];
  }
  best[j] = x;
}

void main() {
  uint id = gl_LocalInvocationIndex;
  float a[4] = float[4](100.0, 100.0, 100.0, 100.0), b[4] = a, c[4] = a, d[4] = a;
  for (int i = 0; i < 9; i++) {
    float x = numbers[id][i];
    shift(a, x);
    swapDown(b, x);
    findPlace(c, x);
    stopAtSmaller(d, x);
  }
  lists[id][0] = vec4(a[0], a[1], a[2], a[3]);
  lists[id][1] = vec4(b[0], b[1], b[2], b[3]);
  lists[id][2] = vec4(c[0], c[1], c[2], c[3]);
  lists[id][3] = vec4(d[0], d[1], d[2], d[3]);
}
