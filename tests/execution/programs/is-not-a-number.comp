#version 310 es
// Whatever gives something that is no number, isnan knows it.
// buffer A f32 -1 0 nan 3
// buffer R i32 12 * 8
// result R i32 12 * 1
layout(local_size_x = 1) in;
precision highp float;
layout(std430, binding = 0) readonly buffer A { float minus, zero, none, three; };
layout(std430, binding = 1) writeonly buffer R { int r[12]; };
int check(float x) { return isnan(x) == ((floatBitsToInt(x) & 0x7FFFFFFF) > 0x7F800000) ? 1 : 0; }
void main() {
  r[0] = isnan(none) && isnan(abs(none)) && isnan(-none) && isnan(fract(none)) ? 1 : 0;
  r[1] = check(zero / zero);
  r[2] = check(normalize(vec3(zero)).x);
  r[3] = check(mix(none, 1.0, three));
  r[4] = check(max(none, none));
  r[5] = check(sqrt(minus));
  r[6] = check(log(minus));
  r[7] = check(pow(minus, three + 0.5));
  r[8] = check(three > 1.0 ? none : 1.0);
  r[9] = check(floor(none));
  r[10] = check(asin(three));
  r[11] = check(fma(none, zero, three));
}
