#version 320 es
// The hardware has 64 buffers and 32 uniform blocks. Arrays that only uncalled functions name take none from the others.
// uniform Used.v f32 7
// buffer Read f32 20
// result Written f32 27 1
// result counters u32 1
layout(local_size_x = 1) in;
layout(std140) uniform Unused { vec4 v; } unused[40];
layout(std140) uniform Listed { vec4 v; } listed;
uniform Used { highp float v; } used;
buffer Shadows { highp float v[]; } shadows[80];
buffer Written { highp float v[]; } written;
buffer Read { highp float v[]; } read;
layout(binding = 1) uniform highp atomic_uint lost;
layout(binding = 0) uniform highp atomic_uint count;
void addShadow(int i) { shadows[3].v[i] = unused[2].v.x + float(atomicCounterIncrement(lost)); }
void main() {
  written.v[0] = used.v + read.v[0];
  written.v[1] = float(atomicCounterIncrement(count)) + 1.0;
}
