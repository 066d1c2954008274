#version 320 es
// The structures of all vertices are copied, compared and handed to a function at once.
// emits 0 1 2
// result sums f32 4 4 | 12 10 | 20 16
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
struct Point { vec2 at; float size; };
in Point point[];
out vec2 sums;
float getSize(Point points[3], int i) { return points[i].size; }
void main() {
  for (int i = 0; i < 3; ++i) {
    Point all[3] = point, two[2] = Point[2](Point(vec2(0.0), 0.0), Point(vec2(0.0), 0.0));
    int k = 0;
    two[k] = point[++k]; // goes to two[0]
    sums = vec2(all[i].at.x * 2.0 + getSize(point, i), 0.0);
    sums.y = point == all && two[0] == point[1] ? (i, point)[i].at.y + sums.x * 0.5 : 0.0;
    EmitVertex();
  }
}
