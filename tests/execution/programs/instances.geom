#version 320 es
// Each of the two invocations begins at another corner, and the second one returns early.
// emits 0 1 2 0
// invocation 0 0 0 1
// result corners f32 0 2 4 1 | 1 3 5 1 | dropped | 1 3 5 2
layout(triangles_adjacency, invocations = 2) in;
layout(points, max_vertices = 2) out;
in Corner { vec2 place; flat int number; } corner[];
out vec4 corners;
void main() {
  for (int i = 0; i < 2; ++i) {
    int first = i + gl_InvocationID;
    corners = vec4(corner[first].place.x, corner[(first + 2) % 6].number, corner[(first + 4) % 6].place.x,
                   corner[0].place.y + float(gl_InvocationID));
    EmitVertex();
    if (gl_InvocationID == 1) return;
  }
}
