#version 320 es
// Counters that don't end the loops of dropped pixels: one is asked in some rounds only, two step over
// their limits, one has a limit that nobody reaches. Behind the last loop nothing follows but a `discard`.
// input x f32 3 | -1 | 5 | 9
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// uniform n i32 9
// result o f32 9 3 3 3 | dropped | 9 5 5 5 | dropped
precision highp float; precision highp int;
uniform sampler2D s;
uniform int n;
in float x;
out vec4 o;
void main() {
  o = vec4(0);
  if (x < 0.0) discard;
  for (int i = 0;; ++i) {
    if (o.x * x >= 0.0 && x > 0.0) { if (i >= 9) break; }
    o.x += texture(s, o.xy).x;
  }
  for (int i = 0; i != n && o.y != x; i += 2) o.y += texture(s, o.xy).x;
  float rounds = 0.0;
  for (uint i = uint(n); i > 1u; i -= 7u) {
    if (rounds == x) break;
    rounds += texture(s, o.xy).x;
  }
  for (int i = 0; i < 2000000000; ++i) {
    if (o.z == x) break;
    o.z += texture(s, o.xz).x;
  }
  if (x < 0.0 || x > 8.0)
    for (float y = x;; y *= 1.0 + texture(s, vec2(y)).x)
      if (y > 15.0) discard;
  o.w = rounds * texture(s, o.xy).x;
}
