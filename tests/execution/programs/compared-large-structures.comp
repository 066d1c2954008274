// buffer B i32  7 1999 3 3 -1 -1 -1
// result B i32  7 1999 3 3 1 0 1
#version 320 es
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer B { int n[]; } b;

struct Inner { int a[40000]; ivec2 v; };
struct Outer { float f; Inner inner; };

// Members that are long arrays are compared in a loop, not by an instruction for each element.
void main() {
  Outer s;
  s.f = 1.0;
  s.inner.v = ivec2(b.n[2], 4);
  for (int i = 0; i < 40000; ++i)
    s.inner.a[i] = i;
  Outer t = s;
  t.inner.a[b.n[0]] = b.n[0];
  b.n[4] = s == t ? 1 : 0;
  t.inner.a[b.n[1]] = 5;
  b.n[5] = s == t ? 1 : 0;
  b.n[6] = s.inner != t.inner ? 1 : 0;
}
