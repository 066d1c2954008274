#version 320 es
precision highp float;
layout(triangles, equal_spacing, ccw) in;
struct Bend { vec3 xy; vec3 yz; float pad[2]; };
in Bend bend[]; in mediump vec4 tones[]; in vec3 ns[];
out Surface { vec3 n; mediump vec4 tone; vec2 more[2]; } surface;
void main() {
  vec3 c = gl_TessCoord * vec3(1.0, 1.0, 2.0);
  vec4 p = vec4(0.0); surface.tone = vec4(0.0); surface.n = vec3(0.0);
  for (int i = 0; i < 3; ++i) { p += c[i] * gl_in[i].gl_Position; surface.tone += c[i] * tones[i]; surface.n += c[i] * ns[i]; }
  surface.more[0] = vec2(bend[0].xy.x, bend[1].xy.y);
  surface.more[1] = vec2(bend[2].xy.z, bend[1].pad[0] + bend[2].pad[1]);
  gl_Position = p;
}
