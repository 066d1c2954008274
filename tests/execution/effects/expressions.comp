#version 310 es
// Regular expressions look for the first match in some texts, with a stack for what is left to try.
// groups 1 1 1
// buffer Texts u32 707682654 9315 0 0 6368098 0 0 0 1064905336 122 0 0 758143838 606821689 0 0 1950310755 0 0 0 778186337 99 0 0 46 0 0 0 9310 0 0 0 6513249 0 0 0 1633837666 0 0 0 8026746 0 0 0 942749490 0 0 0 543516788 544498019 7627123 0 2036496481 99 0 0 29795 7 * 0
// buffer Matches i32 128 * 0
// result Matches i32 0 3 8 * -1 0 5 6 * -1 0 4 16 * -1 0 1 16 * -1 0 4 16 * -1 4 7 -1 -1 0 2 12 * -1 0 5 4 * -1 0 1 0 1 0 1 0 1 0 1 0 1 0 1 16 * -1 0 0
// The small matcher that everybody knows, with a stack in place of recursion.
precision highp int;
layout(local_size_x = 8, local_size_y = 8) in;
layout(std430, binding = 0) readonly buffer Texts { uint patterns[8][4]; uint strings[8][4]; };
layout(std430, binding = 1) writeonly buffer Matches { ivec2 matches[8][8]; }; // where, and where it ends

uint pattern[4], subject[4];
int p(int i) { return int(bitfieldExtract(pattern[i >> 2], (i & 3) * 8, 8)); }
int c(int i) { return int(bitfieldExtract(subject[i >> 2], (i & 3) * 8, 8)); }

// One element of the pattern, and where the next one starts.
bool matchesOne(int at, int ch, out int next) {
  int e = p(at);
  if (e != 0x5b) { next = at + 1; return ch != 0 && (e == 0x2e || e == ch); }
  bool found = false;
  for (at++; p(at) != 0x5d; at++) {
    if (p(at + 1) == 0x2d) { found = found || (ch >= p(at) && ch <= p(at + 2)); at += 2; }
    else found = found || ch == p(at);
  }
  next = at + 1;
  return found;
}

struct Choice { int pattern, subject; };

int matchHere(int at, int text) {
  Choice stack[16];
  int depth = 0;
  stack[depth++] = Choice(at, text);
  while (depth > 0) {
    Choice now = stack[--depth];
    at = now.pattern;
    text = now.subject;
    while (true) {
      if (p(at) == 0) return text;
      if (p(at) == 0x24 && p(at + 1) == 0) {
        if (c(text) == 0) return text;
        break;
      }
      int next;
      bool fits = matchesOne(at, c(text), next);
      int repeat = p(next);
      if (repeat == 0x2a || repeat == 0x3f) {       // first try with it, then without
        if (fits) {
          stack[depth++] = Choice(next + 1, text);
          text++;
          if (repeat == 0x3f) at = next + 1;
        } else at = next + 1;
      } else if (repeat == 0x2b) {
        if (!fits) break;
        text++;
        int unused;
        if (matchesOne(at, c(text), unused)) stack[depth++] = Choice(next + 1, text); else at = next + 1;
      } else {
        if (!fits) break;
        text++;
        at = next;
      }
    }
  }
  return -1;
}

void main() {
  pattern = patterns[gl_LocalInvocationID.y];
  subject = strings[gl_LocalInvocationID.x];
  ivec2 result = ivec2(-1);
  if (p(0) == 0x5e) {
    int end = matchHere(1, 0);
    if (end >= 0) result = ivec2(0, end);
  } else {
    int start = 0;
    do {
      int end = matchHere(0, start);
      if (end >= 0) { result = ivec2(start, end); break; }
    } while (c(start++) != 0);
  }
  matches[gl_LocalInvocationID.y][gl_LocalInvocationID.x] = result;
}
