#version 310 es
// There are as many pixels as results, though the shader reads nothing that differs.
// result color f32 1 0 0 1 | 1 0 0 1 | 1 0 0 1 | 1 0 0 1
// result Count u32 4
precision highp float;
layout(binding = 0, std430) buffer Count { uint count; };
layout(location = 0) out vec4 color;
void main() {
  atomicAdd(count, 1u);
  color = vec4(1, 0, 0, 1);
}
