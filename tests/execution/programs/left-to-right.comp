#version 320 es
// A variable has the value that it had when the shader came by, also when something to its right changes it.
// buffer Results i32  0 0 0 0 0 0 0 0 0 0 0 0 0 0
// result Results i32  7 6 61 61 6 1 1 2 14 61 4 7 8 21

layout(local_size_x = 1) in;
layout(std430) buffer Results { int results[14]; };

int g;
struct Pair { int a, b; };
Pair pair;

int change() { g = 5; return 1; }
Pair changePair() { Pair old = pair; pair.b = 9; return old; }

void main() {
  g = 6; results[0] = g + change();
  g = 6; results[1] = max(g, change());
  g = 6; ivec2 v = ivec2(g, change()); results[2] = 10 * v.x + v.y;
  g = 6; int a[2] = int[2](g, change()); results[3] = 10 * a[0] + a[1];
  int m = 6; results[4] = m * (m = 1);
  pair = Pair(1, 2); results[5] = int(pair == changePair());
  ivec2 w = ivec2(1, 2), x = w * (w = ivec2(1)); results[6] = x.x; results[7] = x.y;
  mat2 n = mat2(1, 2, 3, 4); vec2 y = n * (n = mat2(0), vec2(2, 4)); results[8] = int(y.x);
  results[9] = 6; results[9] = 10 * results[9] + (results[9] = 1);
  // These take the variable itself.
  results[10] = 3; atomicAdd(results[10], change());
  g = 6; g += change(); results[11] = g;
  mat2 o = mat2(2, 0, 0, 2); o *= (o = mat2(0), mat2(4)); results[12] = int(o[1].y);
  // An assignment has the value that it assigned.
  ivec2 s = ivec2(1, 2), t = s = s.yx; results[13] = 10 * t.x + t.y;
}
