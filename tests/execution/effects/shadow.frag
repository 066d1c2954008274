#version 320 es
// result gl_Position f32 1 2 3 1 | 1 2 3 1 | 4 0 1 1 | 9 -19 3 1
// result colour f32 1 -8 3 1.5 | 1 -8 3 1.5 | 4 -10 1 4.5 | 4 -10 1 8
// result edge u32 0 | 11 | 1 | 11
precision highp float;
in G { vec3 ray; float fade; flat uint edge; } g;
layout(location=0) out vec4 colour; layout(location=1) out uint edge;
void main() { colour = vec4(g.ray, g.fade); edge = g.edge; }
