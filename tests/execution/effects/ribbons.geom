#version 320 es
// result gl_Position f32 2.310058 0.5045796 1.228074 1 | 1.101809 2.648528 1.834299 1 | 3.515416 1.665401 1.092195 1 | 1.123764 1.309801 1.313925 1
// result uv f32 0 0.25 | 1 0.25 | 0 0.375 | 1 0.375
// near 0.002
precision highp float;
precision highp sampler2DArray;
layout(lines) in; layout(triangle_strip, max_vertices = 4) out;
in vec3 along[]; in float t[]; flat in int strand[]; uniform vec3 eye; uniform sampler2DArray wind;
out vec2 uv; out vec3 tangent;
void main() {
  for (int i = 0; i < gl_in.length(); ++i) {
    vec3 at = gl_in[i].gl_Position.xyz; at += textureLod(wind, vec3(fract(at.xy), strand[i]), 0.0).xyz * t[i];
    vec3 side = normalize(cross(along[i], at - eye)) * mix(0.2, 0.05, t[i]);
    for (int k = 0; k < 2; ++k) { uv = vec2(k, t[i]); tangent = normalize(along[i]); gl_Position = vec4(k == 0 ? at - side : at + side, 1.0); EmitVertex(); }
  }
}
