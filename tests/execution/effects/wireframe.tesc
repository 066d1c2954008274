#version 320 es
precision highp float;
layout(vertices = 3) out;
in mediump vec4 tone[]; in vec3 n[];
// phong tessellation: projections on planes of the other corners
struct Bend { vec3 xy; vec3 yz; float pad[2]; };
out Bend bend[]; out mediump vec4 tones[]; out vec3 ns[];
float project(int i, vec3 q) { vec3 p = gl_in[i].gl_Position.xyz; return q[i] - dot(q - p, n[i]) * n[i][i]; }
void main() {
  int next = gl_InvocationID < 2 ? gl_InvocationID + 1 : 0;
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  tones[gl_InvocationID] = tone[gl_InvocationID]; ns[gl_InvocationID] = n[gl_InvocationID];
  vec3 at = gl_in[next].gl_Position.xyz + float(gl_InvocationID);
  bend[gl_InvocationID].xy = vec3(project(0, at), project(1, at), project(2, at));
  bend[gl_InvocationID].pad[0] = float(gl_InvocationID); bend[gl_InvocationID].pad[1] = 7.0;
  gl_TessLevelOuter[gl_InvocationID] = 3.0;
  gl_TessLevelInner[0] = 3.0;
}
