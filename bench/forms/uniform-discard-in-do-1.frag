#version 320 es
// input x f32 1 | 2 | 3 | 4
// uniform opacity f32 0
// texture s 2x2 1 0 0 1 | 2 0 0 1 | 3 0 0 1 | 4 0 0 1
// result o f32 dropped | dropped | dropped | dropped
precision highp float;
in float x;
out float o;
uniform float opacity;
uniform sampler2D s;
void main() {
  
    if (opacity <= 0.0) discard;
    float t = 0.0;
    for (int i = 0; i < 100; ++i) t += texture(s, vec2(x, t)).x;
    o = t * opacity;
  
}
