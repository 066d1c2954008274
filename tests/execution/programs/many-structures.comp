#version 310 es
// Hundreds of calls give structures with arrays in them by value. All indices are known, so nothing stays in memory.
// groups 1
// buffer In i32 0
// result Out i32 130305 511 512 512
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer In { int start; };
layout(std430, binding = 1) buffer Out { int result[4]; };

struct Part { mat2 m; int a[3]; };
struct Whole { Part parts[2]; int calls; };

Whole next(Whole old) {
  Whole w = old;
  w.parts[0].a[1] += w.parts[1].a[2];
  w.parts[1].a[2] = w.calls;
  w.parts[1].m[1].x += 1.0;
  ++w.calls;
  return w;
}

#define CALL_8 w = next(w); w = next(w); w = next(w); w = next(w); w = next(w); w = next(w); w = next(w); w = next(w);
#define CALL_64 CALL_8 CALL_8 CALL_8 CALL_8 CALL_8 CALL_8 CALL_8 CALL_8

void main() {
  Whole w;
  w.parts[0].a[1] = w.parts[1].a[2] = w.calls = start;
  w.parts[1].m[1].x = float(start);
  CALL_64 CALL_64 CALL_64 CALL_64 CALL_64 CALL_64 CALL_64 CALL_64
  result[0] = w.parts[0].a[1];
  result[1] = w.parts[1].a[2];
  result[2] = w.calls;
  result[3] = int(w.parts[1].m[1].x);
}
