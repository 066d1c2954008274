#version 320 es
// Images that are more exact than their readers.
// groups 1 1 1
// image source 2x2  1.5 0.5 0 1 | 0.5 1.25 0 1 | 3 0 1 1 | 1 1 1 1
// image changed 2x1  7 0 0 0 | 0.5 0 0 0
// image written 1x1  0 0 0 0
// buffer Result f32 5 * 0
// result Result f32 0.75 0.625 0 1 3.5
// result written f32 0.75 0.625 0 1
// result changed f32 3.5 0 0 0 0.5 0 0 0
precision highp float;
layout(local_size_x = 1) in;
layout(binding = 0, rgba32f) uniform readonly highp image2D source;
layout(binding = 1, r32f) uniform highp image2D changed;
layout(binding = 2, rgba32f) uniform writeonly highp image2D written;
layout(binding = 2, std430) buffer Result { vec4 a; float b; };
void main() {
  mediump vec4 v = imageLoad(source, ivec2(0, 0)), w = imageLoad(source, ivec2(1, 0));
  mediump float x = imageLoad(changed, ivec2(0, 0)).x, y = imageLoad(changed, ivec2(1, 0)).x;
  a = v * w;
  imageStore(written, ivec2(0, 0), v * w);
  b = x * y;
  imageStore(changed, ivec2(0, 0), vec4(b));
}
