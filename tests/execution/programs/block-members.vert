#version 320 es
// Structures go from a block to the next stage, and on to a buffer.
// uniform Lights f32 1 2 3 4  5 6 7 8  9 10 11 12
struct Lamp { vec2 place; vec2 size; };
struct Light { vec4 colour; Lamp lamp; };
layout(std140) uniform Lights { Light first; Lamp second; } lights;
flat out Lamp inner;
flat out Lamp outer;
void main() {
  inner = lights.first.lamp;
  outer = lights.second;
  gl_Position = vec4(1.0);
}
