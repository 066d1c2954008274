#version 320 es
#extension GL_EXT_clip_cull_distance : require
// result o f32 3 2 6 0 | 3 2 6 0 | 3 2 6 0
precision highp float;
in float size;
out vec4 o; // nobody chooses a layer
void main() { o = vec4(gl_ClipDistance[0], gl_ClipDistance[1], size, gl_Layer); }
