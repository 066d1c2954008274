#version 320 es
// result distances f32  2 3 22 | 4 5 44
#extension GL_EXT_clip_cull_distance : require
#extension GL_EXT_geometry_point_size : require
layout(points) in;
layout(points, max_vertices = 1) out;
in gl_PerVertex { vec4 gl_Position; float gl_PointSize; float gl_ClipDistance[3]; float gl_CullDistance[2]; } gl_in[];
layout(location = 0) in vec2 place[];
out vec3 distances;
void main() {
  int i = int(place[0].x), j = int(place[0].y);
  distances = vec3(gl_in[0].gl_ClipDistance[i - 1], gl_in[0].gl_ClipDistance[j - 1], gl_in[0].gl_CullDistance[j - 2]);
  gl_Position = gl_in[0].gl_Position;
  EmitVertex();
}
