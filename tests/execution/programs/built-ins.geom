#version 320 es
#extension GL_EXT_clip_cull_distance : require
#extension GL_EXT_geometry_point_size : require
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
out float size;
void main() {
  for (int i = 0; i < 3; ++i) {
    gl_Position = gl_in[i].gl_Position;
    gl_ClipDistance[0] = gl_in[i].gl_ClipDistance[1];
    gl_ClipDistance[1] = gl_in[i].gl_ClipDistance[0];
    size = gl_in[i].gl_PointSize;
    EmitVertex();
  }
}
