#version 320 es
precision highp float; precision highp int;
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
layout(set = 0, binding = 0) uniform Choice { int chosen; };
layout(location = 0) out vec4 v;
in gl_PerVertex { vec4 gl_Position; float gl_PointSize; } gl_in[];
void main() {
  for (int i = 0; i < 3; ++i) {
    gl_Position = gl_in[i].gl_Position;
    v = vec4(gl_in[1].gl_Position.y, gl_in[chosen].gl_Position.x, gl_in[0].gl_Position[chosen - 1],
             gl_in[chosen].gl_PointSize);
    EmitVertex();
  }
  EndPrimitive();
}
