#version 320 es
// Among 195 loops, a uniform ends those with floats also for a dropped pixel, whose neighbour needs its sum. The last
// three would never end for it: what one counts is compared together with something that grows as fast, the next one
// counts below 0, and the limit of the last one is far away.
// run --all
// input v f32 0 | 1 | 2 | 3
// uniform m f32 8
// uniform n i32 8
// texture s 1x1 1 1 1 1
// result o f32 1536 4 | 1536 4 | 1536 4 | dropped
precision highp float;
precision highp int;
uniform float m;
uniform int n;
uniform sampler2D s;
in float v;
out vec2 o;
#define LOOP for (float t = 0.0; t < m; t += 1.0) { if (sum > 1e4) break; sum += texture(s, vec2(sum)).x; }
#define FOUR(x) x x x x
void main() {
  if (v == 3.0) discard;
  float sum = 0.0;
  FOUR(FOUR(FOUR(LOOP LOOP LOOP)))
  o.x = dFdx(sum * v);
  int own = int(v);
  for (int i = 0; i - own < n && o.y != 1.0; ++i) {
    own += 1;
    if (v < 3.0) o.y += 0.5;
  }
  for (uint i = uint(n); i > 1u && o.y != 3.0; i -= 5u)
    if (v < 3.0) o.y += 0.5;
  for (uint i = 0u; i < 0xfffffff0u && o.y != 4.0 && own != -1; ++i) {
    own += 1;
    if (v < 3.0) o.y += 0.5;
  }
}
