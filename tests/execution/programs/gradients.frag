#version 310 es
// Two samples have their gradients in common, and others read them. They choose the level of one texture.
//
// input p f32 0.25 0.25 0.75 0.75 | 0.75 0.25 0.25 0.75
// input q f32 0 0 0 0 | 0.5 0 0 0.125
// texture t 2x2+0.5 1 0.5 0.25 1 | 1 1 1 0.125 | 0 0.5 1 0.5 | 1 1 1 1
// texture s 1x1 2 3 4 5
// result c f32 3 3.5 4.25 6 | 4.5 4.5 5.5 6
precision highp float;
in vec4 p;
in vec4 q;
out vec4 c;
uniform sampler2D t;
uniform sampler2D s;
void main() {
  vec2 dx = q.xy * 2.0, dy = q.zw * 3.0;
  c = textureGrad(t, p.xy, dx, dy) + textureGrad(s, p.zw, dx, dy) + vec4(dx, dy);
}
