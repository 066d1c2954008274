#version 310 es
// buffer counters i32 9 9 9 9  9 9 9 9  9 9 9 9  9 9 9 9  6 7 8
// result counters i32 9 9 9 9  9 9 9 9  9 9 9 9  9 9 9 9  8 7 7
// result R i32 6 7 7 7
layout(local_size_x = 1) in;
layout(binding = 1, offset = 0) uniform atomic_uint c;
layout(binding = 1, offset = 4) uniform atomic_uint d[2];
layout(std430, binding = 0) buffer R { uint r[]; };
void main() {
  r[0] = atomicCounterIncrement(c);
  r[1] = atomicCounterIncrement(c);
  r[2] = atomicCounter(d[0]);
  r[3] = atomicCounterDecrement(d[1]);
}
