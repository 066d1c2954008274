#version 320 es
// input p f32 1 2 | 0.5 -1
// uniform turn i32 3
// texture waves[0] 2x2+0.5  0.525 0.92 0.727 0.228 | 0.601 0.584 0.872 0.238 | 0.1 0.743 0.443 0.872 | 0.668 0.026 0.033 0.821
// texture waves[1] 2x2+0.5  0.039 0.44 0.731 0.088 | 0.442 0.24 0.084 0.862 | 0.225 0.611 0.153 0.436 | 0.773 0.097 0.373 0.567
// texture waves[2] 2x2+0.5  0.553 0.961 0.735 0.947 | 0.283 0.895 0.297 0.486 | 0.35 0.479 0.862 0.001 | 0.877 0.167 0.713 0.313
precision highp float;
in vec2 p; out vec3 a[3]; flat out int n; void main() { for (int i = 0; i < 3; ++i) a[i] = vec3(p, float(i + gl_VertexID % 3)); n = gl_VertexID % 3; gl_Position = vec4(p, 0.0, 1.0); }
