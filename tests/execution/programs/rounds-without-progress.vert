#version 320 es
// LLVM takes a loop that does nothing and never ends for a place where nobody is. No way may lead behind the program's end.
// input own i32 0 | 3
// uniform Numbers i32 1 0 0 0  0 0 0 0  5 0 0 0
// uniform Switch f32 0 1
// result o f32 1 0 0 1 | 1 0 0 1
out vec4 o;
in highp int own;
uniform Numbers { int n[3]; };
uniform Switch { highp vec2 s; };
int count = 0;
void change() {
  while (count < 10)
    for (int i = clamp(ivec2(1, int(s.y)), ivec2(0), ivec2(n[0])).x; i < n[2]; i++)
      count++;
  o = vec4(n[0], n[1], n[1], n[0]);
}
void main() {
  for (int i = 0; i < 4; ++i)
    if (i == (own & 3))
      change();
}
