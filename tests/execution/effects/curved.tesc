#version 320 es
precision highp float;
layout(vertices = 3) out;
in V { vec3 position, normal; } v[];
struct Patch { vec3 b210, b120, b021, b012, b102, b201, b111, n110, n011, n101; };
out C { vec3 position, normal; } c[];
patch out Patch p;
vec3 edge(int i, int j) { return (2.0 * v[i].position + v[j].position - dot(v[j].position - v[i].position, v[i].normal) * v[i].normal) / 3.0; }
vec3 middle(int i, int j) {
  vec3 d = v[j].position - v[i].position, s = v[i].normal + v[j].normal;
  return normalize(s - 2.0 * dot(d, s) / dot(d, d) * d);
}
void main() {
  c[gl_InvocationID].position = v[gl_InvocationID].position;
  c[gl_InvocationID].normal = v[gl_InvocationID].normal;
  p.b210 = edge(0, 1); p.b120 = edge(1, 0); p.b021 = edge(1, 2); p.b012 = edge(2, 1); p.b102 = edge(2, 0); p.b201 = edge(0, 2);
  vec3 e = (p.b210 + p.b120 + p.b021 + p.b012 + p.b102 + p.b201) / 6.0, m = (v[0].position + v[1].position + v[2].position) / 3.0;
  p.b111 = e + (e - m) / 2.0;
  p.n110 = middle(0, 1); p.n011 = middle(1, 2); p.n101 = middle(2, 0);
  gl_TessLevelOuter[gl_InvocationID] = 4.0; gl_TessLevelInner[0] = 4.0;
}
