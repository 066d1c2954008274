#version 310 es
// run --chip q100v1
// buffer Source f32 1 2 3 0  4 5 6 0  7 8 0 0
// buffer Target i32 2 0 0 0
// result Source f32 1 2 3 0  2 6 11 0  3 18 11 0
// result Target i32 2 18 11 8
precision highp float;
layout(local_size_x = 1) in;
layout(std430, row_major, binding = 0) buffer Source { mat3 m; };
layout(std430, binding = 1) buffer Target { int t[4]; };
void raise(inout float x) { x += 1.0; }

// The components of a column lie in different rows, and which one is meant is known at run time.
void main() {
  int two = t[0];
  mat3 start = m = mat3(1.0, 4.0, 7.0, 2.0, 5.0, 8.0, 3.0, 6.0, 9.0);
  m[1][two] = 18.0;
  raise(m[two][two]);
  raise(m[two].zy[two - 1]);
  m[two].yz++;
  m[two].y *= 1.0;
  m[two - 1].y++;
  t[1] = int(m[1][two]);
  t[2] = int(m[two][two]);
  t[3] = int((--m[two].y, m[two].zyx[two - 1] + start[0][0]));
  m[two].y += 4.0;
  modf(vec3(1.5, 2.5, 3.5), m[0]);
}
