#version 310 es
// A function has the arrays themselves that it only reads, but never one that changes while it runs.
// groups 1 1 1
// buffer Sums i32 8 * 0
// result Sums i32 45 1045 45 145 45 46 145 100
precision highp int;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Sums { int sums[8]; };
struct List { int length; int items[40]; };
List known;

int sum(List l) {
  int s = 0;
  for (int i = 0; i < l.length; i++) s += l.items[i];
  return s;
}
int sumOfAll(List l, int more) { return sum(l) + more; }
int change(inout List l) { l.items[3] += 100; return 0; }
int sumBehindChange(List l) { change(l); return sum(l); }
int sumOfFirst(List l, inout List other) { other.items[0] += 1; return sum(l); }
int sumOfKnown(List l) { known.items[0] += 1000; return sum(l); }

void main() {
  List list;
  list.length = 10;
  for (int i = 0; i < 40; i++) list.items[i] = i;
  known = list;
  sums[0] = sumOfKnown(known);
  sums[1] = sum(known);
  sums[2] = sumOfFirst(list, list);
  sums[5] = sum(list);
  list.items[0] = 0;
  sums[3] = sumBehindChange(list);
  sums[4] = sumOfAll(list, change(list));
  sums[6] = sum(list);
  sums[7] = sum(list) - sums[4];
}
