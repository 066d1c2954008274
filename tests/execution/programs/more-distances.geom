#version 320 es
#extension GL_EXT_clip_cull_distance : require
// result q f32 10 20 31 62
// result t f32 1 2 4 4
layout(lines) in; layout(points, max_vertices = 1) out;
in highp vec4 r[]; out highp vec4 q; out highp vec4 t;
void main() { gl_Position = gl_in[0].gl_Position; q = r[0]; t = vec4(gl_in[0].gl_ClipDistance[0], gl_in[1].gl_ClipDistance[1], gl_in[0].gl_CullDistance[0], gl_in[1].gl_CullDistance[0]); EmitVertex(); }
