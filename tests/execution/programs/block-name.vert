#version 320 es
// A block may have the name of an output of other stages.
// input value f32 1 2 3 4
// uniform gl_FragColor f32 10 20 30 40
// result corner f32 11 22 33 44
layout(std140) uniform gl_FragColor { vec4 offset; };
in vec4 value;
out vec4 corner;
void main() {
  corner = value + offset;
  gl_Position = value;
}
