#version 320 es
// Some pixels are dropped in a loop that ends only for the others. Neighbours ask in the loop and behind it.
// input x f32 3 | -1 | 0.5 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// result o f32 3 | dropped | dropped | 2
precision highp float;
uniform sampler2D s;
in float x;
out float o;
void main() {
  float t = 0.0;
  for (;;) {
    if (t > 5.0) discard;
    if (t == x) break;
    t += texture(s, vec2(t)).x;
  }
  o = t * texture(s, vec2(t)).y;
}
