#version 310 es
// Noughts and crosses to the end, with a stack of positions: what each opening is worth, and how many of them it takes.
// groups 1 1 1
// buffer Openings u32 1 2 1 16 16 1 1 256 2 4 5 16 16 2 8 1
// buffer Values u32 16 * 0
// result Values u32 3 1079 0 871 0 832 3 628 0 1919 6 92 3 716 0 963
precision mediump float;
precision highp int;
layout(local_size_x = 8) in;
layout(std430, binding = 0) readonly buffer Openings { ivec2 openings[8]; };
layout(std430, binding = 1) writeonly buffer Values { ivec2 values[8]; };
struct Frame { int me, you, alpha, beta, best, next; };
const int Lines[8] = int[](0x7, 0x38, 0x1c0, 0x49, 0x92, 0x124, 0x111, 0x54);
bool won(int b) { for (int i = 0; i < 8; i++) if ((b & Lines[i]) == Lines[i]) return true; return false; }
void main() {
  Frame stack[10];
  int top = 0, count = 1, result = 0;
  ivec2 o = openings[gl_LocalInvocationID.x];
  stack[0] = Frame(o.x, o.y, -99, 99, -99, 0);
  bool returned = false;
  while (top >= 0) {
    Frame f = stack[top];
    if (returned) {
      returned = false;
      f.best = max(f.best, -result);
      f.alpha = max(f.alpha, -result);
      if (f.alpha >= f.beta) { result = f.best; returned = true; --top; continue; }
    } else if (f.next == 0) {
      if (won(f.you)) { result = -10 + bitCount(f.me | f.you); returned = true; --top; continue; }
      if ((f.me | f.you) == 0x1ff) { result = 0; returned = true; --top; continue; }
    }
    int i = f.next;
    while (i < 9 && ((f.me | f.you) >> i & 1) == 1) ++i;
    if (i == 9) { result = f.best; returned = true; --top; continue; }
    f.next = i + 1;
    stack[top++] = f;
    stack[top] = Frame(f.you, f.me | 1 << i, -f.beta, -f.alpha, -99, 0);
    ++count;
  }
  values[gl_LocalInvocationID.x] = ivec2(result, count);
}
