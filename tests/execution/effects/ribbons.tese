#version 320 es
precision highp float;
layout(isolines) in; in vec3 q[]; out vec3 along; out float t; flat out int strand;
vec3 bend(float s) { return q[0] * (1.0 - s) * (1.0 - s) + q[1] * 2.0 * s * (1.0 - s) + q[2] * s * s; }
void main() { float s = gl_TessCoord.x; strand = int(gl_TessCoord.y * gl_TessLevelOuter[0] + 0.5); t = s;
  along = 2.0 * (1.0 - s) * (q[1] - q[0]) + 2.0 * s * (q[2] - q[1]);
  gl_Position = vec4(bend(s) + 0.125 * vec3(strand, strand * 2, 0), 1.0); }
