#version 300 es
// Smooths edges along their direction, then adds a glow and a grade from a table of colours.
// input v_place f32 0.1 0.1 | 0.4 0.1 | 0.1 0.4 | 0.4 0.4 | 0.6 0.6 | 0.9 0.6 | 0.6 0.9 | 0.9 0.9
// texture image 4x4 0 0 0 1 | 1 1 1 1 | 0.2 0.2 0.2 1 | 0.7 0.2 0.1 1 | 0.9 0.9 0.9 1 | 0.1 0.5 0.1 1 | 0 0 0.6 1 | 0.3 0.3 0.3 1 | 1 1 0 1 | 0 0.1 0.2 1 | 0.5 0.5 0.5 1 | 1 0 1 1 | 0 0 0 1 | 0.4 0.6 0.8 1 | 1 1 1 1 | 0.2 0 0.1 1
// texture table 2x1 1 0.9 0.7 1 | 0.7 0.9 1 1
// uniform size f32 0.25 0.25
// uniform weights f32 0.4 0.25 0.05
// result colour f32 0.541992188 0.487548828 0.17956543 1 | 0.262695312 0.108825684 0.0660400391 1 | 0.328857422 0.343017578 0.0437316895 1 | 0.428955078 0.555664062 0.875976562 1 | 0.418701172 0.517089844 1.01171875 1 | 0.71875 0.16015625 0.544433594 1 | 0.55078125 0.696289062 0.975097656 1 | 0.532226562 0.0769042969 0.315673828 1
// near 0.02
precision mediump float;
uniform sampler2D image, table;
uniform highp vec2 size;
uniform float weights[3];
in highp vec2 v_place;
out vec4 colour;

float luma(vec3 c) { return dot(c, vec3(0.299, 0.587, 0.114)); }

vec3 fetch(highp vec2 steps) { return textureLod(image, v_place + steps * size, 0.0).rgb; }

vec3 smoothEdge(vec3 centre) {
  float m = luma(centre), nw = luma(fetch(vec2(-1.0, -1.0))), ne = luma(fetch(vec2(1.0, -1.0))),
        sw = luma(fetch(vec2(-1.0, 1.0))), se = luma(fetch(vec2(1.0, 1.0)));
  float low = min(m, min(min(nw, ne), min(sw, se))), high = max(m, max(max(nw, ne), max(sw, se)));
  if (high - low < max(0.05, high * 0.125))
    return centre;
  vec2 along = vec2(-((nw + ne) - (sw + se)), (nw + sw) - (ne + se));
  along.x = abs(along.x) > abs(along.y) ? sign(along.x) : 0.0;
  along.y = along.x == 0.0 ? sign(along.y) : 0.0;
  vec3 two = 0.5 * (fetch(along) + fetch(-along));
  vec3 four = 0.5 * two + 0.25 * (fetch(2.0 * along) + fetch(-2.0 * along));
  return luma(four) < low || luma(four) > high ? two : four;
}

void main() {
  vec3 base = smoothEdge(texture(image, v_place).rgb), glow = base * weights[0];
  for (int i = 1; i < 3; ++i) {
    vec3 sum = fetch(vec2(i, 0)) + fetch(vec2(-i, 0)) + fetch(vec2(0, i)) + fetch(vec2(0, -i));
    glow += max(sum - 2.0, 0.0) * weights[i];
  }
  base += glow * 0.5;
  vec3 graded = vec3(0.0);
  for (int c = 0; c < 3; c++)
    graded[c] = textureLod(table, vec2(luma(base) > 0.6 ? 0.75 : 0.25, 0.5), 0.0)[c] * base[c];
  float grain = fract(dot(floor(v_place * 10.0 + 0.5), vec2(0.375, 0.625)));
  colour = vec4(mix(graded, vec3(grain), 0.05), 1.0);
}
