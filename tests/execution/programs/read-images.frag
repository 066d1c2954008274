#version 320 es
// Images that are only read have slots among the images, alone and in arrays.
// run --all --option GLAPIType=1
// uniform Choice i32 1
// image one 1x1 9 10 11 12
// image maps[0] 2x1 1 2 3 4 | 0 0 0 0
// image maps[1] 2x1 5 6 7 8 | 0 0 0 0
// result o f32 10 5 3 2
// result p f32 1 4 6 2
precision highp float; precision highp int; precision highp image2D;
layout(set = 0, binding = 0, rgba32f) readonly uniform image2D one;
layout(set = 0, binding = 1, rgba32f) readonly uniform image2D maps[2];
layout(set = 0, binding = 3) uniform Choice { int chosen; };
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 p;
float read(readonly image2D map) { return imageLoad(map, ivec2(0)).y; }
void main() {
  o = vec4(read(one), imageLoad(maps[chosen], ivec2(0)).x, imageLoad(maps[0], ivec2(0)).z,
           imageSize(maps[1]).x);
  p = vec4(imageSize(one).y, imageLoad(maps[chosen - 1], ivec2(0)).w, read(maps[chosen]),
           imageSize(maps[0]).x);
}
