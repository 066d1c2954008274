#version 320 es
// uniform number i32 3
// result colour f32 1 0 3 1
// It takes algebra to find out that the vector doesn't have these elements, also in a loop.
precision highp float;
precision highp int;
uniform int number;
layout(location = 0) out vec4 colour;

void main() {
  colour = vec4(1, number - 3, number, 1);
  ivec3 read = ivec3(number), written = read;
  for (int i = 0; i < number; ++i)
    if (read[(i + 5) - (i - 4)] == 1000) {
      colour.g = 1.0;
      break;
    }
  written[(number + 5) - (number + 6)] = 4;
  if (written.x == 1000) discard;
}
