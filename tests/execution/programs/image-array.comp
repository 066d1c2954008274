#version 310 es
// image imgs[0] 1x1 1 0 0 0
// image imgs[1] 1x1 3 0 0 0
// buffer R f32 0 0 0
// result R f32 1 3 3
precision highp float;
layout(local_size_x = 1) in;
layout(rgba32f, binding = 2) readonly uniform highp image2D imgs[2];
layout(std430, binding = 1) buffer R { float r[3]; };
void main() {
  r[0] = imageLoad(imgs[0], ivec2(0)).x;
  r[1] = imageLoad(imgs[1], ivec2(0)).x;
  int i = 0;
  do {
    ++i;
    r[2] = imageLoad(imgs[i % 2], ivec2(0)).x; // only the optimiser knows which one
  } while (i < 0);
}
