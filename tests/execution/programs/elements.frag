#version 320 es
#extension GL_EXT_clip_cull_distance : require
// result colour f32 7 2
precision highp float;
struct S { float x; float y; };
in O { mat2 m; float r[2]; S s; } o[2];
out vec2 colour;
void main() { colour = vec2(o[1].r[0], gl_ClipDistance[1]); }
