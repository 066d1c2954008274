#version 320 es
// uniform planes f32 1 0 0 5   0 1 0 0
precision highp float;
layout(vertices = 3) out;
uniform vec4 planes[2];
centroid in vec3 skinned[]; flat in highp uvec2 key[];
patch out highp float sides[5]; patch out uvec2 keys; sample out vec3 at[];
void main() {
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  at[gl_InvocationID] = skinned[gl_InvocationID] * float(gl_InvocationID);
  barrier();
  vec4 low = gl_out[0].gl_Position, high = low;
  for (int i = 1; i < gl_out.length(); ++i) { low = min(low, gl_out[i].gl_Position); high = max(high, gl_out[i].gl_Position); }
  bool hidden = false;
  for (int i = 0; i < planes.length(); ++i) hidden = hidden || dot(planes[i].xyz, high.xyz) + planes[i].w < 0.0;
  gl_BoundingBox[0] = low; gl_BoundingBox[1] = high;
  float level = hidden ? 0.0 : 4.0;
  gl_TessLevelOuter[0] = level; gl_TessLevelOuter[1] = level; gl_TessLevelOuter[2] = level; gl_TessLevelInner[0] = level;
  for (int i = gl_InvocationID; i < 5; i += 3) sides[i] = at[(gl_InvocationID + 1) % 3].x + float(i);
  if (gl_InvocationID == 0) keys = key[2] + uvec2(planes.length());
}
