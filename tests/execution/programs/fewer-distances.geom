#version 320 es
#extension GL_EXT_clip_cull_distance : require
// emits 0 0
layout(lines) in;
layout(points, max_vertices = 1) out;
layout(location = 0) out vec3 v;
void main() {
  v = vec3(gl_in[0].gl_ClipDistance[0], gl_in[1].gl_ClipDistance[0], gl_in[1].gl_Position.w);
  gl_Position = vec4(0.0);
  EmitVertex();
}
