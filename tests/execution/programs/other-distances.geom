#version 320 es
#extension GL_EXT_clip_cull_distance : require
// result d f32 7
layout(points) in; layout(points, max_vertices = 1) out;
out highp float d;
void main() { gl_Position = gl_in[0].gl_Position; d = gl_in[0].gl_ClipDistance[7]; gl_CullDistance[0] = 1.0; EmitVertex(); }
