#version 320 es
// Patches of Vulkan: spacing and order may be left out, and gl_in and gl_out are found by any index.
// run --all --option GLAPIType=1
// run --option GLAPIType=1 --separate
// input a f32 1 2 3 4
// uniform Choice i32 2
// result o f32 11 12 13 14
// result p f32 22 23 24 25
layout(location = 0) in vec4 a;
void main() { gl_Position = a; }
