#version 320 es
precision highp float;
layout(vertices = 3) out;
in vec3 place[], normal[]; out vec3 p[], n[]; out vec3 onPlanes[];
vec3 project(int i, vec3 q) { return q - dot(q - place[i], normal[i]) * normal[i]; }
void main() {
  int i = gl_InvocationID, j = (i + 1) % 3;
  p[gl_InvocationID] = place[i]; n[gl_InvocationID] = normal[i];
  onPlanes[gl_InvocationID] = project(i, place[j]) + project(j, place[i]);
  gl_TessLevelOuter[i] = 3.0; gl_TessLevelInner[0] = 5.0;
}
