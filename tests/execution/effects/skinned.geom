#version 320 es
precision highp float;
layout(triangles, invocations = 2) in; layout(triangle_strip, max_vertices = 3) out;
in vec3 normal[]; in float inner[]; uniform vec2 size;
out vec3 distances; out vec3 n; flat out ivec2 ids;
void main() {
  vec2 s[3]; for (int i = 0; i < 3; ++i) s[i] = gl_in[i].gl_Position.xy / gl_in[i].gl_Position.w * size;
  for (int i = 0; i < 3; ++i) {
    vec2 a = s[(i + 1) % 3] - s[i], b = s[(i + 2) % 3] - s[i], c = b - a;
    distances = vec3(0.0); distances[i] = abs(a.x * b.y - a.y * b.x) / length(c);
    n = normal[i] * (gl_InvocationID == 0 ? 1.0 : -1.0); ids = ivec2(gl_InvocationID, gl_PrimitiveIDIn) + int(inner[i]);
    gl_Position = gl_in[i].gl_Position; gl_PrimitiveID = gl_PrimitiveIDIn * 2 + gl_InvocationID;
    EmitVertex();
  }
}
