#version 320 es
// Buffers are read at one coordinate. It needs no place behind the second one.
// run --option EnableLoonplusAlias=1 --option EnableSrc1ImmSAM=1
// image data 4x1 1 2 3 4 | 5 6 7 8 | 9 10 11 12 | 13 14 15 16
// buffer B f32 0 0
// result B f32 9 6
layout(local_size_x = 1) in;
layout(rgba32f, binding = 1) readonly uniform highp imageBuffer data;
layout(std430, binding = 0) buffer B { float r[2]; };

void main() {
  r[0] = imageLoad(data, 2).x;
  r[1] = imageLoad(data, 1).y;
}
