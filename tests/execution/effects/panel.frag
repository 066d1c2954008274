#version 300 es
// A button with round corners, a border, a shadow and a ring that fills; edges are as soft as a pixel is wide.
// input at f32 10 10 | 11 10 | 10 11 | 11 11 | 48.5 22 | 49.5 22 | 48.5 23 | 49.5 23 | 3 25 | 4 25 | 3 26 | 4 26
// uniform box f32 32 20 28 16
// uniform radii f32 4 8 2 6
// uniform progress f32 0.7
// uniform style i32 5
// result colour f32 0.199999988 0.400000006 0.800000012 1 | 0.199999988 0.400000006 0.800000012 1 | 0.199999988 0.400000006 0.800000012 1 | 0.199999988 0.400000006 0.800000012 1 | 0.199999988 0.400000006 0.800000012 1 | 0.199999988 0.400000006 0.800000012 1 | 0.199999988 0.400000006 0.800000012 1 | 0.199999988 0.400000006 0.800000012 1 | 0.187654302 0.187654302 0.191824421 0.296296269 | 0.262654305 0.331172854 0.472524047 0.685185194 | 0.187654302 0.187654302 0.191824421 0.296296269 | 0.262654305 0.331172854 0.472524047 0.685185194
// near 0.02
precision highp float;
in vec2 at;
uniform vec4 box;
uniform vec4 radii;
uniform float progress;
uniform uint style;
out vec4 colour;

float roundBox(vec2 p, vec2 size, vec4 r) {
  r.xy = p.x > 0.0 ? r.xy : r.zw;
  r.x = p.y > 0.0 ? r.x : r.y;
  vec2 q = abs(p) - size + r.x;
  return min(max(q.x, q.y), 0.0) + length(max(q, 0.0)) - r.x;
}

void cover(inout vec4 under, vec4 over) {
  under.rgb = mix(under.rgb, over.rgb, over.a);
  under.a = over.a + under.a * (1.0 - over.a);
}

void main() {
  vec2 p = at - box.xy;
  float d = roundBox(p, box.zw, radii), soft = fwidth(at.x) * 0.75;
  vec4 sum = vec4(0.9, 0.9, 0.92, 0.0);
  if ((style & 1u) != 0u)
    cover(sum, vec4(0.0, 0.0, 0.0, 0.4 * smoothstep(6.0, 0.0, roundBox(p - vec2(1.0, 2.0), box.zw, radii))));
  cover(sum, vec4(0.2, 0.4, 0.8, smoothstep(soft, -soft, d)));
  if ((style & 2u) != 0u)
    cover(sum, vec4(1.0, 1.0, 1.0, smoothstep(soft, -soft, abs(d + 2.0) - 1.0)));
  if ((style & 4u) != 0u) {
    float angle = atan(p.x, p.y) / 6.2831853 + 0.5, ring = abs(length(p) - 10.0) - 2.0;
    vec4 mark = vec4(angle < progress ? vec3(0.1, 0.9, 0.3) : vec3(0.3), smoothstep(soft, -soft, ring));
    cover(sum, mark);
  }
  if (sum.a < 0.004)
    discard;
  colour = vec4(sum.rgb * sum.a, sum.a);
}
