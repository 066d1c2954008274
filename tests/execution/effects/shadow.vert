#version 320 es
// input p f32 1 2 3 | 1 2 3 | 4 0 1 | 4 0 1
precision highp float;
in vec3 p; out V { vec3 world; mediump float fade[3]; } v;
void main() { v.world = p; v.fade[0] = 0.5; v.fade[1] = p.x; v.fade[2] = float(gl_VertexID); gl_Position = vec4(p, 1.0); }
