#version 320 es
// input v f32  10 1 | 14 2 | 18 4 | 22 5
// input flat_v f32  1 | 2 | 3 | 4
// input linear f32  0 | 8 | 16 | 24
// input a f32  1 1 10 1 | 2 2 14 2 | 3 3 18 4 | 4 4 22 5
// uniform offset f32  0.25 -0.5
// uniform which i32 1
// result at_offset f32  7 -0.25 -2 1 | 11 0.75 6 2 | 15 2.75 14 3 | 19 3.75 22 4
// result at_centroid f32  12 1.625 4 1 | 16 2.625 12 2 | 20 4.625 20 3 | 24 5.625 28 4
// result at_sample f32  6.5 -0.25 7 1 | 10.5 0.75 15 2 | 14.5 2.75 23 3 | 18.5 3.75 31 4
// result of_array f32  14 2.5 | 18 3.5 | 22 5.5 | 26 6.5
// result place f32  0.375 0.125 4 | 0.375 0.125 4 | 0.375 0.125 4 | 0.375 0.125 4
precision highp float;
in vec2 v;
flat in float flat_v;
in float linear;
in vec2 a[2];
uniform vec2 offset;
uniform int which;
layout(location = 0) out vec4 at_offset;
layout(location = 1) out vec4 at_centroid;
layout(location = 2) out vec4 at_sample;
layout(location = 3) out vec2 of_array;
layout(location = 4) out vec3 place;
vec2 moveDown(int i) { return interpolateAtOffset(a[i], vec2(0.0, 0.5)); }
void main() {
  at_offset = vec4(interpolateAtOffset(v, offset), interpolateAtOffset(linear, vec2(0.75, -0.5)), interpolateAtOffset(flat_v, offset));
  at_centroid = vec4(interpolateAtCentroid(v), interpolateAtCentroid(linear), interpolateAtCentroid(flat_v));
  at_sample = vec4(interpolateAtSample(v, 0), interpolateAtSample(linear, 3), interpolateAtSample(flat_v, 1));
  of_array = moveDown(which);
  place = vec3(gl_SamplePosition, gl_NumSamples);
}
