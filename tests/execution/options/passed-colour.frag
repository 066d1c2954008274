#version 320 es
// The hardware interpolates the colour, in two pairs, before the shader starts.
// run --all --option EnableFastColorBypass=1
// input inner f32 2.5 4 5.5 7 | 8.5 10 11.5 13
// result colour f32 2.5 4 5.5 7 | 8.5 10 11.5 13
precision highp float;
in vec4 inner;
out vec4 colour;
void main() { colour = inner; }
