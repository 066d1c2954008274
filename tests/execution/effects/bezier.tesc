#version 320 es
precision highp float;
precision highp int;
layout(vertices = 16) out; in vec3 p[]; out vec3 q[]; out float key[]; patch out vec4 box[2]; patch out float order[16];
void main() {
  int i = gl_InvocationID, x = i & 3, y = i >> 2; float u = float(x) / 3.0, v = float(y) / 3.0;
  q[gl_InvocationID] = p[0] * (1.0 - u) + p[1] * u + (p[2] - p[0]) * v + vec3(0.0, 0.0, (x == 1 || x == 2) && (y == 1 || y == 2) ? 1.0 : 0.0);
  key[gl_InvocationID] = fract(sin(float(i) * 1.7 + p[0].x) * 7.0);
  barrier();
  float own, other;
  own = key[i]; other = key[i ^ 8]; barrier(); key[gl_InvocationID] = (i & 8) == 0 ? min(own, other) : max(own, other); barrier();
  own = key[i]; other = key[i ^ 4]; barrier(); key[gl_InvocationID] = (i & 4) == 0 ? min(own, other) : max(own, other); barrier();
  own = key[i]; other = key[i ^ 2]; barrier(); key[gl_InvocationID] = (i & 2) == 0 ? min(own, other) : max(own, other); barrier();
  own = key[i]; other = key[i ^ 1]; barrier(); key[gl_InvocationID] = (i & 1) == 0 ? min(own, other) : max(own, other); barrier();
  int rank = 0; for (int k = 0; k < 16; ++k) if (key[k] < key[i] || (key[k] == key[i] && k < i)) ++rank;
  order[rank] = key[i];
  if (i == 0) { vec3 lo = q[0], hi = q[0]; for (int k = 1; k < gl_MaxPatchVertices && k < 16; ++k) { lo = min(lo, q[k]); hi = max(hi, q[k]); } box[0] = vec4(lo, 0.0); box[1] = vec4(hi, 1.0); }
  if (i < 4) gl_TessLevelOuter[i] = 1.0 + float(i); else if (i < 6) gl_TessLevelInner[i - 4] = 7.0;
}
