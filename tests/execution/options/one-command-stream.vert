#version 320 es
// The binning variant finds push constants where the shader that draws has them: in registers, shared or not, or in memory.
// run --all --option GLAPIType=1 --option EnableBinningShader=1 --option EnableSingleCommandStreamBinning=1 --option ForceBinningShader=1
// run --chip p1410v1 --option GLAPIType=1 --option EnableBinningShader=1 --option EnableSingleCommandStreamBinning=1 --option ForceBinningShader=1 --option EnableSharedConstants=1 --option DisableDynamicCBCaching=1
// input corner f32 1 2 3 4
// input n i32 1
// uniform P f32 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32
// result colour f32 22
layout(location = 0) in vec4 corner;
layout(location = 1) in int n;
layout(push_constant) uniform P { vec4 moved, unread[3], scale[4]; };
layout(location = 0) out float first;
void main() {
  gl_Position = corner * scale[n] + moved;
  first = gl_Position.x;
}
