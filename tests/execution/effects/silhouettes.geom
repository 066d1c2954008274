#version 320 es
// result gl_Position f32 0 0 0 1 | -0.5 -0.5 3 0 | -0.5 -0.5 3 0 | 1 0 0 1 | -0.5 5.5 3 0 | 0 2 0 1
// result kind f32 0 | 0.25 | 4.75 | 12 | 22 | 0.5
// near 0.002
precision highp float;
layout(triangles_adjacency) in; layout(triangle_strip, max_vertices = 18) out;
uniform vec4 light; out float kind;
bool faces(vec3 a, vec3 b, vec3 c) { return dot(cross(b - a, c - a), light.xyz - a * light.w) > 0.0; }
vec3 p(int i) { return gl_in[i % 6].gl_Position.xyz; }
void emit(vec3 q, float w, float k) { kind = k; gl_Position = vec4(q, w); EmitVertex(); }
void main() {
  bool lit = faces(p(0), p(2), p(4));
  if (!lit) { emit(p(0), 0.5, -1.0); return; }
  for (int i = 0; i < 6; i += 2) {
    if (faces(p(i), p(i + 1), p(i + 2))) continue;
    emit(p(i), 1.0, float(i)); emit(p(i) * light.w - light.xyz, 0.0, float(i) + 0.25);
    emit(p(i + 2), 1.0, float(i) + 0.5); emit(p(i + 2) * light.w - light.xyz, 0.0, float(i) + 0.75);
    EndPrimitive();
  }
  emit(p(0), 1.0, 10.0); emit(p(2), 1.0, 11.0); emit(p(4), 1.0, 12.0); EndPrimitive();
  emit(p(0) * light.w - light.xyz, 0.0, 20.0); emit(p(4) * light.w - light.xyz, 0.0, 21.0); emit(p(2) * light.w - light.xyz, 0.0, 22.0);
}
