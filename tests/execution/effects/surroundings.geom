#version 320 es
precision highp float;
layout(triangles, invocations = 6) in; layout(triangle_strip, max_vertices = 3) out;
layout(std140) uniform Sides { mat4 side[6]; }; in vec3 world[]; out vec3 dir; flat out int face;
void main() {
  for (int i = 0; i < 3; i++) { gl_Layer = gl_InvocationID; face = gl_InvocationID * 2; dir = world[i]; gl_Position = side[gl_InvocationID] * gl_in[i].gl_Position; EmitVertex(); }
}
