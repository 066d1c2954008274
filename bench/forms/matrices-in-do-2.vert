#version 310 es
// input p f32 0.3 0.7 -0.4 1
// uniform M f32 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1
// uniform V f32 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1
// uniform P f32 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1

// result gl_Position f32 0.3 0.7 -0.4 1
in vec4 p;
uniform mat4 M, V, P;
uniform int k;
void main() {
  do {
  gl_Position = P * V * M * p;
  } while (false);
}
