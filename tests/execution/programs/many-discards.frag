#version 320 es
// More conditions than the GPU has registers for, in a shader without branches.
// input i i32 4 | 255 | 262 | 14
// result colour f32 dropped | 0.5 | dropped | 0.5
precision mediump float;
layout(location = 0) flat in int i;
layout(location = 0) out float colour;
void main() {
  for (int k = 0; k < 7; ++k)
    if (k == 2147483647 % ((i & 255) | 1)) discard;
  colour = 0.5;
}
