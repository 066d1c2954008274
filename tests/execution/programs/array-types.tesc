#version 320 es
struct S { vec2 f; };
in float[][2] a;
in S[] s;
out S[] t;
layout(vertices = 3) out;
void main() {
  t[gl_InvocationID].f = vec2(a[gl_InvocationID][1], s[gl_InvocationID].f.x);
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelInner[0] = 1.0;
}
