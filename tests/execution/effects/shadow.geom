#version 320 es
// uniform light f32 0 10 0
// uniform matrices f32 1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1  2 0 0 0 0 2 0 0 0 0 2 0 1 1 1 1
// emits 0 5 1 7
precision highp float;
layout(triangles_adjacency) in;
layout(triangle_strip, max_vertices = 18) out;
uniform vec3 light; uniform mat4 matrices[2];
in V { vec3 world; mediump float fade[3]; } v[6];
out G { vec3 ray; float fade; flat uint edge; } g;
void side(int a, int b, uint edge) {
  for (int far = 0; far < 2; ++far)
    for (int k = 0; k < 2; ++k) {
      int i = k == 0 ? a : b;
      vec3 ray = v[i].world - light;
      g.ray = ray; g.edge = edge * 10u + uint(k);
      g.fade = v[i].fade[far] + v[(i + 1) % v.length()].fade[1];
      gl_Position = matrices[far] * vec4(far == 0 ? v[i].world : ray, 1.0);
      EmitVertex();
    }
  EndPrimitive();
}
void main() {
  for (uint e = 0u; e < 3u; ++e) {
    int a = int(e) * 2, b = (a + 2) % 6;
    if (dot(v[a + 1].world - light, vec3(0.0, 1.0, 0.0)) < 100.0) side(a, b, e);
  }
}
