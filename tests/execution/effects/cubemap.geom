#version 320 es
// uniform Faces f32 1 0 0 0  0 1 0 0  0 0 1 0  0 0 0 1   0 0 1 0  0 1 0 0  1 0 0 0  0 0 0 1   2 0 0 0  0 2 0 0  0 0 2 0  0 0 0 1  0 1 0 0  1 0 0 0  0 0 1 0  0 0 0 1   0 0 0 0  0 0 0 0  0 0 0 0  0 0 0 1   3 0 0 0  0 3 0 0  0 0 3 0  0 0 0 1
// emits 0 3 6 17
// result gl_Position f32 1 2 3 1 | 3 2 1 1 | 2 4 6 1 | 3 6 9 1
precision highp float;
layout(triangles) in;
layout(triangle_strip, max_vertices = 18) out;
layout(std140) uniform Faces { mat4 faces[6]; };
in vec3 world[]; out vec3 place; 
void main() {
  for (int face = 0; face < 6; ++face) {
    for (int i = 0; i < 3; ++i) {
      gl_Layer = face; place = world[i]; gl_PrimitiveID = face * 10;
      gl_Position = faces[face] * gl_in[i].gl_Position;
      EmitVertex();
    }
    EndPrimitive();
  }
}
