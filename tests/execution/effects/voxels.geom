#version 320 es
precision highp float;
layout(triangles) in; layout(triangle_strip, max_vertices = 3) out; in vec2 uv[]; out vec3 cell; out vec2 at; flat out int axis;
void main() {
  vec3 n = abs(cross(gl_in[1].gl_Position.xyz - gl_in[0].gl_Position.xyz, gl_in[2].gl_Position.xyz - gl_in[0].gl_Position.xyz));
  int a = n.x > n.y && n.x > n.z ? 0 : n.y > n.z ? 1 : 2; vec2 q[3];
  for (int i = 0; i < 3; ++i) { vec3 p = gl_in[i].gl_Position.xyz; switch (a) { case 0: q[i] = p.yz; break; case 1: q[i] = p.xz; break; default: q[i] = p.xy; } }
  vec2 mid = (q[0] + q[1] + q[2]) / 3.0;
  for (int i = 0; i < 3; ++i) { axis = a; at = uv[i]; cell = gl_in[i].gl_Position.xyz * 4.0; vec2 d = q[i] - mid; gl_Position = vec4(q[i] + d / length(d) * 0.125, 0.0, 1.0); EmitVertex(); }
  EndPrimitive();
}
