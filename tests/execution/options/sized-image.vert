#version 320 es
// The variant that only sorts triangles asks for the size of the image, too, and its record says so.
// run --all --option EnableBinningShader=1 --option ForceBinningShader=1
// input corner f32 0 0 | 1 0 | 0 1
// image picture 2x1 1 0 0 0 | 0 0 0 0
// result gl_Position f32 0 0 0 2 | 2 0 0 2 | 0 1 0 2
precision highp float;
layout(location = 0) in vec2 corner;
layout(location = 0) out vec2 unread;
layout(rgba32f, binding = 2) readonly uniform highp image2D picture;
void main() {
  ivec2 size = imageSize(picture);
  unread = corner;
  gl_Position = vec4(corner * vec2(size), 0.0, size.x);
}
