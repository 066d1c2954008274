#version 320 es
// Structures between stages have no memory of their own, but can be used as a whole all the same.
// input at f32 3 4
// uniform width f32 1
struct Point { float x, y; };
in vec2 at;
uniform float width;
out Point point;
out Ring { Point centre; float radius; } ring;
void move(inout Point p) { p.x += width; }
void main() {
  Point here = Point(at.x, at.y), copy;
  copy = point = here;
  here = (move(point), ring.centre = point);
  ring.radius = copy.x + here.x - point.x;
  gl_Position = vec4(0.0);
}
