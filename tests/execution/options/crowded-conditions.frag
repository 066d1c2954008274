#version 320 es
// A register for conditions stays within what the driver has.
// run --all --option StageAvailableGprLimits=12
// run --all --option StageAvailableGprLimits=16
// input at f32 0.3 1.9 2.2 4.1
// uniform k i32 2
// uniform own f32 1
// near 0.001
// result o f32 69.94009 50.74045 57.777206 47.13057
// result q f32 6.01647 8.692907 1.9 1.3
precision highp float;
in vec4 at;
uniform int k;
uniform float own;
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 q;
void main() {
  vec4 v0 = sin(at * 0.5) + own;
  vec4 v1 = sin(at * 1.5) + own;
  vec4 v2 = sin(at * 2.5) + own;
  vec4 v3 = sin(at * 3.5) + own;
  vec4 v4 = sin(at * 4.5) + own;
  vec4 v5 = sin(at * 5.5) + own;
  vec4 v6 = sin(at * 6.5) + own;
  vec4 v7 = sin(at * 7.5) + own;
  vec4 v8 = sin(at * 8.5) + own;
  vec4 v9 = sin(at * 9.5) + own;
  vec4 v10 = sin(at * 12.5) + own;
  vec4 v11 = sin(at * 15.5) + own;
  vec4 v12 = sin(at * 20.5) + own;
  vec4 v13 = sin(at * 21.5) + own;
  mediump vec2 h0 = at.xy * 0.25;
  mediump vec2 h1 = at.xy * 1.25;
  bool b0 = at.x > 0.5;
  bool b1 = at.y > 1.5;
  bool b2 = at.z > 2.5;
  bool b3 = at.w > 3.5;
  bool b4 = at.x > 4.5;
  bool b5 = at.y > 5.5;
  bool b6 = at.z > 6.5;
  bool b7 = at.w > 7.5;
  vec4 a = at, b = at.yzwx, c = at.wzyx;
  for (int i = 0; i < k; ++i) {
    if (b0 || b6) c += v4;
    b0 = v13.x > a.y;
    b2 = v12.x > a.y;
  }
  for (int i = 0; i < k; ++i) {
    if (b3 || b5) b += v9;
    h1 += v9.xy;
    h0 += v2.xy;
    if (b6 || b7) c += v3;
    if (b4 && b6) b += v10;
    if (b1 && b6) c += v6;
    if (b3 || b5) b += v4;
  }
  o = a + b;
  q = c;
  o += v1 * b;
  o += v2 * a;
  o += v7 * b;
  o += v5 * a;
  o += v11 * c;
  o += v3 * a;
  o += v8 * c;
  o += v9 * a;
  o += v6 * c;
  o += v0 * b;
  o += v4 * c;
  q.xy += h0 * a.xy;
  q.xy += h1 * a.xy;
  if (b2) q.z += 1.0;
  if (b3) q.w += 1.0;
  if (b7) q.w += 1.0;
}
