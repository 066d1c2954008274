#version 320 es
// Vulkan keeps each member of gl_PerVertex for all vertices together.
// run --all --option GLAPIType=1
// run --option GLAPIType=1 --separate
// run --option GLAPIType=1 --option EnableRobustBufferAccess=1
// input p f32 1 2 3 4 | 5 6 7 8 | 9 10 11 12
// uniform Choice i32 2
// emits 0 1 2
// result o f32 2 1 2 5 | 6 5 6 25 | 10 9 10 45
precision highp float;
layout(location = 0) in vec4 p;
out gl_PerVertex { vec4 gl_Position; float gl_PointSize; };
void main() {
  gl_Position = p;
  gl_PointSize = p.x * 5.0;
}
