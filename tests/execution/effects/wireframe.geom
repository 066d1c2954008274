#version 320 es
// uniform screen f32 100 50
// emits 0 2
precision highp float;
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
uniform vec2 screen;
in Surface { vec3 n; mediump vec4 tone; vec2 more[2]; } surface[];
out Edge { vec3 distances; vec3 n; mediump vec4 tone; vec2 more[2]; } edge;
void main() {
  vec2 at[3];
  for (int i = 0; i < 3; ++i) at[i] = screen * gl_in[i].gl_Position.xy / gl_in[i].gl_Position.w + vec2(i == 1 ? 30 : 0, i == 2 ? 40 : 0);
  float area = abs(determinant(mat2(at[1] - at[0], at[2] - at[0])));
  for (int i = 0; i < 3; ++i) {
    edge.distances = vec3(0.0);
    edge.distances[i] = area / distance(at[(i + 1) % 3], at[(i + 2) % 3]);
    edge.n = surface[i].n; edge.tone = surface[i].tone; edge.more = surface[i].more;
    gl_Position = gl_in[i].gl_Position;
    EmitVertex();
  }
}
