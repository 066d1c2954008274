#version 320 es
// An index behind an array of textures leads to none that belongs to others.
// run --all --option EnableRobustBufferAccess=1
// run --all --option EnableLMOOBCheck=1
// uniform m i32 100
// texture T[0] 1x1 0 0 0 0
// texture T[1] 1x1 0 0 0 0
// result o f32 0 0 0 0
precision highp float;
uniform int m;
uniform sampler2D T[2];
out vec4 o;
void main() { o = texture(T[m], vec2(0.5)) + texture(T[-m], vec2(0.5)); }
