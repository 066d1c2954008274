#version 320 es
precision highp float;
layout(vertices = 5) out; in vec3 a[][3]; flat in int n[]; out vec3 c[][4]; patch out float sums[6]; patch out mat3 frames[2]; uniform int turn;
void main() {
  int id = gl_InvocationID;
  for (int k = 0; k < 4; ++k) c[gl_InvocationID][(k + turn) & 3] = a[id % 3][k % 3] * float(id + 1) + float(k);
  barrier();
  if (id == 4) { for (int k = 0; k < 6; ++k) sums[k] = c[(k + turn) % 5][k & 3].z; }
  if (id == 2) { for (int k = 0; k < 2; ++k) frames[k] = mat3(c[k][0], c[k + 1][1], c[k + 2][2]); }
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelOuter[3] = gl_TessLevelInner[0] = gl_TessLevelInner[1] = 2.0 + float(n[1]);
}
