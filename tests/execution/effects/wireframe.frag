#version 320 es
// near 0.01
// result colour f32 24 0 0 12 | 0 0 40 4
// result rest f32 4 -103 -52 8 | 8 -47 -23 8
// result tone f32 0.75 1.5 0.375 0.75 | 1 0.5 0.125 0.25
precision highp float;
in Edge { vec3 distances; vec3 n; mediump vec4 tone; vec2 more[2]; } edge;
layout(location = 0) out vec4 colour; layout(location = 1) out vec4 rest; layout(location = 2) out vec4 tone;
void main() { colour = vec4(edge.distances, edge.n.y); rest = vec4(edge.more[0], edge.more[1]); tone = edge.tone; }
