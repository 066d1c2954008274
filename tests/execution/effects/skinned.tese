#version 320 es
precision highp float;
layout(triangles, fractional_odd_spacing, ccw) in;
in vec3 p[], n[]; in vec3 onPlanes[]; out vec3 normal; out float inner;
void main() {
  vec3 t = gl_TessCoord, q = t * t;
  vec3 flat_ = p[0] * t.x + p[1] * t.y + p[2] * t.z;
  vec3 bent = q.x * p[0] + q.y * p[1] + q.z * p[2] + t.x * t.y * onPlanes[0] + t.y * t.z * onPlanes[1] + t.z * t.x * onPlanes[2];
  normal = normalize(n[0] * t.x + n[1] * t.y + n[2] * t.z); inner = gl_TessLevelInner[0] + float(gl_PatchVerticesIn);
  gl_Position = vec4(mix(flat_, bent, 0.75), 3.0);
}
