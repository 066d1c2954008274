#version 320 es
// Pixels are dropped in front of loops that end only for the others, which ask them there and behind.
// run --all
// input x f32 3 | -1 | 0 | 2
// input n f32 3 | 2000000000 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// result o f32 3 3 4 3 | dropped | dropped | 2 2 5 2
precision highp float;
uniform sampler2D s;
in float x, n;
out vec4 o;
void main() {
  o = vec4(0);
  for (;;) {
    if (o.x > 5.0) discard;
    if (o.x == x) break;
    o.x += 1.0;
  }
  if (x == 0.0) discard;
  while (o.y != x) o.y += texture(s, o.xy).x;
  for (int i = 0; i < 10; i += int(x)) o.z += texture(s, o.xy).y;
  for (int i = 0; i < int(n); ++i) o.w += 1.0;
  o *= texture(s, o.zw).z;
}
