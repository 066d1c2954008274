#version 320 es
// The binning variant finds push constants where the shader that draws has them.
// run --all --option GLAPIType=1 --option EnableBinningShader=1 --option EnableSingleCommandStreamBinning=1 --option ForceBinningShader=1
// input corner f32 1 2 3 4
// uniform P f32 2 3 4 5 10 20 30 40
// result colour f32 12
layout(location = 0) in vec4 corner;
layout(push_constant) uniform P { vec4 scale, moved; };
layout(location = 0) out float first;
void main() {
  gl_Position = corner * scale + moved;
  first = gl_Position.x;
}
