#version 320 es
// input value f32 1 2 3 4 | 5 6 7 8
// uniform Scene f32 2 0 0 0  10 20 30 40
layout(std140) uniform Scene { float choice; vec4 offset; };
in vec4 value;
out vec4 corner;
out vec2 lost;      // the control shader doesn't read it
void main() {
  corner = value + offset;
  lost = value.xy;
  gl_Position = value * 2.0;
}
