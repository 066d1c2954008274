#version 310 es
// Text of several bytes for a letter is broken into lines of several widths.
// groups 1 1 1
// buffer Text u32 112 -1228703910 1109419628 -1016366993 1718644132 1780511333 1852139361 1802065440 544370548 1919251825 1656537888 1679848037 1730178661 -1614581902 1394634341 1702128761 1698963570 543712105 546603234 -458121754 1763749050 1634082931 2002854002 539785569 -1346150034 1663067510 -1446812063 -1717571552 1802444930
// buffer Wrapped i32 164 * 0
// result Wrapped i32 10 0 5 6 16 17 29 30 39 40 50 51 63 64 71 72 81 82 92 93 97 20 * 0 6 0 16 17 34 35 50 51 68 69 87 88 97 28 * 0 4 0 29 30 63 64 94 95 97 32 * 0 17 0 5 6 13 13 16 17 22 23 29 30 34 35 39 40 43 44 50 51 57 58 65 66 71 72 75 76 81 82 87 88 94 95 97 6 * 0
precision highp int;
layout(local_size_x = 4) in;
layout(std430, binding = 0) readonly buffer Text { int size; uint bytes[]; };
struct Lines { int count; ivec2 places[20]; };
layout(std430, binding = 1) writeonly buffer Wrapped { int lines[4][41]; };
const int widths[4] = int[](12, 20, 33, 7);
shared uint letters[128];
shared int count;

uint byteAt(int i) { return bytes[i >> 2] >> (i & 3) * 8 & 255u; }

void decode() {
  int n = 0;
  for (int i = 0; i < size;) {
    uint lead = byteAt(i++);
    int more = lead < 0x80u ? 0 : 7 - findMSB(~lead & 255u) - 1;
    uint letter = more == 0 ? lead : lead & (0x3fu >> more);
    for (; more > 0; more--) letter = letter << 6 | (byteAt(i++) & 0x3fu);
    letters[n++] = letter;
  }
  count = n;
}

int widthOf(uint c) { return c >= 0x1100u && !(c >= 0x2000u && c < 0x3000u) ? 2 : 1; }

void main() {
  uint id = gl_LocalInvocationIndex;
  if (id == 0u) decode();
  barrier();
  int start = 0, x = 0, space = -1, found = 0, i = 0;
  while (i < count) {
    uint c = letters[i];
    if (c == 32u) space = i;
    if (x + widthOf(c) <= widths[id]) { x += widthOf(c); i++; continue; }
    int end = c == 32u ? i : space >= start ? space : i;
    lines[id][1 + 2 * found] = start;
    lines[id][2 + 2 * found++] = end;
    start = i = letters[end] == 32u ? end + 1 : end;
    x = 0;
    space = -1;
  }
  lines[id][1 + 2 * found] = start;
  lines[id][2 + 2 * found++] = count;
  lines[id][0] = found;
}
