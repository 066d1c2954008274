#version 320 es
// The condition of a loop asks the one before it twice, and so on: as a tree it would have 2^27 parts.
// input x f32 3 | -1 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// result o f32 3 | dropped | 1 | 2
#define ASK c = (c && o != 7.5) && (c && o != 8.5);
#define ASK3 ASK ASK ASK
#define ASK9 ASK3 ASK3 ASK3
precision highp float;
uniform sampler2D s;
in float x;
out float o;
void main() {
  o = 0.0;
  if (x < 0.0) discard;
  for (;;) {
    bool c = o != x;
    ASK9 ASK9 ASK9
    if (!c) break;
    o += texture(s, vec2(o)).x;
  }
}
