#version 320 es
// Push constants don't come to lie in the registers that are for all stages, or the driver fills others.
// run --all --option GLAPIType=1 --option StageAvailableConstLimits=512
// input corner f32 1 2 3 4
// input n i32 0
// uniform P f32 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24
// uniform U f32 1 1 1 1
// result colour f32 39
layout(location = 0) in vec4 corner;
layout(location = 1) in int n;
layout(push_constant) uniform P { vec4 unread[4]; vec4 scale, moved; };
layout(binding = 0) uniform U { vec4 u[504]; };
layout(location = 0) out float first;
void main() {
  gl_Position = corner * scale + moved + u[n];
  first = gl_Position.x;
}
