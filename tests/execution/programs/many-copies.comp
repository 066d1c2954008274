#version 310 es
// A structure that hundreds of calls take and give by value has thousands of accesses.
// run --chip q100v1
// groups 1
// buffer In i32 3
// result Out i32 138
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer In { int start; };
layout(std430, binding = 1) buffer Out { int result; };

struct Row { int parts[4]; int sum; };
struct Rows { Row first, second; int calls; };

Rows turn(Rows old, int step) {
  Rows rows = old;
  rows.first.parts[step & 3] += step + old.second.parts[old.calls & 3];
  rows.second = old.first;
  rows.second.sum ^= rows.first.parts[step & 3];
  ++rows.calls;
  return rows;
}

#define CALL rows = turn(rows, start + rows.first.sum);
#define EIGHT(X) X X X X X X X X

void main() {
  Rows rows;
  for (int i = 0; i < 4; ++i) rows.first.parts[i] = start + i, rows.second.parts[i] = start * i;
  rows.first.sum = rows.second.sum = 1;
  rows.calls = 0;
  EIGHT(EIGHT(CALL CALL CALL))
  result = rows.first.sum + rows.second.sum * 3 + rows.first.parts[2] + rows.second.parts[start] + rows.calls;
}
