#version 320 es
// Both passes get the constants of the larger one, and the mode that has room for them.
// run --chip n100v1 --option EnableBinningShader=1 --option EnableSingleCommandStreamBinning=1 --option ForceBinningShader=1
// input p f32 1 2 3 1
// input i i32 1
// uniform u f32 488 * 1
// result gl_Position f32 1 2 3 1
// result colour f32 1 1 1 1
in vec4 p;
in int i;
uniform vec4 u[122];
out vec4 colour;
void main() {
  gl_Position = p * u[i];
  colour = clamp(u[i + 1] * 1.37 + p * 2.91 + 0.173, vec4(0.113, 0.127, 0.131, 0.137), vec4(1));
}
