#version 320 es
// run --all
// uniform zero i32 0
// result colour f32 1 2 3 4
// The fifth element is written nowhere. GLSL leaves that open, so no rewritten variant has to do it.
precision highp float;
uniform int zero;
layout(location = 0) out vec4 colour;

void main() {
  vec4 four = vec4(0);
  for (int i = 0; i < 5; ++i)
    four[i] = float(i + 1 + zero);
  colour = four;
}
