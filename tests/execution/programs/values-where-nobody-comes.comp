#version 310 es
// A branch that is never taken leaves values that depend on themselves. Nobody computes them, and nobody may look for their parts
// for ever.
//
// run -O0
// run
//
//   buffer Given i32 7
//   buffer Made i32 0
//   result Made i32 -1

layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Given { int given[]; };
layout(std430, binding = 1) buffer Made { int made[]; };

int place;
ivec4 steps;
int table[5];

int count() { return table[0]++; }

int walk(inout int from, in int to) {
  for (int i = 0; i < 4 && !(2 >= from); i++, --steps[table[0] & 3])
    count();
  to += --table[place & 3];
  return to;
}

int work() {
  if (walk(steps.y, 3) >= 3) {
    int i = 0;
    do {
      ivec2 both = ivec2(walk(steps.w, 100));
    } while (++i < 4);
  }
  return -1;
}

void main() {
  place = given[0];
  made[0] = work();
}
