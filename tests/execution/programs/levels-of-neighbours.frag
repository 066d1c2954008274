#version 320 es
// Samples find their level by a look at their neighbours. So they stay where all four pixels run, though only some need them.
// run --all
// input place f32 0 0 | 2 0 | 0 4 | 2 4
// input needs f32 1 | 0 | 0 | 1
// input rounds f32 0 | 1 | 2 | 3
// uniform size f32 2
// texture t 1x1+1 0 0 0 0
// near 0.001
// result o f32 3 9 3.585 4.585 | dropped | dropped | 3 4 4.0437 5.0437
precision highp float;
in vec2 place;
in float needs, rounds;
uniform float size;
uniform sampler2D t;
out vec4 o;
void main() {
  float first = texture(t, place * size).x;
  float second = texture(t, place * size * 4.0, -1.0).x;
  o = vec4(9.0);
  if (needs > 0.5) {
    o.x = first;
    if (rounds > 1.0) o.y = second + sin(place.x) * 0.0;
  }
  vec2 sum = vec2(0.0);
  for (int i = 0; i < 8; ++i) {
    sum += place;
    if (float(i) >= rounds) break;
  }
  o.z = texture(t, sum).x;
  if (needs < 0.5) discard;
  o.w = texture(t, sum * size).x;
}
