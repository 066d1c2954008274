#version 320 es
// More digits than a float has: a number is the sum of two.
// groups 1 1 1
// uniform centre f32 -0.7436439 -7.146709e-09 0.13182591 -4.8131867e-09
// buffer Counts i32 32 * 0
// result Counts i32 32 * 200
precision highp float;
precision highp int;
layout(local_size_x = 8, local_size_y = 4) in;
layout(std430, binding = 0) writeonly buffer Counts { int counts[4][8]; };
uniform vec4 centre;

vec2 twoSum(float a, float b) {
  precise float s = a + b;
  precise float v = s - a;
  precise float e = (a - (s - v)) + (b - v);
  return vec2(s, e);
}
vec2 twoProduct(float a, float b) {
  precise float p = a * b;
  precise float ca = 4097.0 * a, cb = 4097.0 * b;
  precise float ah = ca - (ca - a), bh = cb - (cb - b);
  precise float al = a - ah, bl = b - bh;
  precise float e = ((ah * bh - p) + ah * bl + al * bh) + al * bl;
  return vec2(p, e);
}
vec2 add(vec2 a, vec2 b) {
  precise vec2 s = twoSum(a.x, b.x);
  precise float low = s.y + (a.y + b.y);
  return twoSum(s.x, low);
}
vec2 mul(vec2 a, vec2 b) {
  precise vec2 p = twoProduct(a.x, b.x);
  precise float low = p.y + (a.x * b.y + a.y * b.x);
  return twoSum(p.x, low);
}

void main() {
  vec2 cx = add(centre.xy, vec2(float(gl_LocalInvocationID.x) * 2e-9, 0.0));
  vec2 cy = add(centre.zw, vec2(float(gl_LocalInvocationID.y) * 2e-9, 0.0));
  vec2 x = vec2(0.0), y = vec2(0.0);
  int i = 0;
  for (; i < 200; i++) {
    vec2 xx = mul(x, x), yy = mul(y, y);
    if (xx.x + yy.x > 16.0) break;
    y = add(mul(2.0 * x, y), cy);
    x = add(add(xx, -yy), cx);
  }
  counts[gl_LocalInvocationID.y][gl_LocalInvocationID.x] = i;
}
