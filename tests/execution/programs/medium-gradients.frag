#version 310 es
// Others read the gradients of a sample, too, and all of them are halves.
//
// run --all
// input p f32 0.25 0.25 0.75 0.75 | 0.75 0.25 0.25 0.75
// input q f32 0 0 0 0 | 1 0 0 0.25
// texture t 2x2+0.5 1 0.5 0.25 1 | 1 1 1 0.125 | 0 0.5 1 0.5 | 1 1 1 1
// texture s 1x1 2 3 4 5
// near 0.01
// result c f32 3 3.5 4.25 6 | 4.5 4.5 5.5 5.875
precision mediump float;
in vec4 p;
in vec4 q;
out vec4 c;
uniform highp sampler2D t;
uniform highp sampler2D s;
void main() { c = textureGrad(t, p.xy, q.xy, q.zw) + textureGrad(s, p.zw, q.xy, q.zw) + q; }
